// The four process inks, and how their plates look together on paper.
import type { InkPlates } from '../../../engine/colour/ink-plates'

export const INKS = [
  ['c', 'Cyan', [0, 174, 239]],
  ['m', 'Magenta', [236, 0, 140]],
  ['y', 'Yellow', [255, 242, 0]],
  ['k', 'Black', [35, 31, 32]]
] as const

const OVER_LIMIT = [0, 200, 255]

/** The four plate values, 0 to 255, at a place given as parts of the page's width and height. */
export function inksAt(plates: InkPlates, across: number, down: number): number[] {
  const cell = (part: number, count: number) =>
    Math.min(count - 1, Math.max(0, Math.floor(part * count)))
  const at = cell(down, plates.h) * plates.w + cell(across, plates.w)
  return INKS.map(([key]) => plates[key][at]!)
}

/** RGBA pixels of the shown inks. Where all four add up to more than `limit` percent, a warning colour. */
export function printedPixels(
  plates: InkPlates,
  shown: boolean[],
  limit: number | null
): Uint8ClampedArray<ArrayBuffer> {
  const count = plates.w * plates.h
  const light = new Float32Array(count * 3).fill(255)
  for (const [i, [key, , color]] of INKS.entries()) {
    if (!shown[i]) continue
    const plate = plates[key]
    const absorbed = color.map(channel => (1 - channel / 255) / 255)
    for (let at = 0; at < count; at++)
      if (plate[at]) for (let k = 0; k < 3; k++) light[at * 3 + k]! *= 1 - plate[at]! * absorbed[k]!
  }
  const { c, m, y, k: black } = plates
  const pixels = new Uint8ClampedArray(count * 4).fill(255)
  for (let at = 0; at < count; at++) {
    const total = c[at]! + m[at]! + y[at]! + black[at]!
    // Each plate is rounded to a byte, which must not lift a total that is just at the limit over it.
    const isOver = limit !== null && (total - 2) * 100 > limit * 255
    for (let k = 0; k < 3; k++) pixels[at * 4 + k] = isOver ? OVER_LIMIT[k]! : light[at * 3 + k]!
  }
  return pixels
}
