// Two renderings of a page laid over each other: which ink went, came or changed.
//
// No two programs write a page in quite the same way, and a hundredth of a point can move a glyph or a thin
// line to the next pixel. So the first look, at the report's resolution, only finds the tiles in which
// something may have changed. The closer one tells a shift that nobody sees from a digit that is another.
import type { PagePixels, Rect } from '../../../engine/types'

interface MarkedPicture {
  w: number
  h: number
  /** An index into `PALETTE` for each pixel. */
  indices: Uint8Array<ArrayBuffer>
  /** The share of the inked pixels that changed: 0 only if none did, and 1 for a page that one version lacks. */
  changed: number
  /** Where the changes are that one could overlook, in pixels. */
  spots: Rect[]
}

/** A component that differs by less is the same colour, rounded in another way. */
const FAINT = 8
/** An edge that has moved by less than this part of a pixel explains a difference. */
const SHIFT = 0.45
const INK_BELOW = 200
/** How much of its darkness an unchanged pixel keeps. */
const FADE = 0.35

/** The side of a tile, in pixels of the first look. A tile holds about a word. */
const TILE = 16
const [SAME, DOUBTFUL, CHANGED] = [0, 1, 2]
/** The sum of a tile's differences from which no closer look is needed. */
const PLAIN = 3000

/** The closer look has so many times the pixels per point. */
export const CLOSER = 3
/** How far the content of a tile may lie elsewhere, in pixels of the closer look: half a point. */
const MOST_MOVED = 2
/** A comma that took the place of a point differs by more than this, even in 6 point type. */
const LEAST_CLOSER = 450

const [GONE, NEW, BOTH] = [0, 1, 2]
const MARK_COLORS = [
  [215, 38, 38],
  [0, 92, 230],
  [150, 60, 180]
]

/** Red, green and blue of each index. A grey is its own index: faded ones are never as dark as the marks'. */
export const PALETTE = Uint8Array.from(
  Array.from({ length: 256 }, (_, index) => MARK_COLORS[index] ?? [index, index, index]).flat()
)

/** Two versions of a page on canvases of one size. */
export interface Look {
  w: number
  h: number
  /** Packed RGBA. */
  older: Uint32Array
  newer: Uint32Array
  /** Brightness. One array for both when all pixels are the same. */
  oldLuma: Uint8Array
  newLuma: Uint8Array
  tiles: Uint8Array
  /** How many tiles stand side by side. */
  columns: number
  /** Whether one version lacks the page. */
  isLone: boolean
}

/** Both lie at the top left; a page that is missing or smaller is white there. */
export function lookAt(older: PagePixels | null, newer: PagePixels | null): Look {
  const w = Math.max(older?.w ?? 1, newer?.w ?? 1)
  const h = Math.max(older?.h ?? 1, newer?.h ?? 1)
  const columns = Math.ceil(w / TILE)
  const look: Look = {
    w,
    h,
    older: onCanvas(older, w, h),
    newer: onCanvas(newer, w, h),
    oldLuma: new Uint8Array(w * h),
    newLuma: new Uint8Array(),
    tiles: new Uint8Array(columns * Math.ceil(h / TILE)),
    columns,
    isLone: !older || !newer
  }
  readLuma(look.older, look.oldLuma)
  // Most pages of two versions are the same to the last pixel.
  if (!look.isLone && isSame(look)) look.newLuma = look.oldLuma
  else {
    look.newLuma = new Uint8Array(w * h)
    readLuma(look.newer, look.newLuma)
    if (!look.isLone) sortTiles(look)
  }
  return look
}

const WHITE = 0xffffffff

function onCanvas(page: PagePixels | null, w: number, h: number): Uint32Array {
  const own = page && new Uint32Array(page.data.buffer, page.data.byteOffset, page.w * page.h)
  if (own && page.w === w && page.h === h) return own
  const canvas = new Uint32Array(w * h).fill(WHITE)
  for (let y = 0; own && y < page.h; y++)
    canvas.set(own.subarray(y * page.w, (y + 1) * page.w), y * w)
  return canvas
}

/** By the luma of Rec. 601, whose weights are 0.299, 0.587 and 0.114. */
const lumaOf = (rgba: number) =>
  (19595 * (rgba & 255) + 38470 * ((rgba >>> 8) & 255) + 7471 * ((rgba >>> 16) & 255) + 32768) >> 16

function isSame({ older, newer }: Look): boolean {
  for (let i = 0; i < older.length; i++) if (older[i] !== newer[i]) return false
  return true
}

function readLuma(pixels: Uint32Array, luma: Uint8Array): void {
  for (let i = 0; i < pixels.length; i++) luma[i] = pixels[i] === WHITE ? 255 : lumaOf(pixels[i]!)
}

/** The greatest difference of a component. */
const distance = (a: number, b: number) =>
  Math.max(
    Math.abs((a & 255) - (b & 255)),
    Math.abs(((a >>> 8) & 255) - ((b >>> 8) & 255)),
    Math.abs(((a >>> 16) & 255) - ((b >>> 16) & 255))
  )

