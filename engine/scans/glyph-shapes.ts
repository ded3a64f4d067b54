// Reading a scan's figures by their own print: each page shows what its digits look like, and whatever is
// set in the same type must look the same. All is done on a raster whose digits are equally high.
import { groupBy } from '../../common/group-by'
import { median } from '../../common/median'
import type { Rect } from '../types'
import type { InkMap } from './ink-words'

/** The feet of a word's characters: at `base` in the column `x`, and lower by `slope` for each pixel. */
export interface Footing {
  x: number
  base: number
  slope: number
}

/** One character as it was recognised, and its ink. */
export interface Sample {
  char: string
  ink: Rect
  footing: Footing
}

/** What a character looks like, column by column. */
interface Glyph {
  char: string
  w: number
  cells: Float32Array
  /** The sum of the squares of its cells. */
  mass: number
  /** How far the most similar other glyph is away. */
  apart: number
}

interface Typeface {
  glyphs: Glyph[]
  /** Cells for each pixel. */
  scale: number
}

export interface Reading {
  text: string
  /** How far its least sure character is from its kind, as a share of how far it is from any other. */
  doubt: number
  /** The most ink, in cells, that stands where no character has any, or is missing where one has. */
  odd: number
}

/** Cells: the height of a digit, the rows above it, and all rows. */
const DIGIT = 16
const ABOVE = 5
const ROWS = ABOVE + DIGIT + 6
/** Columns before and after a word. */
const MARGIN = 3
/** How many columns a character may reach over the one before it. */
const OVERLAP = 3
/** How near the middles of two characters may be, as a share of both widths. */
const NEXT = 0.3
/** What a character must explain at least, as a share of its own ink; points differ more, and have fewer cells. */
const LEAST_FIT = { letter: 0.45, point: 0.25, cells: 12 }
/** Every further character has to explain so many cells of ink. */
const COST = 1
/** So many samples of a character are enough. */
const ENOUGH = 30
/** Two characters that differ less, as a share of their ink, are one, misread. */
const SAME = { digits: 0.1, signs: 0.25 }
/** The columns in which odd ink is summed up, and the ink up to which a cell counts as paper. */
const [PLACE, PAPER] = [4, 0.15]
/** So little odd ink is the scanner's. */
const CLEAN = 1.5
/** So little is no reason to look further, if the first reading says the same: for other places, and for other signs. */
const AGREES = { places: 2.5, signs: 6 }
/**
 * In heights of a digit, where a minus stands; how many rows it fills, the cells of ink that it has at least, and the
 * share that lies elsewhere.
 */
const MINUS = { from: 0.15, to: 0.7, rows: 5, ink: 2.5, others: 0.15 }
/** How much nearer to its own kind than to any other a character is that needs no comparing. */
const NEAR = 0.2

/** Column after column, from a place in pixels. */
function stripOf(map: InkMap, from: number, columns: number, footing: Footing, scale: number) {
  const { luma, inkOf, w, h } = map
  const cells = new Float32Array(columns * ROWS)
  for (let column = 0, to = 0; column < columns; column++) {
    const px = from + (column + 0.5) / scale - 0.5
    const left = Math.floor(px)
    const dx = px - left
    const top = footing.base + (px - footing.x) * footing.slope - 0.5
    if (left < 0 || left + 1 >= w) {
      to += ROWS
      continue
    }
    for (let row = 0; row < ROWS; row++, to++) {
      const py = top + (row + 0.5 - ABOVE - DIGIT) / scale
      const y = Math.floor(py)
      if (y < 0 || y + 1 >= h) continue
      const dy = py - y
      const at = y * w + left
      const upper = inkOf[luma[at]] * (1 - dx) + inkOf[luma[at + 1]] * dx
      const lower = inkOf[luma[at + w]] * (1 - dx) + inkOf[luma[at + w + 1]] * dx
      cells[to] = upper * (1 - dy) + lower * dy
    }
  }
  return cells
}

