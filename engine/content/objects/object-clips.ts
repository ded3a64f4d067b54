// Clip paths of page objects: whether they cut something off.
import { apply } from '../../../common/matrix'
import type { PdfEngine } from '../../pdf-engine'
import { type Bounds, boundsOf, include, overlap, type Spot } from '../../polygons'
import { ContentScanner } from '../content-scanner'
import type { GraphicsState } from '../page-content'
import { objectBounds } from './object-reading'
import { readPoints } from './path-points'

/** Room for what rounding and thin lines make of a box. */
const SLACK = 0.5

/** Whether a clip path cuts something off the object, as far as boxes tell. */
export function isClipped(engine: PdfEngine, object: number): boolean {
  const { m } = engine
  const clip = m.FPDFPageObj_GetClipPath(object)
  const paths = m.FPDFClipPath_CountPaths(clip)
  if (paths < 1) return false
  const { left, bottom, right, top } = objectBounds(engine, object)
  for (let path = 0; path < paths; path++) {
    const points = readPoints(engine, m.FPDFClipPath_CountPathSegments(clip, path), i =>
      m.FPDFClipPath_GetPathSegment(clip, path, i)
    )
    const xs = points.map(point => point.x)
    const ys = points.map(point => point.y)
    const [x1, x2, y1, y2] = [Math.min(...xs), Math.max(...xs), Math.min(...ys), Math.max(...ys)]
    const isBox = points.every(({ x, y }) => (x === x1 || x === x2) && (y === y1 || y === y2))
    const isInside =
      x1 <= left + SLACK && x2 >= right - SLACK && y1 <= bottom + SLACK && y2 >= top - SLACK
    if (!isBox || !isInside) return true
  }
  return false
}

/** A longer path is a drawing, whose box says little. */
const MOST_POINTS = 100

/** The box that an object's clipping paths have in common; null for one without any. */
export function clipBounds(engine: PdfEngine, object: number): Bounds | null {
  const { m, mem } = engine
  const ptr = mem.scratch
  const clip = m.FPDFPageObj_GetClipPath(object)
  let bounds: Bounds | null = null
  for (let path = m.FPDFClipPath_CountPaths(clip) - 1; path >= 0; path--) {
    const count = m.FPDFClipPath_CountPathSegments(clip, path)
    if (count < 1 || count > MOST_POINTS) continue
    const box = boundsOf([])
    // Read one by one, for each text of a page.
    for (let i = 0; i < count; i++)
      if (m.FPDFPathSegment_GetPoint(m.FPDFClipPath_GetPathSegment(clip, path, i), ptr, ptr + 4))
        include(box, mem.f32(ptr), mem.f32(ptr, 1))
    bounds = bounds ? overlap(bounds, box) : box
  }
  return bounds
}

const EVERYWHERE: Bounds = { left: -Infinity, bottom: -Infinity, right: Infinity, top: Infinity }
const clipBoxes = new WeakMap<object, Bounds>()

/**
 * The box in PDF space that the clipping paths of a graphics state have in common. It is read from the
 * content stream, because PDFium forgets a clipping rectangle that cuts nothing off an object.
 */
export function clipBoxOf({ settings }: GraphicsState): Bounds {
  // Thousands of objects may share a long way back to the last clip.
  const unread = []
  let at = settings
  for (; at && !clipBoxes.has(at); at = at.before) unread.push(at)
  let box = at ? clipBoxes.get(at)! : EVERYWHERE
  for (const operation of unread.reverse()) {
    const { pathCtm, text } = operation
    if (pathCtm) {
      box = overlap(box, boundsOf(pointsOf(text).map(([x, y]) => apply(pathCtm, x, y))))
    }
    clipBoxes.set(operation, box)
  }
  return box
}

function pointsOf(path: string): Spot[] {
  const points: Spot[] = []
  const scan = new ContentScanner(path)
  while (scan.next()) {
    const operands = scan.numbers(scan.count)
    const [x, y, w, h] = operands
    if (scan.op === 're') points.push([x, y], [x + w, y], [x, y + h], [x + w, y + h])
    else if (/^[mlcvy]$/.test(scan.op))
      for (let i = 0; i + 1 < operands.length; i += 2) points.push([operands[i], operands[i + 1]])
  }
  return points
}

/** Whether the object reaches out of the clipping paths of this graphics state. */
export function leavesClip(engine: PdfEngine, object: number, state: GraphicsState): boolean {
  const clip = clipBoxOf(state)
  const { left, bottom, right, top } = objectBounds(engine, object)
  return left < clip.left || bottom < clip.bottom || right > clip.right || top > clip.top
}
