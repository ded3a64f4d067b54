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

/** Boxes `from` up to but not including `to` stand side by side between `top` and `bottom`. */
interface LayoutRow {
  top: number
  bottom: number
  from: number
  to: number
}

export interface ViewLayout {
  /** Screen pixels per page point. */
  ppp: number
  /** Clockwise quarter turns of the pages in their boxes. */
  rot: number
  W: number
  H: number
  /** Row by row; within a row the left page comes first. */
  boxes: LayoutBox[]
  /** From the top down, so that a position is found by halving. */
  rows: LayoutRow[]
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

function layOut(doc: LaidOut, current: number, viewWidth: number, viewHeight: number): ViewLayout {
  const { pages, view } = doc
  const spread = isSpread(view.mode)
  const turned = view.rot % 2 === 1
  const width = (page: PageInfo) => (turned ? page.h : page.w)
  const height = (page: PageInfo) => (turned ? page.w : page.h)
  const gap = PAGE_GAP / PX

  /** The first page of a row; below 0 where the cover page leaves the first slot empty. */
  const firstOf = (row: number) => (spread ? row * 2 - (view.cover ? 1 : 0) : row)
  const rowCount = spread ? Math.ceil((pages.length + (view.cover ? 1 : 0)) / 2) : pages.length
  const [start, end] = isContinuous(view.mode)
    ? [0, pages.length ? rowCount : 0]
    : [current, Math.min(current + 1, pages.length ? rowCount : 0)]

  let widest = 1
  for (let row = start; row < end; row++) {
    const a = pages[firstOf(row)]
    const b = spread ? pages[firstOf(row) + 1] : undefined
    // An empty slot is as wide as the page beside it.
    const rowWidth = spread ? width(a ?? b!) + width(b ?? a!) + gap : width(a!)
    if (rowWidth > widest) widest = rowWidth
  }

  const roomWidth = Math.max(100, viewWidth - 2 * PAGE_MARGIN - 2)
  const roomHeight = Math.max(100, viewHeight - 2 * PAGE_MARGIN)
  let ppp = view.zoom * PX
  if (view.fit === 'width') ppp = roomWidth / widest
  else if (view.fit) {
    const first = firstOf(current)
    const real = pages.slice(Math.max(0, first), first + (spread ? 2 : 1))
    const w = real.reduce((sum, page) => sum + width(page), spread ? gap : 0)
    const h = Math.max(1, ...real.map(height))
    ppp = roomHeight / h
    if (view.fit === 'page') ppp = Math.min(ppp, roomWidth / Math.max(1, w))
  }
  ppp = clamp(ppp, MIN_ZOOM * PX, MAX_ZOOM * PX)

  const W = Math.max(viewWidth, widest * ppp + 2 * PAGE_MARGIN)
  const boxes: LayoutBox[] = []
  const rows: LayoutRow[] = []
  let top = PAGE_MARGIN
  for (let row = start; row < end; row++) {
    const first = firstOf(row)
    const from = boxes.length
    const a = pages[first]
    const b = spread ? pages[first + 1] : undefined
    const rowHeight = Math.max(a ? height(a) : 0, b ? height(b) : 0) * ppp
    const place = (i: number, x: (w: number) => number) => {
      const page = pages[i]
      if (!page) return
      const pw = width(page)
      const w = pw * ppp
      const h = height(page) * ppp
      boxes.push({ i, x: x(w), y: top + (rowHeight - h) / 2, w, h, pw })
    }
    if (spread) {
      const [left, right] = view.rtl ? [b, a] : [a, b]
      const spine = spineOf(left && width(left) * ppp, right && width(right) * ppp, W)
      place(view.rtl ? first + 1 : first, w => spine - PAGE_GAP / 2 - w)
      place(view.rtl ? first : first + 1, () => spine + PAGE_GAP / 2)
    } else place(first, w => (W - w) / 2)
    rows.push({ top, bottom: top + rowHeight, from, to: boxes.length })
    top += rowHeight + PAGE_GAP
  }
  let H = (rows.length ? top - PAGE_GAP : PAGE_MARGIN) + PAGE_MARGIN
  if (!isContinuous(view.mode)) H = Math.max(H, viewHeight)
  return { ppp, rot: view.rot % 4, W, H, boxes, rows }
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

/** The first row that ends at or below `y`; the number of rows when none does. */
function rowAt({ rows }: Pick<ViewLayout, 'rows'>, y: number): number {
  let low = 0
  let high = rows.length
  while (low < high) {
    const middle = (low + high) >> 1
    if (rows[middle]!.bottom < y) low = middle + 1
    else high = middle
  }
  return low
}

/** The pages whose boxes reach into a band of the content, in box order. */
export function pagesBetween(layout: ViewLayout, top: number, bottom: number): number[] {
  const found: number[] = []
  for (let r = rowAt(layout, top); r < layout.rows.length; r++) {
    const row = layout.rows[r]!
    if (row.top > bottom) break
    for (let k = row.from; k < row.to; k++) {
      const box = layout.boxes[k]!
      if (box.y <= bottom && box.y + box.h >= top) found.push(box.i)
    }
  }
  return found
}

/**
 * The box nearest to a point of the content, the first one on a tie. Without an `x` only the height
 * counts.
 */
export function nearestBox(
  { rows, boxes }: ViewLayout,
  x: number | null,
  y: number
): { box: LayoutBox; distance: number } | null {
  let best: { box: LayoutBox; distance: number } | null = null
  const distanceTo = (box: LayoutBox) => {
    const dx = x === null ? 0 : Math.max(box.x - x, 0, x - box.x - box.w)
    return Math.hypot(dx, Math.max(box.y - y, 0, y - box.y - box.h))
  }
  const nearestInRow = (row: LayoutRow) =>
    Math.min(...boxes.slice(row.from, row.to).map(distanceTo))

  // Upwards from the point for as long as a row could hold a nearer page, then down from there.
  const start = rowAt({ rows }, y)
  let first = start
  let reach = Number.POSITIVE_INFINITY
  while (first > 0 && y - rows[first - 1]!.bottom <= reach)
    reach = Math.min(reach, nearestInRow(rows[--first]!))
  for (let r = first; r < rows.length; r++) {
    const row = rows[r]!
    if (best && row.top - y >= best.distance) break
    for (const box of boxes.slice(row.from, row.to)) {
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
