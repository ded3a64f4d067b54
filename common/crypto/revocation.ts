// Whether a certificate was revoked: OCSP (RFC 6960) and revocation lists (RFC 5280, 5).
import { equal } from './bytes'
import { type Der, der, readDer, TAG } from './der'
import { digest } from './keys'
import { CMS_OIDS, DIGEST_NAMES, type HashName, PURPOSES } from './oids'
import {
  extension,
  isInForce,
  isSignedBy,
  keyBits,
  type ParsedCertificate,
  parseCertificate,
  purposesOf,
  serialOf
} from './x509'

export interface RevocationAnswer {
  kind: 'ocsp' | 'crl'
  bytes: Uint8Array
}

/** What an authority has said about a certificate. */
interface RevocationStatus {
  revokedAt?: Date
  /** When the answer is out of date. */
  nextUpdate?: Date
}

const OCSP_ACCESS = '1.3.6.1.5.5.7.48.1'
const BASIC_RESPONSE = '1.3.6.1.5.5.7.48.1.1'
/** The identifier octets of a GeneralName that is an address, and of a CertStatus. */
const URI = 0x86
const [GOOD, REVOKED] = [0x80, 0xa1]

/** Where the certificate says to ask about it. An extension that can't be read names nothing. */
export function revocationUrls(cert: ParsedCertificate): Record<'ocsp' | 'crl', string[]> {
  const uris = (value: Der): string[] =>
    value.tag === URI ? [value.text] : value.tag & 0x20 ? value.items.flatMap(uris) : []
  const urls = (read: () => Der[] | undefined) => {
    try {
      return (read() ?? []).flatMap(uris).filter(url => /^https?:/i.test(url))
    } catch {
      return []
    }
  }
  const isOcsp = (access: Der) => access.at(0).oid === OCSP_ACCESS
  return {
    ocsp: urls(() => extension(cert, 'authorityInfoAccess')?.items.filter(isOcsp)),
    crl: urls(() => extension(cert, 'crlDistributionPoints')?.items)
  }
}

const issuerHashes = (issuer: ParsedCertificate, hash: HashName) =>
  Promise.all([digest(hash, issuer.subjectDer), digest(hash, keyBits(issuer))])

export async function ocspRequest(cert: ParsedCertificate, issuer: ParsedCertificate) {
  const hashes = (await issuerHashes(issuer, 'SHA-1')).map(der.octets)
  const certId = der.sequence(der.algorithm(CMS_OIDS.sha1), ...hashes, serialOf(cert).bytes)
  return der.sequence(der.sequence(der.sequence(der.sequence(certId))))
}

/** Null unless the answer is about this certificate and its issuer stands behind it. */
export async function revocationStatus(
  { kind, bytes }: RevocationAnswer,
  cert: ParsedCertificate,
  issuer: ParsedCertificate,
  pool: ParsedCertificate[] = []
): Promise<RevocationStatus | null> {
  try {
    const answer = readDer(bytes)
    return await (kind === 'ocsp'
      ? ocspStatus(answer, cert, issuer, pool)
      : crlStatus(answer, cert, issuer))
  } catch {
    // What can't be read says nothing.
    return null
  }
}

async function ocspStatus(
  response: Der,
  cert: ParsedCertificate,
  issuer: ParsedCertificate,
  pool: ParsedCertificate[]
): Promise<RevocationStatus | null> {
  if (response.at(0).number !== 0 || response.at(1, 0, 0).oid !== BASIC_RESPONSE) return null
  const basic = readDer(response.at(1, 0, 1).octets)
  const fields = basic.at(0).items
  const producedAt = fields.findIndex(({ isTime }) => isTime)
  for (const single of fields[producedAt + 1].items) {
    const status = single.at(1)
    if (![GOOD, REVOKED].includes(status.tag) || !(await names(single.at(0), cert, issuer)))
      continue
    const brought = basic.tagged(0)?.at(0).items ?? []
    const responders = [...brought.map(({ bytes }) => parseCertificate(bytes)), ...pool]
    if (!(await isVouchedFor(basic, fields[producedAt].date, issuer, responders))) return null
    const nextUpdate = single.items.slice(3).find(({ tag }) => tag === 0xa0)
    return {
      revokedAt: status.tag === REVOKED ? status.at(0).date : undefined,
      nextUpdate: nextUpdate?.at(0).date
    }
  }
  return null
}

async function names(certId: Der, cert: ParsedCertificate, issuer: ParsedCertificate) {
  const hash = DIGEST_NAMES[certId.at(0, 0).oid]
  if (!hash || certId.at(3).digits !== serialOf(cert).digits) return false
  const hashes = await issuerHashes(issuer, hash)
  return hashes.every((value, i) => equal(value, certId.at(i + 1).octets))
}

/** RFC 6960, 4.2.2.2: the issuer has signed the response, or a responder that it made for the purpose. */
async function isVouchedFor(
  basic: Der,
  time: Date,
  issuer: ParsedCertificate,
  responders: ParsedCertificate[]
): Promise<boolean> {
  if (await isSignedBy(basic, issuer)) return true
  for (const responder of responders)
    if (
      purposesOf(responder).includes(PURPOSES.ocspSigning) &&
      isInForce(responder, time) &&
      (await isSignedBy(readDer(responder.der), issuer)) &&
      (await isSignedBy(basic, responder))
    )
      return true
  return false
}

async function crlStatus(
  list: Der,
  cert: ParsedCertificate,
  issuer: ParsedCertificate
): Promise<RevocationStatus | null> {
  const { items } = list.at(0)
  const [, name, , ...rest] = items[0].tag === TAG.integer ? items.slice(1) : items
  if (!equal(name.bytes, cert.issuerDer) || !(await isSignedBy(list, issuer))) return null
  const serial = serialOf(cert).content
  const entries = rest.find(({ tag }) => tag === TAG.sequence)?.items
  const entry = entries?.find(revoked => equal(revoked.at(0).content, serial))
  return { revokedAt: entry?.at(1).date, nextUpdate: rest.find(({ isTime }) => isTime)?.date }
}