/** `digit` is the height of digits in pixels. */
export function typefaceOf(map: InkMap, samples: Sample[], digit: number): Typeface {
  const scale = DIGIT / digit
  const kinds = [...groupBy(samples, ({ char }) => char)].sort((a, b) => b[1].length - a[1].length)
  const glyphs: Glyph[] = []
  for (const [char, own] of kinds) {
    const w = Math.round(median(own.map(({ ink }) => ink.w))! * scale) + 2
    const strips = own
      .slice(0, ENOUGH)
      .map(({ ink, footing }) => stripOf(map, ink.x + (ink.w - w / scale) / 2, w, footing, scale))
    const cells = usualOf(strips)
    const mass = cells.reduce((sum, ink) => sum + ink * ink, 0)
    const glyph = { char, w, cells, mass, apart: Number.POSITIVE_INFINITY }
    const others = glyphs.map(other => ({ other, apart: distance(glyph, other) }))
    // What is often misread as another character must not become that one's look.
    const isDigit = (text: string) => /\d/.test(text)
    const isMisread = ({ other, apart }: (typeof others)[number]) =>
      apart < (isDigit(char + other.char) ? SAME.digits : SAME.signs) * Math.max(mass, other.mass)
    if (others.some(isMisread)) continue
    for (const { other, apart } of others) {
      glyph.apart = Math.min(glyph.apart, apart)
      other.apart = Math.min(other.apart, apart)
    }
    glyphs.push(glyph)
  }
  return { glyphs, scale }
}

/** The mean without the strips that are far from it. */
function usualOf(strips: Float32Array[]): Float32Array {
  let mean = meanOf(strips)
  for (let round = 0; round < 2 && strips.length > 2; round++) {
    const away = strips.map(strip => strip.reduce((sum, ink, i) => sum + (ink - mean[i]) ** 2, 0))
    const limit = 2 * median(away)!
    mean = meanOf(strips.filter((_, i) => away[i] <= limit))
  }
  return mean
}

function meanOf(strips: Float32Array[]): Float32Array {
  const mean = new Float32Array(strips[0].length)
  for (const strip of strips) for (let i = 0; i < mean.length; i++) mean[i] += strip[i]
  return mean.map(sum => sum / strips.length)
}

/** Squared, where they are laid on each other so that they differ least. */
function distance(a: Glyph, b: Glyph): number {
  const middle = Math.round((a.w - b.w) / 2)
  const shared = [-2, -1, 0, 1, 2].map(shift => sharedInk(a.cells, middle + shift, b))
  return a.mass + b.mass - 2 * Math.max(...shared)
}

/** How much ink a strip and a glyph have in common, if the glyph begins at this column. */
function sharedInk(strip: Float32Array, column: number, { cells }: Glyph): number {
  const start = column * ROWS
  const end = Math.min(cells.length, strip.length - start)
  let i = Math.max(0, -start)
  // Three sums side by side: the processor needn't wait for each addition. Columns have 27 rows.
  let [a, b, c] = [0, 0, 0]
  for (; i < end; i += 3) {
    a += strip[start + i] * cells[i]
    b += strip[start + i + 1] * cells[i + 1]
    c += strip[start + i + 2] * cells[i + 2]
  }
  return a + b + c
}

const leastFit = ({ mass }: Glyph) =>
  mass * (mass < LEAST_FIT.cells ? LEAST_FIT.point : LEAST_FIT.letter)

interface Placed {
  glyph: number
  column: number
  doubt: number
}

