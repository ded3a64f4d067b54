// Between page space (as displayed, y downwards) and PDF user space.
import { pageToPdf, pdfToPage } from '../common/page-space'
import type { PageGeometry, Rect } from './types'

export { pageToPdf, pdfToPage }

export function pdfRectToPage(
  g: PageGeometry,
  x1: number,
  y1: number,
  x2: number,
  y2: number
): Rect {
  const [ax, ay] = pdfToPage(g, x1, y1)
  const [bx, by] = pdfToPage(g, x2, y2)
  return { x: Math.min(ax, bx), y: Math.min(ay, by), w: Math.abs(bx - ax), h: Math.abs(by - ay) }
}

/**
 * The first four numbers of a matrix that sets new content upright on the displayed page: the user space
 * vector of one point to the right, then of one point upwards.
 */
export function textAxes(g: PageGeometry): [number, number, number, number] {
  const [ox, oy] = pageToPdf(g, 0, 0)
  const [rx, ry] = pageToPdf(g, 1, 0)
  const [ux, uy] = pageToPdf(g, 0, -1)
  return [rx - ox, ry - oy, ux - ox, uy - oy]
}
