// Folders that belong to one run and go with it, the temporary one among them. They lie where nobody else
// can write: whoever can swap what lies in a folder for links decides what is deleted with it. Their names
// hold the number of their process, by which a later run finds those of one that was killed.
import { randomUUID } from 'node:crypto'
import { mkdirSync, mkdtempSync, rmSync, statfsSync, statSync, writeFileSync } from 'node:fs'
import { readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { isOwnerRunning, OWN_MARK } from './system/tools'
import { userFolder, userPath } from './this-run'

const NAME = /^vellumora-(?:cli|job|print)-([\d.]+)-/

/** Makes a folder for this run. Whoever needs it until the end calls `removeAtExit`. */
export function runFolder(kind: 'cli' | 'job' | 'print', parent = ownFolder()): string {
  void removeLeftFolders(parent)
  return mkdtempSync(join(parent, `vellumora-${kind}-${OWN_MARK}-`))
}

/** The system's temporary folder where each user has one, else a folder of the program's. */
function ownFolder(): string {
  const temp = tmpdir()
  const own = userPath('runs')
  return isPrivate(temp) || !hasRoom(own) ? temp : own
}

/** Whether only this user can write there. On Windows, that goes for all folders that the program uses. */
export function isPrivate(folder: string): boolean {
  if (!process.getuid) return true
  const facts = statSync(folder, { throwIfNoEntry: false })
  return facts?.uid === process.getuid() && !(facts.mode & 0o022)
}

let ownTemp = ''

/** The folder for temporary files. */
export const tempFolder = (): string => ownTemp || userFolder('temp')

/** Until this run ends, its temporary files lie apart: every start with a window empties the common folder. */
export function keepTempApart(): void {
  ownTemp = runFolder('job')
  removeAtExit(ownTemp)
}

/** Removes it when this run ends, as far as that goes: a later run finds what is left. */
export function removeAtExit(path: string): void {
  // Thrown here, an error would keep the process alive, and deaf to signals.
  process.on('exit', () => tryToRemove(path))
}

function tryToRemove(path: string): void {
  try {
    rmSync(path, { recursive: true, force: true, maxRetries: 3 })
  } catch {
    // Another program may still be writing into the folder.
  }
}

const PROBE_BYTES = 65_536
/** With less, the browser complains of its profile in six boxes. */
const ROOM_BYTES = 20_000_000

/** Whether a folder has room for files: its disk may be full, or read-only. */
export function hasRoom(folder: string): boolean {
  const probe = join(folder, `vellumora-${randomUUID()}`)
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    // In a shared folder, a link of that name would lead to a file of the user's.
    writeFileSync(probe, new Uint8Array(PROBE_BYTES), { flag: 'wx' })
    const { bavail, bsize } = statfsSync(folder)
    return bavail * bsize > ROOM_BYTES
  } catch {
    return false
  } finally {
    tryToRemove(probe)
  }
}

/** Linux keeps these files in memory. */
const MEMORY = '/dev/shm'

/** Where the system's temporary folder takes no files, this run and what it starts use another one. */
export function findTempFolder(): void {
  if (process.platform !== 'linux' || hasRoom(tmpdir())) return
  if (hasRoom(MEMORY)) process.env.TMPDIR = MEMORY
}

/** What is left in a shared folder, the system removes in time. */
export async function removeLeftFolders(parent = ownFolder()): Promise<void> {
  if (!isPrivate(parent)) return
  for (const name of await readdir(parent).catch(() => [])) {
    const owner = NAME.exec(name)?.[1]
    if (!owner || owner === OWN_MARK || isOwnerRunning(owner)) continue
    await rm(join(parent, name), { recursive: true, force: true }).catch(() => {})
  }
}
