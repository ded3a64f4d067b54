// Pictures of printer's sheets. A sheet is drawn in bands and deflated on the way, so that even the
// largest needs no more memory than a Letter sheet.
import type { Matrix } from '../../common/matrix'
import { writePng } from '../../common/png'
import type { OpenDocument } from '../open-document'
import { pacer } from '../pacing'
import { BGRA_FORMAT } from '../reading/rendering'
import type { PagePixels } from '../types'
import { drawPrintedPage } from './printed-page'
import { type Band, drawMarks } from './sheet-marks'
import type { PrintPlace, Sheet, SheetLook } from './sheet-types'

/** Letter and A4 sheets at 300 dpi are one band. */
const BAND_PIXELS = 9_000_000
const STRIP_PIXELS = 250_000

const sizeOf = (sheet: Sheet, dpi: number) => ({
  w: Math.max(1, Math.round(sheet.w * dpi)),
  h: Math.max(1, Math.round(sheet.h * dpi))
})

/** A small picture of a sheet, drawn as `sheetPng` draws it. */
export function sheetPixels(doc: OpenDocument, sheet: Sheet, look: SheetLook): PagePixels {
  const { w, h } = sizeOf(sheet, look.dpi)
  return doc.engine.mem.with(4 * w * h, address => {
    const data = drawBand(doc, sheet, look, { address, w, h, top: 0 }).data.slice()
    if (!look.color)
      for (let at = 0; at < data.length; at += 4) data.fill(luma(data, at), at, at + 3)
    return { w, h, data }
  })
}

/** "stopWork" calls it off. */
export async function sheetPng(
  doc: OpenDocument,
  sheet: Sheet,
  look: SheetLook
): Promise<Uint8Array> {
  const { engine } = doc
  const { w, h } = sizeOf(sheet, look.dpi)
  const components = look.color ? 3 : 1
  const bandRows = Math.min(h, Math.ceil(BAND_PIXELS / w))
  const stripRows = Math.ceil(STRIP_PIXELS / w)
  const strip = new Uint8Array(stripRows * (1 + w * components))
  const pace = pacer(doc)
  const { readable, writable } = new CompressionStream('deflate')
  const writer = writable.getWriter()
  const data: Uint8Array[] = []
  const deflated = readable.pipeTo(new WritableStream({ write: piece => void data.push(piece) }))
  const address = engine.mem.alloc(4 * w * bandRows)
  try {
    for (let top = 0; top < h; top += bandRows) {
      const rows = Math.min(bandRows, h - top)
      drawBand(doc, sheet, look, { address, w, h: rows, top })
      for (let row = 0; row < rows; row += stripRows) {
        const end = Math.min(rows, row + stripRows)
        // Asked for anew each time: other requests may have made the heap grow.
        const rgba = engine.m.pdfium.HEAPU8.subarray(address + 4 * w * row, address + 4 * w * end)
        await writer.write(strip.subarray(0, packRows(rgba, w, look.color, strip)))
        await pace(top + end, h)
      }
    }
  } finally {
    engine.mem.free(address)
    await Promise.all([writer.close(), deflated])
  }
  return writePng({ w, h, components, data })
}

/** Rec. 709 weights, in 65536ths. */
const luma = (rgba: Uint8Array, at: number) =>
  (13933 * rgba[at] + 46871 * rgba[at + 1] + 4732 * rgba[at + 2] + 32768) >> 16

/** Writes PNG rows with the filter type None, and answers their length. */
function packRows(rgba: Uint8Array, w: number, color: boolean, rows: Uint8Array): number {
  let to = 0
  for (let at = 0; at < rgba.length; ) {
    rows[to++] = 0
    const end = at + 4 * w
    if (!color) for (; at < end; at += 4) rows[to++] = luma(rgba, at)
    else
      for (; at < end; at += 4) {
        rows[to++] = rgba[at]
        rows[to++] = rgba[at + 1]
        rows[to++] = rgba[at + 2]
      }
  }
  return to
}

interface BandMemory extends Omit<Band, 'data'> {
  /** Of its pixels in PDFium's memory. */
  address: number
}

function drawBand(doc: OpenDocument, sheet: Sheet, look: SheetLook, memory: BandMemory): Band {
  const { address, w, h, top } = memory
  const pixels = () => doc.engine.m.pdfium.HEAPU8.subarray(address, address + 4 * w * h)
  pixels().fill(0xff)
  for (const place of sheet.places) drawPlace(doc, place, look, memory)
  const band = { w, h, top, data: pixels() }
  drawMarks(band, sheet, look.dpi)
  return band
}

function drawPlace(
  doc: OpenDocument,
  place: PrintPlace,
  { dpi, what }: SheetLook,
  band: BandMemory
): void {
  const [x, y] = [place.x * dpi, place.y * dpi - band.top]
  const [left, top] = [Math.max(0, Math.round(x)), Math.max(0, Math.round(y))]
  const w = Math.min(band.w, Math.round(x + place.w * dpi)) - left
  const h = Math.min(band.h, Math.round(y + place.h * dpi)) - top
  if (w <= 0 || h <= 0) return
  const matrix = placeMatrix(place, doc.geo(place.page), dpi, x - left, y - top)
  // A bitmap over just this part of the band's pixels: nothing can be drawn beside the place.
  const first = band.address + 4 * (top * band.w + left)
  const bitmap = doc.engine.m.FPDFBitmap_CreateEx(w, h, BGRA_FORMAT, first, 4 * band.w)
  try {
    drawPrintedPage(doc, place.page, what, { bitmap, w, h, matrix })
  } finally {
    doc.engine.m.FPDFBitmap_Destroy(bitmap)
  }
}

/** From page points to pixels, where the place's top left corner is at x and y. */
function placeMatrix(
  place: PrintPlace,
  page: { w: number; h: number },
  dpi: number,
  x: number,
  y: number
): Matrix {
  const { clip = { x: 0, y: 0, w: page.w, h: page.h }, rot } = place
  const scale = ((rot ? place.h : place.w) * dpi) / clip.w
  return rot
    ? [0, scale, -scale, 0, x + (clip.y + clip.h) * scale, y - clip.x * scale]
    : [scale, 0, 0, scale, x - clip.x * scale, y - clip.y * scale]
}
