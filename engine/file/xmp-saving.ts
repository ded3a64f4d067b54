// PDFium treats the XMP metadata stream specially when saving, and spoils it: it drops /Filter without
// decoding the data, and leaves the stream unencrypted without setting /EncryptMetadata to false. This
// makes it write such a stream like any other.
import type { WrappedPdfiumModule } from '@embedpdf/pdfium'
import type { FileReader, OpenFile } from './file-reader'
import { NO_SECURITY } from './file-writer'
import { toText } from './pdf-syntax'
import { openSaved } from './saved-file'

/** The /Subtype by which PDFium recognises a metadata stream, and its address. Nothing else uses the literal. */
const SUBTYPE = 'XML'
const ADDRESS = 85120

interface MetadataState {
  hasFilter: boolean
  /** The encryption dictionary has /EncryptMetadata false. */
  isCleartext: boolean
}

function readState({ file, password }: OpenFile): MetadataState {
  try {
    const saved = openSaved(file, password)
    const metadata = saved.dict(saved.dict(saved.trailer.get('Root')).get('Metadata'))
    return {
      hasFilter: metadata.has('Filter'),
      isCleartext: saved.encryptionDictionary().get('EncryptMetadata') === 'false'
    }
  } catch {
    // Damaged.
    const isCleartext = /\/EncryptMetadata\s+false/.test(toText(file.whole()))
    return { hasFilter: false, isCleartext }
  }
}

export function correctMetadataSaving(m: WrappedPdfiumModule, files: FileReader): void {
  const { pdfium } = m
  // Another build has something else there, and altering that might spoil anything.
  if (toText(pdfium.HEAPU8.subarray(ADDRESS - 1, ADDRESS + 4)) !== `\0${SUBTYPE}\0`)
    throw new Error('This is not the build of PDFium that Vellumora was made for.')
  const states = new WeakMap<OpenFile, MetadataState>()

  const isLikeOthers = (docPtr: number, flags: number): boolean => {
    const isEncrypted = flags !== NO_SECURITY && m.EPDF_IsEncrypted(docPtr)
    const source = files.sourceOf(docPtr)
    if (!source) return false
    const state = states.get(source) ?? readState(source)
    states.set(source, state)
    return state.hasFilter || (isEncrypted && !state.isCleartext)
  }

  const { FPDF_SaveAsCopy: save } = m
  const corrected: Partial<WrappedPdfiumModule> = {
    FPDF_SaveAsCopy(docPtr, writer, flags) {
      if (!isLikeOthers(docPtr, flags)) return save(docPtr, writer, flags)
      // With the literal altered, PDFium recognises no metadata stream and writes it like any other.
      pdfium.HEAPU8[ADDRESS]++
      try {
        return save(docPtr, writer, flags)
      } finally {
        pdfium.HEAPU8[ADDRESS]--
      }
    }
  }
  Object.assign(m, corrected)
}
