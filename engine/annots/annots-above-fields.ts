// Comments on top of form fields, such as a signature on its line. PDFium draws all fields above all
// other annotations, but whatever comes later in /Annots lies above (ISO 32000-1, 12.5.2).
import { POPUP, WIDGET } from '../../common/annot-subtypes'
import { overlaps } from '../../common/rects'
import type { PdfEngine } from '../pdf-engine'

const NORMAL = 0

/** Those of a page's annotations that lie on a field before them. */
export function annotsAboveFields(engine: PdfEngine, annots: number[]): number[] {
  const { m } = engine
  const fields: ReturnType<typeof rectOf>[] = []
  return annots.filter(annot => {
    const subtype = m.FPDFAnnot_GetSubtype(annot)
    if (subtype === WIDGET) fields.push(rectOf(engine, annot))
    if (subtype === WIDGET || subtype === POPUP || !fields.length) return false
    const rect = rectOf(engine, annot)
    return (
      fields.some(field => overlaps(field, rect)) && m.EPDFAnnot_HasAppearanceStream(annot, NORMAL)
    )
  })
}

function rectOf({ m, mem }: PdfEngine, annot: number) {
  return mem.with(16, ptr => {
    m.FPDFAnnot_GetRect(annot, ptr)
    const side = (at: number) => mem.f32(ptr, at)
    const [x, y] = [Math.min(side(0), side(2)), Math.min(side(1), side(3))]
    return { x, y, w: Math.abs(side(2) - side(0)), h: Math.abs(side(1) - side(3)) }
  })
}
