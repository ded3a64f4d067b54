// Folders among the system's temporary ones that belong to one run and go with it. Their names hold the
// number of its process, by which a later run finds those of one that was killed.
import { mkdtempSync } from 'node:fs'
import { readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { isRunning } from './system/tools'

const NAME = /^vellumora-(?:cli|job|print)-(\d+)-/

/** Makes a folder for this run, which removes it itself. */
export function runFolder(kind: 'cli' | 'job' | 'print', parent = tmpdir()): string {
  void removeLeftFolders(parent)
  return mkdtempSync(join(parent, `vellumora-${kind}-${process.pid}-`))
}

export async function removeLeftFolders(parent = tmpdir()): Promise<void> {
  for (const name of await readdir(parent).catch(() => [])) {
    const pid = Number(NAME.exec(name)?.[1])
    if (!pid || pid === process.pid || isRunning(pid)) continue
    // Another user's can't be removed.
    await rm(join(parent, name), { recursive: true, force: true }).catch(() => {})
  }
}
