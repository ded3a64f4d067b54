// Changes that write the whole file anew with pdf-lib. A change of a few entries belongs in the engine
// (`editDocument`), which is much quicker and keeps encryption and signatures.
import type * as PdfLib from '@cantoo/pdf-lib'
import { Refusal } from '../errors'
import type { Doc } from './doc'
import { mayBreakSignatures, mustAllow } from './permissions'

/** Lets `edit` change the document's objects, as one undo step. False: the user kept the signatures. */
export async function withPdfLib(
  doc: Doc,
  label: string,
  edit: (pdf: PdfLib.PDFDocument, lib: typeof PdfLib) => unknown
): Promise<boolean> {
  const hasPassword = doc.info?.encrypted && !doc.certLock && doc.securityPending !== 'decrypt'
  if (hasPassword || doc.securityPending === 'encrypt')
    throw new Refusal('Remove the password first (Protect > Remove security), then try again.')
  mustAllow(doc, 'modify')
  if (!(await mayBreakSignatures(doc))) return false
  const lib = await import('@cantoo/pdf-lib')
  await doc.change(label, async () => {
    const pdf = await lib.PDFDocument.load(await doc.saveBytes(), { updateMetadata: false })
    await edit(pdf, lib)
    // pdf-lib would draw the fields anew, in its own style and font.
    const bytes = await pdf.save({ useObjectStreams: false, updateFieldAppearances: false })
    await doc.engine.callT('replace', [bytes.buffer as ArrayBuffer], doc.id, bytes, doc.password)
    doc.incremental = false
    doc.securityPending = undefined
  })
  return true
}
