// The program's start with a window, or with the hidden one of a command-line job.
import { readdir, rm } from 'node:fs/promises'
import type { CliJob } from './contract'
import { isStillNeeded } from './files/lent-files'
import { mendSaves } from './files/save-file'
import { inbox } from './inbox'
import { beginJob, jobHandlers } from './job'
import { logLine } from './log'
import { findTempFolder, hasRoom, keepTempApart, removeLeftFolders } from './run-folders'
import { type Answer, startRuntime } from './runtime'
import type { Start } from './single-instance'
import { writeMenuEntry } from './system/desktop-entry'
import { thisRun, userPath } from './this-run'
import { createJobWindow, createWindow, firstWindow } from './windows'

/** When the window has shown its first page. */
const SETTLE_AFTER_MS = 4000

const operations = () => import('./bridge')
const answer: Answer = async (...request) => (await operations()).answer(...request)

export async function startWindows(start: Start): Promise<void> {
  const { show, test } = thisRun()
  findTempFolder()
  if (!hasRoom(userPath('temp'))) keepTempApart()
  const profile = userPath('browser')
  await startRuntime({ profile, hidden: !show, test, answer, first: firstWindow() })
  void operations()
  const left = await readdir(userPath('temp')).catch(() => [])
  await mendSaves()
  inbox.onFirstStart(start)
  await createWindow(inbox.takeFiles())
  await emptyTemp(left)
  await removeLeftFolders()
  if (!test) setTimeout(settleIn, SETTLE_AFTER_MS)
}

/** Makes the program known to the desktop: to its menu, and to the file manager. */
async function settleIn(): Promise<void> {
  const log = (failure: Error) => logLine('explorer', failure.message)
  if (process.platform === 'linux') await writeMenuEntry().catch(log)
  const { syncShellPreviews } = await import('./pictures/previews')
  await syncShellPreviews().catch(log)
}

/** Removes what earlier runs have left in the temporary folder and nobody needs, up to the first thing in use. */
async function emptyTemp(names: string[]): Promise<void> {
  try {
    for (const name of names)
      if (!(await isStillNeeded(name))) await rm(userPath('temp', name), { recursive: true })
  } catch {
    // The rest waits for a later start.
  }
}

/** Without a profile, the window's own storage is never shared with a copy that runs beside the job. */
export async function startJob(job: CliJob): Promise<void> {
  beginJob(job)
  if (job.kind === 'bad') return void jobHandlers.cliDone(1, job.message ?? '')
  keepTempApart()
  const first = { window: 1, place: { width: 1000, height: 800 } }
  await startRuntime({ hidden: true, test: thisRun().test, answer, first })
  await mendSaves()
  await createJobWindow()
}

export const onSecondInstance = (later: Start): boolean => inbox.onSecondInstance(later)

export { warnOfEnd } from './windows'
