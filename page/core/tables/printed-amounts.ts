// What a single cell can mean as an amount. "1.200" can mean two, so its column decides.
import { CURRENCY } from '../../../common/currencies'

/** What stands before the decimals. */
export type DecimalSign = '.' | ','
export const OTHER = { '.': ',', ',': '.' } as const

/** With plain blanks, apostrophes and minus signs, and without what stands for no cents in Sweden and India. */
export const plain = (text: string) =>
  text
    .replace(/(?<=\d)[:/]-(?!\d)/g, '')
    .replace(/\s/g, ' ')
    .replace(/[’‘´`]/g, "'")
    .replace(/[−–‐‑]/g, '-')
    .trim()

export interface Figure {
  whole: string
  decimals: string
  isGrouped: boolean
  /** What stands before the decimals, if the figure tells it. */
  sign?: DecimalSign
  /** "1.200" may also be 1.2. */
  isAmbiguous: boolean
}

/** Groups of thousands, or lakhs and crores, or none, and then the decimals. */
const FIGURE =
  /^(?:([1-9]\d{0,2}(?:([ '.,])\d{3})(?:\2\d{3})*|[1-9]\d?(?:,\d\d)+,\d{3})|(0|[1-9]\d*)?)(?:([.,])(\d+|--?))?$/

export function readFigure(text: string): Figure | null {
  const [, grouped, , digits = '', stated, decimals = ''] = FIGURE.exec(text) ?? []
  const group = /\D/.exec(grouped ?? '')?.[0]
  if ((!grouped && !digits && !decimals) || (stated && stated === group)) return null
  const parts = grouped?.split(/\D/).length ?? 1
  const hasPoints = group === '.' || group === ','
  // Apostrophes part the thousands in Switzerland, whose decimals have points.
  const isTold = (hasPoints && parts > 2) || group === "'"
  const implied = isTold ? (group === '.' ? ',' : '.') : undefined
  return {
    whole: (grouped ?? digits).replace(/\D/g, ''),
    decimals: decimals.replace(/-/g, ''),
    isGrouped: !!grouped,
    sign: (stated as DecimalSign | undefined) ?? implied,
    isAmbiguous: hasPoints && parts === 2 && !stated
  }
}

/** Strangers write these texts, so no pattern may go on without an end. */
export const DIGITS = "\\d[\\d.,']{0,30}(?: \\d{3}(?!\\d)[\\d.,']{0,30}){0,5}"
const LONGEST_AMOUNT = 60

/** "1.234,50+" is a credit, but "50+" are fifty and more. */
const CELL = new RegExp(
  `^([-+])? ?(${CURRENCY} ?)?([-+])? ?(${DIGITS}(?<=\\d)(?:[.,]--?)?|[.,]\\d+)(-|(?<=[.,]\\d\\d)\\+)?` +
    `(?:( ?(?:${CURRENCY}|%|(?<=,\\d\\d ?)[SH]|(?<=[.,]\\d\\d ?)(?:CR|DR|Cr|Dr)))([-+])?)?$`,
  'u'
)
/** "(1,200.50)", "(1,200.50) EUR" and "€ (1,200.50)". */
const IN_BRACKETS = new RegExp(`^(${CURRENCY} ?)?\\(([^()]+)\\)( ?(?:${CURRENCY}|%))?$`, 'u')
/** The mark of a footnote, also of one that counts them: "1,200¹⁾". "10³" is a power. */
const NOTED = /^(?!10[⁰-⁹¹²³]+$)(.*\S)( ?[*†‡]{1,3}|(?:[⁰-⁹¹²³]{1,2}|\p{Lm})[)⁾]?)$/u
/** "2013–" begins a span of years. */
const OPEN_SPAN = /\d ?[–—]$|^(?:19|20)\d\d-$/

export interface PrintedAmount extends Figure {
  digits: string
  isNegative: boolean
  /** A currency or "%". */
  unit?: string
  /** Its minus is a pair of brackets, or stands behind it: "(12)" may also be a number, and "2-" a grade. */
  hasOddMinus: boolean
  /** The number format, given that of the digits. */
  format: (digits: string) => string
}

/** What banks write behind a credit and behind a debit. */
const MARKS = ['H S', 'CR DR', 'Cr Dr']

/** What a number format shows beside the digits. It reads "%" itself. */
const literal = (text = '') =>
  text.replace(/ |[^ %]+/g, part => (part === ' ' ? '\\ ' : `"${part}"`))

export function readPrinted(text: string): PrintedAmount | null {
  if (text.length > LONGEST_AMOUNT || !/\d/.test(text) || OPEN_SPAN.test(text.trim())) return null
  const cell = plain(text)
  const [, unmarked, mark] = NOTED.exec(cell) ?? []
  if (mark) {
    const amount = readPrinted(unmarked!)
    const format = (digits: string) =>
      amount!.format(digits).replace(/;|$/g, end => literal(mark) + end)
    return amount && { ...amount, format }
  }
  const [, outer, inside, unit] = IN_BRACKETS.exec(cell) ?? []
  if (inside) return outer && unit ? null : inBrackets(readPrinted(inside), outer, unit)
  const [, first, before, second, digits, third, behind, last] = CELL.exec(cell) ?? []
  const figure = digits && readFigure(digits)
  const [sign, ...others] = [first, second, third, last].filter(Boolean)
  if (!figure || others.length || (before && behind)) return null
  const own = (before ?? behind)?.trim()
  const marks = MARKS.find(pair => own && pair.split(' ').includes(own))?.split(' ')
  return {
    ...figure,
    digits,
    hasOddMinus: !!(third ?? last),
    isNegative: sign === '-' || (!!marks && own === marks[1]),
    unit: own,
    format(digits) {
      if (marks) return marks.map(mark => digits + literal(behind!.replace(own!, mark))).join(';')
      const shown = literal(before) + digits + literal(behind)
      return sign === '+' ? `+${shown};-${shown}` : shown
    }
  }
}

/** What bookkeepers print in brackets is negative. */
function inBrackets(
  amount: PrintedAmount | null,
  before?: string,
  behind?: string
): PrintedAmount | null {
  const unit = (before ?? behind)?.trim()
  if (!amount || amount.isNegative || (unit && amount.unit)) return null
  return {
    ...amount,
    isNegative: true,
    hasOddMinus: true,
    unit: amount.unit ?? unit,
    format(digits) {
      const inner = amount.format(digits)
      return `${literal(before)}${inner}${literal(behind)};${literal(before)}(${inner})${literal(behind)}`
    }
  }
}
