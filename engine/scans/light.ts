// Evening out the light of a scan: the shadow in a book's gutter, or a lamp that shines from one side.
// One white point for the whole page would turn what lies in the shadow black.
import { median } from '../../common/median'
import { grayAt } from '../pages/page-measures'
import type { PagePixels } from '../types'
import { quantile } from './marks'

/** The light is measured in so many areas a side. */
const AREAS = 96
const LEAST_AREA_PX = 4
/** The share of an area's pixels that are darker than its paper; ink covers less. */
const BELOW_PAPER = 0.8
/** The share of a row's or column's areas that are darker than its light; pictures cover less. */
const BELOW_LIGHT = 0.75
/** Light changes by less from one area to the next: a larger step (of the logarithm) is printed. */
const LARGEST_STEP = 0.12
/** What is darker shows the scanner's bed, not paper. */
const DARKEST_PAPER = 50
/** Weaker shadows do no harm. */
const LEAST_SHADOW = 0.1
/** How light the middle of a page is at least; a picture may well fade from side to side. */
const LEAST_LIT = 0.7
/** How far paper may be from the tone that the light explains, and the least share of such areas. */
const SAME_TONE = 0.1
const LEAST_EXPLAINED = 0.6

/** Brightens what lies in shadows that run along the page's sides; answers whether there were any. */
export function evenLight(image: PagePixels): boolean {
  const { w, h, data } = image
  const tones = paperTones(image)
  const columns = tones[0].map((_, x) => tones.map(row => row[x]))
  const across = lightAlong(columns)
  const down = lightAlong(tones.map(row => row.map((tone, x) => tone / across[x])))
  const shadow = Math.min(...across) * Math.min(...down)
  if (shadow > 1 - LEAST_SHADOW || median(across)! * median(down)! < LEAST_LIT) return false
  // A photograph has shades that no light along the sides explains.
  const evened = tones.flatMap((row, y) => row.map((tone, x) => tone / across[x] / down[y]))
  const paper = median(evened)!
  const isPaper = (tone: number) => Math.abs(tone - paper) < SAME_TONE * paper
  if (evened.filter(isPaper).length < LEAST_EXPLAINED * evened.length) return false

  const [gainsAcross, gainsDown] = [gains(across, w), gains(down, h)]
  for (let y = 0, at = 0; y < h; y++)
    for (let x = 0; x < w; x++, at += 4) {
      const gain = gainsAcross[x] * gainsDown[y]
      for (let channel = at; channel < at + 3; channel++)
        data[channel] = Math.min(255, data[channel] * gain + 0.5)
    }
  return true
}

/** Rows of areas, each with the luma of its paper. Every second pixel of every second row will do. */
function paperTones({ w, h, data }: PagePixels): number[][] {
  const [columns, rows] = [w, h].map(side => Math.min(AREAS, Math.ceil(side / LEAST_AREA_PX)))
  return Array.from({ length: rows }, (_, row) => {
    const histograms = Array.from({ length: columns }, () => new Uint32Array(256))
    for (let y = Math.floor((row * h) / rows); y < Math.floor(((row + 1) * h) / rows); y += 2)
      for (let x = 0; x < w; x += 2)
        histograms[Math.floor((x * columns) / w)][grayAt(data, y * w + x) | 0]++
    return histograms.map(histogram => quantile(histogram, BELOW_PAPER))
  })
}

/** How light each line of areas is, where 1 is the lightest. */
function lightAlong(lines: number[][]): number[] {
  const tones = lines.map(
    line => line.toSorted((a, b) => a - b)[Math.floor(BELOW_LIGHT * line.length)]
  )
  let sum = 0
  const logs = tones.map((tone, i) => {
    const before = tones[Math.max(0, i - 1)]
    const step = Math.log(tone / before)
    if (Math.min(tone, before) > DARKEST_PAPER && Math.abs(step) < LARGEST_STEP) sum += step
    return sum
  })
  const lightest = Math.max(...logs)
  return logs.map(log => Math.exp(log - lightest))
}

/** The factor for each pixel of a side, between the middles of its areas. */
function gains(light: number[], size: number): Float32Array {
  return Float32Array.from({ length: size }, (_, i) => {
    const at = Math.min(light.length - 1, Math.max(0, ((i + 0.5) * light.length) / size - 0.5))
    const before = Math.floor(at)
    const after = Math.min(light.length - 1, before + 1)
    return 1 / (light[before] + (at - before) * (light[after] - light[before]))
  })
}
