// The objects of a PDF file, read where they stand, and changes that are added at its end.
import { unzlibSync } from 'fflate'
import {
  type PdfDict,
  type PdfValue,
  Ref,
  readValue,
  toBytes,
  toText,
  writeValue
} from './pdf-syntax'
import { placesTable } from './update-table'

export interface SavedObject {
  value: PdfValue
  /** What a stream holds, as it is stored. */
  data?: Uint8Array
  /** How often the number was given to an object before. */
  gen?: number
}

/** Where an object is: at an offset, or at a place in a stream of objects. */
type Place = { at: number; gen: number } | { stream: number; index: number } | null

/** A part of the table of places. */
interface Section {
  first: number
  count: number
  place(index: number): Place
}

/** The length of an entry in the table of places. */
const ENTRY = 20
/** Most objects without their data are shorter. */
const FIRST_READ = 1024
/** Room for a trailer. */
const TRAILER = 65_536
const MAX_SECTIONS = 10_000

export class SavedFile {
  /** The newest trailer. */
  readonly trailer: PdfDict
  /** The newest first. */
  private readonly sections: Section[] = []
  private readonly table: number
  private readonly groups = new Map<number, ObjectGroup>()

  constructor(readonly bytes: Uint8Array) {
    if (!this.text(0, 5).startsWith('%PDF-')) throw new Error(BROKEN)
    const end = /startxref\s+(\d+)\s+%%EOF\s*$/.exec(this.text(bytes.length - 1024, 1024))
    this.table = end ? Number(end[1]) : Number.NaN
    const read = new Set<number>()
    const next = [this.table]
    let newest: PdfDict | undefined
    for (let at = next.pop(); at !== undefined; at = next.pop()) {
      if (read.has(at)) continue
      if (!(at < bytes.length) || read.size > MAX_SECTIONS) throw new Error(BROKEN)
      read.add(at)
      const trailer = this.readSections(at)
      newest ??= trailer
      // What older readers don't understand stands beside their table, and comes before what is older.
      for (const key of ['Prev', 'XRefStm'])
        if (trailer.has(key)) next.push(Number(trailer.get(key)))
    }
    this.trailer = newest!
    const root = this.resolve(this.trailer.get('Root'))
    if (!(root instanceof Map && root.has('Pages'))) throw new Error(BROKEN)
  }

  private readSections(start: number): PdfDict {
    const table = /^\s*xref\s+/.exec(this.text(start, 64))
    if (!table) return this.readStream(start)
    let at = start + table[0].length
    for (;;) {
      const head = /^(\d+)\s+(\d+)\s+/.exec(this.text(at, 40))
      if (!head) break
      const [first, count] = [Number(head[1]), Number(head[2])]
      const entries = at + head[0].length
      const place = (index: number): Place => {
        const entry = /^(\d{10}) (\d{5}) ([nf])/.exec(this.text(entries + index * ENTRY, ENTRY))
        if (!entry) throw new Error(BROKEN)
        return entry[3] === 'n' ? { at: Number(entry[1]), gen: Number(entry[2]) } : null
      }
      this.sections.push({ first, count, place })
      at = entries + count * ENTRY
    }
    const trailer = /^\s*trailer/.exec(this.text(at, 32))
    const dict = trailer && readValue(this.text(at, TRAILER), trailer[0].length)?.value
    if (!(dict instanceof Map)) throw new Error(BROKEN)
    return dict
  }

