// One page drawn as it prints: annotations and layers follow their print states, not those for the screen.
import { STAMP, WIDGET } from '../../common/annot-subtypes'
import type { Matrix } from '../../common/matrix'
import { annotsAboveFields } from '../annots/annots-above-fields'
import { withLayers } from '../annots/layered-annots'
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
  const pagePtr = m.FPDF_LoadPage(doc.settle().docPtr, page)
  if (!pagePtr) throw new Error(`Page ${page + 1} is damaged and cannot be drawn.`)
  try {
    const draw = () => drawLoadedPage(doc, pagePtr, what, target)
    withLayers(doc, { index: page, ptr: pagePtr }, 'Print', draw)
  } finally {
    m.FPDF_ClosePage(pagePtr)
  }
}

function drawLoadedPage(
  doc: OpenDocument,
  pagePtr: number,
  what: PrintContent,
  { bitmap, w, h, matrix }: PageTarget
): void {
  const { engine } = doc
  const { m, mem } = engine
  const annots = Array.from({ length: m.FPDFPage_GetAnnotCount(pagePtr) }, (_, i) =>
    m.FPDFPage_GetAnnot(pagePtr, i)
  ).filter(Boolean)
  try {
    const printing = annots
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
      if (what !== 'forms')
        without(engine, [...unwanted, ...later], () =>
          m.FPDF_RenderPageBitmapWithMatrix(bitmap, pagePtr, at, at + MATRIX_BYTES, flags)
        )
      if (!widgets.length) return
      // The form-fill environment makes missing appearances, but would draw by the screen's flags.
      doc.withForm({ pagePtr }, () => {
        for (const { annot } of [...widgets, ...later])
          m.EPDF_RenderAnnotBitmap(bitmap, pagePtr, annot, NORMAL_APPEARANCE, at, RGBA)
      })
    })
  } finally {
    for (const annot of annots) m.FPDFPage_CloseAnnot(annot)
  }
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
