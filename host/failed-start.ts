// The end of a start that fails.
import { cliJob } from './command-line'
import { psq, runTool, type ToolError } from './system/tools'
import { thisRun } from './this-run'

let isEnding = false

/** Says why, also to somebody who has started the program from a menu and sees no terminal. */
export async function endFailedStart({ message }: Error): Promise<void> {
  // Whoever waits for the window fails with it.
  if (isEnding) return
  isEnding = true
  console.error(message)
  const args = process.argv.slice(2)
  const isUnattended = thisRun().test || args.includes('--thumb-server') || cliJob(args, '')
  if (!isUnattended && !process.stderr.isTTY) await showMessage(message)
  process.exit(1)
}

/** By the first of the system's own tools that is there. */
async function showMessage(text: string): Promise<void> {
  for (const [tool, ...args] of messageTools(text)) {
    const failure = await runTool(tool, args).then(
      () => null,
      (error: ToolError) => error
    )
    if (failure?.code !== 'ENOENT') return
  }
}

function messageTools(text: string): [string, ...string[]][] {
  const title = 'Vellumora'
  if (process.platform === 'win32') {
    const box = `[Windows.Forms.MessageBox]::Show(${psq(text)}, '${title}')`
    const script = `Add-Type -AssemblyName System.Windows.Forms; ${box}`
    return [['powershell.exe', '-NoProfile', '-ExecutionPolicy', 'Bypass', '-Command', script]]
  }
  if (process.platform === 'darwin') {
    const script = `function run([text]) {
      const app = Application.currentApplication()
      app.includeStandardAdditions = true
      app.displayAlert('${title}', { message: text })
    }`
    return [['osascript', '-l', 'JavaScript', '-e', script, text]]
  }
  return [
    ['zenity', '--error', '--no-markup', `--title=${title}`, `--text=${text}`],
    ['kdialog', '--title', title, '--error', text],
    ['xmessage', '-center', text]
  ]
}