function sortTiles(look: Look): void {
  const { w, h, older, newer, oldLuma, newLuma, tiles, columns } = look
  const plain = new Float32Array(tiles.length)
  for (let y = 0, i = 0; y < h; y++)
    for (let x = 0; x < w; x++, i++) {
      if (older[i] === newer[i] || !isMark(look, x, y)) continue
      const tile = Math.floor(y / TILE) * columns + Math.floor(x / TILE)
      tiles[tile] = DOUBTFUL
      const was = oldLuma[i]!
      const is = newLuma[i]!
      const [oldLow, oldHigh] = around(oldLuma, w, h, x, y)
      const [newLow, newHigh] = around(newLuma, w, h, x, y)
      plain[tile]! += Math.max(0, newLow - was, was - newHigh, oldLow - is, is - oldHigh)
    }
  let [doubtful, changed] = [0, 0]
  for (const [tile, sum] of plain.entries()) {
    if (tiles[tile] === DOUBTFUL) doubtful++
    if (sum <= PLAIN) continue
    tiles[tile] = CHANGED
    changed++
  }
  // On a page that is another, the rest has changed as well.
  if (changed > doubtful / 2)
    for (const [tile, state] of tiles.entries()) if (state === DOUBTFUL) tiles[tile] = CHANGED
}

/** Whether the pixel differs by more than an edge that has moved a little. */
function isMark({ w, h, older, newer, oldLuma, newLuma }: Look, x: number, y: number): boolean {
  const excess = distance(older[y * w + x]!, newer[y * w + x]!) - FAINT
  if (excess <= 0) return false
  const [oldLow, oldHigh] = around(oldLuma, w, h, x, y)
  const [newLow, newHigh] = around(newLuma, w, h, x, y)
  return excess > SHIFT * Math.min(oldHigh - oldLow, newHigh - newLow)
}

/** The least and the greatest value of a pixel and its neighbours. */
function around(plane: Uint8Array, w: number, h: number, x: number, y: number): [number, number] {
  let [low, high] = [255, 0]
  for (let v = Math.max(0, y - 1); v <= Math.min(h - 1, y + 1); v++)
    for (let u = Math.max(0, x - 1); u <= Math.min(w - 1, x + 1); u++) {
      const value = plane[v * w + u]!
      if (value < low) low = value
      if (value > high) high = value
    }
  return [low, high]
}

/** The part of the picture that needs a closer look, in pixels, with what lies around it; null if none does. */
export function doubtfulArea({ w, h, tiles, columns }: Look): Rect | null {
  let [left, top, right, bottom] = [w, h, 0, 0]
  for (const [tile, state] of tiles.entries()) {
    if (state !== DOUBTFUL) continue
    const [x, y] = [(tile % columns) * TILE, Math.floor(tile / columns) * TILE]
    left = Math.min(left, Math.max(0, x - TILE))
    top = Math.min(top, Math.max(0, y - TILE))
    right = Math.max(right, Math.min(w, x + 2 * TILE))
    bottom = Math.max(bottom, Math.min(h, y + 2 * TILE))
  }
  return right ? { x: left, y: top, w: right - left, h: bottom - top } : null
}

/** Decides about the doubtful tiles with larger renderings of that area. */
export function lookCloser(
  { tiles, columns }: Look,
  area: Rect,
  older: PagePixels | null,
  newer: PagePixels | null
): void {
  const shifts = [...SHIFTS]
  for (const [tile, state] of tiles.entries()) {
    if (state !== DOUBTFUL) continue
    const x = ((tile % columns) * TILE - area.x) * CLOSER
    const y = (Math.floor(tile / columns) * TILE - area.y) * CLOSER
    const [was, is] = [windowAt(older, x, y), windowAt(newer, x, y)]
    const found = shifts.findIndex(shift => isMoved(was, is, shift))
    tiles[tile] = found < 0 ? CHANGED : SAME
    // What lies beside it has mostly moved as far.
    if (found > 0) shifts.unshift(...shifts.splice(found, 1))
  }
}

/** A tile of the closer look with a quarter of one around it, so that nothing is cut in two. */
const WINDOW = 1.5 * TILE * CLOSER
const BORDER = MOST_MOVED + 1

interface Channel {
  values: Uint8Array
  /** The least and the greatest value of each pixel and its neighbours. */
  low: Uint8Array
  high: Uint8Array
}

/** The colour components there; a single one where all is grey. */
function windowAt(page: PagePixels | null, tileX: number, tileY: number): Channel[] {
  const [left, top] = [tileX - WINDOW / 6, tileY - WINDOW / 6]
  const [red, green, blue] = [0, 1, 2].map(() => new Uint8Array(WINDOW * WINDOW).fill(255))
  let isGray = true
  for (let y = Math.max(0, -top); page && y < Math.min(WINDOW, page.h - top); y++)
    for (let x = Math.max(0, -left); x < Math.min(WINDOW, page.w - left); x++) {
      const from = 4 * ((y + top) * page.w + x + left)
      const to = y * WINDOW + x
      red![to] = page.data[from]!
      green![to] = page.data[from + 1]!
      blue![to] = page.data[from + 2]!
      isGray &&= red![to] === green![to] && red![to] === blue![to]
    }
  return (isGray ? [green!] : [green!, red!, blue!]).map(values => ({
    values,
    ...extremes(values)
  }))
}

