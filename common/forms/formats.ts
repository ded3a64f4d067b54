// A formatted field stores a plain value and shows another text: from typing to the one, and on to the other.
import { CURRENCY } from '../currencies'
import { fmtDate, hourOfDay, parseDate } from './dates'
import type { FieldFormat, FieldScripts } from './form-types'

/** By separator style: the thousands separator and the decimal mark. */
const SEPARATOR_STYLES = [
  [',', '.'],
  ['', '.'],
  ['.', ','],
  ['', ','],
  ["'", '.']
]
const separators = (style: number) => SEPARATOR_STYLES[style] ?? SEPARATOR_STYLES[0]

const SPECIAL_FORMATS = [
  { digits: [5], mask: '#####', error: 'Type a ZIP code (5 digits).' },
  { digits: [9], mask: '#####-####', error: 'Type a ZIP+4 code (9 digits).' },
  { digits: [10, 7], mask: '(###) ###-####', error: 'Type a phone number (10 or 7 digits).' },
  { digits: [9], mask: '###-##-####', error: 'Type a Social Security number (9 digits).' }
]
const PHONE = 2
const MOST_DECIMALS = 20

/** "1.250,-" and "50.--": a dash in the place of no cents. */
const NO_CENTS = /(?<=\d[.,])-{1,2}$/
/** One comma that can't part thousands: "12,5", "0,125", "1250,500". */
const DECIMAL_COMMA = /^(\d*,\d\d?|\d*,\d{4,}|0*,\d+|\d{4,},\d+)$/
/** Of two digits in India, but for the last. */
const COMMA_GROUPS = /^\d{1,3}(,\d{2,3})*,\d{3}(\.\d*)?$/

