// PKCS#12 files (RFC 7292): a private key and its certificates under a password.

import { hmac } from '@noble/hashes/hmac.js'
import { sha1 } from '@noble/hashes/legacy.js'
import { sha256, sha384, sha512 } from '@noble/hashes/sha2.js'
import { type Bytes, equal, fromLatin1, randomBytes, toLatin1 } from '../../../common/crypto/bytes'
import { type Der, der, readDer, TAG } from '../../../common/crypto/der'
import { digest } from '../../../common/crypto/keys'
import { CIPHER_OIDS, CMS_OIDS, DIGEST_NAMES, type HashName } from '../../../common/crypto/oids'
import { joinPieces } from '../../../common/pieces'
import { Refusal } from '../../core/errors'

/**
 * Nothing here pairs a key with its certificate, and either list can be empty, so the caller has
 * to match them.
 */
interface Pkcs12 {
  /** PKCS#8, the shrouded ones first. */
  keys: Uint8Array[]
  certificates: Uint8Array[]
}

const OIDS = {
  keyBag: '1.2.840.113549.1.12.10.1.1',
  shroudedKeyBag: '1.2.840.113549.1.12.10.1.2',
  certBag: '1.2.840.113549.1.12.10.1.3',
  x509Certificate: '1.2.840.113549.1.9.22.1',
  friendlyName: '1.2.840.113549.1.9.20',
  localKeyId: '1.2.840.113549.1.9.21',
  pbes2: '1.2.840.113549.1.5.13',
  pbkdf2: '1.2.840.113549.1.5.12',
  hmacWithSha256: '1.2.840.113549.2.9'
}

/**
 * The key length is in bytes: the 5 of the weakest RC2 scheme means 40 bits.
 */
type Cipher = { name: 'AES' | '3DES' | 'RC2'; keyLength: number }

/** The schemes of RFC 7292, appendix C, and the ciphers of PBES2. */
const CIPHERS: Record<string, Cipher | undefined> = {
  '1.2.840.113549.1.12.1.3': { name: '3DES', keyLength: 24 },
  '1.2.840.113549.1.12.1.5': { name: 'RC2', keyLength: 16 },
  '1.2.840.113549.1.12.1.6': { name: 'RC2', keyLength: 5 },
  [CIPHER_OIDS.tripleDes]: { name: '3DES', keyLength: 24 },
  [CIPHER_OIDS.aes128]: { name: 'AES', keyLength: 16 },
  [CIPHER_OIDS.aes192]: { name: 'AES', keyLength: 24 },
  [CIPHER_OIDS.aes256]: { name: 'AES', keyLength: 32 }
}

const PRF_HASHES: Record<string, HashName | undefined> = {
  '1.2.840.113549.2.7': 'SHA-1',
  [OIDS.hmacWithSha256]: 'SHA-256',
  '1.2.840.113549.2.10': 'SHA-384',
  '1.2.840.113549.2.11': 'SHA-512'
}

const HASHES = { 'SHA-1': sha1, 'SHA-256': sha256, 'SHA-384': sha384, 'SHA-512': sha512 }

/** For the MAC too: whoever guesses passwords tries them on the cheaper of the two. */
const ROUNDS = 200_000
/** A file that asks for more would keep us busy for minutes. */
const MAX_ROUNDS = 5_000_000

const wrongPassword = () =>
  Object.assign(new Refusal('That password is not right for this digital ID.'), {
    code: 'password'
  })

/**
 * Goes by the code that wrongPassword attaches, which sets this failure apart from the other
 * refusals.
 */
export const isWrongPassword = (failure: unknown): boolean =>
  (failure as { code?: unknown }).code === 'password'

/**
 * Turns a missing table entry or a failed condition into an error. Any falsy value counts as
 * missing, so a zero is refused as well.
 */
function known<T>(value: T | undefined): T {
  if (!value) throw new Error('It is protected in a way that is not supported.')
  return value
}

/**
 * A count that is left out means 1, the default of the format. Both 0 and a number above
 * MAX_ROUNDS end in the error of `known`.
 */
