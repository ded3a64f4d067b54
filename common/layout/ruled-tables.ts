// Tables that are drawn as a grid of rules.

import { bottomOf, clusters, holdsCentre, type Rect, rightOf } from '../rects'
import { inColumns } from './aligned-tables'
import { areFigures, barredTables, goBeyond } from './barred-tables'
import { barsOf } from './bars'
import { type Jump, withAllCells } from './jumps'
import { lineOf, linesOf, phrasesByLine } from './lines'
import type { TableBlock, TextLine } from './model'
import type { PageSource, Phrase } from './source-types'
import { gridOf, MOST_COLUMNS, SNAP } from './table-cells'
import { findColumns, inLine, isAmount, overlap } from './table-columns'
import { rowsOf } from './table-rows'
import { taggedTables } from './tagged-tables'

const MOST_ROWS = 400
const MOST_PIECES = 2000
/** Graph paper has fewer of its cells filled. */
const LEAST_FILLED_SHARE = 0.1
/** A figure, or a letter or tick, as tables of marks have them. */
const isValue = ({ text }: { text: string }) => /^(?:[\p{L}✓✔✗✘]|\P{L}*\d\P{L}*)$/u.test(text)
const isPrice = ({ text }: { text: string }) => /^\P{L}*\d[.,]\d\d\P{L}*$/u.test(text)

export interface Tables {
  tables: TableBlock[]
  /** What lies in none of them. */
  rest: Phrase[]
}

/** The page's tables that rules or tags show, and the phrases that lie in none of them. */
export function ruledTables(source: PageSource, jump: Jump): Tables {
  const tables: TableBlock[] = []
  let rest = source.phrases
  const take = (more: TableBlock[]) => {
    const cells = more.flatMap(({ rows }) => rows.flat())
    const taken = new Set(cells.flatMap(({ phrases }) => phrases.map(({ words }) => words[0])))
    tables.push(...more)
    if (taken.size) rest = rest.filter(({ words }) => !taken.has(words[0]))
  }
  const grids = clusters(source.rules, SNAP).filter(({ members }) => members.length >= 4)
  const level = rest.filter(one => !one.angle && !grids.some(({ box }) => holdsCentre(box, one)))
  for (const { box, members } of grids) {
    const inside = rest.filter(phrase => holdsCentre(box, phrase))
    // No grid holds a table and the text beside it, or another one.
    const named = new Set(inside.flatMap(({ words }) => words[0]!.tag ?? []).map(tag => tag.table))
    if (inside.length < 2 || named.size > 1 || box.h <= SNAP) continue
    const lines = linesOf(inside)
    if (areFigures(lines) && goBeyond(lines, level)) continue
    const grid = withHeads({ ...source, rules: members, phrases: level }, box, jump)
    const table = gridTable({ ...source, ...grid }, grid.box, [...grid.heads, ...inside], jump)
    if (table) take([table])
  }
  take(taggedTables(source, rest))
  for (const bars of barsOf(source)) take(barredTables(bars, source, rest, jump))
  return { tables, rest }
}

/** In ems: the headings of a grid are no further above it, and the lines of one that wraps no further apart. */
const [NEAR, WRAPPED] = [1.5, 0.25]

/** How far a grid reaches with the headings above it, which may have no rules of their own, and its rules with theirs. */
function withHeads({ phrases, rules, fills }: PageSource, box: Rect, jump: Jump) {
  const xs = edgesOf([box.x, rightOf(box), ...rules.filter(({ w }) => !w).map(({ x }) => x)])
  const columns = xs.slice(1).map((right, c) => ({ x: xs[c]! + 1, w: right - xs[c]! - 2 }))
  const isAbove = (phrase: Phrase) =>
    phrase.y < box.y && box.y - phrase.y < 5 * phrase.size && overlap(phrase, box) > 0
  let heads: Phrase[] = []
  const open: Phrase[] = []
  let { y } = box
  for (const line of linesOf(phrases.filter(isAbove)).reverse()) {
    const room = (heads.length ? WRAPPED : NEAR) * line.size
    open.push(...line.phrases)
    const parts = inColumns(open, columns, jump)
    if (y - bottomOf(line) > room || line.cells.some(isAmount) || (heads.length && !parts)) break
    heads = parts ?? []
    y = line.y
  }
  if (!heads.length) return { box, rules, heads }
  y -= SNAP
  const top = { ...box, y, h: box.y - y }
  const edges = [box, ...fills].map(one => ({ ...one, h: 0 })).filter(one => holdsCentre(top, one))
  const drawn = [...rules, ...edges, ...xs.map(x => ({ ...top, x, w: 0 }))]
  return { box: { ...box, y, h: box.h + top.h }, rules: drawn, heads }
}

