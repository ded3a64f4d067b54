// Making Vellumora the program that opens PDF files.
import { writeLauncher } from './desktop-entry'
import { runTool, startTool, type ToolError } from './tools'

const LAUNCHER = 'vellumora-pdf.desktop'
const PDF_TYPE = 'application/pdf'

/** Windows lets only the user choose, in its own settings. False where the system can't be told. */
export function becomeDefault(): Promise<boolean> {
  if (process.platform === 'win32')
    return startTool('rundll32.exe', ['url.dll,FileProtocolHandler', 'ms-settings:defaultapps'])
  return process.platform === 'linux' ? setXdgDefault() : Promise.resolve(false)
}

async function setXdgDefault(): Promise<boolean> {
  // The menu has a launcher already.
  await writeLauncher(LAUNCHER, [`MimeType=${PDF_TYPE};`, 'NoDisplay=true'])
  return runTool('xdg-mime', ['default', LAUNCHER, PDF_TYPE], { timeoutMs: 10_000 }).then(
    () => true,
    (failure: ToolError) => {
      if (failure.code === 'ENOENT')
        throw new Error(
          'Choosing the default program needs the program xdg-mime (package xdg-utils).'
        )
      return false
    }
  )
}
