// Copies that other programs open: attached files, pictures that are edited elsewhere, and what is to be mailed.
// Each lies alone in a temporary folder, where the next start finds whatever such a program has saved.
import { chmod, readdir, rm, stat, utimes } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { Handlers } from '../handlers'
import { userPath } from '../this-run'

/** The page names the folders, by `tempPath`. */
const FOLDER = /^(\d+)-[\da-f]{6}-(copy|mail|picture)$/
/** Some file systems round times to two seconds. */
const SAME_TIME_MS = 2000
/** A mail may wait that long: as a draft, or until there is a connection again. */
const MAIL_MS = 7 * 24 * 60 * 60_000

const begun = Date.now()

function folderOf(name: string): { time: number; kind: string } | null {
  const [, time, kind] = FOLDER.exec(name) ?? []
  return time && kind ? { time: Number(time), kind } : null
}

/** From now on, the time of the file is that of its folder, until somebody writes it. */
async function lendFile(path: string): Promise<true> {
  const { time, kind } = folderOf(basename(dirname(path)))!
  await utimes(path, new Date(time), new Date(time))
  // A program that can't save it asks for another place. What it saved here, nobody would find.
  if (kind !== 'picture') await chmod(path, 0o400)
  return true
}

async function isUntouched(path: string, time: number): Promise<boolean> {
  const { mtimeMs } = await stat(path)
  return Math.abs(mtimeMs - time) < SAME_TIME_MS
}

/** Whether somebody has saved something in this folder, or may still send what it has. */
export async function isStillNeeded(name: string): Promise<boolean> {
  const folder = folderOf(name)
  if (!folder) return false
  const { time, kind } = folder
  if (kind === 'mail' && Date.now() - time < MAIL_MS) return true
  for (const file of await readdir(userPath('temp', name))) {
    // By such files, programs tell each other what they have open.
    const isLock = /^(\.|~\$)/.test(file)
    if (!isLock && !(await isUntouched(userPath('temp', name, file), time))) return true
  }
  return false
}

/** Deletes what earlier runs have left to be mailed under this name. */
async function dropMailCopies(name: string): Promise<true> {
  for (const entry of await readdir(userPath('temp')).catch(() => [])) {
    const folder = folderOf(entry)
    if (folder?.kind !== 'mail' || folder.time > begun) continue
    const path = join(userPath('temp', entry), basename(name))
    if (await isUntouched(path, folder.time).catch(() => false)) await rm(path)
  }
  return true
}

export const lentFileHandlers = { lendFile, dropMailCopies } satisfies Partial<Handlers>
