// Which lines of a table are one row. A cell may have several lines, and what stands beside it may be level with
// its first line, its middle or its last one.
import { groupBy } from '../group-by'
import { median } from '../median'
import { bottomOf, rightOf } from '../rects'
import { endsJoining, endsSentence, isMidSentence, isOpenEnded } from '../text-lines'
import type { TextCell, TextLine } from './model'
import { columnAt, overlap, type Stretch } from './table-columns'

/** A figure with its unit, a date, or the stroke that stands for none. "1st" and "2. Hj." are names. */
export const FIGURE =
  /^(?!\d+(?:st|nd|rd|th|\. \p{L}.*)$)(?:[^\p{L}]*(?:\p{L}{1,3}\.? )?[^\p{L}]*\d[^\p{L}]*(?:(?<!-)\p{L}{1,3}\.?)?|\([^\p{L}]*\d \p{L}{1,3}\.?\)|[-–—])$/u
/** Of the cells of a column of figures, so many are some. */
const MOST = 0.6
/** Of the lines of cells that may have several each, so many begin one. */
const LEAST_USUAL = 0.4
/** In ems: by how much the lines of one cell are closer to each other than rows. */
const CLOSER = 0.04

/** In ems: the boxes of lines below each other may share so much. */
export const OVERLAP = 0.2

/** In ems: the lines of a text have less room between them. */
export const TIGHT = 0.4

/** How much larger a heading is set than the rows below it. */
const LARGER = 1.1

/** In ems: the space between two words. */
const SPACE = 0.3

/** A line's cells, by their columns. */
type Slots = Map<number, TextCell[]>

const textOf = (cells: TextCell[]) => cells.map(({ text }) => text).join(' ')

