// The texts that were redacted, as an expression that finds them elsewhere.
import { UNSPACED, withPlainForms, wordsPattern } from '../../../common/words-pattern'

/** What the mark of a whole page says in place of its text. */
export const WHOLE_PAGE = 'Whole page'

/** Texts that tell even from inside another word, such as a file name. */
const TELLING = new RegExp(`.{6}|${UNSPACED}{2}`, 'su')

/** Shorter texts, such as "a" or "12", stand everywhere and give nothing away. */
const SHORTEST_WORD = 3

const LETTER = `(?!${UNSPACED})\\p{L}`

/** Not between two digits: "ann1" mentions Ann, but "51234" doesn't mention 123. */
const NUMBER_EDGE = '(?!(?<=\\p{Nd})\\p{Nd})'

const anyOf = (texts: string[]) =>
  texts
    .map(text => wordsPattern(text, { matchCase: false, wholeWords: false, inLine: true }).source)
    .join('|')

/** A global expression; none when the marks cover only areas. */
export function markedWords(marks: { annot: { contents?: string } }[]): RegExp | undefined {
  const marked = marks.map(({ annot }) => withPlainForms(annot.contents ?? '').trim())
  // What a line's end has broken may stand elsewhere in one piece.
  const whole = marked.map(text => text.replace(/\s*[\r\n]\s*/g, ''))
  const texts = [...new Set([...marked, ...whole])]
    .filter(text => text !== WHOLE_PAGE)
    // Or "Ann" would match first, and leave the rest of "Ann Lee".
    .sort((a, b) => b.length - a.length)
  const short = anyOf(texts.filter(text => !TELLING.test(text) && text.length >= SHORTEST_WORD))
  // One pair of boundaries for all: each takes milliseconds to compile, and marks come by the thousand.
  const source = [
    anyOf(texts.filter(text => TELLING.test(text))),
    short && `(?<!${LETTER})${NUMBER_EDGE}(?:${short})${NUMBER_EDGE}(?!${LETTER})`
  ].filter(Boolean)
  return source.length ? new RegExp(source.join('|'), 'giu') : undefined
}
