// What stands before the decimals of a column: whether its "1.200" is a thousand.
import { WITH_THREE_DECIMALS } from '../../../common/currencies'
import { mostOf, type Notation, type SignCount } from './decimal-signs'
import { isUnit, type Kind, kindOf } from './heads'
import type { DecimalSign, PrintedAmount } from './printed-amounts'
import {
  type Column,
  type Figure,
  figuresIn,
  MAJORITY,
  type TableColumns,
  tellingFigures
} from './table-columns'

export const hasThreeDecimals = ({ unit = '' }: PrintedAmount) => WITH_THREE_DECIMALS.includes(unit)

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

export interface TableSigns extends TableColumns {
  /** How often the kind of a column's figures tells each sign. */
  kinds: SignCount
  /** The same of all tables. */
  allKinds: SignCount
}

export function withKinds(tables: TableColumns[]): TableSigns[] {
  const allKinds = { '.': 0, ',': 0 }
  return tables.map(table => {
    const kinds = { '.': 0, ',': 0 }
    for (const column of table.columns) {
      const { sign } = kindSignOf(column, table.columns)
      if (!sign) continue
      kinds[sign]++
      allKinds[sign]++
    }
    return { ...table, kinds, allKinds }
  })
}

/** Seconds and degrees often have points where other figures have commas. */
const EXACT =
  /(?<!\p{L})(?:lat|lon|lng|gps|sec|sek|time|zeit)(?!\p{L})|(?:latitud|longitud|koordinat|coordinat|breitengrad|längengrad|seconds|sekunden|rundenzeit|laufzeit)/iu

/**
 * What stands before the decimals of a column; undefined where that is in doubt. Figures without doubt say it, in
 * the column, its table or the document, then the kind of its figures, and then the language.
 */
export function signOf(column: Column, table: TableSigns, told: Notation): DecimalSign | undefined {
  const figures = figuresIn(column)
  const telling = tellingFigures(figures)
  if (telling.length) {
    const grouped = telling.filter(({ amount }) => amount.isGrouped)
    return mostOf(signsIn(grouped), MAJORITY) ?? mostOf(signsIn(telling), MAJORITY)
  }
  const { sign, isProven } = kindSignOf(column, table.columns)
  const inTable = mostOf(table.signs, MAJORITY)
  if (inTable) return isProven && sign !== inTable ? undefined : inTable
  const sure = told.ofPages?.[column.cells[0]!.row.table] ?? told.sure
  if (sign) return sure && sure !== sign ? undefined : sign
  // 9.50 may be a time. If it is a price, 1.250 isn't a thousand.
  const seeming = mostOf(signsIn(figures))
  const byKind = mostOf(table.kinds, MAJORITY) ?? mostOf(table.allKinds, MAJORITY)
  const isExact = column.heads.some(head => EXACT.test(head))
  const rest = sure ?? (isExact ? undefined : (byKind ?? told.likely ?? told.language))
  const isDoubtful = seeming && rest !== seeming && figures.some(({ amount }) => amount.isAmbiguous)
  if (isDoubtful && rest) return undefined
  // Where no word contradicts a tag that says English, "1,234" is a thousand, but "1.234" may be one as well.
  const isEnglish =
    told.mayBeEnglish && figures.some(({ amount }) => /^\d+,\d{3}$/.test(amount.digits))
  return rest ?? seeming ?? (isEnglish ? '.' : undefined)
}
