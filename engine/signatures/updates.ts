// Reading the incremental updates of a signed file from front to back (ISO 32000-1, 7.5.6). Readers settle
// each in their own way what the standard leaves open, so an update that leaves anything open is refused.

import { equal } from '../../common/crypto/bytes'
import { decodeName } from '../file/edited-file'
import { decodeFlate } from '../file/flate-decode'
import { missingObjects } from '../file/odd-objects'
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
import { hasRealForInteger } from './integers'
import { strictEnd } from './strict-syntax'

/** An indirect object of an update, between these byte offsets. */
interface UpdateObject {
  num: number
  gen: number
  start: number
  end: number
  isStream: boolean
}

export interface Update {
  /** The byte offset of its cross-reference section. */
  startxref: number
  objects: UpdateObject[]
}

/** What stands before a "startxref". */
interface Body {
  objects: UpdateObject[]
  /** Trailers and the dictionaries of cross-reference streams, by their section's offset. */
  sections: Map<number, PdfDict>
}

type Place = ReturnType<SavedFile['entryOf']>
/** The numbers of the objects in each object stream, by its own number. */
type Packed = Map<number, number[]>

const BLANK = /[\0\t\n\f\r ]*(%[^\r\n]*)?/y
/** Some readers find these even in a comment. */
const KEYWORD = /\b(?:end)?obj\b|endstream|xref|trailer|%PDF/
const OBJECT = /([1-9]\d*)[\t\n\r ]+(\d+)[\t\n\r ]+obj/y
const STREAM = /[\t\n\r ]*stream\r?\n/y
const END_OF_STREAM = /[\t\n\r ]*endstream/y
const END_OF_OBJECT = /[\t\n\r ]*endobj/y
const TABLE =
  /xref[\t\n\r ]+(?=\S)(?:\d+ \d+[\t\n\r ]+(?=\S)(?:\d{10} \d{5} [nf](?: \r| \n|\r\n))*)*[\t\n\r ]*trailer/y
const END_OF_UPDATE = /startxref[\t\n\r ]+(\d+)[\t\n\r ]+%%EOF/y
/** Some readers find this one even in a string, and pass over a comment behind it. */
const TRAILER = /trailer\s*(?:<<|%)/
/** The highest type of a row in a cross-reference stream (ISO 32000-1, table 18). */
const PACKED = 2
/** Readers look for the last "startxref" only so far from the end of the file. */
const FARTHEST = 1024

/** The updates that follow `signed`, which is the beginning of `file`; null when any is ambiguous. */
export function readUpdates(file: SavedFile, signed: SavedFile): Update[] | null {
  if (isLinearizedNow(file)) return null
  const from = signed.bytes.length
  const text = toText(file.bytes.subarray(from))
  let at = from
  const take = (pattern: RegExp) => {
    pattern.lastIndex = at - from
    const found = pattern.exec(text)
    at += found?.[0].length ?? 0
    return found
  }
  const updates: Update[] = []
  const packed: Packed = new Map()
  const places = new Map<number, Place>()
  let body: Body = { objects: [], sections: new Map() }
  let { size } = signed
  let end = from
  while (at < file.bytes.length) {
    const [blank, comment = ''] = take(BLANK)!
    if (KEYWORD.test(comment)) return null
    if (blank) continue
    const start = at
    const head = take(OBJECT)
    if (head) {
      const valueEnd = strictEnd(text, at - from)
      const { value, data } = file.objects.whole(start)!
      if (valueEnd < 0 || isAmbiguous(value)) return null
      at = from + valueEnd
      if (data) {
        if (!take(STREAM) || !statesLength(file, value, data)) return null
        at += data.length
        if (!take(END_OF_STREAM)) return null
      } else if (TRAILER.test(text.slice(start - from, valueEnd))) return null
      const end = at
      if (!take(END_OF_OBJECT)) return null
      const [num, gen] = head.slice(1).map(Number)
      const type = value instanceof Map && value.get('Type')
      if (type === '/XRef') {
        if (!isPlainSection(value as PdfDict, data)) return null
        body.sections.set(start, value as PdfDict)
      }
      if (type === '/ObjStm') {
        const members = strictMembers(file, num, start)
        if (!members) return null
        packed.set(num, members)
      }
      body.objects.push({ num, gen, start, end, isStream: !!data })
    } else if (take(TABLE)) {
      const trailer = readValue(text, at - from)
      const isStrict = trailer?.end === strictEnd(text, at - from)
      if (!isStrict || !(trailer?.value instanceof Map) || isAmbiguous(trailer.value)) return null
      body.sections.set(start, trailer.value)
      at = from + trailer.end
    } else {
      const startxref = Number(take(END_OF_UPDATE)?.[1])
      end = start
      const trailer = body.sections.get(startxref)
      if (integer(trailer?.get('Prev')) !== (updates.at(-1) ?? signed).startxref) return null
      if (!isListedOnce(file, body, startxref, size)) return null
      if (!isNothingMoved(file, signed, body, packed, places)) return null
      if (decryptionOf(file, trailer!) !== decryptionOf(file, signed.trailer)) return null
      size = Math.max(size, Number(trailer!.get('Size')))
      updates.push({ startxref, objects: body.objects })
      body = { objects: [], sections: new Map() }
    }
  }
  const isUnfinished = body.objects.length > 0 || body.sections.size > 0
  return isUnfinished || file.bytes.length - end > FARTHEST ? null : updates
}

