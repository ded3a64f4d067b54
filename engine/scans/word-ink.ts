// Which pixels of a page's picture are the letters of a scanned word, and what else is near them.
import type { PagePixels, Rect } from '../types'
import type { Stain } from './painting-out'

export type Color = [r: number, g: number, b: number]

export interface WordInk extends Stain {
  /** For each pixel of the stain how much of the full ink it has, from 0 to 255. */
  tones: Uint8Array
  near: Neighbour[]
  color: Color
  /** How much of something else lies in the word's box, as a share of its letters. */
  foreign: number
  /** The share of the paper round it that has another colour. */
  unevenness: number
  /** How much of its letters is their blurred edge, for each pixel of full ink. */
  softness: number
}

/** Other ink beside a word. */
interface Neighbour {
  pixels: number[]
  /** Whether it stands as close to the word as the letters to each other. */
  isClose: boolean
}

/** What ink beside a word may belong to it. */
interface Beside {
  /** The width of a space between letters, in pixels. */
  gap: number
  /** Whether the word runs up or down the page. */
  isUpright: boolean
  /** The least height, as a share of the word's. */
  least: number
}

/** How far round its box a word is looked at, as a share of the box's shorter side. */
const REACH = 0.5
/** The share of a word's box that is surely ink. */
const INK_SHARE = 0.06
/** How much of the way from the paper's colour to the ink's makes a pixel ink. */
const INK_FROM = 0.45
/** The least difference between ink and paper. */
const LEAST_CONTRAST = 40
/** The grain of paper: differences up to this, and up to this share of the contrast. */
const [GRAIN, GRAIN_SHARE] = [20, 0.2]
/** How much the paper's tone may change over a word. */
const SHADE = 8
/** A component with a smaller share in the box is a letter of another word. */
const LEAST_WITHIN = 0.7
/** The farthest pixels from the paper's colour: a scanner blurs the others. */
const FULL_DEPTH = 0.9
const DEEPER = 1.1

/** The space before a letter, as a share of the widest between the word's other letters. */
const SPACING = 1.1

/** What a pixel of the area round the word is. */
const [PAPER, INK, OTHER, LETTER] = [0, 1, 2, 3]

/** The part of the picture round a word. */
interface Area {
  left: number
  top: number
  w: number
  h: number
  /** The word's box in it. */
  from: [x: number, y: number]
  to: [x: number, y: number]
}

/** `box` is in pixels, and so is `blur`, how far ink runs into the paper. Null where there is nothing but paper. */
export function inkOfWord(
  image: PagePixels,
  box: Rect,
  { blur, ...beside }: { blur: number } & Beside
): WordInk | null {
  const area = areaRound(image, box)
  const { w, h, from, to } = area
  if (w < 3 || h < 3 || from[0] >= to[0] || from[1] >= to[1]) return null
  const paper = paperOf(image, area)
  const depths = depthsOf(image, area, paper)
  const depth = inkDepth(depths, area)
  if (depth < LEAST_CONTRAST) return null
  const kinds = depths.map(value => (value > INK_FROM * depth ? INK : PAPER))
  const grain = Math.max(GRAIN, GRAIN_SHARE * depth)
  const unevenness = unevennessOf(image, area, depths, kinds, grain)

  const isWithin = (at: number) => {
    const [x, y] = [at % w, Math.floor(at / w)]
    return x >= from[0] && x < to[0] && y >= from[1] && y < to[1]
  }
  const own: number[] = []
  const others: number[][] = []
  let foreign = 0
  for (let y = from[1]; y < to[1]; y++)
    for (let x = from[0]; x < to[0]; x++) {
      if (kinds[y * w + x] !== INK) continue
      const part = takePart(kinds, w, y * w + x)
      const within = part.filter(isWithin).length
      if (leavesArea(part, area) || within < LEAST_WITHIN * part.length) {
        foreign += within
        if (!leavesArea(part, area)) others.push(part)
      } else for (const at of part) own.push(at)
    }
  if (!own.length) return null
  for (const at of own) kinds[at] = LETTER
  const stain = stainOf(kinds, own, area, blur)
  // Half in the box, as the comma under the last digit is, they may belong to the word all the same.
  for (const part of others) for (const at of part) kinds[at] = INK
  const inPicture = (at: number) => (Math.floor(at / w) + area.top) * image.w + (at % w) + area.left
  const letters = own.map(inPicture)
  return {
    letters,
    stain: stain.map(inPicture),
    tones: Uint8Array.from(stain, at => Math.min(255, (255 * depths[at]) / depth)),
    near: neighbours(kinds, own, area, beside).map(it => ({
      ...it,
      pixels: it.pixels.map(inPicture)
    })),
    color: colorOf(
      image.data,
      letters.filter((_, i) => depths[own[i]] >= FULL_DEPTH * depth),
      paper
    ),
    foreign: foreign / own.length,
    unevenness,
    softness: softnessOf(stain, depths, depth)
  }
}

