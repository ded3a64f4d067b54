// What belongs together on a page: the characters of one cell, of one paragraph, or of a line of its own. The layout
// analysis says it, and the file's tags join the paragraphs that look like several.

import { withWords } from '../../common/layout/jumps'
import { bodySize, linesOf, textOfWords } from '../../common/layout/lines'
import { isText, type TableBlock, type TextLine } from '../../common/layout/model'
import { pageModel } from '../../common/layout/page-model'
import type { PageSource, Phrase } from '../../common/layout/source-types'
import { leaderOf } from '../../common/leaders'
import { median } from '../../common/median'
import { bottomOf, rightOf, unionRects } from '../../common/rects'
import { isOpenEnded } from '../../common/text-lines'
import type { PartLine, Range, TextPart } from '../../common/text-parts'
import { textSource } from '../layout/page-source'
import type { OpenDocument } from '../open-document'
import { boxedTexts } from './boxed-text'
import { lowCells } from './low-cells'

/** The characters that can be seen, each in one part, and what cells that are too low for their text hide. */
export function textParts(doc: OpenDocument, page: number): TextPart[] {
  const low = lowCells(doc, page)
  const source = textSource(doc, page)
  return [...overColumns(taggedParts(partsOf(low.length ? without(source, low) : source))), ...low]
}

/** A paragraph that its column cuts in two goes on at the top of the next one. */
function overColumns(parts: FoundPart[]): TextPart[] {
  const isNext = (last: FoundPart, part: FoundPart) =>
    !!last.isOpen && part.cols?.band === last.cols!.band && part.cols.col === last.cols!.col + 1
  return joined(parts, isNext, (last, part) => ({ ...part, lines: [...last.lines, ...part.lines] }))
}

/** What looks like several paragraphs is one where the file's tags say so. */
export function taggedParts(parts: FoundPart[]): FoundPart[] {
  const isNext = (last: FoundPart, { block, y, lines }: FoundPart) =>
    block !== undefined && block === last.block && y - bottomOf(last) < lines[0]!.h
  return joined(parts, isNext, (last, part) => {
    const lines = [...last.lines, ...part.lines]
    return { ...part, ...unionRects([last, part]), lines, isTagged: true }
  })
}

function joined(
  parts: FoundPart[],
  isNext: (last: FoundPart, part: FoundPart) => boolean,
  join: (last: FoundPart, part: FoundPart) => FoundPart
): FoundPart[] {
  const whole: FoundPart[] = []
  for (const part of parts) {
    const last = whole.at(-1)
    if (last && isNext(last, part)) whole[whole.length - 1] = join(last, part)
    else whole.push(part)
  }
  return whole
}

/** A page without the characters of these parts. */
function without(source: PageSource, parts: TextPart[]): PageSource {
  const taken = new Set<number>()
  for (const { ranges } of parts.flatMap(({ lines }) => lines))
    for (const [start, end] of ranges) for (let i = start; i < end; i++) taken.add(i)
  const phrases = source.phrases.flatMap(phrase => {
    const words = phrase.words.filter(({ chars }) => !chars || !taken.has(chars[0]))
    if (words.length === phrase.words.length) return [phrase]
    return words.length ? [withWords(phrase, words)] : []
  })
  return { ...source, phrases }
}

interface FoundPart extends TextPart {
  /** The paragraph that the file's tags call it a piece of. */
  block?: number
  /** Only those tags show that it is one paragraph. */
  isTagged?: boolean
  /** It stands in a column and ends within a sentence. */
  isOpen?: boolean
}

export function partsOf(source: PageSource): FoundPart[] {
  const boxed = boxedTexts(source)
  if (boxed.length) {
    const phrases = source.phrases.filter(phrase => !boxed.some(text => text.includes(phrase)))
    // Where a box has no room left, its centred lines had to end.
    const partsIn = (text: Phrase[]) =>
      partsOf({ ...source, w: rightOf(unionRects(text)), phrases: text, fills: [] })
    return [...(phrases.length ? partsOf({ ...source, phrases }) : []), ...boxed.flatMap(partsIn)]
  }
  const aside = inMargins(source)
  if (aside.length) {
    const phrases = source.phrases.filter(phrase => !aside.includes(phrase))
    const middle = source.w / 2
    const sides = [aside.filter(({ x }) => x < middle), aside.filter(({ x }) => x >= middle)]
    return [...partsOf({ ...source, phrases }), ...sides.flatMap(side => notesOf(source, side))]
  }
  return pageModel(source, bodySize([source])).blocks.flatMap((block, i) =>
    isText(block)
      ? [
          {
            ...partOf(lineParts(block.lines)),
            block: block.lines[0]!.cells[0]!.words[0]!.tag?.block,
            cols: block.cols,
            isOpen: !!block.cols && isOpenEnded(block.text)
          }
        ]
      : block.kind === 'table'
        ? cellParts(block, i)
        : []
  )
}

/** Notes are texts of their own. Each number that counts a line stands for itself, also "0xa". */
const notesOf = (source: PageSource, phrases: Phrase[]): FoundPart[] =>
  phrases.some(({ words }) => words.some(({ text }) => /\p{L}/u.test(text) && !Number(text)))
    ? partsOf({ ...source, phrases })
    : phrases.map(phrase => partOf(phraseParts([phrase])))

