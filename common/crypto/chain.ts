// Certification paths (RFC 5280, 6): from a certificate up to one that the user trusts.
import { equal } from './bytes'
import { readDer, TAG } from './der'
import type { Verified } from './keys'
import { EXTENSION_OIDS, PURPOSES } from './oids'
import {
  allowsUsage,
  extension,
  isInForce,
  isSelfIssued,
  isSignedBy,
  KEY_USAGE,
  type ParsedCertificate,
  purposesOf
} from './x509'

const MAX_LINKS = 8
/** Of certificates with one name; a forger could bring thousands. */
const MAX_CANDIDATES = 8

const namedAsIssuer = (cert: ParsedCertificate, pool: ParsedCertificate[]) =>
  pool
    .filter(other => other.fingerprint !== cert.fingerprint)
    .filter(other => equal(other.subjectDer, cert.issuerDer))
    .slice(0, MAX_CANDIDATES)

/** By the fingerprints of a certificate and its issuer: the signatures of a file share their chains. */
const checkedLinks = new Map<string, Promise<Verified>>()

function isIssuedBy(cert: ParsedCertificate, issuer: ParsedCertificate): Promise<Verified> {
  const key = `${cert.fingerprint} ${issuer.fingerprint}`
  if (!checkedLinks.has(key)) checkedLinks.set(key, isSignedBy(readDer(cert.der), issuer))
  return checkedLinks.get(key)!
}

/** The certificates of the pool whose keys have signed this one. */
export async function issuersOf(cert: ParsedCertificate, pool: ParsedCertificate[]) {
  const named = namedAsIssuer(cert, pool)
  const verified = await Promise.all(named.map(issuer => isIssuedBy(cert, issuer)))
  return named.filter((_, i) => verified[i])
}

export interface Path {
  /** From the certificate upwards. Unless it is `trusted`, the links are only those that are named. */
  links: ParsedCertificate[]
  /** The link that the user trusts: the certificate itself or an issuer. */
  trusted?: ParsedCertificate
  /** An issuer was there, but it hadn't signed its link or had no right to. */
  isBroken: boolean
}

/** Certificates that the user trusts, by their fingerprints. */
export interface Trust {
  /** What these have signed is trusted. */
  signers: string[]
  /** So is what those have signed whose certificates these have issued. */
  authorities: string[]
}

export async function buildPath(
  leaf: ParsedCertificate,
  pool: ParsedCertificate[],
  trust: Trust,
  time: Date
): Promise<Path> {
  const seen = new Set([leaf.fingerprint])
  let isBroken = false
  const climb = async (links: ParsedCertificate[]): Promise<ParsedCertificate[] | null> => {
    const cert = links.at(-1)!
    if (links.length > 1 ? vouches(cert, trust) : trust.signers.includes(cert.fingerprint))
      return links
    if (links.length > MAX_LINKS || !namedAsIssuer(cert, pool).length) return null
    const issuers = (await issuersOf(cert, pool)).filter(
      issuer => isUnderstood(cert) && mayIssue(issuer, links.length - 1, time)
    )
    isBroken ||= !issuers.length && !isSelfIssued(cert)
    for (const issuer of issuers) {
      if (seen.has(issuer.fingerprint)) continue
      seen.add(issuer.fingerprint)
      const found = await climb([...links, issuer])
      if (found) return found
    }
    return null
  }
  const found = await climb([leaf])
  const links = [...(found ?? [leaf])]
  while (links.length < MAX_LINKS && !isSelfIssued(links.at(-1)!)) {
    const [issuer] = namedAsIssuer(links.at(-1)!, pool).filter(other => !links.includes(other))
    if (!issuer) break
    links.push(issuer)
  }
  return { links, trusted: found?.at(-1), isBroken: !found && isBroken }
}

/**
 * Whoever trusts a signer doesn't trust all whom that signer certifies. But a certificate that can't sign anything else
 * was only ever trusted as an authority.
 */
const vouches = (cert: ParsedCertificate, { signers, authorities }: Trust): boolean =>
  authorities.includes(cert.fingerprint) ||
  (signers.includes(cert.fingerprint) && isOnlyAuthority(cert))

export const isOnlyAuthority = (cert: ParsedCertificate): boolean =>
  isAuthority(cert) && !isForSigning(cert) && !isForTimeStamps(cert)

export function isAuthority(cert: ParsedCertificate): boolean {
  const [isCa] = extension(cert, 'basicConstraints')?.items ?? []
  return isCa?.tag === TAG.boolean && isCa.number !== 0
}

/** `below` is the number of authorities between it and the leaf. */
function mayIssue(issuer: ParsedCertificate, below: number, time: Date): boolean {
  const [, pathLength] = extension(issuer, 'basicConstraints')?.items ?? []
  return (
    isAuthority(issuer) &&
    below <= (pathLength?.number ?? MAX_LINKS) &&
    allowsUsage(issuer, KEY_USAGE.keyCertSign) &&
    isInForce(issuer, time) &&
    isUnderstood(issuer)
  )
}

const UNDERSTOOD: string[] = Object.values(EXTENSION_OIDS)

/** A critical extension that isn't heeded here, such as name constraints, may forbid anything. */
const isUnderstood = (cert: ParsedCertificate) =>
  Object.entries(cert.extensions).every(([oid, it]) => !it?.critical || UNDERSTOOD.includes(oid))

const SIGNING_PURPOSES = [
  PURPOSES.any,
  PURPOSES.emailProtection,
  PURPOSES.documentSigning,
  PURPOSES.authenticDocuments,
  PURPOSES.ietfDocumentSigning
]

/** Whether its issuer meant the certificate for signing documents. */
export function isForSigning(cert: ParsedCertificate): boolean {
  const purposes = purposesOf(cert)
  const has = (purpose: string) => purposes.includes(purpose)
  // Web servers' certificates name client authentication too.
  const isPersonal = has(PURPOSES.clientAuth) && !has(PURPOSES.serverAuth)
  return (
    allowsUsage(cert, KEY_USAGE.digitalSignature | KEY_USAGE.nonRepudiation) &&
    (!purposes.length || isPersonal || SIGNING_PURPOSES.some(has))
  )
}

/** RFC 3161, 2.3. Otherwise every signer could vouch for the time of their own signature. */
export const isForTimeStamps = (cert: ParsedCertificate): boolean =>
  purposesOf(cert).includes(PURPOSES.timeStamping)
