// The columns of a table, from all of its rows at once.
import { rightOf } from '../rects'
import type { TextLine } from './model'

type Line = Pick<TextLine, 'cells'>

export interface Stretch {
  x: number
  w: number
}

/** The stretch that a column's cells cover, and the lines that have one of them. */
export interface Column extends Stretch {
  lines: Set<Line>
}

/** By how much two stretches share the page's width. */
export const overlap = (a: Stretch, b: Stretch) =>
  Math.min(rightOf(a), rightOf(b)) - Math.max(a.x, b.x)

/** In points: cells without padding may share so much with their neighbours in other rows. */
const TOUCHING = 0.15

/** Those of some columns or cells that stand above or below a cell. */
export const inLine = <One extends Stretch>(cell: Stretch, among: One[]) =>
  among.filter(other => overlap(other, cell) > 0)

function widen(column: Stretch, by: Stretch): void {
  const right = Math.max(rightOf(column), rightOf(by))
  column.x = Math.min(column.x, by.x)
  column.w = right - column.x
}

/** A figure, and no year or date, which may be above a column. */
export const isAmount = ({ text }: { text: string }) =>
  /^\P{L}*\d\P{L}*$/u.test(text) && !/(?:19|20)\d\d$/.test(text)

const isOfAmounts = (column: Column) =>
  [...column.lines].some(({ cells }) =>
    cells.some(cell => overlap(column, cell) > 0 && isAmount(cell))
  )

export const hasAmounts = ({ cells }: Line) => cells.some(isAmount)

/** The names of a table's columns: the lines before any figures, and the first one of a table without. */
export function headsOf<Row extends Line>(lines: Row[]): Row[] {
  const first = lines.findIndex(hasAmounts)
  // Some figures with their own names may stand above those of all columns.
  const most = Math.max(...lines.map(({ cells }) => cells.length))
  const full = lines.findIndex(({ cells }) => cells.length === most)
  const [names, row] = lines.slice(full)
  const areBelow = first >= 0 && first < full && !hasAmounts(names!) && !!row && hasAmounts(row)
  return lines.slice(0, areBelow ? full + 1 : first < 0 ? 1 : first)
}

/** The shorter lines below the last full row. */
function totalsOf<Row extends Line>(lines: Row[]): Set<Row> {
  const most = Math.max(...lines.filter(hasAmounts).map(({ cells }) => cells.length))
  const last = lines.findLastIndex(line => hasAmounts(line) && line.cells.length === most)
  return new Set(last < 0 ? [] : lines.slice(last + 1))
}

/** In points: figures have a heading, however far they are from it. The names of the rows may have none. */
const BARE = 10_000

/** Which neighbours are a heading and what stands below it, so that they are close to each other and few are left over. */
function pairsAmong(
  columns: Column[],
  isHeading: (column: Column) => boolean,
  areMixed: (a: Column, b: Column) => boolean,
  shareLine: (a: Column, b: Column) => boolean
): [Column, Column][] {
  let [before, best]: { cost: number; pairs: [Column, Column][] }[] = [
    { cost: 0, pairs: [] },
    { cost: 0, pairs: [] }
  ]
  const isTop = columns.map(isHeading)
  for (const [i, column] of columns.entries()) {
    const isBare = isTop[i] || isOfAmounts(column)
    let next = { cost: best!.cost + (isBare ? BARE : 0), pairs: best!.pairs }
    const last = columns[i - 1]
    const mayPair = last && (isTop[i] !== isTop[i - 1] || areMixed(last, column))
    if (mayPair && !shareLine(last, column)) {
      const cost = before!.cost - overlap(last, column)
      const pair: [Column, Column] = isTop[i] ? [last, column] : [column, last]
      if (cost < next.cost) next = { cost, pairs: [...before!.pairs, pair] }
    }
    before = best
    best = next
  }
  return best!.pairs
}

/**
 * Cells that overlap from above are one column, however they are aligned. The rows with most cells come
 * first, and their narrow ones, so that a heading over several columns doesn't melt them into one.
 */
export function findColumns(lines: Line[]): Column[] {
  const cells = lines.flatMap(line => line.cells.map(cell => ({ cell, line })))
  let columns: Column[] = []
  const shareLine = (a: Column, b: Column) => {
    for (const line of a.lines) if (b.lines.has(line)) return true
    return false
  }
  const absorb = (into: Column, other: Column) => {
    widen(into, other)
    for (const line of other.lines) into.lines.add(line)
    columns = columns.filter(column => column !== other)
  }
  cells.sort((a, b) => b.line.cells.length - a.line.cells.length || a.cell.w - b.cell.w)
  for (const { cell, line } of cells) {
    const [column, ...others] = columns.filter(other => overlap(other, cell) > TOUCHING)
    if (!column) {
      columns.push({ x: cell.x, w: cell.w, lines: new Set([line]) })
      continue
    }
    const met = [column, ...others]
    if (others.length && met.some((a, i) => met.slice(i + 1).some(b => shareLine(a, b)))) continue
    // Debits and credits never stand in one row, but their figures are not below each other.
    if (others.length && met.filter(isOfAmounts).length > 1) continue
    widen(column, cell)
    column.lines.add(line)
    for (const other of others) absorb(column, other)
  }
  columns.sort((a, b) => a.x - b.x)
  // A heading in the middle of its column, or at its left, may miss what stands below it.
  const heads = new Set(headsOf(lines))
  const totals = totalsOf(lines)
  // The names of totals may stand below it, too.
  const isHeading = (column: Column) => {
    const others = [...column.lines].filter(line => !heads.has(line))
    const areNames =
      others.every(line => totals.has(line) && line.cells.length > 1) && !isOfAmounts(column)
    return !others.length || (others.length < column.lines.size && areNames)
  }
  // They are no names of a column that has one, be it on another line of the heading.
  const isNamed = (column: Column) => {
    const lines = [...column.lines]
    return (
      lines.some(line => heads.has(line) && !hasAmounts(line)) &&
      !lines.every(line => heads.has(line))
    )
  }
  /** Whether "ill" and "n/a" stand at the left of a column, and its figures at the right. */
  const areMixed = (texts: Column, figures: Column) => {
    const own = [...texts.lines]
    // The names of narrow columns may be as close to each other as words.
    const hasName = (column: Column) =>
      [...heads].some(({ cells }) => inLine(column, cells).length > 0)
    return (
      !isOfAmounts(texts) &&
      isOfAmounts(figures) &&
      own.length > 1 &&
      own.some(line => !heads.has(line)) &&
      own.every(line => heads.has(line) || hasAmounts(line)) &&
      hasName(texts) !== hasName(figures)
    )
  }
  const areApart = (a: Column, b: Column) => shareLine(a, b) || (isNamed(a) && isNamed(b))
  for (let count = 1; count; ) {
    const pairs = pairsAmong(columns, isHeading, areMixed, areApart)
    for (const [into, other] of pairs) absorb(into, other)
    count = pairs.length
  }
  return columns
}

/** The column that a piece of text overlaps most, or lies nearest to. */
export function columnAt(columns: Stretch[], piece: Stretch): number {
  let [at, most] = [-1, Number.NEGATIVE_INFINITY]
  for (let i = 0; i < columns.length; i++) {
    const shared = overlap(columns[i]!, piece)
    if (shared > most) [at, most] = [i, shared]
  }
  return at
}
