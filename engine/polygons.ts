// Convex polygons: hulls, clipping and bounding boxes. Vertices go counter-clockwise, y upwards.
import { apply, type Matrix } from '../common/matrix'

export type Spot = [x: number, y: number]
export type Polygon = Spot[]

/** How far a point lies to the left of the line from a to b, times the line's length. */
export function leftOf(a: Spot, b: Spot, [x, y]: Spot): number {
  return (b[0] - a[0]) * (y - a[1]) - (b[1] - a[1]) * (x - a[0])
}

/** The convex hull (Andrew's monotone chain); empty when the points are collinear. */
export function hull(points: Spot[]): Polygon {
  const sorted = points.toSorted((a, b) => a[0] - b[0] || a[1] - b[1])
  const half = (list: Spot[]) => {
    const side: Spot[] = []
    for (const point of list) {
      while (side.length > 1 && leftOf(side[side.length - 2], side[side.length - 1], point) <= 0)
        side.pop()
      side.push(point)
    }
    return side.slice(0, -1)
  }
  const corners = [...half(sorted), ...half(sorted.reverse())]
  return corners.length > 2 ? corners : []
}

function areaOf(polygon: Polygon): number {
  return polygon.reduce((sum, [x, y], i) => {
    const [nextX, nextY] = polygon[(i + 1) % polygon.length]
    return sum + (x * nextY - nextX * y) / 2
  }, 0)
}

/** The polygon transformed by the matrix, still counter-clockwise. */
export function mapped(polygon: Polygon, matrix: Matrix): Polygon {
  const corners = polygon.map(([x, y]) => apply(matrix, x, y))
  return areaOf(corners) < 0 ? corners.reverse() : corners
}

/** Clips a polygon to a convex area (Sutherland-Hodgman). */
export function common(polygon: Polygon, area: Polygon): Polygon {
  let rest = polygon
  area.forEach((a, i) => {
    const b = area[(i + 1) % area.length]
    rest = rest.flatMap((point, k) => {
      const next = rest[(k + 1) % rest.length]
      const [here, there] = [leftOf(a, b, point), leftOf(a, b, next)]
      const kept = here >= 0 ? [point] : []
      return here >= 0 === there >= 0
        ? kept
        : [...kept, between(point, next, here / (here - there))]
    })
  })
  return rest
}

export function between([ax, ay]: Spot, [bx, by]: Spot, part: number): Spot {
  return [ax + (bx - ax) * part, ay + (by - ay) * part]
}

/** Which part of a polygon lies in any of these areas, from 0 to 1. */
export function coveredPart(polygon: Polygon, areas: Polygon[]): number {
  const whole = Math.abs(areaOf(polygon))
  if (!whole) return 0
  const bounds = boundsOf(polygon)
  const parts = areas.map(area =>
    meet(bounds, boundsOf(area)) ? Math.abs(areaOf(common(polygon, area))) / whole : 0
  )
  return Math.min(
    1,
    parts.reduce((sum, part) => sum + part, 0)
  )
}

export function isInside(area: Polygon, point: Spot): boolean {
  return area.every((a, i) => leftOf(a, area[(i + 1) % area.length], point) >= 0)
}

export interface Bounds {
  left: number
  bottom: number
  right: number
  top: number
}

export function boundsOf(points: Spot[]): Bounds {
  const bounds = { left: Infinity, bottom: Infinity, right: -Infinity, top: -Infinity }
  for (const [x, y] of points) include(bounds, x, y)
  return bounds
}

export function include(bounds: Bounds, x: number, y: number): void {
  if (x < bounds.left) bounds.left = x
  if (x > bounds.right) bounds.right = x
  if (y < bounds.bottom) bounds.bottom = y
  if (y > bounds.top) bounds.top = y
}

/** A little larger: straight lines along an axis have no area, and would meet nothing. */
export function grown({ left, bottom, right, top }: Bounds): Bounds {
  return { left: left - 1e-6, bottom: bottom - 1e-6, right: right + 1e-6, top: top + 1e-6 }
}

export function meet(a: Bounds, b: Bounds): boolean {
  return a.left < b.right && b.left < a.right && a.bottom < b.top && b.bottom < a.top
}

/** What two boxes have in common; its sides are the wrong way round where they don't meet. */
export function overlap(a: Bounds, b: Bounds): Bounds {
  return {
    left: Math.max(a.left, b.left),
    bottom: Math.max(a.bottom, b.bottom),
    right: Math.min(a.right, b.right),
    top: Math.min(a.top, b.top)
  }
}

export function contains(outer: Bounds, inner: Bounds): boolean {
  return (
    outer.left <= inner.left &&
    outer.right >= inner.right &&
    outer.bottom <= inner.bottom &&
    outer.top >= inner.top
  )
}

/** The corners of a rectangle, counter-clockwise. */
export function rectangle({ left, bottom, right, top }: Bounds): Polygon {
  return [
    [left, bottom],
    [right, bottom],
    [right, top],
    [left, top]
  ]
}
