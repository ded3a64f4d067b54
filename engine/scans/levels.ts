// The tones of a scan: white and black points, thresholding to black and white, and despeckling.
import type { PagePixels } from '../types'

import { darkerThan, histogramOf, lumaOf, quantile, whiten } from './marks'
import { paperColor } from './paper'

export interface CleanScanOptions {
  /** Whiter paper. */
  whiten?: boolean
  /** Darker ink. */
  contrast?: boolean
  specks?: boolean
  /** Pure black and white. */
  bw?: boolean
  /** Whiten dark edges. */
  edges?: boolean
  /** Take out punch holes. */
  holes?: boolean
  /** Crop the page to the paper. */
  crop?: boolean
}

const SPECK_LUMA = 160

/**
 * Changes the pixels in place; answers whether they are pure black and white now. Without the colour of its
 * paper a scan doesn't get lighter.
 */
export function cleanPixels(
  image: PagePixels,
  options: CleanScanOptions,
  paper: number[] | null = paperColor(image)
): boolean {
  const { w, data } = image
  const luma = lumaOf(image)
  const histogram = histogramOf(luma)
  if (options.bw) {
    const limit = otsuThreshold(histogram) + 1
    const black = darkerThan(luma, limit)

    if (options.specks) for (const pixel of specksOf(black, w)) black[pixel] = 0
    for (let i = 0, at = 0; i < black.length; i++, at += 4) {
      data[at] = data[at + 1] = data[at + 2] = black[i] ? 0 : 255
      data[at + 3] = 255
    }
    return true
  }
  const blackPoint = options.contrast ? Math.min(90, quantile(histogram, 0.02)) : 0
  const levelsFor = (white = 255) => levelsTable(blackPoint, options.whiten ? white : 255)
  // Each channel has a white point of its own; with one for all, yellow paper would stay yellow.
  for (const channel of [0, 1, 2]) {
    const levels = levelsFor(paper?.[channel])
    for (let at = channel; at < data.length; at += 4) data[at] = levels[data[at]]
  }
  if (options.specks) {
    const limit = levelsFor(paper?.[1]).findIndex(value => value >= SPECK_LUMA)
    for (const pixel of specksOf(darkerThan(luma, limit), w)) whiten(data, pixel)
  }
  return false
}

function levelsTable(black: number, white: number): Uint8ClampedArray {
  return Uint8ClampedArray.from({ length: 256 }, (_, value) => {
    const lightened = Math.min(255, (value * 255) / (0.97 * white))
    return Math.round(((lightened - black) * 255) / (255 - black))
  })
}

const MIDDLE_GRAY = 128
/** Two classes whose mean lumas are closer than this are the grain of one sheet, not ink and paper. */
const LEAST_CONTRAST = 24

/** Otsu's method: the highest luma of the darker class, where the between-class variance is largest. */
function otsuThreshold(histogram: Uint32Array): number {
  const count = histogram.reduce((sum, pixels) => sum + pixels)
  const total = histogram.reduce((sum, pixels, value) => sum + pixels * value, 0)
  let best = { threshold: MIDDLE_GRAY, variance: 0, contrast: 0 }
  for (let threshold = 0, lower = 0, sum = 0; threshold < 256; threshold++) {
    lower += histogram[threshold]
    sum += threshold * histogram[threshold]
    if (!lower || lower === count) continue
    const contrast = (total - sum) / (count - lower) - sum / lower
    const variance = lower * (count - lower) * contrast ** 2
    if (variance > best.variance) best = { threshold, variance, contrast }
  }
  return best.contrast < LEAST_CONTRAST ? MIDDLE_GRAY : best.threshold
}

/** The dark pixels that have at most one other within two pixels. */
function specksOf(dark: Uint8Array, width: number): number[] {
  const height = dark.length / width
  const isSpeck = (x: number, y: number) => {
    let count = 0
    for (let row = Math.max(0, y - 2); row <= Math.min(height - 1, y + 2) && count <= 2; row++)
      for (let column = Math.max(0, x - 2); column <= Math.min(width - 1, x + 2); column++)
        count += dark[row * width + column]
    return count <= 2
  }
  const specks: number[] = []
  for (let y = 1; y < height - 1; y++)
    for (let x = 1; x < width - 1; x++)
      if (dark[y * width + x] && isSpeck(x, y)) specks.push(y * width + x)
  return specks
}
