// Figures that recognition has misread, such as amounts whose currency became a letter or a digit, "e8,725.66" and
// "63,497.73", and the lines of phone numbers that it tore apart. Where a column's other figures are to go, so are these.
import { personalDataIn } from '../../../common/personal-data'
import { isPhoneLabel } from '../../../common/phone-numbers'
import { rightOf } from '../../../common/rects'
import type { PageText } from '../../../engine/types'
import type { TextRange } from '../../core/document/text-geometry'
import { textWords } from './text-words'
import type { UnsureWord } from './unsure-words'

interface Word {
  range: TextRange
  text: string
  left: number
  right: number
  middle: number
  height: number
  isFound: boolean
}

/** In heights of a line: how far apart the right edges of a column are, and the rows that tell of it. */
const [ALIGNED, NEAR] = [0.4, 9]
const FEWEST = 3
const MOST_ARE = 0.6
/** In heights of a line, from one to the next of a cell. */
const NEXT_LINE = 1.8
/** Those of a column's lines differ less; a heading's is larger. */
const SAME_HEIGHT = 0.7

const wordsOf = (text: PageText, found: TextRange[]): Word[] =>
  textWords(text).map(({ range, text, place }) => ({
    range,
    text,
    left: place.x,
    right: rightOf(place),
    middle: place.y + place.h / 2,
    height: place.h,
    isFound: found.some(([from, to]) => from < range[1] && to > range[0])
  }))

/** The words that nobody found in columns of which most others were. */
function leftInColumns(words: Word[], areInColumn: (a: Word, b: Word) => boolean): Word[] {
  return words.filter(word => {
    if (word.isFound) return false
    const column = words.filter(
      other => other !== word && areNear(other, word) && areInColumn(other, word)
    )
    const others = column.filter(other => other.isFound)
    const lines = others.filter(
      (other, i) => !others.slice(0, i).some(one => inOneLine(one, other))
    )
    return lines.length >= FEWEST && others.length >= MOST_ARE * column.length
  })
}

/** With what its currency may have become. */
const AMOUNT = /^[A-Za-z€]?L?[\d.,]*\d[\d.,]*$/
const FEWEST_DIGITS = 2

export function misreadAmounts(text: PageText, found: TextRange[]): TextRange[] {
  if (found.length < FEWEST) return []
  const isFigure = ({ text }: Word) =>
    AMOUNT.test(text) && text.replace(/\D/g, '').length >= FEWEST_DIGITS
  const figures = wordsOf(text, found).filter(word => word.isFound || isFigure(word))
  const endAlike = (a: Word, b: Word) => Math.abs(a.right - b.right) < ALIGNED * b.height
  return leftInColumns(figures, endAlike).map(({ range }) => range)
}

/** What lines of a phone number and of an address look like, and what these may become. */
const PARTS = {
  phone: {
    part: /^[^\p{L}\d]*\d(?:\P{L}*|\P{L}*\p{L}\P{L}*\d\P{L}*)$/u,
    misread: /^(?:.{1,4}|.*\d.*)$/u
  },
  // A word with a capital is rather a name.
  email: { part: /^(?=.*\p{Ll})[\p{Ll}\d._@-]{2,}$/u, misread: /^(?!\p{Lu}\p{Ll}+$)/u }
}

