// PDFium treats the XMP metadata stream specially when saving, and spoils it: it drops /Filter without
// decoding the data, and leaves the stream unencrypted without setting /EncryptMetadata to false. This
// makes it write such a stream like any other.
import type { WrappedPdfiumModule } from '@embedpdf/pdfium'
import { NO_SECURITY } from './file-writer'
import { type PdfValue, toBytes, toText } from './pdf-syntax'
import { SavedFile } from './saved-file'

/** The /Subtype by which PDFium recognises a metadata stream. The literal occurs once in its memory. */
const SUBTYPE = toBytes('XML\0')

interface MetadataState {
  hasFilter: boolean
  /** The encryption dictionary has /EncryptMetadata false. */
  isCleartext: boolean
}

function readState(bytes: Uint8Array): MetadataState {
  try {
    const file = new SavedFile(bytes)
    const entry = (dict: PdfValue | undefined, key: string) => {
      const found = file.resolve(dict)
      return found instanceof Map ? found.get(key) : undefined
    }
    const metadata = entry(file.trailer.get('Root'), 'Metadata')
    return {
      hasFilter: entry(metadata, 'Filter') !== undefined,
      isCleartext: entry(file.trailer.get('Encrypt'), 'EncryptMetadata') === 'false'
    }
  } catch {
    // Damaged, or with a catalog that is encrypted itself.
    return { hasFilter: false, isCleartext: /\/EncryptMetadata\s+false/.test(toText(bytes)) }
  }
}

export function correctMetadataSaving(m: WrappedPdfiumModule): void {
  const { pdfium } = m
  const subtype = pdfium.HEAPU8.findIndex(
    (byte, at, memory) => byte === SUBTYPE[0] && SUBTYPE.every((part, i) => memory[at + i] === part)
  )
  const files = new Map<number, { from: number; size: number; state?: MetadataState }>()

  const isLikeOthers = (docPtr: number, flags: number): boolean => {
    const isEncrypted = flags !== NO_SECURITY && m.EPDF_IsEncrypted(docPtr)
    const file = files.get(docPtr)
    if (!file) return false
    file.state ??= readState(pdfium.HEAPU8.subarray(file.from, file.from + file.size))
    return file.state.hasFilter || (isEncrypted && !file.state.isCleartext)
  }

  const { FPDF_LoadMemDocument: load, FPDF_CloseDocument: close, FPDF_SaveAsCopy: save } = m
  const corrected: Partial<WrappedPdfiumModule> = {
    FPDF_LoadMemDocument(from, size, password) {
      const docPtr = load(from, size, password)
      if (docPtr) files.set(docPtr, { from, size })
      return docPtr
    },
    FPDF_CloseDocument(docPtr) {
      files.delete(docPtr)
      return close(docPtr)
    },
    FPDF_SaveAsCopy(docPtr, writer, flags) {
      if (!isLikeOthers(docPtr, flags)) return save(docPtr, writer, flags)
      // With the literal altered, PDFium recognises no metadata stream and writes it like any other.
      pdfium.HEAPU8[subtype]++
      try {
        return save(docPtr, writer, flags)
      } finally {
        pdfium.HEAPU8[subtype]--
      }
    }
  }
  Object.assign(m, corrected)
}
