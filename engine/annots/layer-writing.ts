// Stepping in before and after the engine layer writes an annotation.

import type { PdfDocumentObject, PdfPageObject } from '@embedpdf/models'
import type { WrappedPdfiumModule } from '@embedpdf/pdfium'
import type { EngineLayer } from '../layer'
import type { Annot } from '../types'

/**
 * Receives the page and record as the caller of this wrapper passed them, not as `before` changed
 * them.
 */
type Change = (doc: PdfDocumentObject, page: PdfPageObject, annot: Annot) => void

/** Wraps creating and changing: `before` may change the record, `after` sees what was written. */
export function aroundWriting(
  layer: EngineLayer,
  before: (page: PdfPageObject, annot: Annot, doc: PdfDocumentObject) => [PdfPageObject, Annot],
  after?: Change
): void {
  // Wrappers nest, because each call captures the methods as they stand. The one added last runs
  // its `before` first and its `after` last, so the order of the corrections matters.
  const { createPageAnnotation: create, updatePageAnnotation: update } = layer
  layer.createPageAnnotation = (doc, page, annot, source) => {
    const task = create.call(layer, doc, ...before(page, annot, doc), source)
    // The stage is read at once, so a task that reaches 1 only later gets no `after`.
    if (task.state.stage === 1) after?.(doc, page, annot)
    return task
  }
  layer.updatePageAnnotation = (doc, page, annot) => {
    const task = update.call(layer, doc, ...before(page, annot, doc))
    if (task.state.stage === 1) after?.(doc, page, annot)
    return task
  }
}

/**
 * The pointer is valid only during `use`, as it is closed afterwards. Without a document context
 * or an annotation named `annot.id`, `use` isn't run.
 */
export function withLayerAnnot(
  layer: EngineLayer,
  own: WrappedPdfiumModule,
  doc: PdfDocumentObject,
  page: PdfPageObject,
  annot: Annot,
  use: (ptr: number) => void
): void {
  layer.cache.getContext(doc.id)?.borrowPage(page.index, ({ pagePtr }) => {
    const ptr = layer.getAnnotationByName(pagePtr, annot.id)
    if (!ptr) return
    use(ptr)
    own.FPDFPage_CloseAnnot(ptr)
  })
}
