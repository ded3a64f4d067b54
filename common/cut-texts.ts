// Spreadsheets and web pages cut a text off that is too long for its cell: "jonathan.castell…". What is left of a secret
// tells much of it, so it is found as well. An ellipsis stands where the text is cut, whether it is printed or not.
import { type BoxedText, CUT, isBoxed, isGenerated } from './text-flags'
import { type WordOptions, wordsPattern } from './words-pattern'

export const ELLIPSIS = '…'

/** In heights of a line: the next letter of a text that ends nearer to the next cell may have had no room. */
const NEAR = 1

/** The characters of a page, with an ellipsis at those where a text is cut off. `\t` ends a cell. */
export function withCutEnds(text: BoxedText, chars: string[]): string[] {
  /** Text that goes on behind a typed blank is all there, though hidden. */
  const isEnd = (i: number) => /^[\t\n]?$/.test(chars[i] ?? '') || isGenerated(text, i)
  const isNearNext = (i: number) => {
    if (chars[i + 1] !== '\t' || text.angles?.[i] || !isBoxed(text, i) || !isBoxed(text, i + 2))
      return false
    const [x, , w, h] = text.boxes.subarray(4 * i) as unknown as [number, number, number, number]
    return text.boxes[4 * i + 8]! - x - w < NEAR * h
  }
  if (!text.flags.some(flags => flags & CUT) && !chars.includes('\t')) return chars
  return chars.map((char, i) => {
    if (!char.trim()) return char
    const isCut = (text.flags[i]! & CUT) !== 0
    if (isEnd(i + 1) && (isCut || isNearNext(i))) return char + ELLIPSIS
    return isCut && isEnd(i - 1) ? ELLIPSIS + char : char
  })
}

/** The share of typed words that must be left, and how many letters at least. */
const LEAST_PART = 0.4
const LEAST_LETTERS = 4

/** What matches the beginning or the end of typed words where a text is cut off; null for short ones. */
export function cutWordsPattern(words: string, options: WordOptions): RegExp | null {
  const letters = [...words.trim().replace(/\s+/g, ' ')]
  const least = Math.max(LEAST_LETTERS, Math.ceil(LEAST_PART * letters.length))
  const lengths = Array.from({ length: Math.max(0, letters.length - least) }, (_, i) => least + i)
  if (!lengths.length) return null
  const sourceOf = (part: string[]) =>
    wordsPattern(part.join(''), { ...options, inLine: true }).source
  const ways = lengths
    .reverse()
    .flatMap(length => [
      `${sourceOf(letters.slice(0, length))}${ELLIPSIS}`,
      `${ELLIPSIS}${sourceOf(letters.slice(-length))}`
    ])
  return new RegExp(ways.join('|'), options.matchCase ? 'gu' : 'giu')
}
