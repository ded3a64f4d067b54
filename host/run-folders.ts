// Folders among the system's temporary ones that belong to one run and go with it. Their names hold the
// number of its process, by which a later run finds those of one that was killed.
import { mkdirSync, mkdtempSync, rmSync, statfsSync, writeFileSync } from 'node:fs'
import { readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { isRunning } from './system/tools'

const NAME = /^vellumora-(?:cli|job|print)-(\d+)-/

/** Makes a folder for this run. Whoever needs it until the end calls `removeAtExit`. */
export function runFolder(kind: 'cli' | 'job' | 'print', parent = tmpdir()): string {
  void removeLeftFolders(parent)
  return mkdtempSync(join(parent, `vellumora-${kind}-${process.pid}-`))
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
  const probe = join(folder, `vellumora-probe-${process.pid}`)
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    writeFileSync(probe, new Uint8Array(PROBE_BYTES))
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

export async function removeLeftFolders(parent = tmpdir()): Promise<void> {
  for (const name of await readdir(parent).catch(() => [])) {
    const pid = Number(NAME.exec(name)?.[1])
    if (!pid || pid === process.pid || isRunning(pid)) continue
    // Another user's can't be removed.
    await rm(join(parent, name), { recursive: true, force: true }).catch(() => {})
  }
}
