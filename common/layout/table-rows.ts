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

/** The lines in rows, from top to bottom. `levels`: the heights of the rules between them. */
export function rowsOf(lines: TextLine[], columns: Stretch[], levels: number[] = []): TextLine[][] {
  const size = median(lines.map(line => line.size))!
  const pieces = piecesOf(lines.map(({ cells }) => slotsOf(cells, columns)))
  const middle = ({ y, h }: TextLine) => y + h / 2
  const isBelowRule = lines.map(
    (line, i) =>
      i > 0 &&
      (line.slab !== lines[i - 1]!.slab ||
        levels.some(y => y > middle(lines[i - 1]!) && y < middle(line)))
  )
  const first = isBelowRule.indexOf(true)
  const beginsRow = ({ length }: Piece[], i: number) =>
    i >= first && (2 * length > columns.length || length > pieces[i - 1]!.length)
  // Where each row has a rule above it, what has none goes on with its row, be it the rest of a number.
  const areRuled =
    first > 0 &&
    pieces.filter(beginsRow).length > 1 &&
    pieces.every((own, i) => isBelowRule[i] || !beginsRow(own, i))
  const steps = pieces.map((own, i) => stepAbove(own, pieces[i - 1]) / size)
  const usual = usualOf(steps.slice(1))
  let best: Parting = { cost: Number.POSITIVE_INFINITY, starts: [0] }
  const isRtl = readsFromRight(lines.map(({ text }) => text).join(''))
  const names = isRtl ? columns.at(-1)! : columns[0]!
  const all = unionRects(lines)
  const inRows = new Set(pieces.flatMap(own => (own.length > 1 ? own.map(one => one.column) : [])))
  const isTitle = ({ x, w }: TextLine, [piece, other]: Piece[]) =>
    !other && !inRows.has(piece!.column) && Math.abs(x + w / 2 - all.x - all.w / 2) < CENTRED
  const hasName = lines.map((line, i) => overlap(names, line) > 0 || isTitle(line, pieces[i]!))
  const isAcross = lines.map(({ cells }) =>
    cells.some(cell => columns.filter(column => overlap(column, cell) > size / 2).length > 1)
  )
  const last = pieces.findLastIndex(own => own.length > 1)
  const headings = pieces.filter(
    (own, i) => i && i < last && hasName[i] && own.length === 1 && !leads(pieces, i)
  )
  const hasFigures = pieces.some(own => own.some(({ isFigure }) => isFigure))
  const ways = rowCosts(pieces, { isBelowRule, hasName, isAcross }, hasFigures, size)
  for (const step of usual) {
    const goesOn = (i: number) =>
      i > first && !isBelowRule[i] && levels.some(y => y > middle(lines[i]!))
    const ruleCost = (i: number) => (areRuled && goesOn(i) ? PROOF : 0)
    const before = steps.map((own, i) => (i ? stepCost(own, step) + ruleCost(i) : 0))
    // The lines of a row are no further apart than rows are.
    const within = steps.map(own => (own > step + ALIKE ? SIGN : 0))
    for (const parting of [
      singly(ways[0]!, before, hasFigures ? headings.length : 0),
      ...ways.map(costs => cheapest(costs, before, within))
    ])
      if (parting.cost < best.cost) best = parting
  }
  return best.starts.map((from, i) => lines.slice(from, best.starts[i + 1]))
}