/** Whether a text begins like the rest of another. */
const isLower = (cells: TextCell[]) => /^(?:[\p{Ll}(]|\d$)/u.test(textOf(cells))

/** Lines that lie below each other, and how much room is above each of them. */
interface Lines {
  lines: TextLine[]
  slots: Slots[]
  /** In ems, between the texts of a column that are nearest to each other. */
  rooms: number[]
  /** Which of them have a figure where each row has one. */
  anchors: Set<number>
  /** Which of them only go on with a name. */
  rests: Set<number>
  /** The columns in which each of them doesn't go on with the text above. */
  anew: Set<number>[]
  /** The further lines of a cell stand below the row's figures, as far as the room between lines tells. */
  areBelow: boolean
  /** No room tells rows from the lines of a cell. */
  isEven: boolean
}

/**
 * The lines in rows, from top to bottom. `levels`: the heights of the rules between them. Each line with a figure is
 * a row of its own, and the lines between two of those go with the one that they are closer to.
 */
export function rowsOf(lines: TextLine[], columns: Stretch[], levels: number[] = []): TextLine[][] {
  const slots = lines.map(({ cells }) => groupBy(cells, cell => columnAt(columns, cell)))
  const rooms = roomsAbove(lines, columns)
  const anchors = anchorsOf(slots, columns.length)
  const anew = anewIn(slots)
  const own = { lines, slots, rooms, anchors, anew, rests: restsOf(slots, anchors, anew) }
  const middle = ({ y, h }: TextLine) => y + h / 2
  const isBelowRule = (i: number) =>
    levels.some(y => y > middle(lines[i - 1]!) && y < middle(lines[i]!))
  const slabs = partedAt([...lines.keys()], i => i > 0 && isBelowRule(i))
  const between = stepsOf(slabs, own)
  // Where each row has a rule below it, those tell how much room rows have.
  const steps = (between.length ? between : stepsOf([[...lines.keys()]], own)).filter(
    ({ room }) => room > -OVERLAP
  )
  const least = roomOfRows(steps)
  const told = steps.filter(({ at, to }) => at !== undefined && !anchors.has(to - 1))
  const areBelow = 2 * told.filter(({ at, to }) => at === to).length > told.length
  const all = { ...own, areBelow, isEven: !told.length }
  const apart = rowsApart(all, i => isBelowRule(i))
  if (apart) return apart.map(row => row.map(i => lines[i]!))
  const isWhole = isRowEach(slabs, all)
  const rows = slabs.flatMap((slab, s) => {
    if (isWhole && isStaggered(slab, all)) return slab.map(i => [i])
    if (!isWhole || hasRows(slab, all)) return rowsWithin(slab, least, all)
    return s ? [slab] : withNames(slab, all)
  })
  return rows.map(row => row.map(i => lines[i]!))
}

/**
 * The rows, if all of them clearly have more room between them than the lines of their cells. Each has one line with a
 * figure then, or a name where there are no figures. Null if the room tells nothing.
 */
function rowsApart(
  { slots, rooms, anchors, anew }: Lines,
  isBelowRule: (i: number) => boolean
): number[][] | null {
  const isRow = (row: number[]) => {
    const seen = new Set<number>()
    const isEntry = (i: number) => {
      const own = [...slots[i]!]
      const begun = own.filter(([c]) => seen.has(c) && anew[i]!.has(c))
      const isFull = own.length > 2 && own.every(([c, cells]) => seen.has(c) && !isLower(cells))
      for (const [c] of own) seen.add(c)
      return begun.length > 1 || (isFull && row[0]! > 0)
    }
    if (row.some(isEntry)) return false
    // Texts alone tell less: beside one name, only one cell may have more lines.
    if (!anchors.size) {
      const others = row.filter(i => !isLower(slots[i]!.get(0) ?? []))
      return (
        others.filter(i => slots[i]!.has(0)).length === 1 &&
        others.filter(i => slots[i]!.size > 1).length < 2
      )
    }
    const count = row.filter(i => anchors.has(i)).length
    // The columns' names have none, nor has a heading over some rows or a text below them.
    const isNames = !row[0] && !anchors.has(0) && slots[0]!.size > 1
    const isHeading =
      row.length === 1 && seen.size === 1 && (seen.has(0) || row[0] === slots.length - 1)
    return isNames || isHeading ? !count : count === 1
  }
  const sorted = rooms.slice(1).sort((a, b) => b - a)
  const least = sorted.filter(
    (room, i) => room - Math.max(sorted[i + 1] ?? room, -OVERLAP) > CLOSER
  )
  for (const room of least) {
    const rows = partedAt([...slots.keys()], i => i > 0 && (rooms[i]! >= room || isBelowRule(i)))
    if (rows.every(isRow)) return rows
  }
  return null
}

function partedAt(lines: number[], isFirst: (i: number) => boolean): number[][] {
  const parts: number[][] = []
  for (const i of lines)
    if (!parts.length || isFirst(i)) parts.push([i])
    else parts.at(-1)!.push(i)
  return parts
}

/** How many lines there are in each column. */
function heightsOf(slab: number[], slots: Slots[]): number[] {
  const counts = new Map<number, number>()
  for (const i of slab) for (const c of slots[i]!.keys()) counts.set(c, (counts.get(c) ?? 0) + 1)
  return [...counts.values()]
}

/** Whether lines that follow each other closely have no column in common: a heading stands between them. */
const isStaggered = (slab: number[], { lines, slots }: Lines): boolean =>
  slab.length > 1 &&
  Math.max(...heightsOf(slab, slots)) === 1 &&
  slab.slice(1).every(i => {
    const room = (lines[i]!.y - bottomOf(lines[i - 1]!)) / lines[i]!.size
    return room > -OVERLAP && room < 1
  })

/** Whether there are figures below each other, and no cell of one line beside them: the rule is an edge of shaded rows. */
const hasRows = (slab: number[], { slots, anchors }: Lines): boolean =>
  !heightsOf(slab, slots).includes(1) && slab.filter(i => anchors.has(i)).length > 1

/** Whether a rule follows each row, so that a cell of one line stands beside those of several. */
function isRowEach(slabs: number[][], { slots, anew }: Lines): boolean {
  if (slabs.length < 3) return false
  const areRows = ([, ...later]: number[]) =>
    2 * later.filter(i => anew[i]!.size > 1).length > later.length
  if (slabs.some(areRows)) return false
  const heights = slabs.map(slab => heightsOf(slab, slots))
  const tall = heights.filter(counts => counts.some(count => count > 1))
  const single = tall.filter(counts => counts.includes(1))
  return 3 * single.length >= 2 * tall.length
}

/**
 * A narrow column breaks dates, times and phone numbers behind a hyphen, and "217 × 85" and "9 August 2026". "4,20-" is
 * an amount.
 */
export const isBroken = (above: string | undefined, text: string): boolean =>
  !!above &&
  ((/(?:^(?:19|20)\d\d-|[-)] ?\d+-|\d:\d\d ?-|\d ?[–—]| ×)$/.test(above) && /^\d/.test(text)) ||
    (/(?:^|\D)\d\d?\.? \p{L}{3,}\.?$/u.test(above) && /^(?:19|20)\d\d$/.test(text)))

