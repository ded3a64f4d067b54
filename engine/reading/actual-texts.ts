// Glyphs that read as an ActualText (ISO 32000-1, 14.9.4), such as a letter with its marks. PDFium gives such a
// text the place of one of its objects, says it again for each object that isn't the next on its line, and turns
// it around in right-to-left text.
import { apply, IDENTITY, invert, type Matrix, multiply } from '../../common/matrix'
import { OBJECT } from '../../common/page-objects'
import { objectsOf, objectsOfForm } from '../content/loaded-page'
import { marksOf, textParam } from '../content/marks'
import { fontSizeOf, matrixOf, objectBounds } from '../content/objects/object-reading'
import type { PdfEngine } from '../pdf-engine'
import { type Bounds, boundsOf, include, type Spot } from '../polygons'

export interface ActualText {
  text: string
  /** Around the cells of all its glyphs, in user space. */
  cell: Bounds
  /** Where its widest object begins. */
  origin: Spot
}

interface Span extends ActualText {
  width: number
  /** The direction of its baseline. */
  along: Spot
  /** Whether its glyphs stand on more than one line. */
  isBroken?: boolean
}

/** In ems, of fonts that state less than the height of their letters. */
const [ASCENT, DESCENT] = [1, -0.35]

/** In ems: hardly a letter has more room beside it. */
const SIDE_BEARING = 0.15

/** Forms may draw each other in circles. */
const MAX_DEPTH = 12

/** Whether forms draw text on the page. There, PDFium takes the place of an ActualText for one on the page itself. */
export function hasTextInForms(engine: PdfEngine, objects: number[]): boolean {
  const drawsText = (object: number, depth: number): boolean => {
    const type = engine.m.FPDFPageObj_GetType(object)
    if (type !== OBJECT.form) return depth > 0 && type === OBJECT.text
    return (
      depth < MAX_DEPTH && objectsOfForm(engine, object).some(inner => drawsText(inner, depth + 1))
    )
  }
  return objects.some(object => drawsText(object, 0))
}

/** The ActualText of each text object that stands in one. */
export function actualTexts(engine: PdfEngine, page: { pagePtr: number }): Map<number, ActualText> {
  /** What PDFium's marks say; null for those without an ActualText. */
  const said = new Map<number, string | null>()
  const spans = new Map<number, Span>()
  const texts = new Map<number, Span>()
  const textOf = (mark: number) => {
    let text = said.get(mark)
    if (text === undefined) {
      text = textParam(engine, mark, 'ActualText') ?? null
      said.set(mark, text)
    }
    return text
  }
  const walk = (objects: number[], outer: Matrix, depth: number) => {
    for (const object of objects) {
      const type = engine.m.FPDFPageObj_GetType(object)
      if (type === OBJECT.form && depth < MAX_DEPTH)
        walk(objectsOfForm(engine, object), multiply(matrixOf(engine, object), outer), depth + 1)
      if (type !== OBJECT.text) continue
      const mark = marksOf(engine, object).findLast(mark => textOf(mark) !== null)
      const text = mark && textOf(mark)?.trim()
      if (!text || !isOneCluster(text)) continue
      const placed = { text, ...placeOf(engine, object, outer) }
      const span = spans.get(mark)
      if (!span) spans.set(mark, placed)
      // InDesign puts a tab into the text of the letter behind it.
      else if (!span.width) Object.assign(span, placed)
      else if (placed.width) addTo(span, placed)
      texts.set(object, span ?? placed)
    }
  }
  walk(objectsOf(engine, page), IDENTITY, 0)
  for (const [object, { isBroken }] of texts) if (isBroken) texts.delete(object)
  return texts
}

/** Others are several words, whose text can't be shared out among their glyphs, hyphens and dots of leaders. */
const isOneCluster = (text: string) => /^[\p{L}\p{M}\p{N}\u200c\u200d]+$/u.test(text)

function placeOf(engine: PdfEngine, object: number, outer: Matrix) {
  const { m, mem } = engine
  const own = matrixOf(engine, object)
  const size = fontSizeOf(engine, object, 1)
  const font = m.FPDFTextObj_GetFont(object)
  const matrix = multiply(own, outer)
  const bounds = objectBounds(engine, object)
  const back = invert(own)
  const ink = boundsOf([
    apply(back, bounds.left, bounds.bottom),
    apply(back, bounds.right, bounds.top)
  ])
  // A letter's cell begins where the pen does, a little before its ink, and has as much room behind it.
  if (ink.left > 0 && ink.left < SIDE_BEARING * size) {
    ink.right += ink.left
    ink.left = 0
  }
  const [ascent, descent] = mem.with(8, ptr => {
    m.FPDFFont_GetAscent(font, size, ptr)
    m.FPDFFont_GetDescent(font, size, ptr + 4)
    const stated = [mem.f32(ptr), mem.f32(ptr, 1)]
    return Math.abs(stated[0] - stated[1]) >= Math.abs(size)
      ? stated
      : [ASCENT * size, DESCENT * size]
  })
  const heights = [ascent, descent, ink.top, ink.bottom]
  const [top, bottom] = [Math.max(...heights), Math.min(...heights)]
  const cell = boundsOf([apply(matrix, ink.left, bottom), apply(matrix, ink.right, top)])
  const origin: Spot = [matrix[4], matrix[5]]
  const along: Spot = [matrix[0], matrix[1]]
  return { cell, origin, along, width: ink.right - ink.left }
}

function addTo(span: Span, { cell, origin, width }: Omit<Span, 'text'>): void {
  const height = Math.max(span.cell.top - span.cell.bottom, cell.top - cell.bottom)
  const [x, y] = [origin[0] - span.origin[0], origin[1] - span.origin[1]]
  const [a, b] = span.along
  if (Math.abs(x * b - y * a) > (Math.hypot(a, b) * height) / 2) span.isBroken = true
  include(span.cell, cell.left, cell.bottom)
  include(span.cell, cell.right, cell.top)
  if (width > span.width) Object.assign(span, { origin, width })
}
