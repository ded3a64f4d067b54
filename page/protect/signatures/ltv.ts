// Long-term validation: asking the authorities about the signatures' certificates, and keeping their
// answers in the file.
import {
  ocspRequest,
  type RevocationAnswer,
  revocationUrls
} from '../../../common/crypto/revocation'
import { displayName, type ParsedCertificate } from '../../../common/crypto/x509'
import type { ValidationData } from '../../../engine/signatures/security-store'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { factsOf } from '../../core/files/file-facts'
import { saveSigned } from '../../core/files/saving'
import { type Job, runJob } from '../../core/job'
import { fileBytes, plural } from '../../core/util'
import { velm } from '../../core/velm'
import { mustBeAppendable } from './sign-pdf'

/**
 * Collects revocation answers for the certificates in a signed file and appends them to it. addLtv
 * checks that the document is signed and saved, asks for consent, and then reads, extends and
 * saves the file within one job. In between, withValidationData asks about each distinct
 * certificate once and sorts the answers by signature for the engine. The report is filled along
 * the way and ends up in the closing notice.
 */
interface LtvReport {
  certs: number
  ocsp: number
  crl: number
  /** The names of the certificates that got no answer, and of those that are revoked. */
  missing: string[]
  revoked: string[]
}

/** Posts the body, or gets the address without one. Null for any failure. */
export type FetchAnswer = (
  url: string,
  body: Uint8Array | undefined,
  type: string
) => Promise<Uint8Array | null>

/** The signed file with validation data appended, and what was found out. */
export async function withValidationData(
  { engine, saved }: Pick<Doc, 'engine' | 'saved'>,
  bytes: Uint8Array,
  fetchAnswer: FetchAnswer,
  { step, signal }: Job
): Promise<{ bytes: Uint8Array; report: LtvReport }> {
  const { password } = saved.protection
  const signatures = await engine.call('signatureCertificates', bytes, password)
  const all = signatures.flatMap(({ certificates }) => certificates)
  // Signatures often share certificates, and each needs asking about only once. Two signatures
  // with 3 certificates each, 2 of them shared, leave 4 entries.
  const distinct = new Map(all.map(entry => [entry.cert.fingerprint, entry]))
  const report: LtvReport = { certs: distinct.size, ocsp: 0, crl: 0, missing: [], revoked: [] }
  // Keyed by the certificate's fingerprint, so that every signature using the certificate can pick
  // up its answer.
  const answers = new Map<string, RevocationAnswer>()
  // fetchAnswer takes no signal, so this promise stands in for it: an abort wins the race below at
  // once, without waiting for a slow server.
  const stopped = new Promise<null>(resolve =>
    signal.addEventListener('abort', () => resolve(null))
  )

  /** The first answer that is genuine, about this certificate and not out of date. */
  const ask = async (cert: ParsedCertificate, issuer: ParsedCertificate) => {
    const urls = revocationUrls(cert)
    // OCSP comes first; the revocation lists are tried only when no OCSP address gave a usable
    // answer. The missing body makes the second kind a plain download.
    const questions = [
      { kind: 'ocsp', body: await ocspRequest(cert, issuer), type: 'application/ocsp-request' },
      { kind: 'crl', body: undefined, type: 'application/pkix-crl' }
    ] as const
    for (const { kind, body, type } of questions)
      for (const url of urls[kind]) {
        const got = await Promise.race([fetchAnswer(url, body, type), stopped])
        // Null can mean a failed request or an abort. This throws for the abort, so that only a
        // failure goes on to the next address.
        signal.throwIfAborted()
        if (!got) continue
        const answer = { kind, bytes: got }
        const status = await engine.call('readRevocationAnswer', answer, cert, issuer)
        // A revocation counts however old the answer is. Otherwise the answer must have no end
        // date or one still ahead, so a good answer that ran out yesterday is passed over for the
        // next address.
        if (status && (status.revokedAt || !status.nextUpdate || status.nextUpdate > new Date()))
          return { answer, isRevoked: !!status.revokedAt }
      }
    return null
  }

  for (const [done, { cert, issuer }] of [...distinct.values()].entries()) {
    step(done, distinct.size)
    // A question needs the issuer's certificate too. Entries without one still count in certs, but
    // are not reported as missing.
    if (!issuer) continue
    const name = displayName(cert.subject) || 'a certificate'
    const found = await ask(cert, issuer)
    if (!found) {
      report.missing.push(name)
      continue
    }
    if (found.isRevoked) report.revoked.push(name)
    // The answer is kept for a revoked certificate as well, since it is proof either way.
    answers.set(cert.fingerprint, found.answer)
    // The kinds are named like the report's counters, 'ocsp' and 'crl'.
    report[found.answer.kind]++
  }

  const byKey = new Map<string, ValidationData>()
  for (const signature of signatures) {
    const certificates = signature.certificates.map(({ cert }) => cert)
    // Certificates without an answer add nothing here, while a shared one brings its answer to
    // each signature that uses it.
    const own = certificates.flatMap(({ fingerprint }) => answers.get(fingerprint) ?? [])
    byKey.set(signature.key, { certificates, answers: own })
  }
  return { bytes: await engine.call('withValidationData', bytes, password, byKey), report }
}

/** Adds validation data to the document's file. Null when nothing was done, after saying why. */
export async function addLtv(doc: Doc, ask = true): Promise<LtvReport | null> {
  const { path } = doc
  if (!doc.info?.signatureCount) {
    app.toast('This document has no certificate signatures.')
    return null
  }
  // The bytes are read from the disk further down, so the file there has to match what is open.
  if (doc.dirty || !path) {
    app.toast(
      'Save the signed file first: long-term validation is added to the file as it was signed.'
    )
    return null
  }
  mustBeAppendable(doc)
  const question =
    'Vellumora asks each certificate authority whether the certificates are still good, and keeps the answers in the file, so the signatures can be checked for years. This goes online, to the addresses in the certificates.'
  // Callers that pass false for ask skip the question and go online directly.
  if (ask && !(await app.confirm('Add long-term validation?', question, 'Go online and add it')))
    return null
  const report = await runJob('Asking the certificate authorities', async job => {
    // Taken before the file is read and the slow requests begin, so saveSigned gets the facts from
    // before all that.
    const replaced = await factsOf(path)
    const result = await withValidationData(doc, await fileBytes(path), velm.ltvFetch, job)
    // The last point at which cancelling leaves the file as it was.
    job.signal.throwIfAborted()
    await saveSigned(doc, result.bytes, path, replaced)
    return result.report
  })
  // A revoked certificate outweighs a missing answer: with one of each, the notice is an error.
  const kind = report.revoked.length ? 'error' : report.missing.length ? 'info' : 'ok'
  app.toast(reportText(report), kind)
  return report
}

/**
 * Empty parts drop out, since a length of 0 is filtered away. With 3 certificates, 1 OCSP and 1
 * CRL answer and one name missing, the text gives 3 certificates and 2 answers, then the missing
 * name, and says nothing of revoked ones.
 */
function reportText({ certs, ocsp, crl, missing, revoked }: LtvReport): string {
  const answers = ocsp + crl ? `, ${plural(ocsp + crl, 'answer')} about revocation` : ''
  return [
    revoked.length && `The certificate of ${revoked.join(', ')} has been revoked.`,
    `Added long-term validation: ${plural(certs, 'certificate')}${answers}.`,
    missing.length && `No answer about ${missing.join(', ')}.`
  ]
    .filter(Boolean)
    .join(' ')
}