/** The share of a page's width that a line of its text has at least, and how many of them show its margins. */
const [LONG, FEWEST] = [0.4, 6]
/** In ems. */
const NEAREST = 0.3
/** In ems: the next line of a text is no further away, also below a heading. */
const NEXT_LINE = 3

/** Line numbers and notes beside the text, which would come between the words of two lines. */
function inMargins({ phrases, w }: PageSource): Phrase[] {
  const level = phrases.filter(({ angle }) => !angle)
  const long = level.filter(phrase => phrase.w > LONG * w && !leaderOf(textOfWords(phrase.words)))
  if (long.length < FEWEST) return lineNumbers(level)
  const [left, right] = [median(long.map(({ x }) => x))!, median(long.map(rightOf))!]
  const aside = level.filter(
    phrase =>
      rightOf(phrase) < left - NEAREST * phrase.size || phrase.x > right + NEAREST * phrase.size
  )
  // What is half as wide as the text is a column of its own.
  if (aside.some(({ w }) => w > (right - left) / 2)) return lineNumbers(level)
  // Where most lines leave room for a picture, the short ones below it look so, but have none beside them.
  const isInText = (phrase: Phrase) => {
    const middle = phrase.x + phrase.w / 2
    const isNext = (line: Phrase) =>
      line.x < middle &&
      rightOf(line) > middle &&
      Math.abs(line.base - phrase.base) < NEXT_LINE * phrase.size
    return !besideOf(level, phrase).length && long.some(isNext)
  }
  return aside.filter(phrase => !isInText(phrase))
}

/** So many numbers below each other count the lines of a paper, also those on which nothing is written. */
const FEWEST_NUMBERS = 10

/** What an answer is worth: "(4)", "[2]". */
const POINTS = /^[([]\d{1,2}[)\]]$/

/**
 * The numbers below each other that count the lines of a paper, as courts want it, or the points of an exam beside all
 * else.
 */
function lineNumbers(phrases: Phrase[]): Phrase[] {
  const points = phrases.filter(({ words }) => POINTS.test(textOfWords(words)))
  const right = Math.max(...phrases.map(phrase => (points.includes(phrase) ? 0 : rightOf(phrase))))
  if (points.length > 2 && points.every(({ x }) => x > right)) return points
  const numberOf = ({ words }: Phrase) => Number(words.length === 1 && words[0]!.text)
  const numbers = phrases.filter(numberOf).sort((a, b) => a.y - b.y)
  const isNext = (next: Phrase, i: number) => numberOf(next) === numberOf(numbers[i]!) + 1
  const left = Math.min(...phrases.map(({ x }) => x))
  const areCounted = numbers.length >= FEWEST_NUMBERS && numbers.slice(1).every(isNext)
  if (!areCounted || !numbers.some(({ x, size }) => x - left < size / 2)) return []
  const texts = numbers.map(number => besideOf(phrases, number))
  // The rows of any other list hardly begin with a small letter.
  const goOn = texts.filter(([first]) => first && /^\p{Ll}/u.test(first.words[0]!.text))
  return texts.some(({ length }) => !length) || 2 * goOn.length > texts.length ? numbers : []
}

const besideOf = (phrases: Phrase[], number: Phrase) =>
  phrases.filter(other => other !== number && Math.abs(other.base - number.base) < number.size / 2)

const cellParts = ({ xs, ys, rows, cols }: TableBlock, table: number): TextPart[] =>
  rows.flatMap((cells, row) =>
    cells.flatMap(({ phrases, column, colSpan, rowSpan }): TextPart[] => {
      if (!phrases.length) return []
      const [x, y] = [xs[column]!, ys[row]!]
      const [w, h] = [xs[column + colSpan]! - x, ys[row + rowSpan]! - y]
      return [{ x, y, w, h, cell: { table, row, column }, cols, lines: phraseParts(phrases) }]
    })
  )

const partOf = (lines: PartLine[]): TextPart => ({ ...unionRects(lines), lines })

/** So much wider than a line's narrowest gap is one between cells. All gaps of a stretched line are alike. */
const WIDER = 1.5

/** What stands apart in a line has ranges of its own, however close that is. */
const lineParts = (lines: TextLine[]): PartLine[] =>
  lines.map(({ x, y, w, h, cells }) => {
    const between = cells.slice(1).map((cell, i) => cell.x - rightOf(cells[i]!))
    const within = cells.flatMap(({ words }) =>
      words.slice(1).flatMap((word, i) => (word.spaced ? word.x - rightOf(words[i]!) : []))
    )
    const narrowest = Math.min(...between, ...within.filter(gap => gap > 0))
    const ranges: Range[] = []
    let last = -1
    for (const [i, { words }] of cells.entries())
      for (const [k, { chars, order }] of words.entries()) {
        if (!chars) continue
        const isApart = !k && i > 0 && between[i - 1]! > WIDER * narrowest
        const range = ranges.at(-1)
        // Between two words that follow each other nothing but blanks can stand.
        const isNext = range && order === last + 1
        if (isNext && !isApart) range[1] = chars[1]
        else ranges.push([isNext ? range[1] : chars[0], chars[1]])
        last = order
      }
    return { x, y, w, h, ranges }
  })

const phraseParts = (phrases: Phrase[]): PartLine[] => lineParts(linesOf(phrases))
