// Where the sheet of paper lies in a scan. Beyond it are the scanner's lid, a table or darkness. A dark
// band, a side bar or a photograph may reach the picture's edge too, but belongs to the sheet: in doubt, all
// does.
import { median } from '../../common/median'
import { grayAt } from '../pages/page-measures'
import type { PagePixels, Rect } from '../types'
import { histogramOf, quantile } from './marks'

/** For each row its first column on the sheet and the one after its last; for each column, its rows. */
export interface Sheet {
  left: Float32Array
  right: Float32Array
  top: Float32Array
  bottom: Float32Array
}

/** The longer side of the picture has so many cells, whose means have little noise. */
const CELLS = 420
/** Colours of the bed change by less from cell to cell, or by so many times its usual grain. */
const [LEAST_STEP, MOST_STEP, GRAINS] = [7, 30, 2]
/** What is lighter than this share of the lightest tone is paper. */
const PAPER = 0.93
/** By so many cells an edge may be off its line. */
const OFF_LINE = 1.3
/** An edge is straight along this share of where it is seen, and is seen along this share of its side. */
const [STRAIGHT, SEEN] = [0.6, 0.12]
/** The edge itself takes so many cells. */
const MARGIN = 2
/** The colours on both sides of the edge are compared so many cells from it. */
const NEAR = 3
/** Nothing but dust lies beyond the sheet. */
const DUST = 0.003
/** A table has a grain. */
const COARSE_DUST = 0.02
/** The share of its contrast that an edge has within two pixels; shadows have less. */
const SHARP = 0.55
/** Print is coloured where its channels differ by more. */
const GRAY = 24
const DARK = 70
/** A thinner strip along a side is the scanner's, whatever else speaks for print. */
const THIN = 0.012

interface Cells {
  columns: number
  rows: number
  size: number
  /** Three channels a cell. */
  colors: Float32Array
}

interface Side {
  /** The edge's depth from this side of the picture is `at + slope * along`, in pixels. */
  at: number
  slope: number
  /** The middle depth as a share of the picture. */
  depth: number
  color: number[]
}

/** How the cells and pixels of a picture are seen from one of its sides. */
interface View {
  /** How many lines lead from this side into the picture, and how long they are. */
  lines: number
  length: number
  index: (line: number, depth: number) => number
}

const viewsOf = (w: number, h: number): View[] => [
  { lines: h, length: w, index: (y, x) => y * w + x },
  { lines: h, length: w, index: (y, x) => y * w + w - 1 - x },
  { lines: w, length: h, index: (x, y) => y * w + x },
  { lines: w, length: h, index: (x, y) => (h - 1 - y) * w + x }
]

/** Null where the sheet fills the picture. */
export function findSheet(image: PagePixels): Sheet | null {
  const cells = cellsOf(image)
  const paper = PAPER * lightest(cells)
  const steps = stepsOf(cells)
  const cellViews = viewsOf(cells.columns, cells.rows)
  const sides = viewsOf(image.w, image.h).map((view, i) =>
    sideOf(image, view, cells, cellViews[i], steps, paper)
  )
  const [left, right, top, bottom] = outsideOnly(sides, image)
  if (!left && !right && !top && !bottom) return null
  const { w, h } = image
  const limits = (side: Side | null, lines: number, from: (depth: number) => number) =>
    Float32Array.from({ length: lines }, (_, i) =>
      from(side ? Math.max(0, side.at + side.slope * i) : 0)
    )
  return {
    left: limits(left, h, depth => depth),
    right: limits(right, h, depth => w - depth),
    top: limits(top, w, depth => depth),
    bottom: limits(bottom, w, depth => h - depth)
  }
}

/** The tone that the lightest cells have. */
function lightest({ colors }: Cells): number {
  const tones = Uint8Array.from({ length: colors.length / 3 }, (_, cell) => lumaOf(colors, cell))
  return quantile(histogramOf(tones), 0.998)
}

const lumaOf = (colors: ArrayLike<number>, cell = 0) =>
  0.299 * colors[3 * cell] + 0.587 * colors[3 * cell + 1] + 0.114 * colors[3 * cell + 2]

function cellsOf({ w, h, data }: PagePixels): Cells {
  const size = Math.max(1, Math.round(Math.max(w, h) / CELLS))
  const [columns, rows] = [Math.floor(w / size), Math.floor(h / size)]
  const colors = new Float32Array(3 * columns * rows)
  // Every second pixel of every second row will do for large cells.
  const step = size > 5 ? 2 : 1
  const share = 1 / Math.ceil(size / step) ** 2
  for (let y = 0; y < rows * size; y++) {
    if ((y % size) % step) continue
    const row = 3 * columns * Math.floor(y / size)
    for (let x = 0; x < columns; x++)
      for (let k = 0, to = row + 3 * x; k < size; k += step) {
        const at = 4 * (y * w + x * size + k)
        colors[to] += data[at] * share
        colors[to + 1] += data[at + 1] * share
        colors[to + 2] += data[at + 2] * share
      }
  }
  return { columns, rows, size, colors }
}

