// Changes of a page's own content: made on the loaded page, then written to the file once.
import { OBJECT } from './content-types'
import type { EngineHost } from './host'
import type { PageContext } from './layer'
import { fillOf, strokeOf } from './object-reading'

/** Runs `use` on the page that is held for editing, or else on one from the page cache. */
export function withPage<T>(
  host: EngineHost,
  id: string,
  page: number,
  use: (ctx: PageContext) => T
): T {
  host.page(id, page)
  const held = host.st(id).hold.get(page)
  return held ? use(held) : host.ctx(id).borrowPage(page, use)
}

/** Changes a page's objects and writes its content. A failed change leaves no trace. */
export function editPage<T>(
  host: EngineHost,
  id: string,
  page: number,
  edit: (ctx: PageContext) => T
): T {
  return withPage(host, id, page, ctx => {
    let result: T
    try {
      result = edit(ctx)
    } catch (error) {
      // The next change would write what this one left half done: let the page be read again.
      if (!host.st(id).hold.has(page)) ctx.disposeImmediate()
      throw error
    }
    writeContent(host, ctx)
    resetTextPage(host, ctx)
    return result
  })
}

/** Pages whose colours have come through a first writing. */
const colorsKept = new WeakSet<PageContext>()

function writeContent(host: EngineHost, ctx: PageContext): void {
  const { m } = host
  const write = () => {
    if (!m.FPDFPage_GenerateContent(ctx.pagePtr))
      throw new Error('Vellumora could not write the page.')
  }
  write()
  if (colorsKept.has(ctx)) return
  colorsKept.add(ctx)
  if (keepColors(host, ctx)) write()
}

/**
 * PDFium can't write spot colours and some others, and turns them black. Gives such objects the same
 * colour in red, green and blue; answers whether there were any.
 */
function keepColors(host: EngineHost, ctx: PageContext): boolean {
  const { m } = host
  const written = m.FPDF_LoadPage(ctx.docPtr, ctx.pageIdx)
  const lost = (read: typeof fillOf, object: number, copy: number) => {
    const color = read(host, object)
    return color?.some((value, i) => value !== read(host, copy)?.[i]) ? color : null
  }
  let changed = false
  objectsOf(host, ctx).forEach((object, k) => {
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

/** Drops the page's text, so that the next request reads it from the objects as they are now. */
export function resetTextPage({ m }: EngineHost, ctx: PageContext): void {
  if (ctx.textPagePtr === undefined) return
  m.FPDFText_ClosePage(ctx.textPagePtr)
  ctx.textPagePtr = undefined
}

/** Shows every hidden object of the page again and lets the page go. */
export function releaseHold(host: EngineHost, id: string, page: number): void {
  const { hold } = host.st(id)
  const ctx = hold.get(page)
  if (!ctx) return
  for (const object of objectsOf(host, ctx)) host.m.FPDFPageObj_SetIsActive(object, true)
  resetTextPage(host, ctx)
  hold.delete(page)
  ctx.release()
}

/** PDFium's handles of all objects of the page, in order. */
export function objectsOf({ m }: EngineHost, { pagePtr }: PageContext): number[] {
  return Array.from({ length: m.FPDFPage_CountObjects(pagePtr) }, (_, k) =>
    m.FPDFPage_GetObject(pagePtr, k)
  )
}

/** The handles of these objects; indices without an object are passed over. */
export function objectsAt(host: EngineHost, ctx: PageContext, ks: Iterable<number>): number[] {
  const all = objectsOf(host, ctx)
  return Array.from(ks, k => all[k]).filter(object => object !== undefined)
}

/** Takes an object off the page for good. */
export function removeObject({ m }: EngineHost, { pagePtr }: PageContext, object: number): void {
  if (m.FPDFPage_RemoveObject(pagePtr, object)) m.FPDFPageObj_Destroy(object)
}
