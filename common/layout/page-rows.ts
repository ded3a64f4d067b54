// A page, or a part of it, as the rows of a spreadsheet.
import type { Rect } from '../rects'
import { bottomOf, holdsCentre, rightOf, unionRects } from '../rects'
import { hasSentence } from '../text-lines'
import { likeRow } from './aligned-tables'
import type { Contents } from './contents'
import { inCells, type Jump, withWords } from './jumps'
import {
  bodySize,
  cellText,
  hasMarker,
  isNumberedCode,
  lineOf,
  linesOf,
  readsFromRight,
  runsOf,
  wordsAcross
} from './lines'
import { inFields, listingRows } from './listings'
import { besideMargin } from './margin-names'
import type { TableBlock, TextCell, TextLine } from './model'
import { withNarrowColumns } from './narrow-columns'
import { pageRegions, regionLines } from './page-model'
import { FIGURE } from './row-signs'
import type { PageSource, Phrase, Word } from './source-types'
import { columnAt, findColumns, overlap, type Stretch } from './table-columns'
import { TIGHT } from './table-rows'

/** After this many lines without cells, another table with columns of its own may begin. */
const LINES_BETWEEN_TABLES = 3

/** In ems: totals, and rows that stand apart, are no further below a table, or below each other. */
const FARTHEST = 7

/** In points: the further lines of a cell begin below its first one. */
const SAME_EDGE = 1

/** A row is as long as its last filled column. */
export function pageRows(source: PageSource, box?: Rect): string[][] {
  const phrases = source.phrases.filter(phrase => !box || holdsCentre(box, phrase))
  const own = { ...source, phrases, pictures: [] }
  const body = bodySize([own])
  const { regions, asides, jump } = pageRegions(own, body)
  const rows = regions.flatMap(region => {
    const { insets, items, contents } = regionLines(own, region, body, jump)
    const blocks = [...region.boxes.map(({ block }) => block), ...items]
    const tables = blocks.filter((one): one is TableBlock => 'kind' in one && one.kind === 'table')
    const lines = items.filter(one => 'cells' in one)
    return regionRows(
      [...lines, ...insets.flatMap(inset => linesOf(inset.phrases))],
      contents,
      tables,
      jump
    )
  })
  for (const phrase of asides) rows.push([lineOf([phrase]).text])
  return rows.map(row => row.slice(0, row.findLastIndex(Boolean) + 1)).filter(row => row.length)
}

function regionRows(
  whole: TextLine[],
  contents: Contents,
  tables: TableBlock[],
  jump: Jump
): string[][] {
  const top = (item: TextLine | TableBlock) => ('bb' in item ? item.bb.y : item.y)
  const inOrder = whole.sort((a, b) => a.y - b.y)
  const others = inOrder.filter(line => !contents.has(line))
  const named = besideMargin(others)
  const code = others.filter(isNumberedCode)
  const listed = listingRows(others)
  const apart = new Set([...named, ...code, ...listed.keys()])
  const parted = [
    ...Array.from(contents, ([line, pages]) => entryOf(line, pages)),
    ...code.map(behindNumber),
    ...named
  ]
  const entries = new Map([
    ...parted.map(line => [line, line.cells.map(cell => textIn(line, cell))] as const),
    ...listed
  ])
  const rest = inFields(others.filter(line => !apart.has(line)))
  const items = [
    ...entries.keys(),
    ...(jump?.firsts ? rest.map(line => inCells(line, jump)) : withNarrowColumns(rest)),
    ...tables
  ]
  const rows: string[][] = []
  let above: TableBlock | undefined
  let open: OpenRow | undefined
  let lines: TextLine[] = []
  items.sort((a, b) => top(a) - top(b))
  const finish = (at: number) => {
    const below = items.slice(at).find(item => 'bb' in item)
    rows.push(...rowsOfLines(lines, entries, { above, below }, open))
    lines = []
  }
  for (const [i, item] of items.entries())
    if ('bb' in item) {
      finish(i)
      const columns = above && totalsBelow(above, item)
      for (const cells of item.rows) {
        const row: string[] = []
        // The first of the columns that it reaches across, which may be the one on the right.
        for (const { text, column, colSpan } of cells) {
          const at = readsFromRight(text) ? column + colSpan - 1 : column
          if (text) row[columns?.[at] ?? at] = text
        }
        rows.push(Array.from(row, text => text ?? ''))
      }
      const last = item.rows.at(-1)!.filter(({ phrases }) => phrases.length)
      const cells = last.map(({ phrases, column }) => ({
        ...unionRects(phrases),
        column
      }))
      open = { cells, bottom: Math.max(...cells.map(bottomOf)) }
      if (!above || item.xs.length >= above.xs.length) above = item
    } else {
      lines.push(item)
      const latest = lines.slice(-LINES_BETWEEN_TABLES)
      if (latest.length < LINES_BETWEEN_TABLES || latest.some(({ cells }) => cells.length > 1))
        continue
      finish(i)
      above = open = undefined
    }
  finish(items.length)
  return rows
}

