// Where the words of a text layer stand in the picture that shows them. Other programs lay text over a scan by places
// of their own: half a line too high, for a page of another size, or level where the paper lies crooked. So each word is
// looked for in the ink round its place: letters fill their lines as high as they are, and the spaces beside words, and
// the paper above small letters, are blank. What one word leaves open, those around it decide.
import { median } from '../../common/median'
import { findRules } from '../scans/ink-words'
import { advanceOf, widthOf } from '../scans/line-fit'
import { lumaOf } from '../scans/marks'
import type { PagePixels } from '../types'

type Spot = [x: number, y: number]

/** A word of the layer, in pixels of the picture. */
interface LayerWord {
  chars: string[]
  /** Where its baseline begins and ends. */
  from: Spot
  to: Spot
  /** A step of one pixel upwards, as the letters stand. */
  up: Spot
}

interface Displacement {
  /** How far a word's ink is from where the layer has it, in pixels. */
  by: Spot
  /** Whether that is more than text layers mostly are off. */
  isOff: boolean
  /** Whether there is ink like that of a word. */
  hasInk: boolean
}

/** From the baseline up, in ems: what only tall letters fill, what nearly all do, and what hangs. */
const [UPPER, MIDDLE, LOWER] = [
  [0.55, 0.7],
  [0.06, 0.46],
  [-0.19, -0.05]
]
const IS_TALL = /[\p{Lu}\p{N}bdfhklß&?!%$€£()[\]{}/\\|@]/u
const HANGS = /[gjpqyQ@()[\]{}|,;]/
const IS_SIGN = /^[^\p{L}\p{N}&?!%$€£()[\]{}/\\|@]$/u
const SPACE = 0.2

/** Ink that is expected in a part of a word, or that is not. */
interface Part {
  isInked: boolean
  /** Along the baseline and up from it, in pixels. */
  along: [from: number, to: number]
  up: [from: number, to: number]
}

/** How far words are looked for, in ems, and in how many steps an em is divided. */
const [ALONG, UP] = [1.5, 2]
const [STEPS_ALONG, STEPS_UP] = [6, 12]
/** All places at which a word is tried: so many steps along its line and up from it. */
const [MOST_ALONG, MOST_UP] = [ALONG * STEPS_ALONG, UP * STEPS_UP]
const [COLUMNS, ROWS] = [2 * MOST_ALONG + 1, 2 * MOST_UP + 1]
/** Where the layer has the word. */
const HERE = (COLUMNS * ROWS - 1) / 2
const stepsAt = (place: number): [along: number, up: number] => [
  (place % COLUMNS) - MOST_ALONG,
  Math.floor(place / COLUMNS) - MOST_UP
]
/** How much more ink the letters of any word have than the space round them, as a share of it. */
const LEAST_FIT = 0.1
/** A text layer that is off by no more steps than these lies on its ink as well as any. */
const NEARLY = { along: 2, up: 3 }

export function placesInPicture(picture: PagePixels, words: LayerWord[]): Displacement[] {
  if (!words.length) return []
  const ink = inkSums(picture)
  const sizes = words.map(emOf)
  const em = median(sizes)!
  const frames = words.map(frameOf)
  const byOf = (i: number, place: number): Spot => {
    const { along, up } = frames[i]
    const steps = stepsAt(place)
    const [x, y] = [(steps[0] * em) / STEPS_ALONG, (steps[1] * em) / STEPS_UP]
    return [x * along[0] + y * up[0], x * along[1] + y * up[1]]
  }
  const fits = words.map((word, i) => {
    const parts = partsOf(word, sizes[i])
    return Float32Array.from({ length: COLUMNS * ROWS }, (_, place) => {
      const [x, y] = byOf(i, place)
      return fitAt(ink, parts, word.from[0] + x, word.from[1] + y, frames[i])
    })
  })
  const around = words.map((_, i) => neighboursOf(i, words, frames, em))
  const places = settled(words, fits, around, em)
  return places.map((place, i) => {
    const [along, up] = stepsAt(place).map(Math.abs)
    return {
      by: byOf(i, place),
      hasInk: fits[i][place] > LEAST_FIT,
      isOff: along > NEARLY.along || up > NEARLY.up
    }
  })
}

