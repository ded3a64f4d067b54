// The verdict on a signature, in the words that the user reads. What can't be checked is never "ok".

import { isOnlyAuthority } from '../../common/crypto/chain'
import type { SignedData } from '../../common/crypto/cms'
import { NAME_OIDS } from '../../common/crypto/oids'
import { certPem, displayName, isSelfIssued } from '../../common/crypto/x509'
import type { Rect } from '../types'
import type { LaterSignatures } from './changes'
import type { Identity, Stamp } from './identity'
import type { Integrity } from './integrity'
import type { LaterChanges } from './revisions'
import { type Change, RULE, type Status } from './rule'

interface ChainLink {
  name: string
  issuer: string
  from: string
  to: string
  fingerprint: string
  serial: string
}

/** Things of one kind that were added to one page, or a signature. */
export interface Addition {
  change: Change
  count: number
  /** The place of the topmost; missing for what no page shows. */
  page?: number
  rect?: Rect
  /** The same in PDF user space. */
  sides?: number[]
  /** Who signed. */
  signer?: string
}

export interface SignatureCheck {
  status: Status
  title: string
  /** What it says about the bytes, and about the signer. */
  integrity: string
  identity: string
  covers: 'all' | 'earlier' | 'unknown'
  /** What was added afterwards, when all of that is allowed. */
  additions?: Addition[]
  /** Something else was changed, too. */
  isChanged?: boolean
  signer?: string
  email?: string
  issuer?: string
  /** Dates and times are in the user's form. */
  validTo?: string
  time?: string
  fingerprint?: string
  /** From the signer upwards. */
  chain?: ChainLink[]
  stamp?: string
  canTrust?: boolean
  selfSigned?: boolean
  certPem?: string
  reason?: string
  certified?: string
  /** As the file states it; missing when it doesn't fit the file. */
  byteRange?: number[]
}

export type Verdict = Omit<SignatureCheck, 'covers'>

export const CERTIFIED = [
  'No changes allowed',
  'Filling in forms and signing allowed',
  'Filling in, signing and commenting allowed'
]

/** The gravest of the changes, as the rule has them in order. */
function gravestOf({ differences, level }: LaterChanges) {
  const found = new Set<Change>(differences.map(({ change }) => change))
  if ([...found].some(change => RULE[change].level > level)) found.add('forbidden')
  const gravest = (Object.keys(RULE) as Change[]).findLast(change => found.has(change))
  return RULE[gravest ?? 'upkeep']
}

/** What has a name counts once: a field may show in several places, and a signature in its field and its box. */
function additionsIn({ differences }: LaterChanges, signers: LaterSignatures): Addition[] {
  const groups = new Map<string, Addition & { names: Set<string> }>()
  const onPages = new Set(differences.filter(it => it.page !== undefined).map(({ name }) => name))
  for (const { change, page, rect, signature, name = signature } of differences) {
    // A field that has its widgets apart is there without a place, too.
    if (change === 'upkeep' || (page === undefined && name !== undefined && onPages.has(name)))
      continue
    const isSeen = RULE[change].status === 'added'
    const place = isSeen && page !== undefined ? { page, sides: rect } : {}
    const signer = signature && signers.get(signature)
    const key = [change, place.page, signer].join()
    const group = groups.get(key) ?? { change, count: 0, signer, names: new Set() }
    if (name === undefined || !group.names.has(name)) group.count++
    if (name !== undefined) group.names.add(name)
    if ((rect?.[3] ?? 0) > (group.sides?.[3] ?? Number.NEGATIVE_INFINITY))
      Object.assign(group, place)
    groups.set(key, group)
  }
  return [...groups.values()].map(({ names, ...addition }) => addition)
}

const STAMPS: Record<Stamp['state'], (time: string) => string> = {
  trusted: time => `Trusted time from a time-stamp server: ${time}`,
  untrusted: time => `Time from a time-stamp server that you have not trusted: ${time}`,
  invalid: () => 'The time stamp beside this signature is not valid.',
  foreign: () => 'The time stamp beside this signature is for something else.'
}

const day = (date: Date) => date.toLocaleDateString()

export const signerName = ({ signer }: Pick<SignedData, 'signer'>) =>
  (signer && displayName(signer.subject)) || 'Unknown signer'

function detailsOf({ cert, time, stamp, path }: Identity): Partial<Verdict> {
  return {
    signer: signerName({ signer: cert }),
    email: cert.subject[NAME_OIDS.email],
    issuer: displayName(cert.issuer),
    validTo: day(cert.notAfter),
    time: time?.toLocaleString(),
    fingerprint: cert.fingerprint,
    stamp: stamp && STAMPS[stamp.state](stamp.time.toLocaleString()),
    selfSigned: isSelfIssued(cert),
    certPem: certPem(cert),
    chain: path.links.map(link => ({
      name: displayName(link.subject) || 'Unnamed',
      issuer: displayName(link.issuer),
      from: day(link.notBefore),
      to: day(link.notAfter),
      fingerprint: link.fingerprint,
      serial: link.serial
    }))
  }
}

