// The verdict on a signature, in the words that the user reads. What can't be checked is never "ok".
import { NAME_OIDS } from '../../common/crypto/oids'
import { certPem, displayName, isSelfIssued } from '../../common/crypto/x509'
import type { Change } from './changes'
import type { Identity, Stamp } from './identity'
import type { Integrity } from './integrity'
import type { LaterChanges } from './revisions'

interface ChainLink {
  name: string
  issuer: string
  from: string
  to: string
  fingerprint: string
  serial: string
}

export interface SignatureCheck {
  status: 'ok' | 'warn' | 'bad'
  title: string
  /** What it says about the bytes, and about the signer. */
  integrity: string
  identity: string
  covers: 'all' | 'earlier' | 'unknown'
  /** What was added afterwards, when all of that is allowed. */
  since?: Change[]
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

/** The changes that a signature tolerates, with the lowest DocMDP level that allows each. */
const ALLOWED: Partial<Record<Change, number>> = {
  answers: 2,
  calculated: 2,
  comments: 3,
  emptySignatureFields: 3,
  signatures: 2,
  timeStamps: 1,
  validationData: 1
}

/** The others, the gravest first. "forbidden" stands for any that the certification doesn't allow. */
const OBJECTIONS: [Change | 'forbidden', 'warn' | 'bad', string][] = [
  ['pages', 'bad', 'Its pages were changed afterwards, so what you see is not what was signed.'],
  ['lockedAnswers', 'bad', 'Form fields that were locked have been changed afterwards.'],
  ['forbidden', 'bad', 'It was changed afterwards in a way that its certification does not allow.'],
  [
    'copiedSignature',
    'warn',
    'The file has a copy of this signature with other details, such as its reason.'
  ],
  ['signedAnswers', 'warn', 'Form answers that were signed have been changed since.'],
  [
    'obscured',
    'warn',
    'something that was added afterwards hides what was signed, or stands in a line with it.'
  ],
  [
    'tags',
    'warn',
    'What a screen reader says for a part of it, or what is copied, was changed afterwards.'
  ],
  ['signedComments', 'warn', 'Comments or drawings that were signed have been changed since.'],
  ['form', 'warn', 'Its form was changed afterwards, by more than filling it in.'],
  ['other', 'warn', 'Other things were changed afterwards, such as links, attachments or scripts.'],
  ['unreadable', 'warn', 'Vellumora cannot tell what the data that was added afterwards changes.']
]

/** From these levels on, such a change may be one that the certification allows. */
const DOUBTFUL: Partial<Record<Change, number>> = {
  unreadable: 1,
  obscured: 1,
  signedAnswers: 2,
  form: 2
}

function objectionTo({ changes, obscured, level }: LaterChanges) {
  const isForbidden = (change: Change) => (ALLOWED[change] ?? DOUBTFUL[change] ?? 3) > level
  const all = [...changes, ...(changes.some(isForbidden) ? ['forbidden'] : [])]
  const found = OBJECTIONS.find(([change]) => all.includes(change))
  if (!found) return null
  const [change, status, sentence] = found
  const where = obscured.length > 1 ? 'On pages' : 'On page'
  const pages = obscured.map(page => page + 1).join(', ')
  return { status, sentence: change === 'obscured' ? `${where} ${pages}, ${sentence}` : sentence }
}

const STAMPS: Record<Stamp['state'], (time: string) => string> = {
  trusted: time => `Trusted time from a time-stamp server: ${time}`,
  untrusted: time => `Time from a time-stamp server that you have not trusted: ${time}`,
  invalid: () => 'The time stamp beside this signature is not valid.',
  foreign: () => 'The time stamp beside this signature is for something else.'
}

const day = (date: Date) => date.toLocaleDateString()

function detailsOf({ cert, time, stamp, path }: Identity): Partial<Verdict> {
  return {
    signer: displayName(cert.subject) || 'Unknown signer',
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
export function verdictOn(bytes: Integrity, who: Identity, later?: LaterChanges): Verdict {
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
  const objection = later && objectionTo(later)
  const isChecked = bytes.digest && bytes.signature
  if (objection) {
    const { status, sentence } = objection
    const integrity = isChecked ? `The signed version is intact. ${sentence}` : sentence
    if (signer.status === 'bad') return { ...signer, integrity }
    return { ...signer, status, title: 'Document changed after signing', integrity }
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
  return {
    ...signer,
    integrity:
      'The signed version is intact; changes were saved after this signature (such as later signatures or filled-in fields).',
    since: (Object.keys(ALLOWED) as Change[]).filter(change => later.changes.includes(change))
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
  if (!who.isFit && (path.isTrusted || who.isTimeStamp))
    return {
      status: 'warn',
      title: `${kind} is valid, but the certificate is not meant for this`,
      identity: `The certificate was not issued for ${who.isTimeStamp ? 'time stamps' : 'signing documents'}.`,
      canTrust: !who.isTimeStamp
    }
  if (path.isTrusted)
    return {
      status: 'ok',
      title: `${kind} is valid`,
      identity: `You trust this signer.${afterwards}`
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
