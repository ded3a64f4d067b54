// A lazy parser of PDF file structure (ISO 32000-1, 7.5): cross-reference tables and streams, object
// streams and trailers. It also appends incremental updates.
import { unzlibSync } from 'fflate'
import { type PdfDict, type PdfValue, Ref, readValue, toText, writeValue } from './pdf-syntax'
import { xrefSection } from './xref-writer'

export interface SavedObject {
  value: PdfValue
  /** A stream's raw data, still encoded. */
  data?: Uint8Array
  /** The generation number. */
  gen?: number
}

/** Where an object is: at a byte offset, or at an index in an object stream. Null when it is free. */
type XrefEntry = { at: number; gen: number } | { stream: number; index: number } | null

/** A run of consecutive object numbers in a cross-reference section. */
interface Subsection {
  first: number
  count: number
  entry(index: number): XrefEntry
}

/** The length of an entry in a cross-reference table. */
const ENTRY = 20
/** Most objects without their data are shorter. */
const FIRST_READ = 512
/** Room for a trailer. */
const TRAILER = 65_536
const MAX_SECTIONS = 10_000

export class SavedFile {
  /** The newest trailer. */
  readonly trailer: PdfDict
  /** The newest first. */
  private readonly subsections: Subsection[] = []
  private readonly startxref: number
  private readonly objectStreams = new Map<number, ObjectStream>()

  constructor(readonly bytes: Uint8Array) {
    if (!this.text(0, 5).startsWith('%PDF-')) throw new Error(BROKEN)
    const end = /startxref\s+(\d+)\s+%%EOF\s*$/.exec(this.text(bytes.length - 1024, 1024))
    this.startxref = end ? Number(end[1]) : Number.NaN
    const read = new Set<number>()
    const next = [this.startxref]
    let newest: PdfDict | undefined
    for (let at = next.pop(); at !== undefined; at = next.pop()) {
      if (read.has(at)) continue
      if (!(at < bytes.length) || read.size > MAX_SECTIONS) throw new Error(BROKEN)
      read.add(at)
      const trailer = this.readXrefSection(at)
      newest ??= trailer
      // In a hybrid-reference file /XRefStm is searched before /Prev, so it is pushed last.
      for (const key of ['Prev', 'XRefStm'])
        if (trailer.has(key)) next.push(Number(trailer.get(key)))
    }
    this.trailer = newest!
    const root = this.resolve(this.trailer.get('Root'))
    if (!(root instanceof Map && root.has('Pages'))) throw new Error(BROKEN)
  }

  private readXrefSection(start: number): PdfDict {
    const table = /^\s*xref\s+/.exec(this.text(start, 64))
    if (!table) return this.readXrefStream(start)
    let at = start + table[0].length
    for (;;) {
      const head = /^(\d+)\s+(\d+)\s+/.exec(this.text(at, 40))
      if (!head) break
      const [first, count] = [Number(head[1]), Number(head[2])]
      const entries = at + head[0].length
      const entry = (index: number): XrefEntry => {
        const row = /^(\d{10}) (\d{5}) ([nf])/.exec(this.text(entries + index * ENTRY, ENTRY))
        if (!row) throw new Error(BROKEN)
        return row[3] === 'n' ? { at: Number(row[1]), gen: Number(row[2]) } : null
      }
      this.subsections.push({ first, count, entry })
      at = entries + count * ENTRY
    }
    const trailer = /^\s*trailer/.exec(this.text(at, 32))
    const dict = trailer && readValue(this.text(at, TRAILER), trailer[0].length)?.value
    if (!(dict instanceof Map)) throw new Error(BROKEN)
    return dict
  }

  private readXrefStream(start: number): PdfDict {
    const { value, data } = this.read(start) ?? {}
    const rows = value && data && inflated(value, data)
    if (!(value instanceof Map) || value.get('Type') !== '/XRef' || !rows) throw new Error(BROKEN)
    const numbers = (key: string) => (value.get(key) as PdfValue[] | undefined)?.map(Number)
    const widths = numbers('W')!
    const width = widths.reduce((sum, part) => sum + part, 0)
    const field = (row: number, part: number): number => {
      let at = row * width
      for (let i = 0; i < part; i++) at += widths[i]
      let number = 0
      for (let i = 0; i < widths[part]; i++) number = number * 256 + rows[at + i]
      return number
    }
    const ranges = numbers('Index') ?? [0, Number(value.get('Size'))]
    let row = 0
    for (let i = 0; i + 1 < ranges.length; i += 2) {
      const begin = row
      const entry = (index: number): XrefEntry => {
        const kind = widths[0] ? field(begin + index, 0) : 1
        const [a, b] = [field(begin + index, 1), field(begin + index, 2)]
        return kind === 1 ? { at: a, gen: b } : kind === 2 ? { stream: a, index: b } : null
      }
      this.subsections.push({ first: ranges[i], count: ranges[i + 1], entry })
      row += ranges[i + 1]
    }
    return value
  }

