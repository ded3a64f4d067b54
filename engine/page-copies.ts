// Copies of pages: from other PDFs into a document, out of it into new PDFs, and beside themselves.
import type { EngineHost } from './host'
import { reorderPages } from './page-order'
import { makePagesIndependent } from './page-tree'
import { tempDoc } from './temp-doc'

type Bytes = Uint8Array | ArrayBuffer

export function sourcePageCount(host: EngineHost, data: Bytes, password = ''): number {
  const source = tempDoc(host, data, password)
  try {
    return host.m.FPDF_GetPageCount(source.docPtr)
  } finally {
    source.close()
  }
}

/** Copies pages of another PDF in before the page `at`, all of them unless some are listed. */
export function importPages(
  host: EngineHost,
  id: string,
  data: Bytes,
  at: number,
  pages?: number[] | null,
  password = ''
): number {
  const { m } = host
  host.peek(id)
  const source = tempDoc(host, data, password)
  try {
    const list = pages?.length
      ? pages
      : Array.from({ length: m.FPDF_GetPageCount(source.docPtr) }, (_, page) => page)
    makePagesIndependent(host, id)
    const { docPtr, pageCache } = host.ctx(id)
    pageCache.forceReleaseAll()
    if (!copyPages(host, source.docPtr, list, docPtr, at))
      throw new Error('Vellumora could not copy pages from that PDF.')
    host.pagesChanged(id)
    return list.length
  } finally {
    source.close()
  }
}

/** Copies pages from one PDFium document into another. */
export function copyPages(
  host: EngineHost,
  from: number,
  pages: number[],
  to: number,
  at: number
): boolean {
  const count = host.m.FPDF_GetPageCount(from)
  // PDFium would copy what stands in the list before a wrong page.
  if (!pages.every(page => page >= 0 && page < count)) return false
  if (!(at >= 0 && at <= host.m.FPDF_GetPageCount(to))) return false
  return host.mem.withI32(pages, ptr =>
    host.m.FPDF_ImportPagesByIndex(to, from, ptr, pages.length, at)
  )
}

/** A new PDF of these pages, in the list's order. */
export function extractPages(
  host: EngineHost,
  id: string,
  pages: number[]
): Uint8Array<ArrayBuffer> {
  const { m } = host
  host.flushHeld(id)
  const docPtr = host.docPtr(id)
  const copy = m.FPDF_CreateNewDocument()
  try {
    if (!pages.length || !copyPages(host, docPtr, pages, copy, 0))
      throw new Error('Vellumora could not copy those pages.')
    m.FPDF_CopyViewerPreferences(copy, docPtr)
    return host.write(copy)
  } finally {
    m.FPDF_CloseDocument(copy)
  }
}

/** Puts a copy of each page right after it; a page listed twice is copied twice. */
export function duplicatePages(host: EngineHost, id: string, pages: number[]): true {
  for (const page of pages) host.page(id, page)
  if (!pages.length) return true
  const sorted = pages.toSorted((a, b) => a - b)
  const { m } = host
  makePagesIndependent(host, id)
  const { docPtr, pageCache } = host.ctx(id)
  const count = m.FPDF_GetPageCount(docPtr)
  pageCache.forceReleaseAll()
  const aside = m.FPDF_CreateNewDocument()
  try {
    // One call for all copies, so that they share their fonts and pictures; PDFium is quickest in front.
    const places = sorted.map((_, place) => place)
    if (!copyPages(host, docPtr, sorted, aside, 0) || !copyPages(host, aside, places, docPtr, 0))
      throw new Error('Vellumora could not copy those pages.')
  } finally {
    m.FPDF_CloseDocument(aside)
  }
  host.pagesChanged(id)
  const order: number[] = []
  let copy = 0
  for (let page = 0; page < count; page++) {
    order.push(sorted.length + page)
    for (; sorted[copy] === page; copy++) order.push(copy)
  }
  return reorderPages(host, id, order)
}
