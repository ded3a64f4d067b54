// Reading the incremental updates of a signed file from front to back (ISO 32000-1, 7.5.6). Readers settle
// each in their own way what the standard leaves open, and rebuild a file for the slightest fault: then they take
// whatever looks like an object, wherever it stands. So an update must be as signing programs write it.

import { decodeName } from '../file/edited-file'
import { decodeFlate } from '../file/flate-decode'
import {
  eachRef,
  type PdfDict,
  type PdfValue,
  Ref,
  readValue,
  stringBytes,
  toText,
  writeValue
} from '../file/pdf-syntax'
import type { SavedFile } from '../file/saved-file'
import { hasRealForInteger, isNumber } from './integers'
import { readWords } from './signed-words'
import { strictEnd } from './strict-syntax'

/** An indirect object of an update, between these byte offsets. */
interface UpdateObject {
  start: number
  end: number
  isStream: boolean
}

export interface Update {
  /** The byte offset of its cross-reference section. */
  startxref: number
  objects: UpdateObject[]
}

const BLANK = /(?:[\0\t\n\f\r ]|%[^\r\n]*)+/y
/** Poppler raises the generation when it uses a free number again, which pdfTeX begins at 255. */
const OBJECT = /([1-9]\d*)[\t\n\r ]+(\d{1,3})[\t\n\r ]+obj/y
const STREAM = /[\t\n\r ]*stream\r?\n/y
const END_OF_STREAM = /[\t\n\r ]*endstream/y
const END_OF_OBJECT = /[\t\n\r ]*endobj/y
const TABLE =
  /xref[\t\n\r ]+(?=\S)(?:\d+ \d+[\t\n\r ]+(?=\S)(?:\d{10} \d{5} [nf](?: \r| \n|\r\n))*)*[\t\n\r ]*trailer/y
const END_OF_UPDATE = /startxref[\t\n\r ]+(\d+)[\t\n\r ]+%%EOF/y
/** What readers that rebuild a file go by, be it in a comment, in a string or in the data of a stream. */
const LANDMARK = /(?:[\0\s+-]\d+|%[^%\r\n]*[\r\n])[\0\s]*obj|(?:xref|trailer)[\0\s]*(?:\d|<<|%)/g
/** Readers need these to find any other object, such as a length. */
const FIRST_READ: unknown[] = ['/XRef', '/ObjStm']
/** Some readers look for the last "startxref" only so far from the end of the file. */
const FARTHEST = 1024

/** A cross-reference table with its trailer, or a cross-reference stream. */
interface Section {
  start: number
  trailer: PdfDict
}