  private text(from: number, length: number): string {
    return toText(this.bytes.subarray(Math.max(0, from), from + length))
  }

  private entryOf(num: number): XrefEntry {
    const section = this.subsections.find(({ first, count }) => num >= first && num < first + count)
    return section ? section.entry(num - section.first) : null
  }

  /** The object of this number; null when the file has none. */
  object(num: number): SavedObject | null {
    const entry = this.entryOf(num)
    if (!entry) return null
    if ('at' in entry) {
      const read = this.read(entry.at)
      // PDFium, too, treats an object as missing when its offset holds another one.
      return read?.num === num ? { value: read.value, data: read.data, gen: entry.gen } : null
    }
    const value = this.objectStream(entry.stream).value(entry.index, num)
    return value === null ? null : { value, gen: 0 }
  }

  private objectStream(num: number): ObjectStream {
    const known = this.objectStreams.get(num)
    if (known) return known
    const stream = this.object(num)
    const text = stream?.data && inflated(stream.value, stream.data)
    if (!(stream?.value instanceof Map) || !text) throw new Error(BROKEN)
    const objectStream = new ObjectStream(
      toText(text),
      Number(this.resolve(stream.value.get('First')))
    )
    this.objectStreams.set(num, objectStream)
    return objectStream
  }

  private read(start: number): (SavedObject & { num: number }) | null {
    const head = /^\s*(\d+)\s+\d+\s+obj\s*/.exec(this.text(start, 64))
    if (!head) return null
    for (let length = FIRST_READ; ; length *= 8) {
      const read = readValue(this.text(start, length), head[0].length)
      // A value at the very end may go on.
      if (read && read.end < length)
        return {
          num: Number(head[1]),
          value: read.value,
          data: this.data(read.value, start + read.end)
        }
      if (start + length > this.bytes.length) throw new Error(BROKEN)
    }
  }

  private data(dict: PdfValue, at: number): Uint8Array | undefined {
    const keyword = dict instanceof Map && /^\s*stream(\r?\n|\r)?/.exec(this.text(at, 64))
    if (!keyword) return undefined
    const from = at + keyword[0].length
    const stated = from + Number(this.resolve(dict.get('Length')))
    const isRight = /^\s*endstream/.test(this.text(stated, 32))
    return this.bytes.subarray(from, isRight ? stated : this.endOfStream(from))
  }

  /** Finds the end of a stream whose /Length is wrong. */
  private endOfStream(from: number): number {
    const step = 65_536
    for (let at = from; at < this.bytes.length; at += step) {
      const found = /(\r\n|\n|\r)?endstream/.exec(this.text(at, step + 16))
      if (found) return at + found.index
    }
    throw new Error(BROKEN)
  }

  /** Follows an indirect reference. */
  resolve(value: PdfValue | undefined): PdfValue | undefined {
    return value instanceof Ref ? this.object(value.num)?.value : value
  }

  /** The file followed by an incremental update that adds or replaces these objects. */
  with(objects: Map<number, SavedObject>): Uint8Array<ArrayBuffer> {
    const trailer: PdfDict = new Map()
    for (const key of ['Type', 'Root', 'Info', 'ID', 'Encrypt'])
      if (this.trailer.has(key)) trailer.set(key, this.trailer.get(key)!)
    const size = Array.from(objects.keys()).reduce(
      (most, num) => Math.max(most, num + 1),
      Number(this.trailer.get('Size'))
    )
    trailer.set('Size', String(size))
    trailer.set('Prev', String(this.startxref))
    const numbered = new Map(
      Array.from(objects, ([num, object]) => {
        const entry = object.gen === undefined ? this.entryOf(num) : null
        return [num, entry && 'at' in entry ? { ...object, gen: entry.gen } : object]
      })
    )
    return writeObjects(this.bytes, numbered, trailer)
  }
}

/** A decoded object stream (ISO 32000-1, 7.5.7). */
class ObjectStream {
  private readonly header: number[]

