// Evening out the light of a scan: the shadow in a book's gutter, of a hand, or of a lamp that shines from one
// side. One white point for the whole page would turn what lies in the shadow black.
import type { Rect } from '../types'
import { channelsOf, type Samples } from './page-samples'
import { isOn, type Sheet } from './sheet'

/** The light is measured in so many areas on the longer side. */
const AREAS = 160
const LEAST_AREA_PX = 4
/** The share of an area's pixels that are darker than its paper; ink covers less. */
const BELOW_PAPER = 0.8
/** Print fills up to so many areas on both sides of one. */
const REACH = 2
/** What is darker shows no paper, and light of another tint is print. */
const [DARKEST_PAPER, SAME_TINT] = [24, 0.07]
/** Light changes softly: a step is an edge if it has so many times the change beside it. */
const SHARP = 4
/** Steps (of the logarithm) that don't matter, and the largest that light makes from area to area. */
const [FAINT, LARGEST] = [0.04, 0.5]
/** The least share of the areas that is looked at. */
const LEAST_PART = 0.004
/** So many steps into other tints, as a share of a square area's side, make a photograph. */
const RUNS_ON = 0.8
/** Weaker shadows do no harm. */
const LEAST_SHADOW = 0.07
/** Deep shadows are narrow: where this share of the paper is so dark, the picture itself fades. */
const DEEP = { share: 0.1, light: Math.log(0.25) }
/** So many rounds, each going a little beyond what it finds. */
const [ROUNDS, BEYOND] = [40, 1.8]

interface Areas {
  columns: number
  rows: number
  /** Logarithms of the paper's luma. */
  tones: Float32Array
  /** 1 where the paper can be seen. */
  isPaper: Uint8Array
  /** The shares of red and blue to green. */
  tints: Float32Array
}

/** How much brighter each area of a picture must get, row by row. */
interface Gains {
  columns: number
  rows: number
  gains: Float32Array
}

const WHOLE: Rect = { x: 0, y: 0, w: 1, h: 1 }

/** Brightens what lies in shadows, and darkens nothing; answers whether there were any. */
export function evenLight(image: Samples, sheet: Sheet | null = null): boolean {
  const gains = gainsFor(image, sheet)
  if (gains) brighten(image, gains)
  return !!gains
}

/** Null without shadows. A small picture shows them as well. */
export function gainsFor(image: Samples, sheet: Sheet | null = null): Gains | null {
  const areas = areasOf(image, sheet)
  const { columns, rows } = areas
  const gains = lightOn(areas)?.map(value => Math.exp(-value))
  return gains ? { columns, rows, gains } : null
}

/** `part` is what the picture shows of the one that the gains are for, in shares of that. */
export function brighten(image: Samples, { columns, rows, gains }: Gains, part = WHOLE): void {
  const { w, h, data } = image
  const channels = channelsOf(image)
  const colors = Math.min(3, channels)
  /** The area whose middle lies before this share of a side, and how far it is on the way to the next one, or beyond. */
  const placeOf = (share: number, areas: number) => {
    const at = share * areas - 0.5
    const before = Math.max(0, Math.min(areas - 2, Math.floor(at)))
    return { before, between: at - before }
  }
  const line = new Float64Array(columns + 1)
  const width = (part.w * columns) / w
  for (let y = 0; y < h; y++) {
    const { before, between } = placeOf(part.y + ((y + 0.5) / h) * part.h, rows)
    const after = Math.min(rows - 1, before + 1)
    for (let x = 0; x < columns; x++) {
      const gain = gains[before * columns + x]
      line[x] = gain + between * (gains[after * columns + x] - gain)
    }
    line[columns] = line[columns - 1]
    for (let x = 0; x < w; ) {
      const { before, between } = placeOf(part.x + ((x + 0.5) / w) * part.w, columns)
      // Up to the next area's middle.
      const end = before < columns - 2 ? Math.min(w, x + Math.ceil((1 - between) / width)) : w
      const step = (line[before + 1] - line[before]) * width
      let gain = line[before] + between * (line[before + 1] - line[before])
      for (const to = Math.max(x + 1, end); x < to; x++, gain += step) {
        if (gain <= 1) continue
        const at = (y * w + x) * channels
        for (let channel = at; channel < at + colors; channel++)
          data[channel] = Math.min(255, data[channel] * gain + 0.5)
      }
    }
  }
}

