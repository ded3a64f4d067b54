// Which comment lies under a point.
import {
  CIRCLE,
  INK,
  LINE,
  LINK,
  POLYGON,
  POLYLINE,
  POPUP,
  REDACTION,
  SQUARE,
  TEXT_MARKUP,
  WIDGET
} from '../../../common/annot-subtypes'
import type { Annot, Point, Rect } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import { fromE, inRect } from '../../core/util'

/** Links, popups and form fields answer the pointer by themselves. */
const NOT_PICKABLE: ReadonlySet<number> = new Set([LINK, POPUP, WIDGET])
/** Pixels around a comment in which it still counts as hit. */
const TOLERANCE_PX = 4

function isReply(annot: Annot): boolean {
  return !!annot.inReplyToId
}

/** A locked comment can't be moved, restyled or deleted. */
export function isLocked({ flags }: Annot): boolean {
  return !!flags?.includes('locked')
}

export function isTextLocked(annot: Annot): boolean {
  return isLocked(annot) || !!annot.flags?.includes('lockedContents')
}

/** The selected comments of a page, in the order they were selected. */
export function selectedAnnots(doc: Doc, page: number): Annot[] {
  const { sel } = doc
  if (sel?.kind !== 'annots' || sel.page !== page) return []
  const annots = doc.cachedAnnots(page) ?? []
  return sel.ids.flatMap(id => annots.find(annot => annot.id === id) ?? [])
}

/** False for annotations that the file keeps off the screen. */
export function isShown({ flags, isOnHiddenLayer }: Annot): boolean {
  return (
    !isOnHiddenLayer &&
    !flags?.some(flag => flag === 'hidden' || flag === 'invisible' || flag === 'noView')
  )
}

/** The comments under a point, the topmost first, as far as the page's are known already. */
export function annotsAt(doc: Doc, page: number, x: number, y: number, ppp: number): Annot[] {
  return (doc.cachedAnnots(page) ?? [])
    .filter(
      annot =>
        !NOT_PICKABLE.has(annot.type) &&
        !isReply(annot) &&
        !annot.flags?.includes('hidden') &&
        !annot.isOnHiddenLayer &&
        hitAnnot(annot, x, y, TOLERANCE_PX / ppp)
    )
    .reverse()
}

export function hitAnnot(annot: Annot, x: number, y: number, tolerance: number): boolean {
  const rect = fromE(annot.rect)
  if (!inRect(rect, x, y, tolerance)) return false
  const width = annot.strokeWidth ?? 1
  const near = (a: Point, b: Point) => segmentDistance({ x, y }, a, b) <= tolerance + width
  const { type } = annot
  if (TEXT_MARKUP.has(type) || type === REDACTION) {
    const areas = annot.segmentRects?.length ? annot.segmentRects.map(fromE) : [rect]
    return areas.some(area => inRect(area, x, y, tolerance / 2))
  }
  if (type === INK) {
    return (annot.inkList ?? []).some(({ points }) =>
      points.length === 1
        ? segmentDistance({ x, y }, points[0]!, points[0]!) <= tolerance + 2
        : edges(points).some(([a, b]) => near(a, b))
    )
  }
  if (type === LINE && annot.linePoints) return near(annot.linePoints.start, annot.linePoints.end)
  if (type === POLYLINE && annot.vertices) return edges(annot.vertices).some(([a, b]) => near(a, b))
  if (isHollow(annot)) {
    // What lies inside an empty shape can be reached through it.
    const inside =
      rect.w > 4 * tolerance && rect.h > 4 * tolerance && inRect(rect, x, y, -2 * tolerance)
    if (!inside) return true
    if (type === CIRCLE) return ellipseDistance(rect, x, y) <= tolerance + width
    const corners = (type === POLYGON && annot.vertices) || []
    return edges([...corners, ...corners.slice(0, 1)]).some(([a, b]) => near(a, b))
  }
  return true
}

/** Roughly how far a point is from the outline of the ellipse in a rectangle. */
function ellipseDistance({ x, y, w, h }: Rect, px: number, py: number): number {
  const radius = Math.hypot((px - x - w / 2) / (w / 2), (py - y - h / 2) / (h / 2))
  return Math.abs(radius - 1) * Math.min(w / 2, h / 2)
}

/** An empty shape is picked by its outline alone. */
export function isHollow({ type, color }: Annot): boolean {
  const isShape = type === SQUARE || type === CIRCLE || type === POLYGON
  return isShape && (!color || color === 'transparent')
}

function edges(points: Point[]): [Point, Point][] {
  return points.slice(1).map((point, i) => [points[i]!, point])
}

/** The distance of a point from the nearest point between `a` and `b`. */
export function segmentDistance(point: Point, a: Point, b: Point): number {
  const dx = b.x - a.x
  const dy = b.y - a.y
  const length = dx * dx + dy * dy
  const along = length ? ((point.x - a.x) * dx + (point.y - a.y) * dy) / length : 0
  const t = Math.max(0, Math.min(1, along))
  return Math.hypot(point.x - a.x - t * dx, point.y - a.y - t * dy)
}
