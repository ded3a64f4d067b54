// Boxes and table cells to fill in: empty ones, rows of letter boxes, and the room beside a label.
import { bottomOf, padRect, rightOf, unionRects } from '../../../common/rects'
import type { Rect } from '../../types'
import type { Char } from './drawing'
import { isTelling } from './labels'
import { holds, SAME_LEVEL } from './rules'
import type { Spot } from './spots'
import {
  type Cell,
  chosenWith,
  columnHeader,
  isAbove,
  isBefore,
  WIDEST_TICK
} from './table-headers'
import { inRows } from './tick-marks'

interface EmptyCell {
  frame: Cell
  /** The room in it. */
  box: Rect
}

/** The sign that waits in a cell for its amount: "$", "+", "=". */
function leadingSign({ x, w, chars }: Cell): Char | undefined {
  const [sign] = chars
  const leads = chars.length === 1 && rightOf(sign) < x + w / 3
  return leads && /[\p{Sc}+=]/u.test(sign.ch) ? sign : undefined
}

export function cellSpots(cells: Cell[], pageWidth: number): Spot[] {
  const leaves = cells.filter(cell => !cells.some(other => holds(cell, other)))
  const labelled = leaves.filter(cell => cell.chars.length && !leadingSign(cell))
  const empty = leaves
    .filter(cell => !labelled.includes(cell))
    .map(cell => {
      const { x, y, w, h } = cell
      const sign = leadingSign(cell)
      const left = sign ? rightOf(sign) : x
      return { box: { x: left, y, w: x + w - left, h }, frame: cell }
    })
  // With boxes to tick, and with figures, as in tables that are no forms.
  const answered = cells.filter(
    cell => !isTelling(cell.label) && (cell.chars.length || cells.some(other => holds(cell, other)))
  )
  // The box to tick in a cell has nothing to do with the cell above.
  const isInner = ({ frame }: EmptyCell) =>
    frame.w <= WIDEST_TICK && cells.some(cell => holds(cell, frame))
  const answers = [...empty.filter(cell => !isInner(cell)).map(({ frame }) => frame), ...answered]
  const headsColumn = (cell: Cell) => answers.some(answer => isAbove(cell, answer))
  const headsRow = (cell: Cell) => answers.some(answer => isBefore(cell, answer))
  /** The corner over the row headers and beside the column headers. */
  const isCorner = (cell: Cell) =>
    labelled.some(other => isAbove(cell, other) && headsRow(other)) &&
    labelled.some(other => isBefore(cell, other) && headsColumn(other))
  const headsHeaders = (cell: Cell) =>
    isCentred(cell) &&
    labelled.filter(other => isAbove(cell, other) && headsColumn(other)).length > 1
  const choices = new Set(empty.map(({ frame }) => chosenWith(frame, cells)))
  const combs = letterBoxRows(cells, empty)
  const used = new Set(combs.flat())
  const isHeader = (cell: Cell) =>
    headsColumn(cell) || headsRow(cell) || headsHeaders(cell) || choices.has(cell)
  const isPlace = (cell: Cell) => cell.w <= 0.96 * pageWidth && !isCorner(cell)
  return [
    ...combs.map(combSpot),
    ...empty.flatMap(cell => (!used.has(cell) && isPlace(cell.frame) && emptySpot(cell)) || []),
    ...labelled.flatMap(
      cell => (!isHeader(cell) && !cell.ticked && isPlace(cell) && roomIn(cell)) || []
    )
  ]
}

function letterBoxRows(cells: Cell[], empty: EmptyCell[]): EmptyCell[][] {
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
    if (row.length < 3) continue
    // Boxes under headers of their own are the cells of a table; one caption over them all is a label.
    const headers = new Set(
      row.map(({ frame }) => columnHeader(cells, frame)).map(({ text, mark }) => text || mark)
    )
    headers.delete('')
    if (headers.size > 1) continue
    rows.push(row)
    for (const cell of row) free.delete(cell)
  }
  return rows
}

function combSpot(row: EmptyCell[]): Spot {
  const first = row[0].box
  const frame = { ...first, w: rightOf(row.at(-1)!.box) - first.x }
  return { kind: 'text', rect: padRect(frame, -0.5), frame, maxLen: row.length }
}

function emptySpot({ frame, box }: EmptyCell): Spot | null {
  if (box.w >= 6 && box.w <= WIDEST_TICK && Math.abs(box.w - box.h) < 3)
    return { kind: 'check', rect: box, frame }
  return box.h < 9 || box.w < 16 ? null : { kind: 'text', rect: padRect(box, -1), frame }
}

/** "For office use only", "Do not write in this space", "Check all that apply", "Section 7: Signature", "120 EUR". */
const NOT_FOR_ANSWERS =
  /\buse only\b|\bdo not (write|use|staple|mark)\b|\b(check|tick|mark|select) (all|one|any)\b|^(section|part) (\d+|[a-z]|[ivx]+)\b|^[\d.,]+ ?(\p{Sc}|\p{L}{3})$/iu

function isCentred({ x, w, chars }: Cell): boolean {
  const text = unionRects(chars)
  return text.x - x > 10 && Math.abs(2 * (text.x - x) + text.w - w) < 6
}

/** The room for an answer under a cell's label, or behind it. */
function roomIn({ x, y, w, h, chars, label, length, columns, rtl, isTint }: Cell): Spot | null {
  // Words on a tint are a heading.
  if (isTint || w < 40 || !/\p{L}/u.test(label) || length > 60 || columns > 1) return null
  if (chars.some(({ ch }) => ch === '_') || NOT_FOR_ANSWERS.test(label)) return null
  const text = unionRects(chars)
  const below = y + h - bottomOf(text)
  const [before, behind] = [text.x - x, x + w - rightOf(text)]
  const spot = (rect: Rect): Spot => ({ kind: 'text', rect, frame: { x, y, w, h }, label })
  if (below >= 11 && below >= 0.4 * h)
    return spot({ x: x + 2, y: bottomOf(text) + 1, w: w - 4, h: below - 2 })
  // Words in the middle are a heading.
  const [room, indent] = rtl ? [before, behind] : [behind, before]
  if (room < 50 || room < 0.4 * w || h > 40 || indent > room / 2) return null
  return spot({ x: rtl ? x + 2 : rightOf(text) + 4, y: y + 1.5, w: room - 6, h: h - 3 })
}
