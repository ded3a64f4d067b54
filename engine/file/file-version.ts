// The versions of a file. Each change appends an incremental update, so a version is the parts of the one
// before it and one more: however large the file is, its beginning exists once.

import { joinPieces, type Piece } from '../../common/pieces'
import { ArrivingFile } from './arriving-file'
import { toText } from './pdf-syntax'

/** Smaller pieces are put together: a file of very many parts is slow to read. */
const LARGE = 2 ** 18

export class FileVersion {
  readonly length: number

  private constructor(
    readonly parts: readonly Uint8Array[],
    /** The offset of each part. */
    private readonly starts: readonly number[],
    /** The version that this one was appended to. */
    readonly before?: FileVersion,
    /** Set when the first part may not be there yet. */
    readonly arriving?: ArrivingFile
  ) {
    this.length = starts.at(-1)! + parts.at(-1)!.length
  }

  /** The bytes aren't copied, so nobody may change them from now on. */
  static of(file: Uint8Array | ArrayBuffer | ArrivingFile | FileVersion): FileVersion {
    if (file instanceof FileVersion) return file
    if (file instanceof ArrivingFile) return new FileVersion([file.bytes], [0], undefined, file)
    return new FileVersion([file instanceof Uint8Array ? file : new Uint8Array(file)], [0])
  }

  /** A file of these stretches. Large ones stay where they lie. */
  static ofPieces(pieces: Piece[]): FileVersion {
    const parts: Uint8Array[] = []
    let small: Piece[] = []
    const endSmall = () => {
      if (small.length) parts.push(joinPieces(small))
      small = []
    }
    for (const piece of pieces)
      if (typeof piece === 'string' || piece.length < LARGE) small.push(piece)
      else {
        endSmall()
        parts.push(piece)
      }
    endSmall()
    let length = 0
    const starts = parts.map(part => {
      length += part.length
      return length - part.length
    })
    return new FileVersion(parts, starts)
  }

  get isWhole(): boolean {
    return this.arriving?.isWhole ?? true
  }

  append(part: Uint8Array): FileVersion {
    const { parts, starts, length, arriving } = this
    return new FileVersion([...parts, part], [...starts, length], this, arriving)
  }

  /** These bytes where they lie; a copy only if they reach across two parts. */
  subarray(from = 0, to = this.length): Uint8Array {
    const { parts, starts } = this
    const [begin, end] = [Math.max(0, from), Math.min(to, this.length)]
    this.arriving?.need(begin, end)
    if (end <= parts[0]!.length) return parts[0]!.subarray(begin, Math.max(begin, end))
    // The last part that begins before the end.
    let last = 0
    for (let above = parts.length; above - last > 1; ) {
      const middle = (last + above) >> 1
      if (starts[middle]! < end) last = middle
      else above = middle
    }
    if (begin >= starts[last]!)
      return parts[last]!.subarray(begin - starts[last]!, end - starts[last]!)
    const copy = new Uint8Array(end - begin)
    for (let i = last; i >= 0 && starts[i]! + parts[i]!.length > begin; i--) {
      const skipped = Math.max(0, begin - starts[i]!)
      copy.set(parts[i]!.subarray(skipped, end - starts[i]!), starts[i]! + skipped - begin)
    }
    return copy
  }

  /** The same as characters, one for each byte. */
  text(from: number, length: number): string {
    return toText(this.subarray(from, from + length))
  }

  /** The file in one piece: the bytes themselves if they are, so whoever gives them away takes a `copy`. */
  whole(): Uint8Array<ArrayBuffer> {
    const [first] = this.parts
    if (this.parts.length > 1) return this.copy()
    this.arriving?.need(0, this.length)
    return first as Uint8Array<ArrayBuffer>
  }

  copy(): Uint8Array<ArrayBuffer> {
    this.arriving?.need(0, this.length)
    const file = new Uint8Array(this.length)
    for (const [i, part] of this.parts.entries()) file.set(part, this.starts[i])
    return file
  }

  /** The file as it was when it had this length. */
  upTo(length: number): FileVersion {
    for (const version of this.history()) if (version.length === length) return version
    return FileVersion.of(this.subarray(0, length))
  }

  /** The length of the newest version from which both go on; 0 when they have nothing in common. */
  sharedLength(other: FileVersion): number {
    const own = new Set(this.history())
    for (const version of other.history()) if (own.has(version)) return version.length
    return 0
  }

  /** How many bytes these versions take beside this one. What several share counts once. */
  sizeOfOthers(others: Iterable<FileVersion>): number {
    const counted = new Set(this.history())
    let size = 0
    for (const other of others)
      for (const version of other.history()) {
        if (counted.has(version)) break
        counted.add(version)
        size += version.parts.at(-1)!.length
      }
    return size
  }

  /** This version and all before it, the newest first. */
  private *history(): Generator<FileVersion> {
    for (let version: FileVersion | undefined = this; version; version = version.before)
      yield version
  }
}
