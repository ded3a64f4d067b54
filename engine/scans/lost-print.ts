// Looks whether cleaning a scan took away something printed, by comparing small blocks before and after.
import type { PagePixels, Rect } from '../types'
import type { Sheet } from './sheet'

/** The longer side of a page has so many blocks, each about as high as a small letter. */
const BLOCKS = 280
const LEAST_BLOCK_PX = 4
/** Print differs by this much within a block, and darkens or lightens it as a whole by the second. */
const [PRINT_RANGE, PRINT_WEIGHT] = [70, 10]
/** A block in one tone differs by less. */
const PLAIN_RANGE = 24
/** A word has so many lost blocks, each with others beside it on the same ground. Photographs have no ground. */
const [LOST_BESIDE, WORD] = [2, 16]
const SAME_GROUND = 14
/** The edge of the sheet with its shadow, as a share of the longer side. */
const RIM = 0.014

/** The darkest, lightest and mean green of each block, which tells ink of any colour but green from paper. */
interface Blocks {
  columns: number
  rows: number
  size: number
  tones: Uint8Array
}

export function blocksOf({ w, h, data }: PagePixels): Blocks {
  const size = Math.max(LEAST_BLOCK_PX, Math.round(Math.max(w, h) / BLOCKS))
  const [columns, rows] = [Math.floor(w / size), Math.floor(h / size)]
  const tones = new Uint8Array(3 * columns * rows)
  const step = size > 7 ? 2 : 1
  const count = Math.ceil(size / step) ** 2
  for (let row = 0, to = 0; row < rows; row++)
    for (let column = 0; column < columns; column++, to += 3) {
      let [darkest, lightest, sum] = [255, 0, 0]
      for (let y = 0; y < size; y += step) {
        const from = 4 * ((row * size + y) * w + column * size) + 1
        for (let at = from; at < from + 4 * size; at += 4 * step) {
          const tone = data[at]
          if (tone < darkest) darkest = tone
          if (tone > lightest) lightest = tone
          sum += tone
        }
      }
      tones[to] = darkest
      tones[to + 1] = lightest
      tones[to + 2] = sum / count
    }
  return { columns, rows, size, tones }
}

/**
 * Whether a word or more is gone, be it white or black now. The sheet's own edge and the punch holes may go, and
 * what lies outside of `paper` does.
 */
export function losesPrint(
  before: Blocks,
  image: PagePixels,
  sheet: Sheet | null,
  holes: Rect[],
  paper: Rect | null
): boolean {
  const { columns, rows, size, tones } = before
  const after = blocksOf(image).tones
  const rim = RIM * Math.max(image.w, image.h)
  const isIn = ({ x, y, w, h }: Rect, px: number, py: number, margin = 0) =>
    px >= x - margin && px <= x + w + margin && py >= y - margin && py <= y + h + margin
  const isAtEdge = ({ left, right, top, bottom }: Sheet, x: number, y: number) =>
    Math.min(
      Math.abs(x - left[y]),
      Math.abs(x - right[y]),
      Math.abs(y - top[x]),
      Math.abs(y - bottom[x])
    ) < rim
  /** Bold strokes fill a block: the word is there if the next blocks show it. */
  const isPlain = (block: number) => {
    let [darkest, lightest] = [255, 0]
    for (const next of [block, block - 1, block + 1, block - columns, block + columns]) {
      darkest = Math.min(darkest, after[3 * next] ?? 255)
      lightest = Math.max(lightest, after[3 * next + 1] ?? 0)
    }
    return lightest - darkest < PLAIN_RANGE
  }
  /** The tone behind the lost print. */
  const grounds = new Map<number, number>()
  for (let block = 0, at = 0; block < columns * rows; block++, at += 3) {
    const [darkest, lightest, mean] = [tones[at], tones[at + 1], tones[at + 2]]
    if (lightest - darkest < PRINT_RANGE) continue
    if (Math.min(lightest - mean, mean - darkest) < PRINT_WEIGHT) continue
    const x = Math.floor(((block % columns) + 0.5) * size)
    const y = Math.floor((Math.floor(block / columns) + 0.5) * size)
    const isGone = (paper && !isIn(paper, x, y)) || isPlain(block)
    if (!isGone || (sheet && isAtEdge(sheet, x, y))) continue
    if (!holes.some(hole => isIn(hole, x, y, 2 * size)))
      grounds.set(block, lightest - mean < mean - darkest ? lightest : darkest)
  }
  let words = 0
  for (const [block, ground] of grounds) {
    let beside = -1
    for (const row of [-columns, 0, columns])
      for (const column of [-1, 0, 1]) {
        const next = grounds.get(block + row + column)
        if (next !== undefined && Math.abs(next - ground) < SAME_GROUND) beside++
      }
    if (beside >= LOST_BESIDE) words++
  }
  return words >= WORD
}
