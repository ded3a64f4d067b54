// Where each page lies in the scrolling view, at which zoom, and how screen points and page points
// turn into each other.
import type { PageInfo, Point } from '../../engine/types'
import type { Doc } from '../core/document/doc'
import { clamp, PX } from '../core/util'

/** Screen pixels between the pages of a spread and between rows. */
export const PAGE_GAP = 14
/** Screen pixels around the laid-out pages. */
export const PAGE_MARGIN = 16
const MIN_ZOOM = 0.08
const MAX_ZOOM = 64

/** One laid-out page, in pixels of the scrolling content and turned by the view's rotation. */
export interface LayoutBox {
  /** Page index. */
  i: number
  x: number
  y: number
  w: number
  h: number
  /** Width in points as shown. */
  pw: number
}

export interface ViewLayout {
  /** Screen pixels per page point. */
  ppp: number
  /** Clockwise quarter turns of the pages in their boxes. */
  rot: number
  W: number
  H: number
  /** For each row the heights of those above it, in points, and at the end that of all. */
  above: Float64Array
  /** The boxes of a row, the left page first. They are made for the rows that someone asks for. */
  boxesIn(row: number): LayoutBox[]
  /** The row of a page; it may not be shown. */
  rowOf(page: number): number
}

/** Before the first drawing. */
export const NO_LAYOUT: ViewLayout = {
  ppp: PX,
  rot: 0,
  W: 0,
  H: 0,
  above: new Float64Array(1),
  boxesIn: () => [],
  rowOf: () => 0
}

/** What a layout is made of. */
export type LaidOut = Pick<Doc, 'pages' | 'view'>

interface Cached {
  pages: PageInfo[]
  inputs: string
  layout: ViewLayout
}

// Every drawing asks for the layout, and only a few change it. A view has one layout at a time.
const cache = new WeakMap<LaidOut['view'], Cached>()

/** The layout for a viewport of this size. Leaves the zoom it settled on in the view. */
export function computeLayout(doc: LaidOut, viewWidth: number, viewHeight: number): ViewLayout {
  const { view, pages } = doc
  const { fit, mode, cover, rot, rtl } = view
  // Scrolling changes the current page, which matters only where its row alone is measured or shown.
  const byRow = !isContinuous(mode) || fit === 'page' || fit === 'height'
  const row = byRow ? currentRow(doc) : 0
  const zoom = fit ? 0 : view.zoom
  const inputs = [viewWidth, viewHeight, fit, mode, cover, rot, rtl, row, zoom].join()
  const last = cache.get(view)
  const layout =
    last?.pages === pages && last.inputs === inputs
      ? last.layout
      : layOut(doc, row, viewWidth, viewHeight)
  cache.set(view, { pages, inputs, layout })
  if (fit) view.zoom = layout.ppp / PX
  else view.zoom = clamp(view.zoom, MIN_ZOOM, MAX_ZOOM)
  return layout
}

export function isContinuous(mode: LaidOut['view']['mode']): boolean {
  return mode === 'continuous' || mode === 'two-continuous'
}

export function isSpread(mode: LaidOut['view']['mode']): boolean {
  return mode === 'two' || mode === 'two-continuous'
}

/** The row that holds the view's current page, or the first one. */
function currentRow({ pages, view }: LaidOut): number {
  const { page } = view
  if (!(page > 0 && page < pages.length)) return 0
  if (!isSpread(view.mode)) return page
  return Math.floor((page + (view.cover ? 1 : 0)) / 2)
}

/** How the pages stand in rows, whatever the zoom. */
interface Rows {
  count: number
  /** The first page of a row; below 0 where the cover page leaves the first slot empty. */
  firstOf(row: number): number
  rowOf(page: number): number
  above: Float64Array
  /** The width of the widest row, in points. */
  widest: number
}

const measured = new WeakMap<PageInfo[], { inputs: string; rows: Rows }>()

