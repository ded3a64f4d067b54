// The numbers in a line, among which may be the page's.
import { fromRoman } from '../roman'
import type { PageNumber } from './model'

const NUMERAL = /\d+|(?<![\p{L}\d])(?:[ivxlc]+|[IVXLC]+)(?![\p{L}\d])/gu

export interface Numeral extends PageNumber {
  from: number
  to: number
}

/** The numbers of a text, in digits or in Roman numerals. */
export function numeralsOf(text: string): Numeral[] {
  return [...text.matchAll(NUMERAL)].flatMap(({ 0: numeral, index: from }) => {
    const place = { from, to: from + numeral.length }
    if (/\d/.test(numeral)) return { ...place, style: 'decimal', value: Number(numeral) }
    const value = fromRoman(numeral)
    if (value === undefined) return []
    return { ...place, style: numeral < 'a' ? 'upperRoman' : 'lowerRoman', value }
  })
}

export const withoutNumerals = (text: string): string => text.replace(NUMERAL, '#')
