// Which text objects of a page may not show, by what is quickly told of them. Only their pixels are looked at.
import { apply, IDENTITY, type Matrix, multiply } from '../../common/matrix'
import { OBJECT } from '../../common/page-objects'
import { holdsCentre, intersection, overlaps, unionRects } from '../../common/rects'
import { objectsOfForm } from '../content/loaded-page'
import { marksOf, nameOf } from '../content/marks'
import { drawModeOf, matrixOf } from '../content/objects/object-reading'
import { readableFile } from '../file/document-edit'
import type { LoadedFile } from '../file/loaded-file'
import type { OpenDocument } from '../open-document'
import type { PdfEngine } from '../pdf-engine'
import type { Rect } from '../types'

/**
 * Its text rendering mode paints nothing, it has about the colour of what lies behind it, or something else may hide
 * it: what covers it, a clipping path, a layer, or its size.
 */
export type Doubt = 'unpainted' | 'faint' | 'hidden'

interface Cover extends Rect {
  /** Red, green and blue; null for pictures and shadings, which have many colours. */
  color: number[] | null
}

/** Text rendering modes that paint nothing (ISO 32000-1, 9.3.6). */
const UNPAINTED = [3, 7]
/** Colours that differ by less in each component may be one to the eye, so the pixels decide. */
const LEAST_CONTRAST = 48
const WHITE = [255, 255, 255]
/** In points: nobody can read lower text, whose ink is no more than a hairline. */
export const LOWEST_TEXT = 0.8
/** In points: smaller things cover no text. */
export const LEAST_COVER = 3
/** A clipping path that leaves less of a text's width or of its height may hide letters. */
const [LEAST_WIDTH, LEAST_HEIGHT] = [0.9, 0.5]
/** The segments of a clipping path whose box is looked for. */
const MOST_SEGMENTS = 100

/** Opening the file for every page would take long; any change of its layers loads it anew. */
const layered = new WeakMap<LoadedFile, boolean>()

function mayHideLayers(doc: OpenDocument): boolean {
  const { loaded } = doc
  if (!layered.has(loaded)) layered.set(loaded, readableFile(doc).catalog.has('OCProperties'))
  return layered.get(loaded)!
}

/**
 * Boxes are in the page's user space: `sheet` is what shows of the page, and `covered` lies under comments. `images`
 * are the areas of the page's pictures.
 */
export function doubtfulTexts(
  doc: OpenDocument,
  objects: number[],
  sheet: Rect,
  covered: Rect[]
): { texts: Map<number, Doubt>; images: Rect[] } {
  const { engine } = doc
  const { m, mem } = engine
  const hasLayers = mayHideLayers(doc)
  const covers: Cover[] = []
  const images: Rect[] = []
  const doubtful = new Map<number, Doubt>()
  /** The other texts, as long as something may still cover them. */
  const clear: { object: number; box: Rect }[] = []
  const hideUnder = (area: Rect) => {
    for (const { object, box } of clear) if (overlaps(box, area)) doubtful.set(object, 'hidden')
  }
  mem.with(16, ptr => {
    const { boxOf, clipOf, fillOf, heightOf } = objectReader(engine, sheet, ptr)
    const isOnLayer = (object: number, outer: Matrix) =>
      outer !== IDENTITY || marksOf(engine, object).some(mark => nameOf(engine, mark) === 'OC')
    const doubtOf = (object: number, box: Rect | null, outer: Matrix): Doubt | null => {
      if (!box) return 'hidden'
      // Spaces alone have no box.
      if (!box.w || !box.h) return null
      if (UNPAINTED.includes(m.FPDFTextObj_GetTextRenderMode(object))) return 'unpainted'
      if (Math.min(box.w, box.h) < LOWEST_TEXT && heightOf(object, outer) < LOWEST_TEXT)
        return 'hidden'
      const color = fillOf(object)
      const paper = covers.findLast(cover => holdsCentre(cover, box))?.color ?? WHITE
      if (color && (color[3] < LEAST_CONTRAST || isFaint(color, paper))) return 'faint'
      if (hasLayers && isOnLayer(object, outer)) return 'hidden'
      const clip = clipOf(object, outer)
      const seen = clip && intersection(clip, box)
      const isWhole = seen && seen.w >= LEAST_WIDTH * box.w && seen.h >= LEAST_HEIGHT * box.h
      return isWhole ? null : 'hidden'
    }
    const visitText = (object: number, outer: Matrix) => {
      const box = boxOf(object, outer)
      const doubt = doubtOf(object, box, outer)
      if (doubt) doubtful.set(object, doubt)
      else clear.push({ object, box: box! })
    }
    /** Pictures, shadings and filled paths hide the text before them, and are the paper of what follows. */
    const visitCover = (object: number, type: number, outer: Matrix) => {
      const box = boxOf(object, outer)
      if (!box || box.w < LEAST_COVER || box.h < LEAST_COVER) return
      const isPath = type === OBJECT.path
      const fill = isPath && drawModeOf(engine, object)?.fill ? fillOf(object) : null
      if (isPath && !fill?.[3]) return
      const clip = clipOf(object, outer)
      const area = clip && intersection(box, clip)
      if (!area) return
      if (type === OBJECT.image) images.push(area)
      covers.push({ ...area, color: fill && fill[3] === 255 ? fill : null })
      hideUnder(area)
    }
    const visit = (object: number, outer: Matrix) => {
      if (m.FPDFPageObj_GetIsActive(object, ptr) && !mem.i32(ptr)) return
      const type = m.FPDFPageObj_GetType(object)
      if (type === OBJECT.text) visitText(object, outer)
      else if (type !== OBJECT.form) visitCover(object, type, outer)
      else {
        const matrix = multiply(matrixOf(engine, object), outer)
        for (const inner of objectsOfForm(engine, object)) visit(inner, matrix)
      }
    }
    for (const object of objects) visit(object, IDENTITY)
  })
  for (const area of covered) hideUnder(area)
  return { texts: doubtful, images }
}