function edgesOf(places: number[]): number[] {
  const edges: number[] = []
  for (const place of places.sort((a, b) => a - b))
    if (!edges.length || place - edges.at(-1)! > SNAP) edges.push(place)
  return edges
}

/** The stretch between two edges in which a place lies. */
function slotOf(edges: number[], place: number): number {
  return Math.max(
    0,
    edges.slice(0, -1).findLastIndex(edge => edge <= place)
  )
}

/** Where rules show that rows begin. */
function ruledLevels(rules: Rect[], xs: number[]): number[] {
  // Underlines are no edges of rows: those run from one column's edge to another's.
  const isEdge = (x: number) => xs.some(edge => Math.abs(edge - x) <= 2 * SNAP)
  const edges = rules.filter(rule => !rule.h && (isEdge(rule.x) || isEdge(rightOf(rule))))
  const down = rules.filter(({ w }) => !w)
  // Under a heading over several columns, a row may show only in that the columns' rules begin.
  const goesUp = (rule: Rect) =>
    down.some(
      other =>
        Math.abs(other.x - rule.x) < SNAP &&
        other.y < rule.y - SNAP &&
        bottomOf(other) > rule.y - SNAP
    )
  const starts = down.length > MOST_PIECES ? [] : down.filter(rule => !goesUp(rule))
  return [...edges, ...starts].map(({ y }) => y)
}

function gridTable(source: PageSource, box: Rect, all: Phrase[], jump: Jump) {
  const down = source.rules.filter(({ w }) => !w)
  const drawn = edgesOf([box.x, rightOf(box), ...down.map(({ x }) => x)])
  const { xs, phrases } = withUnruledColumns(drawn, all, jump)
  const ruled = edgesOf([box.y, bottomOf(box), ...ruledLevels(source.rules, xs)])
  if (drawn.length < 3 || xs.length > MOST_COLUMNS + 1 || ruled.length > MOST_ROWS) return null
  const ys = withUnruledRows(ruled, xs, phrases)
  const grid = gridOf(source, xs, ys)
  const { rows, hasTop, hasLeft } = grid
  const [height, width] = [ys.length - 1, xs.length - 1]
  const slots = ys.map(() => xs.map((): Phrase[] => []))
  for (const phrase of phrases)
    slots[slotOf(ys, phrase.y + phrase.h / 2)][slotOf(xs, phrase.x + phrase.w / 2)].push(phrase)

  const hasText = (r: number, from: number, to: number) =>
    slots[r].slice(from, to).some(slot => slot.length)
  const isCrossed = (r: number, edge: number) =>
    slots[r].some(slot => slot.some(one => one.x < edge - SNAP && rightOf(one) > edge + SNAP))
  /** Without a rule between them, neighbours are one cell unless each has text of its own. */
  const takesNext = (r: number, c: number, end: number) =>
    !hasLeft(r, end) &&
    !rows[r].some(({ column }) => column === end) &&
    (isCrossed(r, xs[end]) ||
      (drawn.includes(xs[end]) && !(hasText(r, c, end) && hasText(r, end, end + 1))))
  /** Whether a cell goes on in this row. Beside the frame of a table's totals, each has a name of its own. */
  const goesOn = (r: number, c: number, end: number) =>
    ruled.includes(ys[r]) &&
    (hasLeft(r, c) || !hasText(r - 1, c, end) || !hasText(r, c, end)) &&
    xs.slice(c, end).every((_, k) => !hasTop(r, c + k) && (!k || !hasLeft(r, c + k)))
  let [made, filled] = [0, 0]
  for (let r = 0; r < height; r++)
    for (let c = 0, end = 0; c < width; c = end) {
      const above = rows[r].find(({ column }) => column === c)
      end = c + (above?.colSpan ?? 1)
      if (above) continue
      while (end < width && takesNext(r, c, end)) end++
      let low = r + 1
      while (low < height && goesOn(low, c, end)) low++
      const content = slots.slice(r, low).flatMap(row => row.slice(c, end).flat())
      grid.add(content, [r, low], [c, end])
      made++
      if (content.length) filled++
    }
  // A single row ends with an amount, or a text has another line in its cell. Else it is a frame of a drawing.
  const isRow =
    height > 1 ||
    (filled === made &&
      (isPrice(rows[0].at(-1)!) ||
        rows[0].some(({ phrases }) => phrasesByLine(phrases).length > 1)))
  if (!isRow || filled < Math.max(height > 1 ? 3 : 2, LEAST_FILLED_SHARE * made)) return null
  return grid.table()
}

