// What is printed beside a place to fill in, and what it says about the field.
import type { Phrase } from '../../../common/layout/source-types'
import type { Rect } from '../../types'

type BlankKind = 'text' | 'date' | 'sig' | 'check' | 'radio'

/** A place where an answer belongs. */
export interface Blank {
  kind: BlankKind
  rect: Rect
  /** The label; may be empty. */
  name: string
  /** The number of boxes in a row of letter boxes. */
  maxLen?: number
  /** Radio buttons: the number of the group on its page, and the caption of this choice. */
  group?: number
  option?: string
}

const LONGEST = 60

/** What a place for text becomes under this label. */
export function kindFor(label: string): BlankKind {
  // A date field takes nothing else.
  if (/\bdate\b/i.test(label) && /\b(place|city|town|location|time)\b/i.test(label)) return 'text'
  const isDate = /\b(date|dob)\b/i.test(label) && !/\bsignature\b/i.test(label)
  if (isDate || /\bdate$/i.test(label)) return 'date'
  const isSigned = /\bsign(ature|ed)?\b/i.test(label)
  return isSigned && !/\b(print(ed)?|typed?)\b/i.test(label) ? 'sig' : 'text'
}

export const textOf = ({ words }: Phrase): string =>
  words.map(({ text, spaced }, i) => (i && spaced ? ` ${text}` : text)).join('')

/** Whether it has a word or initials, or an ideograph, which is a word. */
export const isTelling = (text: string): boolean => /\p{L}\p{M}*\.?\p{L}|\p{Lo}/u.test(text)

/** Between sentences. "No. 5" is one. */
const SENTENCE_END = /(?<=[\p{L}\p{N})]{3}[.;]) (?=[^\s\p{Ll}])/u

/** Without its item number, its leader and all sentences but the last. */
export const cleanLabel = (text: string): string =>
  cleanCaption(withoutNumber(text).split(SENTENCE_END).at(-1)!)

/** In a cell of its own the label comes first, and advice follows. */
export const cleanCellLabel = (text: string): string =>
  cleanCaption(withoutNumber(text).split(SENTENCE_END)[0])

/**
 * What stands before a gap in running text: the nearest words tell most. Words in brackets stand behind theirs, as
 * in "____ (print name), of ____ (address)".
 */
export function cleanLeadIn(text: string): string {
  const explained = /^\(["“„«]?(\p{L}[^()"”“»]+)["”“»]?\)/u.exec(text)
  if (explained) return cleanCaption(explained[1])
  const sentence = withoutNumber(text).split(SENTENCE_END).at(-1)!
  return shortened(sentence.split(' ').reverse()).reverse().join(' ')
}

/** The words behind a box to tick, which may be sentences. */
export const cleanCaption = (text: string): string =>
  shortened(withoutNumber(text).split(' ')).join(' ')

const withoutNumber = (text: string) =>
  text
    .replace(/\s+/g, ' ')
    .replace(/[_.…:( ]+$/, '')
    .replace(/^[ (]*(\d+[a-z]?[.)]|[a-z]\)) |^[ ,;:–-]+/i, '')
    // The number of a footnote.
    .replace(/(?<!\([^)]*) \d{1,2}\)$/, '')
    .trim()

/** With as much of the context as leaves the name whole. */
export function withContext(name: string, context: string): string {
  const room = LONGEST - name.length - 1
  return [...(room > 0 ? shortened(context.split(' '), room) : []), name].join(' ').trim()
}

/** The first words, as many as fit. */
function shortened(words: string[], longest = LONGEST): string[] {
  let room = longest + 1
  const end = words.findIndex(word => (room -= word.length + 1) < 0)
  return end < 0 ? words : words.slice(0, Math.max(1, end))
}
