// A lazy parser of PDF file structure (ISO 32000-1, 7.5): cross-reference tables and streams, object
// streams and trailers. It also appends incremental updates. In an encrypted file, objects are decrypted
// as they are read and encrypted as they are written.

import { FileVersion } from './file-version'
import { decodeFlate } from './flate-decode'
import { BROKEN, FIRST_READ, ObjectReader } from './object-reader'
import { ObjectStream } from './object-stream'
import {
  isStringToken,
  mapValue,
  type PdfDict,
  type PdfValue,
  Ref,
  readValue,
  toText
} from './pdf-syntax'
import {
  encryptedObject,
  mapStrings,
  type SecurityHandler,
  securityHandler
} from './security-handler'
import { FileBuilder, type SavedObject } from './xref-writer'

export type { SavedObject }

/** Where an object is: at a byte offset, or at an index in an object stream. Null when it is free. */
type XrefEntry = { at: number; gen: number } | { stream: number; index: number } | null

/** A run of consecutive object numbers in a cross-reference section. */
interface Subsection {
  /** The byte offset of its section. */
  start: number
  /** The table of a hybrid-reference file lists as free what its /XRefStm has. */
  isHybrid?: boolean
  first: number
  count: number
  entry(index: number): XrefEntry
}

const NOWHERE = -1
/** The length of an entry in a cross-reference table. */
const ENTRY = 20
/** Room for a trailer. */
const TRAILER = 65_536
const MAX_SECTIONS = 10_000
/** ISO 32000-1, annex C. */
const MAX_OBJECTS = 2 ** 23

export class SavedFile {
  /** The newest trailer. */
  readonly trailer: PdfDict
  /** The newest first. */
  private readonly subsections: Subsection[] = []
  readonly startxref: number
  private trailerAt?: number
  private readonly objectStreams = new Map<number, ObjectStream>()

  /** The first object number that isn't in use. */
  readonly size: number
  hasXrefStream = false
  hasXrefTable = false
  hasDamagedSections = false
  /** By object number: 1 + the index of the newest subsection that lists it. */
  private owners?: Uint32Array
  private handler?: SecurityHandler
  private isReadingHandler = false
  readonly bytes: FileVersion
  readonly objects: ObjectReader
  /** The first version that was parsed, whose index serves the later ones, and what those have changed. */
  private first?: SavedFile
  private updated = new Map<number, XrefEntry>()
  private deletedNow?: Set<number>
  /** The objects in object streams, by their numbers, while somebody comes back to the same ones. */
  private packed?: (PdfValue | null)[]

  /** Of a file that goes on from `earlier` only the new cross-reference sections are read. */
  constructor(
    file: Uint8Array | FileVersion,
    readonly password = '',
    earlier?: SavedFile
  ) {
    this.bytes = FileVersion.of(file)
    this.objects = new ObjectReader(this.bytes, ref => this.resolve(ref))
    const { length } = this.bytes
    if (!this.bytes.text(0, 5).startsWith('%PDF-')) throw new Error(BROKEN)
    const end = /^[\s\S]*startxref\s+(\d+)/.exec(this.bytes.text(length - 4096, 4096))
    this.startxref = end ? Number(end[1]) : Number.NaN
    const read = new Set<number>()
    const next = [this.startxref]
    let newest: PdfDict | undefined
    for (let at = next.pop(); at !== undefined; at = next.pop()) {
      if (read.has(at)) continue
      if (at === earlier?.startxref && newest) {
        this.takeSections(earlier)
        break
      }
      if (!(at < length) || read.size > MAX_SECTIONS) throw new Error(BROKEN)
      read.add(at)
      const trailer = this.readXrefSection(at)
      newest ??= trailer
      // In a hybrid-reference file /XRefStm is searched before /Prev, so it is pushed last.
      for (const key of ['Prev', 'XRefStm'])
        if (trailer.has(key)) next.push(Number(trailer.get(key)))
    }
    this.trailer = new Map([...newest!].filter(([, value]) => value !== 'null'))
    this.size = this.subsections.reduce(
      (size, { first, count }) => Math.max(size, first + count),
      Number(this.trailer.get('Size')) || 0
    )
    if (!this.trailer.has('Root') || this.size > MAX_OBJECTS) throw new Error(BROKEN)
  }