  private readStream(start: number): PdfDict {
    const { value, data } = this.read(start) ?? {}
    const rows = value && data && unpacked(value, data)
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
      const place = (index: number): Place => {
        const kind = widths[0] ? field(begin + index, 0) : 1
        const [a, b] = [field(begin + index, 1), field(begin + index, 2)]
        return kind === 1 ? { at: a, gen: b } : kind === 2 ? { stream: a, index: b } : null
      }
      this.sections.push({ first: ranges[i], count: ranges[i + 1], place })
      row += ranges[i + 1]
    }
    return value
  }

  private text(from: number, length: number): string {
    return toText(this.bytes.subarray(Math.max(0, from), from + length))
  }

  private placeOf(num: number): Place {
    const section = this.sections.find(({ first, count }) => num >= first && num < first + count)
    return section ? section.place(num - section.first) : null
  }

  /** The object of this number; null when the file has none. */
  object(num: number): SavedObject | null {
    const place = this.placeOf(num)
    if (!place) return null
    if ('at' in place) {
      const read = this.read(place.at)
      // PDFium takes an object that stands elsewhere for missing.
      return read?.num === num ? { value: read.value, data: read.data, gen: place.gen } : null
    }
    const value = this.group(place.stream).value(place.index, num)
    return value === null ? null : { value, gen: 0 }
  }

  private group(num: number): ObjectGroup {
    const known = this.groups.get(num)
    if (known) return known
    const stream = this.object(num)
    const text = stream?.data && unpacked(stream.value, stream.data)
    if (!(stream?.value instanceof Map) || !text) throw new Error(BROKEN)
    const group = new ObjectGroup(toText(text), Number(this.resolve(stream.value.get('First'))))
    this.groups.set(num, group)
    return group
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

  /** Where data ends whose stated length is wrong. */
  private endOfStream(from: number): number {
    const step = 65_536
    for (let at = from; at < this.bytes.length; at += step) {
      const found = /(\r\n|\n|\r)?endstream/.exec(this.text(at, step + 16))
      if (found) return at + found.index
    }
    throw new Error(BROKEN)
  }

  /** The value itself, also when it stands in an object of its own. */
  resolve(value: PdfValue | undefined): PdfValue | undefined {
    return value instanceof Ref ? this.object(value.num)?.value : value
  }

  /** The file with these objects added, or put in the place of those with the same numbers. */
  with(objects: Map<number, SavedObject>): Uint8Array<ArrayBuffer> {
    const trailer: PdfDict = new Map()
    for (const key of ['Type', 'Root', 'Info', 'ID', 'Encrypt'])
      if (this.trailer.has(key)) trailer.set(key, this.trailer.get(key)!)
    const size = Array.from(objects.keys()).reduce(
      (most, num) => Math.max(most, num + 1),
      Number(this.trailer.get('Size'))
    )
    trailer.set('Size', String(size))
    trailer.set('Prev', String(this.table))
    const numbered = new Map(
      Array.from(objects, ([num, object]) => {
        const place = object.gen === undefined ? this.placeOf(num) : null
        return [num, place && 'at' in place ? { ...object, gen: place.gen } : object]
      })
    )
    return writeObjects(this.bytes, numbered, trailer)
  }
}

/** Objects that stand in a stream together. */
class ObjectGroup {
  private readonly places: number[]

  constructor(
    private readonly text: string,
    private readonly first: number
  ) {
    this.places = text.slice(0, first).trim().split(/\s+/).map(Number)
  }

  value(index: number, num: number): PdfValue | null {
    if (this.places[index * 2] !== num) throw new Error(BROKEN)
    return readValue(this.text, this.first + this.places[index * 2 + 1])?.value ?? null
  }
}

/** What a stream of places or objects holds; nothing when it is packed in a way that none are. */
function unpacked(dict: PdfValue, data: Uint8Array): Uint8Array | undefined {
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

/** How PNG's filters guess a byte from those before and above it. */
const GUESSES: ((left: number, up: number, corner: number) => number)[] = [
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

/** Undoes the filters that PNG has for rows of bytes. */
function unpredicted(rows: Uint8Array, width: number, pixel: number): Uint8Array {
  const count = Math.floor(rows.length / (width + 1))
  const out = new Uint8Array(count * width)
  for (let row = 0; row < count; row++) {
    const guess = GUESSES[rows[row * (width + 1)]] ?? GUESSES[0]
    const at = row * width
    for (let i = 0; i < width; i++) {
      const left = i >= pixel ? out[at + i - pixel] : 0
      const up = row ? out[at + i - width] : 0
      const corner = row && i >= pixel ? out[at + i - width - pixel] : 0
      out[at + i] = rows[row * (width + 1) + 1 + i] + guess(left, up, corner)
    }
  }
  return out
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
  add('\n')
  const numbers = [...objects.keys()].sort((a, b) => a - b)
  const places = numbers.map(num => {
    const { value, data, gen = 0 } = objects.get(num)!
    const place = { num, gen, at }
    add(`${num} ${gen} obj\n${writeValue(value)}\n`)
    if (data) {
      add('stream\n')
      add(data)
      add('\nendstream\n')
    }
    add('endobj\n')
    return place
  })
  add(placesTable(places, trailer, at))
  const file = new Uint8Array(at)
  at = 0
  for (const part of parts) {
    file.set(part, at)
    at += part.length
  }
  return file
}

const opened = new WeakMap<Uint8Array, SavedFile>()

/** A file that several steps read: its table is read once. */
export function openSaved(bytes: Uint8Array): SavedFile {
  const file = opened.get(bytes) ?? new SavedFile(bytes)
  opened.set(bytes, file)
  return file
}

/** Whether a file's objects can be found as it says. */
export function isReadable(bytes: Uint8Array): boolean {
  try {
    return !!openSaved(bytes)
  } catch {
    return false
  }
}

const BROKEN = 'Vellumora could not read the file it has written.'
