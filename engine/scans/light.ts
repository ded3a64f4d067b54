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

/** A shadow leaves the paper less than this share of its luma, on at least so many of the areas. */
const SHADOWED = 0.8
const LEAST_SHADOWED = 0.04
/** The edge of a shadow is softer than this step (of the logarithm) between two areas; a printed one isn't. */
const SOFT_STEP = 0.2
/** So many areas around one tell of its paper where print covers it. */
const REACH = 2

/**
 * Paper in a shadow may be darker than ink elsewhere. Clears what isn't ink there among the pixels that are
 * darker than `limit`.
 */
export function clearShadows(image: PagePixels, luma: Uint8Array, dark: Uint8Array, limit: number) {
  const light = lightOnPaper(paperTones(image))
  const shadowed = light.flat().filter(share => share < SHADOWED)
  if (shadowed.length < LEAST_SHADOWED * light.length * light[0].length) return
  const { w, h } = image
  const [across, down] = [placesOf(w, light[0].length), placesOf(h, light.length)]
  for (let y = 0, i = 0; y < h; y++) {
    const { before, after, between } = down[y]
    const limits = light[before].map(
      (share, x) => limit * (share + between * (light[after][x] - share))
    )
    for (let x = 0; x < w; x++, i++) {
      if (!dark[i]) continue
      const place = across[x]
      const left = limits[place.before]
      if (luma[i] >= left + place.between * (limits[place.after] - left)) dark[i] = 0
    }
  }
}

/**
 * How light each area's paper is, where 1 is lit: the lightest tone around it tells, because print darkens
 * some. Shadows are reached from lit paper by soft steps; what isn't is printed.
 */
function lightOnPaper(tones: number[][]): number[][] {
  const near = (size: number, at: number) => [
    Math.max(0, at - REACH),
    Math.min(size, at + REACH + 1)
  ]
  const wide = tones.map(row => row.map((_, x) => Math.max(...row.slice(...near(row.length, x)))))
  const paper = wide.map((row, y) =>
    row.map((_, x) => Math.max(...wide.slice(...near(wide.length, y)).map(line => line[x])))
  )
  const lightest = Math.max(...paper.flat())
  const isFound = paper.map(row => row.map(tone => tone > (1 - SAME_TONE) * lightest))
  const open = isFound.flatMap((row, y) => row.flatMap((found, x) => (found ? [[x, y]] : [])))
  for (let next = open.pop(); next; next = open.pop()) {
    const [x, y] = next
    for (const [toX, toY] of [
      [x - 1, y],
      [x + 1, y],
      [x, y - 1],
      [x, y + 1]
    ]) {
      const tone = paper[toY]?.[toX]
      if (tone === undefined || isFound[toY][toX] || tone <= DARKEST_PAPER) continue
      if (Math.abs(Math.log(tone / paper[y][x])) > SOFT_STEP) continue
      isFound[toY][toX] = true
      open.push([toX, toY])
    }
  }
  return paper.map((row, y) => row.map((tone, x) => (isFound[y][x] ? tone / lightest : 1)))
}

/** For each pixel of a side the areas before and behind it, and how far it is between their middles. */
function placesOf(size: number, areas: number) {
  return Array.from({ length: size }, (_, i) => {
    const at = Math.min(areas - 1, Math.max(0, ((i + 0.5) * areas) / size - 0.5))
    const before = Math.floor(at)
    return { before, after: Math.min(areas - 1, before + 1), between: at - before }
  })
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
  return Float32Array.from(
    placesOf(size, light.length),
    ({ before, after, between }) => 1 / (light[before] + between * (light[after] - light[before]))
  )
}
