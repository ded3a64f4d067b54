// Who made a signature and when: the path to a trusted certificate, time stamps and revocations.
import {
  buildPath,
  isForSigning,
  isForTimeStamps,
  issuersOf,
  type Path,
  type Trust
} from '../../common/crypto/chain'
import { attributeValues, readSignedData, type SignedData } from '../../common/crypto/cms'
import type { Der } from '../../common/crypto/der'
import { CMS_OIDS } from '../../common/crypto/oids'
import { type RevocationAnswer, revocationStatus } from '../../common/crypto/revocation'
import { isStampOf, tstInfoOf, verifyToken } from '../../common/crypto/time-stamp'
import { isInForce, type ParsedCertificate } from '../../common/crypto/x509'
import type { ValidationData } from './security-store'

/** A time-stamp token beside a signature. */
export interface Stamp {
  state: 'trusted' | 'untrusted' | 'invalid' | 'foreign'
  time: Date
}

export interface Identity {
  cert: ParsedCertificate
  isTimeStamp: boolean
  /** As the signature states it. */
  time?: Date
  stamp?: Stamp
  path: Path
  isInForce: boolean
  /** The certificate was made for this use. */
  isFit: boolean
  revoked?: { cert: ParsedCertificate; at: Date; isAfterSigning: boolean }
}

export async function checkIdentity(
  data: SignedData,
  dictionaryTime: Date | undefined,
  store: ValidationData,
  trust: Trust
): Promise<Identity> {
  const cert = data.signer!
  const known = withOwnData(store, data)
  const ownStamp = tstInfoOf(data)
  const [signingTime] = attributeValues(data.signedAttributes, CMS_OIDS.signingTime)
  const time = ownStamp?.time ?? signingTime?.date ?? dictionaryTime
  const stamp = await checkStamp(data, known, trust)
  // The signer's own clock proves nothing, so it never excuses a revocation.
  const proven = stamp?.state === 'trusted' ? stamp.time : undefined
  const when = proven ?? time ?? new Date()
  const path = await buildPath(cert, known.certificates, trust, when)
  const revoked = await findRevocation(path, known)
  return {
    cert,
    isTimeStamp: !!ownStamp,
    time,
    stamp,
    path,
    isInForce: isInForce(cert, when),
    isFit: ownStamp
      ? isForTimeStamps(cert)
      : trust.signers.includes(cert.fingerprint) || isForSigning(cert),
    revoked: revoked && { ...revoked, isAfterSigning: !!proven && proven < revoked.at }
  }
}

/** The store's data, after what the signature brings along. */
function withOwnData(store: ValidationData, data: SignedData): ValidationData {
  const archives = attributeValues(data.signedAttributes, CMS_OIDS.revocationInfoArchival)
  const archived = (kind: RevocationAnswer['kind'], tag: number) =>
    archives
      .flatMap((archive): Der[] => archive.tagged(tag)?.at(0).items ?? [])
      .map(({ bytes }) => ({ kind, bytes }))
  const crls = data.crls.map(bytes => ({ kind: 'crl' as const, bytes }))
  const certificates = [...data.certificates, ...store.certificates]
  return {
    certificates: [...new Map(certificates.map(cert => [cert.fingerprint, cert])).values()],
    answers: [...crls, ...archived('crl', 0), ...archived('ocsp', 1), ...store.answers]
  }
}

/** When each answer says that a certificate was revoked. All signatures of a file ask its store. */
const saidBy = new WeakMap<RevocationAnswer, Map<string, Date | undefined>>()

/** The earliest revocation on the path. Certificates that only share an issuer's name don't end the search. */
async function findRevocation({ links }: Path, { certificates, answers }: ValidationData) {
  let found: { cert: ParsedCertificate; at: Date } | undefined
  // A responder's certificate may come with only one of the signatures.
  const pool = certificates.map(({ fingerprint }) => fingerprint).sort()
  for (const cert of answers.length ? links : []) {
    const [issuer] = await issuersOf(cert, [...links, ...certificates])
    for (const answer of issuer ? answers : []) {
      const said = saidBy.get(answer) ?? new Map<string, Date | undefined>()
      saidBy.set(answer, said)
      const key = `${cert.fingerprint} ${issuer.fingerprint} ${pool}`
      if (!said.has(key))
        said.set(key, (await revocationStatus(answer, cert, issuer, certificates))?.revokedAt)
      const at = said.get(key)
      if (at && (!found || at < found.at)) found = { cert, at }
    }
  }
  return found
}

/** The last token that can be read. */
async function checkStamp(data: SignedData, store: ValidationData, trust: Trust) {
  for (const value of attributeValues(data.unsignedAttributes, CMS_OIDS.timeStampToken).reverse()) {
    const stamp = await checkToken(value, data.signature, store, trust).catch(() => undefined)
    if (stamp) return stamp
  }
  return undefined
}

async function checkToken(
  value: Der,
  signature: Uint8Array,
  store: ValidationData,
  trust: Trust
): Promise<Stamp | undefined> {
  const token = readSignedData(value.bytes, store.certificates)
  const info = tstInfoOf(token)
  if (!info) return undefined
  const { time } = info
  const isOurs = await isStampOf(info, [signature])
  if (isOurs === false) return { state: 'foreign', time }
  const verified = await verifyToken(token)
  if (verified === false) return { state: 'invalid', time }
  if (!isOurs || !verified) return { state: 'untrusted', time }
  const authority = token.signer!
  const known = withOwnData(store, token)
  const path = await buildPath(authority, known.certificates, trust, time)
  const isFit = isForTimeStamps(authority) && isInForce(authority, time)
  if (!isFit || (await findRevocation(path, known))) return { state: 'invalid', time }
  return { state: path.trusted ? 'trusted' : 'untrusted', time }
}
