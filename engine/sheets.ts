// New PDFs with several pages on a sheet.
import type { EngineHost } from './host'
import { copyPages } from './page-copies'

const FAILED = 'Vellumora could not lay out the pages.'

/** The document's pages in reading order, columns times rows of them on each sheet. */
export function nUp(
  host: EngineHost,
  id: string,
  width: number,
  height: number,
  columns: number,
  rows: number
): Uint8Array<ArrayBuffer> {
  host.flushHeld(id)
  return layOut(host, host.docPtr(id), width, height, columns, rows)
}

function layOut(
  host: EngineHost,
  docPtr: number,
  width: number,
  height: number,
  columns: number,
  rows: number
): Uint8Array<ArrayBuffer> {
  const { m } = host
  const sheets = m.FPDF_ImportNPagesToOne(docPtr, width, height, columns, rows)
  if (!sheets) throw new Error(FAILED)
  try {
    return host.write(sheets)
  } finally {
    m.FPDF_CloseDocument(sheets)
  }
}

/** Two pages a side, in the order in which printed sheets fold to a booklet. */
export function booklet(
  host: EngineHost,
  id: string,
  width: number,
  height: number,
  rightToLeft = false
): Uint8Array<ArrayBuffer> {
  const { m } = host
  host.flushHeld(id)
  const docPtr = host.docPtr(id)
  const { pages } = host.st(id)
  const ordered = m.FPDF_CreateNewDocument()
  try {
    bookletOrder(pages.length, rightToLeft).forEach((page, slot) => {
      if (page < pages.length) {
        if (!copyPages(host, docPtr, [page], ordered, slot)) throw new Error(FAILED)
        return
      }
      const blank = m.FPDFPage_New(ordered, slot, pages[0].w, pages[0].h)
      if (!blank) throw new Error(FAILED)
      m.FPDF_ClosePage(blank)
    })
    return layOut(host, ordered, width, height, 2, 1)
  } finally {
    m.FPDF_CloseDocument(ordered)
  }
}

/** Which page goes where, two a side; numbers from `count` on stand for blank pages. */
export function bookletOrder(count: number, rightToLeft: boolean): number[] {
  const slots = Math.ceil(count / 4) * 4
  return Array.from({ length: slots / 4 }, (_, sheet) => {
    const [outer, inner] = [slots - 1 - 2 * sheet, 2 * sheet]
    return rightToLeft ? [inner, outer, outer - 1, inner + 1] : [outer, inner, inner + 1, outer - 1]
  }).flat()
}