const isFaint = (color: number[], on: number[]) =>
  [0, 1, 2].every(i => Math.abs(color[i] - on[i]) < LEAST_CONTRAST)

/**
 * Reads objects by way of 16 bytes at `ptr`. `outer` is the matrix of the forms around one. Numbers are read one by
 * one: this runs over every object of every page.
 */
function objectReader(engine: PdfEngine, sheet: Rect, ptr: number) {
  const { m, mem } = engine
  const onPage = (box: Rect, outer: Matrix) => (outer === IDENTITY ? box : mapped(box, outer))
  const boxOf = (object: number, outer: Matrix): Rect | null => {
    if (!m.FPDFPageObj_GetBounds(object, ptr, ptr + 4, ptr + 8, ptr + 12)) return null
    const [x, y] = [mem.f32(ptr), mem.f32(ptr, 1)]
    return onPage({ x, y, w: mem.f32(ptr, 2) - x, h: mem.f32(ptr, 3) - y }, outer)
  }
  const boxOfPath = (clip: number, path: number, count: number): Rect => {
    let [left, bottom, right, top] = [Infinity, Infinity, -Infinity, -Infinity]
    for (let i = 0; i < count; i++) {
      m.FPDFPathSegment_GetPoint(m.FPDFClipPath_GetPathSegment(clip, path, i), ptr, ptr + 4)
      const [x, y] = [mem.f32(ptr), mem.f32(ptr, 1)]
      left = Math.min(left, x)
      bottom = Math.min(bottom, y)
      right = Math.max(right, x)
      top = Math.max(top, y)
    }
    return { x: left, y: bottom, w: right - left, h: top - bottom }
  }
  /** What the clipping paths leave of the page; null for nothing. */
  const clipOf = (object: number, outer: Matrix): Rect | null => {
    const clip = m.FPDFPageObj_GetClipPath(object)
    let box: Rect | null = sheet
    for (let path = m.FPDFClipPath_CountPaths(clip) - 1; box && path >= 0; path--) {
      const count = m.FPDFClipPath_CountPathSegments(clip, path)
      if (count < 1 || count > MOST_SEGMENTS) continue
      box = intersection(box, onPage(boxOfPath(clip, path, count), outer))
    }
    return box
  }
  const fillOf = (object: number): number[] | null =>
    m.FPDFPageObj_GetFillColor(object, ptr, ptr + 4, ptr + 8, ptr + 12)
      ? [mem.u32(ptr), mem.u32(ptr, 1), mem.u32(ptr, 2), mem.u32(ptr, 3)]
      : null
  const heightOf = (text: number, outer: Matrix): number => {
    const [, , c, d] = multiply(matrixOf(engine, text), outer)
    return m.FPDFTextObj_GetFontSize(text, ptr) ? mem.f32(ptr) * Math.hypot(c, d) : 0
  }
  return { boxOf, clipOf, fillOf, heightOf }
}

function mapped({ x, y, w, h }: Rect, matrix: Matrix): Rect {
  const corners = [x, x + w].flatMap(px =>
    [y, y + h].map(py => {
      const [x, y] = apply(matrix, px, py)
      return { x, y, w: 0, h: 0 }
    })
  )
  return unionRects(corners)
}
