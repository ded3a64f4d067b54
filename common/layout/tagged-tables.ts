// Tables that the file itself names: its tags say which cell each text belongs to and which cells are one row. Tags
// can lie, or be left behind by an edit, so only those count that agree with what the page shows.
import { groupBy } from '../group-by'
import { median } from '../median'
import { bottomOf, holdsCentre, type Rect, rightOf, unionRects } from '../rects'
import { lineOf, phrasesByLine, textOfWords } from './lines'
import type { TableBlock } from './model'
import { beginsEntry, piecesOf } from './row-signs'
import type { PageSource, Phrase, TextTag } from './source-types'
import { gridOf, MOST_COLUMNS } from './table-cells'
import { isAmount } from './table-columns'

interface Cell extends Rect {
  tag: TextTag
  phrases: Phrase[]
  column: number
}

interface Row {
  top: number
  bottom: number
  cells: Cell[]
}

/** In ems: boxes of text reach over their ink, so those of neighbours may touch. */
const TOUCH = 0.35
/** In points: how far an edge that is drawn lies from the text of its cells. */
const NEAR_EDGE = 14

const tagOf = ({ words }: Phrase): TextTag | undefined => words[0]?.tag

/** The tables, and the phrases that lie in none of them. */
export function taggedTables(source: PageSource): { tables: TableBlock[]; rest: Phrase[] } {
  const inTables = source.phrases.filter(phrase => tagOf(phrase)?.table !== undefined)
  const groups = [...groupBy(inTables, phrase => tagOf(phrase)!.table).values()]
  const named = groups.map(phrases => ({ phrases, table: tableOf(source, phrases) }))
  // Names that are tagged as a table of their own, beside that of their figures, show that both are torn.
  const torn = named.flatMap(({ phrases, table }) => (table ? [] : phrases))
  const isTorn = (one: Phrase) => torn.some(({ base }) => Math.abs(base - one.base) < 1)
  const tables: TableBlock[] = []
  const taken = new Set<Phrase>()
  for (const { phrases, table } of named) {
    if (!table || phrases.some(isTorn)) continue
    tables.push(table)
    for (const phrase of phrases) taken.add(phrase)
  }
  return {
    tables,
    rest: taken.size ? source.phrases.filter(one => !taken.has(one)) : source.phrases
  }
}

function tableOf(source: PageSource, phrases: Phrase[]): TableBlock | null {
  const rows = rowsOf(phrases)
  if (!rows || rows.length < 2) return null
  const size = median(phrases.map(phrase => phrase.size))!
  const box = unionRects(phrases)
  const own = new Set(phrases)
  const isStrange = (phrase: Phrase) => !own.has(phrase) && holdsCentre(box, phrase)
  if (source.phrases.some(isStrange) || !areStacked(rows, size)) return null
  if (2 * rows.filter(hasEntries).length > rows.length) return null
  const columns = placeCells(rows, size)
  if (!columns || columns.length < 2 || columns.length > MOST_COLUMNS) return null
  return drawnTable(source, rows, columns, box)
}

/** Null where a text stands in no cell, or a cell holds more than a table's cell does. */
function rowsOf(phrases: Phrase[]): Row[] | null {
  const rows = groupBy(phrases, phrase => tagOf(phrase)!.row)
  const found: Row[] = []
  for (const [row, own] of rows) {
    const cells: Cell[] = []
    for (const [cell, inside] of groupBy(own, phrase => tagOf(phrase)!.cell)) {
      const tag = tagOf(inside[0]!)!
      if (row === undefined || cell === undefined || tag.isNested) return null
      if (inside.some(({ angle, words }) => angle || /^H\d*$/.test(words[0]!.tag!.type)))
        return null
      const { x, y, w, h } = unionRects(inside)
      cells.push({ x, y, w, h, tag, phrases: inside, column: 0 })
    }
    // What spans rows reaches into the next ones.
    const level = cells.filter(({ tag }) => !tag.rowSpan)
    const extent = unionRects(level.length ? level : cells)
    cells.sort((a, b) => a.x - b.x)
    found.push({ top: extent.y, bottom: bottomOf(extent), cells })
  }
  return found.sort((a, b) => a.top - b.top)
}

/** Whether what is tagged as one row are several: lines that begin anew in two cells at least. */
function hasEntries({ cells }: Row): boolean {
  const lines = phrasesByLine(cells.flatMap(({ phrases }) => phrases))
  if (lines.length < 2) return false
  const slots = lines.map(phrases => {
    const own = groupBy(phrases, one => cells.findIndex(cell => cell.phrases.includes(one)))
    return new Map(Array.from(own, ([c, inside]) => [c, lineOf(inside).cells]))
  })
  return piecesOf(slots).some(beginsEntry)
}

/** Whether the rows lie below each other, and the cells of each one beside each other. */
const areStacked = (rows: Row[], size: number): boolean =>
  rows.every(({ top, cells }, i) => {
    const above = rows[i - 1]
    const isBelow = !above || top > above.bottom - TOUCH * size
    return isBelow && cells.every((cell, k) => !k || cell.x > rightOf(cells[k - 1]!) - TOUCH * size)
  })