/** What a word's ink says. `signs` are the boxes of its marks, and `guess` is what was read before. */
export function readGlyphs(
  map: InkMap,
  { glyphs, scale }: Typeface,
  signs: Rect[],
  footing: Footing,
  guess: string
): Reading {
  const from = signs[0].x - MARGIN / scale
  const end = Math.max(...signs.map(({ x, w }) => x + w))
  const columns = Math.ceil((end - from) * scale) + MARGIN
  const widest = Math.max(...glyphs.map(({ w }) => w))
  // Mostly each mark is a character.
  const isApart = signs.every(({ w }) => w * scale < widest + 1)
  const chars = [...guess]
  const likely = chars.length === signs.length ? chars : []
  const bySigns = () =>
    signs.map(({ x, w }, i): Placed => {
      const glyph = Math.max(
        0,
        glyphs.findIndex(({ char }) => char === likely[i])
      )
      const column = Math.round((x + w / 2 - from) * scale - glyphs[glyph].w / 2)
      return { glyph, column, doubt: 0 }
    })
  const strips = new Map<number, Float32Array>()
  let best: Reading | undefined
  for (const way of isApart ? [bySigns, bestPlaces] : [bestPlaces]) {
    if (best?.text === guess && best.odd < AGREES.signs) return best
    for (const step of [0, -0.5, 0.5]) {
      const own = { ...footing, base: footing.base + step }
      const cells = strips.get(step) ?? stripOf(map, from, columns, own, scale)
      strips.set(step, cells)
      const reading = refined(cells, way(cells, columns, glyphs), glyphs)
      if (!best || reading.odd < best.odd) best = reading
      if (best.odd < CLEAN || (best.text === guess && best.odd < AGREES.places)) return best
    }
  }
  return best!
}

/** The row of glyphs that leaves the least ink unexplained. */
function bestPlaces(cells: Float32Array, columns: number, glyphs: Glyph[]): Placed[] {
  const costs = new Float64Array(columns + OVERLAP + 1).fill(Number.POSITIVE_INFINITY)
  const steps: (Placed & { before: number })[] = []
  /** For each column the last step on the way there, and whether a glyph ends in it. */
  const last = new Int32Array(costs.length).fill(-1)
  const isEnd = new Uint8Array(costs.length)
  const ink = new Float32Array(costs.length)
  for (let i = 0; i < cells.length; i++) ink[(i / ROWS) | 0] += cells[i] ** 2
  costs[0] = 0
  for (let x = 0; x < columns; x++) {
    if (costs[x] <= costs[x + 1]) {
      costs[x + 1] = costs[x]
      last[x + 1] = last[x]
      isEnd[x + 1] = 0
    }
    // A glyph begins where ink does, or where another one has ended.
    const isBlank = ink[x + 1] + ink[x + 2] < 0.05
    if (isBlank || (x && !isEnd[x] && ink[x] > 1)) continue
    for (const [i, glyph] of glyphs.entries()) {
      const fit = glyph.mass - 2 * sharedInk(cells, x, glyph)
      if (fit > -leastFit(glyph)) continue
      for (let lap = 0; lap <= OVERLAP; lap++) {
        const next = x + glyph.w - lap
        const cost = costs[x] + fit + COST
        if (next <= x || next >= costs.length || cost >= costs[next]) continue
        costs[next] = cost
        last[next] = steps.push({ glyph: i, column: x, doubt: 0, before: last[x] }) - 1
        isEnd[next] = 1
      }
    }
  }
  let end = columns
  for (let x = columns; x < costs.length; x++) if (costs[x] < costs[end]) end = x
  const placed: Placed[] = []
  for (let at = last[end]; at >= 0; at = steps[at].before) placed.unshift(steps[at])
  return placed
}

