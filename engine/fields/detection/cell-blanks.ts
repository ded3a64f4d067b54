// Boxes and table cells to fill in: empty ones, rows of letter boxes, and the room beside a label.
import { bottomOf, padRect, rightOf, unionRects } from '../../../common/rects'
import type { Rect } from '../../types'
import type { Char, Drawing } from './drawing'
import {
  type Blank,
  charsInside,
  cleanLabel,
  labelAbove,
  labelLeftOf,
  lineText,
  textBlank
} from './labels'
import { SAME_LEVEL, SLACK } from './rules'
import { checkBlank, inRows } from './tick-marks'

interface LabelledCell extends Rect {
  chars: Char[]
  label: string
}

interface EmptyCell {
  frame: Rect
  /** The room in it. */
  box: Rect
  rowHeader: string
  columnHeader: string
}

/** Whether `other` covers half of the cell's width, or of its height. */
const sharesColumn = (cell: Rect, other: Rect) =>
  Math.min(rightOf(cell), rightOf(other)) - Math.max(cell.x, other.x) >= cell.w / 2
const sharesRow = (cell: Rect, other: Rect) =>
  Math.min(bottomOf(cell), bottomOf(other)) - Math.max(cell.y, other.y) >= cell.h / 2

function holds(outer: Rect, inner: Rect): boolean {
  const { w, h } = unionRects([padRect(outer, 0.5), inner])
  const isInside = w <= outer.w + 1.001 && h <= outer.h + 1.001
  return isInside && (inner.w < outer.w - 1 || inner.h < outer.h - 1)
}

/** Farther away, a header must have the cell's own width or height, or it belongs to something else. */
const NEAR_HEADER = 45

function headersOf(box: Rect, labelled: LabelledCell[]) {
  const nearest = (cells: LabelledCell[], gap: (cell: Rect) => number, size: 'w' | 'h') => {
    const [cell] = cells.filter(one => gap(one) >= -SLACK).sort((a, b) => gap(a) - gap(b))
    const belongs = cell && (gap(cell) <= NEAR_HEADER || Math.abs(cell[size] - box[size]) <= 3)
    return belongs ? cell.label : ''
  }
  const row = labelled.filter(cell => sharesRow(box, cell))
  const column = labelled.filter(cell => sharesColumn(box, cell))
  return {
    rowHeader: nearest(row, cell => box.x - rightOf(cell), 'h'),
    columnHeader: nearest(column, cell => box.y - bottomOf(cell), 'w')
  }
}

/** The sign that waits in a cell for its amount: "$", "+", "=". */
function leadingSign({ x, w, chars }: LabelledCell): Char | undefined {
  const [sign] = chars
  const leads = chars.length === 1 && rightOf(sign) < x + w / 3
  return leads && /[\p{Sc}+=]/u.test(sign.ch) ? sign : undefined
}

export function cellBlanks({ chars, w }: Drawing, cells: Rect[]): Blank[] {
  const read = cells.map(cell => {
    const inside = charsInside(chars, cell)
    return { ...cell, chars: inside, label: cleanLabel(lineText(inside)) }
  })
  const labelled = read.filter(cell => cell.chars.length && !leadingSign(cell))
  const empty = read
    .filter(cell => !labelled.includes(cell) && !cells.some(other => holds(cell, other)))
    .map(cell => {
      const { x, y, w, h } = cell
      const sign = leadingSign(cell)
      const left = sign ? rightOf(sign) : x
      return { ...headersOf(cell, labelled), box: { x: left, y, w: x + w - left, h }, frame: cell }
    })
  const combs = letterBoxRows(empty)
  const used = new Set(combs.flat())
  const counts = new Map<string, number>()
  const narrow = (cell: Rect) => cell.w <= 0.96 * w
  return [
    ...combs.map(row => combBlank(chars, row)),
    ...empty.flatMap(
      cell => (!used.has(cell) && narrow(cell.box) && emptyBlank(chars, cell, counts)) || []
    ),
    ...labelled.flatMap(cell => (narrow(cell) && !isHeader(cell, empty) && roomIn(cell)) || [])
  ]
}

function letterBoxRows(empty: EmptyCell[]): EmptyCell[][] {
  const small = empty.filter(({ box }) => box.w <= 30 && box.h <= 34)
  const free = new Set(inRows(small, cell => cell.box))
  const follows = (last: Rect, { x, y, w, h }: Rect) =>
    Math.max(Math.abs(y - last.y), Math.abs(h - last.h)) <= SAME_LEVEL &&
    Math.abs(w - last.w) <= 2.5 &&
    x >= rightOf(last) - 1 &&
    x <= rightOf(last) + 2.5
  const rows: EmptyCell[][] = []
  for (const first of free) {
    const row = [first]
    for (const cell of free) if (follows(row.at(-1)!.box, cell.box)) row.push(cell)
    // Boxes under headers of their own are the cells of a table; one caption over them all is a label.
    const headers = new Set(row.map(cell => cell.columnHeader).filter(Boolean))
    if (row.length < 3 || headers.size > 1) continue
    rows.push(row)
    for (const cell of row) free.delete(cell)
  }
  return rows
}

function combBlank(chars: Char[], row: EmptyCell[]): Blank {
  const first = row[0].box
  const box = { ...first, w: rightOf(row.at(-1)!.box) - first.x }
  const name = labelLeftOf(chars, box) || labelAbove(chars, box)
  return { kind: 'text', rect: padRect(box, -0.5), name, maxLen: row.length }
}

/** `counts` numbers the cells down each column that has no row headers. */
function emptyBlank(chars: Char[], cell: EmptyCell, counts: Map<string, number>): Blank | null {
  const { frame, box, rowHeader, columnHeader } = cell
  let name = `${rowHeader} ${columnHeader}`.trim()
  if (box.w >= 6 && box.w <= 22 && Math.abs(box.w - box.h) < 3) return checkBlank(chars, box, name)
  if (box.h < 9 || box.w < 16) return null
  if (columnHeader && !rowHeader) {
    counts.set(name, (counts.get(name) ?? 0) + 1)
    name += ` ${counts.get(name)}`
  }
  return textBlank(padRect(box, -1), name || labelLeftOf(chars, frame) || labelAbove(chars, frame))
}

function isHeader(cell: Rect, empty: EmptyCell[]): boolean {
  return empty.some(
    ({ frame: box }) =>
      (Math.abs(box.y - bottomOf(cell)) <= SLACK && sharesColumn(box, cell)) ||
      (Math.abs(box.x - rightOf(cell)) <= SLACK && sharesRow(box, cell))
  )
}

/** The room for an answer under a cell's label, or behind it. */
function roomIn(cell: LabelledCell): Blank | null {
  const { x, y, w, h, chars, label } = cell
  if (w < 40 || !/\p{L}/u.test(label) || chars.some(({ ch }) => ch === '_')) return null
  if (lineText(chars).length > 60) return null
  const text = unionRects(chars)
  const [below, behind] = [bottomOf(cell) - bottomOf(text), rightOf(cell) - rightOf(text)]
  if (below >= 11 && below >= 0.4 * h)
    return textBlank({ x: x + 2, y: bottomOf(text) + 1, w: w - 4, h: below - 2 }, label)
  if (behind >= 50 && behind >= 0.4 * w && h <= 40)
    return textBlank({ x: rightOf(text) + 4, y: y + 1.5, w: behind - 6, h: h - 3 }, label)
  return null
}
