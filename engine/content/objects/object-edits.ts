// Changing a page's own objects in place: hiding, deleting, moving, recolouring, restyling, stacking.

import { invert, type Matrix, meanScale, multiply } from '../../../common/matrix'
import { OBJECT } from '../../../common/page-objects'
import { parseHexColor } from '../../colour/hex-color'
import { pageToPdf } from '../../geometry'
import type { OpenDocument } from '../../open-document'
import type { PdfEngine } from '../../pdf-engine'
import { overlap } from '../../polygons'
import type { PageGeometry } from '../../types'
import type { PathStyle } from '../content-types'
import { type LoadedPage, moveObject, objectsAt, objectsOf, removeObject } from '../loaded-page'
import { editPage } from '../page-edit'
import { holdPage, releaseHold } from '../page-hold'
import { clipBounds } from './object-clips'
import {
  drawModeOf,
  fillOf,
  matrixOf,
  objectBounds,
  type Rgba,
  strokeOf,
  strokeWidthOf
} from './object-reading'
import { WINDING } from './path-points'

/** Hides objects from rendering while they are edited. Showing one again shows them all. */
export function setObjectsActive(
  doc: OpenDocument,
  page: number,
  ks: number[],
  active: boolean
): true {
  doc.page(page)
  for (const object of objectsAt(doc.engine, holdPage(doc, page), ks))
    doc.engine.m.FPDFPageObj_SetIsActive(object, active)
  if (active) releaseHold(doc, page)
  return true
}

export function deleteObjects(doc: OpenDocument, page: number, ks: number[]): true {
  // Hidden objects would be left out of the content that is written.
  releaseHold(doc, page)
  editPage(doc, page, ctx => {
    for (const object of objectsAt(doc.engine, ctx, new Set(ks)))
      removeObject(doc.engine, ctx, object)
  })
  return true
}

/** Applies a page-space matrix to the objects. Text stays in sight. */
export function transformObjects(
  doc: OpenDocument,
  page: number,
  ks: number[],
  matrix: Matrix
): true {
  const toPdf = pageMatrix(doc.geo(page))
  const pdfMatrix = multiply(multiply(invert(toPdf), matrix), toPdf)
  const { engine } = doc
  editPage(doc, page, ctx => {
    const objects = objectsAt(engine, ctx, new Set(ks))
    const covers = coversOf(engine, ctx, objects)
    for (const object of objects) moveObject(engine, ctx, object, pdfMatrix)
    const before = new Set(covers)
    const last = coversOf(engine, ctx, objects).findLast(cover => !before.has(cover))
    if (last !== undefined) paintAfter(engine, ctx, last, objects)
  })
  return true
}

/** How much of the height of a text must be hidden. */
const HIDDEN = 0.2

/** What is painted over the texts among these objects, as the boxes that many programs paint behind each line. */
function coversOf(engine: PdfEngine, page: LoadedPage, objects: number[]): number[] {
  const { m } = engine
  const all = objectsOf(engine, page)
  const own = new Set(objects)
  const texts = objects
    .filter(object => m.FPDFPageObj_GetType(object) === OBJECT.text)
    .map(object => ({ at: all.indexOf(object), box: objectBounds(engine, object) }))
  return all.filter((object, at) => {
    if (own.has(object) || !texts.some(text => text.at < at)) return false
    const type = m.FPDFPageObj_GetType(object)
    const isArea = type === OBJECT.path ? !!drawModeOf(engine, object)?.fill : type !== OBJECT.text
    if (!isArea) return false
    const clip = clipBounds(engine, object)
    const bounds = objectBounds(engine, object)
    const area = clip ? overlap(clip, bounds) : bounds
    return texts.some(({ at: under, box }) => {
      const { left, bottom, right, top } = overlap(area, box)
      return under < at && right - left > 1 && top - bottom > HIDDEN * (box.top - box.bottom)
    })
  })
}

/** Paints those of the objects that come before `cover` right after it. */
function paintAfter(engine: PdfEngine, page: LoadedPage, cover: number, objects: number[]): void {
  const { m } = engine
  const all = objectsOf(engine, page)
  const end = all.indexOf(cover)
  const own = new Set(objects)
  const early = all.slice(0, end).filter(object => own.has(object))
  for (const object of early) m.FPDFPage_RemoveObject(page.pagePtr, object)
  const from = end + 1 - early.length
  for (const [i, object] of early.entries())
    if (end + 1 === all.length) m.FPDFPage_InsertObject(page.pagePtr, object)
    else m.FPDFPage_InsertObjectAtIndex(page.pagePtr, object, from + i)
}

/** The matrix from page space to PDF space. */
export function pageMatrix(geo: PageGeometry): Matrix {
  const [e, f] = pageToPdf(geo, 0, 0)
  const [ax, ay] = pageToPdf(geo, 1, 0)
  const [cx, cy] = pageToPdf(geo, 0, 1)
  return [ax - e, ay - f, cx - e, cy - f, e, f]
}

