// X.509 certificates (RFC 5280), with RSA and EC keys alike, as plain records.
import { sha256 } from '@noble/hashes/sha2.js'
import { equal, fromPem, toHex, toLatin1, toPem } from './bytes'
import { type Der, readDer, TAG } from './der'
import { type PublicKey, schemeOf, type Verified, verifyWithKey } from './keys'
import { CMS_OIDS, CURVE_NAMES, EXTENSION_OIDS, NAME_OIDS } from './oids'

/** The texts of a distinguished name, by the OIDs of their attributes. */
type Name = Record<string, string | undefined>

export interface ParsedCertificate extends PublicKey {
  der: Uint8Array
  /** The content bytes of the serial number, in hexadecimal. */
  serial: string
  issuer: Name
  subject: Name
  issuerDer: Uint8Array
  subjectDer: Uint8Array
  notBefore: Date
  notAfter: Date
  /** The to-be-signed part. */
  tbs: Uint8Array
  /** SHA-256 of `der` in lower-case hexadecimal: the form of the setting `trusted`. */
  fingerprint: string
  /** By OID. */
  extensions: Record<string, { critical: boolean; value: Uint8Array } | undefined>
}

export function parseCertificate(bytes: Uint8Array): ParsedCertificate {
  const certificate = readDer(bytes)
  const tbs = certificate.at(0)
  const first = tbs.at(0).tag === TAG.integer ? 0 : 1
  const [serial, , issuer, validity, subject, spki] = [0, 1, 2, 3, 4, 5].map(i => tbs.at(first + i))
  const spkiAlg = spki.at(0, 0).oid
  const parameter = spkiAlg === CMS_OIDS.ecPublicKey ? spki.at(0, 1) : undefined
  const extensions = (tbs.tagged(3)?.at(0).items ?? []).map(extension => {
    const flag = extension.at(1)
    const critical = flag.tag === TAG.boolean && flag.number !== 0
    return [extension.at(0).oid, { critical, value: extension.at(-1).octets }]
  })
  return {
    der: certificate.bytes,
    serial: toHex(serial.content),
    issuer: readName(issuer),
    subject: readName(subject),
    issuerDer: issuer.bytes,
    subjectDer: subject.bytes,
    notBefore: validity.at(0).date,
    notAfter: validity.at(1).date,
    spki: spki.bytes,
    spkiAlg,
    curve: parameter?.tag === TAG.oid ? CURVE_NAMES[parameter.oid] : undefined,
    tbs: tbs.bytes,
    fingerprint: toHex(sha256(certificate.bytes)),
    extensions: Object.fromEntries(extensions)
  }
}

function readName(name: Der): Name {
  const attributes = name.items.flatMap(part => part.items)
  // Control and bidi characters could make one name read as another.
  const shown = (value: Der) => value.text.replace(/[\p{Cc}\p{Bidi_Control}]/gu, '')
  return Object.fromEntries(attributes.map(pair => [pair.at(0).oid, shown(pair.at(1))]))
}

/** The certificate in a file or a text: PEM or DER. */
export function readCertificate(data: Uint8Array | string): ParsedCertificate {
  const pem = fromPem('CERTIFICATE', typeof data === 'string' ? data : toLatin1(data))
  return parseCertificate(pem ?? (typeof data === 'string' ? new Uint8Array() : data))
}

export const certPem = (cert: ParsedCertificate): string => toPem('CERTIFICATE', cert.der)

/** The common name, else the organisation, else "". */
export const displayName = (name: Name): string =>
  name[NAME_OIDS.commonName] || name[NAME_OIDS.organization] || ''

export const isSelfIssued = (cert: ParsedCertificate): boolean =>
  equal(cert.issuerDer, cert.subjectDer)

export const isInForce = (cert: ParsedCertificate, time: Date): boolean =>
  cert.notBefore <= time && time <= cert.notAfter

/** The INTEGER as the certificate spells it. */
export function serialOf(cert: ParsedCertificate): Der {
  return readDer(cert.tbs).items.find(({ tag }) => tag === TAG.integer)!
}

/** The bits of the public key, without its algorithm. */
export const keyBits = (cert: ParsedCertificate): Uint8Array => readDer(cert.spki).at(1).bits

export function extension(cert: ParsedCertificate, name: keyof typeof EXTENSION_OIDS) {
  const found = cert.extensions[EXTENSION_OIDS[name]]
  return found && readDer(found.value)
}

/** The first byte of the key usage extension. */
export const KEY_USAGE = {
  digitalSignature: 0x80,
  nonRepudiation: 0x40,
  keyEncipherment: 0x20,
  keyCertSign: 0x04
}

/** Whether the key may serve for one of these usages. Without the extension it serves for all. */
export function allowsUsage(cert: ParsedCertificate, usages: number): boolean {
  const allowed = extension(cert, 'keyUsage')
  return !allowed || (allowed.bits[0] & usages) !== 0
}

/** The OIDs of the extended key usage; none when the certificate isn't limited. */
export function purposesOf(cert: ParsedCertificate): string[] {
  return extension(cert, 'extendedKeyUsage')?.items.map(({ oid }) => oid) ?? []
}

/**
 * Checks a value of the form { to-be-signed part, algorithm, signature bits }: a certificate, a
 * revocation list or an OCSP response.
 */
export function isSignedBy(signed: Der, key: PublicKey): Promise<Verified> {
  return verifyWithKey(key, schemeOf(signed.at(1)), signed.at(0).bytes, signed.at(2).bits)
}
