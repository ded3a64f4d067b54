// The file that a document came from. Saving appends to it, where it can.
import { equal } from '../../common/crypto/bytes'
import type { FileVersion } from './file-version'

/** The file that a document was opened from or replaced by; its changes are appended to that. */
export interface Origin<File = FileVersion> {
  length: number
  /** Its last bytes, with trailer and offsets: enough to recognise it at the start of a later version. */
  tail: Uint8Array
  /** It is the user's own file, not the result of a change that replaced the whole document. */
  isUnchanged: boolean
  /** For a file that came damaged: it goes on as the result, but an unchanged document stays as it came. */
  repair?: {
    damaged: File
    result: File
    /** Nothing was damaged: the result only lacks what stands before the header, or what PDFium misreads. */
    isSound?: boolean
  }
  /** The page tree promises pages that the file doesn't have. */
  lacksPages?: boolean
}

/** The same with its files given otherwise. */
export const withFiles = <From, To>(
  { repair, ...origin }: Origin<From>,
  fileOf: (file: From) => To
): Origin<To> => ({
  ...origin,
  repair: repair && { ...repair, damaged: fileOf(repair.damaged), result: fileOf(repair.result) }
})

export function originOf(file: FileVersion): Origin {
  const { length } = file
  return { length, tail: new Uint8Array(file.subarray(length - 4096)), isUnchanged: false }
}

/** For a document that goes on from the repair of its file. */
export function repairedOrigin(origin: Origin, damaged: FileVersion, result: FileVersion): Origin {
  const { isUnchanged, lacksPages } = origin
  const repair = isUnchanged
    ? { damaged: origin.repair?.damaged ?? damaged, result }
    : origin.repair
  return { ...originOf(result), isUnchanged, lacksPages, repair }
}

/** Whether this version only appends to it. */
export function startsWith(file: FileVersion, { length, tail }: Origin): boolean {
  return equal(file.subarray(length - tail.length, length), tail)
}
