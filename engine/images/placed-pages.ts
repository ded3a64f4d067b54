// Pages of other PDFs, imported as form XObjects and drawn on a page.
import type { AddPdfPageSpec } from '../content/content-types'
import { addToPage } from '../content/page-edit'
import { frameMatrix, type Inserter } from '../content/placing'
import type { OpenDocument } from '../open-document'
import type { PdfEngine } from '../pdf-engine'
import { withTempDoc } from '../temp-doc'
import type { PageGeometry, Rect } from '../types'
import { setOpacity } from './images'

type Size = [w: number, h: number]

const US_LETTER: Size = [612, 792]

export function sizeOf({ m, mem }: PdfEngine, docPtr: number, page: number): Size {
  return mem.with(8, ptr =>
    m.FPDF_GetPageSizeByIndexF(docPtr, page, ptr) ? [mem.f32(ptr), mem.f32(ptr, 1)] : US_LETTER
  )
}

interface PlacedPage {
  xobject: number
  size: Size
  rect: Rect
  angle?: number
  opacity?: number
}

function place(
  engine: PdfEngine,
  geo: PageGeometry,
  { xobject, size: [w, h], rect, angle, opacity }: PlacedPage,
  inserter: Inserter
): void {
  const { m, mem } = engine
  const form = m.FPDF_NewFormObjectFromXObject(xobject)
  if (!form) throw new Error('Vellumora could not use that PDF page.')
  mem.withF32([1 / w, 0, 0, 1 / h, 0, 0], ptr => m.FPDFPageObj_TransformF(form, ptr))
  mem.withF32(frameMatrix(geo, rect, angle), ptr => m.FPDFPageObj_TransformF(form, ptr))
  setOpacity(engine, form, opacity)
  inserter.add(form)
}

export function addPdfPage(doc: OpenDocument, page: number, spec: AddPdfPageSpec): true {
  const { engine } = doc
  const { m } = engine
  const geo = doc.geo(page)
  withTempDoc(engine, spec.data, '', source => {
    addToPage(doc, page, spec, inserter => {
      const xobject = m.FPDF_NewXObjectFromPage(inserter.docPtr, source, spec.page)
      if (!xobject) throw new Error('Vellumora could not use that PDF page.')
      try {
        place(engine, geo, { ...spec, xobject, size: sizeOf(engine, source, spec.page) }, inserter)
      } finally {
        m.FPDF_CloseXObject(xobject)
      }
    })
  })
  return true
}
