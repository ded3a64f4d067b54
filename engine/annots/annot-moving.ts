// Moving an annotation that has points of its own, with the appearance stream that it has.

import { placedComment } from '../comments/comment-placing'
import { pageToPdf } from '../geometry'
import type { EngineHost } from '../host'
import type { Annot, Point } from '../types'
import { changeAnnotDict } from './annot-dictionary'

/** The properties that say where an annotation is. */
export const GEOMETRY = new Set<keyof Annot>([
  'rect',
  'unrotatedRect',
  'segmentRects',
  'inkList',
  'linePoints',
  'vertices',
  'calloutLine'
])

const TOLERANCE = 0.001

/** How far all of its geometry has moved; null when its shape has changed. */
export function offsetBetween(from: Annot, to: Annot): Point | null {
  const offset = {
    x: to.rect.origin.x - from.rect.origin.x,
    y: to.rect.origin.y - from.rect.origin.y
  }
  const isShifted = (a: unknown, b: unknown, key: string): boolean => {
    if (typeof a === 'number' && typeof b === 'number')
      return Math.abs(b - a - (key === 'x' || key === 'y' ? offset[key] : 0)) < TOLERANCE
    if (!a || !b || typeof a !== 'object') return a === b
    const [before, after] = [a, b] as Record<string, unknown>[]
    return Object.keys({ ...before, ...after }).every(at => isShifted(before[at], after[at], at))
  }
  return [...GEOMETRY].every(key => isShifted(from[key], to[key], key)) ? offset : null
}

export function moveAnnot(
  host: EngineHost,
  id: string,
  page: number,
  name: string,
  { x, y }: Point
): void {
  const geometry = host.geo(id, page)
  const [[x0, y0], [x1, y1]] = [pageToPdf(geometry, 0, 0), pageToPdf(geometry, x, y)]
  changeAnnotDict(host, id, page, name, (dict, file) =>
    placedComment(file, dict, [1, 0, 0, 1, x1 - x0, y1 - y0])
  )
}
