// One page drawn as it prints: annotations and layers follow their print states, not those for the screen.
import { STAMP, WIDGET } from '../../common/annot-subtypes'
import type { Matrix } from '../../common/matrix'
import { annotsAboveFields } from '../annots/annots-above-fields'
import { withAnnots, withLayers } from '../annots/layered-annots'
import { drawnFields } from '../fields/drawn-fields'
import type { OpenDocument } from '../open-document'
import type { PdfEngine } from '../pdf-engine'
import { ANNOTATIONS, MATRIX_BYTES, NORMAL_APPEARANCE, PRINTING, RGBA } from '../reading/rendering'
import type { PrintContent } from './sheet-types'

/** Annotation flags (ISO 32000-1, 12.5.3). */
const [HIDDEN, PRINT] = [2, 4]

interface PageTarget {
  bitmap: number
  w: number
  h: number
  /** From page points to the bitmap's pixels. */
  matrix: Matrix
}

interface PrintingAnnot {
  annot: number
  subtype: number
  flags: number
}

export function drawPrintedPage(
  doc: OpenDocument,
  page: number,
  what: PrintContent,
  target: PageTarget
): void {
  const { m } = doc.engine
  // A page of its own, so that a long job doesn't fill the viewer's cache.
  const pagePtr = m.FPDF_LoadPage(doc.forReading().docPtr, page)
  if (!pagePtr) throw new Error(`Page ${page + 1} is damaged and cannot be drawn.`)
  try {
    const draw = () => drawLoadedPage(doc, { page, pagePtr }, what, target)
    withLayers(doc, { index: page, ptr: pagePtr }, 'Print', draw)
  } finally {
    m.FPDF_ClosePage(pagePtr)
  }
}

function drawLoadedPage(
  doc: OpenDocument,
  { page, pagePtr }: { page: number; pagePtr: number },
  what: PrintContent,
  { bitmap, w, h, matrix }: PageTarget
): void {
  const { engine } = doc
  const { m, mem } = engine
  withAnnots(engine, pagePtr, annots => {
    const printing = annots
      .filter(Boolean)
      .map(annot => ({
        annot,
        subtype: m.FPDFAnnot_GetSubtype(annot),
        flags: m.FPDFAnnot_GetFlags(annot)
      }))
      .filter(({ flags }) => (flags & (HIDDEN | PRINT)) === PRINT)
    const widgets = printing.filter(({ subtype }) => subtype === WIDGET)
    const unwanted = what === 'stamps' ? printing.filter(({ subtype }) => subtype !== STAMP) : []
    const above = annotsAboveFields(
      engine,
      printing.map(({ annot }) => annot)
    )
    const later =
      what === 'all' || what === 'stamps'
        ? printing.filter(one => above.includes(one.annot) && !unwanted.includes(one))
        : []
    const flags = RGBA | PRINTING | (what === 'doc' ? 0 : ANNOTATIONS)
    mem.withF32([...matrix, 0, 0, w, h], at => {
      const paintPage = (ptr: number, how: number) =>
        m.FPDF_RenderPageBitmapWithMatrix(bitmap, ptr, at, at + MATRIX_BYTES, how)
      const paintAnnots = (list: PrintingAnnot[]) => {
        for (const { annot } of list)
          m.EPDF_RenderAnnotBitmap(bitmap, pagePtr, annot, NORMAL_APPEARANCE, at, RGBA)
      }
      if (what !== 'forms')
        without(engine, [...unwanted, ...later], () => paintPage(pagePtr, flags))
      if (!widgets.length) return
      // The form-fill environment would draw by the screen's flags.
      const drawn = drawnFields(doc, page)
      const others = drawn?.among(annots) ?? []
      paintAnnots(widgets.filter(({ annot }) => !others.includes(annot)))
      drawn?.paint(annots, ptr => paintPage(ptr, RGBA | PRINTING | ANNOTATIONS))
      paintAnnots(later)
    })
  })
}

/** PDFium draws all of a page's annotations or none, so the unwanted lose their Print flag meanwhile. */
function without({ m }: PdfEngine, unwanted: PrintingAnnot[], render: () => void): void {
  for (const { annot, flags } of unwanted) m.FPDFAnnot_SetFlags(annot, flags & ~PRINT)
  try {
    render()
  } finally {
    for (const { annot, flags } of unwanted) m.FPDFAnnot_SetFlags(annot, flags)
  }
}