/** How much the colour changes across each cell. */
function stepsOf({ columns, rows, colors }: Cells): Float32Array {
  const between = (a: number, b: number) => {
    let step = 0
    for (let channel = 0; channel < 3; channel++)
      step = Math.max(step, Math.abs(colors[3 * a + channel] - colors[3 * b + channel]))
    return step
  }
  const steps = new Float32Array(columns * rows)
  for (let y = 0, cell = 0; y < rows; y++)
    for (let x = 0; x < columns; x++, cell++) {
      // From neighbour to neighbour: a cell that a tilted edge cuts has a colour between theirs.
      const across = between(cell - (x ? 1 : 0), cell + (x < columns - 1 ? 1 : 0))
      const down = between(cell - (y ? columns : 0), cell + (y < rows - 1 ? columns : 0))
      steps[cell] = Math.max(across, down)
    }
  return steps
}

/** The edge of the bed seen from one side; null where it isn't straight and sharp, or has print beyond it. */
function sideOf(
  image: PagePixels,
  pixels: View,
  cells: Cells,
  view: View,
  steps: Float32Array,
  paper: number
): Side | null {
  const { lines, length, index } = view
  const isDarker = (line: number) => lumaOf(cells.colors, index(line, 0)) < paper
  const outside = Array.from({ length: lines }, (_, line) => line).filter(isDarker)
  if (outside.length < SEEN * lines) return null
  const grain = outside.map(line => steps[index(line, 1)]).toSorted((a, b) => a - b)
  const usual = grain[Math.floor(0.8 * grain.length)]
  const limit = Math.min(MOST_STEP, Math.max(LEAST_STEP, GRAINS * usual))
  const depths = Array.from({ length: lines }, (_, line) => {
    let depth = 0
    while (depth < length && steps[index(line, depth)] <= limit) depth++
    return depth
  })
  const seen = outside.filter(line => depths[line] < length)
  if (seen.length < SEEN * lines) return null
  const rough = straightLine(seen, depths)
  if (rough.on.length < STRAIGHT * seen.length || rough.on.length < SEEN * lines) return null
  const fine = refined(image, pixels, rough, cells.size)
  if (!fine) return null

  let [beyond, print] = [0, 0]
  const colors: number[][] = []
  for (let line = 0; line < lines; line++) {
    const end = Math.min(length, rough.at + rough.slope * line - MARGIN)
    for (let depth = 0; depth < end; depth++) {
      const cell = index(line, depth)
      beyond++
      if (steps[cell] > limit) print++
      else if (beyond % 7 === 0) colors.push(colorOf(cells, cell))
    }
  }
  if (print > Math.max(3, (limit > LEAST_STEP ? COARSE_DUST : DUST) * beyond)) return null
  const color = middle(colors)
  const near = (away: number) => (line: number) => {
    const depth = Math.round((fine.at + fine.slope * line * cells.size) / cells.size) + away
    return colorOf(cells, index(line, Math.max(0, Math.min(length - 1, depth))))
  }
  const across = rough.on.map(line => {
    const [outer, inner] = [near(-NEAR)(line), near(NEAR)(line)]
    return inner.map((value, channel) => value - outer[channel])
  })
  const step = Math.max(...middle(across).map(Math.abs))
  if (lumaOf(color) > paper || step < LEAST_STEP) return null
  return { ...fine, depth: (fine.at + (fine.slope * pixels.lines) / 2) / pixels.length, color }
}

const colorOf = ({ colors }: Cells, cell: number) =>
  [0, 1, 2].map(channel => colors[3 * cell + channel])
const middle = (colors: number[][]) =>
  [0, 1, 2].map(channel => median(colors.map(color => color[channel])) ?? 0)
interface Line {
  at: number
  slope: number
  /** The lines of the view on which the edge lies on it. */
  on: number[]
}

const TRIES = 24
const MOST_SLOPE = 0.2

/** The straight line on which most of the depths lie. */
function straightLine(seen: number[], depths: number[]): Line {
  let best: Line = { at: 0, slope: 0, on: [] }
  const picked = Array.from(
    { length: TRIES },
    (_, i) => seen[Math.floor(((i + 0.5) * seen.length) / TRIES)]
  )
  for (const [i, first] of picked.entries())
    for (const last of picked.slice(i + 4)) {
      const slope = (depths[last] - depths[first]) / (last - first)
      if (Math.abs(slope) > MOST_SLOPE) continue
      const at = depths[first] - slope * first
      const on = seen.filter(line => Math.abs(depths[line] - at - slope * line) <= OFF_LINE)
      if (on.length > best.on.length) best = { at, slope, on }
    }
  return best
}

