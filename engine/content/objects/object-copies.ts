// Copies page objects, to the same page or another, by repeating the operators of the originals.

import { invert, type Matrix, multiply } from '../../../common/matrix'
import { OBJECT } from '../../../common/page-objects'
import type { OpenDocument } from '../../open-document'
import type { PdfEngine } from '../../pdf-engine'
import { ContentRewriter, UNCHANGED } from '../content-rewriting'
import { transform } from '../graphics-state'
import { type LoadedPage, objectsOf, removeObject } from '../loaded-page'
import { openMarks } from '../page-content'
import { addToPage, withPage, writerFor } from '../page-edit'
import type { PageStream } from '../page-stream'
import { matches } from './object-changes'
import { pageMatrix } from './object-edits'
import { matrixOf } from './object-reading'

/** Copies objects onto a page, offset in page space; returns the indices of the copies. */
export function duplicateObjects(
  doc: OpenDocument,
  source: number,
  ks: number[],
  target: number,
  dx: number,
  dy: number
): { made: number[]; skipped: number } {
  const { engine } = doc
  // Through page space, as the two pages may differ in size, crop box and rotation.
  const shifted = multiply(invert(pageMatrix(doc.geo(source))), [1, 0, 0, 1, dx, dy])
  const matrix = multiply(shifted, pageMatrix(doc.geo(target)))
  const first = withPage(doc, target, page => objectsOf(engine, page).length)
  return withPage(doc, source, from => {
    const objects = objectsOf(engine, from)
    const present = [...new Set(ks)].sort((a, b) => a - b).filter(k => objects[k] !== undefined)
    const writer = present.length ? writerFor(doc) : null
    const copied = writer?.copy(source, target, stream =>
      operatorsFor(engine, from, stream, present, matrix)
    )
    const made = copied
      ? present
      : present.filter(k =>
          addToPage(doc, target, {}, inserter => {
            const form = objectAsForm(engine, inserter.docPtr, from, k)
            if (!form) return false
            engine.mem.withF32(matrix, ptr => engine.m.FPDFPageObj_TransformF(form, ptr))
            inserter.add(form)
            return true
          })
        )
    return { made: made.map((_, i) => first + i), skipped: present.length - made.length }
  })
}

/**
 * Operators that paint these objects again; null when our parse of the stream differs from
 * PDFium's.
 */
function operatorsFor(
  engine: PdfEngine,
  page: LoadedPage,
  stream: PageStream,
  ks: number[],
  matrix: Matrix
): string[] | null {
  const { content } = stream
  if (!matches(engine, page, content.objects)) return null
  const objects = objectsOf(engine, page)
  const rewriter = new ContentRewriter(content, {
    ...UNCHANGED,
    asForm: operators => stream.asForm(operators),
    originOf: k => matrixOf(engine, objects[k]).slice(4) as [number, number]
  })
  return ks.map(k => {
    // Optional content goes with the copy; a tag's marked-content identifier can't be used twice.
    const layers = openMarks(content.objects[k].mark).filter(({ start, end }) =>
      /^\/OC[\s/]/.test(content.text.slice(start, end))
    )
    const operators = rewriter.alone(k, layers)
    // A shading fills the whole clip, so its copy is wrapped in a form XObject.
    const isShading = content.objects[k].type === OBJECT.shading
    return `q ${transform(matrix)} ${isShading ? stream.asForm(operators) : operators} Q`
  })
}

/** A form XObject with one object of a page, as PDFium writes it; 0 when it can't be made. */
function objectAsForm(engine: PdfEngine, docPtr: number, from: LoadedPage, k: number): number {
  const { m, mem } = engine
  const single = m.FPDF_CreateNewDocument()
  let xobject = 0
  try {
    const isCopied = mem.withI32([from.pageIdx], ptr =>
      m.FPDF_ImportPagesByIndex(single, from.docPtr, ptr, 1, 0)
    )
    if (!isCopied) return 0
    const pagePtr = m.FPDF_LoadPage(single, 0)
    const copy = { pagePtr } as LoadedPage
    const all = objectsOf(engine, copy)
    for (const object of all.toReversed()) if (object !== all[k]) removeObject(engine, copy, object)
    const isWritten = m.FPDFPage_GenerateContent(pagePtr)
    m.FPDF_ClosePage(pagePtr)
    if (isWritten) xobject = m.FPDF_NewXObjectFromPage(docPtr, single, 0)
    return xobject ? m.FPDF_NewFormObjectFromXObject(xobject) : 0
  } finally {
    if (xobject) m.FPDF_CloseXObject(xobject)
    m.FPDF_CloseDocument(single)
  }
}
