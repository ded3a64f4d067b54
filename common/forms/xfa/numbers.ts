// Numbers in an XFA form: typed as people write them in the form's country, stored as "-1234.50".
import { literalText, type Picture, type XfaLocale } from './pictures'

const TOKEN = /'(?:''|[^'])*'|CR|DB|cr|db|\$+|./gsu
const DIGIT = /^[9Zz8]$/
/** Shown only with a negative number. */
const NEGATIVE = /^(?:[()Ss]|CR|DB|cr|db)$/
/** Exponents, and a decimal mark that is only thought: such numbers show as they are stored. */
const UNUSUAL = /^[EVv]$/

const CANONICAL = /^[+-]?(?:\d+\.?\d*|\.\d+)(?:e[+-]?\d+)?$/i

export const isCanonicalNumber = (value: string): boolean => CANONICAL.test(value.trim())

/** Moves the decimal point, without the rounding of a multiplication. */
function scaled(value: string, places: number): string {
  const [, sign, whole, fraction = ''] = /^(-?)(\d*)\.?(\d*)$/.exec(value)!
  const digits = whole.padStart(1 - places, '0') + fraction.padEnd(places, '0')
  const at = whole.padStart(1 - places, '0').length + places
  const moved = `${digits.slice(0, at)}.${digits.slice(at)}`
  return sign + moved.replace(/^0+(?=\d)/, '').replace(/\.$/, '')
}

const withoutExponent = (value: string): string => {
  const plain = value.trim().replace(/^\+/, '')
  if (!/e/i.test(plain)) return plain
  return Number(plain).toLocaleString('en-US', { useGrouping: false, maximumFractionDigits: 20 })
}

/** What may stand around the digits of an amount: its sign, its currency and the picture's own words. */
function isExpected(around: string, { currency }: XfaLocale, pictures: Picture[]): boolean {
  const words = pictures.flatMap(({ symbols }) => symbols.match(/'(?:''|[^'])*'/g) ?? [])
  let rest = around
  for (const word of [currency, ...words.map(literalText)])
    if (word.trim()) rest = rest.replace(word.trim(), '')
  return /^(?:[\s().,%-]|\p{Sc}|\b(?:[A-Z]{3}|CR|DB|cr|db)\b)*$/u.test(rest)
}

/**
 * Reads a number in the way of the locale. A mark that can't part thousands is taken for the decimal mark
 * whatever the locale says, so "1,234.50" is the same amount everywhere. Null when it is no number.
 */