/**
 * Gives each cell its column, and answers where the columns lie. Browsers tag no empty cells, so a cell's column
 * comes from its place: full rows tell where the columns are, and the others fit in.
 */
function placeCells(rows: Row[], size: number): Rect[] | null {
  const isPlain = ({ cells }: Row) => cells.every(({ tag }) => !tag.colSpan && !tag.rowSpan)
  const plain = rows.filter(isPlain)
  const most = Math.max(0, ...plain.map(({ cells }) => cells.length))
  if (!most) return null
  const full = plain.filter(({ cells }) => cells.length === most)
  const columns = full[0]!.cells.map((_, k) => unionRects(full.map(({ cells }) => cells[k]!)))
  const areApart = () =>
    columns.every((column, k) => !k || column.x > rightOf(columns[k - 1]!) - TOUCH * size)
  // Debits and credits, which never stand in one row, are two columns that the tags don't tell.
  const isTwo = (k: number) => {
    const amounts = full.flatMap(({ cells }) => (hasAmount(cells[k]!) ? cells[k]! : []))
    return Math.min(...amounts.map(rightOf)) < Math.max(...amounts.map(({ x }) => x))
  }
  if (!areApart() || columns.some((_, k) => isTwo(k))) return null
  for (const row of rows.toSorted((a, b) => b.cells.length - a.cells.length)) {
    if (full.includes(row)) {
      for (const [k, cell] of row.cells.entries()) cell.column = k
      continue
    }
    let least = 0
    for (const [k, cell] of row.cells.entries()) {
      // So many cells still need a column behind this one.
      const further = row.cells.slice(k)
      if (columns.length - further.length < least) return null
      const needed = further.reduce((sum, { tag }) => sum + (tag.colSpan ?? 1), 0)
      const last = Math.max(least, columns.length - needed)
      const away = (at: number) => distance(columns[at]!, cell)
      let best = least
      for (let at = least + 1; at <= last; at++) if (away(at) < away(best)) best = at
      cell.column = best
      least = best + 1
      if (!cell.tag.colSpan) columns[best] = unionRects([columns[best]!, cell])
      else least = Math.min(columns.length, best + cell.tag.colSpan)
    }
  }
  return areApart() ? columns : null
}

const hasAmount = ({ phrases }: Cell) => isAmount({ text: textOfWords(phrases[0]!.words) })

/** Below 0 where they overlap. */
const distance = (a: Rect, b: Rect) => Math.max(a.x - rightOf(b), b.x - rightOf(a))

function drawnTable(source: PageSource, rows: Row[], columns: Rect[], box: Rect): TableBlock {
  const across = source.rules.filter(({ h }) => !h)
  const down = source.rules.filter(({ w }) => !w)
  const edges = source.fills.flatMap(({ x, y, w, h }) => [
    { x, y, w, h: 0 },
    { x, y: y + h, w, h: 0 }
  ])
  /** Where a rule is drawn between two texts, or else their middle. */
  const edgeBetween = (from: number, to: number, drawn: number[]) => {
    const [low, high] = [Math.max(from, to - 2 * NEAR_EDGE), Math.min(to, from + 2 * NEAR_EDGE)]
    const found = drawn.filter(at => at > Math.min(from, low) - 1 && at < Math.max(to, high) + 1)
    return found.length ? median(found)! : (from + to) / 2
  }
  const levels = [...across, ...edges]
    .filter(one => one.x < rightOf(box) && rightOf(one) > box.x)
    .map(({ y }) => y)
  const sides = down.filter(one => one.y < bottomOf(box) && bottomOf(one) > box.y).map(({ x }) => x)
  const outer = (text: number, side: number, drawn: number[]) =>
    drawn
      .filter(at => side * (at - text) > -1 && side * (at - text) < NEAR_EDGE)
      .sort((a, b) => side * (a - b))[0] ?? text + side * 2
  const xs = [
    outer(box.x, -1, sides),
    ...columns.slice(1).map(({ x }, k) => edgeBetween(rightOf(columns[k]!), x, sides)),
    outer(rightOf(box), 1, sides)
  ]
  const ys = [
    outer(box.y, -1, levels),
    ...rows.slice(1).map(({ top }, r) => edgeBetween(rows[r]!.bottom, top, levels)),
    outer(bottomOf(box), 1, levels)
  ]
  const grid = gridOf(source, xs, ys)
  for (const [r, { cells }] of rows.entries())
    for (let c = 0; c < columns.length; c++) {
      if (grid.rows[r]!.some(({ column, colSpan }) => column <= c && column + colSpan > c)) continue
      const own = cells.find(({ column }) => column === c)
      const next = cells.find(({ column }) => column > c)?.column ?? columns.length
      const colSpan = Math.max(1, Math.min(own?.tag.colSpan ?? 1, next - c))
      const rowSpan = Math.max(1, Math.min(own?.tag.rowSpan ?? 1, rows.length - r))
      grid.add(own?.phrases ?? [], [r, r + rowSpan], [c, c + colSpan])
    }
  return grid.table()
}
