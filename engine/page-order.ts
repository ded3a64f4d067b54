// Which pages a document has, and in which order: deleting, moving and inserting blank ones.
import type { EngineHost } from './host'
import { makePagesIndependent } from './page-tree'

export function deletePages(host: EngineHost, id: string, pages: number[]): true {
  const count = host.st(id).pages.length
  const listed = distinct(pages, count)
  if (listed.length === count)
    throw new Error('A PDF needs at least one page, so Vellumora cannot delete every page.')
  const { docPtr, pageCache } = host.ctx(id)
  pageCache.forceReleaseAll()
  // PDFium looks for each page from the first on, so long documents need them gathered there.
  host.mem.withI32(listed, ptr => host.m.FPDF_MovePages(docPtr, ptr, listed.length, 0))
  for (const _ of listed) host.m.FPDFPage_Delete(docPtr, 0)
  host.pagesChanged(id)
  return true
}

/** The different pages of a list that the document has. */
export function distinct(pages: number[], count: number): number[] {
  return [...new Set(pages)].filter(page => Number.isInteger(page) && page >= 0 && page < count)
}

/** Moves pages so that the first of them stands at `to` in the result. */
export function movePages(host: EngineHost, id: string, pages: number[], to: number): true {
  if (pages.length && !move(host, id, pages, to))
    throw new Error('Vellumora could not move those pages.')
  return true
}

/** Says for each place which page goes there. */
export function reorderPages(host: EngineHost, id: string, order: number[]): true {
  const count = host.st(id).pages.length
  if (
    order.length !== count ||
    distinct(order, count).length !== count ||
    !move(host, id, order, 0)
  )
    throw new Error('The new page order is not complete.')
  return true
}

function move(host: EngineHost, id: string, pages: number[], to: number): boolean {
  const count = host.peek(id).pages.length
  // PDFium would leave a list with a wrong page half moved.
  const whole = distinct(pages, count).length === pages.length
  if (!whole || !(to >= 0 && to + pages.length <= count)) return false
  makePagesIndependent(host, id)
  const { docPtr, pageCache } = host.ctx(id)
  pageCache.forceReleaseAll()
  const moved = host.mem.withI32(pages, ptr => host.m.FPDF_MovePages(docPtr, ptr, pages.length, to))
  host.pagesChanged(id)
  return moved
}

export function insertBlank(
  host: EngineHost,
  id: string,
  at: number,
  width: number,
  height: number,
  count = 1
): true {
  const { m } = host
  makePagesIndependent(host, id)
  const { docPtr, pageCache } = host.ctx(id)
  pageCache.forceReleaseAll()
  try {
    for (let k = 0; k < count; k++) {
      const page = m.FPDFPage_New(docPtr, at + k, width, height)
      if (!page) throw new Error('Vellumora could not add a page.')
      m.FPDFPage_GenerateContent(page)
      m.FPDF_ClosePage(page)
    }
  } finally {
    host.pagesChanged(id)
  }
  return true
}