/** The updates that follow `signed`, which is the beginning of `file`; null when any is ambiguous. */
export function readUpdates(file: SavedFile, signed: SavedFile): Update[] | null {
  if (isLinearizedNow(file, signed)) return null
  const from = signed.bytes.length
  const text = toText(file.bytes.subarray(from))
  let at = 0
  const take = (pattern: RegExp) => {
    pattern.lastIndex = at
    const found = pattern.exec(text)
    at += found?.[0].length ?? 0
    return found
  }
  const updates: Update[] = []
  const added = new AddedObjects(signed)
  let landmarks = 0
  let end = 0
  let objects: UpdateObject[] = []
  let section: Section | undefined
  for (take(BLANK); at < text.length; take(BLANK)) {
    const start = from + at
    const head = take(OBJECT)
    if (head) {
      landmarks++
      const [num, gen] = head.slice(1).map(Number)
      const valueEnd = strictEnd(text, at)
      if (valueEnd < 0) return null
      const { value, data } = file.objects.whole(start)!
      const type = value instanceof Map && value.get('Type')
      at = valueEnd
      if (data) {
        // Some readers go by a wrong /Length, and others look for the end of the data.
        const stated = (value as PdfDict).get('Length')
        const length = integer(FIRST_READ.includes(type) ? stated : file.resolve(stated))
        if (!take(STREAM) || length !== data.length) return null
        at += data.length
        if (!take(END_OF_STREAM)) return null
      }
      objects.push({ start, end: from + at, isStream: !!data })
      if (!take(END_OF_OBJECT)) return null
      if (!added.add({ num, value, text: text.slice(start - from, at) }, { at: start, gen }))
        return null
      if (type === '/ObjStm') {
        // Some readers only find it in generation 0. Ghostscript rebuilds a file with both kinds of sections, and
        // then takes the oldest packed objects.
        if (gen || (signed.hasXrefTable && signed.hasXrefStream)) return null
        const members = strictMembers(file, num, start)
        if (!members?.every((it, index) => added.add(it, { stream: num, index }))) return null
      }
      if (type === '/XRef') {
        section = { start, trailer: value as PdfDict }
        if (!hasPlainRows(section.trailer, data)) return null
      }
    } else if (take(TABLE)) {
      landmarks += 2
      const trailer = readValue(text, at)
      if (trailer?.end !== strictEnd(text, at) || !(trailer.value instanceof Map)) return null
      section = { start, trailer: trailer.value }
      at = trailer.end
    } else {
      landmarks++
      end = at
      const startxref = Number(take(END_OF_UPDATE)?.[1])
      if (section?.start !== startxref || !added.areListed(file, section)) return null
      if (integer(section.trailer.get('Prev')) !== (updates.at(-1) ?? signed).startxref) return null
      updates.push({ startxref, objects })
      objects = []
      section = undefined
    }
    if (section && !isPlainTrailer(file, signed, section.trailer)) return null
  }
  const isUnfinished = objects.length > 0 || !!section || text.length - end > FARTHEST
  if (isUnfinished || text.match(LANDMARK)?.length !== landmarks) return null
  return updates.length && added.isSignedAmbiguous ? null : updates
}

interface AddedObject {
  num: number
  value: PdfValue
  text: string
}

/** The objects of the updates, those in their object streams among them. */
class AddedObjects {
  /** The numbers that the signed file leads to, be there an object or not. */
  private readonly reached = new Set<number>()
  /** One of those can't be read here, though maybe elsewhere, or its object stream has two of that number. */
  private isUnclear = false
  /** What each of those names. */
  private readonly named = new Map<number, Set<number>>()
  /** The objects that were signed with two values for one key. Readers differ in which they take. */
  private readonly ambiguous = new Set<number>()
  /** Those of the earlier updates, by number. One that was freed is null. */
  private readonly earlier = new Map<number, AddedObject & { gen: number }>()
  /** The appearance streams that annotations have had, and those whose numbers were freed or used again. */
  private readonly looks = new Set<number>()
  private readonly gone = new Set<number>()
  /** Of the present update: the rows that its cross-reference section must have, and the objects by number. */
  private rows = new Set<string>()
  private objects = new Map<number, AddedObject & { gen: number }>()
  /** The object streams of the signed file. Some readers take any stream in their place for one. */
  private readonly packs = new Set<number>()

  constructor(private readonly signed: SavedFile) {
    const { reached } = this
    const reach = (ref: Ref) => reached.add(ref.num)
    // Some readers may also reach those that nothing leads to here.
    for (let num = 1; signed.hasXrefStream && num < signed.size; num++) {
      const entry = signed.entryOf(num)
      if (entry && 'stream' in entry) this.packs.add(entry.stream)
    }
    eachRef(signed.trailer, reach)
    for (const num of reached) {
      const entry = signed.entryOf(num)
      if (entry && 'stream' in entry) reached.add(entry.stream)
      const value = signed.object(num)?.value ?? 'null'
      eachRef(value, reach)
      this.noteLooks(value)
      const words = signed.wordsOf(num)
      this.isUnclear ||=
        (!!entry && !words.trim()) || (this.packs.has(num) && hasRivals(signed, num))
      const { named, isAmbiguous } = readWords(words)
      this.named.set(num, named)
      if (isAmbiguous) this.ambiguous.add(num)
    }
  }

