// Reads printed amounts as numbers, a column at a time: it is all numbers or all text, for the sum of half a column
// is wrong without a sign. And a wrong number is worse than a text.
import { CURRENCY } from '../../../common/currencies'
import { hasCodes } from './codes'
import { hasThreeDecimals, signOf } from './column-signs'
import type { Table } from './csv'
import type { Notation } from './decimal-signs'
import { isBalance } from './heads'
import { isIdentifier, looksLikeIdentifier } from './identifiers'
import { type DecimalSign, isSide, type PrintedAmount, plain, readPrinted } from './printed-amounts'
import {
  type Cell,
  type Column,
  centsOf,
  columnsOf,
  type Figure,
  isFigure,
  type TableColumns
} from './table-columns'

export interface Amount {
  value: number
  /** The number format (ECMA-376, 18.8.31) that shows it as it was printed; none for a plain whole number. */
  format?: string
}

/** The number that a cell stands for; null for text. */
export type CellReader = (row: number, column: number) => Amount | null

/** Spreadsheet programs keep no more digits, and show longer whole numbers as powers of ten. */
const MOST_DIGITS = 15
const LONGEST_PLAIN = 11

/** Two raised digits behind a price, or its currency: its cents, if each price of the column has them, or else a note. */
const CENTS = /(?<=^[^⁰-⁹¹²³]{0,20}\d)(\p{Sc}?)([⁰-⁹¹²³]{2})(?=\D{0,5}$)/u

function withCents(cells: Cell[]): Cell[] {
  const prices = cells.map(({ text }) => {
    const withPoint = text.replace(CENTS, (_, unit, cents) => `.${cents.normalize('NFKC')}${unit}`)
    const amount = withPoint === text ? null : readPrinted(withPoint)
    return amount && { ...amount, sign: undefined }
  })
  if (!cells.every(({ amount }, i) => !amount || prices[i])) return cells
  // Without a currency they may be powers as well, and a single one may be either.
  const areSure = prices.filter(price => price?.unit && price.unit !== '%').length > 1
  return cells.map((cell, i) =>
    prices[i] ? { ...cell, amount: areSure ? prices[i] : null } : cell
  )
}

/** In cents: smaller figures may add up to the next one by chance. */
const LEAST_TOTAL = 10_000

/** Where the last total stands that leaves out the amounts in brackets above it: an offer has the prices of options so. */
function totalWithoutBrackets(cells: Cell[]): number {
  let [last, sum, count] = [-1, 0, 0]
  for (const [i, cell] of cells.entries()) {
    if (!isFigure(cell) || cell.text.startsWith('(')) continue
    const cents = centsOf(cell.amount)
    if (count > 1 && cents >= LEAST_TOTAL && cents === sum) last = i
    sum += cents
    count++
  }
  return last
}

const WITHOUT_WHOLE = /^\D*[-–][.,]\d\d(?!\d)/

/** "-,99 €" costs 99 cents among other prices, none of which is negative or below one. */
function withoutStrokes(cells: Cell[]): Cell[] {
  const isStroke = ({ text }: Cell) => WITHOUT_WHOLE.test(text)
  const prices = cells.filter(cell => cell.amount?.decimals.length === 2 && !isStroke(cell))
  const sizes = prices.map(({ amount }) => (amount!.isNegative ? 0 : Number(amount!.whole)))
  if (sizes.includes(0) || !sizes.some(size => size > 1)) return cells
  return cells.map(cell =>
    cell.amount && isStroke(cell)
      ? { ...cell, amount: { ...cell.amount, isNegative: false } }
      : cell
  )
}

/** Without the amounts that are none. */
const without = (cells: Cell[], isNone: (cell: Figure, i: number) => boolean): Cell[] =>
  cells.map((cell, i) => (isFigure(cell) && isNone(cell, i) ? { ...cell, amount: null } : cell))