/** From baseline to baseline, between the texts of a column that are nearest to each other. */
function stepAbove(own: Piece[], above: Piece[] = []): number {
  const steps = own.flatMap(piece =>
    piece.above?.line === piece.line - 1 ? piece.base - piece.above.base : []
  )
  const bases = (pieces: Piece[]) => pieces.map(({ base }) => base)
  return Math.min(...(steps.length ? steps : [Math.min(...bases(own)) - Math.max(...bases(above))]))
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
function stepCost(own: number, usual: number): number {
  const off = Math.abs(own - usual)
  const isOff = Math.min(1, Math.max(0, off - ALIKE) / OTHERWISE)
  return SIGN * (isOff + (own < usual ? off : 0)) + (own < CLOSEST ? PROOF : 0)
}

/** Whether a name is set otherwise than that of the row below: what goes on with the row above hardly is. */
function leads(pieces: Piece[][], at: number): boolean {
  const [name] = pieces[at]!
  const next = pieces[at + 1]?.find(({ column }) => column === name!.column)
  return !!next && /^\P{L}*\p{Lu}/u.test(name!.text) && lookOtherwise(name!, next)
}

/** Which lines begin a booking whose amount stands beside the next one, which has no date. */
function bookingsAmong(pieces: Piece[][], hasName: boolean[]): boolean[] {
  const hasAmount = pieces.map((own, i) =>
    own.slice(hasName[i] ? 1 : 0).some(({ isFigure }) => isFigure)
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

/** For each way to level the cells: by its first line and its number of further ones, what speaks against a row. */
function rowCosts(
  pieces: Piece[][],
  { isBelowRule, hasName, isAcross }: Record<'isBelowRule' | 'hasName' | 'isAcross', boolean[]>,
  hasFigures: boolean,
  size: number
): number[][][] {
  const areNames = !pieces[0]!.some(({ isFigure }) => isFigure)
  const isOpen = bookingsAmong(pieces, hasName)
  const levels = isOpen.includes(true) ? LEVELS : LEVELS.slice(0, -1)
  const costs = levels.map(() => pieces.map((): number[] => []))
  for (const from of pieces.keys()) {
    const cells = new Map<number, Ends>()
    let [cost, hasFigure, isNamed] = [0, false, false]
    for (let to = from; to < pieces.length && cost < MOST; to++) {
      if (to > from && isBelowRule[to]) break
      const own = pieces[to]!
      const rests = own.filter(({ column }) => cells.has(column))
      // Where each cell has another line, that is rather a row.
      const isFull = rests.length > 1 && rests.length === own.length && own.length === cells.size
      if (isFull && !rests.every(({ together }) => together)) cost += PROOF
      if (beginsEntry(rests)) cost += HINT
      if (to > from) cost += FURTHER
      // Text that runs across several columns is no part of a cell.
      const isText = isAcross[from] || isAcross[to]
      if (to > from && isText && pieces[from]!.length + own.length > 2) cost += PROOF
      // Behind the next number of the rows, "nd" is no unit of the figure above.
      const isNew = own[0]!.isFigure && own[0]!.apart >= PROOF
      for (const { column, base, apart, together, isFigure } of own) {
        const cell = cells.get(column)
        cost += cell ? apart : isNew ? 0 : together
        if (cell) cell.last = base
        else cells.set(column, { first: base, last: base })
        hasFigure ||= isFigure
      }
      // Rows rather begin where their names do.
      if (!isNamed && hasName[to] && to > from) cost += HINT / 2
      isNamed ||= hasName[to]!
      // Below all rows, a figure without a name is a total.
      const isTotal = hasFigure && from === pieces.length - 1 && !isOpen[from - 1]
      const isLone = cells.size === 1 && !hasName[from] && !isTotal
      const isHeading = cells.size === 1 && !isLone
      // The columns' names have no figures, and may be level otherwise.
      const isHead = !from && areNames
      const isUnsure = isHeading && hasFigures && !hasFigure && (to > from || !leads(pieces, from))
      const shape = isHead ? 0 : isLone ? PROOF : isOpen[to] ? SIGN : isUnsure ? HINT : 0
      const bounds = [...cells.values()]
      const row = {
        first: Math.min(...bounds.map(cell => cell.first)),
        last: Math.max(...bounds.map(cell => cell.last))
      }
      for (const [way, offBy] of levels.entries()) {
        const off = Math.max(...bounds.map(cell => offBy(cell, row)))
        const isOff = off > OTHERWISE * size ? 1 : 0
        costs[way]![from]!.push(cost + shape + (isHead ? 0 : SIGN * isOff))
      }
    }
  }
  return costs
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
  for (const [from, own] of costs.entries()) {
    let inside = 0
    for (const [further, cost] of own.entries()) {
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
