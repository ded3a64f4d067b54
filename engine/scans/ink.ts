// Which pixels of a scan are ink, when it turns into pure black and white.
import { histogramOf } from './marks'

const MIDDLE_GRAY = 128
/** Two classes whose mean lumas are closer than this are the grain of one sheet, not ink and paper. */
const LEAST_CONTRAST = 24
/** Ink is darker than the paper by the first of these, and somewhere in its mark by the second. */
const [EDGE_CONTRAST, INK_CONTRAST] = [30, 44]
/** Strokes are thinner than this share of the longer side. Panels, watermarks and photographs are not. */
const STROKE = 0.008
/** Marks that are longer than so many strokes are wide are rules, which may run into darker print. */
const RULE = 8
/** Paler marks with fewer pixels are dust. */
const LEAST_PALE_PX = 3
const [BLACK, WHITE] = [254, 255]

/**
 * Turns a map of luma into one of ink, with 1 for each pixel of it. Small pale letters have few pixels as dark
 * as those of black ones: each mark is told from the paper halfway between its own darkest tone and the paper's.
 */
export function toInk(luma: Uint8Array, width: number): void {
  const histogram = histogramOf(luma)
  const { limit, paper } = otsuThreshold(histogram)
  const edge = Math.min(BLACK, Math.max(limit, Math.round(paper) - EDGE_CONTRAST))
  let between = 0
  for (let tone = limit; tone < edge; tone++) between += histogram[tone]
  if (!between) {
    for (let i = 0; i < luma.length; i++) luma[i] = luma[i] < limit ? 1 : 0
    return
  }
  const height = luma.length / width
  const thick = STROKE * Math.max(width, height)
  for (let i = 0; i < luma.length; i++) if (luma[i] >= edge) luma[i] = WHITE
  // The tones of one mark after another; only as much of it is ever used as the largest has pixels.
  const tones = new Uint8Array(luma.length)
  const runs: number[] = []
  for (let seed = 0; seed < luma.length; seed++) {
    if (luma[seed] >= edge) continue
    runs.length = 0
    const { w, h, area, darkest } = takeRuns(luma, width, seed, edge, runs, tones)
    const isThick = Math.min(w, h) > thick && area > (thick * runs.length) / 2
    const isDust = darkest >= limit && area < LEAST_PALE_PX
    const isRule = Math.max(w, h) > RULE * thick
    const limitFor = (darkest: number) =>
      isThick || isDust || darkest > paper - INK_CONTRAST
        ? limit
        : Math.max(limit, (darkest + paper) / 2)
    let own = limitFor(darkest)
    for (let k = 0, tone = 0; k < runs.length; k += 2) {
      const first = tone - runs[k]
      if (isRule) {
        let least = WHITE
        for (let i = runs[k]; i < runs[k + 1]; i++) least = Math.min(least, tones[first + i])
        own = limitFor(least)
      }
      for (let i = runs[k]; i < runs[k + 1]; i++, tone++) if (tones[tone] < own) luma[i] = BLACK
    }
  }
  for (let i = 0; i < luma.length; i++) luma[i] = luma[i] === BLACK ? 1 : 0
}

/** Whitens the mark with this pixel; its rows' first and end pixels go to `runs`, and what it was to `tones`. */
function takeRuns(
  luma: Uint8Array,
  width: number,
  seed: number,
  limit: number,
  runs: number[],
  tones: Uint8Array
) {
  let [left, right, top, bottom, area, darkest] = [width, 0, luma.length, 0, 0, WHITE]
  const stack = [seed]
  for (let pixel = stack.pop(); pixel !== undefined; pixel = stack.pop()) {
    if (luma[pixel] >= limit) continue
    const y = Math.floor(pixel / width)
    const row = y * width
    let [from, to] = [pixel, pixel + 1]
    while (from > row && luma[from - 1] < limit) from--
    while (to < row + width && luma[to] < limit) to++
    for (let at = from; at < to; at++) {
      if (luma[at] < darkest) darkest = luma[at]
      tones[area++] = luma[at]
      luma[at] = WHITE
    }
    runs.push(from, to)
    left = Math.min(left, from - row)
    right = Math.max(right, to - row)
    top = Math.min(top, y)
    bottom = Math.max(bottom, y + 1)
    for (const step of [-width, width]) {
      if (row + step < 0 || row + step >= luma.length) continue
      for (let at = from + step; at < to + step; at++)
        if (luma[at] < limit && (at === from + step || luma[at - 1] >= limit)) stack.push(at)
    }
  }
  return { w: right - left, h: bottom - top, area, darkest }
}

/** Otsu's method: ink is darker than the limit that parts two classes with the largest variance between them. */
function otsuThreshold(histogram: Uint32Array): { limit: number; paper: number } {
  const count = histogram.reduce((sum, pixels) => sum + pixels)
  const total = histogram.reduce((sum, pixels, value) => sum + pixels * value, 0)
  let best = { limit: MIDDLE_GRAY + 1, variance: 0, contrast: 0, paper: total / count }
  for (let threshold = 0, lower = 0, sum = 0; threshold < 256; threshold++) {
    lower += histogram[threshold]
    sum += threshold * histogram[threshold]
    if (!lower || lower === count) continue
    const paper = (total - sum) / (count - lower)
    const contrast = paper - sum / lower
    const variance = lower * (count - lower) * contrast ** 2
    if (variance > best.variance) best = { limit: threshold + 1, variance, contrast, paper }
  }
  return best.contrast < LEAST_CONTRAST ? { limit: MIDDLE_GRAY + 1, paper: total / count } : best
}
