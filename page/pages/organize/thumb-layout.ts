// Where thumbnails stand, in one column or in rows. Only those in view exist as elements, so hit
// testing and scrolling work on this layout.
import type { PageInfo } from '../../../engine/types'

const PADDING = 6
/** What a thumbnail is higher than its picture: frame, label and the gap to the next one. */
const AROUND = 38
/** What a cell of the grid is wider than the widest picture. */
const BESIDE = 32

interface ThumbLayout {
  /** The size of each page's picture. */
  sizes: { w: number; h: number }[]
  /** Pages follow each other sideways, even when only one fits. */
  grid: boolean
  columns: number
  cellW: number
  left: number
  /** Where each row starts, and at last where the list ends. */
  tops: number[]
}

/** The side of a thumbnail at which pages would be dropped. */
export interface DropSpot {
  page: number
  after: boolean
}

/** The size on screen of a page's picture; wide pages may be wider than the given width. */
function thumbSize({ w, h }: PageInfo, width: number, widest: number) {
  const ratio = w > 0 && h > 0 ? h / w : 1.3
  const wanted = ratio > 1.2 ? width : Math.min(1.35 * width, (0.9 * width) / Math.max(0.6, ratio))
  const shown = Math.min(wanted, widest)
  return { w: Math.round(shown), h: Math.max(1, Math.round(shown * ratio)) }
}

/** `width` is the budget of a picture, `room` the list's inner width. */
export function layOut(pages: PageInfo[], width: number, room: number, grid: boolean): ThumbLayout {
  const widest = Math.max(width, room - 4 * PADDING)
  let size = { w: 0, h: 0 }
  const sizes = pages.map((page, i) => {
    const before = pages[i - 1]
    // Long documents have many pages of one size.
    if (!before || page.w !== before.w || page.h !== before.h) size = thumbSize(page, width, widest)
    return size
  })
  const cellW = grid ? sizes.reduce((most, { w }) => Math.max(most, w), 0) + BESIDE : room
  const columns = grid ? Math.max(1, Math.floor((room - 2 * PADDING) / cellW)) : 1
  let top = grid ? 3 * PADDING : PADDING
  const tops = [top]
  for (let first = 0; first < sizes.length; first += columns) {
    let highest = 0
    for (let i = first; i < first + columns && i < sizes.length; i++)
      highest = Math.max(highest, sizes[i]!.h)
    top += highest + AROUND + (grid ? PADDING : 0)
    tops.push(top)
  }
  return { sizes, grid, columns, cellW, left: (room - columns * cellW) / 2, tops }
}

/** The last row that starts at or above `y`. */
function rowAt({ tops }: ThumbLayout, y: number): number {
  let low = 0
  let high = tops.length - 2
  while (low < high) {
    const middle = Math.ceil((low + high) / 2)
    if (tops[middle]! <= y) low = middle
    else high = middle - 1
  }
  return low
}

/** The first page of the rows between two heights, and the one behind their last. */
export function pagesBetween(layout: ThumbLayout, top: number, bottom: number): [number, number] {
  const { columns, sizes } = layout
  const end = Math.min(sizes.length, (rowAt(layout, bottom) + 1) * columns)
  return [rowAt(layout, top) * columns, end]
}

/** A page's cell. Its thumbnail stands at the bottom, so that the labels of a row line up. */
export function cellOf({ columns, cellW, left, tops, grid }: ThumbLayout, page: number) {
  const row = Math.floor(page / columns)
  const h = tops[row + 1]! - tops[row]! - (grid ? PADDING : 0)
  return { x: left + (page % columns) * cellW, y: tops[row]!, w: cellW, h }
}

/** Where something dropped at a point of the list goes; past the last page that is the end. */
export function dropSpotAt(layout: ThumbLayout, x: number, y: number): DropSpot {
  const { columns, cellW, left, sizes, tops, grid } = layout
  const column = Math.max(0, Math.min(columns - 1, Math.floor((x - left) / cellW)))
  const page = rowAt(layout, y) * columns + column
  if (page >= sizes.length || y >= tops.at(-1)!) return { page: sizes.length - 1, after: true }
  const cell = cellOf(layout, page)
  return { page, after: grid ? x >= cell.x + cell.w / 2 : y >= cell.y + cell.h / 2 }
}

export function dropIndex({ page, after }: DropSpot): number {
  return after ? page + 1 : page
}
