// Where an annotation is: in a record, points from the top left of the page as it shows; in the file, PDF
// user space. Everything that is stored goes through here, and so does everything that is read.

import { pageToPdf, pdfToPage } from '../geometry'
import { type Bounds, boundsOf, type Spot } from '../polygons'
import type { EngineRect, PageGeometry, Point } from '../types'

/** Upper left, upper right, lower left and lower right corner, along the text that it marks. */
export type Quad = [Point, Point, Point, Point]

export function storedPoint(geometry: PageGeometry, { x, y }: Point): Spot {
  return pageToPdf(geometry, x, y)
}

export function shownPoint(geometry: PageGeometry, [x, y]: Spot): Point {
  const [shownX, shownY] = pdfToPage(geometry, x, y)
  return { x: shownX, y: shownY }
}

export function storedBounds(geometry: PageGeometry, { origin, size }: EngineRect): Bounds {
  const { x, y } = origin
  return boundsOf([pageToPdf(geometry, x, y), pageToPdf(geometry, x + size.width, y + size.height)])
}

export function shownBounds(
  geometry: PageGeometry,
  { left, bottom, right, top }: Bounds
): EngineRect {
  return rectAround([shownPoint(geometry, [left, bottom]), shownPoint(geometry, [right, top])])
}

/** The smallest rectangle that holds these points, and `margin` on each side. */
export function rectAround(points: Point[], margin = 0): EngineRect {
  const { left, bottom, right, top } = boundsOf(points.map(({ x, y }): Spot => [x, y]))
  return {
    origin: { x: left - margin, y: bottom - margin },
    size: { width: right - left + 2 * margin, height: top - bottom + 2 * margin }
  }
}

export function cornersOf({ origin: { x, y }, size: { width, height } }: EngineRect): Quad {
  return [
    { x, y },
    { x: x + width, y },
    { x, y: y + height },
    { x: x + width, y: y + height }
  ]
}

/**
 * NoRotate annotations on a rotated page are shown beside their /Rect: viewers
 * rotate them about its upper-left corner in the file. This is the rectangle to store for one that is
 * to be shown in `rect`.
 */
export function storedRect({ origin, size }: EngineRect, turns: number): EngineRect {
  const odd = turns === 1 || turns === 3
  const [width, height] = odd ? [size.height, size.width] : [size.width, size.height]
  const x = turns === 1 || turns === 2 ? origin.x - width : origin.x
  const y = turns === 2 || turns === 3 ? origin.y - height : origin.y
  return { origin: { x, y }, size: { width, height } }
}

/** The inverse of `storedRect`. */
export function shownRect({ origin, size }: EngineRect, turns: number): EngineRect {
  const odd = turns === 1 || turns === 3
  const [width, height] = odd ? [size.height, size.width] : [size.width, size.height]
  const x = turns === 1 || turns === 2 ? origin.x + size.width : origin.x
  const y = turns === 2 || turns === 3 ? origin.y + size.height : origin.y
  return { origin: { x, y }, size: { width, height } }
}
