// Signing a document: the engine prepares the file, and the ID's signature goes into the place left.
import { toHex } from '../../../common/crypto/bytes'
import type { AskTimeStamp } from '../../../common/crypto/time-stamp'
import type { SignatureSpec } from '../../../engine/signatures/signing'
import type { Doc } from '../../core/document/doc'
import { mustAllow } from '../../core/document/permissions'
import { Refusal } from '../../core/errors'
import { textFonts } from '../../edit/fonts/prepare'
import type { DigitalId } from '../ids/digital-id'
import { buildSignedData } from './cms-writer'

/** The signed file. The document stays as it is until `saveSigned`; don't call this inside a change. */
export async function signPdf(
  doc: Doc,
  id: DigitalId,
  spec: SignatureSpec,
  askTimeStamp?: AskTimeStamp
): Promise<Uint8Array> {
  mustBeAppendable(doc)
  mustAllow(doc, 'fill')
  const { notAfter } = id.cert
  if (notAfter < new Date())
    throw new Error(`This digital ID expired on ${notAfter.toLocaleDateString()}.`)
  // A signed file can't be mended later, so even CJK fonts are embedded.
  const { fallbacks } = await textFonts(doc.engine, [{ text: spec.look?.lines.join('') }])
  const look = spec.look && { ...spec.look, fallbacks }
  const { bytes, contentsAt, digest } = await doc.inTurn(async () => {
    await doc.syncXfa()
    const { incremental } = doc.protection
    return doc.engine.call('prepareSignature', doc.id, { ...spec, look }, incremental)
  })
  const hex = toHex(await buildSignedData(id, digest, spec.sign.time, askTimeStamp)).toUpperCase()
  const [start, end] = contentsAt
  if (hex.length > end - start - 2)
    throw new Error('The signature is larger than the space set aside for it.')
  bytes.set(new TextEncoder().encode(hex), start + 1)
  return bytes
}

/** Encryption for certificates writes the whole file anew with each save. */
export function mustBeAppendable(doc: Doc): void {
  if (doc.protection.lock)
    throw new Refusal(
      'A file that is encrypted for people cannot hold signatures. Choose Protect > Stop encrypting for people first.'
    )
}