/** Sets the constant alpha of the objects, from 0 (transparent) to 255 (opaque). */
export function setObjectsAlpha(
  doc: OpenDocument,
  page: number,
  ks: number[],
  alpha: number
): true {
  const { engine } = doc
  editPage(doc, page, ctx => {
    for (const object of objectsAt(engine, ctx, ks)) {
      const [r, g, b] = fillOf(engine, object) ?? [0, 0, 0]
      engine.m.FPDFPageObj_SetFillColor(object, r, g, b, alpha)
      const stroke = strokeOf(engine, object)
      if (stroke)
        engine.m.FPDFPageObj_SetStrokeColor(object, stroke[0], stroke[1], stroke[2], alpha)
    }
  })
  return true
}

export function setObjectsColor(
  doc: OpenDocument,
  page: number,
  ks: number[],
  color: string,
  stroke = false
): true {
  const { m } = doc.engine
  const set = stroke ? m.FPDFPageObj_SetStrokeColor : m.FPDFPageObj_SetFillColor
  editPage(doc, page, ctx => {
    for (const object of objectsAt(doc.engine, ctx, ks)) set(object, ...parseHexColor(color), 255)
  })
  return true
}

export function setPathStyle(
  doc: OpenDocument,
  page: number,
  ks: number[],
  style: PathStyle
): true {
  const { engine } = doc
  const { m, mem } = engine
  editPage(doc, page, ctx => {
    for (const path of objectsAt(engine, ctx, ks)) {
      if (m.FPDFPageObj_GetType(path) !== OBJECT.path) continue
      const mode = drawModeOf(engine, path) ?? { fill: 0, stroke: false }
      // A new colour keeps the opacity, unless nothing would be seen.
      const alphaOf = (color: Rgba | null) => color?.[3] || 255
      if (style.fill === null) mode.fill = 0
      else if (style.fill !== undefined) {
        m.FPDFPageObj_SetFillColor(
          path,
          ...parseHexColor(style.fill),
          alphaOf(fillOf(engine, path))
        )
        mode.fill ||= WINDING
      }
      if (style.stroke === null) mode.stroke = false
      else if (style.stroke !== undefined || style.width !== undefined) {
        const old = strokeOf(engine, path)
        const [r, g, b] = style.stroke ? parseHexColor(style.stroke) : (old ?? [0, 0, 0])
        m.FPDFPageObj_SetStrokeColor(path, r, g, b, alphaOf(old))
        // Line widths are in user space, which many producers scale by a tenth or less.
        const scale = meanScale(matrixOf(engine, path)) || 1
        const isNew = !mode.stroke && strokeWidthOf(engine, path) === 1
        if (style.width !== undefined || isNew || !(strokeWidthOf(engine, path) > 0))
          m.FPDFPageObj_SetStrokeWidth(path, (style.width ?? 1) / scale)
        mode.stroke = true
      }
      if (!mode.fill && !mode.stroke) {
        // A path that isn't painted at all would be gone from the page, and couldn't get a colour again.
        const [r, g, b] = strokeOf(engine, path) ?? [0, 0, 0]
        m.FPDFPageObj_SetStrokeColor(path, r, g, b, 0)
        mode.stroke = true
      }
      m.FPDFPath_SetDrawMode(path, mode.fill, mode.stroke)
      // A new draw mode alone doesn't count as a change that has to be written.
      mem.withF32([1, 0, 0, 1, 0, 0], ptr => m.FPDFPageObj_TransformF(path, ptr))
    }
  })
  return true
}

/** Changes the z-order: "front", "back", "forward", else backward. Returns the new indices. */
export function arrangeObjects(
  doc: OpenDocument,
  page: number,
  ks: number[],
  how: string
): number[] {
  const { engine } = doc
  const { m } = engine
  const sorted = [...new Set(ks)].sort((a, b) => a - b)
  return editPage(doc, page, ctx => {
    const all = objectsOf(engine, ctx)
    const present = sorted.filter(k => all[k] !== undefined)
    if (!present.length) return sorted
    const move = (object: number, index?: number) => {
      m.FPDFPage_RemoveObject(ctx.pagePtr, object)
      if (index === undefined) m.FPDFPage_InsertObject(ctx.pagePtr, object)
      else m.FPDFPage_InsertObjectAtIndex(ctx.pagePtr, object, index)
    }
    const group = present.map(k => all[k])
    const lowest = present[0]
    const highest = present[present.length - 1]
    const last = all.length - 1
    if (how === 'front') for (const object of group) move(object)
    else if (how === 'back') for (const object of group.toReversed()) move(object, 0)
    else if (how === 'forward') {
      if (highest < last) move(all[highest + 1], lowest)
    } else if (lowest > 0) move(all[lowest - 1], highest === last ? undefined : highest)
    const now = objectsOf(engine, ctx)
    return group.map(object => now.indexOf(object))
  })
}
