// Comparing page pictures in tests.
import type { PagePixels } from '../engine/types'

/** Pixels that differ clearly, as a part of those that are drawn in `a`. */
export function unlike(a: PagePixels, b: PagePixels): number {
  if (a.w !== b.w || a.h !== b.h) return Number.POSITIVE_INFINITY
  let drawn = 0
  let different = 0
  for (let i = 0; i < a.data.length; i += 4) {
    const distance = [0, 1, 2].map(k => Math.abs(a.data[i + k] - b.data[i + k]))
    if (a.data[i] + a.data[i + 1] + a.data[i + 2] < 765) drawn++
    if (Math.max(...distance) > 100) different++
  }
  return different / drawn
}
