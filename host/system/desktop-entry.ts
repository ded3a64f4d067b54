// What the entries of Linux desktops have in common: launchers in the menu, and thumbnailers.
import { homedir } from 'node:os'
import { join } from 'node:path'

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