/** Some readers take a number in any other form for a fault. */
const integer = (value: PdfValue | undefined) =>
  typeof value === 'string' && /^\d+$/.test(value) ? Number(value) : Number.NaN

/** What readers decrypt a file by. Some take it from the last trailer alone. */
function decryptionOf(file: SavedFile, trailer: PdfDict): string {
  const encrypt = trailer.get('Encrypt')
  const ids = file.resolve(trailer.get('ID'))
  const id = Array.isArray(ids) && typeof ids[0] === 'string' ? stringBytes(ids[0]) : ''
  return encrypt ? `${writeValue(encrypt)} ${id}` : ''
}

/** What stands before the first dictionary. */
const BEGINNING = /^%PDF-[^\r\n]*[\r\n]\s*(?:%[^\r\n]*[\r\n]\s*)*\d+ \d+ obj\s*$/
const LONGEST_BEGINNING = 2 ** 16

/**
 * Whether some readers may find the file as long as its linearization dictionary states (ISO 32000-1, F.3.3).
 * Only then they take the first page from there, so an update must not bring that about.
 */
function isLinearizedNow(file: SavedFile): boolean {
  const [text] = toText(file.bytes.subarray(0, LONGEST_BEGINNING)).split('endobj')
  if (!decodeName(text).includes('Linearized')) return false
  const start = text.indexOf('<<')
  const value = readValue(text, start)?.value
  const isStrict = strictEnd(text, start) > 0
  if (!BEGINNING.test(text.slice(0, start)) || !isStrict || !(value instanceof Map)) return true
  const length = integer(value.get('L'))
  return Number.isNaN(length) || length === file.bytes.length
}

/** Whether every reader finds the same rows in a cross-reference stream, and knows their types. */
function isPlainSection(dict: PdfDict, data?: Uint8Array): boolean {
  const numbers = (key: string) => [dict.get(key) ?? []].flat().map(integer)
  const decoded = data && decodeFlate(dict, data)
  if (!decoded?.isIntact || [...numbers('Index'), ...numbers('Size')].some(Number.isNaN))
    return false
  const widths = numbers('W')
  const width = widths.reduce((sum, part) => sum + part, 0)
  if (widths.length !== 3 || !(width > 0) || widths[0] > 1) return false
  return !widths[0] || decoded.bytes.every((byte, at) => at % width > 0 || byte <= PACKED)
}