/** An entry of a table of contents, or two beside each other, with each page in a cell of its own. */
function entryOf(line: TextLine, pages: Word[]): TextLine {
  const starts = new Set(line.cells.map(({ words }) => words[0]))
  const isDots = ({ text }: Word) => /^[.·…]+$/.test(text)
  const parts: Word[][] = []
  const words = wordsAcross(line)
  for (const [i, word] of words.entries()) {
    // The number of an entry belongs to its text.
    const isNew = parts.length > 1 || parts[0]?.some(({ text }) => /\p{L}/u.test(text))
    if (!i || pages.includes(word) || (isNew && starts.has(word) && !isDots(word)))
      parts.push([word])
    else parts.at(-1)!.push(word)
  }
  // The dots don't.
  const texts = parts.map(own => own.slice(0, own.findLastIndex(word => !isDots(word)) + 1))
  return inParts(
    line,
    texts.filter(({ length }) => length)
  )
}

/** A line of a program, with its number in a cell of its own. */
function behindNumber(line: TextLine): TextLine {
  const [number, ...code] = wordsAcross(line)
  return inParts(line, [[number!], code])
}

function inParts(line: TextLine, parts: Word[][]): TextLine {
  const phrases = parts.map(own => withWords(line.phrases[0]!, own))
  return { ...line, phrases, cells: phrases.map(phrase => lineOf([phrase]).cells[0]!) }
}

/** The last row, while lines go on below one of its cells. */
interface OpenRow {
  cells: (Stretch & { column: number })[]
  bottom: number
}

/**
 * Lines that no table has taken. Their cells stand below each other all the same, or below those of the table above, or
 * over those of the one below.
 */
function rowsOfLines(
  lines: TextLine[],
  entries: Map<TextLine, string[]>,
  { above, below }: { above?: TableBlock; below?: TableBlock },
  row?: OpenRow
): string[][] {
  const columns = findColumns(lines.filter(line => line.cells.length > 1 && !entries.has(line)))
  const headings = below ? headingsOf(below, lines) : undefined
  let open = row
  return lines.map(own => {
    const { heading: line = own, columns: over } = headings?.get(own) ?? {}
    const entry = entries.get(own)
    if (entry) return entry
    const texts = line.cells.map(cell => textIn(line, cell))
    if (texts.length > 1) {
      const usual = line.cells.map(cell => columnAt(columns, cell))
      const isNear = !!row && line.y - row.bottom < FARTHEST * line.size
      const isTotal = isNear && line.cells.some(({ text }) => FIGURE.test(text))
      const under = (above && isTotal ? inColumnsOf(above, line) : undefined) ?? over
      if (under) row = { cells: [], bottom: bottomOf(line) }
      const slots = under ?? (isRising(usual) ? usual : [...usual.keys()])
      const cells = line.cells.map(({ x, w }, i) => ({ x, w, column: slots[i]! }))
      open = { cells, bottom: bottomOf(line) }
      return inColumns(texts, slots)
    }
    const isClose = !!open && line.y - open.bottom < TIGHT * line.size
    const isBelow = (cell: Stretch) =>
      Math.abs(cell.x - line.x) < SAME_EDGE || (isClose && isWithin(line, cell))
    const { column } = open?.cells.find(cell => cell.column && isBelow(cell)) ?? { column: 0 }
    open = column ? { ...open!, bottom: bottomOf(line) } : undefined
    return inColumns(texts, [column])
  })
}

