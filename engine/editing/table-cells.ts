// The cells of a table whose columns only gaps divide. Each line of such a table is one text.
import { groupBy } from '../../common/group-by'
import { apply, type Matrix, multiply } from '../../common/matrix'
import { matrixOf } from '../content/objects/object-reading'
import { isAmount } from './blank-columns'
import { type Cluster, type OldLine, type OldText, readRow } from './old-text'
import type { PageGlyphs } from './page-glyphs'
import type { NewLine } from './reflow'

/** What stands in one column of a line. */
export interface Cell {
  x: number
  /** How wide its lines may become. */
  room: number
}

// In ems.
const SAME_EDGE = 0.1
/** What is closer than this to the next cell reads as one with it. */
export const CELL_GAP = 0.6

/** In ems: how far away the rows are that show the columns of a table, and how many of them. */
const [REACH, MOST_ROWS] = [8, 6]

/** The lines above and below a text with columns: they may be other rows of its table. */
export function rowsAround(
  page: PageGlyphs,
  frame: Matrix,
  { lines, clusters }: OldText,
  texts: number[][][] = []
): OldLine[] {
  if (!clusters.some(({ isTab }) => isTab)) return []
  const { baseline, size } = lines[0]!
  const own = new Set(clusters.flatMap(({ glyphs }) => glyphs.map(({ k }) => k)))
  const distanceOf = ([k]: number[]) =>
    Math.abs(apply(multiply(matrixOf(page.engine, page.handles[k!]!), frame), 0, 0)[1] - baseline)
  return texts
    .flat()
    .filter(ks => !ks.some(k => own.has(k)))
    .map(ks => ({ ks, distance: distanceOf(ks) }))
    .filter(({ distance }) => distance < REACH * size)
    .sort((a, b) => a.distance - b.distance)
    .slice(0, MOST_ROWS)
    .map(({ ks }) => readRow(page, ks, frame))
}

/** For each cell of a line where it ends, if the text or other lines show that its column is flush right. */
export function rightEdges(
  line: OldLine,
  lines: OldLine[],
  isFlushRight: boolean
): (number | undefined)[] {
  const own = cellsOf(line)
  const others = lines.flatMap(other => {
    const cells = other === line ? [] : cellsOf(other)
    return cells.length === own.length ? [cells] : []
  })
  const isSame = (a: number, b: number) => Math.abs(a - b) < SAME_EDGE * line.size
  // Names of different lengths that begin alike are flush left, though the amounts behind them are flush right.
  if (isFlushRight)
    return own.map(({ left, right }, i) =>
      others.some(cells => isSame(cells[i]!.left, left) && !isSame(cells[i]!.right, right))
        ? undefined
        : right
    )
  return own.map(({ left, right, text }, i) => {
    const endsHere = others.length > 0 && others.every(cells => isSame(cells[i]!.right, right))
    // Numbers of one length start and end together, perhaps with their heading.
    const isColumn =
      !/\p{L}/u.test(text) ||
      others.some(cells => !isSame(cells[i]!.left, left)) ||
      others.every(cells => isAmount(cells[i]!.text))
    return endsHere && isColumn ? right : undefined
  })
}

/** In ems: the least space between two words. */
const SPACE = 0.2

/** The line below a row that goes on with its cells, and for each of its texts the place of its cell. */
interface Rest {
  line: OldLine
  cells: number[]
}

/** Finds the lines below a row that go on with its cells, in which their first words had no room. */
export function restsIn(lines: OldLine[]): (row: OldLine) => Rest[] {
  const cellsIn = new Map(lines.map(line => [line, cellsOf(line)]))
  const all = [...cellsIn.values()].flat()
  const places = new Map(lines.map((line, i) => [line, i]))
  const reaches = new Map<string, number>()
  return row => {
    const above = [...cellsIn.get(row)!]
    const rests: Rest[] = []
    if (above.length < 2) return rests
    const isSame = (a: number, b: number) => Math.abs(a - b) < SAME_EDGE * row.size
    const reachOf = (left: number) => {
      const key = `${left.toFixed(2)} ${row.size}`
      const reach = reaches.get(key) ?? largest(all.filter(cell => isSame(cell.left, left)))
      reaches.set(key, reach)
      return reach
    }
    for (let i = places.get(row)! + 1; i < lines.length; i++) {
      const line = lines[i]!
      const own = cellsIn.get(line)!
      const cells = own.map(({ left }) => above.findIndex(cell => isSame(cell.left, left)))
      const hadNoRoom = ({ left, word }: RowCell, i: number) =>
        above[cells[i]!]!.right + SPACE * row.size + word > reachOf(left)
      // The next row begins at the left, too.
      const isRow = cells[0] === 0 && !/^\p{Ll}/u.test(own[0]!.text)
      if (line.soft || isRow || cells.includes(-1) || !own.every(hadNoRoom)) break
      for (const [i, cell] of cells.entries()) above[cell] = own[i]!
      rests.push({ line, cells })
    }
    return rests
  }
}

const largest = (cells: RowCell[]) =>
  cells.reduce((most, { right }) => Math.max(most, right), Number.NEGATIVE_INFINITY)

interface RowCell {
  left: number
  right: number
  text: string
  /** How wide its first word is. */
  word: number
}

function cellsOf({ clusters }: OldLine): RowCell[] {
  const cells: Cluster[][] = [[]]
  for (const cluster of clusters)
    if (cluster.isTab) cells.push([])
    else if (cluster.text.trim() || cells.at(-1)!.length) cells.at(-1)!.push(cluster)
  return cells.map(own => {
    const last = own.findLast(({ text }) => text.trim())
    const text = own.map(cluster => cluster.text).join('')
    const end = own.findIndex(({ text }) => !text.trim())
    const word = own.slice(0, end < 0 ? undefined : end).reduce((sum, { w }) => sum + w, 0)
    return { left: own[0]?.x ?? 0, right: last ? last.x + last.w - last.kern : 0, text, word }
  })
}

/** The lines of a table's row. A cell that has wrapped has its own beside those of the others. */
export function apartFromCells(line: NewLine): NewLine[] {
  const groups = groupBy(line.placed, ({ cell }) => cell)
  if (![...groups.keys()].some(Boolean)) return [line]
  return Array.from(groups, ([cell, placed]) => ({
    ...line,
    placed,
    cell,
    at: Math.min(...placed.map(({ piece }) => piece.at))
  }))
}
