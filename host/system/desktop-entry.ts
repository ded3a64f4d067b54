// What the entries of Linux desktops have in common: launchers in the menu, and thumbnailers.
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'

/** By it, taskbars know which launcher a window belongs to. */
export const WINDOW_CLASS = 'Vellumora'

/** A folder below the one in which this user's entries lie. */
export const entryFolder = (name: string): string =>
  join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), name)

/** Characters that need no quotes. xdg-mime passes over launchers whose program stands in some. */
const PLAIN = /^[\w/.:@+,=%-]+$/

/** Arguments as the Desktop Entry Specification has them in Exec: quoted, then escaped as every text. */
export const execArguments = (words: string[]): string =>
  words
    .map(word => (PLAIN.test(word) ? word : `"${word.replace(/["`$\\]/g, '\\$&')}"`))
    .join(' ')
    .replaceAll('\\', '\\\\')
    // A single one begins a field code.
    .replaceAll('%', '%%')

/** Writes a launcher that starts this copy of the program. One that does already may have been edited. */
export async function writeLauncher(name: string, more: string[]): Promise<void> {
  const launcher = join(entryFolder('applications'), name)
  const start = [
    `Exec=${execArguments([process.execPath, resolve(process.argv[1])])} %F`,
    `Icon=${fileURLToPath(new URL('../bundle/img/icon.svg', import.meta.url))}`
  ]
  const old = (await readFile(launcher, 'utf8').catch(() => '')).split('\n')
  if ([...start, ...more].every(line => old.includes(line))) return
  await mkdir(entryFolder('applications'), { recursive: true })
  const lines = ['[Desktop Entry]', 'Type=Application', 'Name=Vellumora', ...start, ...more, '']
  await writeFile(launcher, lines.join('\n'))
}

/** Puts the program into the desktop's menu. */
export const writeMenuEntry = (): Promise<void> =>
  writeLauncher('vellumora.desktop', [
    'Comment=View, edit, sign and organize PDF files',
    'Categories=Office;Viewer;',
    `StartupWMClass=${WINDOW_CLASS}`
  ])
