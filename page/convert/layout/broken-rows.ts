// Rows of tables that the end of a page divides: a spreadsheet has each of them once, where it begins.
import { cached } from '../../../common/cached'
import { groupBy } from '../../../common/group-by'
import { isBrokenIn, isDivided, linesOf, textOfWords } from '../../../common/layout/lines'
import type { TextLine } from '../../../common/layout/model'
import type { PageSource, Phrase } from '../../../common/layout/source-types'
import { findColumns } from '../../../common/layout/table-columns'
import { rowsOf } from '../../../common/layout/table-rows'
import { bottomOf, rightOf } from '../../../common/rects'
import { pageRows } from './page-rows'

const tagOf = ({ words }: Phrase) => words[0]?.tag

/** The pages, of which the rest of a row stands on the one above. Its tags tell it from a row of its own, or its text. */
export function withWholeRows(sources: PageSource[]): PageSource[] {
  const pages = [...sources]
  // Each page is compared with the one above and the one below.
  const linesOn = cached(({ phrases }: PageSource) =>
    linesOf(phrases.filter(({ angle }) => !angle))
  )
  for (let i = 1; i < pages.length; i++) {
    const [above, below] = [pages[i - 1], pages[i]]
    const inTables = above.phrases.filter(phrase => tagOf(phrase)?.row !== undefined)
    if (!inTables.length) {
      const open = openCell(above, linesOn(above), linesOn(below))
      if (!open) continue
      pages[i - 1] = { ...above, phrases: open.phrases }
      pages[i] = { ...below, phrases: below.phrases.filter(one => !open.rest.includes(one)) }
      continue
    }
    const lowest = inTables.reduce((a, b) => (bottomOf(b) > bottomOf(a) ? b : a))
    const { row, isHead } = tagOf(lowest)!
    // The columns' names stand on each page anew.
    const rest = isHead ? [] : below.phrases.filter(phrase => tagOf(phrase)?.row === row)
    if (!rest.length) continue
    const phrases = [...above.phrases]
    for (const [cell, own] of groupBy(rest, phrase => tagOf(phrase)!.cell)) {
      const at = phrases.findLastIndex(phrase => tagOf(phrase)?.cell === cell)
      if (at < 0) phrases.push(...own.map(phrase => atLevel(phrase, lowest)))
      else phrases[at] = own.reduce(joined, phrases[at])
    }
    pages[i - 1] = { ...above, phrases }
    pages[i] = { ...below, phrases: below.phrases.filter(phrase => !rest.includes(phrase)) }
  }
  return pages
}

/** In ems, from baseline to baseline: so far apart are the lines of a cell, or close rows. */
const PITCH = 1.7
/** So many lines above show how the rows are set. */
const MOST_ABOVE = 40
/** In points: headers and footers stand at one height on all pages. */
const SAME_HEIGHT = 3

const beginsAt = (x: number) => (one: { x: number }) => Math.abs(one.x - x) < 1

/** Whether a line may go on with a cell that stands in this row: headings are larger than that, and running text is wider. */
const fitsIn = (line: Phrase, cell: Phrase, row: Phrase[]) =>
  line.size < cell.size + 1 && row.every(({ x }) => x < cell.x + 1 || x > rightOf(line))

/** The lines between headers, or the columns' names, and footers: those stand on the other page as well. */
function ownLines(lines: TextLine[], others: TextLine[]): TextLine[] {
  const isOwn = (line: TextLine) =>
    !others.some(other => {
      if (!beginsAt(line.x)(other)) return false
      if (Math.abs(line.y - other.y) > SAME_HEIGHT)
        return line.phrases.length > 1 && line.text === other.text
      return line.text.replace(/\d+/g, '') === other.text.replace(/\d+/g, '')
    })
  const from = lines.findIndex(isOwn)
  return from < 0 ? [] : lines.slice(from, lines.findLastIndex(isOwn) + 1)
}

/** The phrases of a page with what its last row has on the next one: the rest of a cell, or all of it. */
function openCell(above: PageSource, upper: TextLine[], lower: TextLine[]) {
  const lastLines = ownLines(upper, lower)
  const next = ownLines(lower, upper)
  const [first] = next
  const end = lastLines.at(-1)
  if (!end || first?.phrases.length !== 1) return null
  const isInCell = (line: TextLine) => line.phrases.some(beginsAt(first.x))
  const last = lastLines.findLast(isInCell)?.phrases.find(beginsAt(first.x))
  const cell = lastLines.slice(lastLines.findLastIndex(line => !isInCell(line)) + 1)
  if (!last || (!cell.length && (end.phrases.length < 2 || end.x > last.x))) return null
  if (![end, ...cell].every(line => fitsIn(first.phrases[0], last, line.phrases))) return null
  if (!isInRow(above, last)) return null
  // As if the page went on: rows tell better what belongs together where others stand above and below.
  const by = last.base + PITCH * last.size - first.base
  const lines = [...lastLines.slice(-MOST_ABOVE), ...next.map(line => lowered(line, by))]
  const rows = rowsOf(lines, findColumns(lines))
  const from = lines.length - next.length
  const row = rows.find(lines => lines.includes(end))!
  const rest = next.slice(0, Math.max(0, lines.indexOf(row.at(-1)!) + 1 - from))
  const isRest = (line: TextLine) => line.phrases.length === 1 && isInCell(line)
  if (!rest.length || !rest.every(isRest)) return null
  const text = rest.flatMap(line => line.phrases)
  const phrases = cell.length
    ? above.phrases.with(above.phrases.indexOf(last), text.reduce(joined, last))
    : [...above.phrases, atLevel(text.reduce(joined), end)]
  return { phrases, rest: text }
}

/** Whether a text ends a cell that has others beside it. */
function isInRow(page: PageSource, { words }: Phrase): boolean {
  const text = textOfWords(words)
  const isCell = (cell: string) => cell.endsWith(text)
  return pageRows(page).some(row => row.some(isCell) && row.filter(Boolean).length > 1)
}

function lowered(line: TextLine, by: number): TextLine {
  const cells = line.cells.map(cell => ({
    ...cell,
    words: cell.words.map(word => ({ ...word, base: word.base + by }))
  }))
  return { ...line, y: line.y + by, base: line.base + by, cells }
}

/** The phrase with the words of the next one, as if the line went on. */
function joined(phrase: Phrase, next: Phrase): Phrase {
  const last = phrase.words.at(-1)!
  const [first, ...others] = next.words.map(word => ({ ...word, base: last.base }))
  const isOneWord = isDivided(last, first)
  const end = isOneWord ? { ...last, text: last.text.slice(0, -1) } : last
  const spaced = !isOneWord && !isBrokenIn(textOfWords(phrase.words), first.text)
  return { ...phrase, words: [...phrase.words.slice(0, -1), end, { ...first, spaced }, ...others] }
}

function atLevel(phrase: Phrase, { base }: Pick<Phrase, 'base'>): Phrase {
  const by = base - phrase.base
  const words = phrase.words.map(word => ({ ...word, base: word.base + by }))
  return { ...phrase, y: phrase.y + by, base, words }
}
