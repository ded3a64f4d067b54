// Pages of other PDFs, imported as form XObjects and drawn on a page.
import type { AddPdfPageSpec, OverlaySpec } from '../content/content-types'
import { addToPage } from '../content/page-edit'
import { frameMatrix, type Inserter } from '../content/placing'
import type { EngineHost } from '../host'
import { withTempDoc } from '../temp-doc'
import type { PageGeometry, Rect } from '../types'
import { setOpacity } from './images'

type Size = [w: number, h: number]

const US_LETTER: Size = [612, 792]

export function sizeOf({ m, mem }: EngineHost, docPtr: number, page: number): Size {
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
  host: EngineHost,
  geo: PageGeometry,
  { xobject, size: [w, h], rect, angle, opacity }: PlacedPage,
  inserter: Inserter
): void {
  const { m, mem } = host
  const form = m.FPDF_NewFormObjectFromXObject(xobject)
  if (!form) throw new Error('Vellumora could not use that PDF page.')
  mem.withF32([1 / w, 0, 0, 1 / h, 0, 0], ptr => m.FPDFPageObj_TransformF(form, ptr))
  mem.withF32(frameMatrix(geo, rect, angle), ptr => m.FPDFPageObj_TransformF(form, ptr))
  setOpacity(host, form, opacity)
  inserter.add(form)
}

export function addPdfPage(host: EngineHost, id: string, page: number, spec: AddPdfPageSpec): true {
  const { m } = host
  const geo = host.geo(id, page)
  withTempDoc(host, spec.data, '', source => {
    addToPage(host, id, page, spec, inserter => {
      const xobject = m.FPDF_NewXObjectFromPage(inserter.docPtr, source, spec.page)
      if (!xobject) throw new Error('Vellumora could not use that PDF page.')
      try {
        place(host, geo, { ...spec, xobject, size: sizeOf(host, source, spec.page) }, inserter)
      } finally {
        m.FPDF_CloseXObject(xobject)
      }
    })
  })
  return true
}

/** Lays another PDF over or under pages; answers how many pages got one of its pages. */
export function overlayPdf(
  host: EngineHost,
  id: string,
  pages: number[],
  spec: OverlaySpec
): number {
  const { m } = host
  host.peek(id)
  for (const page of pages) host.page(id, page)
  return withTempDoc(host, spec.data, spec.password ?? '', source => {
    const count = m.FPDF_GetPageCount(source)
    let stamped = 0
    pages.forEach((page, i) => {
      const from = spec.pick === 'first' ? 0 : spec.pick === 'repeat' ? i % count : i
      if (from >= count) return
      const geo = host.geo(id, page)
      const size = sizeOf(host, source, from)
      stamped += addToPage(host, id, page, spec, inserter => {
        const xobject = m.FPDF_NewXObjectFromPage(inserter.docPtr, source, from)
        if (!xobject) return 0
        const rect = frameOn(geo, size, spec.fit)
        place(host, geo, { xobject, size, rect, opacity: spec.opacity }, inserter)
        m.FPDF_CloseXObject(xobject)
        return 1
      })
    })
    return stamped
  })
}

/** Where a page of this size goes on the target page. */
function frameOn({ w: W, h: H }: PageGeometry, [w, h]: Size, fit: string | undefined): Rect {
  if (fit === 'stretch') return { x: 0, y: 0, w: W, h: H }
  const scale = fit === 'actual' ? 1 : Math.min(W / w, H / h)
  return { x: (W - w * scale) / 2, y: (H - h * scale) / 2, w: w * scale, h: h * scale }
}
