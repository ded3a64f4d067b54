// The tones of a scan: white and black points, thresholding to black and white, and despeckling.
import type { PagePixels } from '../types'
import { toInk } from './ink'
import { histogramOf, lumaOf, quantile, whiten } from './marks'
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
 * Changes the pixels in place; answers a byte for each, 1 for black, if they are pure black and white now.
 * Without the colour of its paper a scan doesn't get lighter.
 */
export function cleanPixels(
  image: PagePixels,
  options: CleanScanOptions,
  paper: number[] | null = paperColor(image)
): Uint8Array | null {
  const { w, data } = image
  // New memory takes longer than the work on it: each step takes over the map of the one before.
  const { contrast, specks, bw } = options
  const map = contrast || specks || bw ? lumaOf(image) : new Uint8Array()
  if (bw) {
    toInk(map, w)
    if (specks) for (const pixel of specksOf(map, w)) map[pixel] = 0
    for (let i = 0, at = 0; i < map.length; i++, at += 4) {
      data[at] = data[at + 1] = data[at + 2] = map[i] ? 0 : 255
      data[at + 3] = 255
    }
    return map
  }
  const blackPoint = contrast ? blackPointOf(histogramOf(map)) : 0
  const levelsFor = (white = 255) => levelsTable(blackPoint, options.whiten ? white : 255)
  // Each channel has a white point of its own; with one for all, yellow paper would stay yellow.
  const [red, green, blue] = [0, 1, 2].map(channel => levelsFor(paper?.[channel]))
  for (let at = 0; at < data.length; at += 4) {
    data[at] = red[data[at]]
    data[at + 1] = green[data[at + 1]]
    data[at + 2] = blue[data[at + 2]]
  }
  if (specks) {
    const limit = levelsFor(paper?.[1]).findIndex(value => value >= SPECK_LUMA)
    for (let i = 0; i < map.length; i++) map[i] = map[i] < limit ? 1 : 0
    for (const pixel of specksOf(map, w)) whiten(data, pixel)
  }
  return null
}

/** How much darker than the black point ink may be without being lost in it. */
const DARKEST = 25

/** Dark print on a dark band has to stay readable, so it isn't the band's tone that becomes black. */
function blackPointOf(histogram: Uint32Array): number {
  return Math.min(90, quantile(histogram, 0.02), quantile(histogram, 0.002) + DARKEST)
}

function levelsTable(black: number, white: number): Uint8ClampedArray {
  return Uint8ClampedArray.from({ length: 256 }, (_, value) => {
    const lightened = Math.min(255, (value * 255) / (0.97 * white))
    return Math.round(((lightened - black) * 255) / (255 - black))
  })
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
