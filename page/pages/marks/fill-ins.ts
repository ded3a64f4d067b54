// The fill-ins of headers and footers, such as "{page}", and the numbers that they show.
import { toRoman } from '../../../common/roman'
import type { Doc } from '../../core/document/doc'
import { fmtTime, stripExt } from '../../core/util'

export interface Bates {
  prefix: string
  suffix: string
  start: number
  digits: number
}

/** The Bates number that comes `offset` after the first. */
export function batesNumber({ prefix, suffix, start, digits }: Bates, offset = 0): string {
  return prefix + String(start + offset).padStart(digits, '0') + suffix
}

interface TokenValues {
  /** The numbers as they are shown. */
  page: number
  pages: number
  doc: Doc
  bates?: string
  now: Date
}

// Made once: setting a format up takes far longer than using it.
const DATE = new Intl.DateTimeFormat()
const LONG_DATE = new Intl.DateTimeFormat([], { year: 'numeric', month: 'long', day: 'numeric' })

const TOKENS: Record<string, (values: TokenValues) => string> = {
  '{page}': ({ page }) => String(page),
  '{pages}': ({ pages }) => String(pages),
  '{roman}': ({ page }) => toRoman(page),
  '{ROMAN}': ({ page }) => toRoman(page).toUpperCase(),
  '{date}': ({ now }) => DATE.format(now),
  '{longdate}': ({ now }) => LONG_DATE.format(now),
  '{time}': ({ now }) => fmtTime(now),
  '{file}': ({ doc }) => stripExt(doc.name),
  '{title}': ({ doc }) => doc.info?.metadata.title?.trim() || stripExt(doc.name),
  '{author}': ({ doc }) => doc.info?.metadata.author ?? '',
  '{bates}': ({ bates }) => bates ?? ''
}

export function fillTokens(text: string, values: TokenValues): string {
  return text.replace(/\{\w+\}/g, token => TOKENS[token]?.(values) ?? token)
}
