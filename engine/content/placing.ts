// Putting new objects on a page: where they stand, how they are turned, over or under what is there.

import type { Matrix } from '../../common/matrix'
import { parseHexColor } from '../colour/hex-color'
import { pageToPdf, textAxes } from '../geometry'
import type { PdfEngine } from '../pdf-engine'
import type { PageGeometry, Point, Rect } from '../types'
import type { Placement } from './content-types'
import type { LoadedPage } from './loaded-page'
import { markArtifact } from './marks'

/** Opacity from 0 to 1 as an alpha from 0 to 255; opaque when there is none. */
export function alphaOf(opacity: number | undefined): number {
  return Math.round(Math.min(1, Math.max(0, opacity ?? 1)) * 255)
}

/** Adds objects to a page: over everything, or `behind` it in the order they come. */
export class Inserter {
  /** How many objects were added. */
  count = 0

  constructor(
    private readonly engine: PdfEngine,
    private readonly ctx: Pick<LoadedPage, 'docPtr' | 'pagePtr'>,
    private readonly placement: Placement,
    /** The page object before which the new ones go. */
    private readonly beforeK = placement.behind ? 0 : undefined
  ) {}

  /** The PDFium document that the new objects must belong to. */
  get docPtr(): number {
    return this.ctx.docPtr
  }

  add(object: number): void {
    const { m } = this.engine
    const { mark } = this.placement
    if (mark) markArtifact(this.engine, this.ctx.docPtr, object, mark)
    if (this.beforeK === undefined) m.FPDFPage_InsertObject(this.ctx.pagePtr, object)
    else m.FPDFPage_InsertObjectAtIndex(this.ctx.pagePtr, object, this.beforeK + this.count)
    this.count++
  }
}

/** A point turned about another one by degrees, counter-clockwise as displayed. */
export function turn(point: Point, centre: Point, degrees: number): Point {
  const [sin, cos] = sinCos(degrees)
  const dx = point.x - centre.x
  const dy = point.y - centre.y
  return { x: centre.x + dx * cos + dy * sin, y: centre.y - dx * sin + dy * cos }
}

/** Exact for quarter turns, so that straight things stay straight. */
function sinCos(degrees: number): [number, number] {
  const radians = (degrees * Math.PI) / 180
  return degrees % 90
    ? [Math.sin(radians), Math.cos(radians)]
    : [Math.round(Math.sin(radians)), Math.round(Math.cos(radians))]
}

interface TextLook {
  color?: string
  alpha?: number
  /** Text render mode. */
  mode?: number
  angle?: number
  /** Horizontal scale. */
  sx?: number
}

/** The text matrix of a baseline that starts at the point, turned by degrees as displayed. */
export function textMatrix(geo: PageGeometry, { x, y }: Point, angle: number, sx = 1): Matrix {
  const [rightX, rightY, upX, upY] = textAxes(geo)
  const [sin, cos] = sinCos(angle)
  return [
    (cos * rightX + sin * upX) * sx,
    (cos * rightY + sin * upY) * sx,
    cos * upX - sin * rightX,
    cos * upY - sin * rightY,
    ...pageToPdf(geo, x, y)
  ]
}

/** Colours a text object and stands it on the baseline that starts at the point. */
export function placeText(
  { m, mem }: PdfEngine,
  geo: PageGeometry,
  object: number,
  origin: Point,
  { color, alpha = 255, mode = 0, angle = 0, sx = 1 }: TextLook
): void {
  const matrix = textMatrix(geo, origin, angle, sx)
  m.FPDFPageObj_SetFillColor(object, ...parseHexColor(color), alpha)
  if (mode) m.FPDFTextObj_SetTextRenderMode(object, mode)
  mem.withF32(matrix, ptr => m.FPDFPageObj_SetMatrix(object, ptr))
}

/** Maps the unit square onto the rectangle, turned about its centre. */
export function frameMatrix(geo: PageGeometry, { x, y, w, h }: Rect, angle = 0): Matrix {
  const centre = { x: x + w / 2, y: y + h / 2 }
  const corner = (cx: number, cy: number) => {
    const turned = turn({ x: cx, y: cy }, centre, angle)
    return pageToPdf(geo, turned.x, turned.y)
  }
  const [ox, oy] = corner(x, y + h)
  const [rx, ry] = corner(x + w, y + h)
  const [ux, uy] = corner(x, y)
  return [rx - ox, ry - oy, ux - ox, uy - oy, ox, oy]
}
