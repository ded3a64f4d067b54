// Reads printed amounts as numbers. "1.200" is one thing in Berlin and another in Boston, so the whole document
// decides by those of its amounts that can be read only one way.
import { CURRENCY, WITH_THREE_DECIMALS } from '../../../common/currencies'
import type { Table } from './csv'
import { isIdentifier, looksLikeIdentifier, USUAL_DIGITS } from './identifiers'

export interface Amount {
  value: number
  /** The number format (ECMA-376, 18.8.31) that shows it as it was printed; none for a plain whole number. */
  format?: string
}

/** What stands before the decimals. */
export type DecimalSign = '.' | ','

/** The number that a cell stands for; null for text. */
export type CellReader = (row: number, column: number) => Amount | null

/** Spreadsheet programs keep no more digits, and show longer whole numbers as powers of ten. */
const MOST_DIGITS = 15
const LONGEST_PLAIN = 11

/** With plain blanks, apostrophes and minus signs, and without what stands for no cents in Sweden and India. */
const plain = (text: string) =>
  text
    .replace(/(?<=\d)[:/]-(?!\d)/g, '')
    .replace(/\s/g, ' ')
    .replace(/[’‘´`]/g, "'")
    .replace(/[−–‐‑]/g, '-')
    .trim()

interface Figure {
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

function readFigure(text: string): Figure | null {
  const [, grouped, , digits = '', stated, decimals = ''] = FIGURE.exec(text) ?? []
  const group = /\D/.exec(grouped ?? '')?.[0]
  if ((!grouped && !digits && !decimals) || (stated && stated === group)) return null
  const parts = grouped?.split(/\D/).length ?? 1
  const hasPoints = group === '.' || group === ','
  const implied = hasPoints && parts > 2 ? (group === '.' ? ',' : '.') : undefined
  return {
    whole: (grouped ?? digits).replace(/\D/g, ''),
    decimals: decimals.replace(/-/g, ''),
    isGrouped: !!grouped,
    sign: (stated as DecimalSign | undefined) ?? implied,
    isAmbiguous: hasPoints && parts === 2 && !stated
  }
}

/** Strangers write these texts, so no pattern may go on without an end. */
const DIGITS = "\\d[\\d.,']{0,30}(?: \\d{3}(?!\\d)[\\d.,']{0,30}){0,5}"
const LONGEST_AMOUNT = 60

const MONEY = new RegExp(
  `${CURRENCY} ?-?(${DIGITS})|(${DIGITS}) ?(?:${CURRENCY}(?!\\p{L})|%)`,
  'gu'
)
const ALONE =
  /(?<![\p{L}\d.,/:#]|\d-)(?:\d{1,3}(?: \d{3}){0,4} (?=\d{3}[.,]))?\d[\d.,']{0,30}\d(?![\p{L}\d:/]|[.,-]\S|\.)/gu
/** A day and a month, a month and a year, or an hour and its minutes. */
const MAY_BE_TIME =
  /^(?:[0-2]?\d|3[01])\.(?:0\d|1[0-2])$|^(?:0?[1-9]|1[0-2])\.(?:19|20)\d\d$|^(?:[01]?\d|2[0-4])\.[0-5]\d$/
/** What is measured behind a figure. */
const UNIT =
  /^ (?:[kmµ]?g|[kcmµn]?m[²³]?|[mcdh]?l|ha|lbs?|oz|°[CF]|[kMG]?Wh?|[kMG]Hz|[kMGT]B|k?Pa|h?Pa|bar)(?![\p{L}\d'’])/u

/** Whether a figure has decimals, and is no section, version or time. "1.200" never gets here. */
function hasDecimals({ whole, decimals }: Figure, found: string, line: string, end: number) {
  if (!decimals || MAY_BE_TIME.test(found)) return false
  if (whole === '0' || decimals.length > 1) return true
  if (UNIT.test(line.slice(end, end + 8))) return true
  // 2.5 may be a section, and so may 20.5 be in the middle of a text.
  return line === found && (found.includes(',') || whole.length > 1)
}

/** A whole cell that can't be a section either. */
const ALL_DECIMAL = /^(?:0|\d{3,})[.,]\d+$|^\d\d?(?:,\d+|[.,]\d{4,})$/

/** How often each sign stands before decimals, and how often it seems to. */
function countSigns(texts: Iterable<string>) {
  const sure = { '.': 0, ',': 0 }
  const likely = { '.': 0, ',': 0 }
  for (const text of texts) {
    if (!/[.,]\d/.test(text)) continue
    const line = plain(text)
    for (const [, behind, before] of line.matchAll(MONEY)) {
      const sign = readFigure((behind ?? before!).replace(/\D+$/, ''))?.sign
      if (sign) sure[sign]++
    }
    for (const { 0: found, index } of line.matchAll(ALONE)) {
      const figure = readFigure(found)
      if (!figure?.sign) continue
      if (figure.isGrouped) sure[figure.sign]++
      else if (hasDecimals(figure, found, line, index + found.length)) likely[figure.sign]++
    }
  }
  return { sure, likely }
}

/** What stands before the decimals in a document; undefined when none of its amounts tells. */
export function decimalSignOf(texts: Iterable<string>): DecimalSign | undefined {
  const { sure, likely } = countSigns(texts)
  const told = [sure, likely].find(count => count['.'] !== count[','])
  return told && (told['.'] > told[','] ? '.' : ',')
}

/** The sign of a part that leaves no doubt: papers of several countries may have been combined. */
function ownSignOf(rows: Table): DecimalSign | undefined {
  const cells = rows.flat()
  const alone = () => cells.filter(cell => ALL_DECIMAL.test(cell.trim()))
  const told = [countSigns(cells).sure, countSigns(alone()).likely].find(
    count => count['.'] || count[',']
  )
  if (!told || (told['.'] && told[','])) return undefined
  return told['.'] ? '.' : ','
}

const CELL = new RegExp(
  `^(\\()?([-+])? ?(?:(${CURRENCY})( ?))?([-+])? ?(${DIGITS}(?<=\\d)(?:[.,]--?)?|[.,]\\d+)(?:( ?)(${CURRENCY}|%|(?<=,\\d\\d ?)[SH]|(?<=[.,]\\d\\d ?)(?:CR|DR|Cr|Dr)))?(\\))?([-+])?$`,
  'u'
)

interface PrintedAmount extends Figure {
  digits: string
  isNegative: boolean
  /** A currency or "%". */
  unit?: string
  /** The number format, given that of the digits. */
  format: (digits: string) => string
}

/** What banks write behind a credit and behind a debit. */
const MARKS = [
  ['H', 'S'],
  ['CR', 'DR'],
  ['Cr', 'Dr']
]

function readPrinted(text: string): PrintedAmount | null {
  if (text.length > LONGEST_AMOUNT || !/\d/.test(text)) return null
  const [, open, first, before, gap, second, digits, space, behind, close, last] =
    CELL.exec(plain(text)) ?? []
  const figure = digits && readFigure(digits)
  const signs = [first, second, last].filter(Boolean)
  if (!figure || signs.length > Number(!open) || !open !== !close || (before && behind)) return null
  const marks = MARKS.find(pair => pair.includes(behind ?? ''))
  if (marks) {
    const [credit, debit] = marks.map(mark => `${space && '\\ '}"${mark}"`)
    return {
      ...figure,
      digits,
      isNegative: behind === marks[1],
      unit: behind,
      format: digits => `${digits}${credit};${digits}${debit}`
    }
  }
  const start = before ? `"${before}"${gap && '\\ '}` : ''
  const end = behind ? (space && '\\ ') + (behind === '%' ? behind : `"${behind}"`) : ''
  return {
    ...figure,
    digits,
    isNegative: !!open || signs[0] === '-',
    unit: before ?? behind,
    format(digits) {
      const amount = start + digits + end
      if (open) return `${amount};(${amount})`
      return signs[0] === '+' ? `+${amount};-${amount}` : amount
    }
  }
}

/** The amounts of a column, whose credits may be marked although its debits aren't. */
function readColumn(cells: string[]): (PrintedAmount | null)[] {
  const amounts = cells.map(readPrinted)
  const has = (unit?: string) => amounts.some(one => one?.decimals && one.unit === unit)
  return amounts.map(one => {
    // In India, "12.50 Cr" may be crores.
    if (one?.unit === 'Cr' && !has('Dr')) return null
    // A card's statement counts what was spent.
    if (one?.unit !== 'CR' || has('DR') || !has(undefined)) return one
    const format = (digits: string) => `${digits};${one.format(digits).split(';')[0]}`
    return { ...one, isNegative: true, format }
  })
}

/** A heading of what is counted in two parts: 1.10 follows 1.9. */
const IN_PARTS =
  /^(?:version|release|rev(?:ision)?|section|chapter|clause|room|departs?|departure|arrives?|arrival|abschnitt|kapitel|ziffer|raum|zimmer|uhrzeit|abfahrt|ankunft|chapitre|salle|heure|départ|arrivée|capítulo|sección|hora|capitolo|sezione|orario|hoofdstuk|avsnitt|kapitola|rozdział)\.?:?$/iu
/** A section, a version, a postcode or a time with a 0. */
const CODE = /^(?:\d+(?:\.\d{1,2}){2,}\.?|0\d+(?:\.\d+)?|\d{1,2}\.)$/
/** In a column of codes, these are some, too. */
const SHORT_CODE = /^\d+(?:\.(?:\d\d?|(?:19|20)\d\d))?$/
const ANY_CODE = /^\d+(?:\.\d+)?$/

/** Whether the cells count on as sections do: 1.1, 1.2, 2.1, or 1.9, 1.10. */
function isOutline(cells: string[]): boolean {
  if (cells.some((cell, i) => /^\d\d?$/.test(cell) && cells[i + 1] === `${cell}.1`)) return true
  const parts = cells
    .filter(cell => /^\d{1,3}\.\d\d?$/.test(cell))
    .map(cell => cell.split('.').map(Number) as [number, number])
  const steps = parts.slice(1).map(([major, minor], i) => {
    const [last, lastMinor] = parts[i]!
    if (major === last && minor === lastMinor + 1) return minor === 10 ? 'past nine' : 'next'
    return major === last + 1 && minor === 1 ? 'new part' : 'none'
  })
  return (
    steps.includes('past nine') ||
    (steps.length > 1 && steps.includes('new part') && !steps.includes('none'))
  )
}

const TIME = /^(?:[01]\d|2[0-4])\.[0-5]\d$/

/** Whether a time stands beside them that a 0 gives away, such as 09.45 before 10.45. */
function isTimetable(rows: Table, column: number): boolean {
  const isTime = (row: string[], at: number) => TIME.test(row[at]?.trim() ?? '')
  const times = rows.filter(row => /^\d+\.\d/.test(row[column]!.trim()))
  if (!times.length || !times.every(row => isTime(row, column))) return false
  return times.some(row => {
    let at = column
    while (isTime(row, at - 1) && row[at - 1]!.trim() < row[at]!.trim()) at--
    return row[at]!.trim().startsWith('0')
  })
}

/** The cells of a column from one blank to the next, and what they tell of each other. */
interface Stretch {
  start: number
  amounts: (PrintedAmount | null)[]
  /** What stands before their decimals. */
  sign?: DecimalSign
  /** The same if they are prices such as 9.50, which may also be times. */
  likelySign?: DecimalSign
  /** Those cells that only tell one thing from another. */
  codes?: RegExp
  /** Some of them are phone numbers or the like by their looks alone. */
  hasIdentifiers: boolean
  heading: string
}

/** Around a cell that isn't blank. */
function stretchAt(table: Table, row: number, column: number): Stretch {
  const isFilled = (at: number) => !!table[at]?.[column]?.trim()
  let [start, end] = [row, row + 1]
  while (isFilled(start - 1)) start--
  while (isFilled(end)) end++
  const rows = table.slice(start, end)
  const cells = rows.map(cells => cells[column]!.trim())
  const amounts = readColumn(cells)
  // The title of the page may stand above the table.
  const above = cells.slice(0, Math.max(0, amounts.findIndex(Boolean)))
  const heading = above.findLast(cell => /\p{L}/u.test(cell) && !/\d/.test(cell)) ?? ''
  const hasCodes =
    cells.some(cell => CODE.test(cell)) || isOutline(cells) || isTimetable(rows, column)
  const codes = IN_PARTS.test(heading) ? ANY_CODE : hasCodes ? SHORT_CODE : undefined
  const signIn = (isSure: (amount: PrintedAmount) => boolean) => {
    const telling = amounts.filter(amount => amount?.sign && isSure(amount))
    const signs = new Set(telling.map(amount => amount!.sign))
    return signs.size === 1 ? [...signs][0] : undefined
  }
  const hasIdentifiers = cells.some(looksLikeIdentifier)
  return {
    start,
    amounts,
    sign: signIn(({ digits }) => !MAY_BE_TIME.test(digits)),
    likelySign: codes ? undefined : signIn(() => true),
    codes,
    hasIdentifiers,
    heading
  }
}

/** What stands before the decimals of each row. Blank rows part the pages of a document. */
function signsOf(
  table: Table,
  documentSign?: DecimalSign
): (row: number) => DecimalSign | undefined {
  const isBlank = (row: number) => !table[row]?.some(cell => cell.trim())
  let [start, end] = [0, 0]
  let sign: DecimalSign | undefined
  return row => {
    if (row < start || row >= end) {
      start = end = row
      while (start > 0 && !isBlank(start - 1)) start--
      while (!isBlank(end)) end++
      sign = ownSignOf(table.slice(start, end)) ?? documentSign
    }
    return sign
  }
}

/** Reads the cells of a table whose document has this sign before its decimals. */
export function amountsIn(table: Table, documentSign?: DecimalSign): CellReader {
  /** The last one of each column, as tables are read row by row. */
  const stretches = new Map<number, Stretch>()
  const signAt = signsOf(table, documentSign)
  return (row, column) => {
    if (!table[row]![column]?.trim()) return null
    let stretch = stretches.get(column)
    if (!stretch || row < stretch.start || row >= stretch.start + stretch.amounts.length) {
      stretch = stretchAt(table, row, column)
      stretches.set(column, stretch)
    }
    const printed = stretch.amounts[row - stretch.start]
    if (!printed) return null
    const { digits, unit, isNegative, format } = printed
    const isWhole = !unit && /^\d+$/.test(digits)
    if (!unit && stretch.codes?.test(digits)) return null
    if (!unit && !printed.decimals) {
      const beside = table[row]!.slice(0, column).findLast(cell => cell.trim()) ?? ''
      if (isIdentifier(digits, [stretch.heading, beside])) return null
      if (stretch.hasIdentifiers && printed.whole.length >= USUAL_DIGITS) return null
    }
    const sign = stretch.sign ?? signAt(row) ?? stretch.likelySign
    // Where commas stand before decimals, "12.03" is a day.
    if (!unit && sign === ',' && printed.sign === '.' && MAY_BE_TIME.test(digits)) return null
    const hasThreeDecimals = WITH_THREE_DECIMALS.includes(unit ?? '')
    // A wrong number is worse than a text.
    if (printed.isAmbiguous && !sign && !hasThreeDecimals) return null
    // Where points part the thousands, "4.14291" has lost its comma on a scan.
    if (sign && printed.sign && printed.sign !== sign && printed.decimals.length > 3) return null
    const isDecimal = printed.isAmbiguous && (hasThreeDecimals || digits.includes(sign!))
    const [whole, decimals] = isDecimal ? digits.split(/[.,]/) : [printed.whole, printed.decimals]
    if (whole!.length + decimals!.length > MOST_DIGITS) return null
    const size = Number(`${whole || 0}.${decimals || 0}`)
    const value = Number(`${isNegative ? -size : size}${unit === '%' ? 'e-2' : ''}`)
    if (isWhole && format('') === '' && digits.length <= LONGEST_PLAIN) return { value }
    const isGrouped = (printed.isGrouped && !isDecimal) || (!isWhole && size < 1000 && unit !== '%')
    const places = decimals && `.${'0'.repeat(decimals.length)}`
    return { value, format: format((isGrouped ? '#,##0' : '0') + places) }
  }
}
