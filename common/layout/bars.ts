// Rules across a page that are equally long, as a table has them above, below and between its rows.
import { overlaps, type Rect, rightOf } from '../rects'
import type { Fill, PageSource } from './source-types'
import { SNAP } from './table-cells'

const LEAST_BARS = 3
/** The ends of one table's rules differ by no more than this. On a scan they are found piece by piece. */
const RAGGED = 4
const WHITE = 'ffffff'

/** Groups of rules of one length below each other, the largest one first. */
export function barsOf({ rules, fills, w }: PageSource): Rect[][] {
  const coloured = fills.filter(({ color }) => color !== WHITE)
  // White on white has no edges that show.
  const isSeen = (fill: Fill) =>
    fill.color !== WHITE ||
    coloured.some(other => other.w * other.h > fill.w * fill.h && overlaps(other, fill))
  const edges = fills
    .filter(isSeen)
    .flatMap(({ x, y, w, h }) => [y, y + h].map(y => ({ x, y, w, h: 0 })))
  const across = [...rules.filter(({ w }) => w), ...edges]
  if (across.length < LEAST_BARS) return []
  const groups: Rect[][] = []
  for (const bar of inOnePiece(across)) {
    // The page's own colour, or a band across it, has edges as well.
    if (bar.x < RAGGED && rightOf(bar) > w - RAGGED) continue
    const isLike = ([first]: Rect[]) =>
      Math.abs(first!.x - bar.x) < RAGGED && Math.abs(rightOf(first!) - rightOf(bar)) < RAGGED
    const group = groups.find(isLike)
    if (!group) groups.push([bar])
    else if (bar.y - group.at(-1)!.y > SNAP) group.push(bar)
  }
  return groups.filter(({ length }) => length >= LEAST_BARS).sort((a, b) => b.length - a.length)
}

/** From top to bottom. Many writers draw a rule for each cell. */
function inOnePiece(across: Rect[]): Rect[] {
  const levels: Rect[][] = []
  for (const piece of across.toSorted((a, b) => a.y - b.y))
    if (levels.length && piece.y - levels.at(-1)![0]!.y < 1) levels.at(-1)!.push(piece)
    else levels.push([piece])
  return levels.flatMap(pieces => {
    const bars: Rect[] = []
    for (const piece of pieces.sort((a, b) => a.x - b.x)) {
      const last = bars.at(-1)
      if (last && piece.x <= rightOf(last) + SNAP)
        last.w = Math.max(rightOf(last), rightOf(piece)) - last.x
      else bars.push({ ...piece })
    }
    return bars
  })
}
