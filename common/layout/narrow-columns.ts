// Columns that stand so close to each other that their gaps might be those between words. Rows below each
// other tell them apart: what stays free in all of them parts two columns.
import { rightOf } from '../rects'
import { withWords } from './jumps'
import { isOneNumber, lineOf, wordsAcross } from './lines'
import type { TextLine } from './model'
import type { Phrase, Word } from './source-types'

/** In ems: no gap between two columns is narrower, nor what stays free in all rows. */
const NARROWEST_GAP = 0.4
const NARROWEST_FREE = 0.3
const LEAST_ROWS = 3
/** In running text, gaps may lie below each other by chance. */
const LEAST_TEXT_ROWS = 6
const MOST_WORDS = 8
/** Farther apart, lines are no rows of one table. In ems. */
const FARTHEST_ROW = 4
/** A gap between columns is wider than the line's narrowest one, which parts two words. */
const CONTRAST = 1.5

interface Gap {
  from: number
  to: number
  /** It can't be one of the stretched gaps of justified text. */
  isSure: boolean
  /** Running text goes on behind it. */
  isInText: boolean
}

interface Row {
  line: TextLine
  x: number
  right: number
  gaps: Gap[]
}

function rowOf(line: TextLine): Row {
  const words = wordsAcross(line)
  const isWide = (word: Word, i: number) =>
    i > 0 && word.x - rightOf(words[i - 1]!) > NARROWEST_GAP * line.size
  // Most lines of a text have no such gap.
  if (!words.some(isWide)) return { line, x: line.x, right: rightOf(line), gaps: [] }
  const isText = words.length > MOST_WORDS
  const gaps = words.slice(1).flatMap((word, i) => {
    // A bullet belongs to its text.
    if (!i && !/[\p{L}\p{N}]/u.test(words[0]!.text)) return []
    if (isOneNumber(words[i]!, word)) return []
    // The pages of an index go on behind a comma.
    if (/\d,$/.test(words[i]!.text) && /^\d/.test(word.text)) return []
    const [from, to] = [rightOf(words[i]!), word.x]
    const hasFigure = [words[i]!, word].some(({ text }) => /^\W*\d/.test(text))
    return to - from > 0.1 * line.size ? [{ from, to, hasFigure }] : []
  })
  const narrowest = Math.min(...gaps.map(({ from, to }) => to - from))
  return {
    line,
    x: line.x,
    right: rightOf(line),
    gaps: gaps
      .filter(({ from, to }) => to - from > NARROWEST_GAP * line.size)
      .map(({ from, to, hasFigure }) => ({
        from,
        to,
        isSure: hasFigure || to - from > CONTRAST * narrowest,
        isInText: isText && !hasFigure
      }))
  }
}

/** The lines from top to bottom, with their cells parted at such gaps, too. */
export function withNarrowColumns(lines: TextLine[]): TextLine[] {
  const rows = lines.map(rowOf)
  const cuts = rows.map((): number[] => [])
  const isNext = (a: number, b: number) =>
    Math.abs(rows[a]!.line.base - rows[b]!.line.base) < FARTHEST_ROW * rows[a]!.line.size
  for (const [start, row] of rows.entries())
    for (const gap of row.gaps) {
      let [from, to] = [gap.from, gap.to]
      if (cuts[start]!.some(cut => cut > from && cut < to)) continue
      const members = [start]
      let sure = Number(gap.isSure)
      let inText = Number(gap.isInText)
      for (let i = start + 1; i < rows.length && isNext(i - 1, i); i++) {
        const { gaps, x, right, line } = rows[i]!
        const free = NARROWEST_FREE * line.size
        const met = gaps.find(one => Math.min(one.to, to) - Math.max(one.from, from) > free)
        if (met) {
          from = Math.max(from, met.from)
          to = Math.min(to, met.to)
          members.push(i)
          sure += Number(met.isSure)
          inText += Number(met.isInText)
        } else if (right > from && x < to) break
      }
      const least = 2 * inText > members.length ? LEAST_TEXT_ROWS : LEAST_ROWS
      if (members.length < least || 2 * sure < members.length) continue
      for (const member of members) cuts[member]!.push((from + to) / 2)
    }
  return lines.map((line, i) => (cuts[i]!.length ? partedAt(line, cuts[i]!) : line))
}

function partedAt(line: TextLine, cuts: number[]): TextLine {
  const slotOf = ({ x }: Word) => cuts.filter(cut => cut < x).length
  const parts = line.phrases.flatMap((phrase): Phrase[] => {
    const groups: Word[][] = []
    for (const [i, word] of phrase.words.entries()) {
      if (!i || slotOf(word) !== slotOf(phrase.words[i - 1]!)) groups.push([])
      groups.at(-1)!.push(word)
    }
    if (groups.length === 1) return [phrase]
    return groups.map(words => withWords(phrase, words))
  })
  return lineOf(parts, cuts)
}