  constructor(
    private readonly text: string,
    private readonly first: number
  ) {
    this.header = text.slice(0, first).trim().split(/\s+/).map(Number)
  }

  value(index: number, num: number): PdfValue | null {
    if (this.header[index * 2] !== num) throw new Error(BROKEN)
    return readValue(this.text, this.first + this.header[index * 2 + 1])?.value ?? null
  }
}

/** Decodes a cross-reference or object stream; undefined for any filter but FlateDecode. */
function inflated(dict: PdfValue, data: Uint8Array): Uint8Array | undefined {
  if (!(dict instanceof Map)) return undefined
  const single = (key: string) => {
    const value = dict.get(key)
    return Array.isArray(value) && value.length < 2 ? value[0] : value
  }
  const filter = single('Filter')
  if (filter === undefined) return data
  if (filter !== '/FlateDecode') return undefined
  const params = single('DecodeParms')
  const plain = unzlibSync(data)
  if (!(params instanceof Map) || !(Number(params.get('Predictor')) > 1)) return plain
  const bits = Number(params.get('Colors') ?? 1) * Number(params.get('BitsPerComponent') ?? 8)
  const columns = Number(params.get('Columns') ?? 1)
  return unpredicted(plain, Math.ceil((bits * columns) / 8), Math.ceil(bits / 8))
}

/** The PNG predictors by filter type: None, Sub, Up, Average, Paeth. */
const PREDICTORS: ((left: number, up: number, corner: number) => number)[] = [
  () => 0,
  left => left,
  (_, up) => up,
  (left, up) => (left + up) >> 1,
  (left, up, corner) => {
    const a = Math.abs(up - corner)
    const b = Math.abs(left - corner)
    const c = Math.abs(left + up - 2 * corner)
    return a <= b && a <= c ? left : b <= c ? up : corner
  }
]

/** Undoes PNG prediction (ISO 32000-1, 7.4.4.4). */
function unpredicted(rows: Uint8Array, width: number, pixel: number): Uint8Array {
  const count = Math.floor(rows.length / (width + 1))
  const out = new Uint8Array(count * width)
  for (let row = 0; row < count; row++) {
    const predict = PREDICTORS[rows[row * (width + 1)]] ?? PREDICTORS[0]
    const at = row * width
    for (let i = 0; i < width; i++) {
      const left = i >= pixel ? out[at + i - pixel] : 0
      const up = row ? out[at + i - width] : 0
      const corner = row && i >= pixel ? out[at + i - width - pixel] : 0
      out[at + i] = rows[row * (width + 1) + 1 + i] + predict(left, up, corner)
    }
  }
  return out
}

/** Appends objects, their cross-reference section and the trailer to the beginning of a file. */
export function writeObjects(
  beginning: Uint8Array,
  objects: Map<number, SavedObject>,
  trailer: PdfDict
): Uint8Array<ArrayBuffer> {
  const parts: (string | Uint8Array)[] = [beginning]
  let at = beginning.length
  const add = (part: string | Uint8Array) => {
    parts.push(part)
    at += part.length
  }
  add('\n')
  const numbers = [...objects.keys()].sort((a, b) => a - b)
  const entries = numbers.map(num => {
    const { value, data, gen = 0 } = objects.get(num)!
    const entry = { num, gen, at }
    add(`${num} ${gen} obj\n${writeValue(value)}\n`)
    if (data) {
      add('stream\n')
      add(data)
      add('\nendstream\n')
    }
    add('endobj\n')
    return entry
  })
  add(xrefSection(entries, trailer, at))
  const file = new Uint8Array(at)
  at = 0
  for (const part of parts) {
    if (typeof part !== 'string') file.set(part, at)
    else for (let i = 0; i < part.length; i++) file[at + i] = part.charCodeAt(i)
    at += part.length
  }
  return file
}

const opened = new WeakMap<Uint8Array, SavedFile>()

/** A file that several steps read: its cross-reference sections are parsed once. */
export function openSaved(bytes: Uint8Array): SavedFile {
  const file = opened.get(bytes) ?? new SavedFile(bytes)
  opened.set(bytes, file)
  return file
}

/** Whether the file's cross-reference sections lead to its catalog. */
export function isReadable(bytes: Uint8Array): boolean {
  try {
    return !!openSaved(bytes)
  } catch {
    return false
  }
}

const BROKEN = 'Vellumora could not read the file it has written.'
