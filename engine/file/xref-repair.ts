// New cross-reference sections for a file whose own are lost or wrong: they list what a search finds.
import type { FileVersion } from './file-version'
import {
  eachRef,
  mapValue,
  type PdfDict,
  type PdfValue,
  Ref,
  readValue,
  toText
} from './pdf-syntax'
import { SavedFile } from './saved-file'
import { FileBuilder, type SavedObject } from './xref-writer'

const WINDOW = 2 ** 20
/** Room for the head of an object, or for the keyword "trailer", across a window's border. */
const OVERLAP = 64
const FIRST_READ = 1024
/** Room for the dictionary in front of a stream. */
const LONGEST_DICT = 2 ** 17

interface FoundObject {
  num: number
  gen: number
  at: number
  /** What it says before "endobj", or before the data of a stream. */
  text: string
  /** Where the data of a stream begins. */
  dataAt?: number
}

/** An object in an object stream that begins at this offset. */
interface Member {
  stream: number
  index: number
  at: number
}

const MOST_LOST = 100_000
const TO_KEEP = ['Root', 'Info', 'ID', 'Encrypt']

/** The file followed by one section that lists all its objects; null when there are none. */
export function withNewSections(bytes: FileVersion, password: string): FileVersion | null {
  const { objects, trailers } = search(bytes)
  if (!objects.length) return null
  const trailer: PdfDict = new Map([['Root', catalogIn(objects)]])
  // Each revision, and each half of a linearized file, may state a part of them.
  for (const dict of trailers)
    for (const key of TO_KEEP) if (dict.has(key)) trailer.set(key, closed(dict.get(key)!))
  const loose = new Map(objects.map(object => [object.num, object]))
  const last = objects.at(-1)!
  const cutOff = restOf(bytes, last)

  const listing = (members: Map<number, Member>, least = 0) => {
    const out = new FileBuilder(bytes)
    for (const object of loose.values()) {
      // Of several revisions the last one counts.
      if ((members.get(object.num)?.at ?? -1) > object.at) continue
      members.delete(object.num)
      if (object === last && cutOff) out.addObject(object.num, cutOff)
      else out.addExisting(object.num, object.gen, object.at)
    }
    for (const [num, member] of members) out.addCompressed(num, member)
    let size = least
    for (const num of [...loose.keys(), ...members.keys()]) size = Math.max(size, num + 1)
    return bytes.append(out.finish(new Map(trailer).set('Size', String(size)), members.size > 0))
  }

  const members = new Map<number, Member>()
  const file = new SavedFile(listing(members), password)
  for (const { num: stream, at, text } of loose.values())
    if (/\/Type\s*\/ObjStm\b/.test(text))
      for (const [index, num] of file.membersOf(stream).entries())
        members.set(num, { stream, index, at })
  const complete = members.size ? new SavedFile(listing(members), password) : file
  // What is lost may still be referred to: nothing new must get its number, not even the section.
  const highest = highestReference(complete)
  return highest < complete.size ? complete.bytes : listing(members, highest + 1)
}

function highestReference(file: SavedFile): number {
  let highest = 0
  const visit = ({ num }: Ref) => {
    // A damaged reference may have any number.
    if (num < file.size + MOST_LOST) highest = Math.max(highest, num)
  }
  eachRef(file.trailerToKeep(), visit)
  for (let num = 1; num < file.size; num++)
    try {
      eachRef(file.object(num)?.value ?? 'null', visit)
    } catch {
      // An unreadable object refers to nothing.
    }
  return highest
}

function search(bytes: FileVersion): { objects: FoundObject[]; trailers: PdfDict[] } {
  const heads: { at: number; num: number; gen: number }[] = []
  for (let from = 0; from < bytes.length; from += WINDOW) {
    const start = Math.max(0, from - 1)
    const text = toText(bytes.subarray(start, from + WINDOW + OVERLAP))
    // A trailer has no number.
    for (const head of text.matchAll(/(?<!\d)(\d{1,7})\s+(\d{1,5})\s+obj\b|\btrailer\b/g)) {
      const at = start + head.index
      if (at >= from && at < from + WINDOW)
        heads.push({ at, num: Number(head[1] ?? -1), gen: Number(head[2] ?? 0) })
    }
  }
  const places = new Map(heads.map(({ num, at }) => [num, at]))
  const numberIn = (num: number) => {
    const text = toText(bytes.subarray(places.get(num) ?? 0, (places.get(num) ?? 0) + OVERLAP))
    return Number(/obj\s+(\d+)/.exec(text)?.[1])
  }
  const objects: FoundObject[] = []
  const trailers: PdfDict[] = []
  let next = 0
  heads.forEach((head, i) => {
    // What looks like an object in the data of a stream, such as an attached PDF, is none.
    if (head.at < next) return
    const end = Math.min(heads[i + 1]?.at ?? bytes.length, head.at + LONGEST_DICT)
    const { text, dataAt } = beginningOf(bytes, head.at, end)
    const isSection = head.num < 0 || /\/Type\s*\/XRef\b/.test(text)
    // An old section may have the number of a lost object, and leads to the whole document.
    if (!isSection) objects.push({ ...head, text, dataAt })
    else {
      const start = /^(?:\d+\s+\d+\s+obj|trailer)/.exec(text)![0].length
      const dict = readValue(`${text}\nendobj`, start)?.value
      if (dict instanceof Map) trailers.push(dict)
    }
    if (dataAt === undefined) return
    const [, length, gen] = /\/Length\s+(\d+)(\s+\d+\s+R)?/.exec(text) ?? []
    const stated = dataAt + (gen ? numberIn(Number(length)) : Number(length))
    if (/^\s*endstream/.test(toText(bytes.subarray(stated, stated + 32)))) next = stated
  })
  return { objects, trailers }
}

/** For a file whose trailer is lost; number 0 when the catalog isn't found this way. */
function catalogIn(objects: FoundObject[]): Ref {
  const catalog = objects.findLast(({ text }) => /\/Type\s*\/Catalog\b/.test(text))
  return new Ref(catalog?.num ?? 0, catalog?.gen)
}

/** An object's text up to its end or to the data of its stream. */
function beginningOf(
  bytes: FileVersion,
  at: number,
  end: number
): Pick<FoundObject, 'text' | 'dataAt'> {
  for (let length = FIRST_READ; ; length *= 8) {
    const text = toText(bytes.subarray(at, Math.min(end, at + length)))
    const mark = /\bendobj\b|(?<=[>\s])stream(?:\r?\n|\r)/.exec(text)
    if (mark?.[0] === 'endobj') return { text: text.slice(0, mark.index) }
    if (mark) return { text: text.slice(0, mark.index), dataAt: at + mark.index + mark[0].length }
    if (at + length >= end) return { text }
  }
}

/** What there is of the last object when the file breaks off in it. */
function restOf(bytes: FileVersion, { at, text, dataAt, gen }: FoundObject): SavedObject | null {
  const end = toText(bytes.subarray(Math.max(dataAt ?? at, bytes.length - LONGEST_DICT)))
  if (/endobj|endstream/.test(end)) return null
  const value = readValue(`${text}\nendobj`, text.indexOf('obj') + 3)?.value ?? 'null'
  return {
    value: closed(value),
    gen,
    data: dataAt === undefined ? undefined : bytes.subarray(dataAt)
  }
}

/** Without the string in which a value breaks off. */
function closed(value: PdfValue): PdfValue {
  const isOpen = (part: string) => part === '<' || (part[0] === '(' && part.endsWith('endobj'))
  return mapValue(value, part => (typeof part === 'string' && isOpen(part) ? '()' : part))
}
