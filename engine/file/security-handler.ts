// The standard security handler (ISO 32000-2, 7.6): the file encryption key from a password, and the
// encryption of strings and streams. PDFium does the same, but keeps its keys to itself. The public-key
// handler differs only in how the key is derived.
import { cbc } from '@noble/ciphers/aes.js'
import { md5, sha1 } from '@noble/hashes/legacy.js'
import { sha256, sha384, sha512 } from '@noble/hashes/sha2.js'
import { concatBytes, hexToBytes } from '@noble/hashes/utils.js'
import {
  hexString,
  isStringToken,
  type PdfDict,
  type PdfValue,
  stringBytes,
  toBytes,
  toText,
  writeValue
} from './pdf-syntax'
import type { SavedObject } from './xref-writer'

/** Encrypts or decrypts one string or stream of the object with this number and generation. */
type Transform = (data: Uint8Array, num: number, gen: number) => Uint8Array

interface CryptFilter {
  encrypt: Transform
  decrypt: Transform
}

export interface SecurityHandler {
  strings: CryptFilter
  streams: CryptFilter
  /** The crypt filter of this name, such as "/StdCF". */
  named(name: string): CryptFilter
  encryptsMetadata: boolean
}

/** What a file is encrypted with: its encryption dictionary, and the handler that has its key. */
export interface Encryption {
  dict: PdfDict
  handler: SecurityHandler
}

export const PUBLIC_KEY_FILTER = '/Adobe.PubSec'

const IDENTITY: CryptFilter = { encrypt: data => data, decrypt: data => data }
const PADDING = hexToBytes('28bf4e5e4e758a4164004e56fffa01082e2e00b6d0683e802f0ca9fe6453697a')
const BLOCK = 16

/** Deriving a key is slow by design, and every version of a document has the same one. */
let last: { of: string; handler: SecurityHandler } | undefined

/**
 * `encrypt` is the encryption dictionary without indirect references, `id` the first file identifier.
 * For the public-key handler, `password` is the seed, one character a byte.
 */
export function securityHandler(encrypt: PdfDict, id: string, password: string): SecurityHandler {
  const of = `${writeValue(encrypt)} ${id} ${password}`
  if (last?.of === of) return last.handler
  const version = Number(encrypt.get('V'))
  // A file in which only the attachments are encrypted opens, and can be changed, without a password.
  let derived: Uint8Array | undefined
  const key = () => (derived ??= fileKey(encrypt, toBytes(stringBytes(id)), password))
  const named = (name: string): CryptFilter => {
    const method = version < 4 ? '/V2' : cryptFilterOf(encrypt, name).get('CFM')
    if (method === '/AESV3') return aesFilter(key)
    if (method === '/AESV2') return aesFilter((num, gen) => objectKey(key(), num, gen, 'sAlT'))
    if (method !== '/V2') return IDENTITY
    const both: Transform = (data, num, gen) => rc4(objectKey(key(), num, gen, ''), data)
    return { encrypt: both, decrypt: both }
  }
  const encryptsMetadata = isMetadataEncrypted(encrypt)
  const [strings, streams] = ['StrF', 'StmF'].map(entry => named(String(encrypt.get(entry))))
  last = { of, handler: { strings, streams, named, encryptsMetadata } }
  return last.handler
}

/** The public-key handler says so in its crypt filter. */
function isMetadataEncrypted(encrypt: PdfDict): boolean {
  const isPublicKey = encrypt.get('Filter') === PUBLIC_KEY_FILTER
  const filter = isPublicKey ? cryptFilterOf(encrypt, String(encrypt.get('StmF'))) : undefined
  return (filter?.get('EncryptMetadata') ?? encrypt.get('EncryptMetadata')) !== 'false'
}

export function cryptFilterOf(encrypt: PdfDict, name: string): PdfDict {
  const dict = (value: PdfValue | undefined): PdfDict => (value instanceof Map ? value : new Map())
  return dict(dict(encrypt.get('CF')).get(name.slice(1)))
}

const bytesOf = (encrypt: PdfDict, key: string) =>
  toBytes(stringBytes(String(encrypt.get(key) ?? '()')))

const startsWith = (bytes: Uint8Array, start: Uint8Array) => start.every((b, i) => bytes[i] === b)

function fileKey(encrypt: PdfDict, id: Uint8Array, password: string): Uint8Array {
  if (encrypt.get('Filter') === PUBLIC_KEY_FILTER) return recipientsKey(encrypt, toBytes(password))
  // Writers disagree about the encoding of passwords; PDFium, too, tries Latin-1 and UTF-8.
  for (const bytes of [new TextEncoder().encode(password), toBytes(password), new Uint8Array()]) {
    const key =
      Number(encrypt.get('R')) >= 5 ? aes256Key(encrypt, bytes) : md5Key(encrypt, id, bytes)
    if (key) return key
  }
  throw new Error(
    password
      ? 'Vellumora cannot change a file with this kind of protection.'
      : 'This part of the PDF is protected by a password. Use "Remove security" on the Protect tab to enter it.'
  )
}

