// The program from its first window or job to its end.
import { mkdtempSync, rmSync } from 'node:fs'
import { readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { CliJob } from './contract'
import { cur, type Handlers } from './handlers'
import { Inbox } from './inbox'
import { logLine } from './log'
import { quit, startRuntime } from './runtime'
import { mendSaves } from './save-file'
import type { Start } from './single-instance'
import { thisRun, userFolder, userPath } from './this-run'
import * as windows from './windows'

const JOB_LIMIT_MS = 30 * 60_000

const inbox = new Inbox(windows)
export const onSecondInstance = (start: Start) => inbox.onSecondInstance(start)

/** The job of this run, and the timer that gives it up; none once the job is done. */
let running: { job: CliJob; limit?: NodeJS.Timeout } | undefined

export async function startWindows(start: Start): Promise<void> {
  const { show, test, userData } = thisRun()
  startRuntime({ profile: userPath('browser'), hidden: !show, test, userData })
  const left = await readdir(userFolder('temp'))
  await mendSaves()
  inbox.onFirstStart(start)
  await windows.createWindow(inbox.takeFiles())
  await emptyTemp(left)
}

/** Removes what earlier runs have left in the temporary folder, up to the first thing in use. */
async function emptyTemp(names: string[]): Promise<void> {
  try {
    for (const name of names) await rm(userPath('temp', name), { recursive: true })
  } catch {
    // The rest waits for a later start.
  }
}

export async function startJob(job: CliJob): Promise<void> {
  const limit = setTimeout(() => {
    logLine('cli', `${job.kind}: gave up after 30 minutes`)
    void quit(1)
  }, JOB_LIMIT_MS)
  running = { job, limit }
  const { test, userData } = thisRun()
  // The window's own storage is never shared with a windowed copy that runs beside the job.
  const profile = mkdtempSync(join(tmpdir(), 'vellumora-cli-'))
  process.on('exit', () => rmSync(profile, { recursive: true, force: true, maxRetries: 3 }))
  startRuntime({ profile, hidden: true, test, userData })
  await windows.createJobWindow()
}

function cliDone(code: number, message: string): true {
  if (!running) throw new Error('No command-line job is running.')
  const { job, limit } = running
  if (!limit) return true
  clearTimeout(limit)
  running = { job }
  if (message) (code ? process.stderr : process.stdout).write(`${message}\n`)
  if (code) logLine('cli', `${job.kind} ${JSON.stringify(job.inputs)}: ${message}`)
  setTimeout(() => quit(code ? 1 : 0), 50)
  return true
}

export const startHandlers = {
  ready() {
    const window = cur()
    return window ? inbox.ready(window) : []
  },
  cliJob: () => running?.job ?? null,
  cliDone
} satisfies Partial<Handlers>
