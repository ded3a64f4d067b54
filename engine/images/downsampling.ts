// Downsampling with a box filter: each new pixel is the mean of those it covers, so thin lines
// survive.
import type { PagePixels } from '../types'

/** An opaque image at a smaller size. */
export function downsample(image: PagePixels, w: number, h: number): PagePixels {
  if (w === image.w && h === image.h) return image
  const data = new Uint8Array(w * h * 4).fill(255)
  const [stepX, stepY] = [image.w / w, image.h / h]
  const sums = new Float32Array(w * 3)
  for (let y = 0; y < h; y++) {
    const [top, bottom] = [y * stepY, Math.min(image.h, (y + 1) * stepY)]
    sums.fill(0)
    for (let from = Math.floor(top); from < bottom; from++)
      addRow(image, from, sums, stepX, Math.min(from + 1, bottom) - Math.max(from, top))
    for (let x = 0; x < w; x++)
      for (let channel = 0; channel < 3; channel++)
        data[(y * w + x) * 4 + channel] = Math.round(sums[x * 3 + channel] / (stepX * stepY))
  }
  return { w, h, data }
}

/** Adds a source row's weighted share to each destination column. */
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
      const weight = Math.min(x + 1, right) - Math.max(x, left)
      const at = start + x * 4
      r += data[at] * weight
      g += data[at + 1] * weight
      b += data[at + 2] * weight
    }
    sums[to] += r * share
    sums[to + 1] += g * share
    sums[to + 2] += b * share
  }
}