/** The logarithm of the light on each area, where 0 is lit; null if it is even. */
function lightOn(areas: Areas): Float32Array | null {
  const { columns, tones, isPaper } = areas
  const lit = quantileOf(among(tones, isPaper), 0.9)
  if (!tones.some((tone, i) => isPaper[i] && tone < lit - LEAST_SHADOW)) return null
  const sheets = softAreas(areas)
  if (!sheets.length) return null
  const isFound = new Uint8Array(tones.length)
  const light = new Float32Array(tones.length)
  const follow = (areas: number[]) => {
    for (const i of areas) {
      isFound[i] = 1
      light[i] = Math.min(0, tones[i] - lit)
    }
  }
  // Paper is the largest area whose tone changes softly. Others may be photographs and panels, unless they
  // are as light as paper would be there.
  const [largest, ...others] = sheets.toSorted((a, b) => b.length - a.length)
  follow(largest)
  if (!light.some(value => value < -LEAST_SHADOW)) return null
  const followed = Float32Array.from(largest, i => light[i])
  if (quantileOf(followed, DEEP.share) < DEEP.light) return null
  fillIn(light, isFound, columns)
  const isLit = (areas: number[]) => {
    const off = Float32Array.from(areas, i => Math.abs(tones[i] - lit - light[i]))
    return quantileOf(off, 0.5) < LEAST_SHADOW
  }
  const more = others.filter(isLit)
  for (const areas of more) follow(areas)
  if (more.length) fillIn(light, isFound, columns)
  return light
}

/** The parts of the sheet in which the tone changes softly, if at all. */
function softAreas({ tones, isPaper, tints, columns, rows }: Areas): number[][] {
  const [right, below] = [
    softSteps(tones, columns, 1, rows, columns),
    softSteps(tones, rows, columns, columns, 1)
  ]
  /** Whether the tint is another one soon, without an edge. */
  const isDrift = (i: number, next: number) =>
    tones[next] > Math.log(2 * DARKEST_PAPER) &&
    [0, 1].every(k => Math.abs(tints[2 * i + k] - tints[2 * next + k]) < SAME_TINT / 3)
  const left = Uint8Array.from(isPaper)
  const parts: number[][] = []
  for (let seed = 0; seed < left.length; seed++) {
    if (!left[seed]) continue
    const part = [seed]
    left[seed] = 0
    let tinted = 0
    // It grows while it is walked.
    for (const i of part) {
      const beside = [
        right[i] ? i + 1 : -1,
        i % columns && right[i - 1] ? i - 1 : -1,
        below[i] ? i + columns : -1,
        i >= columns && below[i - columns] ? i - columns : -1
      ]
      for (const next of beside)
        if (next >= 0 && left[next]) {
          left[next] = 0
          part.push(next)
        } else if (next >= 0 && !isPaper[next] && isDrift(i, next)) tinted++
    }
    // Where paper ends there is an edge. Photographs run on in other tints.
    const isSheet = tinted < RUNS_ON * Math.sqrt(part.length)
    if (isSheet && part.length >= LEAST_PART * tones.length) parts.push(part)
  }
  return parts
}

/** The values of the chosen areas, which have one every `step`. */
function among(values: Float32Array, isChosen: Uint8Array, step = 1, first = 0): Float32Array {
  const found = new Float32Array(isChosen.length)
  let count = 0
  for (let i = 0; i < isChosen.length; i++)
    if (isChosen[i]) found[count++] = values[first + i * step]
  return found.subarray(0, count)
}

function quantileOf(values: Float32Array, share: number): number {
  return values.toSorted()[Math.floor(share * (values.length - 1))] ?? 0
}

/** 1 where the tone changes softly, if at all, to the next area of a line. */
function softSteps(
  tones: Float32Array,
  length: number,
  step: number,
  lines: number,
  toNext: number
) {
  const found = new Uint8Array(tones.length)
  const line = new Float32Array(length - 1)
  const size = (i: number) => Math.abs(line[Math.max(0, Math.min(length - 2, i))])
  /** Whether an edge lies in so many steps from this one. */
  const isEdge = (i: number, steps: number) => {
    let change = 0
    for (let k = 0; k < steps; k++) change += size(i + k)
    return change > FAINT && change > SHARP * Math.max(size(i - 1), size(i + steps))
  }
  const hasEdge = (i: number) =>
    isEdge(i, 2) || isEdge(i - 1, 2) || isEdge(i, 3) || isEdge(i - 1, 3) || isEdge(i - 2, 3)
  for (let k = 0; k < lines; k++) {
    const first = k * toNext
    for (let i = 0; i < length - 1; i++)
      line[i] = tones[first + (i + 1) * step] - tones[first + i * step]
    for (let i = 0; i < length - 1; i++)
      if (size(i) < LARGEST && !hasEdge(i)) found[first + i * step] = 1
  }
  return found
}

/** The light runs on smoothly under print. */
function fillIn(light: Float32Array, isFound: Uint8Array, columns: number): void {
  const rest = Array.from(light.keys()).filter(i => !isFound[i])
  const isInside = (i: number, next: number) =>
    next >= 0 &&
    next < light.length &&
    (Math.abs(next - i) > 1 || Math.floor(next / columns) === Math.floor(i / columns))
  for (let round = 0; round < ROUNDS; round++)
    for (const i of rest) {
      let [sum, count] = [0, 0]
      for (const next of [i - 1, i + 1, i - columns, i + columns])
        if (isInside(i, next)) {
          sum += light[next]
          count++
        }
      light[i] = Math.min(0, light[i] + BEYOND * (sum / count - light[i]))
    }
}

