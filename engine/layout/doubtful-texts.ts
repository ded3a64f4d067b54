// Which text objects of a page may not show, by what is quickly told of them. Only their pixels are looked at.
import { IDENTITY, type Matrix, multiply } from '../../common/matrix'
import { OBJECT } from '../../common/page-objects'
import { holdsCentre, overlaps } from '../../common/rects'
import { marksOf, nameOf } from '../content/marks'
import { drawnBox, eachDrawn, shownBox } from '../content/objects/drawn-objects'
import { drawModeOf, fillOf, fontSizeOf, matrixOf } from '../content/objects/object-reading'
import { readableFile } from '../file/document-edit'
import type { LoadedFile } from '../file/loaded-file'
import type { OpenDocument } from '../open-document'
import type { PageGeometry, Rect } from '../types'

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

/** Opening the file for every page would take long; any change of its layers loads it anew. */
const layered = new WeakMap<LoadedFile, boolean>()

function mayHideLayers(doc: OpenDocument): boolean {
  const { loaded } = doc
  if (!layered.has(loaded)) layered.set(loaded, readableFile(doc).catalog.has('OCProperties'))
  return layered.get(loaded)!
}

/** `covered` lies under comments. `images` are the areas of the page's pictures. */
export function doubtfulTexts(
  doc: OpenDocument,
  objects: number[],
  geo: PageGeometry,
  covered: Rect[]
): { texts: Map<number, Doubt>; images: Rect[] } {
  const { engine } = doc
  const { m } = engine
  const hasLayers = mayHideLayers(doc)
  const covers: Cover[] = []
  const images: Rect[] = []
  const doubtful = new Map<number, Doubt>()
  /** The other texts, as long as something may still cover them. */
  const clear: { object: number; box: Rect }[] = []
  const hideUnder = (area: Rect) => {
    for (const { object, box } of clear) if (overlaps(box, area)) doubtful.set(object, 'hidden')
  }
  const isOnLayer = (object: number, outer: Matrix) =>
    outer !== IDENTITY || marksOf(engine, object).some(mark => nameOf(engine, mark) === 'OC')
  const heightOf = (text: number, outer: Matrix) => {
    const [, , c, d] = multiply(matrixOf(engine, text), outer)
    return fontSizeOf(engine, text, 0) * Math.hypot(c, d)
  }
  const doubtOf = (object: number, box: Rect, outer: Matrix): Doubt | null => {
    // Spaces alone have no box.
    if (!box.w || !box.h) return null
    if (UNPAINTED.includes(m.FPDFTextObj_GetTextRenderMode(object))) return 'unpainted'
    if (Math.min(box.w, box.h) < LOWEST_TEXT && heightOf(object, outer) < LOWEST_TEXT)
      return 'hidden'
    const color = fillOf(engine, object)
    const paper = covers.findLast(cover => holdsCentre(cover, box))?.color ?? WHITE
    if (color && (color[3] < LEAST_CONTRAST || isFaint(color, paper))) return 'faint'
    if (hasLayers && isOnLayer(object, outer)) return 'hidden'
    const seen = shownBox(engine, geo, object, outer)
    const isWhole = seen && seen.w >= LEAST_WIDTH * box.w && seen.h >= LEAST_HEIGHT * box.h
    return isWhole ? null : 'hidden'
  }
  /** Pictures, shadings and filled paths hide the text before them, and are the paper of what follows. */
  const addCover = (object: number, type: number, outer: Matrix) => {
    const isPath = type === OBJECT.path
    const fill = isPath && drawModeOf(engine, object)?.fill ? fillOf(engine, object) : null
    const area = isPath && !fill?.[3] ? null : shownBox(engine, geo, object, outer)
    if (!area) return
    if (type === OBJECT.image) images.push(area)
    covers.push({ ...area, color: fill && fill[3] === 255 ? fill : null })
    hideUnder(area)
  }
  eachDrawn(engine, objects, (object, type, outer) => {
    const box = drawnBox(engine, geo, object, outer)
    if (type === OBJECT.text) {
      const doubt = doubtOf(object, box, outer)
      if (doubt) doubtful.set(object, doubt)
      else clear.push({ object, box })
    } else if (Math.min(box.w, box.h) >= LEAST_COVER) addCover(object, type, outer)
  })
  for (const area of covered) hideUnder(area)
  return { texts: doubtful, images }
}

const isFaint = (color: number[], on: number[]) =>
  [0, 1, 2].every(i => Math.abs(color[i] - on[i]) < LEAST_CONTRAST)
