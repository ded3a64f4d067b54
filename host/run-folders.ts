// Folders among the system's temporary ones that belong to one run and go with it. Their names hold the
// number of its process, by which a later run finds those of one that was killed.
import { mkdtempSync, rmSync } from 'node:fs'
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
  process.on('exit', () => {
    try {
      rmSync(path, { recursive: true, force: true, maxRetries: 3 })
    } catch {
      // Thrown here, an error would keep the process alive, and deaf to signals. Another program may
      // still be writing into the folder.
    }
  })
}

export async function removeLeftFolders(parent = tmpdir()): Promise<void> {
  for (const name of await readdir(parent).catch(() => [])) {
    const pid = Number(NAME.exec(name)?.[1])
    if (!pid || pid === process.pid || isRunning(pid)) continue
    // Another user's can't be removed.
    await rm(join(parent, name), { recursive: true, force: true }).catch(() => {})
  }
}
