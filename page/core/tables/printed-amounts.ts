// What a single cell can mean as an amount. "1.200" can mean two, so its column decides.
import { CURRENCY } from '../../../common/currencies'

/** What stands before the decimals. */
export type DecimalSign = '.' | ','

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
  /^(?:([1-9]\d{0,2}(?:([ '.,])\d{3})(?:\2\d{3})*|[1-9]\d?(?:,\d\d)+,\d{3})|(0|[1-9]\d*)?)(?:([.,])(\d+|--?|(?<=\.)))?$/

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

/** What stands before the decimals if "1.200" is a thousand. */
export const signOfThousand = ({ digits }: PrintedAmount): DecimalSign =>
  digits.includes('.') ? ',' : '.'

/** Strangers write these texts, so no pattern may go on without an end. */
export const DIGITS = "\\d[\\d.,']{0,30}(?: \\d{3}(?!\\d)[\\d.,']{0,30}){0,5}"
const LONGEST_AMOUNT = 60

/** Credit or debit, Haben or Soll, overdrawn. */
const SIDE = '(?:[CD]R?|[CDcd]r|O/?D|[HKS])'
const ALONE = new RegExp(`^${SIDE}$`)
export const isSide = (unit = ''): boolean => ALONE.test(unit)
/**
 * Behind a figure: its currency, the side of the account ("DR", "OD"), or a letter that leaves it as it is, such as a tax's
 * rate ("A"), a high or low value, and a provisional one ("p").
 */
const BEHIND = `${CURRENCY}|%|(?<=[.,]\\d\\d ?)(?:${SIDE}|\\(${SIDE}\\))|(?<=[.,]\\d\\d? )[A-CHL]|(?<=[.,]\\d+ )[epr]`
/** "1.234,50+" is a credit, but "50+" are fifty and more. */
const CELL = new RegExp(
  `^([-+])? ?(${CURRENCY} ?)?([-+])? ?(${DIGITS}(?<=\\d|^[^.]*\\.(?!-))(?:[.,]--?)?|[.,]\\d+)` +
    `(-|(?<=[.,]\\d\\d) ?[-+])?(?:( ?(?:${BEHIND}))([-+])?)?$`,
  'u'
)
/** Bookkeepers print what is negative as "(1,200.50)", "(1,200.50) EUR" and "€ (1,200.50)". */
const IN_BRACKETS = new RegExp(`^(${CURRENCY} ?)?\\(([^()]+)\\)( ?(?:${CURRENCY}|%))?$`, 'u')
/** "ca. 1,200" and "from £5", but not "from 5", which may be an hour. */
const ABOUT = `(?:ca?\\.|circa|approx\\.?|env\\.|(?:[Aa]b|[Ff]rom|[Dd]ès|[Dd]a|[Dd]esde|[Vv]anaf|[Oo]d)(?= .*${CURRENCY})) |[~≈] ?`
/**
 * The mark of a footnote, also of one that counts them: "1,200¹⁾". "10³" is a power. Or a word that leaves the figure as
 * it is, such as "(est.)", but not "(k)".
 */
const NOTE = ` ?[*†‡]{1,3}|(?:[⁰-⁹¹²³₀-₉]{1,2}|\\p{Lm})[)⁾]?| \\((?![KMBTkmbt]|${SIDE}\\))\\p{L}{1,12}\\.?\\)`
const TERMS =
  ' (?:TTC|HT|(?:[Ii]n[ck]l|[Ee]x[ck]l|est|cad)\\.?|netto|brutto|net|each|[bc]/[df]|[BC]/[DF]|à reporter|Übertrag|a riportare)'
const NOTED = new RegExp(`^(?!10[⁰-⁹¹²³]+$)(${ABOUT})?(.*?\\d.*?)(${NOTE}|${TERMS})?$`, 'u')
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
const MARKS = ['H S', 'CR DR', 'Cr Dr', 'cr dr', ' OD', ' O/D'].map(pair => pair.split(' '))

/** What a number format shows beside the digits. It reads "%" itself. */
const literal = (text = '') =>
  text.replace(/ |[^ %]+/g, part => (part === ' ' ? '\\ ' : `"${part}"`))

export function readPrinted(text: string): PrintedAmount | null {
  if (text.length > LONGEST_AMOUNT || !/\d/.test(text) || OPEN_SPAN.test(text.trim())) return null
  const cell = plain(text)
  const [, about, bare, note] = NOTED.exec(cell) ?? []
  if (about || note) {
    const amount = readPrinted(bare!)
    const shown = (part: string) => literal(about) + part + literal(note)
    const format = (digits: string) => amount!.format(digits).split(';').map(shown).join(';')
    return amount && { ...amount, format }
  }
  const [, front, inside, back] = IN_BRACKETS.exec(cell) ?? []
  if (inside) {
    const amount = readPrinted(inside)
    const units = [front, back, amount?.unit].filter(Boolean)
    if (!amount || amount.isNegative || units.length > 1) return null
    const shown = (digits: string) => literal(front) + digits + literal(back)
    const format = (digits: string) =>
      `${shown(amount.format(digits))};${shown(`(${amount.format(digits)})`)}`
    return { ...amount, isNegative: true, hasOddMinus: true, unit: units[0]?.trim(), format }
  }
  const [, first, before, second, digits, third, behind, last] = CELL.exec(cell) ?? []
  const figure = digits && readFigure(digits)
  const [sign, ...others] = [first, second, third?.trim(), last].filter(Boolean)
  const mark = behind?.replace(/[ ()]/g, '')
  // "$12.50 CR" has both.
  if (!figure || others.length || (before && mark && !isSide(mark))) return null
  const unit = mark ?? before?.trim()
  const shown = (digits: string, behind?: string) => literal(before) + digits + literal(behind)
  const marks = sign ? undefined : MARKS.find(pair => pair.includes(unit ?? '-'))
  return {
    ...figure,
    digits,
    hasOddMinus: !!(third ?? last),
    isNegative: sign === '-' || (!!marks && unit === marks[1]),
    unit,
    format(digits) {
      if (marks)
        return marks.map(mark => shown(digits, mark && behind!.replace(unit!, mark))).join(';')
      const amount = shown(digits, behind)
      return sign === '+' ? `+${amount};-${amount}` : amount
    }
  }
}
