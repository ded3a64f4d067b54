import type { PagePixels, Rect } from '../types'

/** The mean red, green and blue of a part of a picture, whose place is in pixels; white beside the picture. */
export function meanColor({ w, h, data }: PagePixels, box: Rect): number[] {
  const sum = [0, 0, 0]
  let count = 0
  for (let y = Math.floor(box.y); y < Math.min(h, box.y + box.h); y++)
    for (let x = Math.floor(box.x); x < Math.min(w, box.x + box.w); x++, count++)
      for (let i = 0; i < 3; i++) sum[i] += data[4 * (y * w + x) + i]
  return sum.map(value => (count ? value / count : 255))
}