function areaRound(image: PagePixels, box: Rect): Area {
  const reach = Math.ceil(REACH * Math.min(box.w, box.h))
  const [x0, y0] = [Math.floor(box.x) - 1, Math.floor(box.y) - 1]
  const [x1, y1] = [Math.ceil(box.x + box.w) + 1, Math.ceil(box.y + box.h) + 1]
  const [left, top] = [Math.max(0, x0 - reach), Math.max(0, y0 - reach)]
  const [w, h] = [Math.min(image.w, x1 + reach) - left, Math.min(image.h, y1 + reach) - top]
  return {
    left,
    top,
    w,
    h,
    from: [Math.max(0, x0 - left), Math.max(0, y0 - top)],
    to: [Math.min(w, x1 - left), Math.min(h, y1 - top)]
  }
}

/** The median of each channel. */
function paperOf(image: PagePixels, { left, top, w, h }: Area): Color {
  return [0, 1, 2].map(channel => {
    const histogram = new Uint32Array(256)
    for (let y = top; y < top + h; y++) {
      const start = 4 * (y * image.w + left) + channel
      for (let at = start; at < start + 4 * w; at += 4) histogram[image.data[at]]++
    }
    let value = 0
    for (let rest = (w * h) / 2 - histogram[0]; rest > 0; rest -= histogram[value]) value++
    return value
  }) as Color
}

/** How far each pixel of the area is from the paper's colour. */
function depthsOf({ w: width, data }: PagePixels, { left, top, w, h }: Area, [r, g, b]: Color) {
  const depths = new Uint8Array(w * h)
  for (let y = 0, i = 0; y < h; y++)
    for (let x = 0, at = 4 * ((y + top) * width + left); x < w; x++, i++, at += 4)
      depths[i] = Math.max(
        Math.abs(data[at] - r),
        Math.abs(data[at + 1] - g),
        Math.abs(data[at + 2] - b)
      )
  return depths
}

function inkDepth(depths: Uint8Array, { w, from, to }: Area): number {
  const histogram = new Uint32Array(256)
  for (let y = from[1]; y < to[1]; y++)
    for (let x = from[0]; x < to[0]; x++) histogram[depths[y * w + x]]++
  let depth = 255
  let rest = INK_SHARE * (to[0] - from[0]) * (to[1] - from[1]) - histogram[255]
  for (; rest > 0; rest -= histogram[depth]) depth--
  return depth
}

/** The share of pixels that are neither paper nor ink nor its blurred edge; 1 for paper that changes. */
function unevennessOf(
  image: PagePixels,
  { left, top, w, h }: Area,
  depths: Uint8Array,
  kinds: Uint8Array,
  grain: number
): number {
  const edge = [1, 2, w - 1, w, w + 1, 2 * w]
  // Of each quarter of the area.
  const [counts, sums] = [new Uint32Array(4), new Float64Array(4)]
  let other = 0
  for (let y = 2; y < h - 2; y++)
    for (let x = 2, i = y * w + 2; x < w - 2; x++, i++) {
      if (kinds[i] || edge.some(step => kinds[i - step] || kinds[i + step])) continue
      const quarter = (2 * x < w ? 0 : 1) + (2 * y < h ? 0 : 2)
      const at = 4 * ((y + top) * image.w + x + left)
      counts[quarter]++
      sums[quarter] += image.data[at] + image.data[at + 1] + image.data[at + 2]
      if (depths[i] > grain) other++
    }
  const tones = [...sums].flatMap((sum, i) => (counts[i] > 0 ? sum / counts[i] / 3 : []))
  if (Math.max(...tones) - Math.min(...tones) > SHADE) return 1
  const paper = counts.reduce((sum, count) => sum + count)
  return paper ? other / paper : 0
}