/** The lines with a figure in a column that has hardly anything else. */
function anchorsOf(slots: Slots[], columns: number): Set<number> {
  const anchors = new Set<number>()
  for (let c = 0; c < columns; c++) {
    const own = [...slots.keys()].filter(i => slots[i]!.has(c))
    const texts = own.map(i => textOf(slots[i]!.get(c)!))
    const isFigure = (_: number, k: number) =>
      FIGURE.test(texts[k]!) && !isBroken(texts[k - 1], texts[k]!)
    const figured = own.filter(isFigure)
    // The column's name is none.
    if (figured.length > 1 && figured.length >= MOST * (own.length - 1))
      for (const i of figured) anchors.add(i)
  }
  return anchors
}

/** In ems, between the texts of a column from baseline to baseline: a smaller line stands as far below the others of its cell. */
function roomsAbove(lines: TextLine[], columns: Stretch[]): number[] {
  const size = median(lines.map(line => line.size))!
  // Rows don't reach into each other.
  let bottom = Number.NEGATIVE_INFINITY
  const rooms = lines.map(line => {
    const room = (line.y - bottom) / line.size
    bottom = Math.max(bottom, bottomOf(line))
    return room < -OVERLAP ? room : Number.POSITIVE_INFINITY
  })
  for (const column of columns) {
    let above: { at: number; base: number } | undefined
    for (const [i, line] of lines.entries()) {
      const cell = line.cells.find(cell => overlap(column, cell) > 0)
      if (!cell) continue
      const { base } = cell.words.reduce((a, b) => (b.w > a.w ? b : a))
      if (above) {
        // A small line reaches into the one above it only where their boxes do.
        const free = (line.y - bottomOf(lines[above.at]!)) / line.size
        const room = Math.max((base - above.base) / size - 1, Math.min(free, -OVERLAP))
        for (let k = above.at + 1; k <= i; k++) rooms[k] = Math.min(rooms[k]!, room)
      }
      above = { at: i, base }
    }
  }
  return rooms
}

/** Whether a line only goes on with words of the lines above it. */
function goesOn(i: number, { slots }: Lines): boolean {
  return [...slots[i]!].every(([c, cells]) => {
    const above = slots.slice(0, i).findLast(slot => slot.has(c))
    // Addresses begin with small letters, too.
    const isWord = !/^\S*[@/\\]/.test(cells[0]!.text)
    return !!above && isWord && isMidSentence(textOf(above.get(c)!), textOf(cells))
  })
}

/** A number or a figure, which no other goes on with. */
const isCode = (text: string) => /\d/.test(text) && !/\p{L}{3}/u.test(text)

/** The columns in which each line begins anew: the text above has ended there, or had room for more. */
export function anewIn(slots: Slots[]): Set<number>[] {
  // Lines with one cell may be text above or below the rows, which is wider.
  const ends = new Map<number, number>()
  for (const slot of slots)
    if (slot.size > 1)
      for (const [c, cells] of slot) ends.set(c, Math.max(ends.get(c) ?? 0, rightOf(cells.at(-1)!)))
  const isAnew = (i: number, c: number, [cell]: TextCell[]) => {
    const above = slots
      .slice(0, i)
      .findLast(slot => slot.has(c))
      ?.get(c)
      ?.at(-1)
    if (!above || isMidSentence(above.text, cell!.text) || isBroken(above.text, cell!.text))
      return false
    if ([above, cell!].every(({ text }) => isCode(text))) return true
    const [word] = cell!.words
    const room = (ends.get(c) ?? 0) - rightOf(above) - SPACE * word!.look.size
    return endsSentence(above.text) || above.text === cell!.text || room > word!.w
  }
  return slots.map((slot, i) => new Set([...slot.keys()].filter(c => isAnew(i, c, slot.get(c)!))))
}