  /** Goes on with the sections of an earlier version, which nobody has to read again. */
  private takeSections(earlier: SavedFile): void {
    this.first = earlier.first ?? earlier
    this.updated = new Map(earlier.updated)
    for (const { first, count, entry } of this.subsections.toReversed())
      for (let i = 0; i < count; i++) this.updated.set(first + i, entry(i))
    for (const subsection of earlier.subsections) this.subsections.push(subsection)
    this.hasXrefStream ||= earlier.hasXrefStream
    this.hasXrefTable ||= earlier.hasXrefTable
    this.hasDamagedSections ||= earlier.hasDamagedSections
  }

  /** Whether the cross-reference sections lead to the catalog. Finding out needs no decryption. */
  leadsToCatalog(): boolean {
    const root = this.trailer.get('Root')
    const entry = root instanceof Ref && this.entryOf(root.num)
    if (!entry || 'stream' in entry) return !!entry
    const catalog = this.objects.read(entry.at)?.value
    return catalog instanceof Map && catalog.has('Pages')
  }

  /** The first one tells: a writer gives them all the same filter. */
  canDecodeObjectStreams(): boolean {
    if (this.first) return this.first.canDecodeObjectStreams()
    for (let num = 1; this.hasXrefStream && num < this.size; num++) {
      const entry = this.entryOf(num)
      if (!entry || !('stream' in entry)) continue
      const place = this.entryOf(entry.stream)
      const dict = place && 'at' in place ? this.objects.read(place.at)?.value : undefined
      return dict instanceof Map && ['', '/FlateDecode'].includes(String(dict.get('Filter') ?? ''))
    }
    return true
  }

  private readXrefSection(start: number): PdfDict {
    const table = /^\s*xref\s+/.exec(this.bytes.text(start, 64))
    if (!table) return this.readXrefStream(start)
    this.hasXrefTable = true
    let at = start + table[0].length
    const own = this.subsections.length
    for (;;) {
      const head = /^(\d+)\s+(\d+)\s+/.exec(this.bytes.text(at, 40))
      if (!head) break
      const [first, count] = [Number(head[1]), Number(head[2])]
      const entries = at + head[0].length
      const entry = (index: number): XrefEntry => {
        const row = /^(\d{10}) (\d{5}) ([nf])/.exec(this.bytes.text(entries + index * ENTRY, ENTRY))
        // An object that is nowhere is searched for.
        if (!row) return { at: NOWHERE, gen: 0 }
        return row[3] === 'n' ? { at: Number(row[1]), gen: Number(row[2]) } : null
      }
      this.subsections.push({ start, first, count, entry })
      at = entries + count * ENTRY
    }
    const trailer = /^\s*trailer/.exec(this.bytes.text(at, 32))
    const within = (length: number) =>
      readValue(this.bytes.text(at, length), trailer![0].length)?.value
    const dict = trailer && (within(FIRST_READ) ?? within(TRAILER))
    if (!(dict instanceof Map)) throw new Error(BROKEN)
    this.trailerAt ??= at + trailer![0].length
    for (const subsection of this.subsections.slice(own)) subsection.isHybrid = dict.has('XRefStm')
    return dict
  }

