// What the texts of a table's columns say about its rows: whether each is the next line of the one above it, or begins
// a cell of its own.
import { groupBy } from '../group-by'
import { rightOf } from '../rects'
import { endsJoining, endsSentence, isMidSentence } from '../text-lines'
import { isBrokenAddress, isBrokenDate } from './lines'
import type { TextCell } from './model'
import type { Look } from './source-types'
import { columnAt, type Stretch } from './table-columns'

/** How much a sign weighs. */
export const [HINT, SIGN, PROOF] = [1, 2.5, 5] as const

/** A figure with its unit, a date, or the stroke that stands for none. "1st" and "2. Hj." are names. */
export const FIGURE =
  /^(?!\d+(?:st|nd|rd|th|\. \p{L}.*)$)(?:[^\p{L}]*(?:\p{L}{1,3}\.? )?[^\p{L}]*\d[^\p{L}]*(?:(?<!-)\p{L}{1,3}\.?)?|\([^\p{L}]*\d \p{L}{1,3}\.?\)|(?:\p{Sc} ?)?[-–—])$/u
/** Of the cells of a column of figures, so many are some. */
const MOST = 0.6
/** Of the lines of a column, so many begin with a capital where each cell does. */
const LEAST_USUAL = 0.4
/** In ems: the space between two words. */
const SPACE = 0.3
/** In ems: the lines of a cell agree better in one of their edges, or in their middle. */
const ALIGNED = 0.4
/** In ems, from baseline to baseline: the lines of a cell are hardly further apart. */
const FARTHEST = 1.8

/** A line's cells, by their columns. */
export type Slots = Map<number, TextCell[]>

/** What a line has in a column. */
export interface Piece {
  column: number
  line: number
  base: number
  text: string
  cells: TextCell[]
  above?: Piece
  /** It is a figure, in a column that has hardly anything else. */
  isFigure: boolean
  /** How much speaks against one cell with the piece above, and how much for it. */
  apart: number
  together: number
}

const textOf = (cells: TextCell[]) => cells.map(({ text }) => text).join(' ')

export const slotsOf = (cells: TextCell[], columns: Stretch[]): Slots =>
  groupBy(cells, cell => columnAt(columns, cell))

/**
 * A narrow column breaks dates, times, phone numbers and addresses, "217 × 85" and "9 August 2026", and a figure from its
 * currency. "4,20-" is an amount.
 */
export function isBroken(above: string | undefined, text: string): boolean {
  if (!above) return false
  return (
    (/^\d/.test(text) &&
      /(?:(?:^| )(?:19|20)\d\d-|[-)] ?\d+-|\d:\d\d ?-|\d ?[–—]| ×|^\(0\d+\))$/.test(above)) ||
    (/^(?:19|20)\d\d$/.test(text) && /(?:^|\D)\d\d?\.? \p{L}{3,}\.?$/u.test(above)) ||
    isBrokenDate(above, text) ||
    (/^(?:\p{Sc}|[A-Z]{3}|\p{Ll}{1,2}\.?)$/u.test(text) && /\d$/.test(above)) ||
    // Without any groups, a long number is broken where the cell ends.
    (/^\+?\d{9,}$/.test(above) && /^\d{1,3}$/.test(text)) ||
    isBrokenAddress(above, text)
  )
}

/** The columns that have hardly anything but figures. Their names are none. */
function figureColumns(slots: Slots[]): Set<number> {
  const columns = new Set<number>()
  for (const c of new Set(slots.flatMap(slot => [...slot.keys()]))) {
    const texts = slots.flatMap(slot => (slot.has(c) ? textOf(slot.get(c)!) : []))
    const figures = texts.filter((text, i) => FIGURE.test(text) && !isBroken(texts[i - 1], text))
    if (figures.length > 1 && figures.length >= MOST * (texts.length - 1)) columns.add(c)
  }
  return columns
}

/** A number or a figure, which no other goes on with. */
const isCode = (text: string) => /\d/.test(text) && !/\p{L}{3}/u.test(text)

