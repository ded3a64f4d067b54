// Annotations on hidden layers. PDFium's layers hide page content only.
import { hiddenByLayers, type LayerUse } from '../document/layer-visibility'
import { readableFile } from '../file/document-edit'
import { Ref } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import type { PdfEngine } from '../pdf-engine'
import { showBareAnnots } from './generated-appearance'

/** The annotation flag (ISO 32000-1, 12.5.3). */
const HIDDEN = 2

/** Runs `draw` while the page's annotations that a layer hides are hidden, and all others can be seen. */
export function withLayers(
  doc: OpenDocument,
  page: { index: number; ptr: number },
  use: LayerUse,
  draw: () => void
): void {
  const { engine } = doc
  withAnnots(engine, page.ptr, annots => {
    const geometry = doc.geo(page.index)
    showBareAnnots(engine, { docPtr: doc.forReading().docPtr, page: page.index, geometry }, annots)
    const hidden = annots.some(annot => annot && engine.m.FPDFAnnot_HasKey(annot, 'OC'))
      ? hiddenAnnots(doc, page.index, use).flatMap(at => annots[at] || [])
      : []
    withHidden(engine, hidden, draw)
  })
}

/** Opens the page's annotations meanwhile; one that can't be read is 0. */
export function withAnnots(
  { m }: PdfEngine,
  pagePtr: number,
  use: (annots: number[]) => void
): void {
  const annots = Array.from({ length: m.FPDFPage_GetAnnotCount(pagePtr) }, (_, i) =>
    m.FPDFPage_GetAnnot(pagePtr, i)
  )
  try {
    use(annots)
  } finally {
    for (const annot of annots) if (annot) m.FPDFPage_CloseAnnot(annot)
  }
}

/** Runs `draw` while these annotations are hidden. */
export function withHidden({ m }: PdfEngine, annots: number[], draw: () => void): void {
  const flags = annots.map(annot => m.FPDFAnnot_GetFlags(annot))
  annots.forEach((annot, i) => void m.FPDFAnnot_SetFlags(annot, flags[i] | HIDDEN))
  try {
    draw()
  } finally {
    annots.forEach((annot, i) => void m.FPDFAnnot_SetFlags(annot, flags[i]))
  }
}

/** The annotations that layers hide, by their places in the page's /Annots. */
export function hiddenAnnots(doc: OpenDocument, page: number, use: LayerUse): number[] {
  const file = readableFile(doc)
  const isHidden = hiddenByLayers(file, use)
  const { objectNumber } = doc.page(page)
  const annots = file.list(file.dict(new Ref(objectNumber)).get('Annots'))
  return [...annots.keys()].filter(at => isHidden(file.dict(annots[at]).get('OC')))
}
