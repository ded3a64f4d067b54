// Corrections of how the engine layer reads and writes an annotation's text strings and dates.

import type { WrappedPdfiumModule } from '@embedpdf/pdfium'
import type { EngineLayer } from '../layer'

/** Holds nearly every text, so that it is read in one call: the comment list reads tens of thousands. */
const SCRATCH_BYTES = 1024

/** ISO 32000-1, 7.9.4: everything after the year may be missing. */
const DATE = /^(?:D:)?(\d{4})(\d\d)?(\d\d)?(\d\d)?(\d\d)?(\d\d)?(?:([+-])(\d\d)'?(\d\d)?|Z|$)/

function dateOf(text = ''): Date | undefined {
  const parts = DATE.exec(text.trim())
  if (!parts) return undefined
  const [, year, month = 1, day = 1, hour = 0, minute = 0, second = 0, sign] = parts
  const [zoneHours = 0, zoneMinutes = 0] = parts.slice(8)
  const east = (sign === '-' ? -1 : 1) * (60 * +zoneHours + +zoneMinutes)
  return new Date(Date.UTC(+year, +month - 1, +day, +hour, +minute - east, +second))
}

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
  layer.getAnnotationDate = (annot, key) => dateOf(layer.getAnnotString(annot, key))
  layer.setAnnotationDate = (annot, key, date) =>
    layer.setAnnotString(annot, key, `D:${date.toISOString().replace(/\D/g, '').slice(0, 14)}Z`)
}