/** Narrow cells break phone numbers and addresses into lines, some of which may be misread. */
export function tornParts(
  text: PageText,
  found: TextRange[],
  unsure: UnsureWord[],
  kind: keyof typeof PARTS
): TextRange[] {
  if (found.length < FEWEST) return []
  const { part, misread } = PARTS[kind]
  const isPart = ({ text }: Word) => part.test(text)
  const isMisread = ({ range, text }: Word) =>
    misread.test(text) && unsure.some(word => word.range[0] === range[0])
  const words = wordsOf(text, found).map(word => ({
    ...word,
    isFound: word.isFound && isPart(word)
  }))
  const torn: Word[] = []
  for (const word of leftInColumns(words, areStacked).sort((a, b) => a.middle - b.middle)) {
    // Any word looks like a part of an address. Only the line below one goes on with it, or one that ends in a sign.
    const goesOn = () =>
      [...words.filter(({ isFound }) => isFound), ...torn].some(
        other => isNextLine(other, word) || (/[._-]$/.test(word.text) && isNextLine(word, other))
      )
    if (isMisread(word) || (isPart(word) && (kind === 'phone' || goesOn()))) torn.push(word)
  }
  // A number may reach farther than the others of its column.
  if (kind === 'phone')
    for (const word of torn)
      for (const other of words)
        if (areBeside(other, word) && !other.isFound && isPart(other) && !torn.includes(other))
          torn.push(other)
  return torn.map(({ range }) => range)
}

/** A phone number takes no more lines. */
const MOST_LINES = 4

/** The words of phone numbers that a narrow column breaks into lines, though the lines were taken for rows. */
export function stackedPhones(text: PageText, found: TextRange[]): TextRange[] {
  const words = wordsOf(text, found)
  const figures = words
    .filter(({ text }) => /^[^\p{L}\d]*\d[\d()+./-]*$/u.test(text))
    .sort((a, b) => a.middle - b.middle)
  const ofPhones = words.filter(({ text, isFound }) => isFound || isPhoneLabel(text))
  const stacked = new Set<Word>()
  for (const first of figures) {
    if (![...ofPhones, ...stacked].some(other => areNear(other, first) && areStacked(other, first)))
      continue
    const number: Word[] = []
    let next: Word | undefined = first
    for (let line = 0; next && line < MOST_LINES; line++) {
      const start: Word = next
      number.push(start)
      for (const word of figures)
        if (word.left > start.left && areBeside(word, number.at(-1)!)) number.push(word)
      next = figures.find(word => isNextLine(start, word))
    }
    const joined = number.map(({ text }) => text).join(' ')
    const phone = personalDataIn(joined, ['phone']).find(([from]) => from < first.text.length)
    let end = -1
    for (const word of number) {
      end += word.text.length + 1
      if (phone && end <= phone[1]) stacked.add(word)
    }
  }
  return [...stacked].flatMap(({ range, isFound }) => (isFound ? [] : [range]))
}

/** Whether figures are left among phone numbers in a column: the other lines of theirs may have been misread. */
export function hasLeftPhones(text: PageText, found: TextRange[]): boolean {
  const words = wordsOf(text, found)
  const phones = words.filter(word => word.isFound)
  return words.some(
    word =>
      !word.isFound &&
      /\d{3}/.test(word.text) &&
      phones.filter(phone => areNear(phone, word) && areAligned(phone, word)).length >= FEWEST
  )
}

const areStacked = (a: Word, b: Word) =>
  Math.min(a.height, b.height) > SAME_HEIGHT * Math.max(a.height, b.height) &&
  2 * (Math.min(a.right, b.right) - Math.max(a.left, b.left)) >=
    Math.min(a.right - a.left, b.right - b.left)

/** Whether one of these words stands in a column whose others are to go. */
export const isAnyInColumn = (text: PageText, found: TextRange[], words: TextRange[]): boolean =>
  leftInColumns(wordsOf(text, found), areStacked).some(({ range }) =>
    words.some(([start]) => start === range[0])
  )

/** Whether a cell goes on with the second word. */
function isNextLine(above: Word, below: Word): boolean {
  const down = (below.middle - above.middle) / below.height
  return areAligned(above, below) && down > ALIGNED && down < NEXT_LINE
}

const areAligned = (a: Word, b: Word) => Math.abs(a.left - b.left) < ALIGNED * b.height

const areNear = (a: Word, b: Word) => Math.abs(a.middle - b.middle) < NEAR * b.height

const areBeside = (a: Word, b: Word) =>
  inOneLine(a, b) && Math.max(a.left - b.right, b.left - a.right) < b.height

const inOneLine = (a: Word, b: Word) => Math.abs(a.middle - b.middle) < ALIGNED * b.height
