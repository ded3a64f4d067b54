// Checking every signature of a file: its bytes, its signer, and what was changed after it.
import { equal } from '../../common/crypto/bytes'
import { readSignedData, type SignedData } from '../../common/crypto/cms'
import { readCertificate } from '../../common/crypto/x509'
import { readableFile } from '../file/document-edit'
import { parsePdfDate } from '../file/pdf-dates'
import { pdfRectToPage } from '../geometry'
import { openDocument } from '../open-document'
import type { PdfEngine } from '../pdf-engine'
import type { SignatureInfo } from '../types'
import type { Difference } from './changes'
import { checkIdentity } from './identity'
import { checkIntegrity, fitsFile, type Integrity, signedLength } from './integrity'
import { Revisions, UNREADABLE } from './revisions'
import { readSecurityStore, type ValidationData } from './security-store'
import {
  type Addition,
  CERTIFIED,
  type SignatureCheck,
  signerName,
  type Verdict,
  verdictOn
} from './verdict'

/**
 * Matched as substrings of the signature's own name for its kind, so a leading slash or other text
 * around one of these does no harm.
 */
const SUB_FILTERS = [
  'adbe.pkcs7.detached',
  'ETSI.CAdES.detached',
  'adbe.pkcs7.sha1',
  'ETSI.RFC3161'
]

/** Line breaks may follow the last signature's range. */
const STRAY_BYTES = 3
const SPACE = 0x20

/**
 * Counted across calls, so that two checks running at once open their documents under different
 * names.
 */
let checks = 0

/**
 * One verdict for each signature, in the order in which they were made. For a file that is encrypted for
 * certificates, `decrypted` is its plain copy.
 */
export async function checkSignatures(
  engine: PdfEngine,
  bytes: Uint8Array,
  password: string,
  trusted: string[],
  /**
   * Those of them that were chosen from a file, in PEM. They count as authorities, too, which many signers leave
   * out of the signature.
   */
  keptCertificates: string[] = [],
  decrypted?: Uint8Array
): Promise<SignatureCheck[]> {
  const doc = openDocument(engine, `checked ${++checks}`, decrypted ?? bytes, password, 1)
  try {
    // A signature that doesn't fit the file gets length 0 and sorts first. Since a later signature
    // covers a longer part of the file, ordering by length gives the order of signing: 900, 0 and
    // 500 become 0, 500 and 900.
    const signatures = distinct(doc.signatureFields().signatures)
      .map(info => ({ info, length: fitsFile(bytes, info) ? signedLength(info) : 0 }))
      .sort((a, b) => a.length - b.length)
    const ranges = signatures.flatMap(({ info, length }) => (length ? [info.byteRange] : []))
    // Most files have one signature at their end, and nothing to compare.
    let revisions: Revisions | undefined
    // Builds the revisions on the first call and shares them with later ones. It reads `signers`,
    // which is declared further down, so it must not be called before the second loop.
    const changesAfter = (length: number, { docMDP }: SignatureInfo) => {
      // PDFium, which reads the revisions, cannot open a file encrypted for certificates.
      if (decrypted) return UNREADABLE
      revisions ??= new Revisions(engine, doc.forReading(), bytes, password, ranges)
      return revisions.changesAfter(length, signers, docMDP > 1)
    }
    // The kept certificates must join the store before any signature is read, because the store's
    // list is handed to the reader of the signature data.
    const store = readSecurityStore(readableFile(doc))
    const kept = keptCertificates.map(readCertificate)
    store.certificates.push(...kept)
    const chosen = kept.map(({ fingerprint }) => fingerprint)
    // A kept certificate becomes an authority only if its fingerprint is also among the trusted
    // ones.
    const trust = { signers: trusted, authorities: chosen.filter(it => trusted.includes(it)) }
    const read: (Read | Verdict)[] = []
    // By byte range, the names for those signatures whose digest and signature both hold. The
    // first loop fills it completely, so that an early signature can be judged knowing who signed
    // after it.
    const signers = new Map<string, string>()
    for (const { info, length } of signatures) {
      // A failure becomes a verdict here, so one unreadable signature doesn't keep the others from
      // being checked.
      const found = length ? await readSignature(bytes, info, store).catch(unchecked) : MISFIT
      if ('data' in found && found.integrity.digest && found.integrity.signature)
        signers.set(info.byteRange.join(), signerName(found.data))
      read.push(found)
    }

    // Turns the sides from PDF coordinates into a rectangle on the page. Without a page or a
    // fourth side, the addition goes out with no rectangle.
    const shown = ({ sides, ...addition }: Addition): Addition => {
      const [x1, y1, x2, y2] = sides ?? []
      if (addition.page === undefined || y2 === undefined) return addition
      return { ...addition, rect: pdfRectToPage(doc.geo(addition.page), x1, y1, x2, y2) }
    }
    const verdicts: SignatureCheck[] = []
    for (const [index, { info, length }] of signatures.entries()) {
      const stray = index === signatures.length - 1 ? STRAY_BYTES : 0
      const rest = bytes.subarray(length)
      // A line break of two bytes after the last signature still counts as all, but four spaces
      // don't. For the signatures before it, nothing at all may follow.
      const isAll = rest.length <= stray && rest.every(byte => byte <= SPACE)
      const covers = !length ? 'unknown' : isAll ? 'all' : 'earlier'
      const judge = async ({ data, integrity }: Read) => {
        const identity = await checkIdentity(data, parsePdfDate(info.time), store, trust)
        if (covers === 'all') return verdictOn(integrity, identity)
        const { differences, level } = changesAfter(length, info)
        // The second number of a byte range is the length of its first part. Ranges 0, 840, 1200,
        // 300 and 0, 840, 1200, 900 share 840, so they count as copies. The signature matches
        // itself, hence more than one is needed.
        const isCopy = ({ info: { byteRange } }: (typeof signatures)[0]) =>
          byteRange[1] === info.byteRange[1]
        const copied: Difference[] =
          signatures.filter(isCopy).length > 1 ? [{ change: 'copiedSignature' }] : []
        const later = { differences: [...differences, ...copied], level }
        const verdict = verdictOn(integrity, identity, later, signers)
        return { ...verdict, additions: verdict.additions?.map(shown) }
      }
      const found = read[index]
      // The verdict is spread first, so the fields after it win over any of the same name.
      verdicts.push({
        ...('data' in found ? await judge(found).catch(unchecked) : found),
        covers,
        reason: info.reason,
        certified: CERTIFIED[info.docMDP - 1],
        byteRange: length ? info.byteRange : undefined
      })
    }
    return verdicts
  } finally {
    // The revisions read from this document, so it stays open until the last verdict is done.
    doc.close()
  }
}

