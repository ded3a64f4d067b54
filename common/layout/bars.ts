// Rules across a page that are equally long, and which of them belong to one table.
import { median } from '../median'
import type { Rect } from '../rects'
import { bottomOf, overlaps, rightOf } from '../rects'
import { endsSentence, hasSentence } from '../text-lines'
import { isOneNumber, linesOf } from './lines'
import { isTyped } from './listings'
import type { TextLine } from './model'
import type { Fill, PageSource, Phrase } from './source-types'
import { SNAP } from './table-cells'
import type { Stretch } from './table-columns'
import { TIGHT } from './table-rows'

export const LEAST_BARS = 3
/** The ends of one table's rules differ by no more than this. On a scan they are found piece by piece. */
const RAGGED = 4
/** In ems: the lines of a cell are no further apart. */
const WIDEST_PITCH = 1.7
/** A phrase that takes more of the rules' length is no cell. */
export const WIDEST_CELL = 0.7
/** In points: rows without rules go on no further below the last one. */
const FARTHEST_FOOT = 150
const LEAST_PHRASES = 4
/** So much wider than a space between words is a gap between columns. In ems, none is wider than the second. */
const [WIDER, WIDEST_SPACE] = [1.4, 0.65]
/** In ems: the least gap between two columns. */
export const NARROWEST_GAP = 0.4

const WHITE = 'ffffff'

/** The rules of one table, and the lines below the last one that may be rows, too. */
export interface TableBars {
  bars: Rect[]
  below: TextLine[]
}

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
  return withShortBars(groups)
    .filter(({ length }) => length >= LEAST_BARS)
    .sort((a, b) => b.length - a.length)
}