/** Every second pixel of every second row will do. */
function areasOf(image: Samples, sheet: Sheet | null): Areas {
  const { w, h, data } = image
  const channels = channelsOf(image)
  const [toGreen, toBlue] = channels === 1 ? [0, 0] : [1, 2]
  const size = Math.max(LEAST_AREA_PX, Math.max(w, h) / AREAS)
  const [columns, rows] = [Math.ceil(w / size), Math.ceil(h / size)]
  const count = columns * rows
  const tones = new Float32Array(count)
  const tints = new Float32Array(2 * count)
  const isPaper = new Uint8Array(count).fill(1)
  const columnOf = Uint16Array.from({ length: w }, (_, x) => Math.floor((x * columns) / w))
  /** How many pixels of a line are looked at in each. */
  const across = new Uint32Array(columns)
  for (let x = 0; x < w; x += 2) across[columnOf[x]]++
  const [histograms, sums] = [new Uint32Array(256 * columns), new Float64Array(3 * columns)]
  for (let row = 0; row < rows; row++) {
    histograms.fill(0)
    sums.fill(0)
    const end = Math.min(h, Math.floor(((row + 1) * h) / rows))
    const start = Math.floor((row * h) / rows)
    for (let y = start; y < end; y += 2)
      for (let x = 0, at = channels * y * w; x < w; x += 2, at += 2 * channels) {
        const column = columnOf[x]
        if (sheet && !isOn(sheet, x, y)) isPaper[row * columns + column] = 0
        const red = data[at]
        const green = data[at + toGreen]
        const blue = data[at + toBlue]
        histograms[256 * column + (((299 * red + 587 * green + 114 * blue) / 1000) | 0)]++
        sums[3 * column] += red
        sums[3 * column + 1] += green
        sums[3 * column + 2] += blue
      }
    const lines = Math.ceil((end - start) / 2)
    for (let column = 0; column < columns; column++) {
      const area = row * columns + column
      tones[area] = paperIn(histograms, 256 * column, across[column] * lines)
      const green = sums[3 * column + 1] + 1
      tints[2 * area] = sums[3 * column] / green
      tints[2 * area + 1] = sums[3 * column + 2] / green
    }
  }
  const closed = withoutPrint(tones, isPaper, columns, rows)
  const lightest = quantileOf(among(closed, isPaper), 0.8)
  const isLight = isPaper.map((paper, i) => (closed[i] >= lightest ? paper : 0))
  const usual = [0, 1].map(k => quantileOf(among(tints, isLight, 2, k), 0.5))
  for (let i = 0; i < count; i++) {
    const off = Math.max(Math.abs(tints[2 * i] - usual[0]), Math.abs(tints[2 * i + 1] - usual[1]))
    if (closed[i] < DARKEST_PAPER || off > SAME_TINT) isPaper[i] = 0
  }
  return {
    columns,
    rows,
    tones: closed.map(tone => Math.log(Math.max(1, tone))),
    isPaper,
    tints
  }
}

/** The tone that this share of an area's pixels doesn't exceed: paper is light, so it is near the end. */
function paperIn(histograms: Uint32Array, from: number, pixels: number): number {
  let lighter = (1 - BELOW_PAPER) * pixels
  let tone = 255
  while (tone > 0 && histograms[from + tone] <= lighter) lighter -= histograms[from + tone--]
  return tone
}

/** A morphological closing: print narrower than its reach takes the tone of the paper around it. */
function withoutPrint(tones: Float32Array, isPaper: Uint8Array, columns: number, rows: number) {
  // With a margin, or shadows along the picture's edges would be taken for print.
  const [width, height] = [columns + 2 * REACH, rows + 2 * REACH]
  const placeOf = (i: number) => (Math.floor(i / columns) + REACH) * width + (i % columns) + REACH
  let closed = new Float32Array(width * height)
  for (let i = 0; i < tones.length; i++) if (isPaper[i]) closed[placeOf(i)] = tones[i]
  for (const isLightest of [true, false])
    closed = spread(spread(closed, width, 1, isLightest), height, width, isLightest)
  return tones.map((_, i) => closed[placeOf(i)])
}

/** Gives each area the lightest tone of those around it in its line, or the darkest. */
function spread(from: Float32Array, length: number, step: number, isLightest: boolean) {
  const to = new Float32Array(from.length)
  for (let i = 0; i < from.length; i++) {
    const place = Math.floor(i / step) % length
    const end = i + Math.min(REACH, length - 1 - place) * step
    let tone = from[i]
    for (let at = i - Math.min(REACH, place) * step; at <= end; at += step)
      if (from[at] > tone === isLightest) tone = from[at]
    to[i] = tone
  }
  return to
}
