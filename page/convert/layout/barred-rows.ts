// Tables with a rule between their rows and none between their columns, whose cells have several lines.
import { groupBy } from '../../../common/group-by'
import { rightOf, unionRects } from '../../../common/rects'
import type { PageSource, Phrase, Word } from '../../../engine/layout/source-types'
import type { Rect } from '../../../engine/types'
import { linesOf } from './lines'

interface BarredRows {
  box: Rect
  /** The places of the rules, and of the edges of shaded rows. */
  levels: number[]
  /** Where one column ends and the next begins. */
  gutters: number[]
  /** Divided at the gutters. */
  phrases: Phrase[]
  /** The page's own phrases that these were. */
  taken: Set<Phrase>
}

const LEAST_BARS = 3
/** Rules this close are one. */
const SNAP = 2.5
/** In ems: the least gap between two columns. */
const NARROWEST_GAP = 0.4
/** In ems: the lines of a cell are no further apart. */
const WIDEST_PITCH = 1.7
/** A phrase that takes more of the rules' length is no cell. */
const WIDEST_CELL = 0.7

export function barredRows({ rules, fills }: PageSource, phrases: Phrase[]): BarredRows[] {
  const edges = fills.flatMap(({ x, y, w, h }) => [y, y + h].map(y => ({ x, y, w, h: 0 })))
  const across = [...rules.filter(({ w }) => w), ...edges]
  if (across.length < LEAST_BARS) return []
  const byPlace = groupBy(
    inOnePiece(across),
    rule => `${Math.round(rule.x / 2)} ${Math.round(rule.w / 2)}`
  )
  return [...byPlace.values()].flatMap(bars => rowsBetween(bars, phrases) ?? [])
}

/** From top to bottom. Many writers draw a rule for each cell. */
function inOnePiece(across: Rect[]): Rect[] {
  const bars: Rect[] = []
  const byHeight = groupBy(
    across.toSorted((a, b) => a.y - b.y),
    ({ y }) => Math.round(y)
  )
  for (const pieces of byHeight.values()) {
    let last: Rect | undefined
    for (const piece of pieces.sort((a, b) => a.x - b.x)) {
      if (last && piece.x <= rightOf(last) + SNAP)
        last.w = Math.max(rightOf(last), rightOf(piece)) - last.x
      else bars.push((last = { ...piece }))
    }
  }
  return bars
}

function rowsBetween(all: Rect[], phrases: Phrase[]): BarredRows | null {
  if (all.length < LEAST_BARS) return null
  const [{ x, w }] = all
  const bars = all.filter(({ y }, i) => !i || y - all[i - 1]!.y > SNAP)
  const near = phrases.filter(
    one => !one.angle && one.x + one.w / 2 > x && one.x + one.w / 2 < x + w
  )
  const between = (top: number, bottom: number) =>
    near.filter(one => one.y + one.h / 2 > top && one.y + one.h / 2 < bottom)
  const isText = (top?: Rect, bottom?: Rect) =>
    top && bottom && between(top.y, bottom.y).some(one => one.w > WIDEST_CELL * w)
  // The rules under a page's header and above its footer may be as long.
  while (isText(bars[0], bars[1])) bars.shift()
  while (isText(bars.at(-2), bars.at(-1))) bars.pop()
  if (bars.length < LEAST_BARS) return null

  const rows = bars.slice(1).map((bar, i) => between(bars[i]!.y, bar.y))
  const body = rows.flat()
  if (rows.some(row => !row.length)) return null
  const gutters = guttersOf(body)
  if (!gutters.length) return null
  const columnsOf = (row: Phrase[]) =>
    [...groupBy(divided(row, gutters), one => slotOf(gutters, one)).values()].map(linesOf)
  const cells = rows.map(columnsOf)
  const isWhole = cells
    .flat()
    .every(lines =>
      lines.every((line, i) => !i || line.base - lines[i - 1]!.base < WIDEST_PITCH * line.size)
    )
  // Where each line is a row, or each rule ends a section, the places of the words tell more than the rules.
  const tall = cells.filter(columns => columns.some(lines => lines.length > 1))
  const single = tall.filter(columns => columns.some(lines => lines.length === 1))
  if (!isWhole || !tall.length || 3 * single.length < 2 * tall.length) return null

  const header = headerAbove(bars[0]!, between, gutters)
  const taken = new Set([...header, ...body])
  const top = header.length ? unionRects(header).y - 2 : bars[0]!.y
  const box = { x, y: top, w, h: bars.at(-1)!.y - top }
  const levels = bars.map(({ y }) => y)
  return { box, levels, gutters, phrases: divided([...taken], gutters), taken }
}

/** The line of column names right above the first rule. */
function headerAbove(
  bar: Rect,
  between: (top: number, bottom: number) => Phrase[],
  gutters: number[]
): Phrase[] {
  const [size] = between(bar.y - 40, bar.y).map(one => one.size)
  const line = size ? between(bar.y - 2 * size, bar.y) : []
  const isCrossed = line.some(({ words }) =>
    words.some(word => gutters.some(at => word.x < at && rightOf(word) > at))
  )
  const slots = new Set(divided(line, gutters).map(one => slotOf(gutters, one)))
  return isCrossed || slots.size < 2 || linesOf(line).length > 1 ? [] : line
}

/** The middles of the gaps that all lines leave free. */
function guttersOf(phrases: Phrase[]): number[] {
  const words = phrases.flatMap(one => one.words.map(({ x, w }) => ({ x, w, size: one.size })))
  words.sort((a, b) => a.x - b.x)
  const gutters: number[] = []
  let right = words[0]?.x ?? 0
  for (const { x, w, size } of words) {
    if (x - right > NARROWEST_GAP * size) gutters.push((x + right) / 2)
    right = Math.max(right, x + w)
  }
  return gutters
}

const slotOf = (gutters: number[], { x }: { x: number }) => gutters.filter(at => at < x).length

function divided(phrases: Phrase[], gutters: number[]): Phrase[] {
  return phrases.flatMap(phrase => {
    const parts: Word[][] = [...groupBy(phrase.words, word => slotOf(gutters, word)).values()]
    if (parts.length < 2) return phrase
    return parts.map(words => {
      const x = Math.min(...words.map(word => word.x))
      return { ...phrase, words, x, w: Math.max(...words.map(rightOf)) - x }
    })
  })
}