export function readNumber(
  typed: string,
  locale: XfaLocale,
  pictures: Picture[] = []
): string | null {
  const text = typed
    .normalize('NFKC')
    .replace(/[\u2212\u2013]/g, '-')
    .replace(/[٠-٩۰-۹]/g, digit => String(digit.charCodeAt(0) & 15))
    .replace(/[٫٬]/g, mark => (mark === '٫' ? locale.decimal : locale.grouping))
    .trim()
  if (CANONICAL.test(text) && /e/i.test(text)) return withoutExponent(text)
  const [, before, number, after] = /^(\D*?)([.,]?\d(?:[\d\s.,'’]*\d)?)(\D*)$/s.exec(text) ?? []
  if (number === undefined || !isExpected(`${before} ${after}`, locale, pictures)) return null
  const digits = plainDigits(number.replace(/[\s'’]/g, ' '), locale)
  if (digits === null) return null
  const isNegative = /-/.test(before) || /^\s*-|\b(?:CR|DB)\b/i.test(after) || /\(/.test(before)
  const isPercent = after.includes('%') || pictures.some(({ symbols }) => symbols.includes('%'))
  const value = isPercent ? scaled(digits, -2) : digits
  return isNegative && /[1-9]/.test(value) ? `-${value}` : value
}

function plainDigits(number: string, { decimal }: XfaLocale): string | null {
  const marks = number.match(/[.,]/g) ?? []
  const last = marks.at(-1) ?? ''
  const at = number.lastIndexOf(last)
  const isRepeated = marks.filter(mark => mark === last).length > 1
  const isThousands = /^[1-9]\d{0,2}(?:[., ]\d{3})+$/.test(number)
  const isDecimal =
    !!last && !isRepeated && (new Set(marks).size > 1 || last === decimal || !isThousands)
  const [whole, fraction] = isDecimal ? [number.slice(0, at), number.slice(at + 1)] : [number, '']
  // Groups have three digits, or two as in India before the last one.
  const isGrouped =
    /^\d{1,3}(?:([., ])\d{2,3}(?:\1\d{2,3})*)?$/.test(whole) && !/\D\d\d$/.test(whole)
  if (/\D/.test(fraction) || (!isGrouped && /\D/.test(whole))) return null
  const digits = whole.replace(/\D/g, '') || '0'
  return isDecimal && fraction ? `${digits}.${fraction}` : digits
}

/** With the locale's decimal mark and nothing else, as one types it. */
export function typedNumber(value: string, { decimal }: XfaLocale, pictures: Picture[] = []) {
  const number = withoutExponent(value)
  const isPercent = pictures.some(({ symbols }) => symbols.includes('%'))
  return (isPercent ? `${scaled(number, 2)}%` : number).replace('.', decimal)
}

export function formatNumber(value: string, pictures: Picture[], locale: XfaLocale): string {
  const number = withoutExponent(value)
  const isNegative = number.startsWith('-')
  const isZero = !/[1-9]/.test(number)
  const usual = pictures.filter(({ category }) => !/zero|null|text/.test(category))
  const zero = isZero && pictures.find(({ category }) => category === 'zero')
  if (zero) return (zero.symbols.match(TOKEN) ?? []).map(literalText).join('')
  const tokensOf = ({ symbols }: Picture): string[] => symbols.match(TOKEN) ?? []
  const all = usual.map(tokensOf).filter(tokens => tokens.some(token => DIGIT.test(token)))
  const tokens = (isNegative && all.find(one => one.some(token => NEGATIVE.test(token)))) || all[0]
  if (!tokens || tokens.some(token => UNUSUAL.test(token))) return typedNumber(number, locale)

  const amount = scaled(number.replace('-', ''), tokens.includes('%') ? 2 : 0)
  const [first, last] = [tokens.findIndex(isDigit), tokens.findLastIndex(isDigit)]
  const around = (token: string) => {
    if (NEGATIVE.test(token)) return isNegative ? token.replace(/s/i, '-') : ''
    if (/^\$+$/.test(token)) return token === '$' ? locale.currency : locale.isoCurrency
    return literalText(token)
  }
  const text =
    tokens.slice(0, first).map(around).join('') +
    digitsIn(amount, tokens.slice(first, last + 1), locale) +
    tokens
      .slice(last + 1)
      .map(around)
      .join('')
  const hasSign = !isNegative || tokens.some(token => NEGATIVE.test(token))
  return (hasSign ? text : `-${text}`).trim()
}

const isDigit = (token: string) => DIGIT.test(token)

function digitsIn(amount: string, tokens: string[], { decimal, grouping }: XfaLocale): string {
  const point = tokens.includes('.') ? tokens.indexOf('.') : tokens.length
  const [wholePart, fractionPart] = [tokens.slice(0, point), tokens.slice(point).filter(isDigit)]
  const given = amount.split('.')[1]?.length ?? 0
  const least = fractionPart.filter(token => /[9Z]/.test(token)).length
  const places = Math.min(Math.max(given, least), fractionPart.length, 20)
  const rounded = new Intl.NumberFormat('en-US', {
    useGrouping: false,
    minimumFractionDigits: places,
    maximumFractionDigits: places
  }).format(amount as unknown as number)
  const [whole, fraction] = rounded.split('.')
  // In "z,zz,zz9" the groups before the last one are smaller.
  const [end = 0, next = end] = wholePart
    .join('')
    .split(',')
    .slice(1)
    .reverse()
    .map(({ length }) => length)
  const groups: string[] = []
  let rest = whole.padStart(wholePart.filter(token => token === '9').length, '0')
  for (let size = end; size && rest.length > size; size = next) {
    groups.unshift(rest.slice(-size))
    rest = rest.slice(0, -size)
  }
  return [rest, ...groups].join(grouping) + (fraction ? decimal + fraction : '')
}
