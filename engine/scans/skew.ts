// How crooked a page is, by projection profiles: along the angle of its lines of text, the dark pixels
// pile up in few rows.
import type { OpenDocument } from '../open-document'
import { grayAt } from '../pages/page-measures'
import { render } from '../reading/rendering'
import type { PagePixels } from '../types'
import { isTypeset } from './page-makeup'

interface Skew {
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
/** A score that still rises this far out has no peak: it follows a shape, not lines of text. */
const WIDEST = 10.5
const UNSURE: Skew = { angle: 0, sure: false }

export function pageSkew(doc: OpenDocument, page: number): Skew {
  // A chart or a photo on such a page may slant, but the page doesn't.
  if (isTypeset(doc, page)) return UNSURE
  const { w, h } = doc.geo(page)
  const scale = Math.min(2, 1000 / Math.max(w, h))
  return skewOf(render(doc, page, { scale, forms: false }))
}

export function skewOf({ w, h, data }: PagePixels): Skew {
  const [borderX, borderY] = [Math.round(BORDER * w), Math.round(BORDER * h)]
  const dark: number[] = []
  for (let y = borderY; y < h - borderY; y++)
    for (let x = borderX; x < w - borderX; x++)
      if (grayAt(data, y * w + x) < DARK) dark.push(y * w + x)
  if (dark.length < FEWEST_PIXELS || dark.length > (w * h) / 2) return UNSURE

  const stride = Math.max(1, Math.floor(dark.length / SAMPLES))
  // Scattered: every n-th pixel of a dark area would form a lattice, with lines of its own.
  const used = dark.filter(pixel => scrambled(pixel) % stride === 0)
  const xs = Float64Array.from(used, pixel => (pixel % w) - w / 2)
  const ys = Float64Array.from(used, pixel => Math.floor(pixel / w) - h / 2)
  const bins = new Float64Array(Math.ceil(Math.hypot(w, h)) + 2)
  const profileAt = (degrees: number) => {
    const [cos, sin] = [Math.cos((degrees * Math.PI) / 180), Math.sin((degrees * Math.PI) / 180)]
    bins.fill(0)
    for (let i = 0; i < xs.length; i++)
      bins[Math.round(ys[i] * cos - xs[i] * sin + bins.length / 2)]++
    return bins
  }

  const rows = searchSkew(profileAt)
  // The lines of a page that was scanned sideways run down it.
  const columns = searchSkew(degrees => profileAt(90 + degrees))
  const { angle, sure } = columns.ripple > SIDEWAYS * rows.ripple ? columns : rows
  return { angle, sure }
}

function scrambled(value: number): number {
  const mixed = Math.imul(value ^ (value >>> 7), 0x85ebca6b)
  return Math.imul(mixed ^ (mixed >>> 13), 0xc2b2ae35) >>> 16
}

/** By this factor the ripple of the columns must beat that of the rows. */
const SIDEWAYS = 2
/** Lines of text lose their ripple by this factor when seen this many degrees aside; photos don't. */
const [LINES, ASIDE] = [2, 3]

/** `ripple` tells how sharply the best profile rises and falls, as it does across lines of text. */
function searchSkew(profileAt: (degrees: number) => Float64Array): Skew & { ripple: number } {
  const scoreOf = (degrees: number) =>
    profileAt(degrees).reduce((sum, count) => sum + count * count, 0)
  let best = { angle: 0, score: 0 }
  for (const [reach, step] of PASSES) {
    const first = best.angle - reach
    for (let i = 0; i <= Math.round((2 * reach) / step); i++) {
      const angle = first + i * step
      const score = scoreOf(angle)
      if (score > best.score) best = { angle, score }
    }
  }
  const rippleAt = (degrees: number) =>
    profileAt(degrees).reduce((sum, count, i, all) => sum + (count - (all[i - 1] ?? 0)) ** 2, 0)
  const angle = Math.round(best.angle * 100) / 100
  const ripple = rippleAt(angle)
  const hasLines = ripple > LINES * Math.max(rippleAt(angle - ASIDE), rippleAt(angle + ASIDE))
  const sure = hasLines && Math.abs(angle) <= WIDEST && best.score > SURE * scoreOf(0)
  return { angle, sure, ripple }
}
