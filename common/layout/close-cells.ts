// The columns of a scanned page that stand as close to each other as words. Their rows tell them apart: a text keeps its
// place in its own column, however long the one beside it is, where a word would be pushed along.
import { rightOf } from '../rects'
import { isOneNumber, phrasesByLine, wordsAcross } from './lines'
import type { Phrase, Word } from './source-types'

/** In ems: the edges of recognized words that lie below each other differ by less. */
const ALIGNED = 0.12
/** In ems: texts whose lengths differ by less may be equally long. */
const VARIES = 0.3
const LEAST_ROWS = 3
/** Of the rows, so many have their texts at one edge, and so few have a word across the gap. */
const [MOST, FEW] = [0.7, 0.1]
/** In ems: farther apart, lines are no rows of one table. */
const FARTHEST = 4
/** In ems: a written space is no wider, also in fixed-pitch type. */
const WRITTEN = 0.7
/** In spaces: so wide a gap parts cells by itself. */
const CLEAR = 2

const isCurrency = (text: string) => /^\p{Sc}$/u.test(text)

type Gap = readonly [last: Word, next: Word]

interface Line {
  /** From left to right. */
  words: Word[]
  size: number
  base: number
}

const widthOf = ([last, next]: Gap) => next.x - rightOf(last)

const spread = (places: number[]) => Math.max(...places) - Math.min(...places)

/** The edges that the cells of a column may have in common: those of one before the gap, or behind it. */
const EDGES = [
  ([last]: Gap) => rightOf(last),
  ([, next]: Gap) => next.x,
  ([, next]: Gap) => rightOf(next)
]

interface CloseCells {
  /** The words that begin such a cell. */
  firsts: Set<Word>
  /** Those that begin none, however wide the gap before them seems: other rows have words there. */
  others: Set<Word>
}

/** In ems, `space` is the page's usual one, and `least` the narrowest gap between two cells. */
export function closeCells(phrases: Phrase[], space: number, least: number): CloseCells {
  const lines = phrasesByLine(phrases.filter(({ angle }) => !angle)).map((all): Line => {
    const [{ size, base }] = all
    return { words: wordsAcross({ phrases: all }), size, base }
  })
  const firsts = new Set<Word>()
  const others = new Set<Word>()
  for (const table of tablesAmong(lines, CLEAR * space))
    for (const { words, size } of table) {
      const gaps = gapsIn(words)
      for (const [i, gap] of gaps.entries()) {
        if (widthOf(gap) < least * size || isOneNumber(...gap) || isInPrice(gaps, i)) continue
        if (isBesideStroke(gaps, i, table, size)) continue
        if (isCrossed(gap, table)) others.add(gap[1])
        else if (isBorder(gap, gaps, table, size)) firsts.add(gap[1])
      }
    }
  return { firsts, others }
}

const gapsIn = (words: Word[]) => words.slice(1).map((next, i): Gap => [words[i], next])

/** Whether the gap is between a number and its currency's sign, which stands nearer to it than to any other word. */
function isInPrice(gaps: Gap[], i: number): boolean {
  const [last, next] = gaps[i]
  const isNearest = (other?: Gap) => !other || widthOf(gaps[i]) < widthOf(other)
  return (
    (isCurrency(next.text) && /\d$/.test(last.text) && isNearest(gaps[i + 1])) ||
    (isCurrency(last.text) && /^\d/.test(next.text) && isNearest(gaps[i - 1]))
  )
}

const isStroke = ({ text }: Word) => /^[-−–]$/.test(text)

/**
 * Whether the gap is a written space beside the stroke of "2004 - 2016", or behind a minus. A stroke for none ends where
 * other cells of its column do.
 */
function isBesideStroke(gaps: Gap[], i: number, table: Line[], size: number): boolean {
  const isWritten = (gap?: Gap) => !!gap?.[1].typed && widthOf(gap) < WRITTEN * size
  const [last, next] = gaps[i]
  const endsThere = (word: Word) =>
    !isStroke(word) && Math.abs(rightOf(word) - rightOf(last)) < ALIGNED * size
  const isNone = () => table.some(({ words }) => words.some(endsThere))
  const isOfLast = () => isWritten(gaps[i - 1]) || !isNone()
  return isWritten(gaps[i]) && (isStroke(last) ? isOfLast() : isStroke(next))
}

/** The lines from each first row with a clear gap to the last one, which no running text parts. */
function tablesAmong(lines: Line[], clear: number): Line[][] {
  const tables: Line[][] = []
  /** Lines that go on with a cell, or end the table. */
  let rest: Line[] = []
  let last: Line | undefined
  for (const line of lines) {
    const { words, size, base } = line
    const isRow = gapsIn(words).some(gap => widthOf(gap) > clear * size)
    const isText = !isRow && 2 * extentOf(line) > extentOf(tables.at(-1)?.at(-1) ?? line)
    if (!last || isText || base - last.base > FARTHEST * size) {
      if (isRow) tables.push([line])
      rest = []
    } else if (isRow) {
      tables.at(-1)!.push(...rest, line)
      rest = []
    } else rest.push(line)
    last = isRow || (last && !isText) ? line : undefined
  }
  return tables
}

const extentOf = ({ words }: Line) => rightOf(words.at(-1)!) - words[0].x

const middleOf = (gap: Gap) => gap[1].x - widthOf(gap) / 2

/** Whether too many rows have a word where this one has the gap. */
function isCrossed(gap: Gap, table: Line[]): boolean {
  const place = middleOf(gap)
  // Recognition joins a figure and its unit, as in "43m", though they are two cells.
  const isThere = (word: Word) =>
    word.x < place && rightOf(word) > place && !/\d\p{L}+$/u.test(word.text)
  // The names of figures' columns may be aligned otherwise.
  const rows = gap.every(({ text }) => /\d/.test(text)) ? table.slice(1) : table
  return rows.filter(({ words }) => words.some(isThere)).length > FEW * table.length
}

/** Whether the gap's words keep their places in rows whose texts are of different lengths. */
function isBorder(gap: Gap, gaps: Gap[], table: Line[], size: number): boolean {
  const place = middleOf(gap)
  const rows = table.flatMap(({ words }): Gap[] => {
    const next = words.findIndex(word => rightOf(word) > place)
    return next > 0 && words[next].x >= place ? [[words[next - 1], words[next]]] : []
  })
  // "Length (mm)" ends above its figures, whose gap has a wider one above it, too.
  const wider = gaps.filter(other => widthOf(other) > widthOf(gap)).map(middleOf)
  const isWithin = ([last, next]: Gap) =>
    /^\d/.test(next.text) &&
    !/\d/.test(gap[1].text) &&
    wider.some(at => at > rightOf(last) && at < next.x)
  return EDGES.some(edgeOf => {
    const isAlike = (row: Gap) => Math.abs(edgeOf(row) - edgeOf(gap)) < ALIGNED * size
    const alike = rows.filter(row => isAlike(row) && !isWithin(row))
    if (alike.length < Math.max(LEAST_ROWS, MOST * rows.length)) return false
    const vary = (place: (row: Gap) => number) => spread(alike.map(place)) > VARIES * size
    return (
      /\d/.test(gap[0].text + gap[1].text) ||
      vary(widthOf) ||
      (vary(([last]) => last.x) && vary(([, next]) => rightOf(next)))
    )
  })
}