/** Whether two texts differ only in words and numbers that stand at the same places, as dates and names with a colon do. */
function areAlike(a: string, b: string): boolean {
  const [shape, other] = [a, b].map(text => text.replace(/\p{L}+/gu, 'a').replace(/\d+/g, '0'))
  return a === b || (shape === other && /[\d:]/.test(a)) || (isCode(a) && isCode(b))
}

function areAligned(a: TextCell[], b: TextCell[], size: number): boolean {
  const [left, right] = [a[0]!.x - b[0]!.x, rightOf(a.at(-1)!) - rightOf(b.at(-1)!)]
  return [left, right, (left + right) / 2].some(off => Math.abs(off) < ALIGNED * size)
}

/** Whether one of two texts is bold, or coloured, and the other isn't. */
export function lookOtherwise(a: Piece, b: Piece): boolean {
  const [look, other] = [a, b].map(({ cells }) => cells[0]!.words[0]!.look) as [Look, Look]
  return look.b !== other.b || look.color !== other.color
}

/** The pieces of each line, weighed against those above them. */
export function piecesOf(slots: Slots[]): Piece[][] {
  const figures = figureColumns(slots)
  // Lines with one cell may be text above or below the rows, which is wider.
  const ends = new Map<number, number>()
  const counts = new Map<number, { all: number; capitals: number }>()
  for (const slot of slots)
    for (const [c, cells] of slot) {
      if (slot.size > 1) ends.set(c, Math.max(ends.get(c) ?? 0, rightOf(cells.at(-1)!)))
      const { all, capitals } = counts.get(c) ?? { all: 0, capitals: 0 }
      const isCapital = /^\P{L}*\p{Lu}(?:\p{Ll}|$)/u.test(cells[0]!.text)
      counts.set(c, { all: all + 1, capitals: capitals + (isCapital ? 1 : 0) })
    }
  const last = new Map<number, Piece>()
  const weigh = (piece: Piece, above: Piece) => {
    const { column, text, cells } = piece
    const [word] = cells[0]!.words
    const { look } = word!
    const { all, capitals } = counts.get(column)!
    // "a) Steel" is an entry.
    const isSmall = /^(?!\p{Ll}[.)] )(?:\(?\p{Ll}|\(\d|\d$)/u.test(text)
    const areCapital = capitals >= Math.max(2, LEAST_USUAL * all)
    // In a cell that is as wide as its widest line, a word begins the next line only where it had no room.
    const widest = Math.max(ends.get(column) ?? 0, rightOf(cells.at(-1)!))
    const room = widest - rightOf(above.cells.at(-1)!) - SPACE * look.size
    if (isBroken(above.text, text)) piece.together += PROOF
    else if (piece.isFigure && above.isFigure) piece.apart += PROOF
    else if (areAlike(above.text, text)) piece.apart += HINT
    else if (
      (areCapital && isSmall) ||
      (capitals && isMidSentence(above.text, text)) ||
      endsJoining(above.text)
    )
      piece.together += SIGN
    else if (endsSentence(above.text) || room > word!.w) piece.apart += HINT
    if (piece.isFigure !== above.isFigure) piece.apart += SIGN
    if (lookOtherwise(piece, above)) piece.apart += HINT
    if (!areAligned(above.cells, cells, look.size)) piece.apart += SIGN
    if (piece.base - above.base > FARTHEST * look.size) piece.apart += SIGN
  }
  return slots.map((slot, line) => {
    const pieces = Array.from(slot, ([column, cells]): Piece => {
      const text = textOf(cells)
      const { base } = cells[0]!.words.reduce((a, b) => (b.w > a.w ? b : a))
      const isFigure = figures.has(column) && FIGURE.test(text)
      const above = last.get(column)
      return { column, line, base, text, cells, above, isFigure, apart: 0, together: 0 }
    })
    for (const piece of pieces) {
      if (piece.above) weigh(piece, piece.above)
      last.set(piece.column, piece)
    }
    return pieces
  })
}

/** Whether a line begins anew in several columns: entries stand below each other then. */
export const beginsEntry = (pieces: Piece[]): boolean =>
  pieces.filter(({ apart }) => apart >= HINT).length > 1
