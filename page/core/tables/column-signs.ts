// What stands before the decimals of a column: whether its "1.200" is a thousand.
import { WITH_THREE_DECIMALS } from '../../../common/currencies'
import { mostOf, type Notation, type SignCount, tellsSign } from './decimal-signs'
import { isCounted, isForEach } from './heads'
import { type DecimalSign, type PrintedAmount, signOfThousand } from './printed-amounts'
import { type Column, type Figure, figuresIn, MAJORITY, type TableColumns } from './table-columns'

export const hasThreeDecimals = ({ unit = '' }: PrintedAmount) => WITH_THREE_DECIMALS.includes(unit)

/** How often each sign stands before the decimals of these. */
const signsIn = (figures: Figure[]): SignCount => {
  const count = { '.': 0, ',': 0 }
  for (const { amount } of figures) if (amount.sign) count[amount.sign]++
  return count
}

/** Seconds and degrees often have points where other figures have commas. */
const EXACT =
  /(?<!\p{L})(?:lat|lon|lng|gps|sec|sek|time|zeit)(?!\p{L})|(?:latitud|longitud|koordinat|coordinat|breitengrad|längengrad|seconds|sekunden|rundenzeit|laufzeit)/iu

/** Whether a column counts something or has sums of money. */
function areWhole({ heads }: Column, figures: Figure[]): boolean {
  if (figures.every(({ amount }) => amount.unit && amount.unit !== '%'))
    return !heads.some(isForEach)
  // Figures with three decimals have them all.
  return heads.some(isCounted) || figures.filter(({ text }) => /^\d{1,3}$/.test(text)).length > 1
}

/**
 * What stands before the decimals of a column; undefined where that is in doubt. Figures without doubt say it, in the
 * column, its table, its page or the document. All that only makes it likely has to agree: the language, what the
 * column has, and figures that may also be times or sections.
 */
export function signOf(
  column: Column,
  { signs }: TableColumns,
  told: Notation
): DecimalSign | undefined {
  const figures = figuresIn(column)
  const telling = figures.filter(({ amount }) => tellsSign(amount))
  if (telling.length) {
    const grouped = telling.filter(({ amount }) => amount.isGrouped)
    return mostOf(signsIn(grouped), MAJORITY) ?? mostOf(signsIn(telling), MAJORITY)
  }
  const ambiguous = figures.filter(({ amount }) => amount.isAmbiguous && !hasThreeDecimals(amount))
  const inTable = mostOf(signs, MAJORITY)
  const sure = inTable ?? told.ofPages?.[column.cells[0]!.row.page] ?? told.sure
  if (!ambiguous.length) return sure ?? told.language
  const whole = signOfThousand(ambiguous[0]!.amount)
  const parting = whole === '.' ? ',' : '.'
  // 9.50 may be a time. If it is a price, 1.250 isn't a thousand.
  const seeming = mostOf(signsIn(figures))
  const likely: (DecimalSign | undefined)[] = [
    told.language,
    areWhole(column, figures) || (told.mayBeEnglish && parting === ',') ? whole : undefined,
    column.heads.some(head => EXACT.test(head)) ? parting : undefined
  ]
  const said = [seeming, ...(sure ? [sure] : likely)].filter(sign => !!sign)
  return said.every(sign => sign === said[0]) ? said[0] : undefined
}
