// Making pictures smaller without losing thin lines: every new pixel is the mean of those that it covers.
import type { PagePixels } from '../types'

/** An opaque picture at a smaller size. */
export function shrink(picture: PagePixels, w: number, h: number): PagePixels {
  if (w === picture.w && h === picture.h) return picture
  const data = new Uint8Array(w * h * 4).fill(255)
  const [stepX, stepY] = [picture.w / w, picture.h / h]
  const sums = new Float32Array(w * 3)
  for (let y = 0; y < h; y++) {
    const [top, bottom] = [y * stepY, Math.min(picture.h, (y + 1) * stepY)]
    sums.fill(0)
    for (let from = Math.floor(top); from < bottom; from++)
      addRow(picture, from, sums, stepX, Math.min(from + 1, bottom) - Math.max(from, top))
    for (let x = 0; x < w; x++)
      for (let part = 0; part < 3; part++)
        data[(y * w + x) * 4 + part] = Math.round(sums[x * 3 + part] / (stepX * stepY))
  }
  return { w, h, data }
}

/** Adds what a row has for each of the new columns. */
function addRow(
  { w, data }: PagePixels,
  row: number,
  sums: Float32Array,
  step: number,
  share: number
): void {
  const start = row * w * 4
  for (let to = 0, left = 0; to < sums.length; to += 3, left += step) {
    const right = Math.min(w, left + step)
    let [r, g, b] = [0, 0, 0]
    for (let x = Math.floor(left); x < right; x++) {
      const part = Math.min(x + 1, right) - Math.max(x, left)
      const at = start + x * 4
      r += data[at] * part
      g += data[at + 1] * part
      b += data[at + 2] * part
    }
    sums[to] += r * share
    sums[to + 1] += g * share
    sums[to + 2] += b * share
  }
}
