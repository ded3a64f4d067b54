// What the page is told of a document: the facts that PDFium knows of it as a whole.
import { attempt } from '../attempt'
import type { OpenDocument } from '../open-document'
import type { PdfEngine } from '../pdf-engine'
import type { DocInfo } from '../types'
import { readMetadata } from './metadata'

/** The pages are for the caller to say: of a long document, maybe only the first ones have been read. */
export function documentInfo(
  doc: OpenDocument,
  { pageCount, pages }: Pick<DocInfo, 'pageCount' | 'pages'>
): DocInfo {
  const { engine, id, size, docPtr } = doc
  const { m, mem } = engine
  const { count, signatures } = doc.signatureFields()
  return {
    id,
    pageCount,
    pages,
    encrypted: !!m.EPDF_IsEncrypted(docPtr),
    ownerUnlocked: !!m.EPDF_IsOwnerUnlocked(docPtr),
    permissions: m.FPDF_GetDocPermissions(docPtr) >>> 0,
    securityRevision: m.FPDF_GetSecurityHandlerRevision(docPtr),
    version: mem.with(4, at => (m.FPDF_GetFileVersion(docPtr, at) ? mem.i32(at) : 0)),
    formType: m.FPDF_GetFormType(docPtr),
    signatureCount: signatures.length,
    signatureFields: count,
    jsCount: Math.max(0, m.FPDFDoc_GetJavaScriptActionCount(docPtr)),
    attachmentCount: Math.max(0, m.FPDFDoc_GetAttachmentCount(docPtr)),
    tagged: !!m.FPDFCatalog_IsTagged(docPtr),
    lang: attempt(() => language(engine, docPtr)) ?? null,
    pageMode: m.FPDFDoc_GetPageMode(docPtr),
    metadata: readMetadata(engine, docPtr),
    fileSize: size
  }
}

function language({ m, mem }: PdfEngine, docPtr: number): string | null {
  const read = (buffer: number, size: number) => m.EPDFCatalog_GetLanguage(docPtr, buffer, size)
  return read(0, 0) ? mem.readUtf16(read) : null
}
