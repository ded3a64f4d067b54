// Lines to write on: typed as underscores, or drawn.
import { bottomOf, rightOf, unionRects } from '../../../common/rects'
import type { Rect } from '../../types'
import { type Char, charsInside, type Drawing } from './drawing'
import { type Rule, type Rules, SLACK } from './rules'
import type { Spot } from './spots'

/** How far above a line text is looked for. */
const HEADROOM = 26

export function underscoreSpots({ chars }: Drawing): Spot[] {
  const runs: Char[][] = []
  const slashed = new Set<Char[]>()
  for (const [i, char] of chars.entries()) {
    if (char.ch !== '_') continue
    const before = chars[i - 1]
    const touches =
      before?.ch === '_' &&
      Math.abs(char.cy - before.cy) < char.h / 2 &&
      // In right-to-left text they follow each other to the left.
      Math.min(Math.abs(char.x - rightOf(before)), Math.abs(before.x - rightOf(char))) <
        0.4 * char.w
    if (touches) runs.at(-1)!.push(char)
    else runs.push([char])
    // "__/__/____" is a date.
    if (before?.ch === '/' || chars[i + 1]?.ch === '/') slashed.add(runs.at(-1)!)
  }
  return runs.flatMap(run => {
    const { x, w } = unionRects(run)
    const size = Math.max(9, run[0].size)
    if (slashed.has(run) ? w < 8 : run.length < 3 || w <= 18) return []
    const rect = { x, y: bottomOf(run[0]) - 1.25 * size, w, h: 1.3 * size }
    return { kind: 'text', rect }
  })
}

function isPartOfBox({ at, from, to }: Rule, down: Rule[], cells: Rect[]): boolean {
  const isEdgeOf = (cell: Rect) =>
    Math.min(Math.abs(cell.y - at), Math.abs(bottomOf(cell) - at)) <= SLACK &&
    Math.min(to, rightOf(cell)) - Math.max(from, cell.x) > (to - from) / 2
  const meets = (side: Rule) =>
    side.to - side.from > 6 &&
    Math.min(Math.abs(side.at - from), Math.abs(side.at - to)) <= SLACK &&
    side.from <= at + SLACK &&
    side.to >= at - SLACK
  return cells.some(isEdgeOf) || down.some(meets)
}

/** Letter boxes that are open at the top: evenly spaced ticks on a line, from end to end. */
export function combSpots({ chars }: Drawing, { across, down }: Rules): Spot[] {
  const short = down.filter(({ from, to }) => to - from <= 24)
  return across.flatMap(({ at, from, to }): Spot[] => {
    const ticks = short.filter(
      tick => Math.abs(tick.to - at) <= SLACK && tick.at >= from - SLACK && tick.at <= to + SLACK
    )
    const maxLen = ticks.length - 1
    const step = (to - from) / maxLen
    if (maxLen < 3 || step < 8 || step > 30) return []
    if (ticks.some((tick, i) => Math.abs(tick.at - from - i * step) > SLACK)) return []
    // With a lid they are cells.
    if (
      across.some(
        lid => Math.abs(lid.at - ticks[1].from) <= SLACK && lid.from < to && lid.to > from
      )
    )
      return []
    const h = Math.max(14, ...ticks.map(tick => tick.to - tick.from))
    const rect = { x: from, y: at - h, w: to - from, h }
    if (charsInside(chars, rect).length) return []
    return [{ kind: 'text', rect, maxLen }]
  })
}

/** The free height above a line; 0 when it underlines text. */
function roomAbove(chars: Char[], { at, from, to }: Rule): number {
  let [room, written] = [HEADROOM, 0]
  for (const char of chars) {
    const gap = at - bottomOf(char)
    // A character's box holds its descent, so it reaches below an underline.
    if (char.cx <= from || char.cx >= to || char.cy > at) continue
    room = Math.min(room, gap)
    if (gap <= 5) written += char.w
  }
  return written > 0.3 * (to - from) ? 0 : room
}

/** How far a line lies under another; what touches it or lies elsewhere leaves all the room. */
function gapUnder(other: Rule, { at, from, to }: Rule): number {
  const gap = at - other.at
  const isOver = Math.min(other.to, to) - Math.max(other.from, from) > (to - from) / 2
  return gap > SLACK && isOver ? gap : HEADROOM
}

export function lineSpots({ chars, w }: Drawing, { across, down }: Rules, cells: Rect[]): Spot[] {
  return across.flatMap((rule): Spot[] => {
    const { at, from, to } = rule
    if (to - from < 36 || to - from > 0.92 * w || isPartOfBox(rule, down, cells)) return []
    const room = Math.min(roomAbove(chars, rule), ...across.map(other => gapUnder(other, rule)))
    if (room < 10) return []
    const h = Math.max(12, Math.min(18, room - 2))
    return [{ kind: 'text', rect: { x: from, y: at - h, w: to - from, h }, room }]
  })
}