function roundsOf(count?: Der): number {
  const rounds = count?.number ?? 1
  return known(rounds <= MAX_ROUNDS ? rounds : undefined)
}

/**
 * Big-endian UTF-16, one pair of bytes per code unit. The array keeps the low 8 bits of each
 * number, so "€" (0x20AC) becomes 0x20, 0xAC.
 */
const utf16 = (text: string): Bytes =>
  Uint8Array.from(text.split('').flatMap(unit => [unit.charCodeAt(0) >> 8, unit.charCodeAt(0)]))

/** PBES2 takes a password in UTF-8, the older schemes and the MAC as a BMPString. */
type Password = { utf8: Bytes; bmp: Bytes }

/**
 * The terminator adds two zero bytes: "ab" becomes 0, 97, 0, 98, 0, 0 in `bmp`, but just 97, 98 in
 * `utf8`.
 */
const passwordOf = (text: string): Password => ({
  utf8: new TextEncoder().encode(text),
  bmp: utf16(`${text}\0`)
})

/** Fails with the code "password" when that is wrong. */
export async function readPkcs12(bytes: Uint8Array, text: string): Promise<Pkcs12> {
  const pfx = readDer(bytes)
  // These are the exact bytes that the MAC covers, so they are kept as they stand in the file and
  // parsed later.
  const safe = pfx.at(1, 1, 0).octets
  // Take the password from here on, not the text: its `bmp` is the form that matched the MAC, and
  // the older ciphers need the same one.
  const password = await checkedPassword(pfx.items[2], safe, text)
  const bags: Der[] = []
  for (const info of readDer(safe).items) {
    const content = info.at(1, 0)
    const isPlain = info.at(0).oid === CMS_OIDS.data
    // Plain content is an octet string around the list of bags. Encrypted content names its
    // algorithm and holds the ciphertext, which decrypts to the same kind of list.
    const list = isPlain
      ? readDer(content.octets)
      : await decrypt(content.at(1, 1), content.at(1, 2).octets, password)
    bags.push(...list.items)
  }
  // Each bag starts with its type, followed by the value in a tagged wrapper. Bags of types not
  // asked for below are passed over.
  const values = (oid: string) => bags.filter(bag => bag.at(0).oid === oid).map(bag => bag.at(1, 0))
  const shrouded = await Promise.all(
    values(OIDS.shroudedKeyBag).map(key => decrypt(key.at(0), key.at(1).octets, password))
  )
  return {
    keys: [...shrouded, ...values(OIDS.keyBag)].map(key => key.bytes),
    certificates: values(OIDS.certBag)
      .filter(bag => bag.at(0).oid === OIDS.x509Certificate)
      .map(bag => bag.at(1, 0).octets)
  }
}

/**
 * Without a MAC there is nothing to check against, so the password goes on untested and `decrypt`
 * has to notice a wrong one.
 */
async function checkedPassword(macData: Der | undefined, safe: Uint8Array, text: string) {
  const password = passwordOf(text)
  if (!macData) return password
  const hash = known(DIGEST_NAMES[macData.at(0, 0, 0).oid])
  const rounds = roundsOf(macData.items[2])
  // Writers disagree on whether an empty password has its terminator.
  for (const bmp of text ? [password.bmp] : [password.bmp, new Uint8Array()])
    if (equal(await mac(hash, bmp, macData.at(1).octets, rounds, safe), macData.at(0, 1).octets))
      return { ...password, bmp }
  throw wrongPassword()
}

async function mac(
  hash: HashName,
  password: Bytes,
  salt: Uint8Array,
  rounds: number,
  data: Uint8Array
): Promise<Uint8Array> {
  // The MAC key is as long as the hash's output, 32 bytes for SHA-256.
  const key = await derive(hash, password, salt, rounds, 'mac', HASHES[hash].outputLen)
  return hmac(HASHES[hash], key, data)
}

/**
 * This byte fills the first block of the hash input, so one password and salt give unrelated bytes
 * for each purpose.
 */
const DIVERSIFIERS = { key: 1, iv: 2, mac: 3 }

