// Stamps and highlighters over print. Recognition takes their broad strokes for ink, and loses the words that they
// cross. The print is darker: it stays when the stroke under it gets as light as paper.
import { floodFill, histogramOf, lumaOf, quantile } from './marks'
import { channelsOf, type Samples } from './page-samples'

/** In inches: a stroke of print has no square of this size, but in headlines. */
const SQUARE = 1 / 60
/** How much darker than paper such a stroke is, and how much darker than the stroke the print on it. */
const [PALE, DARKER] = [45, 45]
/** In squares: smaller spots cover no word. */
const LEAST = 12
/** Print that covers less than one square is dirt, and more than this share no print. */
const MOST_PRINT = 0.6
/** A stroke has one tone, but for the scanner's noise; photographs have many. */
const [NOISE, FLAT] = [22, 0.75]

/** Lightens strokes of a dark tone that have darker print on them. */
export function lightenStamps(image: Samples, ppi: number): void {
  const { w, h, data } = image
  const luma = lumaOf(image)
  const paper = quantile(histogramOf(luma, 7), 0.5)
  const limit = paper - PALE
  const size = Math.max(3, Math.round(SQUARE * ppi))
  const [columns, rows] = [Math.floor(w / size), Math.floor(h / size)]
  const isDark = (left: number, top: number) => {
    for (let y = top; y < top + size; y++)
      for (let at = y * w + left, end = at + size; at < end; at++)
        if (luma[at] >= limit) return false
    return true
  }
  const dark = new Uint8Array(columns * rows)
  const middle = size >> 1
  for (let row = 0, at = 0; row < rows; row++)
    for (let column = 0; column < columns; column++, at++) {
      const [left, top] = [column * size, row * size]
      // Most squares are paper, which one pixel tells.
      if (luma[(top + middle) * w + left + middle] < limit && isDark(left, top)) dark[at] = 1
    }
  const channels = channelsOf(image)
  const histogramIn = (squares: Iterable<number>) => {
    const histogram = new Uint32Array(256)
    for (const at of squares) {
      const start = Math.floor(at / columns) * size * w + (at % columns) * size
      for (let y = 0; y < size; y++)
        for (let x = 0; x < size; x++) histogram[luma[start + y * w + x]]++
    }
    return histogram
  }
  for (let seed = 0; seed < dark.length; seed++) {
    if (!dark[seed]) continue
    const squares: number[] = []
    floodFill(dark, columns, seed, (from, to) => {
      for (let at = from; at < to; at++) squares.push(at)
    })
    const tone = squares.length < LEAST ? null : toneOf(histogramIn(squares))
    if (tone === null) continue
    // The edges of the stroke lie in the squares beside, and so may the print that it touches.
    const reach = [
      -columns - 1,
      -columns,
      -columns + 1,
      -1,
      0,
      1,
      columns - 1,
      columns,
      columns + 1
    ]
    const all = new Set(squares.flatMap(at => reach.map(step => at + step)))
    for (const at of all) if (at < 0 || at >= dark.length) all.delete(at)
    if (countIn(histogramIn(all), 0, tone - DARKER) < size ** 2) continue
    const lightened = Uint8Array.from({ length: 256 }, (_, value) =>
      Math.max(value, Math.min(paper, (value * paper) / (tone - NOISE / 2)))
    )
    for (const at of all) {
      const start = Math.floor(at / columns) * size * w + (at % columns) * size
      for (let y = 0; y < size; y++)
        for (let i = channels * (start + y * w), end = i + channels * size; i < end; i++)
          data[i] = lightened[data[i]]
    }
  }
}

const countIn = (histogram: Uint32Array, from: number, to: number) =>
  histogram.subarray(Math.max(0, from), Math.max(0, to)).reduce((sum, pixels) => sum + pixels, 0)

/** The tone of a stroke; null for what has no single one, or is print itself. */
function toneOf(histogram: Uint32Array): number | null {
  let [tone, most] = [0, 0]
  for (let value = 2; value < 254; value++) {
    const near = countIn(histogram, value - 2, value + 3)
    if (near > most) [tone, most] = [value, near]
  }
  const all = countIn(histogram, 0, 256)
  const print = countIn(histogram, 0, tone - DARKER) / all
  const flat = countIn(histogram, tone - NOISE, tone + NOISE) / all
  return print < MOST_PRINT && flat > FLAT * (1 - print) ? tone : null
}
