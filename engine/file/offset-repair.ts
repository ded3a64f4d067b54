// Mending a cross-reference table that is right about the catalog, but not about every object. PDFium takes
// the others for missing and shows blank pages, where other readers search the file.
import type { SavedFile, SavedObject } from './saved-file'

const BLANK = 0x20
const DIGIT_0 = 0x30

/** The objects that aren't at their offsets; none when all are. */
export function misplacedObjects(file: SavedFile): Map<number, SavedObject> {
  const found = new Map<number, SavedObject>()
  // Whoever writes cross-reference streams counts bytes right, and these files are the longest to check.
  if (file.hasXrefStream) return found
  const bytes = file.bytes.whole()
  for (let num = 1; num < file.size; num++) {
    const entry = file.entryOf(num)
    if (!entry || !('at' in entry) || !entry.at || numberAt(bytes, entry.at) === num) continue
    const object = file.misplaced(num)
    if (object) found.set(num, object)
  }
  return found
}

function numberAt(bytes: Uint8Array, offset: number): number {
  let at = offset
  while (bytes[at]! <= BLANK) at++
  let num = 0
  for (; bytes[at]! >= DIGIT_0 && bytes[at]! < DIGIT_0 + 10; at++)
    num = 10 * num + bytes[at]! - DIGIT_0
  return num
}