  /** Whether readers may have taken a signed value differently, and so any update. */
  get isSignedAmbiguous(): boolean {
    const { signed, named, earlier } = this
    const info = signed.trailer.get('Info')
    const isNamedLater = (num: number) => {
      let isNamed = false
      // A cross-reference stream is a trailer, too.
      for (const { value } of earlier.values())
        if (!(value instanceof Map && value.get('Type') === '/XRef'))
          eachRef(value, ref => (isNamed ||= ref.num === num))
      return isNamed
    }
    // LaTeX states a title or a maker twice. No page shows that, unless something else leads there, too.
    const isHarmless = (num: number) =>
      info instanceof Ref &&
      info.num === num &&
      !named.get(num)!.size &&
      ![...named.values()].some(names => names.has(num)) &&
      !isNamedLater(num)
    return (
      this.isUnclear ||
      readWords(signed.trailerWords).isAmbiguous ||
      ![...this.ambiguous].every(isHarmless)
    )
  }

  /** False for one that readers may understand differently. */
  add(object: AddedObject, place: { at: number; gen: number } | { stream: number; index: number }) {
    const { num, text, value } = object
    const other = this.objects.get(num)
    this.rows.add(rowOf(num, place))
    this.objects.set(num, { ...object, gen: 'gen' in place ? place.gen : 0 })
    // PDFBox may write an object twice in one update, and list each copy.
    return (!other || other.text === text) && !isAmbiguous(value)
  }

  /** Ends an update: whether its cross-reference section has just these rows, and the objects are in order. */
  areListed(file: SavedFile, { start, trailer }: Section): boolean {
    const { rows, objects, signed } = this
    const listed = new Set<string>()
    const freed: number[] = []
    let last = 0
    for (const [num, entry] of file.entriesAt(start)) {
      const row = rowOf(num, entry)
      last = Math.max(last, num)
      const isUsed = !entry && this.generationOf(num) !== undefined
      if (isUsed) freed.push(num)
      const isFree = !entry && (!isUsed || this.isLook(num))
      if (!(isFree || rows.has(row)) || listed.has(row)) return false
      listed.add(row)
    }
    const isFreed = (row: string) => listed.has(rowOf(Number.parseInt(row, 10), null))
    // Not every writer lists the cross-reference stream itself, and iText lists it as free.
    const isListed = [...rows].every(
      row => row.includes(`"at":${start},`) || (listed.has(row) && !isFreed(row))
    )
    // PDFBox only counts up to the last object of its own update.
    const size = integer(trailer.get('Size'))
    const isCounted = size === last + 1 || (size > last && size >= signed.size)
    const isAtHome = [...objects.values()].every(it => this.isAtHome(it))
    if (!isListed || !isCounted || size > this.highest + 1) return false
    // In a list, LibreOffice names a document that PDFBox leaves out. No other reader looks there.
    const direct = [...trailer.values()].filter(value => value instanceof Ref)
    if (!isAtHome || !this.namesKnown(direct)) return false
    for (const num of freed) {
      const gen = this.generationOf(num)! + (this.before(num) === 'null' ? 0 : 1)
      objects.set(num, { num, gen, value: 'null', text: '' })
    }
    for (const { num, gen } of objects.values())
      if ((this.generationOf(num) ?? gen) !== gen) this.gone.add(num)
    for (const object of objects.values()) this.earlier.set(object.num, object)
    for (const { value } of objects.values()) this.noteLooks(value)
    this.rows = new Set()
    this.objects = new Map()
    return !this.gone.size || this.isForgotten(trailer)
  }

  /** The highest number that an object may take. */
  private get highest(): number {
    return this.signed.size + this.earlier.size + this.objects.size
  }

  private generationOf(num: number): number | undefined {
    const entry = this.signed.entryOf(num)
    return this.earlier.get(num)?.gen ?? (entry ? ('gen' in entry ? entry.gen : 0) : undefined)
  }

