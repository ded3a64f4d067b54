// The file of a large document goes from its engine to the disk without lying in the window's memory.
import type { Doc, SavedParts } from '../document/doc'
import { isTyping } from '../document/typing'
import { sentInParts } from '../velm'

/** Up to this size, handing it over in one piece is quicker. */
const LARGE_BYTES = 40_000_000

interface FileInParts {
  /** Stands for the file in a request to the host. */
  file: Uint8Array
  /** Whoever takes them ends them. */
  parts: SavedParts
}

/** Null for a small document, and for one whose file is locked or written into on its way. */
export async function takenInParts(doc: Doc, date?: Date): Promise<FileInParts | null> {
  if (doc.info!.fileSize <= LARGE_BYTES || doc.protection.lock || isTyping(doc)) return null
  const parts = await doc.saveInParts(date)
  return { file: sentInParts(parts), parts }
}