/** ISO 32000-2, 7.6.5.3. */
function recipientsKey(encrypt: PdfDict, seed: Uint8Array): Uint8Array {
  const filter = cryptFilterOf(encrypt, String(encrypt.get('StmF')))
  const envelopes = [filter.get('Recipients') ?? []].flat().map(one => stringBytes(String(one)))
  const mark = isMetadataEncrypted(encrypt) ? '' : '\xff\xff\xff\xff'
  const hashed = concatBytes(seed, toBytes(envelopes.join('') + mark))
  return filter.get('CFM') === '/AESV3' ? sha256(hashed) : sha1(hashed).subarray(0, 16)
}

function keyLength(encrypt: PdfDict): number {
  const version = Number(encrypt.get('V'))
  if (version >= 4) return 16
  const length = version > 1 ? Number(encrypt.get('Length') ?? 40) : 40
  // Some writers state bytes where bits are due.
  return Math.min(16, length < 40 ? length : length >> 3)
}

/** Revisions 2 to 4 (algorithms 2, 6 and 7): the key, if this is the user or the owner password. */
function md5Key(encrypt: PdfDict, id: Uint8Array, password: Uint8Array): Uint8Array | undefined {
  const isRevision2 = Number(encrypt.get('R')) < 3
  const length = keyLength(encrypt)
  const [owner, user] = [bytesOf(encrypt, 'O'), bytesOf(encrypt, 'U')]
  const stretched = (seed: Uint8Array, kept: number) => {
    let hash = md5(seed)
    for (let i = isRevision2 ? 0 : 50; i > 0; i--) hash = md5(hash.subarray(0, kept))
    return hash.subarray(0, length)
  }
  // RC4 only XORs, so the same rounds encrypt and decrypt, in any order.
  const rounds = (key: Uint8Array, data: Uint8Array) => {
    let result = data
    for (let i = isRevision2 ? 0 : 19; i >= 0; i--)
      result = rc4(
        key.map(byte => byte ^ i),
        result
      )
    return result
  }
  const permissions = Uint8Array.from([0, 8, 16, 24], shift => Number(encrypt.get('P')) >> shift)
  const padded = concatBytes(password, PADDING).subarray(0, 32)
  const check = isRevision2 ? PADDING : md5(concatBytes(PADDING, id))
  const marks = encrypt.get('EncryptMetadata') === 'false' ? ['\xff\xff\xff\xff', ''] : ['']
  for (const userPassword of [padded, rounds(stretched(padded, 16), owner.subarray(0, 32))])
    for (const mark of marks) {
      const key = stretched(
        concatBytes(userPassword, owner, permissions, id, toBytes(mark)),
        length
      )
      if (startsWith(user, rounds(key, check).subarray(0, 16))) return key
    }
  return undefined
}

/** Revisions 5 and 6 (algorithm 2.A). */
function aes256Key(encrypt: PdfDict, password: Uint8Array): Uint8Array | undefined {
  const hash = (salt: Uint8Array, extra: Uint8Array) => {
    const first = sha256(concatBytes(password, salt, extra))
    return Number(encrypt.get('R')) === 5 ? first : hardenedHash(first, password, extra)
  }
  for (const name of ['U', 'O']) {
    const entry = bytesOf(encrypt, name)
    const extra = bytesOf(encrypt, 'U').subarray(0, name === 'O' ? 48 : 0)
    if (!startsWith(entry, hash(entry.subarray(32, 40), extra))) continue
    const wrapped = bytesOf(encrypt, `${name}E`).subarray(0, 32)
    return unpaddedCbc(hash(entry.subarray(40, 48), extra), new Uint8Array(BLOCK)).decrypt(wrapped)
  }
  return undefined
}

/** Bits 7, 8 and 13 to 32 of /P are always set, bits 1 and 2 never. */
const RESERVED_PERMISSIONS = 0xfffff0c0

