// The numbers in a line, among which may be the page's.

import type { PageNumber } from '../../../common/layout/model'
import { fromRoman } from '../../../common/roman'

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

/** Around a page's number, in the languages of most documents. */
const PAGE_WORDS =
  /(?<!\p{L})(?:pages?|pg|of|sheet|slide|seite|blatt|von|feuille|diapositive|sur|p[aá]ginas?|hoja|folha|de|di|pagina|van|sida|side|av|sivu|strana|strona|str|oldal|sayfa|стр(?:аница|\.)?|из|σελίδα|από|صفحة|من|עמוד|מתוך)(?!\p{L})/giu
/** A document's first page may have so high a number. */
const HIGHEST_START = 100

/** Whether a text says no more than which page of a document this is. */
export function isPageNumber(text: string, page: number): boolean {
  if (
    /\p{L}{2}/u.test(
      withoutNumerals(text.replace(PAGE_WORDS, '')).replace(/[第页頁ページ共中/]/g, '')
    )
  )
    return false
  return numeralsOf(text).some(({ value }) => value <= page + HIGHEST_START)
}
