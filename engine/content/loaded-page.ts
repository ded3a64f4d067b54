// The objects of a loaded page, and writing its content from them.

import type { EngineHost } from '../host'
import type { PageContext } from '../layer'
import { type Matrix, multiply } from '../matrix'
import { OBJECT } from './content-types'
import { isClipped } from './object-clips'
import { fillOf, strokeOf } from './object-reading'

export type LoadedPage = Pick<
  PageContext,
  'docPtr' | 'pageIdx' | 'pagePtr' | 'textPagePtr' | 'getTextPage'
> & { edits?: PageEdits }

/** What is done to a page's objects and can't be read from them afterwards. */
export interface PageEdits {
  moved: Map<number, { matrix: Matrix; wasClipped: boolean }>
  /** New text and paths, and the objects whose place and settings they take: others, or themselves. */
  redrawn: Map<number, number>
  /** Objects that live on until the edit is complete, so that no new one can be taken for them. */
  removed: number[]
}

/** PDFium's handles of all objects of the page, in order. */
export function objectsOf({ m }: EngineHost, { pagePtr }: LoadedPage): number[] {
  return Array.from({ length: m.FPDFPage_CountObjects(pagePtr) }, (_, k) =>
    m.FPDFPage_GetObject(pagePtr, k)
  )
}

/** The handles of these objects; indices without an object are passed over. */
export function objectsAt(host: EngineHost, page: LoadedPage, ks: Iterable<number>): number[] {
  const all = objectsOf(host, page)
  return Array.from(ks, k => all[k]).filter(object => object !== undefined)
}

/** Takes an object off the page for good. */
export function removeObject(
  { m }: EngineHost,
  { pagePtr, edits }: LoadedPage,
  object: number
): void {
  if (!m.FPDFPage_RemoveObject(pagePtr, object)) return
  if (edits) edits.removed.push(object)
  else m.FPDFPageObj_Destroy(object)
}

/** Moves an object in PDF space. */
export function moveObject(
  host: EngineHost,
  { edits }: LoadedPage,
  object: number,
  matrix: Matrix
): void {
  const before = edits?.moved.get(object)
  edits?.moved.set(object, {
    matrix: before ? multiply(before.matrix, matrix) : matrix,
    wasClipped: before?.wasClipped ?? isClipped(host, object)
  })
  host.mem.withF32(matrix, ptr => host.m.FPDFPageObj_TransformF(object, ptr))
}

/** Exchanges the characters of a text object on the page. */
export function changeText(
  { m, mem }: EngineHost,
  { edits }: LoadedPage,
  object: number,
  text: string
): void {
  mem.withUtf16(text, ptr => m.FPDFText_SetText(object, ptr))
  edits?.redrawn.set(object, object)
}

/** Drops the page's text, so that the next request reads it from the objects as they are now. */
export function resetTextPage({ m }: EngineHost, page: LoadedPage): void {
  if (page.textPagePtr === undefined) return
  m.FPDFText_ClosePage(page.textPagePtr)
  page.textPagePtr = undefined
}

/** Pages whose colours have come through a first writing. */
const colorsKept = new WeakSet<LoadedPage>()

/** Writes the page's content from its objects. */
export function writeContent(host: EngineHost, page: LoadedPage): void {
  const { m } = host
  const write = () => {
    if (!m.FPDFPage_GenerateContent(page.pagePtr))
      throw new Error('Vellumora could not write the page.')
  }
  write()
  if (colorsKept.has(page)) return
  colorsKept.add(page)
  if (keepColors(host, page)) write()
}

/**
 * PDFium can't write spot colours and some others, and turns them black. Gives such objects the same
 * colour in red, green and blue; answers whether there were any.
 */
function keepColors(host: EngineHost, page: LoadedPage): boolean {
  const { m } = host
  const written = m.FPDF_LoadPage(page.docPtr, page.pageIdx)
  const lost = (read: typeof fillOf, object: number, copy: number) => {
    const color = read(host, object)
    return color?.some((value, i) => value !== read(host, copy)?.[i]) ? color : null
  }
  let changed = false
  objectsOf(host, page).forEach((object, k) => {
    const copy = m.FPDFPage_GetObject(written, k)
    const type = m.FPDFPageObj_GetType(object)
    if (!copy || (type !== OBJECT.text && type !== OBJECT.path)) return
    const fill = lost(fillOf, object, copy)
    const stroke = lost(strokeOf, object, copy)
    if (fill) m.FPDFPageObj_SetFillColor(object, ...fill)
    if (stroke) m.FPDFPageObj_SetStrokeColor(object, ...stroke)
    if (fill || stroke) changed = true
  })
  m.FPDF_ClosePage(written)
  return changed
}