/** "(7)" and "(1.2)" may number something, or be a loss. */
const NUMBERING = /^\(\d\d?(?:[.,]\d\d?)?\)$/
/** "S = (1 − a)/b", but no "Profit = income − costs". */
const EQUATION = /\S ?[=≠≈≤≥](?! ?\p{L}{4})/u

/** What stands in brackets is a loss, unless it numbers something, or the total leaves it out. */
function withLosses(cells: Cell[], { width }: TableColumns): Cell[] {
  // What stands in brackets above the first summand belongs to another sum.
  const first = cells.findIndex(cell => isFigure(cell) && !cell.text.startsWith('('))
  const total = totalWithoutBrackets(cells)
  const haveDecimals = cells.some(({ amount }) => amount?.decimals && !amount.unit)
  const isProse = cells.some(({ amount, text }) => !amount && /\p{L}{3}/u.test(text))
  return without(cells, ({ text, amount, row, column }, i) => {
    if (!text.startsWith('(')) return false
    if (i > first && i < total) return true
    const isNear = (other?: Cell) => !!other?.amount && Math.abs(other.row.row - row.row) < 2
    const count = row.amounts.filter(Boolean).length
    const isAlone = count < 2 && !isNear(cells[i - 1]) && !isNear(cells[i + 1])
    const isFirst = !column && (count < width || isProse)
    const isOfEquation = row.cells.some(cell => EQUATION.test(cell))
    // "(1)" and "(2)", or "(1,1)" and "(1,2)", name the columns of a matrix.
    const isIndex =
      row.filled > 1 &&
      (i < first || !!row.cells[0]) &&
      row.cells.every(cell => !cell || NUMBERING.test(cell))
    // Above or below amounts with decimals, "(2)" is a number as well, and "(45.00)" a loss wherever it stands.
    const isCount = !amount.decimals && (isAlone || isFirst || haveDecimals)
    return NUMBERING.test(text) && (isCount || isOfEquation || isIndex)
  })
}

/** Whether "12.50 S" may be taxed at the standard rate. Where commas stand before decimals, it is a debit. */
const isTaxRate = ({ unit, sign }: PrintedAmount) => unit === 'S' && sign === '.'

/** The letters of credits and debits. Among others, they name the rates of a tax. */
const BOTH_SIDES = /^(?:CD|DH|DK|HS)$/

/**
 * What banks mark: a card's statement counts what was spent, in India "12.50 Cr" may be crores, and "12.50 D" is owed in
 * a balance or beside "12.50 C", but else taxed at a rate of that name. So is "12.50 S", the debit of a Swiss account.
 */
function withMarks(cells: Cell[], { columns }: TableColumns): Cell[] {
  const units = new Set(cells.flatMap(({ amount }) => (amount?.decimals ? [amount.unit] : [])))
  const sides = [...units].filter(isSide)
  const letters = [...units]
    .filter(unit => /^[A-Z]$/.test(unit ?? ''))
    .sort()
    .join('')
  const isTaxed = /[AB]/.test(letters)
  const isAccount =
    sides.length > 0 && !isTaxed && columns.some(({ heads }) => heads.some(isBalance))
  const areSides = isAccount || BOTH_SIDES.test(letters) || units.has('Dr') || units.has('dr')
  const areSigned = cells.every(({ amount, text }) => !amount || /[-+]$/.test(text))
  const havePoints = cells.some(({ amount }) => amount?.isGrouped && amount.digits.endsWith('.'))
  const marked = without(cells, ({ text, amount }) => {
    // "2.05 -" is a low value where others have no sign, and "412." counts unless "18,600." stands beside it.
    const isOther = / [-+]$/.test(text) ? !areSigned : !havePoints && amount.digits.endsWith('.')
    const mayBeOther = isTaxRate(amount) || /^[Cc]r$/.test(amount.unit ?? '') || letters === 'D'
    // "12.50K" are thousands, also in a balance.
    const isThousands = amount.unit === 'K' && letters !== 'DK'
    return isOther || isThousands || (mayBeOther && !areSides)
  })
  return marked.map(cell => {
    const { amount } = cell
    const isDebit = amount?.unit === 'D' && areSides
    const isCredit = amount?.unit === 'CR' && !units.has('DR') && sides.length < units.size
    if (!amount || !(isDebit || isCredit)) return cell
    const format = (digits: string) => `${digits};${amount.format(digits).split(';')[0]}`
    return { ...cell, amount: { ...amount, isNegative: true, format } }
  })
}

