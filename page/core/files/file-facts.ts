// What is known of the documents' files, to notice when another program has changed one.
import type { FileStat } from '../../../host/contract'
import { app } from '../app'
import type { Doc } from '../document/doc'
import { velm } from '../velm'

/** Network drives round the time of a file that was just written, or set it a moment later. */
const SAME_TIME_MS = 3000

/** The files as they were when they were last read or written here. */
export const knownFiles = new WeakMap<Doc, FileStat | null>()

export const factsOf = (path: string) => velm.stat(path).catch(() => null)

/** Whether somebody else has written the document's file. One that is gone is simply written again. */
export function changedElsewhere(doc: Doc, now: FileStat | null): boolean {
  const before = knownFiles.get(doc)
  if (!before || !now) return false
  const late = Math.abs(now.mtimeMs - before.mtimeMs)
  // Only the computer's own files have an id, and exact times.
  return now.size !== before.size || late > (before.id ? 0 : SAME_TIME_MS)
}

/** The open document whose file this is. */
export async function findOpen(path: string): Promise<Doc | undefined> {
  const same = app.docs.find(doc => doc.path === path)
  if (same) return same
  const alike = app.docs.find(doc => doc.path?.toLowerCase() === path.toLowerCase())
  // Elsewhere than on Linux both names mean one file.
  if (alike && app.info.platform === 'linux' && (await velm.exists(path))) return undefined
  return alike
}
