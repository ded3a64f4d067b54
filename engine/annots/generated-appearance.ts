// The appearance stream that PDFium makes up for an annotation without one.
import { TEXT_MARKUP } from '../../common/annot-subtypes'
import type { EngineHost } from '../host'
import { boundsOf, type Spot } from '../polygons'

export function generateAppearance(host: EngineHost, annot: number): void {
  if (TEXT_MARKUP.has(host.m.FPDFAnnot_GetSubtype(annot))) fitRectToQuads(host, annot)
  host.m.EPDFAnnot_GenerateAppearance(annot)
}

/** Viewers draw such text markup on its quad points, but an appearance stream is fitted to /Rect. */
function fitRectToQuads({ m, mem }: EngineHost, annot: number): void {
  const corners = Array.from({ length: m.FPDFAnnot_CountAttachmentPoints(annot) }, (_, at) =>
    mem.with(32, ptr => {
      m.FPDFAnnot_GetAttachmentPoints(annot, at, ptr)
      return [0, 2, 4, 6].map((i): Spot => [mem.f32(ptr, i), mem.f32(ptr, i + 1)])
    })
  ).flat()
  if (!corners.length) return
  const { left, top, right, bottom } = boundsOf(corners)
  mem.withF32([left, top, right, bottom], ptr => m.FPDFAnnot_SetRect(annot, ptr))
}
