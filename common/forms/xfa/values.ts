// What a field of an XFA form stores for a typed text, and shows for a stored value. In the form's data,
// numbers, dates and times are the same in every country (XFA 3.3, "Canonical Format Reference").

import { formatMoment, isCanonicalMoment, type MomentKind, readMoment } from './dates'
import { formatNumber, isCanonicalNumber, readNumber, typedNumber } from './numbers'
import { type Picture, picturesIn, type XfaLocale } from './pictures'

/** For fields that hold more than text. */
export interface XfaFormat {
  kind: 'number' | 'integer' | MomentKind
  locale: XfaLocale
  /** Picture clauses: for the answer as it shows, as it is edited, and as the form's data have it. */
  shown?: string
  edited?: string
  stored?: string
  /** What the answer is tested with, which may be all that says in which order a date is meant. */
  tested?: string
}

export const isNumeric = (kind: XfaFormat['kind']): kind is 'number' | 'integer' =>
  kind === 'number' || kind === 'integer'

/** Without a picture clause, a field writes as its locale does. */
export function picturesFor({ kind, locale }: XfaFormat, clause = ''): Picture[] {
  const own = picturesIn(clause, locale)
  if (own.length || isNumeric(kind)) return own
  const { 'date.medium': date, 'time.medium': time } = locale.patterns
  return [
    { category: kind.toLowerCase(), symbols: { date, time, dateTime: `${date} ${time}` }[kind] }
  ]
}

const isCanonical = ({ kind }: XfaFormat, value: string) =>
  isNumeric(kind) ? isCanonicalNumber(value) : isCanonicalMoment(value, kind)

function written(format: XfaFormat, value: string, clause?: string): string {
  // What other programs left there as text is shown as text.
  if (!isCanonical(format, value)) return value
  const { kind, locale } = format
  const pictures = picturesFor(format, clause)
  return isNumeric(kind)
    ? formatNumber(value, pictures, locale)
    : formatMoment(value, kind, pictures, locale)
}

export const shownAnswer = (format: XfaFormat, value: string): string =>
  written(format, value, format.shown)

/** The text with which editing begins. */
export function editedAnswer(format: XfaFormat, value: string): string {
  const { kind, locale, edited, shown } = format
  if (edited || !isNumeric(kind)) return written(format, value, edited ?? shown)
  return isCanonical(format, value)
    ? typedNumber(value, locale, picturesIn(shown ?? '', locale))
    : value
}

function read(format: XfaFormat, typed: string, clauses: (string | undefined)[]): string | null {
  const { kind, locale } = format
  const pictures = clauses.flatMap(clause => (clause ? picturesIn(clause, locale) : []))
  if (!isNumeric(kind)) return readMoment(typed, kind, pictures, locale)
  const number = readNumber(typed, locale, pictures)
  return kind === 'integer' && number?.includes('.') ? null : number
}

const EXAMPLES = {
  number: '1234.50',
  integer: '12',
  date: '2026-12-28',
  time: '14:30:00',
  dateTime: '2026-12-28T14:30:00'
}
const NAMES = {
  number: 'a number',
  integer: 'a whole number',
  date: 'a date',
  time: 'a time',
  dateTime: 'a date and a time'
}

/** The value for a typed text, or why the field refuses it. */
export function readAnswer(format: XfaFormat, typed: string): { raw: string } | { error: string } {
  if (!typed.trim()) return { raw: '' }
  const raw = read(format, typed, [format.edited, format.shown, format.tested])
  if (raw !== null) return { raw }
  const { kind } = format
  return { error: `Type ${NAMES[kind]}, such as ${editedAnswer(format, EXAMPLES[kind])}.` }
}

/** A form can ask for its data in a format of their own. */
export function answerInData(format: XfaFormat, value: string): string {
  return format.stored ? written(format, value, format.stored) : value
}

export function answerFromData(format: XfaFormat, data: string): string {
  if (!format.stored || !data.trim()) return data
  return read(format, data, [format.stored]) ?? data
}
