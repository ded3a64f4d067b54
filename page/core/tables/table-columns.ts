// Which cells stand in one column: below one head, over totals and blanks, and on through the pages.
import { FIGURE } from '../../../common/layout/row-signs'
import { hasCodes } from './codes'
import type { Table } from './csv'
import { mostOf, type SignCount, tellsSign } from './decimal-signs'
import {
  type DecimalSign,
  type PrintedAmount,
  readPrinted,
  signOfThousand
} from './printed-amounts'

export interface Row {
  /** The page that it is read from, and its place there. */
  page: number
  row: number
  cells: string[]
  amounts: (PrintedAmount | null)[]
  filled: number
}

export interface Cell {
  text: string
  amount: PrintedAmount | null
  row: Row
  column: number
}

/** A cell that has a figure. */
export interface Figure extends Cell {
  amount: PrintedAmount
}
export const isFigure = (cell: Cell): cell is Figure => !!cell.amount
export const figuresIn = ({ cells }: Column): Figure[] => cells.filter(isFigure)

/** So many times as many amounts must tell one sign as the other. */
export const MAJORITY = 4

export interface Column {
  /** The words above its figures, the nearest first. */
  heads: string[]
  cells: Cell[]
  hasFigures: boolean
}

/** Of so many lines may a head be. */
const MOST_HEADS = 3

/** Heads may be years. */
const YEAR = /^(?:19|20)\d\d$/
/** "Umsatz 2026", "2. Hj." and "30 days" are heads, "24 pcs" and "1,2 Mio. €" are none. */
const isName = (text: string) =>
  /\p{L}/u.test(text) && !FIGURE.test(text) && !/^\d+[.,]\d/.test(text)

function rowOf(cells: string[], page: number, row: number): Row {
  const texts = cells.map(cell => cell.trim())
  const amounts = texts.map(text => (text ? readPrinted(text) : null))
  return { page, row, cells: texts, amounts, filled: texts.filter(Boolean).length }
}

/** The columns of one table, which may go on over several pages. */
export interface TableColumns {
  columns: Column[]
  /** How often each sign stands before the decimals of its amounts. */
  signs: SignCount
  /** How many cells its fullest row of figures has. */
  width: number
}

/** So many figures at most are added up. */
const LONGEST_SUM = 40

export const centsOf = ({ whole, decimals, isNegative }: PrintedAmount): number =>
  Math.round(Number(`${whole || 0}.${decimals || 0}`) * 100) * (isNegative ? -1 : 1)

/** "4.529" behind 4.105, 224 and 200 is their sum, and a thousand then. Decimals alone would add up as well. */
function signsOfSums(amounts: PrintedAmount[]): DecimalSign[] {
  return amounts.flatMap((total, i) => {
    if (!total.isAmbiguous || i < 2) return []
    const wanted = centsOf(total)
    let sum = 0
    let isPlain = false
    for (let k = i - 1; k >= Math.max(0, i - LONGEST_SUM); k--) {
      sum += centsOf(amounts[k]!)
      isPlain ||= !amounts[k]!.isAmbiguous && amounts[k]!.whole.length > 1
      if (sum === wanted && isPlain && i - k > 1) return signOfThousand(total)
    }
    return []
  })
}

/** Beside 850, "1.200" is a thousand for certain: nobody prints that 0 and no decimals there. */
function signOfWhole(figures: Figure[]): DecimalSign | undefined {
  const round = figures.find(({ amount }) => amount.isAmbiguous && amount.digits.endsWith('0'))
  const isBeside = figures.some(({ text }) => /^\d{3}$/.test(text))
  return round && isBeside ? signOfThousand(round.amount) : undefined
}

function readTable(rows: Row[]): TableColumns {
  const columns: Column[] = []
  const signs = { '.': 0, ',': 0 }
  let width = 0
  for (const row of rows) {
    const hasFigures = row.amounts.some((amount, i) => amount && !YEAR.test(row.cells[i]!))
    if (hasFigures) width = Math.max(width, row.filled)
    for (const [i, text] of row.cells.entries()) {
      const column = (columns[i] ??= { heads: [], cells: [], hasFigures: false })
      const amount = row.amounts[i]!
      const isHead = !hasFigures && !column.hasFigures && isName(text)
      if (isHead) column.heads = [text, ...column.heads.slice(0, MOST_HEADS - 1)]
      else if (text) column.cells.push({ text, amount, row, column: i })
      if (amount && hasFigures) column.hasFigures = true
    }
  }
  for (const column of columns) {
    // "561.02" may be a code.
    if (hasCodes(column.heads, column.cells)) continue
    const figures = figuresIn(column)
    const sign = signOfWhole(figures)
    if (sign) signs[sign]++
    for (const { amount } of figures) if (tellsSign(amount)) signs[amount.sign!]++
  }
  const inRows = rows.map(({ amounts }) => amounts.filter(amount => !!amount))
  const inColumns = columns.map(column => figuresIn(column).map(({ amount }) => amount))
  for (const sign of [...inRows, ...inColumns].flatMap(signsOfSums)) signs[sign]++
  return { columns, signs, width }
}

/** Whether a table has more rows of another one: its figures stand in the same columns, below the same heads. */
function goesOn(next: TableColumns, last: TableColumns): boolean {
  const areSame = next.columns.every(({ hasFigures, heads: [head] }, i) => {
    const above = last.columns[i]
    return !hasFigures || (head ? head === above?.heads[0] : above?.hasFigures || above?.heads[0])
  })
  const [sign, lastSign] = [mostOf(next.signs), mostOf(last.signs)]
  return areSame && (!sign || !lastSign || sign === lastSign)
}

/** The columns of all tables on a document's pages. */
export function columnsOf(pages: Table[][]): TableColumns[] {
  const all: TableColumns[] = []
  let previous: TableColumns[] = []
  for (const [page, tables] of pages.entries()) {
    let row = 0
    for (const [i, rows] of tables.entries()) {
      const next = readTable(rows.map(cells => rowOf(cells, page, row++)))
      const hasHeads = next.columns.some(({ hasFigures, heads }) => hasFigures && heads.length)
      // Without heads, a page may begin with more rows of the last table.
      const last = (hasHeads ? all : i ? [] : previous).findLast(table => goesOn(next, table))
      previous = [last ?? next]
      if (!last) {
        all.push(next)
        continue
      }
      for (const sign of ['.', ','] as const) last.signs[sign] += next.signs[sign]
      last.width = Math.max(last.width, next.width)
      for (const [i, column] of next.columns.entries()) {
        if (last.columns[i]) for (const cell of column.cells) last.columns[i].cells.push(cell)
        else last.columns.push(column)
      }
    }
  }
  return all
}