  /** Whether it takes the place of another, or has one of the next numbers. */
  private isAtHome({ num, gen, value }: AddedObject & { gen: number }): boolean {
    const before = this.generationOf(num)
    // It may be the missing length of a signed stream.
    const isLength = before === undefined && this.reached.has(num) && isNumber(value)
    // Poppler uses the number of an appearance that it has replaced again, in a later generation.
    const isNext = before !== undefined && gen > before && this.isLook(num)
    const isPlaced =
      num <= this.highest && ((before ?? gen) === gen || isNext) && !this.packs.has(num)
    return isPlaced && !isLength && this.namesKnown(value)
  }

  /** The value that an object had before the present update. */
  private before(num: number): PdfValue {
    return (this.earlier.get(num) ?? this.signed.object(num))?.value ?? 'null'
  }

  /** Notes the appearance streams of an annotation, also those of its states. */
  private noteLooks(annot: PdfValue): void {
    const entries = (value: PdfValue | undefined) => {
      const dict = value instanceof Ref ? this.before(value.num) : value
      return dict instanceof Map ? [...dict.values()] : []
    }
    const looks = annot instanceof Map ? entries(annot.get('AP')) : []
    for (const look of [...looks, ...looks.flatMap(entries)])
      if (look instanceof Ref) this.looks.add(look.num)
  }

  /** Whether an appearance stream was there before the present update, or its free number. */
  private isLook(num: number): boolean {
    const value = this.before(num)
    const isStream = value instanceof Map && value.get('Subtype') === '/Form'
    return this.looks.has(num) && !this.packs.has(num) && (isStream || value === 'null')
  }

  /** Whether nothing leads any more to what had the numbers of these appearances. */
  private isForgotten(trailer: PdfDict): boolean {
    const { earlier, gone, signed } = this
    const met = new Set<number>()
    let isForgotten = true
    const meet = (num: number, isNew: boolean) => {
      isForgotten &&= isNew || !gone.has(num)
      met.add(num)
    }
    const follow = (value: PdfValue) =>
      eachRef(value, ({ num, gen }) => {
        const now = earlier.get(num)
        meet(num, now?.gen === gen && now.value !== 'null')
      })
    follow(trailer)
    for (const num of met) {
      const now = earlier.get(num)
      if (now) follow(now.value)
      else {
        const named = this.named.get(num) ?? readWords(signed.wordsOf(num)).named
        for (const name of named) meet(name, false)
      }
    }
    return isForgotten
  }

  /**
   * Whether all references lead to new objects, or where the signed file led to. So no reader comes to a fault in
   * the signed part that it hasn't met already.
   */
  private namesKnown(value: PdfValue): boolean {
    let isKnown = true
    eachRef(value, ({ num, gen }) => {
      const now = this.objects.get(num)?.gen ?? this.generationOf(num)
      isKnown &&=
        (now ?? gen) === gen &&
        (this.earlier.has(num) || this.objects.has(num) || this.reached.has(num))
    })
    return isKnown
  }
}

const rowOf = (num: number, place: object | null) => `${num} ${JSON.stringify(place)}`

/** Whether an object stream has different objects of one number. */
function hasRivals(file: SavedFile, stream: number): boolean {
  const members = file.membersOf(stream)
  const count = new Set(members).size
  if (count === members.length) return false
  const { parts } = file.objectStream(stream)
  return new Set(parts?.map((part, i) => `${members[i]} ${part.trim()}`)).size !== count
}

/** Some readers take a number in any other form for a fault. */
const integer = (value: PdfValue | undefined) =>
  typeof value === 'string' && /^\d+$/.test(value) ? Number(value) : Number.NaN

