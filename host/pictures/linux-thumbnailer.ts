// The entry by which Linux file managers find the program that draws a PDF's thumbnail.
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { entryFolder, execArguments } from '../system/desktop-entry'

const entryPath = () => join(entryFolder('thumbnailers'), 'vellumora.thumbnailer')

function entry(): string {
  const program = [process.execPath, fileURLToPath(new URL('./thumbnailer.js', import.meta.url))]
  return `[Thumbnailer Entry]
TryExec=${process.execPath}
Exec=${execArguments(program)} %i %o %s
MimeType=application/pdf;

[X-Tumbler Settings]
Priority=4
`
}

/** GNOME locks thumbnailers into a sandbox, from which this one reaches neither its files nor the service. */
export const available = (): boolean =>
  !/gnome|unity|budgie/i.test(process.env.XDG_CURRENT_DESKTOP ?? '')

export const isOn = async (): Promise<boolean> =>
  (await readFile(entryPath(), 'utf8').catch(() => '')) === entry()

export async function set(on: boolean): Promise<void> {
  const path = entryPath()
  if (!on) return rm(path, { force: true })
  await mkdir(dirname(path), { recursive: true })
  await writeFile(path, entry())
}
