// ASN.1 (X.690). Reads BER, since signers use indefinite lengths and split strings; writes DER.
// A value that was read keeps its own bytes: signatures are over those, not over a new encoding.
import { joinPieces } from '../pieces'
import { type Bytes, fromHex, fromLatin1, toHex, toLatin1 } from './bytes'

/** Identifier octets. */
export const TAG = {
  boolean: 0x01,
  integer: 0x02,
  bits: 0x03,
  octets: 0x04,
  null: 0x05,
  oid: 0x06,
  utf8: 0x0c,
  printable: 0x13,
  ia5: 0x16,
  utcTime: 0x17,
  generalizedTime: 0x18,
  universal: 0x1c,
  bmp: 0x1e,
  sequence: 0x30,
  set: 0x31
}

const CONSTRUCTED = 0x20
const CONTEXT = 0x80
const MAX_DEPTH = 64

const malformed = () => new Error('The data is not valid ASN.1.')

export class Der {
  #items?: Der[]

  constructor(
    /** The whole encoding, with tag and length. */
    readonly bytes: Uint8Array,
    readonly content: Uint8Array
  ) {}

  get tag(): number {
    return this.bytes[0]
  }

  /** The values inside a constructed one. They are read on first use: revocation lists are long. */
  get items(): Der[] {
    if (this.#items) return this.#items
    if (!(this.tag & CONSTRUCTED)) throw malformed()
    const items: Der[] = []
    for (let at = 0; at < this.content.length; at += items.at(-1)!.bytes.length)
      items.push(readAt(this.content, at, 0))
    this.#items = items
    return items
  }

  /** The item at this path of indices; fails when there is none. */
  at(...path: number[]): Der {
    return path.reduce((value: Der, index) => {
      const item = value.items.at(index)
      if (!item) throw malformed()
      return item
    }, this)
  }

  /** The item with the context-specific tag [number]. */
  tagged(number: number): Der | undefined {
    return this.items.find(({ tag }) => (tag & ~CONSTRUCTED) === (CONTEXT | number))
  }

  get oid(): string {
    if (this.tag !== TAG.oid || !this.content.length) throw malformed()
    const arcs: number[] = []
    let arc = 0
    for (const byte of this.content) {
      arc = arc * 128 + (byte & 0x7f)
      if (byte & 0x80) continue
      arcs.push(arc)
      arc = 0
    }
    const first = Math.min(2, Math.floor(arcs[0] / 40))
    return [first, arcs[0] - 40 * first, ...arcs.slice(1)].join('.')
  }

  /** A small INTEGER or ENUMERATED that isn't negative. */
  get number(): number {
    return this.content.reduce((sum, byte) => sum * 256 + byte, 0)
  }

  /** An INTEGER in hexadecimal without leading zeros, so that equal numbers are equal texts. */
  get digits(): string {
    return toHex(this.content).replace(/^0+(?=.)/, '')
  }

  /** The bytes of an OCTET STRING, which BER may split into pieces. */
  get octets(): Uint8Array {
    return this.tag & CONSTRUCTED ? joinPieces(this.items.map(piece => piece.octets)) : this.content
  }

  /** A BIT STRING without its count of unused bits. */
  get bits(): Uint8Array {
    return this.content.subarray(1)
  }

  get text(): string {
    const { tag, content } = this
    if (tag === TAG.bmp) return new TextDecoder('utf-16be').decode(content)
    if (tag === TAG.universal)
      return toHex(content).replace(/.{8}/g, unit =>
        String.fromCodePoint(Math.min(Number.parseInt(unit, 16), 0x10ffff))
      )
    try {
      return new TextDecoder('utf-8', { fatal: true }).decode(content)
    } catch {
      return toLatin1(content)
    }
  }

  get isTime(): boolean {
    return this.tag === TAG.utcTime || this.tag === TAG.generalizedTime
  }

  get date(): Date {
    const text = toLatin1(this.content)
    // RFC 5280, 4.1.2.5.1: years of two digits lie between 1950 and 2049.
    const century = this.tag !== TAG.utcTime ? '' : text < '50' ? '20' : '19'
    const parts = TIME.exec(century + text)
    if (!parts) throw malformed()
    const [, year, month, day, hour, minute, second = '00', zone = 'Z'] = parts
    const offset = zone.replace(/\d\d$/, ':$&')
    const date = new Date(`${year}-${month}-${day}T${hour}:${minute}:${second}${offset}`)
    if (Number.isNaN(date.getTime())) throw malformed()
    return date
  }
}

const TIME = /^(\d{4})(\d\d)(\d\d)(\d\d)(\d\d)(\d\d)?(?:[.,]\d*)?(Z|[+-]\d{4})?$/

/** The value at the start of the bytes; what follows it, such as padding, is ignored. */
export const readDer = (bytes: Uint8Array): Der => readAt(bytes, 0, 0)

function readAt(bytes: Uint8Array, start: number, depth: number): Der {
  let at = start + 1
  if ((bytes[start] & 0x1f) === 0x1f) while (bytes[at++] & 0x80);
  if (at >= bytes.length || depth > MAX_DEPTH) throw malformed()
  let length = bytes[at++]
  if (length === 0x80) {
    let end = at
    while (bytes[end] !== 0 || bytes[end + 1] !== 0)
      end += readAt(bytes, end, depth + 1).bytes.length
    return new Der(bytes.subarray(start, end + 2), bytes.subarray(at, end))
  }
  if (length > 0x80) {
    const end = at + length - 0x80
    for (length = 0; at < end; at++) length = length * 256 + bytes[at]
  }
  if (!(at + length <= bytes.length)) throw malformed()
  return new Der(bytes.subarray(start, at + length), bytes.subarray(at, at + length))
}

function encode(tag: number, ...parts: Uint8Array[]): Bytes {
  const length = parts.reduce((sum, part) => sum + part.length, 0)
  const digits = fromHex(length.toString(16))
  const head = length < 0x80 ? [tag, length] : [tag, 0x80 | digits.length, ...digits]
  return joinPieces([Uint8Array.from(head), ...parts])
}

function base128(arc: number): number[] {
  const bytes = [arc % 128]
  for (let rest = arc >>> 7; rest; rest >>>= 7) bytes.unshift(0x80 | (rest & 0x7f))
  return bytes
}

const NULL = encode(TAG.null)

/** The writers. Each takes encoded values or plain ones, and gives an encoded value. */
export const der = {
  encode,
  null: NULL,
  true: encode(TAG.boolean, Uint8Array.of(0xff)),
  sequence: (...items: Uint8Array[]) => encode(TAG.sequence, ...items),
  /** The caller keeps the items in DER's order. */
  set: (...items: Uint8Array[]) => encode(TAG.set, ...items),
  /** [number] around these items: EXPLICIT, or IMPLICIT in place of a SEQUENCE or SET. */
  tagged: (number: number, ...items: Uint8Array[]) =>
    encode(CONTEXT | CONSTRUCTED | number, ...items),
  octets: (bytes: Uint8Array) => encode(TAG.octets, bytes),
  bits: (bytes: Uint8Array, unused = 0) => encode(TAG.bits, Uint8Array.of(unused), bytes),
  text: (text: string, tag = TAG.utf8) => encode(tag, new TextEncoder().encode(text)),

  /** A number that isn't negative, or its bytes with the most significant first. */
  integer(value: number | Uint8Array): Bytes {
    let bytes = typeof value === 'number' ? fromHex(value.toString(16)) : value
    while (bytes.length > 1 && !bytes[0]) bytes = bytes.subarray(1)
    return encode(TAG.integer, new Uint8Array(bytes[0] & 0x80 ? 1 : 0), bytes)
  },

  oid(dotted: string): Bytes {
    const [first, second, ...rest] = dotted.split('.').map(Number)
    return encode(TAG.oid, Uint8Array.from([40 * first + second, ...rest].flatMap(base128)))
  },

  /** An AlgorithmIdentifier. */
  algorithm: (oid: string, parameters: Uint8Array = NULL): Bytes =>
    der.sequence(der.oid(oid), parameters),

  /** An Attribute with one value. */
  attribute: (oid: string, value: Uint8Array): Bytes => der.sequence(der.oid(oid), der.set(value)),

  /** UTCTime as long as that can say it (RFC 5280, 4.1.2.5). */
  time(date: Date): Bytes {
    const text = date.toISOString().replace(/[-:T]|\.\d+/g, '')
    return date.getUTCFullYear() < 2050
      ? encode(TAG.utcTime, fromLatin1(text.slice(2)))
      : encode(TAG.generalizedTime, fromLatin1(text))
  }
}
