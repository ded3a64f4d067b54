// Whether a picture shows a sheet of paper, rather than a photograph or a drawing that fills its page.
import type { PagePixels } from '../types'

/** The picture is looked at in so many areas a side, whose means have no noise. */
const AREAS = 48
/** The least luma of paper. */
const LEAST_LUMA = 96
/** Ink and shadows have the paper's tint, give or take this much. */
const SAME_TINT = 16
/** A larger share of other tints makes a colour photograph. */
const MOST_COLORED = 0.4

export function isPaper(image: PagePixels): boolean {
  const means = meansOf(image)
  const light = means.toSorted((a, b) => lumaOf(b) - lumaOf(a)).slice(0, means.length / 2)
  const paper = [0, 1, 2].map(channel => middle(light.map(mean => mean[channel])))
  const luma = lumaOf(paper)
  const isColored = (mean: number[]) => {
    const shade = lumaOf(mean) / luma
    const rest = mean.map((value, channel) => value - paper[channel] * shade)
    return Math.max(...rest) - Math.min(...rest) > SAME_TINT
  }
  return luma >= LEAST_LUMA && means.filter(isColored).length <= MOST_COLORED * means.length
}

const lumaOf = ([r, g, b]: number[]) => 0.299 * r + 0.587 * g + 0.114 * b
const middle = (values: number[]) => values.toSorted((a, b) => a - b)[values.length >> 1]

function meansOf({ w, h, data }: PagePixels): number[][] {
  const sums = Array.from({ length: AREAS * AREAS }, () => [0, 0, 0, 0])
  for (let y = 0, at = 0; y < h; y++) {
    const row = Math.floor((y * AREAS) / h) * AREAS
    for (let x = 0; x < w; x++, at += 4) {
      const sum = sums[row + Math.floor((x * AREAS) / w)]
      sum[0] += data[at]
      sum[1] += data[at + 1]
      sum[2] += data[at + 2]
      sum[3]++
    }
  }
  return sums.flatMap(([r, g, b, count]) => (count ? [[r / count, g / count, b / count]] : []))
}
