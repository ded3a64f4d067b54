// Corrections of how the engine layer reads and writes an annotation's text strings and dates.

import type { WrappedPdfiumModule } from '@embedpdf/pdfium'
import { parsePdfDate } from '../file/pdf-dates'
import type { EngineLayer } from '../layer'

/** Holds nearly every text, so that it is read in one call: the comment list reads tens of thousands. */
const SCRATCH_BYTES = 1024

export function correctTexts(layer: EngineLayer, own: WrappedPdfiumModule): void {
  const { pdfium } = own
  const readLong = layer.getAnnotString
  const scratch = pdfium.wasmExports.malloc(SCRATCH_BYTES)
  layer.getAnnotString = (annot, key) => {
    const size = own.FPDFAnnot_GetStringValue(annot, key, scratch, SCRATCH_BYTES)
    if (size > SCRATCH_BYTES) return readLong.call(layer, annot, key)
    return (size > 2 && pdfium.UTF16ToString(scratch)) || undefined
  }
  // The layer passes over time zones. It writes universal time without saying so, which others take as local.
  layer.getAnnotationDate = (annot, key) => parsePdfDate(layer.getAnnotString(annot, key))
  layer.setAnnotationDate = (annot, key, date) =>
    layer.setAnnotString(annot, key, `D:${date.toISOString().replace(/\D/g, '').slice(0, 14)}Z`)
}
