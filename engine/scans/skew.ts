// How crooked a page is, by projection profiles: along the angle of its lines of text, the lower ends of
// their strokes pile up in few rows. Photographs, bars and the edges of the paper have no such strokes.
import type { OpenDocument } from '../open-document'
import { render } from '../reading/rendering'
import { lumaOf } from './marks'
import { isTypeset } from './page-makeup'
import type { Samples } from './page-samples'

interface Skew {
  /** Degrees; positive when the lines fall to the right. */
  angle: number
  sure: boolean
}

const BORDER = 0.03
/** Ink differs so much from the mean luma of the square around it, which has this share of the longer side. */
const [INK, AROUND] = [20, 0.02]
/** Pale print differs so much. */
const PALE = 10
/** Strokes are at least so many pixels long, and at most this share of the longer side. */
const [SHORTEST, LONGEST] = [2, 0.02]
const FEWEST_STROKES = 150
/** How far a pass looks to either side of the best angle so far, in which steps, and with how many strokes. */
interface Pass {
  reach: number
  step: number
  /** How many rows of pixels are looked at together. */
  rows: number
  strokes: number
}

const ROUGH: Pass = { reach: 10, step: 0.25, rows: 3, strokes: 8000 }
const FINE: Pass[] = [
  { reach: 0.3, step: 0.1, rows: 1, strokes: 30_000 },
  { reach: 0.1, step: 0.02, rows: 1, strokes: 30_000 }
]
/** By this factor the best angle must beat 0°. */
const SURE = 1.04
/** A score that still rises this far out has no peak: it follows a shape, not lines of text. */
const WIDEST = 10.2
const UNSURE: Skew = { angle: 0, sure: false }

export function pageSkew(doc: OpenDocument, page: number): Skew {
  // A chart or a photo on such a page may slant, but the page doesn't.
  if (isTypeset(doc, page)) return UNSURE
  const { w, h } = doc.geo(page)
  const scale = Math.min(2, 1000 / Math.max(w, h))
  return skewOf(render(doc, page, { scale, forms: false }))
}

export function skewOf(image: Samples): Skew {
  return skewOfInk(inkOf(image), image)
}

/** `page` is what `inkOf` has found in a picture of this size. What slants less than `least` counts as level. */
export function skewOfInk(page: Uint8Array, { w, h }: Pick<Samples, 'w' | 'h'>, least = 0): Skew {
  const ink = new Uint8Array(w * h)
  const [borderX, borderY] = [Math.round(BORDER * w), Math.round(BORDER * h)]
  for (let y = borderY; y < h - borderY; y++) {
    for (let at = y * w + borderX; at < (y + 1) * w - borderX; at++) if (page[at] > 1) ink[at] = 1
  }
  const rows = roughly(strokesOf(ink, w, h, 1, w))
  // The lines of a page that was scanned sideways run down it.
  const columns = roughly(strokesOf(ink, h, w, w, 1))
  const isSideways = columns.lines > SIDEWAYS * rows.lines
  const rough = isSideways ? columns : rows
  if (Math.abs(rough.angle) < least - FINE.reduce((sum, { reach }) => sum + reach, 0)) return UNSURE
  const { angle, sure } = exactly(rough)
  return { angle: isSideways ? -angle || 0 : angle, sure }
}

/** 2 for what is darker than what lies around it: letters, also light ones on a dark band. 1 for pale print. */
export function inkOf({ w, h, data }: Samples): Uint8Array {
  const radius = Math.max(3, Math.round((AROUND * Math.max(w, h)) / 2))
  const luma = lumaOf({ w, h, data })
  /** Sums over all pixels above and to the left. */
  const sums = new Uint32Array((w + 1) * (h + 1))
  for (let y = 0, i = 0; y < h; y++)
    for (let x = 0, row = 0; x < w; x++, i++) {
      row += luma[i]
      sums[(y + 1) * (w + 1) + x + 1] = sums[y * (w + 1) + x + 1] + row
    }
  const ink = new Uint8Array(w * h)
  for (let y = 0; y < h; y++) {
    const [top, bottom] = [Math.max(0, y - radius) * (w + 1), Math.min(h, y + radius + 1) * (w + 1)]
    for (let x = 0; x < w; x++) {
      const [left, right] = [Math.max(0, x - radius), Math.min(w, x + radius + 1)]
      const sum = sums[bottom + right] - sums[bottom + left] - sums[top + right] + sums[top + left]
      const mean = sum / (((bottom - top) / (w + 1)) * (right - left))
      const darker = mean - luma[y * w + x]
      if (darker > PALE) ink[y * w + x] = darker > INK ? 2 : 1
    }
  }
  return ink
}

