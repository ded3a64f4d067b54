// Circles and squares to tick. Circles that stand together are the choices of one question.
import { overlaps, rightOf } from '../../../common/rects'
import { CIRCLE_CHAR, SQUARE_CHAR } from '../../layout/blank-marks'
import type { Rect } from '../../types'
import { type Char, charsInside, type Drawing, isLevelWith, type Shape } from './drawing'
import type { Spot } from './spots'

/** More are the dots of a chart. */
const MOST_CIRCLES = 2000

function squareAround({ cx, cy, w, h }: Char): Rect {
  const side = Math.max(Math.min(w, h), 8)
  return { x: cx - side / 2, y: cy - side / 2, w: side, h: side }
}

export const squareSpots = ({ chars }: Drawing): Spot[] =>
  chars
    .filter(({ ch }) => SQUARE_CHAR.test(ch))
    .map(char => ({ kind: 'check', rect: squareAround(char) }))

function isCircle({ box: { w, h }, curves, segments }: Shape): boolean {
  const isRound = curves >= 2 && segments.length <= 1
  return isRound && w >= 5 && w <= 22 && Math.abs(w - h) <= Math.max(1.5, 0.15 * w)
}

/** Row after row. */
export function circlesOf({ chars, shapes }: Drawing): Rect[] {
  const drawn = shapes.filter(isCircle).map(({ box }) => box)
  const typed = chars.filter(({ ch }) => CIRCLE_CHAR.test(ch)).map(squareAround)
  if (drawn.length + typed.length > MOST_CIRCLES) return []
  const circles: Rect[] = []
  for (const circle of [...drawn.filter(box => !charsInside(chars, box, 0).length), ...typed])
    if (!circles.some(other => overlaps(other, circle))) circles.push(circle)
  return inRows(circles, circle => circle)
}

/** Sorted by rows, and in a row from the left; a point or two higher is still the same row. */
export function inRows<Item>(items: Item[], rectOf: (item: Item) => Rect): Item[] {
  const middle = (item: Item) => rectOf(item).y + rectOf(item).h / 2
  const rows: Item[][] = []
  for (const item of items.toSorted((a, b) => middle(a) - middle(b))) {
    const row = rows.at(-1)
    if (row && middle(item) - middle(row[0]) <= 4) row.push(item)
    else rows.push([item])
  }
  return rows.flatMap(row => row.sort((a, b) => rectOf(a).x - rectOf(b).x))
}

function continues(chars: Char[], group: Rect[], mark: Rect): boolean {
  const last = group.at(-1)!
  const [across, down] = [mark.x - last.x, mark.y + mark.h / 2 - last.y - last.h / 2]
  if (Math.abs(down) > 4) return down <= 30 && group.every(({ x }) => Math.abs(x - mark.x) <= 4)
  const startsQuestion = (char: Char) =>
    '?:'.includes(char.ch) && char.cx > rightOf(last) && char.cx < mark.x && isLevelWith(mark, char)
  return across > 0 && across < 240 && !chars.some(startsQuestion)
}

/** One circle alone is a box to tick. */
export function circleSpots({ chars }: Drawing, circles: Rect[]): Spot[] {
  const groups: Rect[][] = []
  for (const mark of circles) {
    const group = groups.find(marks => continues(chars, marks, mark))
    if (group) group.push(mark)
    else groups.push([mark])
  }
  let group = 0
  return groups.flatMap((marks): Spot[] => {
    if (marks.length < 2) return [{ kind: 'check', rect: marks[0] }]
    group++
    return marks.map(rect => ({ kind: 'radio', rect, group }))
  })
}
