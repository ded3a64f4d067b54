// The file that saving gives: the one that was opened if nothing has changed, that one plus a single
// incremental update, or a full save.
import { equal } from '../../common/crypto/bytes'
import type { EngineHost } from '../host'
import { INCREMENTAL } from './file-writer'
import { compacted } from './loaded-file'
import { withDifferences } from './object-diff'
import { openSaved, SavedFile } from './saved-file'

export interface SaveOptions {
  removeSecurity?: boolean
  incremental?: boolean
  /** A full save even of an unchanged document, to drop what its file no longer uses. */
  rewrite?: boolean
}

/** The file that a document was opened from or replaced by; its changes are appended to that. */
export interface Origin {
  length: number
  /** Its last bytes, with trailer and offsets: enough to recognise it at the start of a later version. */
  tail: Uint8Array
  /** It is the user's own file, not the result of a change that replaced the whole document. */
  isUnchanged: boolean
  /** For a file whose page tree had to be mended. */
  repair?: { damaged: Uint8Array<ArrayBuffer>; result: Uint8Array }
}

export function originOf(bytes: Uint8Array): Origin {
  return { length: bytes.length, tail: new Uint8Array(bytes.subarray(-4096)), isUnchanged: false }
}

function startsWith(bytes: Uint8Array, { length, tail }: Origin): boolean {
  return equal(bytes.subarray(length - tail.length, length), tail)
}

/** How many signatures are still there, with the bytes that they cover. */
export function keptSignatures(host: EngineHost, id: string): number {
  const isAppended = startsWith(host.written(id), host.peek(id).origin)
  return isAppended ? host.signatureFields(id).signatures.length : 0
}

/** Always a buffer of its own, because it moves to the page. */
export function savedBytes(
  host: EngineHost,
  id: string,
  { removeSecurity, incremental, rewrite }: SaveOptions
): Uint8Array<ArrayBuffer> {
  const bytes = host.written(id)
  const { origin, loaded, pw } = host.peek(id)
  if (removeSecurity || rewrite) return compacted(host, bytes, pw, removeSecurity)
  // A repair that only served to open the file is no change.
  const { repair } = origin
  if (repair && equal(bytes, repair.result)) return repair.damaged.slice()
  if (loaded.isDamaged) {
    if (loaded.isRebuilt(bytes) && origin.isUnchanged) return loaded.bytes()
    // Only PDFium can append to a file whose cross-reference sections it had to rebuild.
    if (incremental) return host.write(host.docPtr(id), INCREMENTAL)
  }
  if (!startsWith(bytes, origin)) return incremental ? bytes.slice() : compacted(host, bytes, pw)
  if (bytes.length === origin.length && (incremental || origin.isUnchanged)) return bytes.slice()
  if (!incremental) return compacted(host, bytes, pw)
  // Each change has appended an update; what was typed and deleted again mustn't reach the disk.
  const base = new SavedFile(bytes.subarray(0, origin.length), pw)
  const now = openSaved(bytes, pw)
  const saved = withDifferences(base, now, now.numbersFrom(origin.length))
  return saved === base.bytes ? saved.slice() : (saved as Uint8Array<ArrayBuffer>)
}
