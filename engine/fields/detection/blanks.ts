// Finds the places on a printed form's page where answers belong. Nothing is changed.
import { overlaps } from '../../../common/rects'
import type { EngineHost } from '../../host'
import type { Rect } from '../../types'
import { widgetRect } from '../form-logic'
import { openForm } from '../open-form'
import { cellBlanks } from './cell-blanks'
import { readDrawing } from './drawing'
import type { Blank } from './labels'
import { combBlanks, lineBlanks, underscoreBlanks } from './line-blanks'
import { cellsOf, ruleLines } from './rules'
import { circleBlanks, inRows, squareBlanks } from './tick-marks'

/** The places that have no field yet, row after row, which is the order to tab through them. */
export function findBlanks(host: EngineHost, id: string, page: number): Blank[] {
  const drawing = readDrawing(host, id, page)
  const rules = ruleLines(drawing)
  const cells = cellsOf(drawing, rules)
  // Where two overlap, the surer kind comes first and stays.
  const found = [
    ...circleBlanks(drawing),
    ...squareBlanks(drawing),
    ...cellBlanks(drawing, cells),
    ...combBlanks(drawing, rules),
    ...underscoreBlanks(drawing),
    ...lineBlanks(drawing, rules, cells)
  ]
  if (!found.length) return []
  const taken = widgetRects(host, id, page)
  const kept: Blank[] = []
  for (const blank of found) {
    const { rect } = blank
    if (Math.min(rect.w, rect.h) < 4 || taken.some(other => collides(other, rect))) continue
    taken.push(rect)
    kept.push(blank)
  }
  return inRows(kept, blank => blank.rect)
}

/** Places on lines that follow each other closely graze each other, and both are wanted. */
function collides(a: Rect, b: Rect): boolean {
  const graze = Math.min(a.h, b.h) / 4
  return overlaps(a, { x: b.x + 0.5, y: b.y + graze, w: b.w - 1, h: b.h - 2 * graze })
}

function widgetRects(host: EngineHost, id: string, page: number): Rect[] {
  const form = openForm(host, id)
  return [...form.fields.values()]
    .flatMap(({ widgets }) => widgets.filter(widget => widget.page === page))
    .map(widget => widgetRect(form, widget))
}
