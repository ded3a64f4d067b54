// Which lines of a table are one row. A cell may have several lines, and what stands beside it may be level with its
// first line, its middle or its last one. No sign alone tells the rows: the ways to part the lines are weighed by all
// signs at once, and the one is taken that least speaks against.
import { median } from '../median'
import { unionRects } from '../rects'
import { readsFromRight } from './lines'
import type { TextLine } from './model'
import {
  beginsEntry,
  HINT,
  lookOtherwise,
  type Piece,
  PROOF,
  piecesOf,
  SIGN,
  slotsOf
} from './row-signs'
import { overlap, type Stretch } from './table-columns'

/** In ems: the boxes of lines below each other may share so much. */
export const OVERLAP = 0.2

/** In ems: the lines of a text have less room between them. */
export const TIGHT = 0.4

/** What each further line of a row costs: it is simpler to have none. */
const FURTHER = 0.35
/** No row has so much against it. */
const MOST = 5 * PROOF
/** In ems: rows are no closer from baseline to baseline. */
const CLOSEST = 0.8
/** In ems: distances of rows that are set alike differ less. */
const ALIKE = 0.05
/** In ems: cells that are off by so much, or rows that are, are set otherwise for certain. */
const OTHERWISE = 0.2
/** In ems, from baseline to baseline: the lines of a heading are no further apart. */
const WIDEST_PITCH = 1.22
/** In points: the middle of a title between the rows is no further from theirs. */
const CENTRED = 2
/** So many different distances of rows are tried. */
const MOST_STEPS = 8

/** The first and the last line of a cell, or of a row. */
interface Ends {
  first: number
  last: number
}

const middleOf = ({ first, last }: Ends) => (first + last) / 2

/** How far a cell is off its row, whose cells are level at their first lines, their middles or their last ones. */
const LEVELS = [
  (cell: Ends, row: Ends) => cell.first - row.first,
  (cell: Ends, row: Ends) => Math.abs(middleOf(cell) - middleOf(row)),
  (cell: Ends, row: Ends) => row.last - cell.last,
  // The date of a booking may stand beside its first line, and its amount beside the last one.
  (cell: Ends, row: Ends) => Math.min(cell.first - row.first, row.last - cell.last)
]

/** How much speaks against a way to part the lines, and the first line of each row. */
interface Parting {
  cost: number
  starts: number[]
}

const middle = ({ y, h }: TextLine) => y + h / 2

type Table = ReturnType<typeof tableOf>

/** What each of a table's lines says about its rows. */
function tableOf(lines: TextLine[], columns: Stretch[], levels: number[]) {
  const size = median(lines.map(line => line.size))!
  const pieces = piecesOf(lines.map(({ cells }) => slotsOf(cells, columns)))
  const isBelowRule = lines.map((line, i) => {
    const above = lines[i - 1]
    const isBetween = (y: number) => y > middle(above!) && y < middle(line)
    return !!above && (line.slab !== above.slab || levels.some(isBetween))
  })
  const isRtl = readsFromRight(lines.map(({ text }) => text).join(''))
  const names = isRtl ? columns.at(-1)! : columns[0]!
  const all = unionRects(lines)
  const inRows = new Set(
    pieces.flatMap(row => (row.length > 1 ? row.map(({ column }) => column) : []))
  )
  const isTitle = ({ x, w }: TextLine, [piece, other]: Piece[]) =>
    !other && !inRows.has(piece!.column) && Math.abs(x + w / 2 - all.x - all.w / 2) < CENTRED
  const isBold = ({ cells }: Piece) => cells[0]!.words[0]!.look.b
  /** Whether a line is the bold title of the next rows, whose numbers stand before their names. */
  const isSection = (i: number) => {
    const [piece, other] = pieces[i]!
    if (!i || other || !isBold(piece!)) return false
    const [number, name] = pieces.slice(i + 1).find(({ length }) => length > 1) ?? []
    const areNumbered = number?.isFigure && !number.column && name!.column === piece!.column
    // The names of the columns may have two lines.
    const isHead = !pieces[i - 1]!.some(({ isFigure }) => isFigure)
    const isNext = isHead && lines[i]!.base - lines[i - 1]!.base < WIDEST_PITCH * size
    return !!areNumbered && !isBold(name!) && !isNext
  }
  const isAcross = (cell: Stretch) =>
    columns.filter(column => overlap(column, cell) > size / 2).length > 1
  return {
    size,
    pieces,
    isBelowRule,
    /** It has something in the column that names the rows, or is a title between them. */
    hasName: lines.map(
      (line, i) => overlap(names, line) > 0 || isTitle(line, pieces[i]!) || isSection(i)
    ),
    /** It has text that runs across several columns. */
    isAcross: lines.map(({ cells }) => cells.some(isAcross)),
    hasFigures: pieces.some(line => line.some(({ isFigure }) => isFigure))
  }
}