/** RFC 7292, appendix B.2. */
async function derive(
  name: HashName,
  password: Bytes,
  salt: Uint8Array,
  rounds: number,
  purpose: keyof typeof DIVERSIFIERS,
  length: number
): Promise<Uint8Array> {
  const hash = HASHES[name]
  const block = hash.blockLen
  // Repeats the bytes up to a whole number of blocks. With 64-byte blocks, a 16-byte salt is
  // repeated four times and 65 bytes grow to 128. Empty input stays empty, which the empty
  // password without terminator relies on.
  const filled = (bytes: Uint8Array) =>
    new Uint8Array(Math.ceil(bytes.length / block) * block).map((_, i) => bytes[i % bytes.length])
  const input = joinPieces([filled(salt), filled(password)])
  let derived = new Uint8Array()
  // Each pass yields one hash output. A 24-byte 3DES key from SHA-1 takes two passes of 20 bytes,
  // cut to 24 at the end.
  while (derived.length < length) {
    let value: Uint8Array = joinPieces([new Uint8Array(block).fill(DIVERSIFIERS[purpose]), input])
    // Now and then the platform takes a round, which lets the window draw meanwhile.
    for (let round = 1; round <= rounds; round++)
      value = round % 4096 ? hash(value) : await digest(name, value)
    derived = joinPieces([derived, value])
    const addend = filled(value)
    for (let at = 0; at < input.length; at += block)
      for (let i = block - 1, carry = 1; i >= 0; i--) {
        const sum = input[at + i] + addend[i] + carry
        input[at + i] = sum
        carry = sum >> 8
      }
  }
  return derived.subarray(0, length)
}

async function pbkdf2(
  password: Bytes,
  salt: Uint8Array,
  iterations: number,
  hash: HashName,
  length: number
): Promise<Bytes> {
  const key = await crypto.subtle.importKey('raw', password, 'PBKDF2', false, ['deriveBits'])
  const algorithm = { name: 'PBKDF2', salt: salt as Bytes, iterations, hash }
  // Web Crypto counts in bits, the callers in bytes.
  return new Uint8Array(await crypto.subtle.deriveBits(algorithm, key, length * 8))
}

/**
 * The older schemes derive both key and IV from the `bmp` password with SHA-1. PBES2 derives the
 * key from the `utf8` one and carries its IV in the parameters.
 */
async function cipherOf(algorithm: Der, { utf8, bmp }: Password) {
  const parameters = algorithm.at(1)
  if (algorithm.at(0).oid !== OIDS.pbes2) {
    const { name, keyLength } = known(CIPHERS[algorithm.at(0).oid])
    const [salt, rounds] = [parameters.at(0).octets, roundsOf(parameters.at(1))]
    const key = await derive('SHA-1', bmp, salt, rounds, 'key', keyLength)
    // 3DES and RC2 both work on blocks of 8 bytes, hence the size of the IV.
    return { name, key, iv: await derive('SHA-1', bmp, salt, rounds, 'iv', 8) }
  }
  known(parameters.at(0, 0).oid === OIDS.pbkdf2)
  const { name, keyLength } = known(CIPHERS[parameters.at(1, 0).oid])
  const kdf = parameters.at(0, 1)
  // An optional key length may stand before the PRF, so the PRF is found by its tag and not by its
  // position. If it is left out, the standard's default is HMAC with SHA-1.
  const prf = kdf.items.find(({ tag }) => tag === TAG.sequence)
  const hash = prf ? known(PRF_HASHES[prf.at(0).oid]) : 'SHA-1'
  const key = await pbkdf2(utf8, kdf.at(0).octets, roundsOf(kdf.at(1)), hash, keyLength)
  return { name, key, iv: parameters.at(1, 1).octets }
}

async function decrypt(algorithm: Der, data: Uint8Array, password: Password): Promise<Der> {
  // This stays outside the `try`, so an unsupported scheme is not reported as a wrong password.
  const { name, key, iv } = await cipherOf(algorithm, password)
  const decipher = name === 'AES' ? await aes(key, iv) : await oldCipher(name, key, iv)
  try {
    const value = readDer(decipher.decrypt(data))
    // A wrong key can by chance leave valid padding and readable DER. Bag lists and private keys
    // are both sequences, so another tag also counts as a wrong password.
    if (value.tag === TAG.sequence) return value
  } catch {
    // In a file without a MAC this is how a wrong password shows.
  }
  throw wrongPassword()
}

