// Reads the objects of a file from their byte offsets, as they are stored there: an encrypted one stays so.
import type { FileVersion } from './file-version'
import { type PdfDict, type PdfValue, Ref, readValue, referenceAfter } from './pdf-syntax'
import type { SavedObject } from './xref-writer'

export const BROKEN = 'Vellumora could not read the file it has written.'

/** Most objects without their data are shorter. */
export const FIRST_READ = 512
const LONGEST_GUESS = 2 ** 17
const [LETTER_B, LETTER_J, LETTER_O] = [0x62, 0x6a, 0x6f]
/** More than is looked at behind a value. */
const AFTER_END = 80

/** What follows an object's value. Some writers forget "endobj". */
const AFTER_VALUE = /^\s*(?:endobj|stream|xref|trailer|startxref|\d+\s+\d+\s+obj|%|$)/

/** The keyword of a stream, up to its data. */
const STREAM = /^\s*stream(?:[ \t]*(?:\r?\n|\r))?/

interface ReadObject extends SavedObject {
  num: number
  end: number
  /** Readers may understand it differently. */
  isOdd: boolean
}

export class ObjectReader {
  /** By their offsets, while somebody comes back to the same objects. */
  kept?: Map<number, ReadObject | null>
  /** The objects that are being read for the length of a stream. */
  private readonly lengths = new Set<number>()

  constructor(
    private readonly bytes: FileVersion,
    /** Follows an indirect reference. */
    private readonly resolve: (ref: Ref) => PdfValue | undefined
  ) {}

  /** The object at this offset; null when none is there. */
  read(start: number): ReadObject | null {
    const known = this.kept?.get(start)
    if (known !== undefined) return known
    const object = this.parse(start)
    this.kept?.set(start, object)
    return object
  }

  private parse(start: number): ReadObject | null {
    for (let length = FIRST_READ; ; length = this.longerRead(start, length)) {
      const text = this.bytes.text(start, length)
      const head = /^\s*(\d+)\s+\d+\s*obj\s*/.exec(text)
      if (!head) return null
      const read = readValue(text, head[0].length)
      // A value at the very end may go on, and the keyword of a stream follows it.
      if (read && read.end + 64 < length) {
        const after = text.slice(read.end, read.end + 64)
        const [num, end] = [Number(head[1]), start + read.end]
        const rest = referenceAfter(after)
        if (rest) {
          const value = new Ref(Number(read.value), rest.gen)
          return { num, value, end: end + rest.length, isOdd: false }
        }
        const isOdd = read.isOdd || !AFTER_VALUE.test(after)
        return { num, value: read.value, data: this.data(read.value, after, end), end, isOdd }
      }
      if (start + length > this.bytes.length) throw new Error(BROKEN)
    }
  }

  /**
   * Up to the "endobj" if it is near, because what follows is often binary, which takes long to decode. A long
   * string, such as a signature's, has no "j" before its "endobj": that saves reading it in steps.
   */
  private longerRead(start: number, length: number): number {
    const rest = this.bytes.subarray(start + length, start + LONGEST_GUESS)
    const ahead = rest.indexOf(LETTER_J)
    const near = length === FIRST_READ ? 7 * length : 0
    for (let at = ahead; at >= 0 && at < near; at = rest.indexOf(LETTER_J, at + 1))
      if (rest[at - 1] === LETTER_B && rest[at - 2] === LETTER_O) return length + at + AFTER_END
    return Math.max(8 * length, length + ahead + FIRST_READ)
  }

  private data(dict: PdfValue, after: string, at: number): Uint8Array | undefined {
    const keyword = dict instanceof Map && STREAM.exec(after)
    if (!keyword) return undefined
    const from = at + keyword[0].length
    const stated = from + this.lengthOf(dict)
    const isRight = /^\s*endstream/.test(this.bytes.text(stated, 32))
    return this.bytes.subarray(from, isRight ? stated : this.endOfStream(from))
  }

  /** The stated one; NaN for a /Length that only reading this very stream would tell. */
  private lengthOf(dict: PdfDict): number {
    const length = dict.get('Length')
    if (!(length instanceof Ref)) return Number(length)
    if (this.lengths.has(length.num)) return Number.NaN
    this.lengths.add(length.num)
    try {
      return Number(this.resolve(length))
    } finally {
      this.lengths.delete(length.num)
    }
  }

  /** Finds the end of a stream whose /Length is wrong, as PDFium does. */
  private endOfStream(from: number): number {
    const step = 65_536
    for (let at = from; at < this.bytes.length; at += step) {
      const found = /(\r\n|\n|\r)?(?:endstream|endobj)/.exec(this.bytes.text(at, step + 16))
      if (found) return at + found.index
    }
    throw new Error(BROKEN)
  }

  /** The same with its data, up to where its "endobj" is due. */
  whole(at: number): ReadObject | null {
    const object = this.read(at)
    if (!object?.data) return object
    const [keyword] = STREAM.exec(this.bytes.text(object.end, 64))!
    const last = object.end + keyword.length + object.data.length
    const [closing] = /^\s*(?:endstream)?/.exec(this.bytes.text(last, 32))!
    return { ...object, end: last + closing.length }
  }
}