/** Words with more letters count no more, and those with fewer say less. */
const [LONG, SHORT] = [16, 5]
/** How far the words around may be displaced otherwise, in steps, and how much they count: in the same line, and in others. */
const IN_LINE = { along: 1, up: 2, weight: 0.5 }
const IN_OTHERS = { along: 2, up: 6, weight: 0.3 }
/** What it costs to be displaced by an em, by an em more than the words around, and to where another word stands. */
const COSTS = { away: 0.03, apart: 0.2, above: 0.1 }
const ROUNDS = 3
const LEAST_GAIN = 0.05
/** A layer whose words fit so well where they are, beside their best places, is right. Figures may fit another row better. */
const RIGHT = 0.9
/** Words whose baselines are nearer than this, in ems, would stand in one place, if they share more than this. */
const [SAME_LINE, SHARED] = [0.6, 0.3]

/** In ems, but no more than one. */
const distance = (along: number, up: number) =>
  Math.min(1, Math.abs(along) / STEPS_ALONG + Math.abs(up) / STEPS_UP)

/** For each word its place. First the words around help to find it; then they must agree. */
function settled(
  words: LayerWord[],
  fits: Float32Array[],
  around: Neighbour[][],
  em: number
): number[] {
  // Points and dashes stand anywhere.
  const weights = words.map(({ chars }) =>
    Math.min(LONG, chars.filter(char => !IS_SIGN.test(char)).length)
  )
  const meanOf = (all: number[], some = [...all.keys()]) =>
    some.reduce((sum, i) => sum + weights[i] * all[i], 0) /
    some.reduce((sum, i) => sum + weights[i], 0)
  const fitsHere = fits.map(fit => bestNear(fit))
  const bestFits = fits.map(fit => fit[bestOf(fit)])
  if (meanOf(fitsHere) > RIGHT * meanOf(bestFits)) return words.map(() => HERE)
  const inLine = fits.map(fit => spread(fit, IN_LINE))
  const inOthers = fits.map(fit => spread(fit, IN_OTHERS))
  const places = words.map((_, i) => {
    const sum = fits[i].map(
      (fit, place) => weights[i] * (fit - COSTS.away * distance(...stepsAt(place)))
    )
    for (const { index, isInLine } of around[i]) {
      const fit = (isInLine ? inLine : inOthers)[index]
      const weight = (isInLine ? IN_LINE : IN_OTHERS).weight * weights[index]
      for (let place = 0; place < sum.length; place++) sum[place] += weight * fit[place]
    }
    return bestOf(sum)
  })
  for (let round = 0; round < ROUNDS; round++)
    for (const [i, word] of words.entries()) {
      const length = lengthOf(word)
      const others = around[i]
        .filter(({ index }) => weights[index])
        .map(other => ({ ...other, steps: stepsAt(places[other.index]) }))
      const costAt = (place: number) => {
        const [along, up] = stepsAt(place)
        let cost = COSTS.away * distance(along, up)
        for (const { isInLine, from, to, rise, steps } of others) {
          const [further, higher] = [steps[0] - along, steps[1] - up]
          cost += (COSTS.apart * (isInLine ? 2 : 1) * distance(further, higher)) / others.length
          if (Math.abs(rise + (higher * em) / STEPS_UP) > SAME_LINE * em) continue
          const shift = (further * em) / STEPS_ALONG
          const shared = Math.min(length, to + shift) - Math.max(0, from + shift)
          if (shared > SHARED * em) cost += (COSTS.above * shared) / length
        }
        return cost
      }
      const share = Math.min(1, weights[i] / SHORT)
      places[i] = bestOf(fits[i].map((fit, place) => share * fit - costAt(place)))
    }
  // Without a clear gain for a word and those around it, the layer is right.
  const gains = fits.map((fit, i) => fit[places[i]] - fit[HERE])
  return places.map((place, i) => {
    const near = [i, ...around[i].map(({ index }) => index)]
    return meanOf(gains, near) > LEAST_GAIN ? place : HERE
  })
}