/** Reads a number as people write it. The separator style settles what "1,234" and "1.234" mean. */
export function toNumber(value: string | number | null | undefined, style = 0): number | null {
  if (typeof value === 'number') return Number.isFinite(value) ? value : null
  const signed = (value ?? '')
    .replace(/[\s\p{Sc}%'’]/gu, '')
    .replace(/[−–—]/g, '-')
    .replace(NO_CENTS, '00')
  const isNegative = /^\(.*\)$|^-|-$/.test(signed)
  let digits = signed.replace(/[()]/g, '').replace(/^-|-$/g, '')
  const [, mark] = separators(style)
  const hasDecimalComma =
    /^\d{1,3}(\.\d{3})+,\d+$/.test(digits) ||
    DECIMAL_COMMA.test(digits) ||
    (mark === ',' && /^(\d*,\d*|[1-9]\d{0,2}(\.\d{3})+)$/.test(digits))
  if (hasDecimalComma) digits = digits.replaceAll('.', '').replace(',', '.')
  else if (COMMA_GROUPS.test(digits)) digits = digits.replaceAll(',', '')
  if (!/^(\d+(\.\d*)?|\.\d+)$/.test(digits)) return null
  return toNumber(isNegative ? -Number(digits) : Number(digits))
}

const PLAIN_NUMBER = /^-?\d*\.?\d*$/

/** What a stored value says. Some programs store plain digits, others what was typed or what the field shows. */
export function storedAmount(value: string, format?: FieldFormat): number | null {
  if (!format || !('sep' in format)) return toNumber(value)
  const number = toNumber(value, PLAIN_NUMBER.test(value) ? 0 : format.sep)
  return number !== null && format.kind === 'percent' && value.includes('%') ? number / 100 : number
}

/** A number as a field stores it: rounded to 10 decimals, without an exponent. */
export function storedNumber(number: number): string {
  const rounded = Number(number.toFixed(10)) || 0
  return rounded.toLocaleString('en-US', { useGrouping: false, maximumFractionDigits: 10 })
}

function grouped(number: number, decimals: number, style: number): string {
  const [thousands, mark] = separators(style)
  const places = Math.min(decimals, MOST_DECIMALS)
  // Unlike toFixed, this rounds 1.005 up, as people do.
  return Number(storedNumber(Math.abs(number)))
    .toLocaleString('en-US', { minimumFractionDigits: places, maximumFractionDigits: places })
    .replace(/[,.]/g, sign => (sign === ',' ? thousands : mark))
}

export function shownValue(format: FieldFormat | undefined, value = ''): string {
  if (!format || !value) return value
  if (format.kind === 'special') return masked(format.n, value)
  const number = storedAmount(value, format)
  if (number === null) return value
  if (format.kind === 'percent')
    return `${number < 0 ? '-' : ''}${grouped(number * 100, format.dec, format.sep)}%`
  if (format.kind !== 'number') return value
  const digits = grouped(number, format.dec, format.sep)
  const amount = format.pre ? format.cur + digits : digits + format.cur
  if (number >= 0) return amount
  return format.neg >= 2 ? `(${amount})` : `-${amount}`
}

function masked(kind: number, value: string): string {
  const digits = Array.from(value.replace(/\D/g, ''))
  const mask = kind === PHONE && digits.length === 7 ? '###-####' : SPECIAL_FORMATS[kind]?.mask
  // Imported answers needn't fit; a mask would hide some of their digits.
  if (!mask || !digits.length || digits.length > SPECIAL_FORMATS[kind].digits[0]) return value
  let text = ''
  for (const char of mask) if (digits.length) text += char === '#' ? digits.shift() : char
  return text
}

/** The text that an editor starts with: one that `readInput` reads as the same value. */
export function editedValue(format: FieldFormat | undefined, value: string): string {
  const number = storedAmount(value, format)
  if (number === null || (format?.kind !== 'number' && format?.kind !== 'percent')) return value
  const text = format.kind === 'percent' ? `${storedNumber(number * 100)}%` : storedNumber(number)
  return text.replace('.', separators(format.sep)[1])
}

/**
 * An IBAN is written in groups, but a field with a cell for each letter has no room for the blanks between them.
 * Words keep theirs.
 */
export function withoutBlanks(text: string, maxLen: number, isComb: boolean): string {
  if (!maxLen || text.length <= maxLen) return text
  const dense = text.replace(/\s+/g, '')
  const isNumber = 2 * dense.replace(/\D/g, '').length >= dense.length
  return isComb || isNumber ? dense : text
}

type Input = { raw: string } | { error: string }

/** What a field stores for typed text, or why it refuses it. */
export function readInput({ fmt, range }: FieldScripts = {}, typed: string): Input {
  if (!typed.trim()) return { raw: '' }
  const input = fmt ? readFormatted(fmt, typed.trim()) : { raw: typed }
  const number = 'raw' in input ? toNumber(input.raw) : null
  const { min, max } = range ?? {}
  if (number === null || (number >= (min ?? number) && number <= (max ?? number))) return input
  const [low, high] = [min, max].map(bound => shownValue(fmt, storedNumber(bound ?? 0)))
  if (max === undefined) return { error: `The value must be at least ${low}.` }
  if (min === undefined) return { error: `The value must be at most ${high}.` }
  return { error: `The value must be between ${low} and ${high}.` }
}

const WRITTEN_CURRENCY = new RegExp(`^${CURRENCY}|${CURRENCY}$`, 'u')

function readFormatted(format: FieldFormat, text: string): Input {
  switch (format.kind) {
    case 'number': {
      const digits = text.replace(format.cur.trim(), '').replace(WRITTEN_CURRENCY, '')
      const number = toNumber(digits, format.sep)
      return number === null ? { error: 'Type a number.' } : { raw: storedNumber(number) }
    }
    case 'percent': {
      const number = toNumber(text, format.sep)
      if (number === null) return { error: 'Type a number, such as 15 or 15%.' }
      const isHundredths = text.includes('%') || Math.abs(number) > 1
      return { raw: storedNumber(isHundredths ? number / 100 : number) }
    }
    case 'date': {
      const date = parseDate(text, format.fmt)
      if (date) return { raw: fmtDate(date, format.fmt) }
      return { error: `Type a date, such as ${fmtDate(new Date(), format.fmt)}.` }
    }
    case 'time':
      return readTime(text, format.fmt)
    case 'special': {
      const raw = text.replace(/\D/g, '')
      const special = SPECIAL_FORMATS[format.n]
      if (!special || special.digits.includes(raw.length)) return { raw }
      return { error: special.error }
    }
  }
}

const TIME = /^(\d\d?)(?::(\d\d))?(?::(\d\d))?\s*(?:([ap])\.?(?:m\.?)?)?$/i

function readTime(text: string, pattern: string): Input {
  const write = (...time: number[]) => fmtDate(new Date(2000, 0, 1, ...time), pattern)
  const found = TIME.exec(text)
  if (!found) return { error: `Type a time, such as ${write(14, 30)}.` }
  const hour = hourOfDay(Number(found[1]), found[4])
  const [minute, second] = [Number(found[2] ?? 0), Number(found[3] ?? 0)]
  if (hour > 23 || minute > 59 || second > 59) return { error: 'That is not a time of day.' }
  return { raw: write(hour, minute, second) }
}
