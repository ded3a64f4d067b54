// The boxes that paths draw: their corners may be round, and a frame may be painted as one box without another.

import { bottomOf, inRect, rightOf, unionRects } from '../../common/rects'
import { BEZIER, type PathPoint } from '../content/objects/path-points'
import type { Rect } from '../types'

export type Corner = PathPoint & Rect

const STRAIGHT = 0.5

const isLevel = (a: Rect, b: Rect) => Math.min(Math.abs(a.x - b.x), Math.abs(a.y - b.y)) <= STRAIGHT

/** A subpath's corners, without its curves if they only round the corners of a box; null for any other curve. */
export function cornersOf(subpath: Corner[]): Corner[] | null {
  if (!subpath.some(({ type }) => type === BEZIER)) return subpath
  const ends: Corner[] = []
  const bends: Corner[] = []
  const sides: Rect[] = []
  for (let i = 0; i < subpath.length; i++) {
    const [from, to] = [ends.at(-1), subpath[i]]
    if (to.type === BEZIER) {
      const [near, far, end] = subpath.slice(i, i + 3)
      if (!from || !end) return null
      const middle = (axis: 'x' | 'y') =>
        (from[axis] + 3 * near[axis] + 3 * far[axis] + end[axis]) / 8
      bends.push(end, { ...end, x: middle('x'), y: middle('y') })
      ends.push(end)
      i += 2
    } else {
      if (from && !isLevel(from, to)) return null
      if (from) sides.push(unionRects([from, to]))
      ends.push(to)
    }
  }
  const box = unionRects(ends)
  const { x, y, w, h } = box
  const [right, bottom] = [rightOf(box), bottomOf(box)]
  const isAt = (place: number, edge: number) => Math.abs(place - edge) <= STRAIGHT
  const has = (side: 'x' | 'y', edge: number) =>
    sides.some(drawn => drawn[side === 'x' ? 'h' : 'w'] > STRAIGHT && isAt(drawn[side], edge))
  // A circle has no straight side, and a line round a bend has no opposite ones.
  if (!(has('x', x) && has('x', right)) && !(has('y', y) && has('y', bottom))) return null
  const isRound = (point: Rect) => {
    const across = Math.max(0, Math.min(point.x - x, right - point.x))
    const down = Math.max(0, Math.min(point.y - y, bottom - point.y))
    // The radius of the quarter circle in this corner on which the point lies.
    const radius = across + down + Math.sqrt(2 * across * down)
    return Math.min(across, down) <= STRAIGHT || radius <= Math.min(w, h) / 2 + STRAIGHT
  }
  if (!bends.every(isRound)) return null
  const at = (x: number, y: number) => ({ ...ends[0], x, y })
  const corners = [at(x, y), at(right, y), at(right, bottom), at(x, bottom), at(x, y)]
  return turnOf(ends) < 0 ? corners.reverse() : corners
}

/** The areas that a path of boxes paints: of one with another cut out of it, the frame that is left. */
export function paintedBoxes(subpaths: Corner[][], isEvenOdd: boolean): Rect[] {
  const boxes = subpaths.map(subpath => unionRects(subpath))
  const [outer, inner] = boxes.toSorted((a, b) => b.w * b.h - a.w * a.h)
  const isFrame =
    boxes.length === 2 &&
    [inner, { x: rightOf(inner), y: bottomOf(inner) }].every(({ x, y }) => inRect(outer, x, y)) &&
    (isEvenOdd || turnOf(subpaths[0]) !== turnOf(subpaths[1]))
  if (!isFrame) return boxes
  const { x, y, w, h } = outer
  const [right, bottom] = [rightOf(inner), bottomOf(inner)]
  return [
    { x, y, w, h: inner.y - y },
    { x, y: bottom, w, h: bottomOf(outer) - bottom },
    { x, y, w: inner.x - x, h },
    { x: right, y, w: rightOf(outer) - right, h }
  ].filter(side => Math.min(side.w, side.h) > 0)
}

/** Which way round a subpath is drawn. */
const turnOf = (corners: Corner[]) =>
  Math.sign(
    corners.reduce((sum, { x, y }, i) => {
      const next = corners[(i + 1) % corners.length]
      return sum + x * next.y - next.x * y
    }, 0)
  )
