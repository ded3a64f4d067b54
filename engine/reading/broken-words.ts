// Search hits in words that stand in parts: a line of a narrow table cell that is full goes on in the next one, a
// paragraph begins with a large letter, or a heading is set wide, letter by letter.
import { dropCapsOf } from '../../common/drop-caps'
import { cellsOf } from '../../common/table-cells'
import { blanksInWideWords } from '../../common/wide-words'
import type { PageText } from '../types'

/** Shorter words fit into every cell. */
const SHORTEST_IN_CELL = 6
/** Shorter ones aren't told from single letters. */
const SHORTEST_SET_WIDE = 4

/** Finds the typed word with blanks and line ends between its letters; null for words that nothing parts. */
export function brokenPattern(
  typed: string,
  matchCase: boolean,
  wholeWords: boolean
): RegExp | null {
  const letters = [...typed.replace(/\s/g, '')].map(letter =>
    letter.replace(/[\\^$.*+?()[\]{}|/]/, '\\$&')
  )
  const hasBlanks = /\S\s+\S/.test(typed)
  if (letters.length < (hasBlanks ? SHORTEST_IN_CELL : 2)) return null
  const [first, ...others] = letters
  const ways =
    letters.length >= SHORTEST_IN_CELL
      ? [letters.join('\\s*')]
      : [
          `${first}\\s*[\\r\\n]\\s*${others.join('')}`,
          ...(letters.length >= SHORTEST_SET_WIDE ? [letters.join(' ')] : [])
        ]
  const [before, after] = wholeWords ? ['(?<![\\p{L}\\p{N}])', '(?![\\p{L}\\p{N}])'] : ['', '']
  return new RegExp(`${before}(?:${ways.join('|')})${after}`, matchCase ? 'gu' : 'giu')
}

const MAY_BE_PARTED = /[\r\n]|^\S(?: \S)+$/u

/**
 * Of the pattern's matches, those that are broken only where a word goes on. `charAt` tells which character a
 * place in the text is.
 */
export function brokenMatches(
  text: string,
  pattern: RegExp,
  typed: string,
  charAt: (at: number) => number,
  readPage: () => PageText
): [from: number, to: number][] {
  const found = [...text.matchAll(pattern)].filter(({ 0: match }) => MAY_BE_PARTED.test(match))
  if (!found.length) return []
  const page = readPage()
  const goesOn = new Map<number, number>()
  for (const lines of [...cellsOf(page), ...dropCapsOf(page)])
    for (const [i, { start, isBroken }] of lines.entries())
      if (isBroken) goesOn.set(lines[i - 1].end, start)
  for (const blank of blanksInWideWords(page)) goesOn.set(blank, blank + 1)
  const blanks = lettersBeforeBlanks(typed.trim())
  return found.flatMap(({ 0: match, index }): [number, number][] => {
    const own = lettersBeforeBlanks(match)
    const isWhole = Array.from(own).every(
      ([letters, [from, to]]) =>
        blanks.has(letters) || goesOn.get(charAt(index + from)) === charAt(index + to)
    )
    const hasBlanks = Array.from(blanks.keys()).every(letters => own.has(letters))
    return isWhole && hasBlanks ? [[index, index + match.length]] : []
  })
}

/** The blanks of a text, by how many letters stand before each. */
function lettersBeforeBlanks(text: string): Map<number, [from: number, to: number]> {
  const blanks = new Map<number, [number, number]>()
  let width = 0
  for (const { 0: blank, index } of text.matchAll(/\s+/g)) {
    blanks.set(index - width, [index, index + blank.length])
    width += blank.length
  }
  return blanks
}
