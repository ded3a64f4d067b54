// A file as PDFium writes it: every object on its own, and one plain table of their places.
import {
  type PdfDict,
  type PdfValue,
  Ref,
  readValue,
  toBytes,
  toText,
  writeValue
} from './pdf-syntax'

export interface SavedObject {
  value: PdfValue
  /** What a stream holds, as it is stored. */
  data?: Uint8Array
}

/** The length of an entry in the table of places. */
const ENTRY = 20
/** Most objects without their data are shorter. */
const FIRST_READ = 1024
/** Room for a trailer. */
const TRAILER = 65_536

export class SavedFile {
  readonly trailer: PdfDict
  private readonly table: number
  private readonly sections: { first: number; count: number; at: number }[] = []

  constructor(readonly bytes: Uint8Array) {
    const end = /startxref\s+(\d+)\s+%%EOF\s*$/.exec(this.text(bytes.length - 64, 64))
    this.table = Number(end?.[1])
    this.trailer = this.readTable(this.table)
    // What `with` has added stands before what it was added to, so newer objects are found first.
    for (let older = this.trailer.get('Prev'); older !== undefined; )
      older = this.readTable(Number(older)).get('Prev')
  }

  private readTable(start: number): PdfDict {
    let at = start + this.match(/^xref\s+/, start)[0].length
    for (;;) {
      const head = /^(\d+) (\d+)\s+/.exec(this.text(at, 40))
      if (!head) break
      const [first, count] = [Number(head[1]), Number(head[2])]
      at += head[0].length
      this.sections.push({ first, count, at })
      at += count * ENTRY
    }
    const trailer = readValue(this.text(at, TRAILER), 'trailer'.length)?.value
    if (!(trailer instanceof Map)) throw new Error(BROKEN)
    return trailer
  }

  private text(from: number, length: number): string {
    return toText(this.bytes.subarray(Math.max(0, from), from + length))
  }

  private match(pattern: RegExp, at: number): RegExpExecArray {
    const found = pattern.exec(this.text(at, 64))
    if (!found) throw new Error(BROKEN)
    return found
  }

  /** The object of this number; null when the file has none. */
  object(num: number): SavedObject | null {
    const section = this.sections.find(({ first, count }) => num >= first && num < first + count)
    const entry = section && this.text(section.at + (num - section.first) * ENTRY, ENTRY)
    if (entry?.[17] !== 'n') return null
    const start = Number(entry.slice(0, 10))
    const head = this.match(/^\s*\d+ \d+ obj\s*/, start)[0].length
    for (let length = FIRST_READ; ; length *= 8) {
      const read = readValue(this.text(start, length), head)
      if (read) return { value: read.value, data: this.data(read.value, start + read.end) }
      if (start + length > this.bytes.length) throw new Error(BROKEN)
    }
  }

  private data(dict: PdfValue, at: number): Uint8Array | undefined {
    const keyword = dict instanceof Map && /^\s*stream\r?\n/.exec(this.text(at, 32))
    if (!keyword) return undefined
    const from = at + keyword[0].length
    return this.bytes.subarray(from, from + Number(this.resolve(dict.get('Length'))))
  }

  /** The value itself, also when it stands in an object of its own. */
  resolve(value: PdfValue | undefined): PdfValue | undefined {
    return value instanceof Ref ? this.object(value.num)?.value : value
  }

  /** The file with these objects added, or put in the place of those with the same numbers. */
  with(objects: Map<number, SavedObject>): Uint8Array<ArrayBuffer> {
    const trailer = new Map(this.trailer)
    const size = Array.from(objects.keys()).reduce(
      (most, num) => Math.max(most, num + 1),
      Number(trailer.get('Size'))
    )
    trailer.set('Size', String(size))
    trailer.set('Prev', String(this.table))
    return writeObjects(this.bytes, objects, trailer)
  }
}

/** Appends objects, the table of their places and the trailer to the beginning of a file. */
export function writeObjects(
  beginning: Uint8Array,
  objects: Map<number, SavedObject>,
  trailer: PdfDict
): Uint8Array<ArrayBuffer> {
  const parts = [beginning]
  let at = beginning.length
  const add = (part: string | Uint8Array) => {
    const bytes = typeof part === 'string' ? toBytes(part) : part
    parts.push(bytes)
    at += bytes.length
  }
  const numbers = [...objects.keys()].sort((a, b) => a - b)
  const table = numbers.map(num => {
    const place = String(at).padStart(10, '0')
    const { value, data } = objects.get(num)!
    add(`${num} 0 obj\n${writeValue(value)}\n`)
    if (data) {
      add('stream\n')
      add(data)
      add('\nendstream\n')
    }
    add('endobj\n')
    return `${num} 1\n${place} 00000 n \n`
  })
  const start = at
  add(`xref\n${table.join('')}trailer\n${writeValue(trailer)}\nstartxref\n${start}\n%%EOF\n`)
  const file = new Uint8Array(at)
  at = 0
  for (const part of parts) {
    file.set(part, at)
    at += part.length
  }
  return file
}

const BROKEN = 'Vellumora could not read the file it has written.'