/** Each glyph is compared with all others at its place, now that its neighbours are known. */
function refined(cells: Float32Array, placed: Placed[], glyphs: Glyph[]): Reading {
  /** The ink that isn't explained yet. */
  const rest = cells.slice()
  const put = ({ glyph, column }: Placed, sign: number) => {
    const own = glyphs[glyph].cells
    const start = column * ROWS
    const end = Math.min(own.length, rest.length - start)
    for (let i = Math.max(0, -start); i < end; i++) rest[start + i] += sign * own[i]
  }
  for (const one of placed) put(one, -1)
  const nearest = (i: number, middle: number): Placed & { fit: number } => {
    const glyph = glyphs[i]
    const first = Math.round(middle - glyph.w / 2) - 1
    const fits = [0, 1, 2].map(shift => glyph.mass - 2 * sharedInk(rest, first + shift, glyph))
    const fit = Math.min(...fits)
    return { glyph: i, column: first + fits.indexOf(fit), doubt: 0, fit }
  }
  /** Null where nothing is left to explain. */
  const judged = ({ glyph: i, column }: Placed): Placed | null => {
    const glyph = glyphs[i]
    const middle = column + glyph.w / 2
    const own = nearest(i, middle)
    const away = Math.max(0, own.fit + inkIn(rest, own.column, glyph.w))
    if (away < NEAR * glyph.apart) return { ...own, doubt: away / glyph.apart }
    const [best, next] = glyphs.map((_, k) => nearest(k, middle)).sort((a, b) => a.fit - b.fit)
    if (best.fit > -leastFit(glyphs[best.glyph])) return null
    const ink = inkIn(rest, best.column, glyphs[best.glyph].w)
    return { ...best, doubt: next ? Math.max(0, best.fit + ink) / Math.max(1, next.fit + ink) : 0 }
  }
  /** Whether two signs would stand in one place. */
  const collides = (one: Placed, other: Placed) => {
    const [a, b] = [glyphs[one.glyph].w, glyphs[other.glyph].w]
    return Math.abs(one.column + a / 2 - other.column - b / 2) < NEXT * (a + b)
  }
  let sure = placed
  for (let round = 0; round < 2; round++) {
    const next = new Map<Placed, Placed | null>()
    // Small signs first: what a neighbour explains as well is no sign of its own.
    for (const one of sure.toSorted((a, b) => glyphs[a.glyph].mass - glyphs[b.glyph].mass)) {
      put(one, 1)
      const found = judged(one)
      next.set(one, found)
      if (found) put(found, -1)
    }
    sure = sure.flatMap(one => next.get(one) ?? [])
    for (const one of sure.toSorted((a, b) => glyphs[a.glyph].mass - glyphs[b.glyph].mass))
      if (sure.some(other => other !== one && collides(one, other))) {
        put(one, 1)
        sure = sure.filter(other => other !== one)
      }
  }
  const text = sure.map(({ glyph }) => glyphs[glyph].char).join('')
  const hasMinus = /^\d/.test(text) && takeMinus(rest, sure[0].column)
  return {
    text: hasMinus ? `-${text}` : text,
    doubt: Math.max(...sure.map(({ doubt }) => doubt)),
    odd: oddInk(cells, rest)
  }
}

/** Takes a flat stroke before the first digit away: a page's only minus may touch its figure, and was never read. */
function takeMinus(rest: Float32Array, end: number): boolean {
  const inks = new Float32Array(ROWS)
  for (let i = 0; i < Math.min(rest.length, end * ROWS); i++)
    inks[i % ROWS] += Math.max(0, rest[i]) ** 2
  const sumOf = (from: number, to: number) =>
    inks.subarray(from, to).reduce((sum, ink) => sum + ink, 0)
  const [first, last] = [MINUS.to, MINUS.from].map(at => Math.round(ABOVE + (1 - at) * DIGIT))
  // A plus is higher.
  const places = Array.from({ length: last - first - MINUS.rows + 1 }, (_, i) => first + i)
  const stroke = Math.max(...places.map(row => sumOf(row, row + MINUS.rows)))
  const others = sumOf(0, ROWS) - stroke
  if (stroke < MINUS.ink || others > MINUS.others * stroke) return false
  rest.fill(0, 0, end * ROWS)
  return true
}

function inkIn(cells: Float32Array, column: number, columns: number): number {
  let sum = 0
  const end = Math.min(cells.length, (column + columns) * ROWS)
  for (let i = Math.max(0, column * ROWS); i < end; i++) sum += cells[i] ** 2
  return sum
}

/** Strokes may be thicker or thinner than usual, but each has its place. */
function oddInk(cells: Float32Array, rest: Float32Array): number {
  const columns = new Float32Array(cells.length / ROWS)
  for (let i = 0; i < cells.length; i++)
    if (rest[i] > 0 ? cells[i] - rest[i] < PAPER : cells[i] < PAPER)
      columns[(i / ROWS) | 0] += rest[i] ** 2
  let most = 0
  for (let x = 0; x + PLACE <= columns.length; x++) {
    let sum = 0
    for (let i = x; i < x + PLACE; i++) sum += columns[i]
    most = Math.max(most, sum)
  }
  return most
}
