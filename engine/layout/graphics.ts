// What a page draws besides text, sorted into rules, filled rectangles, images and artwork.

import type { Fill } from '../../common/layout/source-types'
import { apply, type Matrix, multiply } from '../../common/matrix'
import { OBJECT } from '../../common/page-objects'
import { holdsCentre, intersection, unionRects } from '../../common/rects'
import { hexColor } from '../colour/hex-color'
import { clipOnPage, eachDrawn, shownBox } from '../content/objects/drawn-objects'
import {
  drawModeOf,
  fillOf,
  matrixOf,
  pixelSizeOf,
  strokeOf
} from '../content/objects/object-reading'
import {
  BEZIER,
  EVEN_ODD,
  type PathPoint,
  readPoints,
  subpathsOf
} from '../content/objects/path-points'
import { pdfToPage } from '../geometry'
import type { PdfEngine } from '../pdf-engine'
import type { PageGeometry, Rect } from '../types'
import { type Corner, cornersOf, paintedBoxes } from './boxes'

interface PlacedImage extends Rect {
  /** Its own pixels per point. */
  scale: number
}

export interface Graphics {
  rules: Rect[]
  fills: Fill[]
  images: PlacedImage[]
  /** The boxes of curves, slanted lines and shadings. */
  artwork: Rect[]
  /** The boxes whose corners are round; they are among the rules or fills, too. */
  rounded: Rect[]
  /** The small squares in which people tick something. */
  squares: Rect[]
  /** The boxes filled with a shading, which are among the artwork, too. */
  shaded: Rect[]
}

export const noGraphics = (): Graphics => ({
  rules: [],
  fills: [],
  images: [],
  artwork: [],
  rounded: [],
  squares: [],
  shaded: []
})

/** A filled rectangle up to this thickness is a rule. */
const THICKEST_RULE = 3
const STRAIGHT = 0.5
/** A line that turns more often is a drawing, even with right angles. */
const MOST_CORNERS = 14
const BOX_SEGMENTS = 5
/** Of a path with curves. Browsers round a frame's corners in some 200 segments. */
const MOST_ROUNDING = 256
/** Longer paths are artwork, and so are the rules of a page that has more. */
const MOST_SEGMENTS = 4000
const MOST_RULES = 20_000

export function readGraphics(engine: PdfEngine, objects: number[], geo: PageGeometry): Graphics {
  const { m } = engine
  const graphics = noGraphics()
  const onPage = (points: PathPoint[], matrix: Matrix) =>
    points.map(point => {
      const [x, y] = pdfToPage(geo, ...apply(matrix, point.x, point.y))
      return { ...point, x, y, w: 0, h: 0 }
    })
  /** Whether what an object shows is a box: a clipping path may make it a pie's slice. */
  const isInBox = (object: number) => {
    const clip = m.FPDFPageObj_GetClipPath(object)
    const counts = Array.from({ length: Math.max(0, m.FPDFClipPath_CountPaths(clip)) }, (_, path) =>
      m.FPDFClipPath_CountPathSegments(clip, path)
    )
    return counts.every(count => count <= BOX_SEGMENTS)
  }
  /** White lines part the cells of a heading that is dark. In a form, they are the frames of its fields. */
  const isOnDark = (line: Rect) => {
    const below = graphics.fills.findLast(fill => holdsCentre(fill, line))
    return !!below && isDark(below.color)
  }
  /** Answers false for a path that is more than rules and rectangles. */
  const addStraight = (path: number, outer: Matrix): boolean => {
    const count = m.FPDFPath_CountSegments(path)
    if (count > MOST_SEGMENTS || graphics.rules.length > MOST_RULES) return false
    const points = readPoints(engine, count, i => m.FPDFPath_GetPathSegment(path, i))
    const isRounded = points.some(({ type }) => type === BEZIER)
    if (count > MOST_ROUNDING && isRounded) return false
    const subpaths = straightSubpaths(onPage(points, multiply(matrixOf(engine, path), outer)))
    if (!subpaths) return false
    const boxes = subpaths.map(subpath => unionRects(subpath))
    if (isRounded) graphics.rounded.push(...boxes)
    const mode = drawModeOf(engine, path)
    const stroke = mode?.stroke ? strokeOf(engine, path) : null
    if (stroke?.[3]) {
      const edges = subpaths.flatMap(edgesOf)
      const isWhite = hexColor(stroke) === '#ffffff'
      graphics.rules.push(...(isWhite ? edges.filter(isOnDark) : edges).flatMap(asRule))
      if (!isWhite) graphics.squares.push(...boxes.filter(isTickBox))
    }
    const fill = mode?.fill ? fillOf(engine, path) : null
    if (!fill?.[3]) return true
    // As it looks on white paper.
    const color = hexColor(fill.slice(0, 3).map(v => 255 - ((255 - v) * fill[3]) / 255)).slice(1)
    const clip = clipOnPage(engine, geo, path, outer)
    for (const painted of paintedBoxes(subpaths, mode?.fill === EVEN_ODD)) {
      // Some programs draw a line as a high box that a clipping path cuts down to it.
      const box = clip ? intersection(clip, painted) : painted
      if (box && Math.min(box.w, box.h) > THICKEST_RULE) graphics.fills.push({ ...box, color })
      else if (box && (color !== 'ffffff' || isOnDark(box))) graphics.rules.push(...asRule(box))
    }
    return true
  }
  eachDrawn(engine, objects, (object, type, outer) => {
    if (type === OBJECT.text || (type === OBJECT.path && addStraight(object, outer))) return
    const box = shownBox(engine, geo, object, outer)
    if (!box) return
    if (type === OBJECT.shading && isInBox(object)) graphics.shaded.push(box)
    if (type !== OBJECT.image) return void graphics.artwork.push(box)
    const [a, b] = multiply(matrixOf(engine, object), outer)
    const scale = (pixelSizeOf(engine, object)?.[0] ?? 0) / Math.hypot(a, b)
    graphics.images.push({ ...box, scale })
  })
  return graphics
}

/** The corners of a path that has only level and upright edges; null for any other. */
function straightSubpaths(points: Corner[]): Corner[][] | null {
  const subpaths = subpathsOf(points).map(cornersOf)
  const isStraight = (corners: Corner[] | null) =>
    !!corners &&
    corners.length <= MOST_CORNERS &&
    edgesOf(corners).every(({ w, h }) => Math.min(w, h) <= STRAIGHT)
  return subpaths.every(isStraight) ? (subpaths as Corner[][]) : null
}

/** Up to this mean of a colour's components, white can be read on it. */
const LIGHTEST = 160

const isDark = (color: string) =>
  [0, 2, 4].reduce((sum, at) => sum + Number.parseInt(color.slice(at, at + 2), 16), 0) <
  3 * LIGHTEST

const isTickBox = ({ w, h }: Rect) => w > 5 && w < 15 && Math.abs(w - h) < 0.15 * w

const edgesOf = (corners: Corner[]) => corners.slice(1).map((to, i) => unionRects([corners[i], to]))

function asRule({ x, y, w, h }: Rect): Rect[] {
  if (Math.max(w, h) < 2) return []
  return [w > h ? { x, y: y + h / 2, w, h: 0 } : { x: x + w / 2, y, w: 0, h }]
}
