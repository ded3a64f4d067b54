// Reads printed amounts as numbers, a column at a time: it is all numbers or all text, for the sum of half a column
// is wrong without a sign. And a wrong number is worse than a text.
import { WITH_THREE_DECIMALS } from '../../../common/currencies'
import { hasCodes, hasIdentifiers } from './codes'
import type { Table } from './csv'
import { mostOf, type Notation, type SignCount, tellsSign } from './decimal-signs'
import { isUnit, type Kind, kindOf } from './heads'
import { isIdentifier, looksLikeIdentifier } from './identifiers'
import type { DecimalSign, PrintedAmount } from './printed-amounts'
import { type Cell, type Column, columnsOf, type TableColumns } from './table-columns'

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

const hasThreeDecimals = ({ unit = '' }: PrintedAmount) => WITH_THREE_DECIMALS.includes(unit)

/** A cell that has a figure. */
interface Figure extends Cell {
  amount: PrintedAmount
}
const isFigure = (cell: Cell): cell is Figure => !!cell.amount
const figuresIn = ({ cells }: Column) => cells.filter(isFigure)

/** How often each sign stands before the decimals of these. */
const signsIn = (figures: Figure[]): SignCount => {
  const count = { '.': 0, ',': 0 }
  for (const { amount } of figures) if (amount.sign) count[amount.sign]++
  return count
}

/** "1.200" as a thousand: whether the others in its column prove it, or the kind of its figures only says so. */
type Thousands = 'proven' | 'likely' | 'unknown'

function areThousands(ambiguous: Figure[], figures: Figure[], kind?: Kind): Thousands {
  const whole = figures.filter(({ amount }) => !amount.decimals && !amount.isGrouped)
  const isRound = ambiguous.some(({ amount }) => amount.digits.endsWith('0'))
  // Beside 850, 1.200 has no three decimals, or 850 had them, too.
  if (isRound && whole.some(({ amount }) => kind === 'counted' || amount.whole.length === 3))
    return 'proven'
  const isMoney = ambiguous.every(({ amount }) => amount.unit && amount.unit !== '%')
  if (isMoney && kind !== 'measured') return 'proven'
  if (kind !== 'counted') return kind === 'paid' ? 'likely' : 'unknown'
  // "12,000" pieces may be twelve, and "1.250" in a row of kilos more than one.
  const round = ambiguous.filter(({ amount }) => amount.digits.endsWith('000'))
  const isMeasured = ambiguous.some(({ row }) => row.cells.some(isUnit))
  return whole.length || (2 * round.length < ambiguous.length && !isMeasured) ? 'likely' : 'unknown'
}

/** So many words make a title, and no sentence. */
const LONGEST_TITLE = 5

/** What the figures of a column are: by its head, else by the names of their rows, else by the table's title. */
function kindIn(column: Column, figures: Figure[], [first]: Column[]): Kind | undefined {
  const kind = column.heads.map(kindOf).find(Boolean)
  if (kind || !first || first === column) return kind
  const kinds = figures.map(({ row }) => kindOf(row.cells[0]!))
  if (2 * kinds.filter(kind => kind && kind !== 'measured').length > kinds.length)
    return kinds.includes('measured') ? undefined : kinds.find(Boolean)
  const titles = first.heads.slice(1).filter(title => title.split(' ').length <= LONGEST_TITLE)
  return titles.map(kindOf).find(Boolean)
}

/** What the kind of its figures says of the sign before a column's decimals. */
function kindSignOf(column: Column, columns: Column[]): { sign?: DecimalSign; isProven?: boolean } {
  const figures = figuresIn(column)
  const ambiguous = figures.filter(({ amount }) => amount.isAmbiguous && !hasThreeDecimals(amount))
  const groups = new Set(ambiguous.map(({ amount }) => (amount.digits.includes('.') ? '.' : ',')))
  if (groups.size !== 1) return {}
  const how = areThousands(ambiguous, figures, kindIn(column, ambiguous, columns))
  return how === 'unknown' ? {} : { sign: groups.has('.') ? ',' : '.', isProven: how === 'proven' }
}

interface TableSigns extends TableColumns {
  /** How often the kind of a column's figures tells each sign. */
  kinds: SignCount
}

function withKinds(table: TableColumns): TableSigns {
  const kinds = { '.': 0, ',': 0 }
  for (const column of table.columns) {
    const { sign } = kindSignOf(column, table.columns)
    if (sign) kinds[sign]++
  }
  return { ...table, kinds }
}

/** So many times as many amounts must tell one sign as the other. */
const MAJORITY = 4

/**
 * What stands before the decimals of a column; undefined where that is in doubt. Figures without doubt say it, in
 * the column, its table or the document, then the kind of its figures, and then the language.
 */