/** AES-256 under a new random key, as revision 6 (algorithms 8, 9 and 10). */
export function passwordEncryption(user: string, owner: string, permissions: number): Encryption {
  const random = (length: number) => crypto.getRandomValues(new Uint8Array(length))
  const encrypted = (key: Uint8Array, data: Uint8Array) =>
    unpaddedCbc(key, new Uint8Array(BLOCK)).encrypt(data)
  const key = random(32)
  const entriesFor = (password: string, extra: Uint8Array) => {
    const bytes = new TextEncoder().encode(password)
    const hash = (salt: Uint8Array) =>
      hardenedHash(sha256(concatBytes(bytes, salt, extra)), bytes, extra)
    const [validationSalt, keySalt] = [random(8), random(8)]
    const check = concatBytes(hash(validationSalt), validationSalt, keySalt)
    return [check, encrypted(hash(keySalt), key)]
  }
  const [U, UE] = entriesFor(user, new Uint8Array())
  const [O, OE] = entriesFor(owner, U)
  const flags = (permissions | RESERVED_PERMISSIONS) & ~3
  const flagBytes = Uint8Array.from([0, 8, 16, 24], shift => flags >> shift)
  const Perms = encrypted(key, concatBytes(flagBytes, toBytes('\xff\xff\xff\xffTadb'), random(4)))
  const filter: PdfDict = new Map()
  filter.set('CFM', '/AESV3').set('AuthEvent', '/DocOpen').set('Length', '32')
  const dict: PdfDict = new Map()
  dict.set('Filter', '/Standard').set('V', '5').set('R', '6').set('Length', '256')
  dict.set('CF', new Map([['StdCF', filter]])).set('P', String(flags))
  dict.set('StmF', '/StdCF').set('StrF', '/StdCF')
  for (const [name, bytes] of Object.entries({ O, U, OE, UE, Perms }))
    dict.set(name, hexString(toText(bytes)))
  const aes = aesFilter(() => key)
  return { dict, handler: { strings: aes, streams: aes, named: () => aes, encryptsMetadata: true } }
}

/** Algorithm 2.B. */
function hardenedHash(first: Uint8Array, password: Uint8Array, extra: Uint8Array): Uint8Array {
  let hash = first
  for (let round = 1; ; round++) {
    const repeated = concatBytes(...Array(64).fill(concatBytes(password, hash, extra)))
    const mixed = unpaddedCbc(hash.slice(0, 16), hash.slice(16, 32)).encrypt(repeated)
    const sum = mixed.subarray(0, 16).reduce((total, byte) => total + byte, 0)
    hash = [sha256, sha384, sha512][sum % 3](mixed)
    if (round >= 64 && mixed[mixed.length - 1] <= round - 32) return hash.slice(0, 32)
  }
}

const unpaddedCbc = (key: Uint8Array, iv: Uint8Array) => cbc(key, iv, { disablePadding: true })

/** Algorithm 1. */
function objectKey(key: Uint8Array, num: number, gen: number, salt: string): Uint8Array {
  const object = Uint8Array.of(num, num >> 8, num >> 16, gen, gen >> 8)
  return md5(concatBytes(key, object, toBytes(salt))).subarray(0, key.length + 5)
}

function aesFilter(keyOf: (num: number, gen: number) => Uint8Array): CryptFilter {
  return {
    encrypt(data, num, gen) {
      const iv = crypto.getRandomValues(new Uint8Array(BLOCK))
      return concatBytes(iv, cbc(keyOf(num, gen), iv).encrypt(data))
    },
    // As forgiving as PDFium of a cut-off block and of wrong padding.
    decrypt(data, num, gen) {
      const blocks = data.subarray(BLOCK, data.length - (data.length % BLOCK))
      if (!blocks.length) return blocks
      const plain = unpaddedCbc(keyOf(num, gen), data.slice(0, BLOCK)).decrypt(blocks)
      return plain.subarray(0, plain.length - Math.min(BLOCK, plain[plain.length - 1]))
    }
  }
}

function rc4(key: Uint8Array, data: Uint8Array): Uint8Array {
  const state = new Uint8Array(256).map((_, i) => i)
  const swap = (i: number, j: number) => {
    const held = state[i]
    state[i] = state[j]
    state[j] = held
  }
  for (let i = 0, j = 0; i < 256; i++) {
    j = (j + state[i] + key[i % key.length]) & 255
    swap(i, j)
  }
  const result = new Uint8Array(data.length)
  for (let at = 0, j = 0; at < data.length; at++) {
    const i = (at + 1) & 255
    j = (j + state[i]) & 255
    swap(i, j)
    result[at] = data[at] ^ state[(state[i] + state[j]) & 255]
  }
  return result
}

export function encryptedObject(
  { strings, streams }: SecurityHandler,
  num: number,
  { value, data, gen = 0 }: SavedObject
): SavedObject {
  return {
    value: mapStrings(value, bytes => strings.encrypt(bytes, num, gen)),
    data: data && streams.encrypt(data, num, gen),
    gen
  }
}

/** The value with its strings encrypted or decrypted. A signature's /Contents is always in the clear. */
export function mapStrings(value: PdfValue, change: (bytes: Uint8Array) => Uint8Array): PdfValue {
  if (Array.isArray(value)) return value.map(item => mapStrings(item, change))
  if (value instanceof Map) {
    const isClear = (key: string) => key === 'Contents' && value.has('ByteRange')
    return new Map(
      Array.from(value, ([key, item]) => [key, isClear(key) ? item : mapStrings(item, change)])
    )
  }
  if (typeof value !== 'string' || !isStringToken(value)) return value
  return literalString(toText(change(toBytes(stringBytes(value)))))
}

const literalString = (bytes: string) =>
  `(${bytes.replace(/[()\\]/g, '\\$&').replaceAll('\r', '\\r')})`
