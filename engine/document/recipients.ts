// Files encrypted for certificates: the public-key security handler (ISO 32000-2, 7.6.5). PDFium doesn't
// know it, so a file is decrypted before it is opened and encrypted after it is saved. The envelopes,
// which carry the seed of the key to each recipient, are made and opened by the page.
import { dictionary } from '../file/edited-file'
import { fullSave } from '../file/full-save'
import { compacted } from '../file/loaded-file'
import { withDifferences } from '../file/object-diff'
import { hexString, type PdfValue, stringBytes, toBytes, toText } from '../file/pdf-syntax'
import { mustSayAllOf } from '../file/read-back'
import { openSaved, SavedFile } from '../file/saved-file'
import { cryptFilterOf, PUBLIC_KEY_FILTER, securityHandler } from '../file/security-handler'
import type { PdfEngine } from '../pdf-engine'

const CRYPT_FILTER = 'DefaultCryptFilter'

export function encryptForRecipients(
  engine: PdfEngine,
  bytes: Uint8Array,
  seed: Uint8Array,
  envelopes: Uint8Array[]
): Uint8Array<ArrayBuffer> {
  const plain = new SavedFile(compacted(engine, bytes, ''))
  if (plain.trailer.has('Encrypt'))
    throw new Error('A file cannot have a password and be encrypted for people too.')
  const filter = dictionary({
    Type: '/CryptFilter',
    CFM: '/AESV3',
    // In bits, unlike the standard security handler's (ISO 32000-2, table 25).
    Length: '256',
    EncryptMetadata: 'true',
    Recipients: envelopes.map(envelope => hexString(toText(envelope)))
  })
  const dict = dictionary({
    Filter: PUBLIC_KEY_FILTER,
    SubFilter: '/adbe.pkcs7.s5',
    V: '5',
    Length: '256',
    StmF: `/${CRYPT_FILTER}`,
    StrF: `/${CRYPT_FILTER}`,
    CF: dictionary({ [CRYPT_FILTER]: filter })
  })
  const handler = securityHandler(dict, '()', toText(seed))
  const encrypted = fullSave(plain, { encryption: { dict, handler } })
  mustSayAllOf(plain, new SavedFile(encrypted, toText(seed)))
  return encrypted
}

/**
 * The encrypted file plus an incremental update with what has changed in its decrypted copy, so that its
 * signatures stay valid. Decrypting has kept the object numbers.
 */
export function appendForRecipients(
  _engine: PdfEngine,
  encrypted: Uint8Array,
  seed: Uint8Array,
  changed: Uint8Array
): Uint8Array {
  const base = new SavedFile(encrypted, toText(seed))
  const numbers = Array.from({ length: base.size }, (_, num) => num)
  const plain = openSaved(changed, '')
  const result = withDifferences(base, plain, numbers)
  mustSayAllOf(plain, new SavedFile(result, toText(seed)))
  return result.whole()
}

/** The PKCS#7 envelopes of a file; null when it isn't encrypted for certificates after all. */
export function envelopesOf(_engine: PdfEngine, bytes: Uint8Array): Uint8Array[] | null {
  const encrypt = orDamaged(() => new SavedFile(bytes).encryptionDictionary())
  if (encrypt.get('Filter') !== PUBLIC_KEY_FILTER) return null
  const filter = cryptFilterOf(encrypt, String(encrypt.get('StmF')))
  if (!['/AESV2', '/AESV3'].includes(String(filter.get('CFM'))))
    throw new Error(
      'This file uses an old kind of certificate encryption that Vellumora cannot open.'
    )
  const recipients: PdfValue[] = [filter.get('Recipients') ?? []].flat()
  return recipients.map(envelope => toBytes(stringBytes(String(envelope))))
}

export function decryptForRecipient(
  _engine: PdfEngine,
  bytes: Uint8Array,
  seed: Uint8Array
): Uint8Array<ArrayBuffer> {
  return orDamaged(() => fullSave(new SavedFile(bytes, toText(seed)), { decrypt: true }))
}

function orDamaged<Result>(read: () => Result): Result {
  try {
    return read()
  } catch (cause) {
    throw new Error('The file is encrypted for certain people, and it is damaged.', { cause })
  }
}