/** The widest room between two lines with figures is one between rows. */
interface Step {
  room: number
  /** The line below it, unless others have as much room above them. */
  at?: number
  to: number
}

const stepsOf = (slabs: number[][], { rooms, anchors }: Pick<Lines, 'rooms' | 'anchors'>): Step[] =>
  slabs.flatMap(slab => {
    const own = slab.filter(i => anchors.has(i))
    return own.slice(1).map((to, k) => {
      const between = slab.filter(i => i > own[k]! && i <= to)
      const room = Math.max(...between.map(i => rooms[i]!))
      const [at, ...others] = between.filter(i => rooms[i]! > room - CLOSER)
      return { room, to, at: others.length ? undefined : at }
    })
  })

/** How much room rows have between them at least. */
function roomOfRows(steps: Step[]): number {
  const clear = steps.filter(({ at }) => at !== undefined)
  const apart = (clear.length > 2 && 2 * clear.length > steps.length ? clear : steps)
    .map(({ room }) => room)
    .sort((a, b) => a - b)
  return apart[Math.floor(apart.length / 10)] ?? Number.POSITIVE_INFINITY
}

/** Whether the line above is a heading over some rows: they begin further in, or it is larger or says so. */
function isHeaded(i: number, { lines, slots, rooms, anchors }: Lines): boolean {
  const above = slots[i - 1]
  if (!above || above.size > 1 || anchors.has(i - 1) || !anchors.has(i)) return false
  const [[column, [heading]]] = [...above] as [[number, TextCell[]]]
  const [cell] = slots[i]!.get(column) ?? []
  const isInset = !!cell && cell.x > heading!.x + lines[i]!.size / 2
  return (
    rooms[i]! > -OVERLAP &&
    (/:\s*\d?$/.test(heading!.text) ||
      lines[i - 1]!.size > LARGER * lines[i]!.size ||
      (isInset && rightOf(cell) > rightOf(heading!)))
  )
}

/** Where a row begins between two lines that belong to different ones. */
function widestRoom(from: number, to: number, { rooms, rests, areBelow }: Lines): number {
  let best = from + 1
  for (let i = best; i <= to; i++) {
    const isWider = rooms[i]! > rooms[best]! + CLOSER
    const isAsWide = rooms[i]! > rooms[best]! - CLOSER
    if (isWider || (isAsWide && !rests.has(i) && (areBelow || rests.has(best)))) best = i
  }
  return best
}

/**
 * The lines that only go on with a text, told by how the texts of a column begin and end: in some tables the lines of
 * a cell are as far apart as rows are.
 */