  private readXrefStream(start: number): PdfDict {
    const { value, data, isOdd } = this.objects.read(start) ?? {}
    const decoded = value && data && decodeFlate(value, data)
    if (!(value instanceof Map) || value.get('Type') !== '/XRef' || !decoded)
      throw new Error(BROKEN)
    this.trailerAt ??= start
    const rows = decoded.bytes
    const numbers = (key: string) => (value.get(key) as PdfValue[] | undefined)?.map(Number)
    this.hasXrefStream = true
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
      this.subsections.push({ start, first: ranges[i], count: ranges[i + 1], entry })
      row += ranges[i + 1]
    }
    this.hasDamagedSections ||= !!isOdd || !decoded.isIntact || rows.length < row * width
    return value
  }

  entryOf(num: number): XrefEntry {
    const updated = this.updated.get(num)
    if (updated !== undefined) return updated
    if (this.first) return this.first.entryOf(num)
    const { subsections } = this
    // While the sections are still being read, there is no index yet.
    const newest = this.size ? (this.ownerIndex()[num] || Infinity) - 1 : 0
    for (let i = newest; i < subsections.length; i++) {
      const { first, count, entry, isHybrid } = subsections[i]
      if (num < first || num >= first + count) continue
      const found = entry(num - first)
      if (found || !isHybrid) return found
    }
    return null
  }

  private ownerIndex(): Uint32Array {
    if (this.owners) return this.owners
    this.owners = new Uint32Array(this.size)
    for (let i = this.subsections.length; i > 0; i--) {
      const { first, count } = this.subsections[i - 1]
      this.owners.fill(i, first, first + count)
    }
    return this.owners
  }

  has(num: number): boolean {
    return this.entryOf(num) !== null
  }

  /** The object numbers in the cross-reference sections at or after this byte offset, newest first. */
  numbersFrom(offset: number, most = Infinity): number[] {
    const numbers = new Set<number>()
    for (const { start, first, count } of this.subsections)
      if (start >= offset)
        for (let i = 0; i < count && numbers.size < most; i++) numbers.add(first + i)
    return [...numbers]
  }

  /** The rows of the cross-reference section at this byte offset. */
  *entriesAt(offset: number): Generator<[num: number, XrefEntry]> {
    for (const { start, first, count, entry } of this.subsections)
      if (start === offset) for (let i = 0; i < count; i++) yield [first + i, entry(i)]
  }

  /** The numbers of the objects in an object stream, in their order; none when it can't be read. */
  membersOf(stream: number): number[] {
    try {
      return this.objectStream(stream).members
    } catch {
      return []
    }
  }

  /** The numbers of the objects that only earlier versions of the file have. */
  get deleted(): Set<number> {
    if (this.deletedNow) return this.deletedNow
    this.deletedNow = new Set()
    for (let num = 1; num < this.size; num++)
      if (!this.has(num) && this.wasUsed(num)) this.deletedNow.add(num)
    return this.deletedNow
  }

  /** Whether any version of the file has an object of this number. */
  wasUsed(num: number): boolean {
    return this.subsections.some(
      ({ first, count, entry }) => num >= first && num < first + count && entry(num - first)
    )
  }

  /** For work that comes back to the same objects: until it ends, each is parsed once. */
  whileKeeping<T>(work: () => T): T {
    this.packed = new Array(this.size)
    this.objects.kept = new Map()
    try {
      return work()
    } finally {
      this.packed = undefined
      this.objects.kept = undefined
    }
  }

  /** The object of this number; null when the file has none. */
  object(num: number): SavedObject | null {
    const entry = this.entryOf(num)
    if (!entry) return null
    if ('stream' in entry) {
      const { packed } = this
      const value = packed?.[num] ?? this.objectStream(entry.stream).value(entry.index, num)
      if (packed) packed[num] = value
      return value === null ? null : { value, gen: 0 }
    }
    const read = this.objects.read(entry.at)
    // PDFium, too, treats an object as missing when its offset holds another one.
    if (read?.num !== num) return null
    const { data } = read
    const { gen } = entry
    const handler = this.handlerFor(num, read.value)
    if (!handler) return { value: read.value, gen, ...(data && { data }) }
    const value = mapStrings(read.value, bytes => handler.strings.decrypt(bytes, num, gen))
    if (!data) return { value, gen }
    let plain: Uint8Array | undefined
    return {
      value,
      gen,
      // Most callers want only the dictionary of a stream.
      get data() {
        plain ??= handler.streams.decrypt(data, num, gen)
        return plain
      }
    }
  }

  /** Whether an object may have this name in it. A look at its text takes a tenth of the time of parsing it. */
  mayMention(num: number, name: string): boolean {
    const entry = this.entryOf(num)
    if (!entry) return false
    if ('stream' in entry) return this.objectStream(entry.stream).mentions(name)
    for (let length = 4 * FIRST_READ; ; length *= 4) {
      const text = this.bytes.text(entry.at, length)
      const [found, end] = [text.indexOf(name), text.indexOf('endobj')]
      if (end >= 0 || entry.at + length >= this.bytes.length)
        return found >= 0 && (end < 0 || found < end)
    }
  }

  /** Whether an object stream has the object of this number in just these words. */
  isPackedAs(num: number, text: string): boolean {
    const entry = this.entryOf(num)
    return (
      !!entry && 'stream' in entry && this.objectStream(entry.stream).says(entry.index, num, text)
    )
  }

  /**
   * A stream that names a crypt filter of its own (ISO 32000-1, 7.4.10), decrypted by that one and
   * without it; null for any other object. `object` ignores such filters, because PDFium does.
   */
  withoutCryptFilter(num: number): SavedObject | null {
    const entry = this.trailer.has('Encrypt') && this.entryOf(num)
    if (!entry || !('at' in entry)) return null
    const dict = new Map(this.dict(new Ref(num)))
    const [[filter, ...filters], [params, ...otherParams]] = ['Filter', 'DecodeParms'].map(key =>
      [this.resolve(dict.get(key)) ?? []].flat()
    )
    const data = filter === '/Crypt' && this.objects.read(entry.at)?.data
    if (!data) return null
    dict.set('Filter', filters).set('DecodeParms', otherParams)
    if (!filters.length) dict.delete('Filter')
    if (!otherParams.length) dict.delete('DecodeParms')
    const own = this.handler?.named(String(this.dict(params).get('Name') ?? '/Identity'))
    return { value: dict, gen: entry.gen, data: own?.decrypt(data, num, entry.gen) ?? data }
  }

  /** The object as this file has to store it. */
  encrypted(num: number, object: SavedObject): SavedObject {
    const handler = this.handlerFor(num, object.value)
    return handler ? encryptedObject(handler, num, object) : object
  }

  /** Undefined for an object that is stored in the clear. */
  private handlerFor(num: number, value: PdfValue): SecurityHandler | undefined {
    const encrypt = this.trailer?.get('Encrypt')
    if (!encrypt || this.isReadingHandler) return undefined
    if (encrypt instanceof Ref && encrypt.num === num) return undefined
    // Resolving a stream's /Length comes here too, and shouldn't derive a key.
    if (typeof value === 'string' && !isStringToken(value)) return undefined
    this.handler ??= this.readHandler()
    const isMetadata = value instanceof Map && value.get('Type') === '/Metadata'
    return isMetadata && !this.handler.encryptsMetadata ? undefined : this.handler
  }

  private readHandler(): SecurityHandler {
    if (this.first) return (this.first.handler ??= this.first.readHandler())
    const id = this.inTheClear(this.trailer.get('ID'))
    const first = (Array.isArray(id) && id[0]) || '()'
    return securityHandler(this.encryptionDictionary(), String(first), this.password)
  }

  /** Without indirect references; empty for a file that isn't encrypted. */
  encryptionDictionary(): PdfDict {
    return this.dict(this.inTheClear(this.trailer.get('Encrypt')))
  }

  /** A value that is never encrypted, with all that it refers to. */
  private inTheClear(start: PdfValue = 'null'): PdfValue {
    const direct = (value: PdfValue, depth: number): PdfValue =>
      mapValue(value, part =>
        part instanceof Ref && depth < 5 ? direct(this.resolve(part) ?? 'null', depth + 1) : part
      )
    this.isReadingHandler = true
    try {
      return direct(start, 0)
    } finally {
      this.isReadingHandler = false
    }
  }

  /**
   * The bytes of the object at this offset, up to but without "endobj". Null for a stream whose /Length is
   * wrong: strict readers would cut it short, or read on into the next object.
   */
  source(at: number): Uint8Array | null {
    const { value, data, end } = this.objects.whole(at)!
    const isWrong = data && Number(this.resolve((value as PdfDict).get('Length'))) !== data.length
    return isWrong ? null : this.bytes.subarray(at, end)
  }

  /** The newest trailer in its own words, and what follows it. */
  get trailerWords(): string {
    return this.bytes.text(this.trailerAt!, TRAILER)
  }

  /** The value of an object in its own words; "" when the file has none. */
  wordsOf(num: number): string {
    const entry = this.entryOf(num)
    if (!entry) return ''
    if ('stream' in entry) return this.objectStream(entry.stream).words(entry.index, num)
    const end = this.objects.read(entry.at)?.end ?? entry.at
    return this.bytes.text(entry.at, end - entry.at).replace(/^\s*\d+\s+\d+\s*obj/, '')
  }

  objectStream(num: number): ObjectStream {
    const known = this.objectStreams.get(num)
    if (known) return known
    const stream = this.object(num)
    const decoded = stream?.data && decodeFlate(stream.value, stream.data)
    if (!(stream?.value instanceof Map) || !decoded) throw new Error(BROKEN)
    const objectStream = new ObjectStream(
      toText(decoded.bytes),
      Number(this.resolve(stream.value.get('First'))),
      // PDFium doesn't look into any other.
      decoded.isIntact && stream.value.get('Type') === '/ObjStm',
      stream.value.has('Filter')
    )
    this.objectStreams.set(num, objectStream)
    return objectStream
  }

  /** Follows an indirect reference. */
  resolve(value: PdfValue | undefined): PdfValue | undefined {
    return value instanceof Ref ? this.object(value.num)?.value : value
  }

  dict(value: PdfValue | undefined): PdfDict {
    const found = this.resolve(value)
    return found instanceof Map ? found : new Map()
  }

  list(value: PdfValue | undefined): PdfValue[] {
    const found = this.resolve(value)
    return Array.isArray(found) ? found : []
  }

  /** The entries of the trailer that describe the document rather than its cross-reference section. */
  trailerToKeep(): PdfDict {
    const keys = ['Root', 'Info', 'ID', 'Encrypt']
    return new Map([...this.trailer].filter(([key]) => keys.includes(key)))
  }

  /** The file followed by an incremental update that adds or replaces these objects and trailer entries. */
  updatedWith(objects: Map<number, SavedObject>, entries: PdfDict = new Map()): FileVersion {
    // Neither PDFium nor our callers keep generation numbers, and other readers insist on them.
    const genOf = (num: number) => {
      const entry = this.entryOf(num)
      return entry && 'at' in entry ? entry.gen : 0
    }
    const withGens = (value: PdfValue) =>
      mapValue(value, part => (part instanceof Ref ? new Ref(part.num, genOf(part.num)) : part))
    const out = new FileBuilder(this.bytes)
    let { size } = this
    for (const [num, { value, data }] of objects) {
      out.addObject(num, this.encrypted(num, { value: withGens(value), data, gen: genOf(num) }))
      size = Math.max(size, num + 1)
    }
    const trailer = withGens(new Map([...this.trailerToKeep(), ...entries])) as PdfDict
    trailer.set('Size', String(size)).set('Prev', String(this.startxref))
    return this.bytes.append(out.finish(trailer, this.trailer.get('Type') === '/XRef'))
  }
}