const aes = async (key: Uint8Array, iv: Uint8Array) =>
  (await import('@noble/ciphers/aes.js')).cbc(key, iv)

/**
 * node-forge works on binary strings, one character per byte, so everything is converted on the
 * way in and out.
 */
async function oldCipher(name: Cipher['name'], key: Uint8Array, iv: Uint8Array) {
  const { cipher, rc2, util } = (await import('node-forge')).default
  return {
    decrypt(data: Uint8Array): Uint8Array {
      const isRc2 = name === 'RC2'
      const decipher = isRc2
        ? rc2.createDecryptionCipher(toLatin1(key), key.length * 8)
        : cipher.createDecipher('3DES-CBC', toLatin1(key))
      // The RC2 cipher takes the IV itself, the general one an options object.
      decipher.start((isRc2 ? toLatin1(iv) : { iv: toLatin1(iv) }) as never)
      decipher.update(util.createBuffer(toLatin1(data)))
      decipher.finish()
      return fromLatin1(decipher.output.getBytes())
    }
  }
}

/** The key under PBES2 with AES-256, and its certificate. */
export async function writePkcs12(
  key: Uint8Array,
  certificate: Uint8Array,
  friendlyName: string,
  text: string
): Promise<Bytes> {
  const { utf8, bmp } = passwordOf(text)
  const [salt, iv, macSalt] = [randomBytes(16), randomBytes(16), randomBytes(16)]
  // The PRF is written out because a reader would otherwise assume SHA-1.
  const kdf = der.sequence(
    der.octets(salt),
    der.integer(ROUNDS),
    der.algorithm(OIDS.hmacWithSha256)
  )
  const pbes2 = der.sequence(
    der.algorithm(OIDS.pbkdf2, kdf),
    der.algorithm(CIPHER_OIDS.aes256, der.octets(iv))
  )
  // Salt, rounds, hash and key length must agree with the parameters encoded above, or the key
  // can't be decrypted again.
  const cipher = await aes(await pbkdf2(utf8, salt, ROUNDS, 'SHA-256', 32), iv)
  const shrouded = der.sequence(der.algorithm(OIDS.pbes2, pbes2), der.octets(cipher.encrypt(key)))

  // The same shape, a type and then a tagged value, serves for content, bags and the certificate
  // inside its bag.
  const typed = (oid: string, value: Uint8Array, ...more: Uint8Array[]) =>
    der.sequence(der.oid(oid), der.tagged(0, value), ...more)
  const asData = (value: Uint8Array) => typed(CMS_OIDS.data, der.octets(value))
  // Both bags get the same attributes; the shared localKeyId, a hash of the certificate, shows
  // that they belong together.
  const attributes = [
    der.attribute(OIDS.friendlyName, der.encode(TAG.bmp, utf16(friendlyName))),
    der.attribute(OIDS.localKeyId, der.octets(sha1(certificate)))
  ].sort((a, b) => a.length - b.length)
  // Each bag sits in a plain content of its own. The certificate can thus be read without the
  // password; the key is encrypted within its bag.
  const bag = (oid: string, value: Uint8Array) =>
    asData(der.sequence(typed(oid, value, der.set(...attributes))))
  const safe = der.sequence(
    bag(OIDS.certBag, typed(OIDS.x509Certificate, der.octets(certificate))),
    bag(OIDS.shroudedKeyBag, shrouded)
  )
  // Computed over the very bytes that `asData` wraps below, since `readPkcs12` checks the MAC
  // against those.
  const code = der.octets(await mac('SHA-256', bmp, macSalt, ROUNDS, safe))
  const macData = der.sequence(
    der.sequence(der.algorithm(CMS_OIDS.sha256), code),
    der.octets(macSalt),
    der.integer(ROUNDS)
  )
  return der.sequence(der.integer(3), asData(safe), macData)
}
