// Rows of letters that recognition has passed over: slanted text, text on its side, names that a note's number
// follows, and words that it took for dirt. They are found by their ink alone, in a small picture of the page.
import { unionRects } from '../../common/rects'
import type { Rect } from '../types'
import { localInk } from './local-ink'
import { type Mark, takeMarks } from './marks'

/** Pixels for each point that tell letters of small print. */
export const ROWS_SCALE = 2.5

/** How high letters are, in pixels, and how wide a mark of touching letters is, in its heights. */
const [LOWEST, HIGHEST, WIDEST] = [4, 80, 4]
/** A word has so many; fewer may be a sign, or specks. */
const FEWEST = 4
/** Bars of a barcode are slimmer, in their heights, and points of a rating are as large as each other. */
const SLIM = 0.2
const SAME_SIZE = 0.1

/** The rows that none of the read characters cover, all in pixels. */
export function unreadRows(luma: Uint8Array, w: number, h: number, read: Rect[]): Rect[] {
  const marks = takeMarks(localInk(luma, w, h, 1), w)
  const isRead = coveredBy(read, w, h)
  const left = marks.filter(mark => !isRead(mark))
  const upright = left.map(mark => ({ ...mark, x: mark.y, y: mark.x, w: mark.h, h: mark.w }))
  return [
    ...rowsOf(left),
    ...rowsOf(upright).map(row => ({ x: row.y, y: row.x, w: row.h, h: row.w }))
  ]
}

function coveredBy(read: Rect[], w: number, h: number): (mark: Mark) => boolean {
  const map = new Uint8Array(w * h)
  for (const char of read) {
    const [left, right] = [Math.max(0, Math.floor(char.x)), Math.min(w, Math.ceil(char.x + char.w))]
    const bottom = Math.min(h, char.y + char.h)
    for (let y = Math.max(0, Math.floor(char.y)); left < right && y < bottom; y++)
      map.fill(1, y * w + left, y * w + right)
  }
  const spots = [0.2, 0.5, 0.8].flatMap(down => [0.2, 0.5, 0.8].map(across => [down, across]))
  const isIn = (mark: Mark, [down, across]: number[]) =>
    map[Math.floor(mark.y + down * mark.h) * w + Math.floor(mark.x + across * mark.w)]
  return mark => 3 * spots.filter(spot => isIn(mark, spot)).length >= spots.length
}

const endOf = (row: Mark[]) => row.at(-1)!.x + row.at(-1)!.w

function rowsOf(marks: Mark[]): Rect[] {
  const letters = marks
    .filter(({ w, h }) => h >= LOWEST && h <= HIGHEST && w < WIDEST * h)
    .sort((a, b) => a.x - b.x)
  const rows: Mark[][] = []
  let open: Mark[][] = []
  for (const letter of letters) {
    open = open.filter(row => letter.x - endOf(row) < HIGHEST)
    const own = open.find(row => follows(letter, row.at(-1)!))
    if (own) own.push(letter)
    else {
      open.push([letter])
      rows.push(open.at(-1)!)
    }
  }
  return rows.filter(isWriting).map(unionRects)
}

/** Also where the row is slanted. */
function follows(letter: Mark, last: Mark): boolean {
  const [low, high] = [Math.min(letter.h, last.h), Math.max(letter.h, last.h)]
  const common = Math.min(letter.y + letter.h, last.y + last.h) - Math.max(letter.y, last.y)
  const gap = letter.x - last.x - last.w
  return high < 2.5 * low && common > 0.5 * low && gap < high && gap > -0.5 * high
}

function isWriting(row: Mark[]): boolean {
  if (row.length < FEWEST) return false
  const slim = row.filter(({ w, h }) => w < SLIM * h)
  const areas = row.map(({ area }) => area)
  return 2 * slim.length < row.length && Math.min(...areas) < (1 - SAME_SIZE) * Math.max(...areas)
}
