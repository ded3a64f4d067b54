// What Find & redact looks for: words, kinds of personal information and the user's own expression.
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

const MONTH = '(?:Jan|Feb|Mar|Apr|May|Jun|Jul|Aug|Sep|Oct|Nov|Dec)[a-z]*'

/** Where a blank may stand, a line may break. */
export const REDACT_PATTERNS: { id: string; label: string; source: string }[] = [
  {
    id: 'phone',
    label: 'Phone numbers',
    source: /(?:\+?1[\s.-]?)?(?:\(\d{3}\)|\d{3})[\s.-]?\d{3}[\s.-]?\d{4}\b/.source
  },
  {
    id: 'email',
    label: 'Email addresses',
    // Letters of any script: half of "josé.núñez@" must not stay beside the box.
    source: /[\p{L}\d_][\p{L}\p{M}\w.%+-]*@[\p{L}\p{M}\w.-]+\.[A-Za-z]{2,}\b/u.source
  },
  { id: 'ssn', label: 'Social Security numbers', source: /\b\d{3}-\d{2}-\d{4}\b/.source },
  { id: 'card', label: 'Credit card numbers', source: /\b(?:\d[\s-]?){12,15}\d\b/.source },
  {
    id: 'date',
    label: 'Dates',
    source: `\\b(?:\\d{1,2}[/.-]\\d{1,2}[/.-]\\d{2,4}|${MONTH}\\.?\\s\\d{1,2},?\\s\\d{4})\\b`
  },
  { id: 'zip', label: 'ZIP codes', source: /\b\d{5}(?:-\d{4})?\b/.source },
  { id: 'url', label: 'Web addresses', source: /\b(?:https?:\/\/|www\.)\S+/.source },
  { id: 'money', label: 'Dollar amounts', source: /\$\s?\d[\d,]*(?:\.\d{2})?/.source }
]

/**
 * The expressions of a search; null when it is empty or its pattern is invalid. They stay apart: as
 * alternatives of one, "Ann" would match first and leave the rest of "Ann Lee" unmarked.
 */
export function expressionsOf(list: RedactList, options: WordOptions): RegExp[] | null {
  const flags = options.matchCase ? 'g' : 'gi'
  const own = list.custom.trim() ? customExpression(list.custom, flags) : []
  if (!own) return null
  const lines = list.words.split('\n').filter(line => line.trim())
  const kinds = REDACT_PATTERNS.filter(({ id }) => list.pats.includes(id))
  const sources = [...lines.map(line => wordsPattern(line, options)), ...kinds]
  const all = sources.map(({ source }) => new RegExp(source, `${flags}u`)).concat(own)
  return all.length ? all : null
}
