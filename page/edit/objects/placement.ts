// The arithmetic of placing blocks: aligning, spacing evenly, stretching and turning.
import { type Matrix, multiply } from '../../../common/matrix'
import type { Point, Rect } from '../../../engine/types'
import { unionRects } from '../../core/util'

/** For each way: the axis, and which point of a box along it is lined up, from 0 (start) to 1 (end). */
const ALIGNMENTS = {
  left: ['x', 0],
  center: ['x', 0.5],
  right: ['x', 1],
  top: ['y', 0],
  middle: ['y', 0.5],
  bottom: ['y', 1],
  'spread-h': ['x', 'spread'],
  'spread-v': ['y', 'spread'],
  'page-h': ['x', 'page'],
  'page-v': ['y', 'page']
} as const

export type Alignment = keyof typeof ALIGNMENTS

/** Where the boxes go, in the order given. */
export function aligned(boxes: Rect[], how: Alignment, page: { w: number; h: number }): Rect[] {
  const [axis, way] = ALIGNMENTS[how]
  const side = axis === 'x' ? 'w' : 'h'
  const all = unionRects(boxes)
  const placed = (start: (box: Rect) => number) =>
    boxes.map(box => ({ ...box, [axis]: start(box) }))
  if (way === 'page') return placed(box => box[axis] - all[axis] + (page[side] - all[side]) / 2)
  if (way !== 'spread') return placed(box => all[axis] + (all[side] - box[side]) * way)
  const gap = boxes.reduce((free, box) => free - box[side], all[side]) / (boxes.length - 1)
  const starts = new Map<Rect, number>()
  let next = all[axis]
  for (const box of boxes.toSorted((a, b) => a[axis] - b[axis])) {
    starts.set(box, next)
    next += box[side] + gap
  }
  return placed(box => starts.get(box)!)
}

export const centreOf = ({ x, y, w, h }: Rect): Point => ({ x: x + w / 2, y: y + h / 2 })

export function shifted(box: Rect, by: Point): Rect {
  return { ...box, x: box.x + by.x, y: box.y + by.y }
}

/** Turns clockwise, as page space has y downwards. */
export function turnAbout({ x, y }: Point, degrees: number): Matrix {
  const [sin, cos] = [Math.sin, Math.cos].map(of => {
    const value = of((degrees * Math.PI) / 180)
    // Exact for quarter turns, so that straight things stay straight.
    return degrees % 90 ? value : Math.round(value)
  })
  return [cos, sin, -sin, cos, x - cos * x + sin * y, y - sin * x - cos * y]
}

/** Maps one box onto another, then turns about its centre. A side without length isn't stretched. */
export function boxOnto(from: Rect, to: Rect, degrees = 0): Matrix {
  const sx = from.w < 0.01 ? 1 : to.w / from.w
  const sy = from.h < 0.01 ? 1 : to.h / from.h
  const stretch: Matrix = [sx, 0, 0, sy, to.x - from.x * sx, to.y - from.y * sy]
  return multiply(stretch, turnAbout(centreOf(to), degrees))
}
