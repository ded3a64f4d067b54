// The numbers in a line, among which may be the page's.
import type { PageNumber } from './model'

const NUMERAL = /\d+|(?<![\p{L}\d])(?:[ivxlc]+|[IVXLC]+)(?![\p{L}\d])/gu
const ROMAN = /^(xc|xl|l?x{0,3})(ix|iv|v?i{0,3})$/i
const ROMAN_VALUES: Record<string, number> = { i: 1, v: 5, x: 10, l: 50, c: 100 }

export interface Numeral extends PageNumber {
  from: number
  to: number
}

/** The numbers of a text, in digits or in Roman numerals. */
export function numeralsOf(text: string): Numeral[] {
  return [...text.matchAll(NUMERAL)].flatMap(({ 0: numeral, index: from }) => {
    const place = { from, to: from + numeral.length }
    if (/\d/.test(numeral)) return { ...place, style: 'decimal', value: Number(numeral) }
    if (!ROMAN.test(numeral)) return []
    const digits = [...numeral.toLowerCase()].map(digit => ROMAN_VALUES[digit])
    const value = digits.reduce((sum, n, i) => (n < (digits[i + 1] ?? 0) ? sum - n : sum + n), 0)
    return { ...place, style: numeral < 'a' ? 'upperRoman' : 'lowerRoman', value }
  })
}

export const withoutNumerals = (text: string): string => text.replace(NUMERAL, '#')
