// Between page space (as displayed, y downwards) and PDF user space, and colours as numbers.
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

/** "#rgb" or "#rrggbb" as three numbers from 0 to 255; black for anything that can't be read. */
export function parseHexColor(text: string | null | undefined): [number, number, number] {
  const digits = (text || '#000000').replace('#', '')
  const full = digits.length === 3 ? digits.replace(/./g, '$&$&') : digits.slice(0, 6)
  const value = Number.parseInt(full, 16) || 0
  return [(value >> 16) & 255, (value >> 8) & 255, value & 255]
}
