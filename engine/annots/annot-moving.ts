// Moving an annotation with the appearance stream that it has.

import { lookInto } from '../file/document-edit'
import { decimal, Ref } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { type Bounds, contains } from '../polygons'
import type { Annot, Point } from '../types'
import { changeAnnotDict } from './annot-dictionary'
import { changeAnnot } from './annotations'
import type { OpenAnnot } from './open-annot'
import type { Quad } from './stored-geometry'

/** The properties that say where an annotation is. */
export const GEOMETRY = new Set<keyof Annot>([
  'rect',
  'unrotatedRect',
  'segmentRects',
  'inkList',
  'linePoints',
  'vertices',
  'calloutLine'
])

const TOLERANCE = 0.001

/** How far all of its geometry has moved; null when its shape has changed. */
export function offsetBetween(from: Annot, to: Annot): Point | null {
  const offset = {
    x: to.rect.origin.x - from.rect.origin.x,
    y: to.rect.origin.y - from.rect.origin.y
  }
  const isShifted = (a: unknown, b: unknown, key: string): boolean => {
    if (typeof a === 'number' && typeof b === 'number')
      return Math.abs(b - a - (key === 'x' || key === 'y' ? offset[key] : 0)) < TOLERANCE
    if (!a || !b || typeof a !== 'object') return a === b
    const [before, after] = [a, b] as Record<string, unknown>[]
    return Object.keys({ ...before, ...after }).every(at => isShifted(before[at], after[at], at))
  }
  return [...GEOMETRY].every(key => isShifted(from[key], to[key], key)) ? offset : null
}

export const movedQuads = (quads: Quad[], by: Point) =>
  quads.map(quad => quad.map(({ x, y }) => ({ x: x + by.x, y: y + by.y })) as Quad)

/** Sets the /Rect; every reader fits the appearance stream into it. */
export function placeAnnot(
  doc: OpenDocument,
  page: number,
  { id: name, rect }: Pick<Annot, 'id' | 'rect'>
): void {
  const bounds = changeAnnot(doc, page, name, open => {
    const bounds = open.boundsFor(rect)
    if (widensAppearance(doc, open, bounds)) return bounds
    open.rect = rect
    return null
  })
  if (!bounds) return
  const { left, bottom, right, top } = bounds
  changeAnnotDict(doc, page, name, dict =>
    dict.set('Rect', [left, bottom, right, top].map(decimal))
  )
}

const hasSameSize = (a: Bounds, b: Bounds) =>
  Math.abs(a.right - a.left - b.right + b.left) < TOLERANCE &&
  Math.abs(a.top - a.bottom - b.top + b.bottom) < TOLERANCE

/**
 * Whether PDFium would write the new rectangle into the appearance stream, too, as its /BBox. It does so
 * whenever the rectangle holds the former one, and the drawing would no longer fill it.
 */
function widensAppearance(doc: OpenDocument, annot: OpenAnnot, bounds: Bounds): boolean {
  const num = doc.engine.m.EPDFAnnot_GetObjectNumber(annot.ptr)
  if (!annot.has('AP')) return false
  // A new one has the size that it was drawn in, wherever that was.
  if (!doc.engine.inUse?.isStored(num)) return !hasSameSize(bounds, annot.bounds)
  const box = lookInto(
    doc,
    file => {
      const normal = file.dict(file.dict(new Ref(num)).get('AP')).get('N')
      return file.box(file.dict(normal).get('BBox'))
    },
    true
  )
  return contains(bounds, box)
}
