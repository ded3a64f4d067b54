// The verdicts on a document's signatures, which are about its file as it was opened or last saved.
import type { SignatureCheck } from '../../../engine/signatures/verdict'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { withEngine } from '../../core/document/engine-client'

export type { SignatureCheck }

/** The pane, the message bar and others ask for the same file one after the other. */
const latest = new WeakMap<Uint8Array, { trusted: string; checks: Promise<SignatureCheck[]> }>()

/** One verdict for each signature, in the order in which they were made. */
export async function verifyAll(doc: Doc): Promise<SignatureCheck[]> {
  const { bytes, protection } = doc.saved
  if (!doc.info?.signatureCount || !bytes) return []
  const { trusted, trustedCertificates } = app.settings
  const key = [...trusted, trustedCertificates.length].join()
  const known = latest.get(bytes)
  if (known?.trusted === key) return known.checks
  // In an engine of its own: the document's goes on drawing, and a forged file can't take it down.
  const { password, lock } = protection
  const checks = withEngine(engine =>
    engine.call(
      'checkSignatures',
      lock?.signedFile ?? bytes,
      password,
      trusted,
      trustedCertificates,
      lock?.signedFile && bytes
    )
  )
  latest.set(bytes, { trusted: key, checks })
  checks.catch(() => latest.delete(bytes))
  return checks
}
