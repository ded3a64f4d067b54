// Where an annotation is: in a record, points from the top left of the page as it shows; in the file, PDF
// user space. Everything that is stored goes through here, and so does everything that is read.

import { pageToPdf, pdfToPage } from '../geometry'
import { type Bounds, boundsOf, type Spot } from '../polygons'
import type { EngineRect, PageGeometry, Point } from '../types'

/** Upper left, upper right, lower left and lower right corner, along the text that it marks. */
export type Quad = [Point, Point, Point, Point]

/**
 * The corners of the marked pieces of text, in whatever order a file has them. ISO 32000-1, 12.5.6.10 wants
 * them counterclockwise, most readers take them row by row, and scripts write either from the top or from the
 * bottom, to the left or column by column. Where they lie tells which is which.
 */
export function quadsAlongText(given: Quad[]): Quad[] {
  const runsLevel = isLevel(given)
  return given.map(quad => alongText(quad, runsLevel))
}

/** The pieces of a line are as high as each other, and of any length. */
function isLevel(quads: Quad[]): boolean {
  const sizes = quads.map(quad => rectAround(quad).size)
  const spread = (lengths: number[]) => 1 - Math.min(...lengths) / Math.max(...lengths) || 0
  const ofWidths = spread(sizes.map(({ width }) => width))
  const ofHeights = spread(sizes.map(({ height }) => height))
  if (Math.abs(ofWidths - ofHeights) > ALIKE) return ofWidths > ofHeights
  return sizes.every(({ width, height }) => width > height)
}

const ALIKE = 0.05

function alongText(given: Quad, runsLevel: boolean): Quad {
  const [a, b, ...rest] = given
  const isCircular = dot(between(a, b), between(rest[0], rest[1])) < 0
  const [c, d] = isCircular ? rest.toReversed() : rest
  const [along, down] = [between(a, b), between(a, c)]
  const beginsUpright = Math.abs(along.y) > Math.abs(along.x) && Math.abs(down.x) > Math.abs(down.y)
  if (beginsUpright && runsLevel) return alongText([a, c, b, d], false)
  // On the page as it shows, y grows downwards.
  if (along.x * down.y - along.y * down.x >= 0) return [a, b, c, d]
  return along.x < -Math.abs(along.y) ? [b, a, d, c] : [c, d, a, b]
}

const between = (from: Point, to: Point): Point => ({ x: to.x - from.x, y: to.y - from.y })
const dot = (a: Point, b: Point) => a.x * b.x + a.y * b.y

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