/** The lines in rows, from top to bottom. `levels`: the heights of the rules between them. */
export function rowsOf(lines: TextLine[], columns: Stretch[], levels: number[] = []): TextLine[][] {
  const table = tableOf(lines, columns, levels)
  const { size, pieces, isBelowRule, hasName, hasFigures } = table
  const first = isBelowRule.indexOf(true)
  const beginsRow = ({ length }: Piece[], i: number) =>
    i >= first && (2 * length > columns.length || length > pieces[i - 1]!.length)
  // Where each row has a rule above it, what has none goes on with its row, be it the rest of a number.
  const areRuled =
    first > 0 &&
    pieces.filter(beginsRow).length > 1 &&
    pieces.every((line, i) => isBelowRule[i] || !beginsRow(line, i))
  const goesOn = (i: number) =>
    areRuled && i > first && !isBelowRule[i] && levels.some(y => y > middle(lines[i]!))
  const last = pieces.findLastIndex(line => line.length > 1)
  const headings = pieces.filter(
    (line, i) => i && i < last && hasName[i] && line.length === 1 && !leads(pieces, i)
  )
  const ways = rowCosts(table)
  const steps = pieces.map((line, i) => stepAbove(line, pieces[i - 1]) / size)
  let best: Parting = { cost: Number.POSITIVE_INFINITY, starts: [0] }
  for (const usual of usualOf(steps.slice(1))) {
    const before = steps.map((step, i) => (i ? stepCost(step, usual) + (goesOn(i) ? PROOF : 0) : 0))
    // The lines of a row are no further apart than rows are.
    const within = steps.map(step => (step > usual + ALIKE ? SIGN : 0))
    for (const parting of [
      singly(ways[0]!, before, hasFigures ? headings.length : 0),
      ...ways.map(costs => cheapest(costs, before, within))
    ])
      if (parting.cost < best.cost) best = parting
  }
  return best.starts.map((from, i) => lines.slice(from, best.starts[i + 1]))
}

/** From baseline to baseline, between the texts of a column that are nearest to each other. */
function stepAbove(pieces: Piece[], above: Piece[] = []): number {
  const steps = pieces.flatMap(piece =>
    piece.above?.line === piece.line - 1 ? piece.base - piece.above.base : []
  )
  if (steps.length) return Math.min(...steps)
  const [bases, last] = [pieces, above].map(line => line.map(({ base }) => base))
  return Math.min(...bases!) - Math.max(...last!)
}

/** The distances that most rows may have. */
function usualOf(steps: number[]): number[] {
  const alike: { at: number; count: number }[] = []
  for (const step of steps.sort((a, b) => a - b)) {
    const last = alike.at(-1)
    if (last && step - last.at < ALIKE) last.count++
    else alike.push({ at: step, count: 1 })
  }
  const usual = alike.sort((a, b) => b.count - a.count).slice(0, MOST_STEPS)
  return usual.map(({ at }) => at)
}

/** What speaks against a row that begins so far below the one above, if rows are usually so far apart. */
function stepCost(step: number, usual: number): number {
  const off = Math.abs(step - usual)
  const isOff = Math.min(1, Math.max(0, off - ALIKE) / OTHERWISE)
  return SIGN * (isOff + (step < usual ? off : 0)) + (step < CLOSEST ? PROOF : 0)
}

/** Whether a name is set otherwise than that of the row below: what goes on with the row above hardly is. */
function leads(pieces: Piece[][], at: number): boolean {
  const [name] = pieces[at]!
  const next = pieces[at + 1]?.find(({ column }) => column === name!.column)
  return !!next && /^\P{L}*\p{Lu}/u.test(name!.text) && lookOtherwise(name!, next)
}

/** Which lines begin a booking whose amount stands beside the next one, which has no date. */
function bookingsAmong(pieces: Piece[][], hasName: boolean[]): boolean[] {
  const hasAmount = pieces.map((line, i) =>
    line.slice(hasName[i] ? 1 : 0).some(({ isFigure }) => isFigure)
  )
  const starts = [...pieces.keys()].filter(
    i =>
      i &&
      hasName[i] &&
      pieces[i]!.length > 1 &&
      !hasAmount[i] &&
      hasAmount[i + 1] &&
      !hasName[i + 1]
  )
  // Titles of groups have several amounts below them.
  const single = starts.filter(i => hasName[i + 2] || !hasAmount[i + 2])
  // A single one at the end is a row without an amount, and the total.
  const areBookings = single.some(i => i + 2 < pieces.length) && 2 * single.length >= starts.length
  return pieces.map((_, i) => areBookings && starts.includes(i))
}

/** A row that takes one line after another. */
interface Row {
  from: number
  cells: Map<number, Ends>
  /** What speaks against these lines as one row, wherever their cells are level. */
  cost: number
  hasFigure: boolean
  isNamed: boolean
}