/** Beside a cell that spans rows, the rules between these are shorter than the table's others. */
function withShortBars(groups: Rect[][]): Rect[][] {
  const end = ([bar]: Rect[]) => rightOf(bar!)
  const isAround = (table: Rect[], short: Rect[]) =>
    table.length >= LEAST_BARS &&
    table[0]!.x < short[0]!.x - RAGGED &&
    Math.abs(end(table) - end(short)) < RAGGED &&
    short.some(({ y }) => y > table[0]!.y && y < table.at(-1)!.y)
  return groups.flatMap(group => {
    if (group.length >= LEAST_BARS && groups.some(table => isAround(table, group))) return []
    const { x, w } = group[0]!
    const within = groups.filter(short => short.length >= LEAST_BARS && isAround(group, short))
    const bars = [...group, ...within.flat().map(bar => ({ ...bar, x, w }))]
    return [within.length ? bars.sort((a, b) => a.y - b.y) : group]
  })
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

/** In ems: the space between words. On scans it may be as wide as a narrow gap between columns. */
function usualSpace(phrases: Phrase[]): number {
  const spaces = phrases.flatMap(({ words, size }) =>
    words.slice(1).flatMap((word, i) => {
      const isText = /\p{L}$/u.test(words[i]!.text) && /^\p{L}/u.test(word.text)
      return isText ? [(word.x - rightOf(words[i]!)) / size] : []
    })
  )
  return median(spaces) ?? 0
}

/** The gaps that all lines leave free. */
export function guttersOf(phrases: Phrase[]): Stretch[] {
  const words = phrases.flatMap(({ words, size }) =>
    words.map((word, i) => {
      const next = words[i + 1]
      const { x, w } = next && isOneNumber(word, next) ? { ...word, w: next.x - word.x } : word
      return { x, w, size }
    })
  )
  words.sort((a, b) => a.x - b.x)
  let space: number | undefined
  /** Only narrow gaps have to be compared with the spaces between words. */
  const isGutter = (gap: number) =>
    gap > WIDEST_SPACE || (gap > NARROWEST_GAP && gap > (space ??= WIDER * usualSpace(phrases)))
  const gutters: Stretch[] = []
  let right = words[0]?.x ?? 0
  for (const { x, w, size } of words) {
    if (isGutter((x - right) / size)) gutters.push({ x: right, w: x - right })
    right = Math.max(right, x + w)
  }
  return gutters
}

/** What lies between a rule and the next one of its length. */
interface Slab {
  top: Rect
  lines: TextLine[]
  /** How many of the lines, from the first one, belong to the table above. */
  own: number
}

const CAPTION = /^(Tab(le|elle|\.)|Fig(ure|\.)|Abb)\S*\s*\d/i
/** A line that has so much more room above it than the rows have is no row. */
const ROOMY = 1.8

const hasCells = ({ phrases }: TextLine) => phrases.length > 1

/** Parts the rules of one length where text stands between two tables. `near`: what lies between their ends. */
export function tablesAmong(drawn: Rect[], near: Phrase[]): TableBars[] {
  const [{ y, w }] = drawn as [Rect]
  const end = drawn.at(-1)!.y
  const beside = near.filter(one => bottomOf(one) > y && one.y < end + FARTHEST_FOOT)
  if (beside.length < LEAST_PHRASES) return []
  const lines = linesOf(beside)
  const middle = (line: TextLine) => line.y + line.h / 2
  const all = withoutDouble(drawn, lines.map(middle), median(lines.map(line => line.size)) ?? 0)
  const slabs = all.map((top, i): Slab => {
    const bottom = all[i + 1]?.y ?? Number.POSITIVE_INFINITY
    const own = lines.filter(line => middle(line) > top.y && middle(line) < bottom)
    return { top, lines: own, own: own.length }
  })
  const inner = slabs.slice(0, -1).filter(({ lines }) => lines.some(hasCells))
  const room = median(inner.map(({ top, lines }) => lines[0]!.y - top.y)) ?? 0
  const pitch = median(inner.flatMap(({ lines }) => pitchesOf(lines)))
  const size = median(inner.flatMap(({ lines }) => lines.map(line => line.size))) ?? 0
  const second = Math.min(...inner.flatMap(({ lines }) => lines.flatMap(secondStart)))
  /** Whether a sentence runs into the next columns, or stands apart. */
  const isRunning = (line: TextLine, gap: number) =>
    hasSentence(line.text) &&
    /[.!?]$/.test(line.text) &&
    ((line.x < second && rightOf(line) > second) || gap > Math.max(1.3 * room, TIGHT * line.size))
  const isRowEach = inner.filter(({ lines }) => !pitchesOf(lines).length).length * 2 > inner.length
  for (const slab of slabs) {
    // A total may stand between the last rule and the text.
    if (isText(slab.lines, w))
      slab.own = Math.max(
        0,
        slab.lines.findIndex(line => !hasCells(line))
      )
    else {
      const end = slab.lines.findIndex((line, i) => {
        const above = slab.lines[i - 1]
        const free = line.y - (above ? bottomOf(above) : slab.top.y)
        if (hasCells(line)) return false
        if (isCaption(line) || isRunning(line, free) || line.size > 1.15 * size) return true
        if (!above) return free > ROOMY * room + size / 2 || isHeading(line, slab.lines[1])
        const gap = line.base - baseAbove(line, slab.lines.slice(0, i))
        return gap > WIDEST_PITCH * line.size && (isRowEach || gap > 1.3 * (pitch ?? gap))
      })
      if (end >= 0) slab.own = end
    }
  }
  const isAlone = (slab?: Slab) => !!slab?.lines.length && !slab.lines.some(hasCells)
  for (const [i, slab] of slabs.entries()) {
    const next = slabs[i + 1]
    // A heading before another row of column names begins the next table.
    if (i && isAlone(slab) && next?.lines.length && next.lines.every(isNames)) slab.own = 0
  }
  // Text between the first two rules, or between the last two, is no row either.
  for (let i = 0; isAlone(slabs[i]); i++) slabs[i]!.own = 0
  for (let i = slabs.length - 2; i >= 0 && isAlone(slabs[i]); i--) slabs[i]!.own = 0
  const found: TableBars[] = []
  let from = 0
  for (const [i, slab] of slabs.entries()) {
    const isLast = i === slabs.length - 1
    if (!isLast && slab.lines.length && slab.own === slab.lines.length) continue
    const bars = all.slice(from, i + 1)
    from = i + 1
    const rows = slabs.slice(i + 1 - bars.length, i).flatMap(({ lines }) => lines)
    if (bars.length < LEAST_BARS || isTyped(rows)) continue
    found.push({ bars, below: slab.lines })
  }
  return found
}

/** Between a rule and the edge of the shaded row below it, no line has room. */
const withoutDouble = (bars: Rect[], middles: number[], size: number): Rect[] =>
  bars.filter(({ y }, i) => {
    const above = bars[i - 1]?.y ?? Number.NEGATIVE_INFINITY
    return y - above > size || middles.some(middle => middle > above && middle < y)
  })

/** The baseline that is nearest above a line. What stands beside a text may be a little higher than that. */
function baseAbove(line: TextLine, lines: TextLine[]): number {
  const isAbove = (one: Phrase) => one.x < rightOf(line) && rightOf(one) > line.x
  const bases = lines.flatMap(({ phrases }) => phrases.filter(isAbove).map(({ base }) => base))
  return Math.max(lines.at(-1)!.base, ...bases)
}

/** Whether a line may be one of column names. */
const isNames = (line?: TextLine) => !!line && hasCells(line) && !/\d/.test(line.text)

/** One over several columns begins further in than their names. */
const isHeading = (line: TextLine, next?: TextLine) =>
  isNames(next) && Math.abs(line.x - next!.x) < line.size

const secondStart = ({ phrases }: TextLine): number[] =>
  phrases.length > 1 ? [phrases.map(({ x }) => x).sort((a, b) => a - b)[1]!] : []

/** The distances between lines that aren't those of one cell. */
const pitchesOf = (lines: TextLine[]): number[] =>
  lines.slice(1).flatMap((line, i) => {
    const pitch = line.base - lines[i]!.base
    return hasCells(line) && hasCells(lines[i]!) ? [pitch] : []
  })

const isCaption = (line: TextLine) => !hasCells(line) && CAPTION.test(line.text)

/** Whether these are no rows: nothing at all, the next table's caption, or text without columns. */
function isText(lines: TextLine[], width: number): boolean {
  const wide = lines.filter(({ w }) => w > WIDEST_CELL * width)
  const divisible = wide.filter(line => guttersOf(line.phrases).length)
  const hasColumns = guttersOf(divisible.flatMap(line => line.phrases)).length > 0
  const areWhole = !hasColumns || 2 * divisible.length < wide.length
  const isSentence = wide.some(({ text }) => hasSentence(text) && endsSentence(text))
  return !lines.length || isCaption(lines[0]!) || (areWhole && (wide.length > 1 || isSentence))
}
