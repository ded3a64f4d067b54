// Finds the places on a printed form's page where answers belong. Nothing is changed.
import { WIDGET } from '../../../common/annot-subtypes'
import { overlaps } from '../../../common/rects'
import { eachAnnot } from '../../annots/annotations'
import { pdfRectToPage } from '../../geometry'
import type { OpenDocument } from '../../open-document'
import type { Rect } from '../../types'
import { captionsOf, phrasesBetween } from './captions'
import { cellSpots } from './cell-blanks'
import { readDrawing } from './drawing'
import type { Blank } from './labels'
import { combSpots, lineSpots, underscoreSpots } from './line-blanks'
import { nameSpots } from './naming'
import { cellsOf, ruleLines } from './rules'
import type { Spot } from './spots'
import { readCells } from './table-headers'
import { circleSpots, circlesOf, inRows, squareSpots } from './tick-marks'

/** The places that have no field yet, row after row, which is the order to tab through them. */
export function findBlanks(doc: OpenDocument, page: number): Blank[] {
  const drawing = readDrawing(doc, page)
  const rules = ruleLines(drawing)
  const frames = cellsOf(drawing, rules)
  const circles = circlesOf(drawing)
  const marks = [...circleSpots(drawing, circles), ...squareSpots(drawing)]
  const lines = [
    ...combSpots(drawing, rules),
    ...underscoreSpots(drawing),
    ...lineSpots(drawing, rules, frames)
  ]
  // Most pages of most documents end here.
  if (!frames.length && !marks.length && !lines.length) return []
  const phrases = phrasesBetween(drawing.glyphs, rules, [...frames, ...circles])
  const cells = readCells(frames, drawing, phrases, marks)
  // Where two overlap, the surer kind comes first and stays.
  const found = [...marks, ...cellSpots(cells, drawing.w), ...lines]
  if (!found.length) return []
  const spots: Spot[] = []
  for (const spot of found) {
    const isSmall = Math.min(spot.rect.w, spot.rect.h) < 4
    if (!isSmall && !spots.some(({ rect }) => collides(rect, spot.rect))) spots.push(spot)
  }
  const captions = { all: captionsOf(phrases), rules, spots, pageWidth: drawing.w }
  // Places that have a field keep their captions from naming others.
  const taken = widgetRects(doc, page)
  const free = nameSpots(spots, captions, cells).filter(
    ({ rect }) => !taken.some(widget => collides(widget, rect))
  )
  return inRows(free, blank => blank.rect)
}

/** Places on lines that follow each other closely graze each other, and both are wanted. */
function collides(a: Rect, b: Rect): boolean {
  const graze = Math.min(a.h, b.h) / 4
  return overlaps(a, { x: b.x + 0.5, y: b.y + graze, w: b.w - 1, h: b.h - 2 * graze })
}

function widgetRects(doc: OpenDocument, page: number): Rect[] {
  const { m, mem } = doc.engine
  const geo = doc.geo(page)
  const rects: Rect[] = []
  mem.with(16, ptr =>
    eachAnnot(doc.engine, doc.forReading().docPtr, page, (annot, subtype) => {
      if (subtype !== WIDGET || !m.FPDFAnnot_GetRect(annot, ptr)) return
      const [left, top, right, bottom] = [0, 1, 2, 3].map(i => mem.f32(ptr, i))
      rects.push(pdfRectToPage(geo, left, bottom, right, top))
    })
  )
  return rects
}