function signOf(column: Column, table: TableSigns, told: Notation): DecimalSign | undefined {
  const figures = figuresIn(column)
  const own = signsIn(figures.filter(({ amount }) => tellsSign(amount)))
  if (own['.'] || own[',']) {
    const grouped = signsIn(figures.filter(({ amount }) => amount.isGrouped))
    return mostOf(grouped, MAJORITY) ?? mostOf(own, MAJORITY)
  }
  const { sign, isProven } = kindSignOf(column, table.columns)
  const inTable = mostOf(table.signs, MAJORITY)
  if (inTable) return isProven && sign !== inTable ? undefined : inTable
  const sure = told.ofPages?.[column.cells[0]!.row.table] ?? told.sure
  if (sign) return sure && sure !== sign ? undefined : sign
  // 9.50 may be a time. If it is a price, 1.250 isn't a thousand.
  const seeming = mostOf(signsIn(figures))
  const rest = sure ?? mostOf(table.kinds, MAJORITY) ?? told.likely ?? told.language
  const isDoubtful = seeming && rest !== seeming && figures.some(({ amount }) => amount.isAmbiguous)
  if (isDoubtful && rest) return undefined
  // Where no word contradicts a tag that says English, "1,234" is a thousand, but "1.234" may be one as well.
  const isEnglish =
    told.mayBeEnglish && figures.some(({ amount }) => /^\d+,\d{3}$/.test(amount.digits))
  return rest ?? seeming ?? (isEnglish ? '.' : undefined)
}

/** What banks mark: a card's statement counts what was spent, and in India "12.50 Cr" may be crores. */
function withMarks(cells: Cell[]): Cell[] {
  const has = (unit?: string) =>
    cells.some(({ amount }) => amount?.decimals && amount.unit === unit)
  return cells.map(cell => {
    const { amount, text } = cell
    const isCrore = amount?.unit === 'Cr' && !has('Dr')
    // Above or below amounts with decimals, "(2)" is a number.
    if (isCrore || (/^\(\d\d?\)$/.test(text) && has(undefined))) return { ...cell, amount: null }
    if (amount?.unit !== 'CR' || has('DR') || !has(undefined)) return cell
    const format = (digits: string) => `${digits};${amount.format(digits).split(';')[0]}`
    return { ...cell, amount: { ...amount, isNegative: true, format } }
  })
}

/** Two cells that were taken for one, or a figure that has lost a sign on a scan. */
const BROKEN = /^[1-9]\d*(?:[., ']+\d+)+$/
const DATE_OR_SECTION = /^\d{1,2}([./ -])\d{1,2}\1(?:\d\d){1,2}$|^\d+(?:\.\d{1,2}){2,}$/
/** "12 kg" can't be added to a 12 below it, nor "1,2 Mio. €" to 850.000. */
const MEASURED = /^[\d.,]+ ?(?:\p{L}{1,4}|‰)\.?[²³]?$/u
const IN_MILLIONS = /^[\d.,]+ ?(?:Mio|Mrd|Tsd|mln|mld|bn|million|billion|thousand)\.?(?!\p{L})/iu

const isBroken = (text: string) =>
  IN_MILLIONS.test(text) ||
  (BROKEN.test(text) && !DATE_OR_SECTION.test(text) && !looksLikeIdentifier(text))

/** Below so many rows the last one is their total. */
const LONG_COLUMN = 10

/** The cells of a column that stand for numbers. */
function readColumn(column: Column, table: TableSigns, told: Notation): [Cell, Amount][] {
  const { heads } = column
  const cells = withMarks(column.cells)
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
  const isTotal = (cell: Cell) => cell === cells.at(-1) && figures.length >= LONG_COLUMN
  const others = cells.filter(cell => !cell.amount && isInside(cell) && !isTotal(cell))
  const isLost = (cell: Figure, i: number) => !values[i] && isInside(cell)
  if (figures.some(isLost) || others.some(({ text }) => isBroken(text))) return []
  const isText =
    isCoded ||
    (!isList && hasIdentifiers(heads, cells)) ||
    others.some(({ text }) => MEASURED.test(text))
  return figures.flatMap((cell, i): [Cell, Amount][] => {
    const value = values[i]
    const isName = !heads.length || !isInside(cell) ? namesSomething(cell) : false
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
  if (sign && amount.sign && amount.sign !== sign && amount.decimals.length > 3) return null
  const isDecimal = isAmbiguous && (hasThreeDecimals(amount) || digits.includes(sign!))
  const [whole, decimals] = isDecimal ? digits.split(/[.,]/) : [amount.whole, amount.decimals]
  if (whole!.length + decimals!.length > MOST_DIGITS) return null
  const size = Number(`${whole || 0}.${decimals || 0}`)
  const value = Number(`${isNegative ? -size : size}${unit === '%' ? 'e-2' : ''}`)
  const isWhole = !unit && /^\d+$/.test(digits)
  if (isWhole && format('') === '') return digits.length > LONGEST_PLAIN ? null : { value }
  const isGrouped = (amount.isGrouped && !isDecimal) || (!isWhole && size < 1000 && unit !== '%')
  const places = decimals && `.${'0'.repeat(decimals.length)}`
  return { value, format: format((isGrouped ? '#,##0' : '0') + places) }
}

/** Reads tables that are a document's pages or parts of them, given what the document tells of its decimals. */
export function amountsInAll(tables: Table[], told: Notation = {}): CellReader[] {
  const values = tables.map(table => table.map((): Amount[] => []))
  for (const table of columnsOf(tables).map(withKinds))
    for (const column of table.columns)
      for (const [{ row, column: at }, amount] of readColumn(column, table, told))
        values[row.table]![row.row]![at] = amount
  return values.map(rows => (row, column) => rows[row]?.[column] ?? null)
}

/** Reads the cells of one table. */
export const amountsIn = (table: Table, told?: Notation): CellReader =>
  amountsInAll([table], told)[0]!