/** In a column, so many cells beside and below each other have columns of their own. */
const LEAST_CELLS = 6

/** Tables of figures often have rules only between the names and the figures, or between groups of columns. */
function withUnruledColumns(drawn: number[], phrases: Phrase[], jump: Jump) {
  const [xs, pieces] = [[...drawn], phrases.filter(({ angle }) => angle)]
  for (const c of drawn.slice(0, -1).keys()) {
    const isInside = ({ angle, x, w }: Phrase) => !angle && slotOf(drawn, x + w / 2) === c
    const inside = phrases.filter(isInside)
    const lines = withAllCells(linesOf(inside), jump)
    const rows = lines.filter(({ cells }) => cells.length > 1)
    const amounts = lines.filter(({ cells }) => isAmount(cells.at(-1)!))
    const marks = rows.filter(({ cells }) => cells.every(isValue))
    const areAlike = lines.every(({ cells }) => cells.length === rows[0]?.cells.length)
    // The words of a heading may be as far apart as cells, above a single column of figures.
    const valued = rows.filter(({ cells }) => isValue(cells.at(-1)!))
    const areFigures = 2 * Math.max(amounts.length, marks.length) >= lines.length
    const areRows = areAlike || (areFigures && 2 * valued.length >= rows.length)
    if (rows.flatMap(({ cells }) => cells).length < LEAST_CELLS || !areRows) {
      pieces.push(...inside)
      continue
    }
    pieces.push(...lines.flatMap(({ phrases }) => phrases))
    const columns = findColumns(lines)
    for (const [i, { x }] of columns.slice(1).entries()) xs.push((rightOf(columns[i]!) + x) / 2)
  }
  return { xs: xs.sort((a, b) => a - b), phrases: pieces }
}

/** Tables of figures often have a rule only every few rows. In a form, labels stand below each other in one cell. */
function withUnruledRows(ruled: number[], xs: number[], phrases: Phrase[]): number[] {
  const columns = xs.slice(1).map((right, c) => ({ x: xs[c]!, w: right - xs[c]! }))
  const lines = linesOf(phrases.filter(({ angle }) => !angle)).map(line => lineOf(line.phrases, xs))
  const middle = ({ y, h }: TextLine) => y + h / 2
  const hasFigure = ({ cells }: TextLine) => cells.slice(1).some(isValue)
  const slabOf = (line: TextLine) => slotOf(ruled, middle(line))
  const slabs = ruled.map((): TextLine[] => [])
  for (const line of lines) slabs[slabOf(line)]!.push(line)
  const isFull = ({ cells }: TextLine) => cells.length === columns.length
  const [top, body, ...others] = slabs.filter(({ length }) => length)
  // Only the columns' names have a rule below them.
  const isOpen = top?.length === 1 && isFull(top[0]!) && !others.length
  const hasPrices = ({ cells }: TextLine) => cells.length > 2 && cells.slice(1).every(isPrice)
  const isShared = (slab: number) =>
    slabs[slab]!.filter(hasFigure).length > 1 ||
    slabs[slab]!.some(hasPrices) ||
    (isOpen && slabs[slab] === body && body!.filter(isFull).length > 2)
  // A heading over several columns has theirs below it.
  const isOver = ({ phrases }: TextLine, { cells }: TextLine) =>
    phrases.some(one => inLine(one, cells).length > 1)
  if (
    !slabs.some((_, slab) => isShared(slab)) &&
    !lines.some((line, i) => i && isOver(lines[i - 1]!, line))
  )
    return ruled
  const added = rowsOf(lines, columns, ruled).flatMap((row, r, rows) => {
    const last = rows[r - 1]?.at(-1)
    const slab = slabOf(row[0]!)
    if (!last || slab !== slabOf(last) || !(isShared(slab) || isOver(last, row[0]!))) return []
    return (Math.max(...rows[r - 1]!.map(bottomOf)) + Math.min(...row.map(({ y }) => y))) / 2
  })
  return [...ruled, ...added].sort((a, b) => a - b)
}
