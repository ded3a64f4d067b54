// Listings: reports of older programs, and whatever else is set in a fixed pitch and aligned by blanks. Where a character
// stands in its line says which column it belongs to, and strokes below the headings say exactly where each one lies.
import { withCells } from '../../../common/layout/jumps'
import { isFixedPitch, textOfWords, wordsAcross } from '../../../common/layout/lines'
import type { TextLine } from '../../../common/layout/model'
import { isAmount } from '../../../common/layout/table-columns'

/** From where the lines' characters are counted, and how wide one is. */
interface Pitch {
  left: number
  advance: number
}

/** In points. Some files give their characters no width. */
const LEAST_ADVANCE = 0.5

export function pitchOf(lines: TextLine[]): Pitch {
  const words = lines.flatMap(line => wordsAcross(line))
  const longest = words.reduce((a, b) => (b.text.length > a.text.length ? b : a))
  return {
    left: Math.min(...words.map(({ x }) => x)),
    advance: Math.max(LEAST_ADVANCE, longest.w / longest.text.length)
  }
}

/** A line with as many blanks as it shows. */
export const typedText = (line: TextLine, { left, advance }: Pitch): string =>
  wordsAcross(line).reduce((text, word) => {
    const from = Math.round((word.x - left) / advance)
    return text.padEnd(Math.max(from, text.length + (text && word.spaced ? 1 : 0))) + word.text
  }, '')

/** Strokes below the headings or above a total: those of each column stand apart, or a "+" parts them. */
const STROKES = /^(?=.*[-=_]{3})[-=_+| ]+$/

/** The rows of the lines that have strokes or bars to show their columns; those of the strokes are empty. */
export function listingRows(lines: TextLine[]): Map<TextLine, string[]> {
  const rows = new Map<TextLine, string[]>()
  const typed = lines.filter(isFixedPitch)
  if (!typed.length) return rows
  const pitch = pitchOf(typed)
  const texts = typed.map(line => typedText(line, pitch))
  /** Where each column's strokes begin. */
  let columns: number[] = []
  for (const [i, line] of typed.entries()) {
    const text = texts[i]
    if (!STROKES.test(text)) {
      if (/^ *\|.*\|$/.test(text)) rows.set(line, text.split(/\s*\|\s*/).slice(1, -1))
      else if (columns.length) rows.set(line, cellsIn(text, columns)!)
      continue
    }
    const strokes = Array.from(text.matchAll(/[-=_]+/g), ({ index }) => index)
    if (strokes.length > 1 || columns.length) rows.set(line, [])
    // Those above a total only stand below figures.
    if (strokes.length < 2 || strokes.every(from => columns.includes(from))) continue
    columns = strokes
    for (let at = i - 1; at >= 0; at--) {
      const isNext = typed[at + 1].base - typed[at].base < FARTHEST * line.size
      const heads = isNext && !rows.has(typed[at]) && cellsIn(texts[at], columns, true)
      if (!heads) break
      rows.set(typed[at], heads)
    }
  }
  return rows
}

/** The lines with a cell for whatever two blanks part, if most of those that have some are rows of figures. */
export function inFields(lines: TextLine[]): TextLine[] {
  const typed = lines.filter(line => line.phrases.length > 1 && isFixedPitch(line))
  const hasFigure = ({ phrases }: TextLine) =>
    phrases.some(({ x, words }) => x > phrases[0].x && isAmount({ text: textOfWords(words) }))
  if (2 * typed.filter(hasFigure).length <= typed.length) return lines
  return lines.map(line =>
    typed.includes(line) ? withCells(line, line.phrases, () => false) : line
  )
}

/** In ems: the headings are no further above their strokes, or above each other. */
const FARTHEST = 1.8

/** Text ends before a column where it has room, or where a figure fills one. A blank between two words may be there by chance. */
const [EDGE, HEAD_EDGE] = [
  /^ *\n|\n *$| {2}\n| \n |\n {2}|\d\W?(?: \n|\n )|(?: \n|\n )\W?\d/,
  / \n|\n |\n$/
]

/** A line's text in each column. Null for a heading that is none of theirs. */
function cellsIn(text: string, columns: number[], isHead = false): string[] | null {
  const cells = columns.map(() => '')
  let [start, column] = [0, 0]
  const finish = (end?: number) => {
    cells[column] = text.slice(start, end).trim().replace(/ +/g, ' ')
  }
  for (const [next, from] of columns.entries()) {
    if (!next) continue
    const around = `${text.slice(start, from)}\n${text.slice(from)}`
    if ((isHead ? HEAD_EDGE : EDGE).test(around)) {
      finish(from)
      start = from
      column = next
    } else if (isHead) return null
  }
  finish()
  return cells
}
