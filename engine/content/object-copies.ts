// Copies of page objects, on the same page or on others, in the words that draw the originals.

import { pageToPdf } from '../geometry'
import type { EngineHost } from '../host'
import type { Matrix } from '../matrix'
import { ContentRewriter, UNCHANGED } from './content-rewriting'
import { transform } from './content-settings'
import { OBJECT } from './content-types'
import { type LoadedPage, objectsOf, removeObject } from './loaded-page'
import { matches } from './object-changes'
import { matrixOf } from './object-reading'
import type { PageDrawing } from './page-drawing'
import { addToPage, withPage, writerFor } from './page-edit'

/** Copies objects onto a page, moved by page-space points; answers where the copies are. */
export function duplicateObjects(
  host: EngineHost,
  id: string,
  source: number,
  ks: number[],
  target: number,
  dx: number,
  dy: number
): { made: number[]; skipped: number } {
  const geo = host.geo(id, target)
  const [ox, oy] = pageToPdf(geo, 0, 0)
  const [px, py] = pageToPdf(geo, dx, dy)
  const matrix: Matrix = [1, 0, 0, 1, px - ox, py - oy]
  const first = withPage(host, id, target, page => objectsOf(host, page).length)
  return withPage(host, id, source, from => {
    const objects = objectsOf(host, from)
    const present = [...new Set(ks)].sort((a, b) => a - b).filter(k => objects[k] !== undefined)
    const writer = present.length ? writerFor(host, id) : null
    const copied = writer?.copy(source, target, drawing =>
      wordsFor(host, from, drawing, present, matrix)
    )
    const made = copied
      ? present
      : present.filter(k =>
          addToPage(host, id, target, {}, inserter => {
            const form = objectAsForm(host, inserter.docPtr, from, k)
            if (!form) return false
            host.mem.withF32(matrix, ptr => host.m.FPDFPageObj_TransformF(form, ptr))
            inserter.add(form)
            return true
          })
        )
    return { made: made.map((_, i) => first + i), skipped: present.length - made.length }
  })
}

/** Words that draw these objects of a page once more; null when the content can't be taken apart. */
function wordsFor(
  host: EngineHost,
  page: LoadedPage,
  drawing: PageDrawing,
  ks: number[],
  matrix: Matrix
): string[] | null {
  const { content } = drawing
  if (!matches(host, page, content.parts)) return null
  const objects = objectsOf(host, page)
  const rewriter = new ContentRewriter(content, {
    ...UNCHANGED,
    asForm: words => drawing.asForm(words),
    originOf: k => matrixOf(host, objects[k]).slice(4) as [number, number]
  })
  return ks.map(k => {
    const words = rewriter.alone(k, [])
    // A shading fills all that its clip leaves free, so its copy is closed off.
    const isShading = content.parts[k].type === OBJECT.shading
    return `q ${transform(matrix)} ${isShading ? drawing.asForm(words) : words} Q`
  })
}

/** A form object that shows one object of a page where it was, as PDFium writes it; 0 when it can't be made. */
function objectAsForm(host: EngineHost, docPtr: number, from: LoadedPage, k: number): number {
  const { m, mem } = host
  const single = m.FPDF_CreateNewDocument()
  let xobject = 0
  try {
    const isCopied = mem.withI32([from.pageIdx], ptr =>
      m.FPDF_ImportPagesByIndex(single, from.docPtr, ptr, 1, 0)
    )
    if (!isCopied) return 0
    const pagePtr = m.FPDF_LoadPage(single, 0)
    const copy = { pagePtr } as LoadedPage
    const all = objectsOf(host, copy)
    for (const object of all.toReversed()) if (object !== all[k]) removeObject(host, copy, object)
    const isWritten = m.FPDFPage_GenerateContent(pagePtr)
    m.FPDF_ClosePage(pagePtr)
    if (isWritten) xobject = m.FPDF_NewXObjectFromPage(docPtr, single, 0)
    return xobject ? m.FPDF_NewFormObjectFromXObject(xobject) : 0
  } finally {
    if (xobject) m.FPDF_CloseXObject(xobject)
    m.FPDF_CloseDocument(single)
  }
}