/** The numbers of the objects in an object stream; null if it has anything but objects that are spelt strictly. */
function strictMembers(file: SavedFile, num: number, start: number): number[] | null {
  const entry = file.entryOf(num)
  if (!entry || !('at' in entry) || entry.at !== start) return null
  const { isIntact, members, parts } = file.objectStream(num)
  // Some readers find none where their count is wrong.
  if (
    !isIntact ||
    !parts ||
    integer(file.resolve(file.dict(new Ref(num)).get('N'))) !== parts.length
  )
    return null
  const isStrict = parts.every(part => {
    const end = strictEnd(part, 0)
    return end > 0 && !part.slice(end).trim() && !isAmbiguous(readValue(part, 0)!.value)
  })
  return isStrict ? members : null
}

/** Some readers go by a wrong /Length, and others look for the end of the data. */
const statesLength = (file: SavedFile, value: PdfValue, data: Uint8Array) =>
  integer(file.resolve(file.dict(value).get('Length'))) === data.length

/** Whether a reader that follows the cross-reference section finds what one that rebuilds it does. */
function isListedOnce(
  file: SavedFile,
  { objects, sections }: Body,
  startxref: number,
  sizeBefore: number
): boolean {
  const trailer = sections.get(startxref)!
  const own = [startxref, Number(trailer.get('XRefStm'))]
  // Some writers leave a cross-reference stream behind that nothing leads to, beside their table.
  const rootOf = (dict: PdfDict) => writeValue(dict.get('Root') ?? '')
  const isLeftOver = (dict: PdfDict) =>
    dict.get('Type') === '/XRef' && rootOf(dict) === rootOf(trailer)
  if (![...sections].every(([start, dict]) => own.includes(start) || isLeftOver(dict))) return false
  const unlisted = new Map(objects.map(object => [object.num, object]))
  // PDFBox may write an object twice in one update, and list each copy.
  if (!objects.every(object => isCopy(file, object, unlisted.get(object.num)!))) return false
  const objectAt = new Map(objects.map(object => [object.start, object]))
  const bodyStart = objects[0]?.start ?? startxref
  const [listed, placed] = [new Set<number>(), new Set<number>()]
  for (const start of sections.keys())
    for (const [num, entry] of file.entriesAt(start)) {
      // A hybrid's table lists as free the new objects that its stream has.
      if (!entry && (!num || num >= sizeBefore)) continue
      const found = entry && 'at' in entry ? objectAt.get(entry.at) : undefined
      const object = found?.num === num ? found : undefined
      // No object has the number 0, but some readers show one.
      if (!num || (listed.has(num) && !(object && placed.has(num)))) return false
      listed.add(num)
      if (entry && 'at' in entry && (unlisted.has(num) || entry.at >= bodyStart)) {
        if (object?.gen !== entry.gen) return false
        unlisted.delete(num)
        placed.add(num)
      }
      const isSection = !!object && sections.has(object.start)
      if (entry && !isSection && !(num < integer(trailer.get('Size')))) return false
    }
  // Not every writer lists the cross-reference stream itself.
  return [...unlisted.values()].every(({ start }) => sections.has(start))
}

/**
 * Whether the sections lead to all objects in the new object streams, and whatever else they list is where it was.
 * `places` are those of the earlier updates.
 */
function isNothingMoved(
  file: SavedFile,
  signed: SavedFile,
  { objects, sections }: Body,
  packed: Packed,
  places: Map<number, Place>
): boolean {
  const numbers = new Map(objects.map(({ start, num }) => [start, num]))
  const streams = new Set(objects.flatMap(({ num }) => (packed.has(num) ? num : [])))
  let unlisted = [...streams].flatMap(num => packed.get(num)!).length
  for (const start of sections.keys())
    for (const [num, entry] of file.entriesAt(start)) {
      if (!entry) continue
      const isPacked = 'stream' in entry && streams.has(entry.stream)
      const now = isPacked
        ? packed.get(entry.stream)![entry.index]
        : 'at' in entry && numbers.get(entry.at)
      if (isPacked) unlisted--
      const before = places.get(num) ?? signed.entryOf(num)
      if (now !== num && JSON.stringify(entry) !== JSON.stringify(before)) return false
      places.set(num, entry)
    }
  return !unlisted
}

