// What Find & redact looks for: words, kinds of personal information and the user's own expression.
import { cutWordsPattern } from '../../../common/cut-texts'
import type { PersonalKind } from '../../../common/personal-data'
import { misreadPattern } from '../../../common/recognized-text'
import { customExpression, type WordOptions, wordsPattern } from '../../../common/words-pattern'

/** A search as it is typed, and saved under a name. */
export interface RedactList {
  /** One word or phrase on each line. */
  words: string
  /** Ids of `REDACT_PATTERNS`. */
  pats: string[]
  /** A regular expression. */
  custom: string
}

/** The one list for Find & redact and for many files. The ids are saved in lists and recipes. */
export const REDACT_PATTERNS: { id: PersonalKind; label: string }[] = [
  { id: 'phone', label: 'Phone numbers' },
  { id: 'email', label: 'Email addresses' },
  { id: 'ssn', label: 'Social Security numbers' },
  { id: 'card', label: 'Credit card numbers' },
  { id: 'iban', label: 'Account numbers (IBAN)' },
  { id: 'date', label: 'Dates' },
  { id: 'zip', label: 'ZIP codes' },
  { id: 'url', label: 'Web addresses' },
  { id: 'money', label: 'Dollar amounts' }
]

export interface RedactSearch {
  /** What it was made of, and can be made of again in a worker. */
  list: RedactList
  options: WordOptions
  lines: string[]
  expressions: RegExp[]
  /** For the words where a text is cut off. */
  ofCutWords: () => RegExp[]
  /** What finds the words in recognized text, `withLookAlikes`. */
  misread: RegExp[]
  /** The words themselves, where recognition may have read others for them. */
  typed: string[]
  kinds: PersonalKind[]
}

/**
 * What a list searches for; null when it is empty or its pattern is invalid. The expressions stay apart: as
 * alternatives of one, "Ann" would match first and leave the rest of "Ann Lee" unmarked.
 */
export function searchOf(list: RedactList, options: WordOptions): RedactSearch | null {
  const flags = options.matchCase ? 'g' : 'gi'
  const own = list.custom.trim() ? customExpression(list.custom, flags) : []
  if (!own) return null
  const lines = list.words.split('\n').filter(line => line.trim())
  const expressions = lines
    .map(line => new RegExp(wordsPattern(line, options).source, `${flags}u`))
    .concat(own)
  // Whoever heeds capitals wants no other letters either.
  const misread = options.matchCase
    ? []
    : lines.flatMap(line => {
        const source = misreadPattern(line, options.wholeWords)
        return source ? new RegExp(source, 'giu') : []
      })
  const typed = options.matchCase ? [] : lines.map(line => line.trim())
  const kinds = REDACT_PATTERNS.map(({ id }) => id).filter(id => list.pats.includes(id))
  let cut: RegExp[] | undefined
  const ofCutWords = () => (cut ??= lines.flatMap(line => cutWordsPattern(line, options) ?? []))
  return expressions.length || kinds.length
    ? { list, options, lines, expressions, misread, typed, ofCutWords, kinds }
    : null
}