/** The 8-connected component of ink round a pixel; it becomes other ink on the way. */
function takePart(kinds: Uint8Array, w: number, seed: number): number[] {
  const part = [seed]
  kinds[seed] = OTHER
  for (let next = 0; next < part.length; next++) {
    const x = part[next] % w
    for (const row of [-w, 0, w])
      for (let dx = x ? -1 : 0; dx <= (x < w - 1 ? 1 : 0); dx++) {
        const to = part[next] + row + dx
        if (kinds[to] !== INK) continue
        kinds[to] = OTHER
        part.push(to)
      }
  }
  return part
}

function leavesArea(part: number[], { w, h }: Area): boolean {
  return part.some(at => at % w === 0 || at % w === w - 1 || at < w || at >= w * (h - 1))
}

/** The letters and the pixels so near them, unless other ink is nearer still. */
function stainOf(kinds: Uint8Array, own: number[], { w, h }: Area, blur: number): number[] {
  const distances = new Uint8Array(w * h)
  const stain = [...own]
  for (const at of own) distances[at] = 1
  const touchesOther = (at: number) => [0, -1, 1, -w, w].some(step => kinds[at + step] === OTHER)
  for (let next = 0; next < stain.length && distances[stain[next]] <= blur; next++) {
    const at = stain[next]
    for (const step of [-1, 1, -w, w]) {
      const to = at + step
      const isBeyond = to < 0 || to >= w * h || Math.abs((to % w) - (at % w)) > 1
      if (isBeyond || distances[to] || touchesOther(to)) continue
      distances[to] = distances[at] + 1
      stain.push(to)
    }
  }
  return stain
}

/** From here on, as a share of the ink's depth, a pixel is edge, and from there on it is full ink. */
const [EDGE, FULL] = [0.25, 0.75]

function softnessOf(stain: number[], depths: Uint8Array, depth: number): number {
  const full = stain.filter(at => depths[at] >= FULL * depth).length
  const edge = stain.filter(at => depths[at] >= EDGE * depth).length - full
  return edge / Math.max(1, full)
}

/** The ink before and after the word that may be letters. */
function neighbours(
  kinds: Uint8Array,
  own: number[],
  { w, h }: Area,
  { gap, isUpright, least }: Beside
): Neighbour[] {
  // Along the line, and across it.
  const placeOf = (at: number) =>
    isUpright ? [Math.floor(at / w), at % w] : [at % w, Math.floor(at / w)]
  const [length, height] = isUpright ? [h, w] : [w, h]
  const spanOf = (part: number[], axis: 0 | 1) => {
    let [from, to] = [Number.POSITIVE_INFINITY, 0]
    for (const at of part) {
      const place = placeOf(at)[axis]
      from = Math.min(from, place)
      to = Math.max(to, place)
    }
    return [from, to]
  }
  const [from, to] = spanOf(own, 0)
  const [top, bottom] = spanOf(own, 1)
  const filled = new Uint8Array(length)
  for (const at of own) filled[placeOf(at)[0]] = 1
  const spaces = Array.from(filled.join('').matchAll(/(?<=1)0+(?=1)/g), ([space]) => space.length)
  const close = Math.max(gap, ...spaces.map(space => SPACING * space))

  const found: Neighbour[] = []
  for (let at = 0; at < kinds.length; at++) {
    if (kinds[at] !== INK) continue
    const across = placeOf(at)[1]
    if (across < top || across > bottom) continue
    const part = takePart(kinds, w, at)
    const [[left, right], [high, low]] = [spanOf(part, 0), spanOf(part, 1)]
    const isRule = high === 0 && low === height - 1
    if (isRule || low - high < least * (bottom - top)) continue
    found.push({ pixels: part, isClose: Math.max(left - to, from - right) <= close })
  }
  return found
}

/** The mean of these pixels, a little farther from the paper: even they are blurred with it. */
function colorOf(data: Uint8Array, pixels: number[], paper: Color): Color {
  return paper.map((value, channel) => {
    const mean = pixels.reduce((sum, at) => sum + data[4 * at + channel], 0) / pixels.length
    return Math.round(Math.min(255, Math.max(0, value + DEEPER * (mean - value))))
  }) as Color
}
