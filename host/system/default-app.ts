// Making Vellumora the program that opens PDF files.
import { mkdir, writeFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { entryFolder, execArguments } from './desktop-entry'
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
  const folder = entryFolder('applications')
  const program = resolve(process.argv[1])
  await mkdir(folder, { recursive: true })
  await writeFile(
    join(folder, LAUNCHER),
    [
      '[Desktop Entry]',
      'Type=Application',
      'Name=Vellumora',
      `Exec=${execArguments([process.execPath, program])} %F`,
      `Icon=${fileURLToPath(new URL('../bundle/img/icon.svg', import.meta.url))}`,
      `MimeType=${PDF_TYPE};`,
      // The menu has a launcher already.
      'NoDisplay=true',
      ''
    ].join('\n')
  )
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
