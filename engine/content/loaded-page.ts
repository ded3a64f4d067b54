// The objects of a loaded page, and writing its content from them.

import { type Matrix, multiply } from '../../common/matrix'
import { OBJECT } from '../../common/page-objects'
import type { CachedPage } from '../pages/page-cache'
import type { PdfEngine } from '../pdf-engine'
import { isClipped } from './objects/object-clips'
import { fillOf, strokeOf } from './objects/object-reading'

export type LoadedPage = Pick<
  CachedPage,
  'docPtr' | 'pageIdx' | 'pagePtr' | 'textPagePtr' | 'getTextPage'
> & { edits?: PageEdits }

/** What is done to a page's objects and can't be read from them afterwards. */
export interface PageEdits {
  /** The clipping paths around an object move with it, unless `clipsStay`. */
  moved: Map<number, { matrix: Matrix; wasClipped: boolean; clipsStay?: boolean }>
  /**
   * Objects that need new operators, mapped to the object whose graphics state they take
   * over.
   */
  redrawn: Map<number, number>
  /** Removed objects are destroyed after the edit, so that no new object reuses their handles. */
  removed: number[]
}

/** PDFium's handles of all objects of the page, in order. */
export function objectsOf(
  { m }: PdfEngine,
  { pagePtr }: Pick<LoadedPage, 'pagePtr'>,
  from = 0,
  to = Number.POSITIVE_INFINITY
): number[] {
  const end = Math.min(to, m.FPDFPage_CountObjects(pagePtr))
  return Array.from({ length: Math.max(0, end - from) }, (_, i) =>
    m.FPDFPage_GetObject(pagePtr, from + i)
  )
}

export function objectsOfForm({ m }: PdfEngine, form: number): number[] {
  return Array.from({ length: m.FPDFFormObj_CountObjects(form) }, (_, k) =>
    m.FPDFFormObj_GetObject(form, k)
  )
}

/** The handles of these objects; indices without an object are passed over. */
export function objectsAt(engine: PdfEngine, page: LoadedPage, ks: Iterable<number>): number[] {
  const all = objectsOf(engine, page)
  return Array.from(ks, k => all[k]).filter(object => object !== undefined)
}

/** Takes an object off the page for good. */
export function removeObject(
  { m }: PdfEngine,
  { pagePtr, edits }: LoadedPage,
  object: number
): void {
  if (!m.FPDFPage_RemoveObject(pagePtr, object)) return
  if (edits) edits.removed.push(object)
  else m.FPDFPageObj_Destroy(object)
}

/** Moves an object in PDF space. */
export function moveObject(
  engine: PdfEngine,
  { edits }: LoadedPage,
  object: number,
  matrix: Matrix,
  clipsStay = false
): void {
  const before = edits?.moved.get(object)
  edits?.moved.set(object, {
    matrix: before ? multiply(before.matrix, matrix) : matrix,
    wasClipped: before?.wasClipped ?? isClipped(engine, object),
    clipsStay
  })
  engine.mem.withF32(matrix, ptr => engine.m.FPDFPageObj_TransformF(object, ptr))
}

/** Exchanges the characters of a text object on the page. */
export function changeText(
  { m, mem }: PdfEngine,
  { edits }: LoadedPage,
  object: number,
  text: string
): void {
  mem.withUtf16(text, ptr => m.FPDFText_SetText(object, ptr))
  edits?.redrawn.set(object, object)
}

/** Closes a spoilt page, unless someone still uses it: withPage sees to that one. */
export function dropSpoilt(page: CachedPage): void {
  if (page.isSpoilt && !page.isInUse) page.close()
}

/** Closes the cached text page, so that the next request extracts the text of the current objects. */
export function resetTextPage({ m }: PdfEngine, page: LoadedPage): void {
  if (page.textPagePtr === undefined) return
  m.FPDFText_ClosePage(page.textPagePtr)
  page.textPagePtr = undefined
}

/** Pages on which `keepColors` has already run. */
const colorsKept = new WeakSet<LoadedPage>()

/** Has PDFium regenerate the page's content stream from its objects. */
export function writeContent(engine: PdfEngine, page: LoadedPage): void {
  const { m } = engine
  const write = () => {
    if (!m.FPDFPage_GenerateContent(page.pagePtr))
      throw new Error('Vellumora could not write the page.')
  }
  write()
  if (colorsKept.has(page)) return
  colorsKept.add(page)
  if (keepColors(engine, page)) write()
}

/**
 * PDFium can't write Separation and some other colour spaces, and turns them black. Gives such
 * objects the same colour in DeviceRGB; returns whether there were any.
 */
function keepColors(engine: PdfEngine, page: LoadedPage): boolean {
  const { m } = engine
  const written = m.FPDF_LoadPage(page.docPtr, page.pageIdx)
  const lost = (read: typeof fillOf, object: number, copy: number) => {
    const color = read(engine, object)
    return color?.some((value, i) => value !== read(engine, copy)?.[i]) ? color : null
  }
  let changed = false
  objectsOf(engine, page).forEach((object, k) => {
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
