// Where fields go when they are resized, aligned or spaced. Lists of rectangles keep their order.
import { unionRects } from '../../../common/rects'
import type { Point, Rect } from '../../../engine/types'
import { cornersOf } from '../../edit/tool/drag-geometry'

export const SMALLEST_FIELD = 6

type Axis = 'x' | 'y'
const SIZE = { x: 'w', y: 'h' } as const

export const shifted = (rects: Rect[], dx: number, dy: number): Rect[] =>
  rects.map(rect => ({ ...rect, x: rect.x + dx, y: rect.y + dy }))

/** With one corner at the pointer. Dragged past the opposite corner, the box flips over it. */
export function resized(rect: Rect, corner: number, pointer: Point): Rect {
  const anchor = cornersOf(rect)[(corner + 2) % 4]
  const w = Math.max(SMALLEST_FIELD, Math.abs(pointer.x - anchor.x))
  const h = Math.max(SMALLEST_FIELD, Math.abs(pointer.y - anchor.y))
  const x = pointer.x < anchor.x ? anchor.x - w : anchor.x
  return { x, y: pointer.y < anchor.y ? anchor.y - h : anchor.y, w, h }
}

/** `part`: 0 aligns their starts, 0.5 their middles, 1 their ends. */
export function aligned(rects: Rect[], axis: Axis, part: number): Rect[] {
  const all = unionRects(rects)
  const size = SIZE[axis]
  return rects.map(rect => ({ ...rect, [axis]: all[axis] + part * (all[size] - rect[size]) }))
}

/** The first and the last keep their places. */
export function spaced(rects: Rect[], axis: Axis): Rect[] {
  const size = SIZE[axis]
  const sorted = rects.toSorted((a, b) => a[axis] - b[axis])
  const [first, last] = [sorted[0], sorted.at(-1)!]
  const filled = rects.reduce((sum, rect) => sum + rect[size], 0)
  const gap = (last[axis] + last[size] - first[axis] - filled) / (rects.length - 1)
  const result = [...rects]
  let at = first[axis]
  for (const rect of sorted) {
    result[rects.indexOf(rect)] = { ...rect, [axis]: at }
    at += rect[size] + gap
  }
  return result
}

export function centered(rects: Rect[], pageWidth: number): Rect[] {
  const { x, w } = unionRects(rects)
  return shifted(rects, (pageWidth - w) / 2 - x, 0)
}
