// Writing a file anew with only the objects that the trailer leads to. Objects keep their numbers and,
// where possible, their very bytes, so that the file stays as small as its maker had it.
import { zlibSync } from 'fflate'
import { FileVersion } from './file-version'
import {
  eachRef,
  hexString,
  type PdfDict,
  type PdfValue,
  Ref,
  toBytes,
  toText,
  writeValue
} from './pdf-syntax'
import type { SavedFile, SavedObject } from './saved-file'
import { type Encryption, encryptedObject } from './security-handler'
import { FileBuilder } from './xref-writer'

/** Few enough that a reader needn't inflate much to get at one object. */
export const OBJECTS_PER_STREAM = 200

interface FullSaveOptions {
  decrypt?: boolean
  /** Encrypts a file that isn't encrypted yet. */
  encryption?: Encryption
  /** Whether to use object streams; as the file does, unless given. */
  packed?: boolean
  /** Writes each object in our own spelling, and none into object streams. */
  afresh?: boolean
}

export const fullSave = (file: SavedFile, options?: FullSaveOptions): Uint8Array<ArrayBuffer> =>
  fullSaveInParts(file, options).whole()

/** The same without copying what is large: that stays in the memory of the old file. */
export function fullSaveInParts(
  file: SavedFile,
  { decrypt, encryption, afresh, packed = file.hasXrefStream && !afresh }: FullSaveOptions = {}
): FileVersion {
  const trailer = file.trailerToKeep()
  const isDecrypted = !!decrypt && trailer.delete('Encrypt')
  if (encryption) trailer.set('ID', fileIdentifiers(file))
  const read = (num: number) => file.object(num)
  const live = reachable(read, trailer)
  const out = new FileBuilder(header(file, encryption ? AES_256_VERSION : ''))
  const stored = (num: number, object: SavedObject) => {
    if (encryption) return encryptedObject(encryption.handler, num, object)
    return isDecrypted ? (file.withoutCryptFilter(num) ?? object) : file.encrypted(num, object)
  }
  const write = (num: number, object: SavedObject) => out.addObject(num, stored(num, object))

  // What decrypting needs can't lie in an object stream, which is encrypted itself.
  const forDecrypting = ['Encrypt', 'ID'].map(key => trailer.get(key) ?? 'null')
  const unpackable = new Set(reachable(read, forDecrypting).keys())
  eachRef(trailer.get('Root')!, ({ num }) => unpackable.add(num))
  let size = file.size
  if (encryption) {
    // At the very start, where a quick look at the file finds it.
    out.addObject(size, { value: encryption.dict })
    trailer.set('Encrypt', new Ref(size++))
  }
  const members = new Map<number, number[]>()
  const loose: number[] = []
  for (const num of [...live.keys()].sort((a, b) => a - b)) {
    const object = live.get(num)!
    const entry = file.entryOf(num)!
    const standsAlone = 'data' in object || !isPackable(object) || unpackable.has(num)
    if (afresh) write(num, object)
    else if ('stream' in entry) {
      if (!members.has(entry.stream)) members.set(entry.stream, [])
      members.get(entry.stream)!.push(num)
    } else if (packed && !standsAlone) loose.push(num)
    else if (isDecrypted || encryption) write(num, object)
    else {
      const source = file.source(entry.at)
      if (source) out.addSource(num, entry.gen, source)
      else write(num, object)
    }
  }

  // An object stream is copied as it is only if it holds nothing that is deleted or out of date.
  for (const [stream, numbers] of members) {
    const object = file.object(stream)!
    const dict = new Map(object.value as PdfDict)
    dict.delete('Extends')
    let hasRefs = false
    eachRef(dict, () => (hasRefs = true))
    if (hasRefs || numbers.length !== Number(dict.get('N'))) {
      for (const num of numbers) loose.push(num)
      continue
    }
    write(stream, { value: dict, data: object.data })
    for (const num of numbers) out.addCompressed(num, file.entryOf(num) as InStream)
  }

  const compressed: Compressed = new Map()
  for (let from = 0; from < loose.length; from += OBJECTS_PER_STREAM) {
    const numbers = loose.slice(from, from + OBJECTS_PER_STREAM)
    const stream = size++
    write(stream, objectStream(numbers, live, compressed))
    for (const [index, num] of numbers.entries()) out.addCompressed(num, { stream, index })
  }
  if (compressed.size) lastCompressed = compressed
  const isPacked = packed || members.size > 0
  return FileVersion.ofPieces(out.finishInPieces(trailer.set('Size', String(size)), isPacked))
}

/** The data of object streams by their text. */
type Compressed = Map<string, Uint8Array>

/** Those of the last save: all but a few come again in the next one, and compressing takes longest. */
let lastCompressed: Compressed = new Map()

type InStream = { stream: number; index: number }

/** An encrypted file must have them, as direct objects. */
function fileIdentifiers(file: SavedFile): PdfValue[] {
  const fresh = hexString(toText(crypto.getRandomValues(new Uint8Array(16))))
  const stated = file.list(file.trailer.get('ID'))
  return [0, 1].map(i => file.resolve(stated[i]) ?? fresh)
}

const AES_256_VERSION = '%PDF-1.7'

function header({ bytes }: SavedFile, least: string): Uint8Array {
  const version = /^%PDF-\d\.\d/.exec(toText(bytes.subarray(0, 8)))?.[0] ?? '%PDF-1.7'
  return toBytes(`${version < least ? least : version}\n%\xe2\xe3\xcf\xd3`)
}

export function reachable(
  read: (num: number) => SavedObject | null | undefined,
  from: PdfValue
): Map<number, SavedObject> {
  const live = new Map<number, SavedObject>()
  const visit = ({ num }: Ref) => {
    const object = !live.has(num) && read(num)
    if (object) live.set(num, object)
  }
  eachRef(from, visit)
  // A map's iterator also visits what is added meanwhile.
  for (const { value } of live.values()) eachRef(value, visit)
  return live
}

/** Whether an object stream may hold an object that isn't a stream itself. */
export function isPackable({ value, gen }: SavedObject): boolean {
  // A signature is found by its byte offset, so it can't be compressed.
  const isSignature = value instanceof Map && value.has('ByteRange')
  // One that is only a reference is forbidden (ISO 32000-1, 7.5.7).
  return !gen && !isSignature && !(value instanceof Ref)
}

/** ISO 32000-1, 7.5.7. */
export function objectStream(
  numbers: number[],
  objects: Map<number, SavedObject>,
  compressed: Compressed = new Map()
): SavedObject {
  let [index, body] = ['', '']
  for (const num of numbers) {
    index += `${num} ${body.length} `
    body += `${writeValue(objects.get(num)!.value)}\n`
  }
  const value: PdfDict = new Map([
    ['Type', '/ObjStm'],
    ['N', String(numbers.length)],
    ['First', String(index.length)],
    ['Filter', '/FlateDecode']
  ])
  const text = index + body
  const data = lastCompressed.get(text) ?? zlibSync(toBytes(text))
  compressed.set(text, data)
  return { value, data }
}
