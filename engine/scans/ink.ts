// Which pixels of a scan are ink, when it turns into pure black and white.
import { floodFill, histogramOf } from './marks'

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
const WHITE = 255

/**
 * Turns a map of luma into one of ink, with 1 for each pixel of it. Small pale letters have few pixels as dark
 * as those of black ones: each mark is told from the paper halfway between its own darkest tone and the paper's.
 */
export function toInk(luma: Uint8Array, width: number): void {
  const histogram = histogramOf(luma)
  const { limit, paper } = otsuThreshold(histogram)
  const edge = Math.min(WHITE - 1, Math.max(limit, Math.round(paper) - EDGE_CONTRAST))
  let between = 0
  for (let tone = limit; tone < edge; tone++) between += histogram[tone]
  if (!between) {
    for (let i = 0; i < luma.length; i++) luma[i] = luma[i] < limit ? 1 : 0
    return
  }
  const height = luma.length / width
  const thick = STROKE * Math.max(width, height)
  const dark = new Uint8Array(luma.length)
  for (let i = 0; i < luma.length; i++)
    if (luma[i] < edge) dark[i] = 1
    else luma[i] = 0
  const runs: number[] = []
  for (let seed = 0; seed < dark.length; seed++) {
    if (!dark[seed]) continue
    runs.length = 0
    const { w, h, area } = floodFill(dark, width, seed, (from, to) => runs.push(from, to))
    const darkest = darkestOf(luma, runs)
    const isThick = Math.min(w, h) > thick && area > (thick * runs.length) / 2
    const isDust = darkest >= limit && area < LEAST_PALE_PX
    const isRule = Math.max(w, h) > RULE * thick
    const limitFor = (darkest: number) =>
      isThick || isDust || darkest > paper - INK_CONTRAST
        ? limit
        : Math.max(limit, (darkest + paper) / 2)
    const usual = limitFor(darkest)
    for (let k = 0; k < runs.length; k += 2) {
      const [from, to] = [runs[k], runs[k + 1]]
      const own = isRule ? limitFor(darkestOf(luma, [from, to])) : usual
      for (let i = from; i < to; i++) luma[i] = luma[i] < own ? 1 : 0
    }
  }
}

/** `runs` has the first and the end pixel of each. */
function darkestOf(luma: Uint8Array, runs: number[]): number {
  let darkest = WHITE
  for (let k = 0; k < runs.length; k += 2)
    for (let i = runs[k]; i < runs[k + 1]; i++) if (luma[i] < darkest) darkest = luma[i]
  return darkest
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