/** A new file: the header, these objects, a cross-reference table and the trailer. */
export function writeObjects(
  header: Uint8Array,
  objects: Map<number, SavedObject>,
  trailer: PdfDict
): Uint8Array<ArrayBuffer> {
  const file = new FileBuilder(header)
  for (const [num, object] of objects) file.addObject(num, object)
  return file.finish(trailer, false)
}

const opened = new WeakMap<Uint8Array | FileVersion, SavedFile>()

/** A file that several steps read: its cross-reference sections are parsed once, also for what it becomes. */
export function openSaved(file: Uint8Array | FileVersion, password = ''): SavedFile {
  const parsedAs = (version: typeof file) => {
    const known = opened.get(version)
    return known?.password === password ? known : undefined
  }
  const known = parsedAs(file)
  if (known) return known
  const before = file instanceof FileVersion && file.before
  const parsed = new SavedFile(file, password, before ? parsedAs(before) : undefined)
  opened.set(file, parsed)
  return parsed
}

/** Whether the file's cross-reference sections lead to its catalog, and its object streams can be read. */
export function isReadable(file: Uint8Array | FileVersion): boolean {
  try {
    const saved = openSaved(file)
    return saved.canDecodeObjectStreams() && saved.leadsToCatalog()
  } catch {
    return false
  }
}