/** Several fields may hold one and the same signature. */
const distinct = (signatures: SignatureInfo[]) =>
  signatures.filter(
    (one, i) =>
      !signatures
        .slice(0, i)
        .some(other => equal(other.contents, one.contents) && detailsOf(other) === detailsOf(one))
  )

/**
 * The contents are left out because their bytes are compared separately. Fields that share them
 * but differ in, say, the reason both stay.
 */
const detailsOf = (info: SignatureInfo) => JSON.stringify({ ...info, contents: null })

interface Read {
  data: SignedData
  integrity: Integrity
}

const plain = (status: Verdict['status'], title: string, integrity: string): Verdict => ({
  status,
  title,
  integrity,
  identity: ''
})

const damaged = (integrity: string) => plain('bad', 'Signature is damaged', integrity)

const MISFIT = damaged('The signed part of the file does not fit the file.')

/**
 * Serves both loops: for a signature that can't be read, and for one that fails while being
 * judged.
 */
const unchecked = ({ message }: Error) =>
  plain(
    'warn',
    'Signature could not be checked',
    `Vellumora could not read this signature: ${message}`
  )

/** The signature's data, or the verdict when there is nothing to check. */
async function readSignature(
  bytes: Uint8Array,
  info: SignatureInfo,
  store: ValidationData
): Promise<Read | Verdict> {
  if (!SUB_FILTERS.some(kind => info.subFilter.includes(kind))) {
    const sentence = `Vellumora cannot check ${info.subFilter || 'this kind of'} signature yet.`
    return plain('warn', 'Signature kind not supported', sentence)
  }
  let data: SignedData
  try {
    // Only a failure to parse means damage. An error from the integrity check below goes to the
    // caller, which makes it a warning.
    data = readSignedData(info.contents, store.certificates)
  } catch {
    return damaged('The signature data could not be read.')
  }
  if (!data.signer) return plain('bad', 'Signer unknown', 'The signature carries no certificate.')
  return { data, integrity: await checkIntegrity(bytes, info, data) }
}
