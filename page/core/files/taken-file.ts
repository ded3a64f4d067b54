// A document's file on its way to the disk: encrypted again for those who may read it. That of a large document
// goes there from its engine, part by part, without lying in the window's memory.
import { noteFault } from '../../../common/faults'
import type { Doc } from '../document/doc'
import { LARGE_BYTES, partsOfFile } from '../document/doc-copy'
import type { Protection } from '../document/protection'
import { type FileWithTyping, fileToSave, isTyping } from '../document/typing'
import { sentInParts } from '../velm'
import { sealed } from './sealing'

/** With what the document was like at that moment. Whoever takes it ends it. */
export interface TakenFile {
  edits: number
  protection: Protection
  typed: FileWithTyping['typed']
  /** In the clear; null for a large document. */
  bytes: Uint8Array | null
  /** As it is written, in a request to the host. */
  file: Uint8Array
  end(): void
}

/** The caller holds the document's turn. With a `date`, a changed one says that it was modified then. */
export async function takeFile(
  doc: Doc,
  date?: Date,
  inOnePiece: typeof fileToSave = fileToSave
): Promise<TakenFile> {
  const { edits, protection } = doc
  const state = { edits, protection }
  // That of a signed document is kept, and others are locked or written into on their way.
  const isWhole = protection.incremental || protection.lock || isTyping(doc)
  if (doc.info!.fileSize > LARGE_BYTES && !isWhole) {
    const parts = await doc.saveInParts(date).catch(noteFault)
    if (parts)
      return { ...state, typed: new Map(), bytes: null, file: sentInParts(parts), end: parts.end }
  }
  const taken = await inOnePiece(doc, date)
  const parts = partsOfFile(taken.bytes)
  if (parts) return { ...state, ...taken, bytes: null, file: taken.bytes, end: parts.end }
  return { ...state, ...taken, file: await sealed(doc, taken.bytes), end() {} }
}
