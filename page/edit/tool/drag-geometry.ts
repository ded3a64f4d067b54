// Where dragged blocks go: handles, resizing and snapping.
import type { Point, Rect } from '../../../engine/types'
import type { ContentBlock } from '../blocks/grouping'

/** The corners of a picture or shape; the width handle of a paragraph. */
export function handlesOf({ kind, fixed }: ContentBlock, box: Rect): Point[] {
  if (kind !== 'text') return cornersOf(box)
  return fixed ? [] : [{ x: box.x + box.w, y: box.y + box.h / 2 }]
}

/** Clockwise from the top left. */
export function cornersOf({ x, y, w, h }: Rect): Point[] {
  return [
    { x, y },
    { x: x + w, y },
    { x: x + w, y: y + h },
    { x, y: y + h }
  ]
}

/** The box with one corner dragged to the pointer. It never flips over the opposite corner. */
export function resizedBox(box: Rect, corner: number, pointer: Point, keepsShape: boolean): Rect {
  const isLeft = corner === 0 || corner === 3
  const isTop = corner < 2
  const anchor = { x: isLeft ? box.x + box.w : box.x, y: isTop ? box.y + box.h : box.y }
  let w = Math.max(1, Math.abs(pointer.x - anchor.x))
  let h = Math.max(1, Math.abs(pointer.y - anchor.y))
  if (keepsShape && box.w >= 0.5 && box.h >= 0.5) {
    const scale = Math.max(w / box.w, h / box.h)
    w = box.w * scale
    h = box.h * scale
  }
  return { x: isLeft ? anchor.x - w : anchor.x, y: isTop ? anchor.y - h : anchor.y, w, h }
}

/** A line that a moved selection has snapped to. */
export type SnapGuide = { x: number } | { y: number }

export interface SnapLines {
  x: number[]
  y: number[]
}

/** The edges and centres of boxes. */
export function snapLinesOf(boxes: Rect[]): SnapLines {
  return {
    x: boxes.flatMap(({ x, w }) => [x, x + w / 2, x + w]),
    y: boxes.flatMap(({ y, h }) => [y, y + h / 2, y + h])
  }
}

/** The offset that puts an edge or the centre of the moved box on the nearest line within reach. */
export function snapMove(
  box: Rect,
  offset: Point,
  lines: SnapLines,
  reach: number
): { dx: number; dy: number; guides: SnapGuide[] } {
  const edges = snapLinesOf([box])
  const [x, y] = (['x', 'y'] as const).map(axis => {
    let best: { line: number; by: number } | undefined
    for (const edge of edges[axis])
      for (const line of lines[axis]) {
        const by = line - edge - offset[axis]
        if (best ? Math.abs(by) < Math.abs(best.by) : Math.abs(by) <= reach) best = { line, by }
      }
    return best
  })
  return {
    dx: offset.x + (x?.by ?? 0),
    dy: offset.y + (y?.by ?? 0),
    guides: [...(x ? [{ x: x.line }] : []), ...(y ? [{ y: y.line }] : [])]
  }
}
