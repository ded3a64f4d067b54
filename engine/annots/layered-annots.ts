// Annotations on hidden layers. PDFium's layers hide page content only.
import { hiddenByLayers, type LayerUse } from '../document/layer-visibility'
import { readableFile } from '../file/document-edit'
import { Ref } from '../file/pdf-syntax'
import type { EngineHost } from '../host'

/** The annotation flag (ISO 32000-1, 12.5.3). */
const HIDDEN = 2

/** Runs `draw` while the page's annotations that a layer hides are hidden. */
export function withLayers(
  host: EngineHost,
  id: string,
  page: { index: number; ptr: number },
  use: LayerUse,
  draw: () => void
): void {
  const { m } = host
  const annots = Array.from({ length: m.FPDFPage_GetAnnotCount(page.ptr) }, (_, i) =>
    m.FPDFPage_GetAnnot(page.ptr, i)
  )
  try {
    const hidden = annots.some(annot => annot && m.FPDFAnnot_HasKey(annot, 'OC'))
      ? hiddenAnnots(host, id, page.index, use).flatMap(at => annots[at] || [])
      : []
    const flags = hidden.map(annot => m.FPDFAnnot_GetFlags(annot))
    hidden.forEach((annot, i) => void m.FPDFAnnot_SetFlags(annot, flags[i] | HIDDEN))
    try {
      draw()
    } finally {
      hidden.forEach((annot, i) => void m.FPDFAnnot_SetFlags(annot, flags[i]))
    }
  } finally {
    for (const annot of annots) if (annot) m.FPDFPage_CloseAnnot(annot)
  }
}

/** The annotations that layers hide, by their places in the page's /Annots. */
export function hiddenAnnots(host: EngineHost, id: string, page: number, use: LayerUse): number[] {
  const file = readableFile(host, id)
  const isHidden = hiddenByLayers(file, use)
  const { objectNumber = 0 } = host.page(id, page)
  const annots = file.list(file.dict(new Ref(objectNumber)).get('Annots'))
  return [...annots.keys()].filter(at => isHidden(file.dict(annots[at]).get('OC')))
}