/** Where strokes end, from the middle of the picture: along its lines of pixels, and across them. */
interface Strokes {
  along: Float32Array
  across: Float32Array
  /** Which part of the page each is in. */
  part: Uint8Array
  size: number
}

/** Looks down each of `length` columns of `depth` pixels. */
function strokesOf(
  ink: Uint8Array,
  length: number,
  depth: number,
  step: number,
  down: number
): Strokes {
  const longest = Math.max(8, Math.round(LONGEST * Math.max(length, depth)))
  const size = Math.ceil(Math.hypot(length, depth)) + 4
  const most = Math.ceil((length * depth) / (SHORTEST + 1))
  const [along, across, part] = [
    new Float32Array(most),
    new Float32Array(most),
    new Uint8Array(most)
  ]
  let count = 0
  for (let x = 0; x < length; x++)
    for (let y = 0, run = 0, at = x * step; y < depth; y++, at += down) {
      if (ink[at]) run++
      else if (run) {
        if (run >= SHORTEST && run <= longest) {
          along[count] = x - length / 2
          part[count] = (along[count] / size + 0.5) * COLUMNS
          across[count++] = y - depth / 2
        }
        run = 0
      }
    }
  return { along: along.subarray(0, count), across, part, size }
}

/** Lines of text needn't go on in the next column, so the page is looked at in so many parts side by side. */
const COLUMNS = 4
/** By this factor the columns must look more like lines than the rows. */
const SIDEWAYS = 1.5
/** Lines of text lose their score by this factor when seen this many degrees aside; photographs don't. */
const [LINES, ASIDE] = [1.3, 3]
/** A single line that slants by so many degrees is a roof or a hill. */
const STEEP = 5

interface Rough {
  strokes: Strokes
  angle: number
  /** How much more the strokes pile up than they do aside. */
  lines: number
}

function roughly(strokes: Strokes): Rough {
  if (strokes.along.length < FEWEST_STROKES) return { strokes, angle: 0, lines: 0 }
  const angle = bestAngle(strokes, 0, ROUGH)
  return { strokes, angle, lines: losesAside(angle, at => scoreOf(strokes, at, ROUGH)) }
}

function exactly({ strokes, angle: rough }: Rough): Skew {
  if (strokes.along.length < FEWEST_STROKES) return UNSURE
  const angle = FINE.reduce((best, pass) => bestAngle(strokes, best, pass), rough)
  /** Without the longest line, which may be the edge of a roof. */
  const restOf = (degrees: number) =>
    squares(profileOf(strokes, degrees, ROUGH).toSorted().subarray(0, -COLUMNS))
  const isText = Math.abs(angle) < STEEP || losesAside(angle, restOf) > LINES
  const lines = losesAside(angle, at => scoreOf(strokes, at, ROUGH))
  const isLines = lines > LINES && isText && Math.abs(angle) <= WIDEST
  const finest = FINE.at(-1)!
  const sure = isLines && scoreOf(strokes, angle, finest) > SURE * scoreOf(strokes, 0, finest)
  return { angle: Math.round(angle * 100) / 100, sure }
}

function bestAngle(strokes: Strokes, middle: number, pass: Pass): number {
  let [angle, highest] = [middle, 0]
  for (let i = 0; i <= Math.round((2 * pass.reach) / pass.step); i++) {
    const degrees = middle - pass.reach + i * pass.step
    const score = scoreOf(strokes, degrees, pass)
    if (score > highest) [highest, angle] = [score, degrees]
  }
  return angle
}

const losesAside = (angle: number, scoreAt: (degrees: number) => number) =>
  scoreAt(angle) / Math.max(scoreAt(angle - ASIDE), scoreAt(angle + ASIDE))

const scoreOf = (strokes: Strokes, degrees: number, pass: Pass) =>
  squares(profileOf(strokes, degrees, pass))

function squares(counts: Float64Array): number {
  let sum = 0
  for (let i = 0; i < counts.length; i++) sum += counts[i] * counts[i]
  return sum
}

/** How many strokes end in each row of each part of the page. */
function profileOf({ along, across, part, size }: Strokes, degrees: number, pass: Pass) {
  const radians = (degrees * Math.PI) / 180
  const [cos, sin] = [Math.cos(radians) / pass.rows, Math.sin(radians) / pass.rows]
  const middle = size / pass.rows / 2 + 0.5
  const length = Math.ceil(size / pass.rows) + 1
  const bins = new Float64Array(COLUMNS * length)
  // An odd stride meets all parts of the letters.
  const stride = Math.floor(along.length / pass.strokes / 2) * 2 + 1
  for (let i = 0; i < along.length; i += stride)
    bins[part[i] * length + ((across[i] * cos - along[i] * sin + middle) | 0)]++
  return bins
}
