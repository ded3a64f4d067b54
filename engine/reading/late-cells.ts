// Some spreadsheet programs draw the cells whose text takes several lines after all others: "Pump for the pond" would
// stand below the total of its table. Here such a text comes back between its neighbours.

import type { PdfEngine } from '../pdf-engine'
import { type Cell, readCell } from './char-gaps'
import type { DrawnLine } from './drawn-lines'
import type { RowOrder } from './row-order'

/** In heights of a line: cells stand so far apart, and so near in height are those of one row. */
const [APART, LEVEL] = [0.9, 0.25]
/** In points: the lines of a column begin together. */
const SAME_LEFT = 1
/** In heights of a line: the next one of the same cell is no further away. */
const NEXT_LINE = 1.6

/** PDFium's character for a hyphen at a line's end, with the break behind it. */
const HYPHEN = '\ufffe'
const BREAK = /[\r\n \ufffe]/

interface Piece extends Cell {
  from: number
  to: number
}

interface Late {
  text: Piece[]
  /** The character before or behind which it belongs. */
  to: number
  isFirst: boolean
}

/** The rows with such cells in their places; null stands for PDFium's own order. The page's text runs level to the right. */
export function withLateCells(
  engine: PdfEngine,
  textPage: number,
  all: string,
  drawn: DrawnLine[],
  rows: RowOrder | null
): RowOrder | null {
  const pieceOf = (from: number, to: number): Piece =>
    engine.mem.with(16, ptr => {
      const [first, last] = [from, to - 1].map(i => readCell(engine, textPage, i, 0, ptr))
      return { ...first, from, to, right: last.right }
    })
  const lines = drawn.flatMap(({ from, to }) => {
    while (from < to && all[from] === ' ') from++
    while (to > from && all[to - 1] === ' ') to--
    return from < to ? [pieceOf(from, to)] : []
  })
  /** The cells of a row as far as it shows them. */
  const cellsOf = ({ from, to }: Piece): Piece[] => {
    const cells: Piece[] = []
    for (const { 0: word, index } of all.slice(from, to).matchAll(/[^ ]+/g)) {
      const piece = pieceOf(from + index, from + index + word.length)
      const last = cells.at(-1)
      const isNear = last && piece.left - last.right < APART * (piece.top - piece.bottom)
      if (isNear) cells[cells.length - 1] = { ...last, to: piece.to, right: piece.right }
      else cells.push(piece)
    }
    return cells
  }
  /** The texts of several lines from here on, with the rows that they belong to; none if these aren't clear. */
  const lateFrom = (start: number): Late[] => {
    const table = lines.slice(0, start).map(cellsOf)
    const late: Late[] = []
    let text: Piece[] = []
    let row: Piece[] | undefined
    const place = () => {
      const left = Math.min(...text.map(line => line.left))
      const right = Math.max(...text.map(line => line.right))
      if (!row || row.length < 2 || text.length < 2) return false
      // Nothing but its own row is as high as it.
      const [top, bottom] = [text[0].top, text.at(-1)!.bottom]
      const isLevel = ([cell]: Piece[]) =>
        Math.min(top, cell.top) - Math.max(bottom, cell.bottom) > LEVEL * (cell.top - cell.bottom)
      if (table.some(cells => cells !== row && isLevel(cells))) return false
      const next = row.findIndex(cell => cell.left > left)
      const before = next < 0 ? row.at(-1) : row[next - 1]
      if ((next >= 0 && row[next].left < right) || (before && before.right > left)) return false
      late.push({ text, to: next < 0 ? before!.to : row[next].from, isFirst: !next })
      ;[text, row] = [[], undefined]
      return true
    }
    const rowOf = ({ top, bottom }: Piece) =>
      table.find(([cell]) => Math.abs(cell.bottom - bottom) < LEVEL * (top - bottom))
    // Its row is that of the first line, or of the last one.
    const isAtTop = !!rowOf(lines[start])
    for (const line of lines.slice(start)) {
      const isInColumn = ({ left }: Piece) => Math.abs(left - line.left) < SAME_LEFT
      // The lines of a text beside the table have no other cells before them.
      if (!table.some(cells => cells.length > 1 && cells.some(isInColumn))) break
      const lineRow = rowOf(line)
      if (isAtTop && lineRow && text.length && !place()) return []
      const last = text.at(-1)
      const step = last ? (last.bottom - line.bottom) / (last.top - last.bottom) : 1
      if (step < 0 || step > NEXT_LINE) return []
      text.push(line)
      row ??= lineRow
      if (!isAtTop && lineRow && !place()) return []
    }
    return text.length && !place() ? [] : late
  }
  const isBack = (i: number) => i > 1 && lines[i].bottom > lines[i - 1].top
  let moved: Late[] = []
  for (let i = 0; i < lines.length && !moved.length; i++) if (isBack(i)) moved = lateFrom(i)
  if (!moved.length) return rows
  const order = [...(rows?.order ?? Array(all.length).keys())]
  const spaces: RowOrder['spaces'] = new Map(rows?.spaces)
  for (const { text, to, isFirst } of moved) {
    // Each line comes with the break before it, which becomes a blank. A hyphen there is one already.
    const parts = text.map(({ from, to }) => {
      let end = from
      while (BREAK.test(all[end - 1])) end--
      if (all[end] !== HYPHEN)
        for (let at = end; at < from; at++) spaces.set(at, at === end ? ' ' : '')
      return Array.from({ length: to - end }, (_, i) => end + i)
    })
    const chars = parts.flat()
    const first = text[0].from - parts[0][0]
    if (isFirst) chars.push(...chars.splice(0, first))
    const taken = new Set(chars)
    const rest = order.filter(index => !taken.has(index))
    // Before the blank that parts the neighbours.
    let at = to < all.length ? rest.indexOf(to) : rest.length
    if (!isFirst) while (rest[at - 1] !== undefined && all[rest[at - 1]] === ' ') at--
    rest.splice(at, 0, ...chars)
    order.splice(0, order.length, ...rest)
  }
  return { ...rows, order, spaces }
}
