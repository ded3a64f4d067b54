// The command-line job of this run: its page asks for it, and tells when it is done.
import type { CliJob } from './contract'
import type { Handlers } from './handlers'
import { logLine } from './log'
import { quit } from './runtime'

const LIMIT_MS = 30 * 60_000

let job: CliJob | undefined
/** The page has asked for it. */
let isTaken = false
/** Gives the job up. None once the job is done. */
let limit: NodeJS.Timeout | undefined

export function beginJob(begun: CliJob): void {
  job = begun
  // A signal or the end of the browser leaves no time for more.
  process.on('exit', () => {
    if (limit) process.stderr.write('Vellumora ended before the work was done.\n')
  })
  limit = setTimeout(() => {
    limit = undefined
    logLine('cli', `${begun.kind}: gave up after 30 minutes`)
    process.stderr.write('Vellumora gave up after 30 minutes.\n')
    void quit(1)
  }, LIMIT_MS)
}

const CRASHED =
  'Vellumora stopped working in the middle. The file may need more memory than this computer has.'

export const jobHandlers = {
  cliJob() {
    // A page that crashed is loaded anew. The same file could end it for ever, and print its sheets each time.
    if (isTaken) {
      jobHandlers.cliDone(1, CRASHED)
      return new Promise<null>(() => {})
    }
    isTaken = !!job
    return job ?? null
  },
  cliDone(code, message) {
    if (!job) throw new Error('No command-line job is running.')
    if (!limit) return true
    clearTimeout(limit)
    limit = undefined
    if (message) (code ? process.stderr : process.stdout).write(`${message}\n`)
    if (code) logLine('cli', `${job.kind} ${JSON.stringify(job.inputs)}: ${message}`)
    setTimeout(() => quit(code ? 1 : 0), 50)
    return true
  }
} satisfies Partial<Handlers>
