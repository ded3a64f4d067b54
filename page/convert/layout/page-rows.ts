// A page, or a part of it, as the rows of a spreadsheet.

import { hasCells, likeRow } from '../../../common/layout/aligned-tables'
import type { Contents } from '../../../common/layout/contents'
import { type Jump, withAllCells, withWords } from '../../../common/layout/jumps'
import {
  bodySize,
  cellText,
  isFixedPitch,
  isNumberedCode,
  lineOf,
  linesOf,
  readsFromRight,
  runsOf,
  wordsAcross
} from '../../../common/layout/lines'
import { besideMargin } from '../../../common/layout/margin-names'
import type { TableBlock, TableCell, TextCell, TextLine } from '../../../common/layout/model'
import { pageRegions, regionLines } from '../../../common/layout/page-model'
import { FIGURE } from '../../../common/layout/row-signs'
import type { PageSource, Phrase, Word } from '../../../common/layout/source-types'
import { columnAt, findColumns, inLine, type Stretch } from '../../../common/layout/table-columns'
import { TIGHT } from '../../../common/layout/table-rows'
import { groupsIn, MOST_HEADS, type Text } from '../../../common/layout/text-table'
import { bottomOf, holdsCentre, type Rect, rightOf, unionRects } from '../../../common/rects'
import { hasSentence } from '../../../common/text-lines'
import { isNameOfNumbers } from '../../core/tables/identifiers'
import { inFields, listingRows } from './listings'

/** After this many lines without cells, another table with columns of its own may begin. So many show their columns. */
const LINES_BETWEEN_TABLES = 3

/** In points: the further lines of a cell begin below its first one. */
const SAME_EDGE = 1

/** The tables of a page, row by row, with the text between them. A row is as long as its last filled column. */
export const pageTables = (source: PageSource, box?: Rect): string[][][] =>
  tablesAmong(pageRows(source, box))

