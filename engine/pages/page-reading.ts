// Sizes, boxes and labels of pages, read by index without parsing their content streams.
import type { WrappedPdfiumModule } from '@embedpdf/pdfium'
import { shownBox } from '../../common/page-space'
import type { EngineHeap } from '../heap'
import type { PageBox, PageGeometry, PageInfo } from '../types'

export interface PageReading {
  pages: PageInfo[]
  geo: PageGeometry[]
}

export const noPages = (): PageReading => ({ pages: [], geo: [] })

/** Reads the pages that follow those of `reading`, up to `end`; false when one is missing. */
export function readPages(
  m: WrappedPdfiumModule,
  mem: EngineHeap,
  docPtr: number,
  reading: PageReading,
  end: number
): boolean {
  const { scratch } = mem
  const box = (index: number, kind: number): PageBox | undefined => {
    if (!m.EPDF_GetPageBoxByIndex(docPtr, index, kind, scratch)) return undefined
    const at = scratch >> 2
    const floats = m.pdfium.HEAPF32
    return {
      left: floats[at],
      top: floats[at + 1],
      right: floats[at + 2],
      bottom: floats[at + 3]
    }
  }
  const label = (index: number): string =>
    mem.readUtf16((ptr, size) => m.FPDF_GetPageLabel(docPtr, index, ptr, size)) || String(index + 1)
  for (let index = reading.pages.length; index < end; index++) {
    const mediaBox = box(index, 0)
    const cropBox = box(index, 1)
    const shown = shownBox(mediaBox, cropBox)
    const rot = m.EPDF_GetPageRotationByIndex(docPtr, index) & 3
    let w = Math.fround(shown.right - shown.left)
    let h = Math.fround(shown.top - shown.bottom)
    if (rot & 1) [w, h] = [h, w]
    // PDFium has its own rules for pages with odd boxes. Asking for every page would cost a
    // long document most of its opening time.
    if (!mediaBox || !(w > 0 && h > 0)) {
      if (!m.FPDF_GetPageSizeByIndexF(docPtr, index, scratch)) return false
      w = mem.f32(scratch)
      h = mem.f32(scratch, 1)
    }
    const objectNumber = m.EPDFDoc_GetPageObjectNumberByIndex(docPtr, index)
    const page: PageInfo = { w, h, rot, label: label(index), objectNumber }
    if (mediaBox) page.mediaBox = mediaBox
    if (cropBox) page.cropBox = cropBox
    reading.pages.push(page)
    reading.geo.push({ w, h, rot, ox: shown.left, oy: shown.bottom })
  }
  return true
}
