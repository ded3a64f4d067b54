// Runs a program that reads strangers' files so that it sees none of the user's own, and no network: with
// bubblewrap, which many Linux desktops have. Links in such a file lead nowhere then, whatever their form.
import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, isAbsolute, join } from 'node:path'
import { fontDirs } from '../fonts/installed'

/** Programs, their libraries and what they share. */
const SYSTEM = ['/usr', '/opt', '/bin', '/sbin', '/lib', '/lib32', '/lib64']
/** The other settings of the system tell about the computer and who uses it. */
const SETTINGS = ['alternatives', 'fonts', 'ld.so.cache', 'libreoffice', 'localtime', 'papersize']
/** What fontconfig knows of all fonts: to find it out anew takes seconds. */
const FONT_CACHES = ['/var/cache/fontconfig', join(homedir(), '.cache', 'fontconfig')]
const FONT_SETTINGS = join(homedir(), '.config', 'fontconfig')

const findBubblewrap = () =>
  (process.env.PATH ?? '')
    .split(delimiter)
    .filter(isAbsolute)
    .map(folder => join(folder, 'bwrap'))
    .find(existsSync)

/**
 * The command that runs a program where it sees only the system, the fonts and these folders, and that ends
 * it when this process ends, however that happens. Null where there is no bubblewrap.
 */
export function sandboxed(program: string, args: string[], folders: string[]) {
  const bubblewrap = process.platform === 'linux' && findBubblewrap()
  if (!bubblewrap) return null
  const settings = SETTINGS.map(name => join('/etc', name))
  const readable = [...SYSTEM, ...settings, ...fontDirs(), FONT_SETTINGS, ...FONT_CACHES]
  const options = [
    ...['--unshare-net', '--unshare-pid', '--unshare-ipc', '--die-with-parent', '--new-session'],
    ...['--proc', '/proc', '--dev', '/dev', '--tmpfs', '/tmp'],
    ...readable.flatMap(path => ['--ro-bind-try', path, path]),
    ...folders.flatMap(path => ['--bind', path, path])
  ]
  return { command: bubblewrap, args: [...options, '--', program, ...args] }
}