/** The rows from `start` up to `end`, by default all. A million pages are measured once, not with every zoom. */
function rowsOf({ pages, view }: LaidOut, start = 0, end?: number): Rows {
  const [spread, turned] = [isSpread(view.mode), view.rot % 2 === 1]
  const skipped = spread && view.cover ? 1 : 0
  const inputs = [spread, turned, skipped, start, end].join()
  const known = measured.get(pages)
  if (known?.inputs === inputs) return known.rows
  const all = spread ? Math.ceil((pages.length + skipped) / 2) : pages.length
  const count = pages.length ? Math.min(end ?? all, all) - start : 0
  const firstOf = (row: number) => (spread ? (start + row) * 2 - skipped : start + row)
  const rowOf = (page: number) => (spread ? (page + skipped) >> 1 : page) - start
  const above = new Float64Array(count + 1)
  let widest = 1
  for (let row = 0; row < count; row++) {
    const first = firstOf(row)
    const a = pages[first] ?? pages[first + 1]!
    const b = spread ? (pages[first + 1] ?? a) : a
    // An empty slot is as wide as the page beside it.
    const [w1, w2] = turned ? [a.h, b.h] : [a.w, b.w]
    const width = spread ? w1 + w2 + PAGE_GAP / PX : w1
    if (width > widest) widest = width
    above[row + 1] = above[row]! + (turned ? Math.max(a.w, b.w) : Math.max(a.h, b.h))
  }
  const rows = { count, firstOf, rowOf, above, widest }
  measured.set(pages, { inputs, rows })
  return rows
}

function layOut(doc: LaidOut, current: number, viewWidth: number, viewHeight: number): ViewLayout {
  const { pages, view } = doc
  const spread = isSpread(view.mode)
  const turned = view.rot % 2 === 1
  const width = (page: PageInfo) => (turned ? page.h : page.w)
  const height = (page: PageInfo) => (turned ? page.w : page.h)
  const [start, end] = isContinuous(view.mode) ? [0] : [current, current + 1]
  const { count, firstOf, rowOf, above, widest } = rowsOf(doc, start, end)

  const roomWidth = Math.max(100, viewWidth - 2 * PAGE_MARGIN - 2)
  const roomHeight = Math.max(100, viewHeight - 2 * PAGE_MARGIN)
  let ppp = view.zoom * PX
  if (view.fit === 'width') ppp = roomWidth / widest
  else if (view.fit) {
    const first = firstOf(current - start)
    const real = pages.slice(Math.max(0, first), first + (spread ? 2 : 1))
    const w = real.reduce((sum, page) => sum + width(page), spread ? PAGE_GAP / PX : 0)
    const h = Math.max(1, ...real.map(height))
    ppp = roomHeight / h
    if (view.fit === 'page') ppp = Math.min(ppp, roomWidth / Math.max(1, w))
  }
  ppp = clamp(ppp, MIN_ZOOM * PX, MAX_ZOOM * PX)

  const W = Math.max(viewWidth, widest * ppp + 2 * PAGE_MARGIN)
  const made = new Map<number, LayoutBox[]>()
  const boxesIn = (row: number): LayoutBox[] => {
    const known = made.get(row)
    if (known) return known
    const boxes: LayoutBox[] = []
    const { top, bottom } = placeOf(layout, row)
    const place = (i: number, x: (w: number) => number) => {
      const page = pages[i]
      if (!page) return
      const pw = width(page)
      const w = pw * ppp
      const h = height(page) * ppp
      boxes.push({ i, x: x(w), y: top + (bottom - top - h) / 2, w, h, pw })
    }
    const first = firstOf(row)
    if (spread) {
      const [left, right] = view.rtl ? [first + 1, first] : [first, first + 1]
      const [leftWidth, rightWidth] = [left, right].map(i => pages[i] && width(pages[i]) * ppp)
      const spine = spineOf(leftWidth, rightWidth, W)
      place(left, w => spine - PAGE_GAP / 2 - w)
      place(right, () => spine + PAGE_GAP / 2)
    } else place(first, w => (W - w) / 2)
    made.set(row, boxes)
    return boxes
  }
  const layout: ViewLayout = { ppp, rot: view.rot % 4, W, H: 0, above, boxesIn, rowOf }
  layout.H = (count ? placeOf(layout, count - 1).bottom : PAGE_MARGIN) + PAGE_MARGIN
  if (!isContinuous(view.mode)) layout.H = Math.max(layout.H, viewHeight)
  return layout
}

/**
 * Where the middle between two pages of these widths lies: in that of the content, unless the wider one
 * would reach over its edge.
 */
