// Replacing a file that another program, or another window of this one, may save at the same moment.
import { createHash } from 'node:crypto'
import type { Stats } from 'node:fs'
import { readFile, rename, rm, stat, writeFile } from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'
import type { FileStat } from '../contract'
import { isOwnerRunning, OWN_MARK } from '../system/tools'
import { userFolder, userPath } from '../this-run'
import { placeOf } from './places'

export async function facts(path: string): Promise<Stats | null> {
  try {
    return await stat(path)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null
    throw error
  }
}

export const statOf = (facts: Stats): FileStat => ({
  size: facts.size,
  mtimeMs: facts.mtimeMs,
  dir: facts.isDirectory(),
  id: `${facts.dev}:${facts.ino}`
})

const OVERTAKEN =
  'Another program has saved this file at the same moment. Save again to choose which version stays.'

export async function mustBeKnown(path: string, known: FileStat | null): Promise<void> {
  if (!isSame(await facts(path), known, path)) throw new Error(OVERTAKEN)
}

/** Moves a file over one that nobody has changed meanwhile, and makes sure that it is there afterwards. */
export async function replaceKnown(
  target: string,
  from: string,
  known: FileStat | null
): Promise<void> {
  const unlock = await lock(target)
  try {
    await mustBeKnown(target, known)
    const own = await facts(from)
    await rename(from, target)
    await mustBeKnown(target, own && statOf(own))
  } finally {
    await unlock()
  }
}

/** Network drives round the time of a file that was just written, or set it a moment later. */
const SAME_TIME_MS = 3000

function isSame(facts: Stats | null, known: FileStat | null, path: string): boolean {
  if (!facts || !known) return !facts && !known
  const { size, mtimeMs, id } = statOf(facts)
  const late = Math.abs(mtimeMs - known.mtimeMs)
  const isOne = !known.id || id === known.id
  return size === known.size && (!late || (isOne && placeOf(path) !== null && late < SAME_TIME_MS))
}

/** A process writes its mark into its lock at once. */
const LOCKED_MS = 2000
/** Nobody needs one for so long, and not every system tells who has left it. */
const ABANDONED_MS = 30_000

const locks = new Set<string>()

/** Keeps other saves of this program from replacing the file between a look at it and the move. */
async function lock(target: string): Promise<() => Promise<void>> {
  const name = createHash('sha1').update(target).digest('hex')
  const path = userPath('locks', name)
  for (const begun = Date.now(); ; await wait(5)) {
    try {
      userFolder('locks')
      await writeFile(path, OWN_MARK, { flag: 'wx' })
      locks.add(path)
      return () => {
        locks.delete(path)
        return rm(path, { force: true })
      }
    } catch (error) {
      // The disk of the user-data folder may be full or read-only, and that of the file not.
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') return async () => {}
      const waited = Date.now() - begun
      if (locks.has(path) || waited < LOCKED_MS) continue
      const owner = await readFile(path, 'utf8').catch(() => '')
      // A killed process has left it.
      if (waited > ABANDONED_MS || !isOwnerRunning(owner)) await rm(path, { force: true })
    }
  }
}