/** First along the rows, then along the columns. The outermost pixels are never asked for. */
function extremes(values: Uint8Array) {
  let [low, high] = [values, values]
  for (const step of [1, WINDOW]) {
    const [fromLow, fromHigh] = [low, high]
    low = new Uint8Array(values.length)
    high = new Uint8Array(values.length)
    for (let i = step; i < values.length - step; i++) {
      low[i] = Math.min(fromLow[i - step]!, fromLow[i]!, fromLow[i + step]!)
      high[i] = Math.max(fromHigh[i - step]!, fromHigh[i]!, fromHigh[i + step]!)
    }
  }
  return { low, high }
}

/** From no shift to the farthest. */
const SHIFTS = Array.from({ length: (2 * MOST_MOVED + 1) ** 2 }, (_, i) => {
  const side = 2 * MOST_MOVED + 1
  return [(i % side) - MOST_MOVED, Math.floor(i / side) - MOST_MOVED] as const
}).sort((a, b) => Math.hypot(...a) - Math.hypot(...b))

/** Whether the newer window shows the same, so much to the right and down. */
function isMoved(older: Channel[], newer: Channel[], [dx, dy]: readonly [number, number]): boolean {
  for (let component = 0; component < Math.max(older.length, newer.length); component++) {
    const was = older[component] ?? older[0]!
    const is = newer[component] ?? newer[0]!
    let sum = 0
    for (let y = BORDER; y < WINDOW - BORDER; y++) {
      const ahead = dy * WINDOW + dx
      for (let i = y * WINDOW + BORDER; i < (y + 1) * WINDOW - BORDER; i++) {
        const a = was.values[i]!
        const b = is.values[i + ahead]!
        if (a === b) continue
        const outside = Math.max(
          is.low[i + ahead]! - a,
          a - is.high[i + ahead]!,
          was.low[i]! - b,
          b - was.high[i]!
        )
        if (outside > FAINT) sum += outside - FAINT
      }
      if (sum > LEAST_CLOSER) return false
    }
  }
  return true
}

/** The marks in the changed tiles, over a faded copy of the page. */
export function markDifferences(look: Look): MarkedPicture {
  const { w, h, older, newer, oldLuma, newLuma, tiles, columns, isLone } = look
  const indices = new Uint8Array(w * h)
  const faded = Uint8Array.from({ length: 256 }, (_, luma) => 255.5 - (255 - luma) * FADE)
  if (oldLuma === newLuma) {
    for (let i = 0; i < indices.length; i++) indices[i] = faded[oldLuma[i]!]!
    return { w, h, indices, changed: 0, spots: [] }
  }
  let [inked, changed] = [0, 0]
  for (let y = 0, i = 0; y < h; y++) {
    const row = Math.floor(y / TILE) * columns
    for (let x = 0; x < w; x++, i++) {
      const was = oldLuma[i]!
      const is = newLuma[i]!
      const darker = Math.min(was, is)
      const hasInk = darker < INK_BELOW
      const isChanged = isLone
        ? hasInk
        : older[i] !== newer[i] &&
          tiles[row + Math.floor(x / TILE)] === CHANGED &&
          isMark(look, x, y)
      if (hasInk || isChanged) inked++
      if (isChanged) {
        changed++
        indices[i] = was < INK_BELOW && is < INK_BELOW ? BOTH : was < is ? GONE : NEW
      } else indices[i] = faded[darker]!
    }
  }
  return { w, h, indices, changed: isLone ? 1 : inked && changed / inked, spots: smallSpots(look) }
}

/** A larger part of the page needs no pointing out. */
const LARGEST_SPOT = 0.05

/** The boxes around changed tiles that touch each other. */
function smallSpots({ w, h, tiles, columns }: Look): Rect[] {
  const left = new Set<number>()
  for (const [tile, state] of tiles.entries()) if (state === CHANGED) left.add(tile)
  const spots: Rect[] = []
  for (const first of left) {
    left.delete(first)
    // The loop also reaches what it adds.
    const group = [first]
    for (const tile of group)
      for (const row of [-columns, 0, columns])
        for (const next of [tile + row - 1, tile + row, tile + row + 1])
          if (left.delete(next)) group.push(next)
    const xs = group.map(tile => (tile % columns) * TILE)
    const ys = group.map(tile => Math.floor(tile / columns) * TILE)
    const [x, y] = [Math.min(...xs), Math.min(...ys)]
    const spot = { x, y, w: Math.max(...xs) + TILE - x, h: Math.max(...ys) + TILE - y }
    if (spot.w * spot.h < LARGEST_SPOT * w * h) spots.push(spot)
  }
  return spots
}
