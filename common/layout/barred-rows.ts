// Tables with a rule between their rows and none between their columns, whose cells have several lines.

import { groupBy } from '../group-by'
import { isMarker } from '../list-markers'
import type { Rect } from '../rects'
import { rightOf, unionRects } from '../rects'
import { hasSentence, isMidSentence } from '../text-lines'
import { columnAt, isCloser, type Stretch } from './aligned-tables'
import { guttersOf, LEAST_BARS, NARROWEST_GAP, SNAP, WIDEST_CELL, WIDEST_PITCH } from './bars'
import { linesOf, textOfWords } from './lines'
import type { TextLine } from './model'
import type { Phrase, Word } from './source-types'
import { MOST_COLUMNS } from './table-cells'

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

export function barredRows(all: Rect[], near: Phrase[]): BarredRows | null {
  const [{ x, w }] = all
  const bars = [...all]
  const between = (top: number, bottom: number) =>
    near.filter(one => one.y + one.h / 2 > top && one.y + one.h / 2 < bottom)
  const isText = (top?: Rect, bottom?: Rect) => {
    const wide =
      top && bottom ? between(top.y, bottom.y).filter(one => one.w > WIDEST_CELL * w) : []
    // It may be two cells close to each other.
    const gutters = wide.length ? guttersOf(between(bars[0]!.y, bars.at(-1)!.y)) : []
    return wide.some(one => atGutters([one], gutters).length < 2)
  }
  // The rules under a page's header and above its footer may be as long.
  while (isText(bars[0], bars[1])) bars.shift()
  while (isText(bars.at(-2), bars.at(-1))) bars.pop()
  if (bars.length < LEAST_BARS) return null

  const rows = bars.slice(1).map((bar, i) => between(bars[i]!.y, bar.y))
  const body = rows.flat()
  if (rows.some(row => !row.length)) return null
  const told = guttersOf(body)
  if (!told.length) return null
  // Column names may be wider than what stands below them.
  const named = guttersOf([...lastLine(between(bars[0]!.y - 40, bars[0]!.y)), ...body])
  const gutters = named.length === told.length ? named : told
  const columnsOf = (row: Phrase[]) =>
    [...groupBy(divided(row, gutters), one => slotOf(gutters, one)).values()].map(linesOf)
  const cells = rows.map(columnsOf)
  const isWhole = cells.flat().every(lines =>
    lines.every((line, i) => {
      const above = lines[i - 1]
      return !above || line.base - above.base < WIDEST_PITCH * Math.max(line.size, above.size)
    })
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

const lastLine = (phrases: Phrase[]): Phrase[] => linesOf(phrases).at(-1)?.phrases ?? []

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

/** A table that has few rules, each as long as it is wide, so that its rows show in the text alone. */
export interface OpenTable {
  bars: Rect[]
  rows: TextLine[][]
  columns: Stretch[]
  taken: Set<Phrase>
}

export function openTable(bars: Rect[], near: Phrase[], phrases: Phrase[]): OpenTable | null {
  const [top, bottom] = [bars[0]!.y, bars.at(-1)!.y]
  const inside = near.filter(one => one.y + one.h / 2 > top && one.y + one.h / 2 < bottom)
  const table = !goesBeyond(inside, phrases) && withRows(bars, inside)
  if (!table) return null
  const whole = withNamesAbove(table, near)
  const [first] = whole.rows[0]!
  // The first rule may follow the first row, and the names stand above that.
  if (whole.rows.length === table.rows.length || !/\d/.test(first!.text)) return whole
  const above = withNamesAbove({ ...whole, bars: [{ ...bars[0]!, y: first!.y }, ...bars] }, near)
  return above.rows[0]!.some(({ text }) => /\d/.test(text)) ? whole : above
}

/** Whether the lines go on beside the rules: with the rest of a sentence, or with the names of the rows. */
function goesBeyond(inside: Phrase[], phrases: Phrase[]): boolean {
  const taken = new Set(inside)
  const lines = linesOf(inside)
  const beside = lines.map(line =>
    phrases.filter(
      one => !one.angle && !taken.has(one) && Math.abs(one.base - line.base) < 0.1 * line.size
    )
  )
  const touches = (one: Phrase, line: TextLine) =>
    Math.max(one.x - rightOf(line), line.x - rightOf(one)) < line.size
  const isName = ({ words }: Phrase) => !hasSentence(textOfWords(words))
  return (
    beside.some((others, i) => others.some(one => touches(one, lines[i]!))) ||
    2 * beside.filter(others => others.some(isName)).length > lines.length
  )
}

function withRows(bars: Rect[], phrases: Phrase[]): OpenTable | null {
  const lines = linesOf(phrases)
  const cellsOf = (line: TextLine) => divided(line.phrases, guttersOf(line.phrases))
  const divisible = lines.filter(line => cellsOf(line).length > 1)
  // The rows tell the columns. Their heads may reach beyond them.
  const body = divisible.filter(({ base }) => base > bars[1]!.y)
  const told = body.length > 1 ? body : divisible
  // So do the lines with which a cell goes on, below its first one.
  const starts = told.flatMap(line => cellsOf(line).slice(1))
  const goesOn = (line: TextLine) =>
    !divisible.includes(line) && starts.some(({ x }) => Math.abs(x - line.x) < 1)
  const later = lines.filter(goesOn)
  if (divisible.length < 2 || 2 * divisible.length < lines.length - later.length) return null
  const gutters = guttersOf([...told, ...later].flatMap(line => line.phrases))
  if (!gutters.length || gutters.length >= MOST_COLUMNS) return null
  const parts = lines.map(line => ({ ...line, phrases: atGutters(line.phrases, gutters) }))
  const isProse = ({ phrases }: TextLine) =>
    phrases.filter(({ words }) => hasSentence(textOfWords(words))).length > 1
  if (2 * parts.filter(isProse).length > parts.length) return null
  const across = parts.filter(line =>
    line.phrases.some(one => gutters.some(at => crosses(one, at)))
  )
  if (3 * across.length > parts.length) return null
  // A list in a frame has its markers in a column.
  const areMarkers = parts.every(
    ({ phrases }) => phrases.length < 2 || isMarker(textOfWords(phrases[0]!.words))
  )
  if (gutters.length === 1 && areMarkers) return null
  const columns = Array.from({ length: gutters.length + 1 }, (_, c) => {
    const own = parts.flatMap(line =>
      line.phrases.filter(
        one => slotOf(gutters, one) === c && !gutters.some(at => crosses(one, at))
      )
    )
    return own.length ? unionRects(own) : { x: gutters[c - 1] ?? bars[0]!.x, w: 1 }
  })
  const isRow = ({ phrases }: TextLine) => phrases.length > 1
  const pitches = parts
    .slice(1)
    .flatMap((line, i) => (isRow(line) && isRow(parts[i]!) ? line.base - parts[i]!.base : []))
  const pitch = Math.min(...pitches)
  const rows: TextLine[][] = []
  for (const [i, line] of parts.entries()) {
    const [above, next] = [parts[i - 1], parts[i + 1]]
    const isRest =
      above && !isRow(line) && isCloser(above, line, next && isRow(next) ? next : undefined, pitch)
    if (
      above &&
      isWrapped(above, line, gutters, isRest) &&
      !bars.some(({ y }) => y > above.base && y < line.base)
    )
      rows.at(-1)!.push(line)
    else rows.push([line])
  }
  return rows.length > 1 ? { bars, rows, columns, taken: new Set(phrases) } : null
}

/** In points: how far a column's name may reach above its last line. */
const LONGEST_NAME = 30

/** Where each row has its rule below it, the column names stand above the first one. */
function withNamesAbove({ columns, rows, ...table }: OpenTable, phrases: Phrase[]): OpenTable {
  const [bar, next] = table.bars
  const pitch = next!.y - bar!.y
  const above = linesOf(
    phrases.filter(one => one.base < bar!.y + SNAP && one.base > bar!.y - pitch - LONGEST_NAME)
  )
  // They may have several lines, of which one has them all.
  const isPart = (line: TextLine, i: number) =>
    i === above.length - 1 || above[i + 1]!.base - line.base < 1.3 * line.size
  const from = above.findLastIndex((line, i) => !isPart(line, i)) + 1
  const tall = above.slice(from)
  const line = tall.find(({ phrases }) => 2 * phrases.length > columns.length) ?? tall.at(-1)
  if (!line) return { ...table, columns, rows }
  const others = tall.filter(one => one !== line)
  const names = divided(line.phrases, guttersOf(line.phrases))
  const fits = (one: Phrase) => names.filter(name => one.x < rightOf(name) && rightOf(one) > name.x)
  const slots = names.map(name => columnAt(columns, name))
  const isNames =
    line.base > bar!.y - Math.max(pitch, 1.3 * line.size * tall.length) &&
    others.every(({ phrases }) => phrases.every(one => fits(one).length === 1)) &&
    names.length > 1 &&
    2 * names.length > columns.length &&
    slots.every((slot, i) => !i || slot > slots[i - 1]!)
  if (!isNames) return { ...table, columns, rows }
  const taken = new Set([...table.taken, ...tall.flatMap(one => one.phrases)])
  const head = tall.map(one => (one === line ? { ...one, phrases: names } : one))
  return { ...table, columns, rows: [head, ...rows], taken }
}

const crosses = ({ x, w }: Stretch, at: number) => x < at && x + w > at

/** The phrases, divided at the gutters that they leave free. */
function atGutters(phrases: Phrase[], gutters: number[]): Phrase[] {
  return phrases.flatMap(phrase => {
    const free = gutters.filter(at =>
      phrase.words.some((word, i) => {
        const last = phrase.words[i - 1]
        return (
          last &&
          rightOf(last) < at &&
          word.x > at &&
          word.x - rightOf(last) > NARROWEST_GAP * phrase.size
        )
      })
    )
    return free.length ? divided([phrase], free) : phrase
  })
}

/** Whether a line only goes on with the words of the row above it. */
function isWrapped(above: TextLine, line: TextLine, gutters: number[], isClose = false): boolean {
  if (line.base - above.base > WIDEST_PITCH * line.size) return false
  const cells = (one: TextLine) => groupBy(one.phrases, phrase => slotOf(gutters, phrase))
  const textOf = (phrases: Phrase[] = []) => textOfWords(phrases.flatMap(({ words }) => words))
  const before = cells(above)
  return [...cells(line)].every(
    ([slot, own]) =>
      isMidSentence(textOf(before.get(slot)), textOf(own)) || (isClose && before.has(slot))
  )
}
