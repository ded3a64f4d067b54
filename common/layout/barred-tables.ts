// Tables that have rules between their rows, or above and below them, and none between their columns.
import { isMarker } from '../list-markers'
import type { Rect } from '../rects'
import { bottomOf, rightOf } from '../rects'
import { hasSentence } from '../text-lines'
import { LEAST_BARS, type TableBars, WIDEST_CELL } from './bars'
import { inCells, type Jump } from './jumps'
import { linesOf, textOfWords } from './lines'
import type { TableBlock, TextLine } from './model'
import { narrowJump } from './narrow-columns'
import type { PageSource, Phrase } from './source-types'
import { MOST_COLUMNS } from './table-cells'
import { columnAt, findColumns, overlap, type Stretch } from './table-columns'
import { OVERLAP, rowsOf } from './table-rows'
import { textTable } from './text-table'

interface Found {
  table: TableBlock
  /** The page's own phrases that are in it. */
  taken: Set<Phrase>
}

/**
 * `near`: what lies between the ends of the rules, of all `phrases` of the page. `all`: the rules of their length,
 * also above the first one of the table, where the columns' names stand.
 */
export function barredTable(
  source: PageSource,
  { bars: drawn, below }: TableBars,
  all: Rect[],
  near: Phrase[],
  phrases: Phrase[],
  jump: Jump
): Found | null {
  const within = (from: number, to: number) =>
    near.filter(({ y, h }) => y + h / 2 > from && y + h / 2 < to)
  const told = jump ?? narrowJump(linesOf(near))
  const cellsOf = (line: TextLine) => inCells(line, told)
  const bars = withoutText(drawn, within, cellsOf)
  if (bars.length < LEAST_BARS) return null
  const inside = within(bars[0]!.y, bars.at(-1)!.y)
  if (goesBeyond(inside, phrases)) return null
  const lines = linesOf(inside)
  const body = lines.map(cellsOf)
  if (!isTable(body, bars[0]!.w)) return null
  // Where each row has its rule below it, or each second one is shaded, the table begins above the first of them.
  const above = linesOf(near.filter(({ y, h }) => y + h / 2 < bars[0]!.y)).slice(-MOST_ABOVE)
  const known = findColumns(body)
  const around = [
    ...rowsBeside(body, above.map(cellsOf), known).reverse(),
    ...body,
    ...rowsBeside(body, below.map(cellsOf), known)
  ]
  const columns = findColumns(around)
  if (columns.length < 2 || columns.length > MOST_COLUMNS) return null
  const rows = rowsOf(
    around,
    columns,
    all.map(({ y }) => y)
  )
  if (rows.length < 2) return null
  const words = new Set(around.flatMap(line => line.phrases.map(({ words }) => words[0])))
  const taken = new Set(near.filter(one => words.has(one.words[0])))
  return { table: textTable(source, rows, columns, bars), taken }
}

/** So many lines may stand above the first rule: the columns' names, and a row. */
const MOST_ABOVE = 8
/** In row heights: rows are no further apart. */
const FARTHEST = 1.15
/** In ems: so much closer than rows are the lines of a cell. */
const CLOSER = 0.1

/** Those of the lines above or below a table that go on with its rows, the nearest one first. */
function rowsBeside(body: TextLine[], lines: TextLine[], columns: Stretch[]): TextLine[] {
  const rows = body.filter(hasCells)
  const steps = rows.slice(1).map((row, i) => row.base - rows[i]!.base)
  const farthest = FARTHEST * Math.max(...steps)
  // Where rows have room between them, a line that is closer goes on with the last one.
  const closest = Math.min(...steps) - CLOSER * rows[0]!.size
  const isAbove = lines.length > 0 && lines[0]!.base < body[0]!.base
  const found: TextLine[] = []
  let row = isAbove ? rows[0]! : rows.at(-1)!
  let count = 0
  for (const line of isAbove ? lines.toReversed() : lines) {
    const slots = line.cells.map(cell => columnAt(columns, cell))
    const isApart = Math.abs(line.base - (found.at(-1) ?? row).base) > farthest
    if (isApart || slots.some((slot, i) => i && slot <= slots[i - 1]!)) break
    if (line.cells.some(cell => columns.filter(one => overlap(one, cell) > 0).length > 1)) break
    found.push(line)
    const isTotal = slots.at(-1) === columns.length - 1 && /\d\D{0,4}$/.test(line.text)
    // Beside a name of two lines, its figure stands alone.
    const isBesideName =
      !hasCells(line) && isTotal && found.length > 1 && line.y < bottomOf(found.at(-2)!)
    if (
      isBesideName ||
      (hasCells(line) && (2 * slots.length > columns.length || (isTotal && !isAbove)))
    ) {
      row = line
      count = found.length
    } else if (!isAbove && line.base - (found.at(-2) ?? row).base < closest) count = found.length
    else if (hasCells(line)) break
    // A name may begin above what stands beside it, and its last line lie below that.
    else if (isAbove && bottomOf(line) > row.y + OVERLAP * line.size) count = found.length
  }
  return found.slice(0, count)
}

const hasCells = ({ cells }: TextLine) => cells.length > 1

/** The rules under a page's header and above its footer may be as long as a table's. */
function withoutText(
  drawn: Rect[],
  within: (from: number, to: number) => Phrase[],
  cellsOf: (line: TextLine) => TextLine
): Rect[] {
  const bars = [...drawn]
  const isText = (above?: Rect, below?: Rect) => {
    if (!above || !below) return false
    const lines = linesOf(within(above.y, below.y))
    const wide = lines.filter(line => line.phrases.some(({ w }) => w > WIDEST_CELL * above.w))
    // It may be two cells close to each other.
    return wide.length > 0 && !wide.map(cellsOf).some(hasCells)
  }
  while (isText(bars[0], bars[1])) bars.shift()
  while (isText(bars.at(-2), bars.at(-1))) bars.pop()
  return bars
}

/** Whether lines between rules are rows, and no text in a frame. */
function isTable(lines: TextLine[], width: number): boolean {
  const rows = lines.filter(hasCells)
  const wide = lines.filter(line => !hasCells(line) && line.w > width / 2)
  if (rows.length < 2 || rows.length < wide.length) return false
  const isProse = ({ cells }: TextLine) => cells.filter(({ text }) => hasSentence(text)).length > 1
  if (2 * lines.filter(isProse).length > lines.length) return false
  // A list in a frame has its markers in a column.
  return !rows.every(({ cells }) => cells.length === 2 && isMarker(cells[0]!.text))
}

/** Whether the lines go on beside the rules: with the rest of a sentence, or with the names of the rows. */
function goesBeyond(inside: Phrase[], phrases: Phrase[]): boolean {
  const taken = new Set(inside)
  const lines = linesOf(inside)
  const beside = lines.map(line =>
    phrases.filter(
      one => !one.angle && !taken.has(one) && Math.abs(one.base - line.base) < 0.1 * line.size
    )
  )
  const touches = (one: Phrase, line: TextLine) =>
    Math.max(one.x - rightOf(line), line.x - rightOf(one)) < line.size
  const isName = ({ words }: Phrase) => !hasSentence(textOfWords(words))
  return (
    beside.some((others, i) => others.some(one => touches(one, lines[i]!))) ||
    2 * beside.filter(others => others.some(isName)).length > lines.length
  )
}