function restsOf(slots: Slots[], anchors: Set<number>, anew: Set<number>[]): Set<number> {
  const found = new Set<number>()
  const isUsual = (texts: string[], test: (text: string) => boolean) =>
    texts.filter(test).length >=
    Math.max(2, MOST * (anchors.size || texts.length), LEAST_USUAL * texts.length)
  for (const c of new Set(slots.flatMap(slot => [...slot.keys()]))) {
    const own = [...slots.keys()].filter(i => slots[i]!.has(c))
    const texts = own.map(i => slots[i]!.get(c)!.at(0)!.text)
    for (const [k, i] of own.entries()) if (isBroken(texts[k - 1], texts[k]!)) found.add(i)
    const beginAnew = isUsual(texts, text => /^[^\p{Ll}(]*\p{Lu}/u.test(text))
    const areSentences = isUsual(texts, endsSentence)
    for (const [k, text] of texts.entries()) {
      const i = own[k]!
      // A row's figures stand beside the middle of its text, not below another column's.
      if (anew[i]!.has(c) || (anchors.has(i) && !slots[i - 1]?.has(c))) continue
      const isRest =
        (beginAnew && /^[\p{Ll}(]/u.test(text)) || (k > 0 && endsJoining(texts[k - 1]!))
      if (isRest || (areSentences && k && isOpenEnded(texts[k - 1]!))) found.add(i)
    }
  }
  return found
}

/** The columns' names may have no rule below them. */
function withNames(slab: number[], all: Lines): number[][] {
  const { anchors, slots } = all
  const [head] = slab as [number]
  const first = slab.find(i => anchors.has(i))
  if (first === undefined || first === head || slots[head]!.size < 2) return [slab]
  const from = widestRoom(head, first, all)
  return partedAt(slab, i => i === from)
}

/** Of texts alone, each line is a row, unless it goes on below a cell. */
function textRows(slab: number[], all: Lines): number[][] {
  const { rooms, slots, lines, rests } = all
  const isRow = (i: number) => slots[i]!.size > 1
  /** All of its cells may go on with others: where they are closer to those than rows are, they do. */
  const mayGoOn = (i: number) =>
    rests.has(i) &&
    [...slots[i]!.values()].every(([cell]) => /^[\p{Ll}(](?!\S*[@/\\])/u.test(cell!.text))
  const steps = slab.filter(
    i => i > slab[0]! && isRow(i) && isRow(i - 1) && !goesOn(i, all) && !mayGoOn(i)
  )
  const least = steps.length > 1 ? Math.min(...steps.map(i => rooms[i]!)) : 0
  const isRest = (i: number) => goesOn(i, all) || (mayGoOn(i) && rooms[i]! < least - CLOSER)
  /** Below a cell that isn't the first one of its row. */
  const isBelow = (i: number) => {
    const [[column, [cell]]] = [...slots[i]!] as [[number, TextCell[]]]
    const above = slots
      .slice(0, i)
      .findLast(slot => slot.has(column))
      ?.get(column)
    return column > 0 && !!above && Math.abs(above[0]!.x - cell!.x) < 1 && rooms[i]! < TIGHT
  }
  const isPart = (i: number) =>
    rooms[i]! < -OVERLAP ||
    isRest(i) ||
    (!isRow(i) && lines[i]!.cells.length === 1 && (isBelow(i) || rooms[i]! < least - CLOSER))
  return partedAt(slab, i => !isPart(i))
}

function rowsWithin(slab: number[], least: number, all: Lines): number[][] {
  const { lines, rooms, slots, anchors, rests, anew, isEven } = all
  if (!anchors.size) return textRows(slab, all)
  const own = slab.filter(i => anchors.has(i))
  // The columns' names may have several lines, as close to each other as the rows are.
  const isName = (i: number) =>
    !i || (rooms[i]! < least + CLOSER && [...slots[i]!.keys()].every(c => slots[0]!.has(c)))
  if (!own.length && !slab[0] && slab.every(isName)) return [slab]
  // Between rows, a text that doesn't stand in their first column goes on with the one above.
  const isLower = (i: number) =>
    isEven &&
    i > own[0]! &&
    i < own.at(-1)! &&
    rooms[i]! < least + CLOSER &&
    // What the next line reaches into belongs to that one.
    rooms[i + 1]! > -OVERLAP &&
    lines[i]!.cells.length === 1 &&
    !anchors.has(i) &&
    !slots[i]!.has(0) &&
    own.every(k => slots[k]!.has(0))
  const between = own.slice(1).map((to, k) => {
    const from = widestRoom(own[k]!, to, all)
    return slab.find(i => i >= from && !isLower(i)) ?? to
  })
  const firsts = new Set(between.filter(i => rooms[i]! > -OVERLAP))
  const isBegun = (i: number) =>
    firsts.has(i) ||
    isHeaded(i, all) ||
    // Entries stand below each other, also where only the first one has its figure.
    (!anchors.has(i) && anew[i]!.size > 1 && rooms[i]! > -OVERLAP) ||
    (rooms[i]! > least - CLOSER &&
      !(rests.has(i) && (anchors.has(i) ? !anchors.has(i - 1) : !anew[i]!.size)) &&
      !(goesOn(i, all) && !anchors.has(i)))
  const isFirst = (i: number) => isBegun(i) && !isLower(i)
  const [, ...rest] = withNames(slab, all)
  if (rest[0] && !slab.some(i => i > slab[0]! && i <= own[0]! && isFirst(i)))
    firsts.add(rest[0][0]!)
  return partedAt(slab, isFirst)
}
