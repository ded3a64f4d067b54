// Tables that stand beside each other, as one: a word processor would set them below each other.

import type { PageBlock, TableBlock, TableCell } from '../../../../common/layout/model'
import { MOST_COLUMNS } from '../../../../common/layout/table-cells'
import { unionRects } from '../../../../common/rects'

/** Rows whose edges are no further apart are on a level. */
const TOLERANCE = 3
/** A narrower gap needs no column of its own. */
const LEAST_GAP = 1

export function withTablesInRow(blocks: PageBlock[]): PageBlock[] {
  const found: PageBlock[] = []
  for (const block of blocks) {
    if (block.kind === 'table') {
      const at = found.findLastIndex(({ kind, cols }) => kind === 'table' && cols === block.cols)
      const last = found[at]
      const whole = last?.kind === 'table' && inRow(last, block)
      if (whole) {
        found[at] = whole
        continue
      }
    }
    found.push(block)
  }
  return found
}

/** Two tables as one, unless their rows don't go together. */
function inRow(one: TableBlock, other: TableBlock): TableBlock | null {
  const [left, right] = one.bb.x < other.bb.x ? [one, other] : [other, one]
  const [high, low] = one.ys.length < other.ys.length ? [other, one] : [one, other]
  const gap = right.xs[0] - left.xs.at(-1)!
  const isNear = (a: number, b: number) => Math.abs(a - b) < TOLERANCE
  const first = high.ys.findIndex(y => isNear(y, low.ys[0]))
  if (gap < -TOLERANCE || first < 0) return null
  if (!low.ys.every((y, i) => isNear(y, high.ys[first + i]))) return null

  const between = gap < LEAST_GAP ? [] : [blank(left.xs.length - 1, 1)]
  const xs = [...left.xs, ...right.xs.slice(between.length ? 0 : 1)]
  if (xs.length > MOST_COLUMNS + 1) return null
  const shift = left.xs.length - 1 + between.length
  const rows = high.rows.map((_, r) => {
    const cellsOf = (table: TableBlock) =>
      table.rows[table === high ? r : r - first] ?? [blank(0, table.xs.length - 1)]
    const moved = cellsOf(right).map(cell => ({ ...cell, column: cell.column + shift }))
    return [...cellsOf(left), ...between, ...moved]
  })
  return { ...high, bb: unionRects([left.bb, right.bb]), xs, rows }
}

const blank = (column: number, colSpan: number): TableCell => ({
  text: '',
  phrases: [],
  content: [],
  widest: 0,
  align: 'left',
  stops: [],
  column,
  colSpan,
  rowSpan: 1,
  borders: { top: false, left: false, bottom: false, right: false }
})
