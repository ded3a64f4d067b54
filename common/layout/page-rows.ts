// A page, or a part of it, as the rows of a spreadsheet.
import type { Rect } from '../rects'
import { holdsCentre, rightOf } from '../rects'
import { bodySize, cellText, lineOf, linesOf, runsOf } from './lines'
import type { TableBlock, TextCell, TextLine } from './model'
import { pageRegions, regionLines } from './page-model'
import type { PageSource } from './source-types'
import { FIGURE } from './table-rows'

/** After this many lines without cells, another table with columns of its own may begin. */
const LINES_BETWEEN_TABLES = 3

/** In points: the further lines of a cell begin below its first one. */
const SAME_EDGE = 1

/** What a page says, phrase by phrase. */
export const printedTexts = ({ phrases }: PageSource): string[] =>
  phrases.map(({ words }) => words.map(({ text, spaced }) => (spaced ? ' ' : '') + text).join(''))

/** A row is as long as its last filled column. */
export function pageRows(source: PageSource, box?: Rect): string[][] {
  const phrases = source.phrases.filter(phrase => !box || holdsCentre(box, phrase))
  const own = { ...source, phrases, pictures: [] }
  const body = bodySize([own])
  const { regions, asides } = pageRegions(own, body)
  const rows = regions.flatMap(region => {
    const { insets, items } = regionLines(own, region, body)
    const tables = region.boxes.flatMap(({ block }) => (block.kind === 'table' ? block : []))
    const apart = insets.flatMap(inset => linesOf(inset.phrases))
    return regionRows([...items, ...tables, ...apart])
  })
  for (const phrase of asides) rows.push([lineOf([phrase]).text])
  return rows.map(row => row.slice(0, row.findLastIndex(Boolean) + 1)).filter(row => row.length)
}

function regionRows(items: (TextLine | TableBlock)[]): string[][] {
  const top = (item: TextLine | TableBlock) => ('bb' in item ? item.bb.y : item.y)
  const rows: string[][] = []
  let above: TableBlock | undefined
  let between = 0
  /** The last line with several cells, while others go on below one of them. */
  let open: TextLine | undefined
  for (const item of items.sort((a, b) => top(a) - top(b)))
    if ('bb' in item) {
      const columns = (above && sharedColumns(above, item)) ?? [...item.xs.keys()]
      for (const cells of item.rows) {
        const row: string[] = []
        for (const { text, column } of cells) if (text) row[columns[column]!] = text
        rows.push(Array.from(row, text => text ?? ''))
      }
      if (!above || item.xs.length >= above.xs.length) above = item
      between = 0
      open = undefined
    } else {
      between = item.cells.length > 1 ? 0 : between + 1
      if (between >= LINES_BETWEEN_TABLES) above = undefined
      if (item.cells.length > 1) open = item
      const column = open?.cells.findIndex(({ x }) => Math.abs(x - item.x) < SAME_EDGE) ?? -1
      if (column < 1 && open !== item) open = undefined
      const before = Array<string>(Math.max(0, column)).fill('')
      const texts = item.cells.map(cell => textIn(item, cell))
      rows.push((above && underColumns(above, item)) ?? [...before, ...texts])
    }
  return rows
}

const textIn = ({ phrases }: TextLine, { words }: TextCell) => {
  const own = phrases.filter(phrase => phrase.words.some(word => words.includes(word)))
  return cellText(runsOf([{ ...lineOf(own), cells: [{ ...lineOf(own).cells[0]!, words }] }]))
}

/** The columns of the table above that another one's columns stand in, if each has one of its own. */
function sharedColumns({ xs }: TableBlock, below: TableBlock): number[] | undefined {
  const columns = below.xs.slice(1).map((to, c) => columnOf(xs, (below.xs[c]! + to) / 2))
  return isRising(columns) ? columns : undefined
}

const columnOf = (xs: number[], place: number) => xs.slice(1, -1).filter(x => x < place).length

const isRising = (columns: number[]) => columns.every((c, i) => !i || c > columns[i - 1]!)

/** A line's cells in the columns of the table above it: a total, or a row that stands apart. */
function underColumns({ xs }: TableBlock, line: TextLine): string[] | undefined {
  const { cells, size } = line
  if (cells.length < 2 || line.x < xs[0]! - size || rightOf(line) > xs.at(-1)! + size)
    return undefined
  // Names that begin below each other stay in one column.
  const columns = cells.map(({ x, w, text }) =>
    columnOf(xs, FIGURE.test(text) ? x + w / 2 : x + size / 2)
  )
  if (!isRising(columns)) return undefined
  const row: string[] = Array(columns.at(-1)! + 1).fill('')
  for (const [i, column] of columns.entries()) row[column] = textIn(line, cells[i]!)
  return row
}