/** Whether a line doesn't reach beyond the text above it. */
const isWithin = (line: Stretch, cell: Stretch) => line.x > cell.x && rightOf(line) < rightOf(cell)

function inColumns(texts: string[], columns: number[]): string[] {
  const row: string[] = Array(columns.at(-1)! + 1).fill('')
  for (const [i, column] of columns.entries()) row[column] = texts[i]!
  return row
}

const textIn = (line: TextLine, { words }: TextCell) => {
  const { phrases, cells } = line
  const isIn = (phrase: Phrase) => phrase.words.some(word => words.includes(word))
  const isOne = cells.length === 1 && phrases.length === 1
  const own = isOne ? line : lineOf(cells.length > 1 ? phrases.filter(isIn) : phrases)
  return cellText(runsOf([{ ...own, cells: [{ ...own.cells[0]!, words }] }]))
}

const columnOf = (xs: number[], place: number) => xs.slice(1, -1).filter(x => x < place).length

const isRising = (columns: number[]) => columns.every((c, i) => !i || c > columns[i - 1]!)

/** For each line that is a heading of the table below: its cells, and their columns. Only titles of rows may stand between. */
function headingsOf(table: TableBlock, lines: TextLine[]) {
  const found = new Map<TextLine, { heading: TextLine; columns: number[] }>()
  let top = table.bb.y
  for (const line of lines.toReversed()) {
    if (top - bottomOf(line) > FARTHEST * line.size) break
    const heading = likeRow(line, () => findColumns(linesOfTable(table))) ?? line
    if (hasMarker(heading) || heading.cells.some(({ text }) => hasSentence(text))) break
    const columns = heading.cells.length > 1 ? inColumnsOf(table, heading) : undefined
    if (columns) found.set(line, { heading, columns })
    top = line.y
  }
  return found
}

/** In which columns of the table above the totals below it lie, if they are a table of their own. */
function totalsBelow(above: TableBlock, table: TableBlock): number[] | undefined {
  const lines = linesOfTable(table)
  const [first] = lines
  const width = table.xs.length - 1
  const isNear = first && first.y - bottomOf(above.bb) < FARTHEST * first.size
  // Each has its name. Another statement has headings.
  const areTotals = lines.every(
    ({ cells, columns }) => !columns[0] && FIGURE.test(cells.at(-1)!.text)
  )
  if (!isNear || !areTotals || width >= above.xs.length - 1) return undefined
  const cells = Array.from({ length: width }, (_, column) => {
    const own = lines.flatMap(line => line.cells.filter((_, i) => line.columns[i] === column))
    return own.length
      ? { ...own.at(-1)!, ...unionRects(own.map(({ x, w }) => ({ x, w, y: 0, h: 0 }))) }
      : undefined
  })
  return cells.every(cell => !!cell) ? inColumnsOf(above, { ...first, cells }) : undefined
}

/** The rows of a table, whose cells span no columns, as lines. */
function linesOfTable({ rows }: TableBlock): (TextLine & { columns: number[] })[] {
  return rows.flatMap(row => {
    const filled = row.filter(({ phrases, colSpan }) => phrases.length && colSpan === 1)
    if (!filled.length) return []
    const cells = filled.map(({ text, phrases }) => {
      return { ...unionRects(phrases), text, words: phrases[0]!.words }
    })
    const line = lineOf(filled.flatMap(({ phrases }) => phrases))
    return [{ ...line, cells, columns: filled.map(({ column }) => column) }]
  })
}

/** A line's cells in the columns of a table below or above it, if each has one of its own. */
function inColumnsOf(table: TableBlock, line: TextLine): number[] | undefined {
  const { xs } = table
  const { cells, size } = line
  if (cells.length < 2 || line.x < xs[0]! - size || rightOf(line) > xs.at(-1)! + size)
    return undefined
  const lines = linesOfTable(table)
  const columns = findColumns(line.y < table.bb.y ? [line, ...lines] : [...lines, line])
  const numbers = columns.map(column => {
    for (const { cells, columns } of lines) {
      const own = cells.findIndex(cell => overlap(column, cell) > 0)
      if (own >= 0) return columns[own]!
    }
    return columnOf(xs, column.x + column.w / 2)
  })
  const slots = cells.map(cell => numbers[columnAt(columns, cell)]!)
  return isRising(slots) ? slots : undefined
}