/** The best fit about where the layer has a word. */
function bestNear(fit: Float32Array): number {
  let best = fit[HERE]
  for (let up = -NEARLY.up; up <= NEARLY.up; up++)
    for (let along = -NEARLY.along; along <= NEARLY.along; along++)
      best = Math.max(best, fit[HERE + up * COLUMNS + along])
  return best
}

function bestOf(values: Float32Array): number {
  let best = 0
  for (let i = 1; i < values.length; i++) if (values[i] > values[best]) best = i
  return best
}

interface Neighbour {
  index: number
  /** Where it begins and ends along the word's line, and how far up, in pixels from the word's beginning. */
  from: number
  to: number
  rise: number
  isInLine: boolean
}

const NEIGHBOURS = 10

type Frame = ReturnType<typeof frameOf>

/** The nearest words that run the same way. */
function neighboursOf(i: number, words: LayerWord[], frames: Frame[], em: number): Neighbour[] {
  const { along, up } = frames[i]
  const [x, y] = words[i].from
  const length = lengthOf(words[i])
  return words
    .flatMap((word, index) => {
      const other = frames[index].along
      if (index === i || other[0] !== along[0] || other[1] !== along[1]) return []
      const [dx, dy] = [word.from[0] - x, word.from[1] - y]
      const from = dx * along[0] + dy * along[1]
      const rise = dx * up[0] + dy * up[1]
      const to = from + lengthOf(word)
      const gap = Math.max(0, from - length, -to)
      return {
        index,
        from,
        to,
        rise,
        isInLine: Math.abs(rise) < 0.3 * em,
        distance: Math.hypot(gap, 3 * rise)
      }
    })
    .sort((a, b) => a.distance - b.distance)
    .slice(0, NEIGHBOURS)
}

const lengthOf = ({ from, to }: LayerWord) => Math.hypot(to[0] - from[0], to[1] - from[1])

const emOf = ({ chars, from, to }: LayerWord) =>
  Math.hypot(to[0] - from[0], to[1] - from[1]) / widthOf(chars)

/** The quarter turn in which a word runs, and by how much it leans from that. */
function frameOf({ from, to, up }: LayerWord) {
  const length = Math.hypot(to[0] - from[0], to[1] - from[1]) || 1
  const own: Spot = [(to[0] - from[0]) / length, (to[1] - from[1]) / length]
  const along: Spot = [Math.round(own[0]), Math.round(own[1])]
  return {
    along,
    up: [Math.round(up[0]), Math.round(up[1])] as Spot,
    lean: [own[0] - along[0], own[1] - along[1]] as Spot
  }
}

function partsOf({ chars, from, to }: LayerWord, em: number): Part[] {
  const length = Math.hypot(to[0] - from[0], to[1] - from[1])
  const parts: Part[] = []
  const add = (isInked: boolean, along: [number, number], [low, high]: number[]) => {
    const last = parts.findLast(({ up }) => up[0] === low * em)
    if (last?.isInked === isInked && Math.abs(last.along[1] - along[0]) < 0.01)
      last.along[1] = along[1]
    else parts.push({ isInked, along, up: [low * em, high * em] })
  }
  let x = 0
  add(false, [-SPACE * em, 0], MIDDLE)
  for (const char of chars) {
    const next = x + advanceOf(char) * em
    const span = (): [number, number] => [x, next]
    if (!IS_SIGN.test(char)) {
      add(IS_TALL.test(char), span(), UPPER)
      add(true, span(), MIDDLE)
      add(HANGS.test(char), span(), LOWER)
    } else add(false, span(), UPPER)
    x = next
  }
  add(false, [length, length + SPACE * em], MIDDLE)
  return parts
}