export function pageRows(source: PageSource, box?: Rect): string[][] {
  const phrases = source.phrases.filter(phrase => !box || holdsCentre(box, phrase))
  const part = { ...source, phrases, pictures: [] }
  const body = bodySize([part])
  const { regions, asides, jump } = pageRegions(part, body)
  const rows = regions.flatMap(region => {
    const { insets, items, contents } = regionLines(part, region, body, jump)
    const blocks = [...region.boxes.map(({ block }) => block), ...items]
    const tables = blocks.filter(
      (block): block is TableBlock => 'kind' in block && block.kind === 'table'
    )
    const lines = items.filter(item => 'cells' in item)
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

/** "Umsatz 2026" and 2026 are names of columns, "24 pcs" is none. */
const HEAD = /^[^\p{L}\d]*\p{L}|(?:^|\D)(?:19|20)\d\d$/u
const YEAR = /^(?:19|20)\d\d$/
const isFigure = (text: string) => FIGURE.test(text) && !YEAR.test(text)

/** Parts the rows below a longer text, and where names of other columns stand below figures. */
function tablesAmong(rows: string[][]): string[][][] {
  const tables: string[][][] = []
  let figures = new Set<number>()
  let texts = 0
  for (const row of rows) {
    const filled = row.filter(Boolean)
    const isText = filled.length < 2 && /\p{L}/u.test(filled[0]!)
    const below = row.filter((text, column) => text && column > 0 && figures.has(column))
    // A single word may say that there is no figure.
    const isHead =
      (below.length > 1 || below.some(isNameOfNumbers)) &&
      filled.every(text => HEAD.test(text) && !isFigure(text))
    const isApart = !isText && texts >= LINES_BETWEEN_TABLES && figures.size > 0
    if (isHead || isApart || !tables.length) {
      tables.push([])
      figures = new Set()
    }
    texts = isText ? texts + 1 : 0
    for (const [column, text] of row.entries()) if (isFigure(text)) figures.add(column)
    tables.at(-1)!.push(row)
  }
  return tables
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
  const parted = [...code.map(behindNumber), ...named]
  for (const [line, pages] of contents) parted.push(entryOf(line, pages))
  const entries = new Map([
    ...parted.map(line => [line, line.cells.map(cell => textIn(line, cell))] as const),
    ...listed
  ])
  const rest = inFields(others.filter(line => !apart.has(line)))
  const items = [...entries.keys(), ...asNames(withAllCells(rest, jump?.firsts && jump)), ...tables]
  const rows: string[][] = []
  let above: TableBlock | undefined
  let open: OpenRow | undefined
  let lines: TextLine[] = []
  items.sort((a, b) => top(a) - top(b))
  const finish = (below?: TableBlock) => {
    rows.push(...rowsOfLines(lines, entries, { above, below }, open))
    lines = []
  }
  for (const [i, item] of items.entries()) {
    const latest = lines.slice(-LINES_BETWEEN_TABLES)
    const next = items.slice(i, i + LINES_BETWEEN_TABLES).filter(one => 'cells' in one)
    const isText = latest.length === LINES_BETWEEN_TABLES && !latest.some(hasCells)
    if (isText || areOther(next, latest)) {
      finish()
      above = open = undefined
    }
    if ('bb' in item) {
      finish(item)
      const isFull = item.rows.every(row =>
        row.every(({ phrases, colSpan }) => phrases.length && colSpan === 1)
      )
      const columns = above && isFull ? inColumnsOf(above, item.rows.map(textsOf)) : undefined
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
      const isWidest = !above || item.xs.length >= above.xs.length
      above = isWidest ? item : { ...above!, bb: unionRects([above!.bb, item.bb]) }
    } else lines.push(item)
  }
  finish()
  return rows
}

/** Whether most rows below a blank line have a cell that lies across several columns of those above it. */
function areOther(next: TextLine[], above: TextLine[]): boolean {
  const [first, last] = [next[0], above.at(-1)]
  if (!first || !last || first.y - bottomOf(last) < first.size) return false
  const columns = findColumns(above.filter(hasCells))
  const rows = next.filter(hasCells)
  const across = rows.filter(({ cells }) => cells.some(cell => inLine(cell, columns).length > 1))
  return rows.length > 1 && 2 * across.length > rows.length
}

/** The lines of a report with the names of its columns in cells of their own, also where one blank parts them. */
const asNames = (lines: TextLine[]): TextLine[] =>
  lines.map((line, i) => {
    if (!hasCells(line) || !isFixedPitch(line)) return line
    const rows = lines.slice(i + 1, i + 1 + LINES_BETWEEN_TABLES).filter(hasCells)
    const isShort = rows.length > 1 && rows.every(({ cells }) => cells.length > line.cells.length)
    return (isShort && likeRow(line, () => findColumns(rows))) || line
  })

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
  const texts = parts.map(part => part.slice(0, part.findLastIndex(word => !isDots(word)) + 1))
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
  const phrases = parts.map(part => withWords(line.phrases[0]!, part))
  return { ...line, phrases, cells: phrases.map(phrase => lineOf([phrase]).cells[0]!) }
}

/** The last row, while lines go on below one of its cells. */
interface OpenRow {
  cells: (Stretch & { column: number })[]
  bottom: number
}

/** Lines that no table has taken. Their cells stand below each other all the same, or in the columns of a table. */
function rowsOfLines(
  lines: TextLine[],
  entries: Map<TextLine, string[]>,
  { above, below }: { above?: TableBlock; below?: TableBlock },
  row?: OpenRow
): string[][] {
  const columns = findColumns(lines.filter(line => line.cells.length > 1 && !entries.has(line)))
  let open = row
  return lines.map(line => {
    const entry = entries.get(line)
    if (entry) return entry
    const texts = line.cells.map(cell => textIn(line, cell))
    const placed = line.cells.map(cell => ({ ...line, ...cell }))
    const inTable =
      (above && inColumnsOf(above, [placed])) ?? (below && inColumnsOf(below, [placed]))
    if (texts.length > 1 || inTable) {
      const usual = line.cells.map(cell => columnAt(columns, cell))
      const slots = inTable ?? (isRising(usual) ? usual : [...usual.keys()])
      const cells = line.cells.map(({ x, w }, i) => ({ x, w, column: slots[i]! }))
      open = { cells, bottom: bottomOf(line) }
      return rowWith(texts, slots)
    }
    const isClose = !!open && line.y - open.bottom < TIGHT * line.size
    const isBelow = (cell: Stretch) =>
      Math.abs(cell.x - line.x) < SAME_EDGE ||
      (isClose && line.x > cell.x && rightOf(line) < rightOf(cell))
    const room = above ? (line.y - bottomOf(above.bb)) / line.size : FARTHEST
    // A total without a name ends where the figures above it do, or has its middle there.
    const isAbove = (figure: Phrase) => {
      const [left, right] = [figure.x - line.x, rightOf(figure) - rightOf(line)]
      return Math.abs(right) < SAME_EDGE || (room < 1 && Math.abs(left + right) < SAME_EDGE)
    }
    const rows = above && room < FARTHEST && FIGURE.test(line.text) ? above.rows.flat() : []
    const total = rows.find(({ phrases }) => phrases.some(isAbove))
    const { column } = total ??
      open?.cells.find(cell => cell.column && isBelow(cell)) ?? { column: 0 }
    open = column && open ? { ...open, bottom: bottomOf(line) } : undefined
    return rowWith(texts, [column])
  })
}

function rowWith(texts: string[], columns: number[]): string[] {
  const row: string[] = Array(columns.at(-1)! + 1).fill('')
  for (const [i, column] of columns.entries()) row[column] = texts[i]!
  return row
}

const textIn = ({ phrases, cells }: TextLine, { words }: TextCell) => {
  const isIn = (phrase: Phrase) => phrase.words.some(word => words.includes(word))
  const inCell = lineOf(cells.length > 1 ? phrases.filter(isIn) : phrases)
  return cellText(runsOf([{ ...inCell, cells: [{ ...inCell.cells[0]!, words }] }]))
}

const isRising = (columns: number[]) => columns.every((c, i) => !i || c > columns[i - 1]!)

/** In ems: totals are no further below a table, and headings no further above it. */
const FARTHEST = 7

const textsOf = (row: TableCell[]): Text[] =>
  row.map(({ text, phrases }) => ({ ...unionRects(phrases), text }))

/** In which columns of a table some totals below it stand, each with its name, or a heading above it. */
function inColumnsOf({ bb, xs, rows }: TableBlock, texts: Text[][]): number[] | undefined {
  const [first] = texts as [Text[]]
  const { x, y, w, h } = first[0]!
  const isAbove = y < bb.y
  const isOwn = ([name, ...others]: Text[]) =>
    !hasSentence(name!.text) && (isAbove || FIGURE.test(others.at(-1)?.text ?? ''))
  const room = isAbove ? bb.y - y - h : y - bottomOf(bb)
  if (!texts.every(isOwn) || room > FARTHEST * h || xs.length <= first.length + 1) return undefined
  const places = xs.slice(1).map((right, c) => ({ x: xs[c]!, w: right - xs[c]! }))
  const slots = rows
    .slice(0, MOST_HEADS)
    .map(row => places.map((_, c) => row.find(({ column }) => column === c)?.phrases ?? []))
  const groups = isAbove ? groupsIn(first, slots, xs, places) : new Map()
  // A single one may be the title, which is larger, farther away, or in the middle.
  const size = slots[0]!.flat()[0]?.h ?? 0
  const isCentred = Math.abs(x + w / 2 - bb.x - bb.w / 2) < h / 2
  if (first.length < 2 && (!groups.size || room > h || h > size + 1 || isCentred)) return undefined
  const columns = first.map(
    (cell, c) =>
      groups.get(cell)?.[0] ?? columnAt(places, unionRects(texts.map(cells => cells[c]!)))
  )
  return isRising(columns) ? columns : undefined
}
