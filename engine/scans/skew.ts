// How crooked a page is, by projection profiles: along the angle of its lines of text, the dark pixels
// pile up in few rows.
import type { EngineHost } from '../host'
import { grayAt } from '../pages/page-measures'
import { render } from '../reading/rendering'
import type { PagePixels } from '../types'

export interface Skew {
  /** Degrees; positive when the lines fall to the right. */
  angle: number
  sure: boolean
}

const BORDER = 0.03
const DARK = 150
const FEWEST_PIXELS = 300
const SAMPLES = 80_000
/** How far each pass looks to either side of the best angle so far, and in which steps. */
const PASSES = [
  [10, 0.5],
  [0.5, 0.1],
  [0.1, 0.02]
]
/** By this factor the best angle must beat 0°. */
const SURE = 1.04

export function pageSkew(host: EngineHost, id: string, page: number): Skew {
  const { w, h } = host.geo(id, page)
  const scale = Math.min(2, 1000 / Math.max(w, h))
  return skewOf(render(host, id, page, { scale, forms: false }))
}

export function skewOf({ w, h, data }: PagePixels): Skew {
  const [borderX, borderY] = [Math.round(BORDER * w), Math.round(BORDER * h)]
  const dark: number[] = []
  for (let y = borderY; y < h - borderY; y++)
    for (let x = borderX; x < w - borderX; x++)
      if (grayAt(data, y * w + x) < DARK) dark.push(y * w + x)
  if (dark.length < FEWEST_PIXELS || dark.length > (w * h) / 2) return { angle: 0, sure: false }

  const stride = Math.max(1, Math.floor(dark.length / SAMPLES))
  const used = dark.filter((_, i) => i % stride === 0)
  const xs = Float64Array.from(used, pixel => (pixel % w) - w / 2)
  const ys = Float64Array.from(used, pixel => Math.floor(pixel / w) - h / 2)
  const bins = new Float64Array(Math.ceil(Math.hypot(w, h)) + 2)
  const scoreOf = (degrees: number) => {
    const [cos, sin] = [Math.cos((degrees * Math.PI) / 180), Math.sin((degrees * Math.PI) / 180)]
    bins.fill(0)
    for (let i = 0; i < xs.length; i++)
      bins[Math.round(ys[i] * cos - xs[i] * sin + bins.length / 2)]++
    return bins.reduce((sum, count) => sum + count * count, 0)
  }

  let best = { angle: 0, score: 0 }
  for (const [reach, step] of PASSES) {
    const first = best.angle - reach
    for (let i = 0; i <= Math.round((2 * reach) / step); i++) {
      const angle = first + i * step
      const score = scoreOf(angle)
      if (score > best.score) best = { angle, score }
    }
  }
  return { angle: Math.round(best.angle * 100) / 100, sure: best.score > SURE * scoreOf(0) }
}