/** For each way to level the cells: by its first line and its number of further ones, what speaks against a row. */
function rowCosts(table: Table): number[][][] {
  const { pieces, isBelowRule, hasName, size } = table
  const isOpen = bookingsAmong(pieces, hasName)
  const levels = isOpen.includes(true) ? LEVELS : LEVELS.slice(0, -1)
  // The columns' names have no figures, and may be level otherwise.
  const hasHead = !pieces[0]!.some(({ isFigure }) => isFigure)
  const stepOf = ({ base, above }: Piece) => base - (above?.base ?? base)
  // "2025" may end a name, but a figure that is nearer to the next line of its column is the first row's.
  const inRows = pieces.flat().flatMap(piece => {
    const { above } = piece
    return above?.isFigure && stepOf(piece) < stepOf(above) - ALIKE * size ? above.line : []
  })
  const firstRow = hasHead ? Math.min(...inRows) : 0
  const costs = levels.map(() => pieces.map((): number[] => []))
  for (const from of pieces.keys()) {
    const row: Row = { from, cells: new Map(), cost: 0, hasFigure: false, isNamed: false }
    for (let to = from; to < pieces.length && row.cost < MOST; to++) {
      if (to > from && isBelowRule[to]) break
      addLine(row, to, table)
      const isHead = !from && to < firstRow
      const shape = isHead ? 0 : shapeCost(row, to, table, isOpen)
      const cells = [...row.cells.values()]
      const ends = {
        first: Math.min(...cells.map(cell => cell.first)),
        last: Math.max(...cells.map(cell => cell.last))
      }
      for (const [way, offBy] of levels.entries()) {
        const isOff = !isHead && cells.some(cell => offBy(cell, ends) > OTHERWISE * size)
        costs[way]![from]!.push(row.cost + shape + (isOff ? SIGN : 0))
      }
    }
  }
  return costs
}

function addLine(row: Row, at: number, { pieces, hasName, isAcross }: Table): void {
  const { from, cells } = row
  const line = pieces[at]!
  if (at > from) {
    const rests = line.filter(({ column }) => cells.has(column))
    // Where each cell has another line, that is rather a row.
    const isFull = rests.length > 1 && rests.length === line.length && line.length === cells.size
    if (isFull && !rests.every(({ together }) => together)) row.cost += PROOF
    if (beginsEntry(rests)) row.cost += HINT
    row.cost += FURTHER
    // Text that runs across several columns is no part of a cell.
    const isText = isAcross[from] || isAcross[at]
    if (isText && pieces[from]!.length + line.length > 2) row.cost += PROOF
  }
  // Behind the next number of the rows, "nd" is no unit of the figure above.
  const isNew = line[0]!.isFigure && line[0]!.apart >= PROOF
  for (const { column, base, apart, together, isFigure } of line) {
    const cell = cells.get(column)
    row.cost += cell ? apart : isNew ? 0 : together
    if (cell) cell.last = base
    else cells.set(column, { first: base, last: base })
    row.hasFigure ||= isFigure
  }
  // Rows rather begin where their names do.
  if (at > from && hasName[at] && !row.isNamed) row.cost += HINT / 2
  row.isNamed ||= hasName[at]!
}

/** What speaks against a row with these cells that ends here. */
function shapeCost(
  { from, cells, hasFigure }: Row,
  to: number,
  { pieces, hasName, hasFigures }: Table,
  isOpen: boolean[]
): number {
  const isSingle = cells.size === 1
  // Below all rows, a figure without a name is a total.
  const isTotal = hasFigure && from === pieces.length - 1 && !isOpen[from - 1]
  if (isSingle && !hasName[from] && !isTotal) return PROOF
  if (isOpen[to]) return SIGN
  const isHeading = to === from && leads(pieces, from)
  return isSingle && hasFigures && !hasFigure && !isHeading ? HINT : 0
}

/** Each line as a row. A table that has headings may have any number of them. */
const singly = (costs: number[][], before: number[], headings: number): Parting => ({
  cost:
    costs.reduce((sum, [cost], i) => sum + cost! + before[i]!, 0) -
    HINT * Math.max(0, headings - 1),
  starts: [...costs.keys()]
})

/** The rows that least speaks against, of which some have several lines. */
function cheapest(costs: number[][], before: number[], within: number[]): Parting {
  const totals = [0, ...costs.map(() => Number.POSITIVE_INFINITY)]
  const froms = [0]
  for (const [from, ends] of costs.entries()) {
    let inside = 0
    for (const [further, cost] of ends.entries()) {
      if (further) inside += within[from + further]!
      const total = totals[from]! + before[from]! + cost + inside
      if (total >= totals[from + further + 1]!) continue
      totals[from + further + 1] = total
      froms[from + further + 1] = from
    }
  }
  const starts: number[] = []
  for (let at = costs.length; at > 0; at = froms[at]!) starts.unshift(froms[at]!)
  return { cost: totals.at(-1)! + HINT, starts }
}
