// Clip paths of page objects: whether they cut something off.
import type { EngineHost } from '../host'
import { type Bounds, boundsOf } from '../polygons'
import { readPoints } from './path-points'

/** Room for what rounding and thin lines make of a box. */
const SLACK = 0.5

/** Whether a clip path cuts something off the object, as far as boxes tell. */
export function isClipped(host: EngineHost, object: number): boolean {
  const { m, mem } = host
  const clip = m.FPDFPageObj_GetClipPath(object)
  const paths = m.FPDFClipPath_CountPaths(clip)
  if (paths < 1) return false
  const [left, bottom, right, top] = mem.with(16, ptr =>
    m.FPDFPageObj_GetBounds(object, ptr, ptr + 4, ptr + 8, ptr + 12)
      ? [0, 1, 2, 3].map(i => mem.f32(ptr, i))
      : []
  )
  for (let path = 0; path < paths; path++) {
    const points = readPoints(host, m.FPDFClipPath_CountPathSegments(clip, path), i =>
      m.FPDFClipPath_GetPathSegment(clip, path, i)
    )
    const xs = points.map(point => point.x)
    const ys = points.map(point => point.y)
    const [x1, x2, y1, y2] = [Math.min(...xs), Math.max(...xs), Math.min(...ys), Math.max(...ys)]
    const isBox = points.every(({ x, y }) => (x === x1 || x === x2) && (y === y1 || y === y2))
    const isInside =
      x1 <= left + SLACK && x2 >= right - SLACK && y1 <= bottom + SLACK && y2 >= top - SLACK
    if (!isBox || !isInside) return true
  }
  return false
}

/** The box in PDF space that all of an object's clipping paths have in common; null without any. */
export function clipBoxOf(host: EngineHost, object: number): Bounds | null {
  const { m } = host
  const clip = m.FPDFPageObj_GetClipPath(object)
  const boxes = Array.from({ length: m.FPDFClipPath_CountPaths(clip) }, (_, path) => {
    const points = readPoints(host, m.FPDFClipPath_CountPathSegments(clip, path), i =>
      m.FPDFClipPath_GetPathSegment(clip, path, i)
    )
    return boundsOf(points.map(({ x, y }) => [x, y]))
  })
  if (!boxes.length) return null
  const side = (key: keyof Bounds) => boxes.map(box => box[key])
  return {
    left: Math.max(...side('left')),
    bottom: Math.max(...side('bottom')),
    right: Math.min(...side('right')),
    top: Math.min(...side('top'))
  }
}
