// What field detection looks at: a page's characters and the outlines of its paths, in page points.
import { apply, type Matrix, multiply } from '../../../common/matrix'
import { OBJECT } from '../../../common/page-objects'
import { bottomOf, holdsCentre, overlaps, rightOf, unionRects } from '../../../common/rects'
import { objectsOf } from '../../content/loaded-page'
import { eachDrawn } from '../../content/objects/drawn-objects'
import {
  drawModeOf,
  fillOf,
  matrixOf,
  type Rgba,
  strokeOf
} from '../../content/objects/object-reading'
import {
  BEZIER,
  LINE,
  type PathPoint,
  readPoints,
  subpathsOf
} from '../../content/objects/path-points'
import { withPage } from '../../content/page-edit'
import { pdfToPage } from '../../geometry'
import { type Glyph, readGlyphs } from '../../layout/glyphs'
import { turnedBox } from '../../layout/phrases'
import type { OpenDocument } from '../../open-document'
import type { PdfEngine } from '../../pdf-engine'
import type { PageGeometry, Point, Rect } from '../../types'

export interface Char extends Rect {
  ch: string
  cx: number
  cy: number
  size: number
}

/** One subpath: programs often draw all boxes of a page with a single path. */
export interface Shape {
  box: Rect
  stroked: boolean
  /** The number of Bézier curves. */
  curves: number
  /** The straight segments, closing ones included. */
  segments: [from: Point, to: Point][]
}

export interface Drawing {
  w: number
  h: number
  /** In reading order, without white space. */
  chars: Char[]
  glyphs: Glyph[]
  shapes: Shape[]
}

/** Longer paths are artwork, and so is a page with more shapes. */
const MOST_SEGMENTS = 4000
const MOST_SHAPES = 20_000

export function readDrawing(doc: OpenDocument, page: number): Drawing {
  const { engine } = doc
  const geo = doc.geo(page)
  const { w, h } = geo
  return withPage(doc, page, ctx => {
    if (!ctx.pagePtr) return { w, h, glyphs: [], chars: [], shapes: [] }
    const glyphs = readGlyphs(engine, ctx, geo)
    const shapes = readShapes(engine, objectsOf(engine, ctx), geo)
    return { w, h, glyphs, chars: glyphs.map(charOf), shapes }
  })
}

/** From the ascent to the descent of a usual font: many fonts state others than their letters have. */
function charOf({ text, x, w, base, angle, look: { size } }: Glyph): Char {
  const level = { x, y: base - 0.9 * size, w, h: 1.1 * size }
  const box = angle ? turnedBox(level, angle) : level
  const [cx, cy] = [box.x + box.w / 2, box.y + box.h / 2]
  // Spelt out: objects that are made by spreading are several times slower to read.
  return { x: box.x, y: box.y, w: box.w, h: box.h, ch: text, cx, cy, size }
}

const isInk = (color: Rgba | null) => !!color?.[3] && Math.min(...color.slice(0, 3)) < 253

function readShapes(engine: PdfEngine, objects: number[], geo: PageGeometry): Shape[] {
  const { m } = engine
  const shapes: Shape[] = []
  const tints: Rect[] = []
  const addPath = (path: number, matrix: Matrix) => {
    const count = m.FPDFPath_CountSegments(path)
    const mode = drawModeOf(engine, path)
    if (count > MOST_SEGMENTS || !mode) return
    const stroked = mode.stroke && isInk(strokeOf(engine, path))
    const tinted = mode.fill > 0 && isInk(fillOf(engine, path))
    const points = readPoints(engine, count, i => m.FPDFPath_GetPathSegment(path, i)).map(point => {
      const [x, y] = pdfToPage(geo, ...apply(matrix, point.x, point.y))
      return { ...point, x, y }
    })
    for (const subpath of subpathsOf(points)) {
      const shape = shapeOf(subpath, stroked)
      const { box } = shape
      // White shows only on a tint; word processors put it behind every line of text.
      if (stroked || tinted || tints.some(tint => overlaps(tint, box))) shapes.push(shape)
      if (tinted && Math.min(box.w, box.h) > 5) tints.push(box)
    }
  }
  eachDrawn(engine, objects, (object, type, outer) => {
    if (type === OBJECT.path && shapes.length <= MOST_SHAPES)
      addPath(object, multiply(matrixOf(engine, object), outer))
  })
  const sheet = { x: 0, y: 0, w: geo.w, h: geo.h }
  return shapes.length > MOST_SHAPES ? [] : shapes.filter(({ box }) => holdsCentre(sheet, box))
}

function shapeOf(points: PathPoint[], stroked: boolean): Shape {
  const segments: Shape['segments'] = []
  for (const [i, to] of points.entries()) {
    const from = points[i - 1]
    if (from && to.type === LINE && Math.hypot(to.x - from.x, to.y - from.y) > 0.1)
      segments.push([from, to])
  }
  const box = unionRects(points.map(({ x, y }) => ({ x, y, w: 0, h: 0 })))
  return { box, stroked, segments, curves: points.filter(({ type }) => type === BEZIER).length / 3 }
}

export function charsInside(chars: Char[], box: Rect, margin = 1): Char[] {
  const [left, right] = [box.x + margin, rightOf(box) - margin]
  const [top, bottom] = [box.y + margin, bottomOf(box) - margin]
  return chars.filter(({ cx, cy }) => cx > left && cx < right && cy > top && cy < bottom)
}

export const isLevelWith = (box: Rect, char: { y: number; h: number }): boolean =>
  Math.abs(char.y + char.h / 2 - box.y - box.h / 2) <= Math.max(box.h, char.h) / 2 + 2
