// The program's entry. It finds out what this start is for and loads only what that needs: a later
// start hands its files over and ends at once.
import { cliJob } from './command-line'
import { logLine } from './log'
import { isFirstInstance, type Start } from './single-instance'
import { thisRun } from './this-run'

process.title = 'Vellumora'
process.on('uncaughtException', error => logLine('main', error.stack ?? error))
process.on('unhandledRejection', error => logLine('main', (error as Error)?.stack ?? error))

const start: Start = { args: process.argv.slice(2), cwd: process.cwd() }
const program = () => import('./start')

let ending = false

/** Ended from outside, it still keeps unsaved work, ends its browser and removes what it has left. */
function end(): void {
  // Ctrl+C arrives twice under npm, which passes on what the terminal has already sent.
  if (ending) return
  ending = true
  void program()
    .then(({ warnOfEnd }) => warnOfEnd())
    .finally(() => process.exit(1))
}
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, end)

async function main(): Promise<void> {
  if (start.args.includes('--thumb-server')) return (await import('./pictures/service')).serve()
  const job = cliJob(start.args, start.cwd)
  if (job) return (await program()).startJob(job)
  const onSecondInstance = async (later: Start) => (await program()).onSecondInstance(later)
  if (thisRun().test || (await isFirstInstance(start, onSecondInstance)))
    return (await program()).startWindows(start)
  process.exit(0)
}

main().catch(async error => (await import('./failed-start')).endFailedStart(error))
