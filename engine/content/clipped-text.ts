// Text that a clipping path cuts off, such as a long address at the edge of its cell. What is hidden counts as standing at
// that edge: a mark over the rest of its word takes it along, and it covers nothing of the next cell.
import { OBJECT } from '../../common/page-objects'
import type { PdfEngine } from '../pdf-engine'
import type { Bounds } from '../polygons'
import { objectsOf } from './loaded-page'
import { clipBounds } from './objects/object-clips'

/** In points: what is hidden is as thin. */
const THIN = 0.5

/** The page's own text objects that reach beyond a clipping path, with its box. */
export function clippedTexts(
  engine: PdfEngine,
  page: { pagePtr: number },
  objects = objectsOf(engine, page)
): Map<number, Bounds> {
  const { m } = engine
  const clips = new Map<number, Bounds>()
  for (const object of objects) {
    if (m.FPDFPageObj_GetType(object) !== OBJECT.text) continue
    // PDFium forgets a clipping rectangle that leaves an object whole.
    const clip = clipBounds(engine, object)
    if (clip) clips.set(object, clip)
  }
  return clips
}

/** The part of a character's box that can be seen, or else its place at the edge. An empty path leaves no such place. */
export function shownPart(box: Bounds, clip: Bounds): Bounds {
  if (clip.left >= clip.right || clip.bottom >= clip.top) return box
  const [left, right] = within(box.left, box.right, clip.left, clip.right)
  const [bottom, top] = within(box.bottom, box.top, clip.bottom, clip.top)
  return { left, bottom, right, top }
}

function within(from: number, to: number, least: number, most: number): [number, number] {
  if (from >= most) return [Math.max(least, most - THIN), most]
  if (to <= least) return [least, Math.min(most, least + THIN)]
  return [Math.max(from, least), Math.min(to, most)]
}