/** `later` is missing when the signature covers the whole file. */
export function verdictOn(
  bytes: Integrity,
  who: Identity,
  later?: LaterChanges,
  signers: LaterSignatures = new Map()
): Verdict {
  const kind = who.isTimeStamp ? 'Timestamp' : 'Signature'
  const details = detailsOf(who)
  if (bytes.digest === false || bytes.signature === false) {
    const integrity =
      bytes.isInconsistent && who.isTimeStamp
        ? 'The timestamp does not match its own data.'
        : bytes.digest === false
          ? 'The document has been changed since it was signed.'
          : "The signature does not match the signer's certificate."
    return { ...details, status: 'bad', title: `${kind} is not valid`, integrity, identity: '' }
  }
  const signer = { ...details, ...aboutSigner(who, kind) }
  const gravest = later ? gravestOf(later) : RULE.upkeep
  const isChecked = bytes.digest && bytes.signature
  if (gravest.sentence) {
    const { status, sentence } = gravest
    const integrity = isChecked ? `The signed version is intact. ${sentence}` : sentence
    const changed = { ...signer, integrity, isChanged: true }
    if (signer.status === 'bad') return changed
    return { ...changed, status, title: 'Document changed after signing' }
  }
  if (!isChecked)
    return {
      ...details,
      status: 'warn',
      title: `${kind} could not be checked`,
      integrity: bytes.digest
        ? "The document has not been changed since it was signed (the signer's key type could not be fully checked)."
        : 'It was made with a method that Vellumora cannot check.',
      identity: ''
    }
  if (!later)
    return { ...signer, integrity: 'The document has not been changed since it was signed.' }
  const isGrown = gravest.status === 'added' && signer.status === 'ok'
  return {
    ...signer,
    ...(isGrown && { status: 'added', title: `${signer.title}; additions were made later` }),
    integrity:
      'The signed version is intact; changes were saved after this signature (such as later signatures or filled-in fields).',
    additions: additionsIn(later, signers)
  }
}

type AboutSigner = Pick<Verdict, 'status' | 'title' | 'identity' | 'canTrust'>

function aboutSigner(who: Identity, kind: string): AboutSigner {
  const { cert, path, revoked } = who
  const whose = revoked?.cert === cert ? 'The certificate' : 'A certificate in its chain'
  const revocation = revoked && `${whose} was revoked on ${day(revoked.at)}`
  if (revoked && !revoked.isAfterSigning)
    return {
      status: 'bad',
      title: 'Certificate was revoked',
      identity: `${revocation}, and no trusted time shows that it was used before that.`
    }
  if (!who.isInForce)
    return {
      status: 'warn',
      title: `${kind} is valid, but the certificate was not in force`,
      identity: `The certificate was only good from ${day(cert.notBefore)} to ${day(cert.notAfter)}.`,
      canTrust: false
    }
  const afterwards = revoked ? ` ${revocation}, after the trusted time of this signature.` : ''
  // To trust an authority means more than this signature, so that isn't offered beside it.
  const isOffice = isOnlyAuthority(cert)
  if (!who.isFit && (path.trusted || who.isTimeStamp || isOffice))
    return {
      status: 'warn',
      title: `${kind} is valid, but the certificate is not meant for this`,
      identity: `The certificate was not issued for ${who.isTimeStamp ? 'time stamps' : 'signing documents'}.`,
      canTrust: !who.isTimeStamp && !isOffice
    }
  if (path.trusted) {
    const isOwn = path.trusted === cert
    const issuer = displayName(path.trusted.subject) || 'an authority'
    return {
      status: 'ok',
      title: `${kind} is valid`,
      identity: `${isOwn ? 'You trust this signer.' : `You trust ${issuer}, which vouches for this signer.`}${afterwards}`
    }
  }
  const origin = isSelfIssued(cert)
    ? 'The signer made this certificate themselves, so Vellumora cannot confirm who they are.'
    : 'Vellumora does not know the authority that issued this certificate.'
  const note = path.isBroken ? ' A certificate in its chain is not valid.' : ''
  return {
    status: 'warn',
    title: who.isTimeStamp
      ? 'Timestamp is valid; its authority is not trusted yet'
      : 'Signature is valid; signer not trusted yet',
    identity: `${origin} If you know the certificate is theirs, you can trust it.${note}${afterwards}`,
    canTrust: true
  }
}
