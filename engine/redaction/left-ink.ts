// Whether something is still drawn under the boxes of a redaction, whatever the file's fonts say of their glyphs. The page
// is drawn without the boxes, and whatever has a shape there that ends within them was to go.
import { invert, type Matrix, multiply } from '../../common/matrix'
import { dropSpoilt, type LoadedPage, objectsOf } from '../content/loaded-page'
import { pageMatrix } from '../content/objects/object-edits'
import type { OpenDocument } from '../open-document'
import { boundsOf, isInside, mapped, type Polygon } from '../polygons'
import { copied, MATRIX_BYTES, paint } from '../reading/rendering'
import type { PagePixels } from '../types'

/** Pixels for each point. */
const SCALE = 2
const MOST_PIXELS = 8_000_000
/** How far from a box's edge it is blurred, in pixels. */
const EDGE = 2
/** From 0 to 255: how far ink differs from its paper, and from the other ink of one shape. */
const [CONTRAST, SAME_INK] = [24, 96]
/** The part of a shape that lies in the boxes, if it isn't only grazed by them. */
const MOSTLY = 0.8
/** In heights of a box. Dots, accents and commas of neighbours are smaller than letters. */
const LEAST_SIZE = 0.3

/** `boxes` are in user space; the page's last `count` objects paint them. */
export function drawsUnderBoxes(
  doc: OpenDocument,
  page: number,
  boxes: Polygon[],
  count: number
): boolean {
  const isEmpty = ({ pagePtr }: LoadedPage) => doc.engine.m.FPDFPage_CountObjects(pagePtr) <= count
  if (!boxes.length || doc.forReading().pageCache.borrow(page, isEmpty)) return false
  const geo = doc.geo(page)
  const drawing = drawnWithout(doc, page, count)
  const toPixels = multiply(invert(pageMatrix(geo)), [
    drawing.w / geo.w,
    0,
    0,
    drawing.h / geo.h,
    0,
    0
  ])
  return hasShapes(drawing, boxes, toPixels)
}

/**
 * In shades of grey, without the page's last objects and without its annotations. All of the page: PDFium leaves out what
 * lies beside the drawn area by what fonts say.
 */
function drawnWithout(doc: OpenDocument, page: number, count: number): PagePixels {
  const { engine } = doc
  const { m } = engine
  const { w, h } = doc.geo(page)
  const [area, scale] = [{ x: 0, y: 0, w, h }, Math.min(SCALE, Math.sqrt(MOST_PIXELS / (w * h)))]
  const ctx = doc.forReading().pageCache.acquire(page)
  try {
    for (const object of objectsOf(engine, ctx).slice(-count))
      m.FPDFPageObj_SetIsActive(object, false)
    return paint(
      engine,
      { area, scale, gray: true },
      (bitmap, matrix) =>
        m.FPDF_RenderPageBitmapWithMatrix(bitmap, ctx.pagePtr, matrix, matrix + MATRIX_BYTES, 0),
      copied
    )
  } finally {
    ctx.release()
    ctx.isSpoilt = true
    dropSpoilt(ctx)
  }
}

/** A box in pixels: the rows that it covers. */
interface Box {
  height: number
  /** The indices of its pixels. */
  pixels: number[]
}

function hasShapes({ w, h, data }: PagePixels, boxes: Polygon[], toPixels: Matrix): boolean {
  const covered = new Uint8Array(w * h)
  const all = boxes.map(box => pixelsIn(mapped(box, toPixels), w, h))
  for (const { pixels } of all) for (const at of pixels) covered[at] = 1
  // No arrays here: this runs for every pixel of the boxes.
  const isDeep = (at: number) =>
    !!covered[at - EDGE] &&
    !!covered[at + EDGE] &&
    !!covered[at - EDGE * w] &&
    !!covered[at + EDGE * w]
  const seen = new Uint8Array(w * h)
  return all.some(({ height, pixels }) => {
    const deep = pixels.filter(isDeep)
    const paper = mostCommon(deep.map(at => data[at]))
    return deep.some(at => {
      if (seen[at] || Math.abs(data[at] - paper) < CONTRAST) return false
      const shape = shapeFrom(at)
      return shape.size > LEAST_SIZE * height && shape.inside > MOSTLY * shape.pixels
    })

    /** What is drawn in one piece there. */
    function shapeFrom(start: number) {
      const shape = { inside: 0, pixels: 0, size: 0 }
      const extent = { left: w, top: h, right: 0, bottom: 0 }
      const open = [start]
      seen[start] = 1
      for (let at = open.pop(); at !== undefined; at = open.pop()) {
        const [x, y] = [at % w, Math.floor(at / w)]
        shape.pixels++
        shape.inside += covered[at]
        extent.left = Math.min(extent.left, x)
        extent.right = Math.max(extent.right, x + 1)
        extent.top = Math.min(extent.top, y)
        extent.bottom = Math.max(extent.bottom, y + 1)
        const next = [x ? at - 1 : at, x < w - 1 ? at + 1 : at, at - w, at + w]
        for (const near of next) {
          if (near < 0 || near >= data.length || seen[near]) continue
          const isInk = Math.abs(data[near] - paper) >= CONTRAST
          if (!isInk || Math.abs(data[near] - data[start]) > SAME_INK) continue
          seen[near] = 1
          open.push(near)
        }
      }
      shape.size = Math.max(extent.right - extent.left, extent.bottom - extent.top)
      return shape
    }
  })
}

function pixelsIn(box: Polygon, w: number, h: number): Box {
  const { left, bottom, right, top } = boundsOf(box)
  const pixels: number[] = []
  const [from, to] = [Math.max(0, Math.floor(left)), Math.min(w, Math.ceil(right))]
  for (let y = Math.max(0, Math.floor(bottom)); y < Math.min(h, top); y++) {
    const isIn = (x: number) => isInside(box, [x + 0.5, y + 0.5])
    // What lies between two pixels of the box is in it, too.
    const isWhole = isIn(from) && isIn(to - 1)
    for (let x = from; x < to; x++) if (isWhole || isIn(x)) pixels.push(y * w + x)
  }
  return { height: Math.min(right - left, top - bottom), pixels }
}

function mostCommon(shades: number[]): number {
  const counts = new Uint32Array(256)
  for (const shade of shades) counts[shade]++
  return counts.indexOf(Math.max(...counts))
}
