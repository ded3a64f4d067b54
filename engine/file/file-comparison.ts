// Whether one file says all that another does: object by object, from the trailer on.

import { equal } from '../../common/crypto/bytes'
import { inflate } from './inflate'
import { sameKey, sameToken } from './object-diff'
import { eachRef, type PdfDict, type PdfValue, Ref, writeValue } from './pdf-syntax'
import { openSaved, type SavedFile, type SavedObject } from './saved-file'

/**
 * Whether `written` has every object that the document's latest version leads to, and as it is there. An
 * object has the same number in both.
 */
export function saysAllOf(latest: SavedFile, written: SavedFile): boolean {
  const wanted: number[] = []
  const isNew = new Uint8Array(latest.size).fill(1)
  const wantNumber = (num: number) => {
    // Undefined for a number that the file doesn't have.
    if (!isNew[num]) return
    isNew[num] = 0
    wanted.push(num)
  }
  const want = ({ num }: Ref) => wantNumber(num)
  for (const key of ['Root', 'Info']) {
    const value = latest.trailer.get(key) ?? 'null'
    if (!means(value, written.trailer.get(key))) return false
    eachRef(value, want)
  }
  const isDecrypted = latest.trailer.has('Encrypt') && !written.trailer.has('Encrypt')
  const updated = updatedObjects(latest, written)
  if (updated) for (const num of updated.old) wantNumber(num)
  const copies = new Copies(latest, written)
  // An array's iterator also visits what is added meanwhile.
  for (const num of wanted) {
    if (updated && !updated.all.has(num)) continue
    const copied = isDecrypted ? null : copies.valueOf(num)
    if (copied !== null) {
      eachRef(copied, want)
      continue
    }
    const object = (isDecrypted && latest.withoutCryptFilter(num)) || latest.object(num)
    if (!object || isNothing(object.value)) continue
    if (!isSpeltAlike(num, object, written) && !isSameObject(object, written.object(num)))
      return false
    eachRef(object.data ? plainDict(object) : object.value, want)
  }
  return true
}

/**
 * When both are updates of one file: the objects that either has changed, and those of them that the file
 * had already. What both have left as it was needn't be compared.
 */
function updatedObjects(latest: SavedFile, written: SavedFile) {
  const length = latest.bytes.sharedLength(written.bytes)
  if (!length) return null
  const base = openSaved(latest.bytes.upTo(length), latest.password)
  const all = new Set([latest, written].flatMap(file => file.numbersFrom(length)))
  return { all, old: [...all].filter(num => base.has(num)) }
}

/** What two files have in the same bytes, which needn't be parsed twice. */
class Copies {
  /** By the number of an object stream: whether both files have it. */
  private readonly streams = new Map<number, boolean>()

  constructor(
    private readonly latest: SavedFile,
    private readonly written: SavedFile
  ) {}

  /** As it is stored; null when the object isn't a copy. */
  valueOf(num: number): PdfValue | null {
    const { latest, written } = this
    const [entry, other] = [latest.entryOf(num), written.entryOf(num)]
    if (!entry || !other) return null
    if ('stream' in entry) {
      const isAlike =
        'stream' in other && other.stream === entry.stream && other.index === entry.index
      return isAlike && this.hasStream(entry.stream) ? (latest.object(num)?.value ?? null) : null
    }
    if (!('at' in other)) return null
    const object = latest.objects.whole(entry.at)
    if (!object) return null
    const { value, end } = object
    const copy = written.bytes.subarray(other.at, other.at + end - entry.at)
    return equal(latest.bytes.subarray(entry.at, end), copy) ? value : null
  }

  private hasStream(num: number): boolean {
    let isCopied = this.streams.get(num)
    if (isCopied === undefined) {
      const object = this.latest.object(num)
      isCopied = !!object && isSameObject(object, this.written.object(num))
      this.streams.set(num, isCopied)
    }
    return isCopied
  }
}

/** Null, or a damaged keyword, for which PDFium writes null. */
const isNothing = (value: PdfValue) =>
  typeof value === 'string' && /^[a-z]/i.test(value) && !['true', 'false'].includes(value)

/** Most dictionaries that are packed anew are written just so, and needn't be parsed again. */
const isSpeltAlike = (num: number, object: SavedObject, written: SavedFile) =>
  object.value instanceof Map &&
  !('data' in object) &&
  written.isPackedAs(num, writeValue(object.value))

function isSameObject(object: SavedObject, written: SavedObject | null): boolean {
  if (!written) return false
  const [{ data }, { data: writtenData }] = [object, written]
  if (!(data && writtenData)) return !data && !writtenData && means(object.value, written.value)
  const [dict, writtenDict] = [object, written].map(plainDict)
  // PDFium compresses the streams that weren't.
  const isCompressed = !dict.has('Filter') && writtenDict.get('Filter') === '/FlateDecode'
  if (isCompressed) for (const key of ['Filter', 'DecodeParms']) writtenDict.delete(key)
  return means(dict, writtenDict) && equal(data, isCompressed ? inflate(writtenData) : writtenData)
}

/** A stream's dictionary without what changes when the stream is written anew. */
function plainDict({ value }: SavedObject): PdfDict {
  const dict = new Map(value as PdfDict)
  for (const key of ['Length', 'Extends']) dict.delete(key)
  return dict
}

/** Whether two values mean the same, however they are spelt. Null is as good as missing. */
function means(a: PdfValue = 'null', b: PdfValue = 'null'): boolean {
  if (typeof a === 'string' && typeof b === 'string') return sameToken(a, b)
  if (a instanceof Ref && b instanceof Ref) return a.num === b.num
  if (Array.isArray(a) && Array.isArray(b))
    return a.length === b.length && a.every((item, i) => means(item, b[i]))
  if (!(a instanceof Map && b instanceof Map)) return false
  for (const [key, item] of a)
    if (!means(item, b.get(b.has(key) ? key : (sameKey(b, key) ?? key)))) return false
  for (const [key, item] of b)
    if (item !== 'null' && !a.has(key) && sameKey(a, key) === undefined) return false
  return true
}
