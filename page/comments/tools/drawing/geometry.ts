// The plane geometry of drawings: lengths, areas, bounds, and thinning a freehand stroke.
import type { Point, Rect } from '../../../../engine/types'
import { clamp, padRect } from '../../../core/util'
import { segmentDistance } from '../../../viewer/tools/comment-picking'

export const distance = (a: Point, b: Point): number => Math.hypot(b.x - a.x, b.y - a.y)

export function pathLength(points: Point[]): number {
  return points.slice(1).reduce((sum, point, i) => sum + distance(points[i]!, point), 0)
}

/** By the shoelace formula. */
export function polygonArea(points: Point[]): number {
  const twice = points.reduce((sum, a, i) => {
    const b = points[(i + 1) % points.length]!
    return sum + a.x * b.y - b.x * a.y
  }, 0)
  return Math.abs(twice) / 2
}

/** The angle at `corner` in degrees, from 0 to 180. */
export function angleAt(a: Point, corner: Point, c: Point): number {
  const direction = ({ x, y }: Point) => Math.atan2(y - corner.y, x - corner.x)
  const degrees = (Math.abs(direction(a) - direction(c)) * 180) / Math.PI
  return degrees > 180 ? 360 - degrees : degrees
}

export function boundsOf(points: Point[]): Rect {
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity]
  for (const { x, y } of points) {
    left = Math.min(left, x)
    top = Math.min(top, y)
    right = Math.max(right, x)
    bottom = Math.max(bottom, y)
  }
  return { x: left, y: top, w: right - left, h: bottom - top }
}

export function inkBounds(strokes: { points: Point[] }[], width: number): Rect {
  return padRect(boundsOf(strokes.flatMap(({ points }) => points)), width / 2 + 1)
}

/** The rectangle moved onto the page; one that is too large starts at the page's top left. */
export function ontoPage(rect: Rect, page: { w: number; h: number }): Rect {
  return {
    ...rect,
    x: clamp(rect.x, 0, Math.max(0, page.w - rect.w)),
    y: clamp(rect.y, 0, Math.max(0, page.h - rect.h))
  }
}

/**
 * Douglas–Peucker. Distances are taken to the segment, not to its line: a stroke that doubles back
 * on itself keeps its turning point.
 */
export function simplify(points: Point[], tolerance: number): Point[] {
  if (points.length < 3) return points
  const kept = new Set([0, points.length - 1])
  const ranges = [[0, points.length - 1]]
  while (ranges.length) {
    const [first, last] = ranges.pop()!
    let [farthest, most] = [-1, tolerance]
    for (let i = first + 1; i < last; i++) {
      const away = segmentDistance(points[i]!, points[first]!, points[last]!)
      if (away > most) [farthest, most] = [i, away]
    }
    if (farthest < 0) continue
    kept.add(farthest)
    ranges.push([first, farthest], [farthest, last])
  }
  return points.filter((_, i) => kept.has(i))
}

/** Whether two paths come closer than `reach` anywhere, also between their points. */
export function pathsMeet(one: Point[], other: Point[], reach: number): boolean {
  const others = segments(other)
  return segments(one).some(([a, b]) =>
    others.some(
      ([c, d]) =>
        (side(a, b, c) * side(a, b, d) < 0 && side(c, d, a) * side(c, d, b) < 0) ||
        segmentDistance(a, c, d) < reach ||
        segmentDistance(b, c, d) < reach ||
        segmentDistance(c, a, b) < reach ||
        segmentDistance(d, a, b) < reach
    )
  )
}

/** A single point counts as a segment without length. */
function segments(points: Point[]): [Point, Point][] {
  return points.map((point, i) => [points[Math.max(0, i - 1)]!, point])
}

/** Its sign tells on which side of the line from `a` to `b` the point lies. */
function side(a: Point, b: Point, point: Point): number {
  return (b.x - a.x) * (point.y - a.y) - (b.y - a.y) * (point.x - a.x)
}

/** The end of a line of the same length at the nearest multiple of 45 degrees. */
export function straightened(from: Point, to: Point): Point {
  const step = Math.PI / 4
  const angle = Math.round(Math.atan2(to.y - from.y, to.x - from.x) / step) * step
  const length = distance(from, to)
  return { x: from.x + length * Math.cos(angle), y: from.y + length * Math.sin(angle) }
}

/** The corner opposite `from` of a square that reaches as far as `to`. */
export function squared(from: Point, to: Point): Point {
  const length = Math.max(Math.abs(to.x - from.x), Math.abs(to.y - from.y))
  return {
    x: from.x + (to.x < from.x ? -length : length),
    y: from.y + (to.y < from.y ? -length : length)
  }
}
