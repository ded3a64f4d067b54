// A page, or a part of it, as the rows of a spreadsheet.
import { groupBy } from '../group-by'
import type { Rect } from '../rects'
import { bottomOf, holdsCentre, rightOf } from '../rects'
import { columnAt, findColumns, isRestOfName, type Stretch } from './aligned-tables'
import { cellText, lineOf, linesOf, runsOf } from './lines'
import type { TableBlock, TextLine } from './model'
import { withNarrowColumns } from './narrow-columns'
import { ruledTables } from './ruled-tables'
import type { PageSource, Phrase } from './source-types'

/** After this many lines without cells, another table with columns of its own may begin. */
const LINES_BETWEEN_TABLES = 3

/** In ems: totals stand no further below the table, or below each other. */
const FARTHEST_TOTAL = 2

/** What a page says, phrase by phrase. */
export const printedTexts = ({ phrases }: PageSource): string[] =>
  phrases.map(({ words }) => words.map(({ text, spaced }) => (spaced ? ' ' : '') + text).join(''))

/** A row is as long as its last filled column. */
export function pageRows(source: PageSource, box?: Rect): string[][] {
  const phrases = source.phrases.filter(phrase => !box || holdsCentre(box, phrase))
  const { tables, rest } = ruledTables({ ...source, phrases })
  const top = (item: TextLine | TableBlock) => ('bb' in item ? item.bb.y : item.y)
  const level = linesOf(rest.filter(({ angle }) => !angle))
  const items = [...withNarrowColumns(level), ...tables]
  const rows: string[][] = []
  let lines: TextLine[] = []
  let above: TableBlock | null = null
  const finish = () => {
    const totals = above ? totalsUnder(above, lines) : []
    rows.push(...totals, ...alignedRows(lines.slice(totals.length)))
    lines = []
    above = null
  }
  for (const item of items.sort((a, b) => top(a) - top(b))) {
    if ('bb' in item) {
      finish()
      for (const cells of item.rows)
        rows.push(cells.flatMap(({ text, colSpan }) => [text, ...Array(colSpan - 1).fill('')]))
      above = item
      continue
    }
    lines.push(item)
    const latest = lines.slice(-LINES_BETWEEN_TABLES)
    if (latest.length === LINES_BETWEEN_TABLES && latest.every(({ cells }) => cells.length === 1))
      finish()
  }
  finish()
  for (const phrase of rest) if (phrase.angle) rows.push([lineOf([phrase]).text])
  return rows.map(row => row.slice(0, row.findLastIndex(Boolean) + 1)).filter(row => row.length)
}

/** The lines right below a table, as far as they end in its last column: its totals. */
function totalsUnder({ bb, xs }: TableBlock, lines: TextLine[]): string[][] {
  const rows: string[][] = []
  let bottom = bottomOf(bb)
  const columnOf = (place: number) => xs.slice(1, -1).filter(x => x < place).length
  for (const { phrases, size, y, h } of lines) {
    const [name, amount] = phrases
    if (!name || !amount || phrases.length > 2 || y - bottom > FARTHEST_TOTAL * size) break
    // Names that begin below each other stay in one column.
    const [from, to] = [columnOf(name.x + size / 2), columnOf(amount.x + amount.w / 2)]
    const isInside = name.x > xs[0]! - size && rightOf(amount) < xs.at(-1)! + size
    if (!isInside || from === to || to < xs.length - 2) break
    const row = xs.slice(1).map(() => '')
    for (const [column, phrase] of [[from, name] as const, [to, amount] as const])
      row[column] = cellText(runsOf([lineOf([phrase])]))
    rows.push(row)
    bottom = y + h
  }
  return rows
}

function alignedRows(lines: TextLine[]): string[][] {
  const columns = findColumns(lines.filter(({ cells }) => cells.length > 1))
  return withWholeNames(lines).map(row => {
    const [line] = row as [TextLine]
    const { phrases } = line
    // Running text begins in the first column, whatever lies under it.
    const isProse = phrases.length === 1 && line.cells.length === 1 && /\p{L}/u.test(line.text)
    if (!columns.length || (isProse && line.x < columns[0].x + columns[0].w))
      return [cellText(runsOf(row))]
    const slots = columns.map((): TextLine[] => [])
    for (const line of row) {
      const places = placesOf(line, columns)
      for (const [column, own] of groupBy(line.phrases, phrase => places.get(phrase)!))
        slots[column]!.push(lineOf(own))
    }
    return slots.map(slot => (slot.length ? cellText(runsOf(slot)) : ''))
  })
}

/** The column of each phrase. Totals may stand between the columns above them: two cells still take two. */
function placesOf({ phrases, cells }: TextLine, columns: Stretch[]): Map<Phrase, number> {
  const places = new Map(phrases.map(phrase => [phrase, columnAt(columns, phrase)]))
  const inOrder = phrases.toSorted((a, b) => a.x - b.x)
  const at = (i: number) => places.get(inOrder[i]!) ?? (i < 0 ? -1 : columns.length)
  for (const [i, phrase] of inOrder.entries()) {
    const isNewCell = i > 0 && cells.some(({ x }) => x === phrase.x)
    if (!isNewCell || at(i) !== at(i - 1)) continue
    if (at(i - 1) - at(i - 2) > 1) places.set(inOrder[i - 1]!, at(i - 1) - 1)
    else if (at(i + 1) - at(i) > 1) places.set(phrase, at(i) + 1)
  }
  return places
}

/** The lines of each row: the name at its beginning may go on below it. */
function withWholeNames(lines: TextLine[]): TextLine[][] {
  const rows: TextLine[][] = []
  for (const [i, line] of lines.entries()) {
    const open = rows.at(-1)
    const isRest =
      open && open[0]!.cells.length > 1 && isRestOfName(rows.filter(isRow), line, lines[i + 1])
    if (isRest) open.push(line)
    else rows.push([line])
  }
  return rows
}

const isRow = ([line]: TextLine[]) => line!.cells.length > 1