/** The edge in pixels, where it is steepest; null if it is the soft one of a shadow. */
function refined(
  { w, h, data }: PagePixels,
  { length, index }: View,
  rough: Line,
  size: number
): Pick<Side, 'at' | 'slope'> | null {
  const wide = Math.max(4, Math.round(Math.max(w, h) / 120))
  const found: [number, number][] = []
  const sharpness: number[] = []
  const stride = Math.max(1, Math.floor(rough.on.length / 200))
  for (let i = 0; i < rough.on.length; i += stride) {
    const line = Math.floor((rough.on[i] + 0.5) * size)
    const middle = (rough.at + rough.slope * rough.on[i]) * size
    const toneAt = (depth: number) =>
      grayAt(data, index(line, Math.max(0, Math.min(length - 1, Math.round(depth)))))
    let [steepest, place] = [0, middle]
    for (let depth = Math.floor(middle - 2 * size); depth <= middle + 2 * wide; depth++) {
      const step =
        Math.abs(toneAt(depth) + toneAt(depth + 1) - toneAt(depth - 1) - toneAt(depth - 2)) / 2
      if (step > steepest) [steepest, place] = [step, depth]
    }
    found.push([line, place])
    sharpness.push(steepest / Math.max(1, toneAt(place + wide) - toneAt(place - wide)))
  }
  if (median(sharpness)! < SHARP) return null
  // Theil and Sen's line: half of the points may be wrong.
  const slopes: number[] = []
  const half = found.length >> 1
  for (let i = 0; i + half < found.length; i++)
    slopes.push((found[i + half][1] - found[i][1]) / (found[i + half][0] - found[i][0]))
  const slope = median(slopes) ?? 0
  return { slope, at: median(found.map(([line, place]) => place - slope * line))! }
}

/** The longer to the shorter side of A, Letter and Legal sheets. */
const [A, LETTER, LEGAL] = [Math.SQRT2, 11 / 8.5, 14 / 8.5]
const hasShape = (w: number, h: number, shapes: number[]) =>
  shapes.some(shape => Math.abs(Math.max(w, h) / Math.min(w, h) / shape - 1) < 0.008)

/** Takes out the sides that may be printed. */
function outsideOnly(sides: (Side | null)[], { w, h }: PagePixels): (Side | null)[] {
  const found = sides.filter(side => side !== null)
  const depths = sides.map((side, i) => (side ? side.depth * (i < 2 ? w : h) : 0))
  const [innerW, innerH] = [w - depths[0] - depths[1], h - depths[2] - depths[3]]
  const hasSheetsShape =
    hasShape(innerW, innerH, [A, LETTER, LEGAL]) && !hasShape(w, h, [A, LETTER])
  const isGray = found.every(({ color }) => Math.max(...color) - Math.min(...color) < GRAY)
  const isDark = isGray && found.every(({ color }) => Math.max(...color) < DARK)
  const isTilted = found.some(({ slope }) => Math.abs(slope) > 0.004)
  const isOutside = () => {
    if (found.length > 2) {
      const even = Math.max(...depths) - Math.min(...depths) < 0.004 * Math.max(w, h)
      const isFrame = even && !hasSheetsShape
      return !isFrame
    }
    const isAcross = !!(sides[0] && sides[1]) || !!(sides[2] && sides[3])
    if (found.length === 2 && !isAcross) return isDark || (isGray && hasSheetsShape)
    if (found.length === 2)
      return isGray && (isTilted || hasSheetsShape || found[0].depth + found[1].depth > 0.3)
    return isDark && hasSheetsShape
  }
  if (isOutside()) return sides
  return sides.map(side => (side && isGray && side.depth < THIN ? side : null))
}

export function isOn({ left, right, top, bottom }: Sheet, x: number, y: number): boolean {
  return x >= left[y] && x < right[y] && y >= top[x] && y < bottom[x]
}

/** The smallest rectangle with the whole sheet. */
export function boundsOfSheet({ left, right, top, bottom }: Sheet): Rect {
  const [w, h] = [top.length, left.length]
  // A tilted edge counts only between its corners.
  const span = (first: Float32Array, last: Float32Array, from: Float32Array, to: Float32Array) => {
    let [least, most] = [Infinity, 0]
    for (let i = 0; i < first.length; i++) {
      const [start, end] = [Math.max(0, first[i]), last[i]]
      const at = Math.min(from.length - 1, Math.max(0, Math.round(start)))
      const until = Math.min(from.length - 1, Math.max(0, Math.round(end) - 1))
      if (i >= from[at] && i < to[at]) least = Math.min(least, start)
      if (i >= from[until] && i < to[until]) most = Math.max(most, end)
    }
    return [Math.floor(least), Math.ceil(most)]
  }
  const [x, endX] = span(left, right, top, bottom)
  const [y, endY] = span(top, bottom, left, right)
  return {
    x: Math.max(0, x),
    y: Math.max(0, y),
    w: Math.min(w, endX) - Math.max(0, x),
    h: Math.min(h, endY) - Math.max(0, y)
  }
}
