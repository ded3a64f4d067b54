// The appearance stream that PDFium makes up for an annotation without one.
import { TEXT_MARKUP } from '../../common/annot-subtypes'
import type { EngineHost } from '../host'
import { boundsOf, rectangle, type Spot } from '../polygons'

const NORMAL = 0
/** Around a drawing's points, for its line width and line endings. */
const ROOM = 72
const TOLERANCE = 2
const SIDES = ['left', 'top', 'right', 'bottom'] as const

/** Whether it has none, or one that was made up while the page was drawn and doesn't suit its /Rect. */
export function needsAppearance(host: EngineHost, annot: number): boolean {
  const { m } = host
  if (!m.EPDFAnnot_HasAppearanceStream(annot, NORMAL)) return true
  if (!m.FPDFAnnot_HasKey(annot, 'PDFIUM_HasGeneratedAP')) return false
  const isMarkup = TEXT_MARKUP.has(m.FPDFAnnot_GetSubtype(annot))
  const points = isMarkup ? quadPoints(host, annot) : drawnPoints(host, annot)
  if (!points.length) return false
  const rect = boundsOf(readPoints(host, 2, ptr => m.FPDFAnnot_GetRect(annot, ptr)))
  // Text markup is stretched to /Rect; a drawing only has to lie within it.
  const shown = boundsOf(isMarkup ? points : [...points, ...rectangle(rect)])
  return SIDES.some(side => Math.abs(shown[side] - rect[side]) > TOLERANCE)
}

/**
 * Viewers draw an annotation without an appearance on its points, whatever its /Rect. An appearance
 * stream is fitted and clipped to /Rect, so that has to hold them.
 */
export function generateAppearance(host: EngineHost, annot: number): void {
  const { m, mem } = host
  const isMarkup = TEXT_MARKUP.has(m.FPDFAnnot_GetSubtype(annot))
  const points = isMarkup ? quadPoints(host, annot) : drawnPoints(host, annot)
  if (points.length) {
    const { left, top, right, bottom } = boundsOf(points)
    const room = isMarkup ? 0 : ROOM
    const rect = [left - room, top + room, right + room, bottom - room]
    mem.withF32(rect, ptr => m.FPDFAnnot_SetRect(annot, ptr))
  }
  m.EPDFAnnot_GenerateAppearance(annot)
}

/** The points that `read` writes; none when it fails. */
function readPoints({ mem }: EngineHost, count: number, read: (ptr: number) => unknown): Spot[] {
  if (!count) return []
  return mem.with(8 * count, ptr =>
    read(ptr)
      ? Array.from(
          { length: count },
          (_, i): Spot => [mem.f32(ptr, 2 * i), mem.f32(ptr, 2 * i + 1)]
        )
      : []
  )
}

function quadPoints(host: EngineHost, annot: number): Spot[] {
  const { m } = host
  return Array.from({ length: m.FPDFAnnot_CountAttachmentPoints(annot) }, (_, at) =>
    readPoints(host, 4, ptr => m.FPDFAnnot_GetAttachmentPoints(annot, at, ptr))
  ).flat()
}

/** Of a line, a polygon, a polyline or ink. */
function drawnPoints(host: EngineHost, annot: number): Spot[] {
  const { m } = host
  const list = (get: (ptr: number, count: number) => number) => {
    const count = get(0, 0)
    return readPoints(host, count, ptr => get(ptr, count))
  }
  const strokes = Array.from({ length: m.FPDFAnnot_GetInkListCount(annot) }, (_, at) =>
    list((ptr, count) => m.FPDFAnnot_GetInkListPath(annot, at, ptr, count))
  )
  return [
    readPoints(host, 2, ptr => m.FPDFAnnot_GetLine(annot, ptr, ptr + 8)),
    list((ptr, count) => m.FPDFAnnot_GetVertices(annot, ptr, count)),
    ...strokes
  ].flat()
}