const isCopy = (file: SavedFile, one: { start: number; end: number }, other: typeof one) =>
  equal(file.bytes.subarray(one.start, one.end), file.bytes.subarray(other.start, other.end))

const STEP = 2 ** 20
/** More than the head of an object takes. */
const HEAD = 64

/**
 * Whether the cross-reference sections lead to what a reader finds that rebuilds them: the last object of each
 * number. Some readers do so for the slightest fault, such as a reference to a missing object.
 */
export function isRebuiltAlike(file: SavedFile): boolean {
  const unlisted: number[] = []
  /** The end of the last stream that has objects in its data, as an attached PDF does. */
  let streamEnd = 0
  for (let from = 0; from < file.bytes.length; from += STEP) {
    const start = Math.max(0, from - HEAD)
    const text = toText(file.bytes.subarray(start, from + STEP))
    for (let end = text.indexOf('obj'); end >= 0; end = text.indexOf('obj', end + 3)) {
      const head = /(\d+)\s+\d+\s*$/.exec(text.slice(Math.max(0, end - HEAD), end))
      if (!head || start + end < streamEnd) continue
      const [num, at] = [Number(head[1]), start + end - head[0].length]
      const entry = file.entryOf(num)
      // Some writers count the line break before an object as a part of it.
      const isLater = !!entry && 'at' in entry && entry.at < at && !isBlank(file, entry.at, at)
      if (!isLater && (entry || file.wasUsed(num))) continue
      if (isLater && isCopyAt(file, entry.at, at)) continue
      const around = streamAround(file, at)
      if (around) streamEnd = around
      else if (isLater) return false
      else unlisted.push(num)
    }
  }
  return !missingObjects(file, unlisted).size && !(streamEnd && hasDeadEnds(file))
}

function isCopyAt(file: SavedFile, at: number, start: number): boolean {
  const [one, other] = [at, start].map(place => file.objects.whole(place))
  return !!one && !!other && isCopy(file, { start: at, end: one.end }, { start, end: other.end })
}

/** Where the stream ends in whose data this byte offset is. */
function streamAround(file: SavedFile, offset: number): number | undefined {
  let start = 0
  for (let num = 1; num < file.size; num++) {
    const entry = file.entryOf(num)
    if (entry && 'at' in entry && entry.at < offset) start = Math.max(start, entry.at)
  }
  const object = file.objects.whole(start)
  return object?.data && offset < object.end ? object.end : undefined
}

/** Whether anything refers to an object that the file hasn't. */
function hasDeadEnds(file: SavedFile): boolean {
  let isFound = false
  const look = (value: PdfValue) =>
    eachRef(value, ref => {
      isFound ||= !file.has(ref.num)
    })
  look(file.trailer)
  for (let num = 1; num < file.size && !isFound; num++) look(file.object(num)?.value ?? 'null')
  return isFound
}

const isBlank = (file: SavedFile, from: number, to: number) =>
  to < from + HEAD && /^\s*$/.test(toText(file.bytes.subarray(from, to)))

/** An object that holds nothing but a reference to another is that one for some readers, and none for others. */
const isAmbiguous = (value: PdfValue): boolean =>
  value instanceof Ref ||
  hasRealForInteger(value) ||
  (value instanceof Map && MAY_LACK.some(key => value.has(key))
    ? [...value.values()].some(holdsNull)
    : holdsNull(value))

/** Pages, annotations, fields, the catalog and the properties: programs may blank out their entries. */
const MAY_LACK = ['Parent', 'Rect', 'T', 'Pages', 'ModDate']

/** Null is as good as missing, but some readers give up a form XObject or a graphics state over it. */
function holdsNull(value: PdfValue): boolean {
  if (Array.isArray(value)) return value.some(item => item !== 'null' && holdsNull(item))
  if (!(value instanceof Map)) return false
  return [...value].some(([key, item]) =>
    item === 'null' ? key !== 'DecodeParms' : holdsNull(item)
  )
}
