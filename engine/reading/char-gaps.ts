// How far the characters of a line stand from each other. Their cells tell, which meet where letters do.
import type { PdfEngine } from '../pdf-engine'
import { onLevelLine } from './text-directions'

/** In heights of a character: a narrower gap is none. */
export const LEAST_SPACE = 0.06

/** A character's cell on a page that is turned until its line runs level. */
export interface Cell {
  left: number
  top: number
  right: number
  bottom: number
}

/** `angle` is that of the line as `lineAngle` has it, and `ptr` has room for 16 bytes. */
export function readCell(
  { m, mem }: PdfEngine,
  textPage: number,
  index: number,
  angle: number,
  ptr: number
): Cell {
  m.FPDFText_GetLooseCharBox(textPage, index, ptr)
  // No arrays here: this runs for every line of a document.
  const left = mem.f32(ptr)
  const top = mem.f32(ptr, 1)
  const right = mem.f32(ptr, 2)
  const bottom = mem.f32(ptr, 3)
  return angle
    ? onLevelLine(angle, [left, top, right, bottom], [0, 0])
    : { left, top, right, bottom }
}

/** From a character to one behind it in their line, in heights of the first; nothing where that is squeezed to nothing. */
export const gapBetween = ({ left, top, right, bottom }: Cell, next: Cell): number =>
  top > bottom && right > left ? (next.left - right) / (top - bottom) : Number.NaN

/** The same, whichever stands first. */
export const distanceBetween = (a: Cell, b: Cell): number =>
  b.left < a.left ? gapBetween(b, a) : gapBetween(a, b)
