// What a page draws, also within form XObjects, and where that shows.
import { apply, IDENTITY, type Matrix, multiply } from '../../../common/matrix'
import { OBJECT } from '../../../common/page-objects'
import { intersection } from '../../../common/rects'
import { pdfRectToPage } from '../../geometry'
import type { PdfEngine } from '../../pdf-engine'
import { type Bounds, boundsOf, rectangle } from '../../polygons'
import type { PageGeometry, Rect } from '../../types'
import { objectsOfForm } from '../loaded-page'
import { clipBounds } from './object-clips'
import { isActive, matrixOf, objectBounds } from './object-reading'

/** Visits the objects in the order in which they are drawn. `outer`: the matrix of the forms around one. */
export function eachDrawn(
  engine: PdfEngine,
  objects: number[],
  visit: (object: number, type: number, outer: Matrix) => void,
  outer = IDENTITY
): void {
  for (const object of objects) {
    if (!isActive(engine, object)) continue
    const type = engine.m.FPDFPageObj_GetType(object)
    if (type !== OBJECT.form) visit(object, type, outer)
    else {
      const matrix = multiply(matrixOf(engine, object), outer)
      eachDrawn(engine, objectsOfForm(engine, object), visit, matrix)
    }
  }
}

function onPage(geo: PageGeometry, box: Bounds, outer: Matrix): Rect {
  const { left, bottom, right, top } =
    outer === IDENTITY ? box : boundsOf(rectangle(box).map(([x, y]) => apply(outer, x, y)))
  return pdfRectToPage(geo, left, bottom, right, top)
}

/** Where an object would be without its clipping paths. */
export const drawnBox = (
  engine: PdfEngine,
  geo: PageGeometry,
  object: number,
  outer: Matrix
): Rect => onPage(geo, objectBounds(engine, object), outer)

/** What an object's clipping paths leave free: a box without an area for nothing, undefined without any path. */
export function clipOnPage(
  engine: PdfEngine,
  geo: PageGeometry,
  object: number,
  outer: Matrix
): Rect | undefined {
  const clip = clipBounds(engine, object)
  if (!clip) return undefined
  const [right, top] = [Math.max(clip.left, clip.right), Math.max(clip.bottom, clip.top)]
  return onPage(geo, { ...clip, right, top }, outer)
}

/** The part of an object's box that shows on the page; null for nothing. */
export function shownBox(
  engine: PdfEngine,
  geo: PageGeometry,
  object: number,
  outer: Matrix
): Rect | null {
  const sheet = { x: 0, y: 0, w: geo.w, h: geo.h }
  const box = intersection(sheet, drawnBox(engine, geo, object, outer))
  const clip = clipOnPage(engine, geo, object, outer)
  return box && clip ? intersection(box, clip) : box
}
