// Moving or stretching a comment: every point that its record holds goes through one function.
import type { Annot, EngineRect, Point } from '../../../engine/types'
import { fromE, normRect, toE } from '../../core/util'

/** A changed copy of the comment; `keepSize` moves its rectangle without stretching it. */
export function mapAnnot(annot: Annot, map: (point: Point) => Point, keepSize = false): Annot {
  const mapRect = (rect: EngineRect): EngineRect => {
    const { x, y, w, h } = fromE(rect)
    const a = map({ x, y })
    const b = map({ x: x + w, y: y + h })
    const moved = normRect(a.x, a.y, b.x, b.y)
    return toE(keepSize ? { ...moved, w, h } : moved)
  }
  const copy: Annot = { ...annot, rect: mapRect(annot.rect), modified: new Date() }
  if (annot.segmentRects) copy.segmentRects = annot.segmentRects.map(mapRect)
  if (annot.segmentCorners)
    copy.segmentCorners = annot.segmentCorners.map(corners => corners.map(map))
  if (annot.unrotatedRect) copy.unrotatedRect = mapRect(annot.unrotatedRect)
  if (annot.inkList) copy.inkList = annot.inkList.map(({ points }) => ({ points: points.map(map) }))
  if (annot.linePoints)
    copy.linePoints = { start: map(annot.linePoints.start), end: map(annot.linePoints.end) }
  if (annot.vertices) copy.vertices = annot.vertices.map(map)
  if (annot.calloutLine) copy.calloutLine = annot.calloutLine.map(map)
  return copy
}