/** Whether every reader takes the same from a trailer. Some go by one that nothing leads to. */
const isPlainTrailer = (file: SavedFile, signed: SavedFile, trailer: PdfDict): boolean =>
  !isAmbiguous(trailer) &&
  !trailer.has('XRefStm') &&
  writeValue(trailer.get('Root') ?? '') === writeValue(signed.trailer.get('Root')!) &&
  decryptionOf(file, trailer) === decryptionOf(file, signed.trailer)

/** What readers decrypt a file by. Some take it from the last trailer alone. */
function decryptionOf(file: SavedFile, trailer: PdfDict): string {
  const encrypt = trailer.get('Encrypt')
  const ids = file.resolve(trailer.get('ID'))
  const id = Array.isArray(ids) && typeof ids[0] === 'string' ? stringBytes(ids[0]) : ''
  return encrypt ? `${writeValue(encrypt)} ${id}` : ''
}

const LONGEST_FIELD = 4
/** The highest type of a row in a cross-reference stream (ISO 32000-1, table 18). */
const PACKED = 2

/** Whether every reader finds the same rows in a cross-reference stream, and knows their types. */
function hasPlainRows(dict: PdfDict, data?: Uint8Array): boolean {
  const numbers = (key: string) => [dict.get(key) ?? []].flat().map(integer)
  const widths = numbers('W')
  const width = widths.reduce((sum, part) => sum + part, 0)
  const rows = data && decodeFlate(dict, data)
  return (
    !!rows?.isIntact &&
    rows.bytes.every((byte, at) => at % width > 0 || byte <= PACKED) &&
    !numbers('Index').some(Number.isNaN) &&
    widths.length === 3 &&
    widths[0] === 1 &&
    widths.every(width => width <= LONGEST_FIELD)
  )
}

/** The objects in an object stream; null if it has anything but objects that are spelt strictly. */
function strictMembers(file: SavedFile, num: number, start: number): AddedObject[] | null {
  const entry = file.entryOf(num)
  if (!entry || !('at' in entry) || entry.at !== start) return null
  const { isIntact, members, parts } = file.objectStream(num)
  const count = integer(file.resolve(file.dict(new Ref(num)).get('N')))
  // Some readers find none where their count is wrong.
  if (!isIntact || !parts || count !== parts.length) return null
  const isStrict = parts.every(part => {
    const end = strictEnd(part, 0)
    return end > 0 && !part.slice(end).trim()
  })
  if (!isStrict) return null
  return parts.map((text, i) => ({ num: members[i], value: readValue(text, 0)!.value, text }))
}

const LONGEST_BEGINNING = 2 ** 16

/**
 * Whether some readers may find the file as long as its linearization dictionary states (ISO 32000-1, F.3.3).
 * Only then they take the first page from there, so an update must not bring that about.
 */
function isLinearizedNow(file: SavedFile, signed: SavedFile): boolean {
  const beginning = toText(file.bytes.subarray(0, LONGEST_BEGINNING))
  const [first] = beginning.replace(/^(?:%[^\r\n]*|\s)+/, '').split('endobj')
  const [text, ...lengths] = decodeName(first).split(/\/L(?![^\0\s()<>[\]{}/%])/)
  const isShorter = (rest: string) =>
    /^\s+\d+\s*[/>]/.test(rest) && Number.parseInt(rest, 10) <= signed.bytes.length
  const isLinearized = [text, ...lengths].join('').includes('Linearized')
  return isLinearized && !(lengths.length && lengths.every(isShorter))
}

/** An object that holds nothing but a reference to another is that one for some readers, and none for others. */
const isAmbiguous = (value: PdfValue): boolean =>
  value instanceof Ref || hasRealForInteger(value) || holdsNull(value)

/** Null is as good as missing, but some readers give up a form XObject or a graphics state over it. */
function holdsNull(value: PdfValue): boolean {
  if (Array.isArray(value)) return value.some(item => item !== 'null' && holdsNull(item))
  if (!(value instanceof Map)) return false
  return [...value].some(([key, item]) =>
    item === 'null' ? key !== 'DecodeParms' : holdsNull(item)
  )
}