function spineOf(left = 0, right = 0, contentWidth: number): number {
  const beside = PAGE_MARGIN + PAGE_GAP / 2
  const [least, most] = [left + beside, contentWidth - right - beside]
  return least < most ? clamp(contentWidth / 2, least, most) : (least + most) / 2
}

/** How many rows are shown. */
export const rowCount = ({ above }: ViewLayout): number => above.length - 1

function placeOf({ above, ppp }: ViewLayout, row: number): { top: number; bottom: number } {
  const top = PAGE_MARGIN + above[row]! * ppp + row * PAGE_GAP
  return { top, bottom: top + (above[row + 1]! - above[row]!) * ppp }
}

/** Undefined for a page that isn't shown. */
export function pageBox(layout: ViewLayout, page: number): LayoutBox | undefined {
  const row = layout.rowOf(page)
  if (!(row >= 0 && row < rowCount(layout))) return undefined
  return layout.boxesIn(row).find(box => box.i === page)
}

/** The first row that ends at or below `y`; the number of rows when none does. */
function rowAt(layout: ViewLayout, y: number): number {
  let low = 0
  let high = rowCount(layout)
  while (low < high) {
    const middle = (low + high) >> 1
    if (placeOf(layout, middle).bottom < y) low = middle + 1
    else high = middle
  }
  return low
}

/** The pages whose boxes reach into a band of the content, in box order. */
export function pagesBetween(layout: ViewLayout, top: number, bottom: number): number[] {
  const found: number[] = []
  for (let row = rowAt(layout, top); row < rowCount(layout); row++) {
    if (placeOf(layout, row).top > bottom) break
    for (const { i, y, h } of layout.boxesIn(row)) if (y <= bottom && y + h >= top) found.push(i)
  }
  return found
}

/**
 * The box nearest to a point of the content, the first one on a tie. Without an `x` only the height
 * counts.
 */
export function nearestBox(
  layout: ViewLayout,
  x: number | null,
  y: number
): { box: LayoutBox; distance: number } | null {
  let best: { box: LayoutBox; distance: number } | null = null
  const distanceTo = (box: LayoutBox) => {
    const dx = x === null ? 0 : Math.max(box.x - x, 0, x - box.x - box.w)
    return Math.hypot(dx, Math.max(box.y - y, 0, y - box.y - box.h))
  }

  // Upwards from the point for as long as a row could hold a nearer page, then down from there.
  let first = rowAt(layout, y)
  let reach = Number.POSITIVE_INFINITY
  while (first > 0 && y - placeOf(layout, first - 1).bottom <= reach)
    reach = Math.min(reach, ...layout.boxesIn(--first).map(distanceTo))
  for (let row = first; row < rowCount(layout); row++) {
    if (best && placeOf(layout, row).top - y >= best.distance) break
    for (const box of layout.boxesIn(row)) {
      const distance = distanceTo(box)
      if (!best || distance < best.distance) best = { box, distance }
    }
  }
  return best
}

/** The offset of a page point from its box's corner as shown, in points. */
export function toShown(page: PageInfo, rot: number, x: number, y: number): Point {
  if (rot === 1) return { x: page.h - y, y: x }
  if (rot === 2) return { x: page.w - x, y: page.h - y }
  if (rot === 3) return { x: y, y: page.w - x }
  return { x, y }
}

/** The page point at an offset from its box's corner as shown, in points. */
export function fromShown(page: PageInfo, rot: number, across: number, down: number): Point {
  if (rot === 1) return { x: down, y: page.h - across }
  if (rot === 2) return { x: page.w - across, y: page.h - down }
  if (rot === 3) return { x: page.w - down, y: across }
  return { x: across, y: down }
}

/** The page point under a point of the content, which may lie beside the page. */
export function toPagePt(
  page: PageInfo,
  box: LayoutBox,
  { x, y }: Point,
  { ppp, rot }: Pick<ViewLayout, 'ppp' | 'rot'>
): Point {
  return fromShown(page, rot, (x - box.x) / ppp, (y - box.y) / ppp)
}

/** The CSS transform that turns a page's unrotated frame into its box. */
export function rotTransform(rot: number, width: number, height: number): string | undefined {
  if (rot === 1) return `translate(${height}px, 0) rotate(90deg)`
  if (rot === 2) return `translate(${width}px, ${height}px) rotate(180deg)`
  if (rot === 3) return `translate(0, ${width}px) rotate(270deg)`
  return undefined
}
