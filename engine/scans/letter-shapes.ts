// Cutting the ink of scanned words into letters, and their shapes in a form that can be compared:
// whatever the size, the slant and the direction of the line.
import type { ClusterInk } from '../text/text'

/** A line's direction on the page. */
export interface Direction {
  cos: number
  sin: number
}

export interface Canvas {
  w: number
  h: number
  /** Pixels for each point. */
  scale: number
}

/** Where a word stands: along its line and across it, in points. */
export interface Placement {
  line: Direction
  from: number
  to: number
  base: number
  size: number
  isSlanted: boolean
}

/** A letter's ink about its centre, and after that where it stands and how far it reaches. */
export type Shape = Float32Array

/** Ink on a raster that lies along the line, from 0 to 1. */
interface Strip {
  w: number
  cells: Float32Array
}

/** Connected ink, and the columns of the strip that it covers. */
interface Part {
  cells: number[]
  left: number
  right: number
}

/** Which letters a part shows. */
type Share = [first: number, count: number]

/** The raster: cells for each em, rows above the baseline, and all rows. */
const [CELLS, ABOVE, ROWS] = [24, 23, 31]
/** The slope of slanted letters. */
export const SLANT = 0.22
/** From here on a cell is ink. In blurred words only the darkest cells are not the blur between letters. */
const INK = [0.25, 0.4, 0.55, 0.7]
/** The blurred edge of a letter. */
const EDGE = 0.03
/** So few cells are dirt. */
const SPECK = 2
/** How many letters in a row may touch each other. */
const TOUCHING = 5
/** What it costs that two letters touch, or that one is broken, in squared ems of misplaced width. */
const ODD = 0.01
/** Signs whose parts stand beside each other. */
const WIDE = /["%‰“”„«»…½¼¾]/
/** Figures whose signs are all of one piece: a point under the arm of a 7 is not a part of it. */
const IN_ONE_PIECE = /^[\d.,+\-–−/()#$€£']+$/
/** A dot or an accent lies over so much of its letter, or its letter under so much of it. */
const OVER = 0.7
/** The most cells that a point is wide and high. */
const POINT = 6
/** How far a cut may be from its expected place, in cells, and what a cell away costs beside one of ink. */
const [DRIFT, DRIFT_COST] = [8, 0.02]
/** The cells of a shape's side. */
const SIDE = 26
/** How much more its place and its reach count than its cells do, by em. */
const PLACE = 3

/**
 * The shapes of a word's letters, which a typeface would set at `inks`; null if they can't be told
 * apart, or if there is ink that isn't theirs. `tones` is the page with nothing but the word on it.
 */
export function shapesOf(
  tones: Uint8Array,
  canvas: Canvas,
  place: Placement,
  inks: ClusterInk[]
): Shape[] | null {
  const strip = stripOf(tones, canvas, place)
  const owners = ownersOf(strip, inks)
  const shapes = owners && inks.map((_, i) => shapeOf(strip, owners, i + 1))
  return shapes?.every(shape => !!shape) ? shapes : null
}

/** The shape of a character that stands alone. */
export function wholeShape(tones: Uint8Array, canvas: Canvas, place: Placement): Shape | null {
  const strip = stripOf(tones, canvas, place)
  return shapeOf(strip, new Uint8Array(strip.cells.length).fill(1), 1)
}

function stripOf(
  tones: Uint8Array,
  { w, h, scale }: Canvas,
  { line: { cos, sin }, from, to, base, size, isSlanted }: Placement
): Strip {
  const cell = (size * scale) / CELLS
  const samples = Math.max(1, Math.round(cell))
  const slope = isSlanted ? SLANT : 0
  // Slanted letters begin and end beside their feet.
  const margin = 1 + slope * ABOVE
  const columns = Math.ceil(((to - from) * scale) / cell + 2 * margin)
  const cells = new Float32Array(columns * ROWS)
  for (let row = 0; row < ROWS; row++)
    for (let column = 0; column < columns; column++) {
      let sum = 0
      for (let i = 0.5; i < samples; i++)
        for (let j = 0.5; j < samples; j++) {
          const up = ABOVE - row - i / samples
          const along = from * scale + (column - margin + j / samples + slope * up) * cell
          const across = base * scale - up * cell
          const x = along * cos + across * sin - 0.5
          const y = across * cos - along * sin - 0.5
          const [left, top] = [Math.floor(x), Math.floor(y)]
          if (left < 0 || top < 0 || left + 1 >= w || top + 1 >= h) continue
          const at = top * w + left
          const [dx, dy] = [x - left, y - top]
          sum +=
            (tones[at] * (1 - dx) + tones[at + 1] * dx) * (1 - dy) +
            (tones[at + w] * (1 - dx) + tones[at + w + 1] * dx) * dy
        }
      cells[row * columns + column] = sum / samples ** 2 / 255
    }
  return { w: columns, cells }
}

/** For each cell the number of its letter, from 1. */
function ownersOf(strip: Strip, inks: ClusterInk[]): Uint8Array | null {
  const { w, cells } = strip
  let best: { cost: number; shares: Share[]; parts: Part[] } | undefined
  const text = inks.map(({ text }) => text).join('')
  const isStacked = !IN_ONE_PIECE.test(text)
  const points = text.replace(/[^.,]/g, '').length
  for (const least of INK) {
    const found = partsOf(strip, least)
    // A point that touches a digit is still one, but the end of a 5 that comes off is none.
    const isFree = (part: Part) =>
      least === INK[0] || !found.some(other => other !== part && areStacked(other, part))
    const isUnread = (part: Part) => isPoint(part, w) && isFree(part)
    if (!isStacked && least < INK.at(-1)! && found.filter(isUnread).length > points) return null
    const parts = isStacked ? stacked(found) : found
    const way = parts.length ? share(parts, inks) : null
    if (way && (!best || way.cost < best.cost)) best = { ...way, parts }
    if (isStacked && parts.length === inks.length) break
  }
  if (!best) return null
  const owners = new Uint8Array(cells.length)
  const queue: number[] = []
  for (const [i, part] of best.parts.entries()) {
    const [first, count] = best.shares[i]
    const cuts = cutsOf(strip, part, inks.slice(first, first + count))
    if (!cuts) return null
    for (const at of part.cells) {
      let letter = first
      while (at % w >= cuts[letter - first]) letter++
      owners[at] = letter + 1
      queue.push(at)
    }
  }
  // The blurred edges go with the nearest ink.
  for (const at of queue)
    for (const to of [at - 1, at + 1, at - w, at + w]) {
      if (owners[to] !== 0 || cells[to] < EDGE) continue
      owners[to] = owners[at]
      queue.push(to)
    }
  return owners
}

/** From left to right. */
function partsOf({ w, cells }: Strip, least: number): Part[] {
  const found: Part[] = []
  const seen = new Uint8Array(cells.length)
  for (let seed = 0; seed < cells.length; seed++) {
    if (seen[seed] || cells[seed] < least) continue
    const part = { cells: [seed], left: w, right: 0 }
    seen[seed] = 1
    for (const at of part.cells) {
      part.left = Math.min(part.left, at % w)
      part.right = Math.max(part.right, (at % w) + 1)
      for (const row of [at - w, at, at + w])
        for (let to = row - 1; to <= row + 1; to++) {
          if (seen[to] !== 0 || cells[to] < least) continue
          seen[to] = 1
          part.cells.push(to)
        }
    }
    if (part.cells.length > SPECK) found.push(part)
  }
  return found.sort((a, b) => a.left + a.right - b.left - b.right)
}

function isPoint({ cells, left, right }: Part, w: number): boolean {
  const rows = cells.map(at => Math.floor(at / w))
  const [top, bottom] = [Math.min(...rows), Math.max(...rows)]
  return right - left <= POINT && bottom - top < POINT && bottom >= ABOVE - 3
}

function areStacked(a: Part, b: Part): boolean {
  const common = Math.min(a.right, b.right) - Math.max(a.left, b.left)
  return common > OVER * Math.min(a.right - a.left, b.right - b.left)
}

/** Parts that stand over each other become one: dots, accents, colons. */
function stacked(found: Part[]): Part[] {
  const parts: Part[] = []
  for (const part of found) {
    const last = parts.at(-1)
    if (last && areStacked(last, part)) {
      last.cells.push(...part.cells)
      last.left = Math.min(last.left, part.left)
      last.right = Math.max(last.right, part.right)
    } else parts.push(part)
  }
  return parts
}

/** Shares the letters out among the parts, so that their widths fit best. */
function share(parts: Part[], inks: ClusterInk[]): { cost: number; shares: Share[] } | null {
  // In a figure, ink beside a digit is a sign that wasn't read: "3.1" is not "31".
  const isFigure = inks.some(({ text }) => /\d/.test(text))
  const stretch =
    (parts.at(-1)!.right - parts[0].left) / (inks.at(-1)!.right - inks[0].left) / CELLS
  // By how many parts and letters have their place: the least cost, and the last step on the way there.
  const ways = Array.from({ length: parts.length + 1 }, () =>
    Array.from({ length: inks.length + 1 }, () => ({
      cost: Number.POSITIVE_INFINITY,
      parts: 0,
      letters: 0
    }))
  )
  ways[0][0].cost = 0
  for (let p = 0; p < parts.length; p++)
    for (let n = 0; n < inks.length; n++) {
      const { cost } = ways[p][n]
      if (cost === Number.POSITIVE_INFINITY) continue
      const step = (some: number, letters: number, odd: number) => {
        const found = (parts[p + some - 1].right - parts[p].left) / CELLS
        const drawn = inks[n + letters - 1].right - inks[n].left
        const sum = cost + odd + (found - stretch * drawn) ** 2
        const way = ways[p + some][n + letters]
        if (sum < way.cost) Object.assign(way, { cost: sum, parts: some, letters })
      }
      for (let count = 1; count <= Math.min(TOUCHING, inks.length - n); count++)
        step(1, count, ODD * (count - 1))
      const isWide = WIDE.test(inks[n].text)
      if (isWide || !isFigure)
        for (let some = 2; some <= Math.min(3, parts.length - p); some++)
          step(some, 1, isWide ? 0 : ODD)
    }
  const { cost } = ways[parts.length][inks.length]
  if (cost === Number.POSITIVE_INFINITY) return null
  const shares: Share[] = []
  for (let p = parts.length, n = inks.length; p > 0; ) {
    const way = ways[p][n]
    n -= way.letters
    p -= way.parts
    for (let i = 0; i < way.parts; i++) shares.unshift([n, way.letters])
  }
  return { cost, shares }
}

/** The columns where the letters of a part end: near where the typeface has them, and through little ink. */
function cutsOf({ w, cells }: Strip, part: Part, inks: ClusterInk[]): number[] | null {
  const { left, right } = part
  if (inks.length === 1) return [right]
  const ink = new Float32Array(w)
  for (const at of part.cells) ink[at % w] += Math.max(0, cells[at] - 0.5)
  const start = inks[0].left
  const stretch = (right - left) / (inks.at(-1)!.right - start)
  const ends = inks.map((it, i) =>
    i < inks.length - 1 ? left + ((it.right + inks[i + 1].left) / 2 - start) * stretch : right
  )
  let costs = new Float64Array(w + 1).fill(Number.POSITIVE_INFINITY)
  costs[left] = 0
  const steps = ends.map((end, i) => {
    const width = end - (ends[i - 1] ?? left)
    const isLast = i === ends.length - 1
    const [next, before] = [
      new Float64Array(w + 1).fill(Number.POSITIVE_INFINITY),
      new Int16Array(w + 1)
    ]
    const low = isLast ? right : Math.max(left + 1, Math.round(end) - DRIFT)
    const high = isLast ? right : Math.min(right - 1, Math.round(end) + DRIFT)
    for (let x = low; x <= high; x++) {
      const cut = isLast ? 0 : Math.min(ink[x], ink[x - 1])
      for (let from = Math.max(left, Math.round(x - width) - DRIFT); from < x; from++) {
        const cost = costs[from] + cut + DRIFT_COST * (x - from - width) ** 2
        if (cost >= next[x]) continue
        next[x] = cost
        before[x] = from
      }
    }
    costs = next
    return before
  })
  if (costs[right] === Number.POSITIVE_INFINITY) return null
  const cuts = [right]
  for (const before of steps.slice(1).reverse()) cuts.unshift(before[cuts[0]])
  return cuts
}

function shapeOf({ w, cells }: Strip, owners: Uint8Array, letter: number): Shape | null {
  let [mass, x, y] = [0, 0, 0]
  for (let at = 0; at < cells.length; at++) {
    if (owners[at] !== letter) continue
    mass += cells[at]
    x += cells[at] * (at % w)
    y += cells[at] * Math.floor(at / w)
  }
  if (mass < 1) return null
  x /= mass
  y /= mass
  const get = (column: number, row: number) => {
    const at = row * w + column
    return column >= 0 && column < w && owners[at] === letter ? cells[at] : 0
  }
  const [left, top] = [Math.floor(x - SIDE / 2 + 0.5), Math.floor(y - SIDE / 2 + 0.5)]
  const [dx, dy] = [x - SIDE / 2 + 0.5 - left, y - SIDE / 2 + 0.5 - top]
  const shape = new Float32Array(SIDE ** 2 + 3)
  let [squares, wide, high] = [0, 0, 0]
  for (let row = 0; row < SIDE; row++)
    for (let column = 0; column < SIDE; column++) {
      const [from, down] = [left + column, top + row]
      const ink =
        (get(from, down) * (1 - dx) + get(from + 1, down) * dx) * (1 - dy) +
        (get(from, down + 1) * (1 - dx) + get(from + 1, down + 1) * dx) * dy
      shape[row * SIDE + column] = ink
      squares += ink * ink
      wide += ink * (column - SIDE / 2 + 0.5) ** 2
      high += ink * (row - SIDE / 2 + 0.5) ** 2
    }
  for (let i = 0; i < SIDE ** 2; i++) shape[i] /= Math.sqrt(squares)
  const reach = [ABOVE - y, Math.sqrt(wide / mass), Math.sqrt(high / mass)]
  shape.set(
    reach.map(cells => (PLACE * cells) / CELLS),
    SIDE ** 2
  )
  return shape
}
