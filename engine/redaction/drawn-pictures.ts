// What the pictures of a page show, such as its scan, without all that is drawn beside them.
import { invert, type Matrix, multiply } from '../../common/matrix'
import { OBJECT } from '../../common/page-objects'
import { type LoadedPage, objectsOf } from '../content/loaded-page'
import { pageMatrix } from '../content/objects/object-edits'
import { pixelSizeOf } from '../content/objects/object-reading'
import { withPage } from '../content/page-edit'
import type { OpenDocument } from '../open-document'
import { type Bounds, boundsOf, mapped, type Polygon } from '../polygons'
import { copied, hideObjects, MATRIX_BYTES, paint, RGBA } from '../reading/rendering'
import { drawnImages } from '../scans/cleaning'
import { INVISIBLE } from '../text/text-layer'
import type { PagePixels } from '../types'

/** Pixels for each point: those of the image, but no more than these. */
const MOST_PIXELS = 400 / 72
/** How much of the page round the areas is drawn, in points. */
const AROUND = 60

/** A drawn part of a page, and the matrix from PDF user space to its pixels. */
export interface Drawing extends PagePixels {
  toPixels: Matrix
}

export function placesOn(doc: OpenDocument, page: number): Place[] {
  const { engine } = doc
  return withPage(doc, page, ctx =>
    Array.from(drawnImages(engine, objectsOf(engine, ctx))).flatMap(({ object, matrix }) => {
      const size = pixelSizeOf(engine, object)
      // Some programs draw rules and bands of colour as a single pixel.
      const isPicture = !size || Math.max(...size) > 1
      return isPicture ? { matrix, size: size ?? [1, 1] } : []
    })
  )
}

export const UNIT: Bounds = { left: 0, bottom: 0, right: 1, top: 1 }

export interface Place {
  matrix: Matrix
  size: number[]
}

/** Draws what pictures show round these areas, so that the largest images have their own pixels, or with so many for each point. */
export function drawPictures(
  doc: OpenDocument,
  page: number,
  areas: Polygon[],
  places: Place[],
  pixels?: number
): Drawing {
  const { engine } = doc
  const { m, mem } = engine
  const geo = doc.geo(page)
  const areaOf = ([a, b, c, d]: Matrix) => Math.abs(a * d - b * c)
  const [{ matrix }] = places.toSorted((a, b) => areaOf(b.matrix) - areaOf(a.matrix))
  // Some scans have their letters in a finer picture than the paper's.
  const finest = places
    .filter(place => 2 * areaOf(place.matrix) > areaOf(matrix))
    .map(({ matrix: [a, b], size }) => size[0] / Math.hypot(a, b))
  const scale = pixels ?? Math.min(MOST_PIXELS, Math.max(...finest))
  const toPage = invert(pageMatrix(geo))
  // PDFium draws images aside that are turned a little: they are drawn level.
  const [a, b] = multiply(matrix, toPage)
  const angle = Math.atan2(b, a)
  const tilt = angle - (Math.PI / 2) * Math.round(angle / (Math.PI / 2))
  const [cos, sin] = [Math.cos(tilt), Math.sin(tilt)]
  const level = multiply(toPage, [cos, -sin, sin, cos, 0, 0])
  const { left, bottom, right, top } = boundsOf(areas.flatMap(area => mapped(area, level)))
  const reach = AROUND
  const area = {
    x: left - reach,
    y: bottom - reach,
    w: right - left + 2 * reach,
    h: top - bottom + 2 * reach
  }
  const turned: Matrix = [cos, -sin, sin, cos, 0, 0]
  const render = (ctx: LoadedPage) => {
    const paintLevel = (bitmap: number, plain: number, sx: number, sy: number) =>
      mem.withF32(multiply(turned, [sx, 0, 0, sy, -area.x * sx, -area.y * sy]), at =>
        m.FPDF_RenderPageBitmapWithMatrix(bitmap, ctx.pagePtr, at, plain + MATRIX_BYTES, RGBA)
      )
    return paint(engine, { area, scale }, paintLevel, copied)
  }
  const others: number[] = [OBJECT.text, OBJECT.path, OBJECT.shading]
  // The page has to be loaded anew afterwards, which invisible text isn't worth.
  const hasOthers = withPage(doc, page, ctx =>
    objectsOf(engine, ctx).some(object => {
      const type = m.FPDFPageObj_GetType(object)
      if (type === OBJECT.text) return m.FPDFTextObj_GetTextRenderMode(object) !== INVISIBLE
      return type === OBJECT.form || others.includes(type)
    })
  )
  const showOthers = hasOthers ? hideObjects(doc, page, others) : undefined
  try {
    const pixels = withPage(doc, page, render)
    const [sx, sy] = [pixels.w / area.w, pixels.h / area.h]
    return { ...pixels, toPixels: multiply(level, [sx, 0, 0, sy, -area.x * sx, -area.y * sy]) }
  } finally {
    showOthers?.()
  }
}