/** Two cells that were taken for one, or a figure that has lost a sign on a scan. */
const BROKEN = /^[1-9]\d*(?:[., ']+\d+)+$/
const DATE_OR_SECTION = /^\d{1,2}([./ -])\d{1,2}\1(?:\d\d){1,2}$|^\d+(?:\.\d{1,2}){2,}$/
/** "12 kg" can't be added to a 12 below it, nor "1:02.45" to 59.87, nor "1,2 Mio. €" to 850.000. */
const MEASURED = /^[\d.,]+(?: [\p{L}+–-]| ?(?:\p{L}{2,4}|[‰¼½¾]))\.?[²³]?$|^\d+:[0-5]\d[.,]\d/u
const IN_MILLIONS = /^[\d.,]+ ?(?:Mio|Mrd|Tsd|mln|mld|bn|million|billion|thousand)\.?(?!\p{L})/iu

const WITH_BLANK = /\d \d{3}/
/** Beside "3,490.35", "14,613 124 €" and "235 -553", a blank parts two cells and no thousands. */
const PARTED = /\d([.,])\d{3}(?!\1)(?:[.,]\d| \d)|^\d+ -\d+$/

/** "71,669." beside "40" was one amount on a scan. */
const isTorn = ({ row: { cells }, column }: Figure) =>
  [column, column + 1].some(
    at => /\d,\d{3}\.$/.test(cells[at - 1] ?? '') && /^\d\d$/.test(cells[at] ?? '')
  )

/** In "28.7%-£" and "613,317.49", the sign has got into the cell before the amount. */
const WITH_NEXT_SIGN = new RegExp(`[-−–]${CURRENCY}$`, 'u')
const hasLostMinus = ({ row, column }: Figure) =>
  WITH_NEXT_SIGN.test(row.cells[column - 1] ?? '') && !row.amounts[column - 1]

const LEAST_USUAL = 4

/** Among amounts with two decimals, "266855" and "2.66855" have lost a sign on a scan. */
function hasLostSign(figures: Figure[]): boolean {
  const usual = figures.filter(({ amount }) => amount.decimals.length === 2)
  if (usual.length < Math.max(LEAST_USUAL, 0.8 * figures.length)) return false
  const areGrouped = usual.some(({ amount }) => amount.isGrouped)
  return figures.some(({ amount: { decimals, isGrouped, whole } }) =>
    decimals ? decimals.length === 5 : areGrouped && !isGrouped && whole.length > 4
  )
}

const isBroken = (text: string) =>
  IN_MILLIONS.test(text) || (BROKEN.test(text) && !DATE_OR_SECTION.test(text))

/** The cells of a column that stand for numbers. */
function readColumn(column: Column, table: TableColumns, told: Notation): [Cell, Amount][] {
  const { heads } = column
  const sure = without(column.cells, hasLostMinus)
  const cells = withMarks(withLosses(withoutStrokes(withCents(sure)), table), table)
  const figures = cells.filter(isFigure)
  if (!figures.length) return []
  const sign = signOf(column, table, told)
  const values = figures.map(({ amount }) => amountOf(amount, sign))
  if (figures.some(({ amount }, i) => amount.isAmbiguous && !values[i])) return []
  const isCoded = hasCodes(heads, cells, sign)
  // In a list of names and values, each row is something else.
  const isNamed = ({ row, column }: Cell) => column > 0 && /\p{L}/u.test(row.cells[0]!)
  const isList = !heads.length && table.width === 2 && figures.every(isNamed)
  // Below a table, other things may stand in its columns.
  const isInside = ({ row }: Cell) => !isList && 4 * row.filled >= 3 * table.width
  // The last one may be their total.
  const others = cells.slice(0, -1).filter(cell => !cell.amount && isInside(cell))
  const isLost = (cell: Figure, i: number) => !values[i] && isInside(cell)
  if (figures.some(isLost) || hasLostSign(figures.filter(isInside))) return []
  if (others.some(({ text }) => isBroken(text)) || figures.some(isTorn)) return []
  const isIn = (cells: Cell[], pattern: RegExp) =>
    cells.some(({ text }) => pattern.test(plain(text)))
  if (isIn(figures, WITH_BLANK) && table.columns.some(({ cells }) => isIn(cells, PARTED))) return []
  const isText = isCoded || others.some(({ text }) => MEASURED.test(text))
  return figures.flatMap((cell, i): [Cell, Amount][] => {
    const value = values[i]
    const isName = !(heads.length && isInside(cell)) && namesSomething(cell)
    return value && (cell.amount.unit || !(isText || isName)) ? [[cell, value]] : []
  })
}

/** By its looks, or by what stands before it in its row. */
function namesSomething({ text, amount, row, column }: Figure): boolean {
  if (amount.decimals) return false
  let beside = column - 1
  while (beside > 0 && !row.cells[beside]) beside--
  return looksLikeIdentifier(text) || isIdentifier(amount.digits, row.cells[beside] ?? '')
}

/** Null for what can't be read without a doubt. */
function amountOf(amount: PrintedAmount, sign?: DecimalSign): Amount | null {
  const { digits, unit, isNegative, isAmbiguous, format } = amount
  if (isAmbiguous && !sign && !hasThreeDecimals(amount)) return null
  // Where points part the thousands, "4.14291" has lost its comma on a scan.
  const isOther = sign && amount.sign && amount.sign !== sign
  if (isOther && amount.decimals.length > (amount.isGrouped ? 2 : 3)) return null
  const isDecimal = isAmbiguous && (hasThreeDecimals(amount) || digits.includes(sign!))
  const [whole, decimals] = isDecimal ? digits.split(/[.,]/) : [amount.whole, amount.decimals]
  if (whole!.length + decimals!.length > MOST_DIGITS) return null
  const size = Number(`${whole || 0}.${decimals || 0}`)
  const value = Number(`${isNegative ? -size : size}${unit === '%' ? 'e-2' : ''}`)
  const isWhole = !unit && /^\d+$/.test(digits)
  if (isWhole && format('') === '') return digits.length > LONGEST_PLAIN ? null : { value }
  const isGrouped = (amount.isGrouped && !isDecimal) || (!isWhole && size < 1000 && unit !== '%')
  const places = decimals ? `.${'0'.repeat(decimals.length)}` : digits.endsWith('.') ? '.' : ''
  return { value, format: format((isGrouped ? '#,##0' : '0') + places) }
}

/** Reads a cell that is used without the others of its column. */
export function readAmount(cell: string, sign?: DecimalSign): Amount | null {
  const amount = readPrinted(cell)
  // Credits of a card or of thousands of lakhs: only their column tells.
  const isSure = amount && !/^(?:[Cc][Rr]|[CDK])$/.test(amount.unit ?? '') && !isTaxRate(amount)
  return isSure ? amountOf(amount, sign) : null
}

/** Reads the tables on a document's pages, given what the document tells of its decimals. The rows of a page count on. */
export function amountsOnPages(pages: Table[][], told: Notation = {}): CellReader[] {
  const values = pages.map(tables => tables.flat().map((): Amount[] => []))
  for (const table of columnsOf(pages))
    for (const column of table.columns)
      for (const [{ row, column: at }, amount] of readColumn(column, table, told))
        values[row.page]![row.row]![at] = amount
  return values.map(rows => (row, column) => rows[row]?.[column] ?? null)
}

/** Reads the cells of one table. */
export const amountsIn = (table: Table, told?: Notation): CellReader =>
  amountsOnPages([[table]], told)[0]!
