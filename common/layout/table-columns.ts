// The columns of a table, from all of its rows at once.
import { rightOf } from '../rects'
import type { TextLine } from './model'

export interface Stretch {
  x: number
  w: number
}

/** The stretch that a column's cells cover, and the lines that have one of them. */
export interface Column extends Stretch {
  lines: Set<TextLine>
  /** It has the currency's signs of the figures beside it, as accounts are set. */
  isSigns: boolean
}

export const isCurrency = (text: string): boolean => /^\p{Sc}$/u.test(text)

/** By how much two stretches share the page's width. */
export const overlap = (a: Stretch, b: Stretch) =>
  Math.min(rightOf(a), rightOf(b)) - Math.max(a.x, b.x)

function widen(column: Stretch, by: Stretch): void {
  const right = Math.max(rightOf(column), rightOf(by))
  column.x = Math.min(column.x, by.x)
  column.w = right - column.x
}

/** A figure, and no year or date, which may be above a column. */
export const isAmount = ({ text }: { text: string }) =>
  /^\P{L}*\d\P{L}*$/u.test(text) && !/(?:19|20)\d\d$/.test(text)

const hasAmounts = (column: Column) =>
  [...column.lines].some(({ cells }) =>
    cells.some(cell => isAmount(cell) && overlap(column, cell) > 0)
  )

/** The lines before any figures, and the first one of a table without. */
function headingsAmong(lines: TextLine[]): Set<TextLine> {
  const first = lines.findIndex(({ cells }) => cells.some(isAmount))
  return new Set(lines.slice(0, first < 0 ? 1 : first))
}

/**
 * Cells that overlap from above are one column, however they are aligned. The rows with most cells come
 * first, and their narrow ones, so that a heading over several columns doesn't melt them into one.
 */
export function findColumns(lines: TextLine[]): Column[] {
  const cells = lines.flatMap(line => line.cells.map(cell => ({ cell, line })))
  let columns: Column[] = []
  const shareLine = (a: Column, b: Column) => {
    for (const line of a.lines) if (b.lines.has(line)) return true
    return false
  }
  const absorb = (into: Column, other: Column) => {
    widen(into, other)
    for (const line of other.lines) into.lines.add(line)
    into.isSigns &&= other.isSigns
    columns = columns.filter(column => column !== other)
  }
  cells.sort((a, b) => b.line.cells.length - a.line.cells.length || a.cell.w - b.cell.w)
  for (const { cell, line } of cells) {
    const [column, ...others] = columns.filter(one => overlap(one, cell) > 0)
    if (!column) {
      const { x, w, text } = cell
      columns.push({ x, w, lines: new Set([line]), isSigns: isCurrency(text) })
      continue
    }
    const met = [column, ...others]
    if (others.length && met.some((a, i) => met.slice(i + 1).some(b => shareLine(a, b)))) continue
    // Debits and credits never stand in one row, but their figures are not below each other.
    if (met.filter(hasAmounts).length > 1) continue
    widen(column, cell)
    column.lines.add(line)
    column.isSigns &&= isCurrency(cell.text)
    for (const other of others) absorb(column, other)
  }
  columns.sort((a, b) => a.x - b.x)
  // A heading in the middle of its column, or at its left, may miss what stands below it.
  const headings = headingsAmong(lines)
  const isHeading = (column: Column) => [...column.lines].every(line => headings.has(line))
  for (let i = 0; i < columns.length; i++) {
    const column = columns[i]!
    const free = [columns[i - 1], columns[i + 1]].filter(
      one => !!one && !isHeading(one) && !shareLine(column, one)
    )
    // The names of the rows may have no heading, but figures do.
    const [own] = free.sort(
      (a, b) =>
        Number(hasAmounts(b!)) - Number(hasAmounts(a!)) || overlap(b!, column) - overlap(a!, column)
    )
    if (own && isHeading(column)) absorb(own, column)
    else if (column.isSigns && columns[i + 1]?.isSigns === false) absorb(column, columns[i + 1]!)
    else continue
    i = Math.max(-1, i - 2)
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
