// The colour of a scan's paper, which tells how much lighter it may get.
import type { PagePixels } from '../types'
import { histogramOf, lumaOf, quantile } from './marks'
import { isOn, type Sheet } from './sheet'

/** The luma of paper is its usual one, give or take this much, on at least this share of the sheet. */
const [SAME_TONE, LEAST_SHARE] = [8, 0.12]
/** If more of the sheet is lighter by so much, the tone is printed, and what is lighter is the paper. */
const [LIGHTER, MOST_LIGHTER] = [24, 0.03]
/** The least luma of paper; darker paper than the second is gray. */
const [LEAST_LUMA, GRAY_BELOW] = [80, 150]
/** The largest differences of the channels, as a share of the lightest one. */
const [MOST_COLOR, MOST_GRAY] = [0.45, 0.2]

/** The paper's red, green and blue; null for a photograph, or a sheet that is printed all over. */
export function paperColor(image: PagePixels, sheet: Sheet | null = null): number[] | null {
  const { w, h, data } = image
  const step = Math.max(1, Math.floor(Math.max(w, h) / 600))
  const sample = new Uint8Array(4 * Math.ceil(w / step) * Math.ceil(h / step))
  let count = 0
  for (let y = 0; y < h; y += step)
    for (let x = 0; x < w; x += step) {
      if (sheet && !isOn(sheet, x, y)) continue
      const [at, to] = [4 * (y * w + x), 4 * count++]
      for (let channel = 0; channel < 3; channel++) sample[to + channel] = data[at + channel]
    }
  const luma = lumaOf({ w: count, h: 1, data: sample })
  const histogram = histogramOf(luma)

  const around = (tone: number) =>
    histogram
      .subarray(Math.max(0, tone - SAME_TONE), tone + SAME_TONE + 1)
      .reduce((a, b) => a + b, 0)
  let tone = 255
  while (tone >= LEAST_LUMA && around(tone) < LEAST_SHARE * count) tone--
  while (around(tone - 1) > around(tone)) tone--
  if (tone < LEAST_LUMA) return null
  const lighter = histogram.subarray(tone + LIGHTER).reduce((a, b) => a + b, 0)
  if (lighter > MOST_LIGHTER * count) return null

  const color = [0, 1, 2].map(channel => {
    const values = new Uint32Array(256)
    for (let i = 0; i < luma.length; i++)
      if (Math.abs(luma[i] - tone) <= SAME_TONE) values[sample[4 * i + channel]]++
    return quantile(values, 0.7)
  })
  const most = Math.max(...color)
  const isPaper = most - Math.min(...color) <= (tone < GRAY_BELOW ? MOST_GRAY : MOST_COLOR) * most
  return isPaper ? color : null
}
