// CMS EnvelopedData (RFC 5652, 6) with RSA key transport: it carries the seed of a file's key, and their
// permissions, to the recipients. WebCrypto has neither PKCS#1 v1.5 encryption nor the old ciphers.

import forge from 'node-forge'
import { fromLatin1, randomBytes, toLatin1 } from '../../../common/crypto/bytes'
import { identifies, issuerAndSerial } from '../../../common/crypto/cms'
import { type Der, der, readDer, TAG } from '../../../common/crypto/der'
import { CIPHER_OIDS, CMS_OIDS } from '../../../common/crypto/oids'
import type { ParsedCertificate } from '../../../common/crypto/x509'
import { joinPieces } from '../../../common/pieces'
import type { CertLock } from '../../core/document/protection'
import { FULL_RIGHTS } from './rights'

const CIPHERS: Record<string, forge.cipher.Algorithm> = {
  [CIPHER_OIDS.aes128]: 'AES-CBC',
  [CIPHER_OIDS.aes192]: 'AES-CBC',
  [CIPHER_OIDS.aes256]: 'AES-CBC',
  [CIPHER_OIDS.tripleDes]: '3DES-CBC'
}

/** The effective key bits of RC2 by its parameter version (RFC 2268, 6). */
const RC2_BITS: Record<number, number> = { 160: 40, 120: 64, 58: 128 }

/** The identifier octet of [0] IMPLICIT OCTET STRING. */
const ENCRYPTED_CONTENT = 0x80

const SEED_BYTES = 20

export interface Recipient {
  cert: ParsedCertificate
  perms: number
}

const asn1Of = (bytes: Uint8Array) => forge.asn1.fromDer(toLatin1(bytes))

/** Recipients with the same permissions share an envelope. */
export function newLock(recipients: Recipient[]): CertLock {
  const seed = randomBytes(SEED_BYTES)
  const values = [...new Set(recipients.map(({ perms }) => perms))]
  const envelopes = values.map(value => {
    const permissions = Uint8Array.from([24, 16, 8, 0], shift => value >>> shift)
    const certs = recipients.filter(({ perms }) => perms === value).map(({ cert }) => cert)
    return makeEnvelope(joinPieces([seed, permissions]), certs)
  })
  return { seed, envelopes, perms: values.reduce((all, value) => all | value, 0) >>> 0 }
}

/** The lock as the reader of one envelope's content has it. */
export function lockOf(content: Uint8Array, envelopes: Uint8Array[]): CertLock {
  const stated = content.subarray(SEED_BYTES, SEED_BYTES + 4)
  const perms = stated.length < 4 ? FULL_RIGHTS : stated.reduce((sum, byte) => sum * 256 + byte, 0)
  return { seed: content.slice(0, SEED_BYTES), envelopes, perms }
}

function makeEnvelope(content: Uint8Array, certs: ParsedCertificate[]): Uint8Array {
  const [key, iv] = [randomBytes(32), randomBytes(16)]
  const cipher = forge.cipher.createCipher('AES-CBC', toLatin1(key))
  cipher.start({ iv: toLatin1(iv) })
  cipher.update(forge.util.createBuffer(toLatin1(content)))
  cipher.finish()
  const recipientInfos = certs.map(cert => {
    const publicKey = forge.pki.publicKeyFromAsn1(asn1Of(cert.spki)) as forge.pki.rsa.PublicKey
    return der.sequence(
      der.integer(0),
      issuerAndSerial(cert),
      der.algorithm(CMS_OIDS.rsa),
      der.octets(fromLatin1(publicKey.encrypt(toLatin1(key))))
    )
  })
  // DER orders the items of a SET OF by their encodings.
  recipientInfos.sort((a, b) => (toLatin1(a) < toLatin1(b) ? -1 : 1))
  const encrypted = der.sequence(
    der.oid(CMS_OIDS.data),
    der.algorithm(CIPHER_OIDS.aes256, der.octets(iv)),
    der.encode(ENCRYPTED_CONTENT, fromLatin1(cipher.output.getBytes()))
  )
  const data = der.sequence(der.integer(0), der.set(...recipientInfos), encrypted)
  return der.sequence(der.oid(CMS_OIDS.envelopedData), der.tagged(0, data))
}

/** The parts of an envelope that concern the holder of a certificate; null when there are none. */
function partsFor(envelope: Uint8Array, cert: ParsedCertificate) {
  try {
    const { items } = readDer(envelope).at(1, 0)
    const at = items.findIndex(({ tag }) => tag === TAG.set)
    const info = items[at].items.find(
      one => one.tag === TAG.sequence && identifies(one.at(1), cert)
    )
    return info ? { encryptedKey: info.at(3).octets, encrypted: items[at + 1] } : null
  } catch {
    // A damaged envelope is for nobody; another one may still be for this reader.
    return null
  }
}

export const isRecipient = (envelope: Uint8Array, cert: ParsedCertificate): boolean =>
  partsFor(envelope, cert) !== null

/** The envelope's content; null when it isn't for this certificate or doesn't open. `key` is PKCS#8. */
export function openEnvelope(envelope: Uint8Array, cert: ParsedCertificate, key: Uint8Array) {
  const parts = partsFor(envelope, cert)
  if (!parts) return null
  try {
    const privateKey = forge.pki.privateKeyFromAsn1(asn1Of(key)) as forge.pki.rsa.PrivateKey
    const contentKey = privateKey.decrypt(toLatin1(parts.encryptedKey))
    const decipher = startDecipher(parts.encrypted.at(1), contentKey)
    decipher.update(forge.util.createBuffer(toLatin1(parts.encrypted.at(2).octets)))
    const content = decipher.finish() ? fromLatin1(decipher.output.getBytes()) : null
    return content && content.length >= SEED_BYTES ? content : null
  } catch {
    return null
  }
}

function startDecipher(algorithm: Der, key: string) {
  const [{ oid }, parameters] = algorithm.items
  if (oid === CIPHER_OIDS.rc2) {
    const version = parameters.at(0).number
    const rc2 = forge.rc2.createDecryptionCipher(key, RC2_BITS[version] ?? version)
    rc2.start(toLatin1(parameters.at(1).octets))
    return rc2
  }
  const decipher = forge.cipher.createDecipher(CIPHERS[oid], key)
  decipher.start({ iv: toLatin1(parameters.octets) })
  return decipher
}