/** How much more ink lies where letters are than where they aren't. */
function fitAt(
  { sums, w, h }: InkSums,
  parts: Part[],
  x: number,
  y: number,
  { along, up, lean }: Frame
): number {
  let [inked, inkedSize, blank, blankSize] = [0, 0, 0, 0]
  for (const part of parts) {
    const middle = (part.along[0] + part.along[1]) / 2
    const [ox, oy] = [x + middle * lean[0], y + middle * lean[1]]
    const x1 = ox + part.along[0] * along[0] + part.up[0] * up[0]
    const y1 = oy + part.along[0] * along[1] + part.up[0] * up[1]
    const x2 = ox + part.along[1] * along[0] + part.up[1] * up[0]
    const y2 = oy + part.along[1] * along[1] + part.up[1] * up[1]
    const left = Math.max(0, Math.min(w, Math.round(Math.min(x1, x2))))
    const right = Math.max(0, Math.min(w, Math.round(Math.max(x1, x2))))
    const top = Math.max(0, Math.min(h, Math.round(Math.min(y1, y2))))
    const bottom = Math.max(0, Math.min(h, Math.round(Math.max(y1, y2))))
    const size = Math.abs((x2 - x1) * (y2 - y1))
    const row = w + 1
    const ink =
      sums[bottom * row + right] -
      sums[top * row + right] -
      sums[bottom * row + left] +
      sums[top * row + left]
    if (part.isInked) [inked, inkedSize] = [inked + ink, inkedSize + size]
    else [blank, blankSize] = [blank + ink, blankSize + size]
  }
  return inked / Math.max(1, inkedSize) - blank / Math.max(1, blankSize)
}

/** The best fit within so many steps of each place. */
function spread(fits: Float32Array, { along, up }: typeof IN_LINE): Float32Array {
  const beside = (
    all: Float32Array,
    place: number,
    at: number,
    most: number,
    step: number,
    count: number
  ) => {
    let best = Number.NEGATIVE_INFINITY
    for (let i = Math.max(-most, -at); i <= Math.min(most, count - 1 - at); i++)
      best = Math.max(best, all[place + i * step])
    return best
  }
  const wide = fits.map((_, place) => beside(fits, place, place % COLUMNS, along, 1, COLUMNS))
  return wide.map((_, place) => beside(wide, place, Math.floor(place / COLUMNS), up, COLUMNS, ROWS))
}

/** How much ink lies above and to the left of each pixel. */
interface InkSums {
  sums: Int32Array
  w: number
  h: number
}

/** Half the side of the square round a pixel that tells its paper, in pixels. */
const AROUND = 16
/** Ink differs from the mean tone around it by more than this, and by more than the tones around it mostly do. */
const LEAST_CONTRAST = 14
/** Straight lines that are longer are rules, in pixels. */
const RULE = 56

function inkSums(picture: PagePixels): InkSums {
  const { w, h } = picture
  const row = w + 1
  const [tones, squares] = [new Float64Array(row * (h + 1)), new Float64Array(row * (h + 1))]
  const luma = lumaOf(picture)
  for (let y = 0, at = 0; y < h; y++) {
    let [sum, square] = [0, 0]
    for (let x = 0; x < w; x++, at++) {
      sum += luma[at]
      square += luma[at] ** 2
      const to = (y + 1) * row + x + 1
      tones[to] = tones[to - row] + sum
      squares[to] = squares[to - row] + square
    }
  }
  const ink = new Uint8Array(w * h)
  for (let y = 0, at = 0; y < h; y++) {
    const [top, bottom] = [Math.max(0, y - AROUND) * row, Math.min(h, y + AROUND + 1) * row]
    for (let x = 0; x < w; x++, at++) {
      const [left, right] = [Math.max(0, x - AROUND), Math.min(w, x + AROUND + 1)]
      const size = ((bottom - top) / row) * (right - left)
      const meanOf = (all: Float64Array) =>
        (all[bottom + right] - all[top + right] - all[bottom + left] + all[top + left]) / size
      const mean = meanOf(tones)
      const deviation = Math.sqrt(Math.max(0, meanOf(squares) - mean * mean))
      if (Math.abs(luma[at] - mean) > Math.max(LEAST_CONTRAST, deviation)) ink[at] = 1
    }
  }
  for (const rule of findRules(ink, w, { across: RULE, down: RULE, thick: RULE }))
    for (let y = rule.y; y < rule.y + rule.h; y++)
      ink.fill(0, y * w + rule.x, y * w + rule.x + rule.w)
  const sums = new Int32Array(row * (h + 1))
  for (let y = 0, at = 0; y < h; y++)
    for (let x = 0, sum = 0; x < w; x++, at++) {
      sum += ink[at]
      sums[(y + 1) * row + x + 1] = sums[y * row + x + 1] + sum
    }
  return { sums, w, h }
}
