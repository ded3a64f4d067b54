// One controller a document view: what other parts ask when they need to find, show or redraw
// something in it.
import type { Annot, Point, Rect } from '../../engine/types'
import { app } from '../core/app'
import type { Doc, DocView } from '../core/document/doc'
import { signal } from '../core/hook'
import { wantsCalm } from '../core/theme'
import { clamp, fromE, normRect, overlaps, UNIT_PT } from '../core/util'
import {
  fromShown,
  isContinuous,
  type LayoutBox,
  NO_LAYOUT,
  nearestBox,
  PAGE_MARGIN,
  pageBox,
  toPagePt,
  toShown,
  type ViewLayout
} from './layout'
import { barAt, ENDS, TALLEST, topAt } from './tall-view'

/** A page point that stays under a screen offset when the next drawing changes the zoom. */
interface ViewAnchor {
  /** Page index. */
  i: number
  px: number
  py: number
  /** Pixels from the scrolling element's top-left corner. */
  sx: number
  sy: number
  /** The current page stays the current one until the view scrolls on. */
  keepsPage?: boolean
}

/** What every handler of a tool receives. */
export interface ToolEvent {
  doc: Doc
  vc: ViewerCtl
  /** Page index; -1 in a release while no page is laid out. */
  i: number
  /** The pointer in page points, whichever way the view is turned. */
  x: number
  y: number
  e: PointerEvent | MouseEvent
  /** Screen pixels per point. */
  ppp: number
  /** False when the pointer is off the page and this is only the nearest one. */
  inside: boolean
}

interface PageHit extends Point {
  i: number
  box: LayoutBox
  inside: boolean
}

type ShownView = Pick<DocView, 'view' | 'bitmaps' | 'scrollTo'>

/** Called to redraw a page's overlay; `scrolled` when only the scroll position changed. */
type PageListener = (scrolled: boolean) => void

export const MIN_ZOOM = 0.1
export const MAX_ZOOM = 64
/** The page at this part of the view's height is the current one. */
const CURRENT_AT = 0.35
/** Pixels that stay in view above a point that is scrolled to. */
const ABOVE_POINT = 40
/** How long a link or an overlay may wait for the scrolling to end. */
const STILL_MS = 100
const LONGEST_WAIT_MS = 600

export class ViewerCtl {
  doc: Doc
  /** The half of the document's view that this one shows. */
  readonly own: ShownView
  /** The scrolling element. */
  el: HTMLElement | null = null
  /** The last layout. */
  lay: ViewLayout = NO_LAYOUT
  /** The scrolling element's inner size, 0 until measured. */
  vw = 0
  vh = 0
  /** The pages that are drawn, in box order. */
  visible: number[] = []
  /** How much less the scroll bar says than the scroll position in the layout is. */
  shift = 0
  /** The scroll bar is held: it says where to go. */
  dragsBar = false
  redraw: () => void = () => {}
  anchor: ViewAnchor | null = null
  private lastAnchor: ViewAnchor | null = null
  pageListeners = new Map<number, Set<PageListener>>()
  /** Where the view was taken last: that page is the current one until the view scrolls on. */
  arrived: { page: number; top: number; anchor?: ViewAnchor } | null = null
  /** Hides the floating page number. */
  showNum: ReturnType<typeof setTimeout> | undefined
  lastScroll = Number.NEGATIVE_INFINITY
  /** Pixels a millisecond, while the view scrolls. */
  speed = 0
  /** How long a page picture takes to come. */
  drawMs = 0
  /** Frees pictures once nothing has been drawn for a while. */
  restTimer: ReturnType<typeof setTimeout> | undefined

  constructor(doc: Doc, own: ShownView = doc) {
    this.doc = doc
    this.own = own
  }

  box(page: number): LayoutBox | undefined {
    return pageBox(this.lay, page)
  }

  /** False in a background tab, whose element has no size and says that it is scrolled to the top. */
  get isShown(): boolean {
    return !!this.el?.clientHeight
  }

  /** The scroll position in the layout. */
  get top(): number {
    return (this.el?.scrollTop ?? 0) + this.shift
  }

  /** Goes to a scroll position in the layout at once. */
  scrollTo(top: number, left = this.el?.scrollLeft ?? 0): void {
    if (!this.el) return
    const to = clamp(top, 0, Math.max(0, this.lay.H - this.vh))
    if (this.isBarOff(to)) this.setShift(to - barAt(to, this.lay.H, this.vh))
    this.el.scrollTo({ top: to - this.shift, left, behavior: 'instant' })
  }

  /** Brings the scroll bar and the place in the document together after the bar moved. */
  followBar(pixels: number): void {
    const { H } = this.lay
    if (!this.el || H <= TALLEST) return
    const bar = this.el.scrollTop
    if (!this.dragsBar) {
      if (this.isBarOff(this.top)) this.scrollTo(this.top)
    } else if (Math.abs(pixels) > this.vh) this.setShift(topAt(bar, H, this.vh) - bar)
  }

  /** Scrolling moves the bar by whole pixels, which is fine while it is about right and has room. */
  private isBarOff(top: number): boolean {
    const { H } = this.lay
    const off = Math.abs(top - this.shift - barAt(top, H, this.vh))
    return off > (H > TALLEST ? Math.min(top, H - this.vh - top, ENDS) / 2 : 0)
  }

  private setShift(pixels: number): void {
    const shift = Math.round(pixels)
    if (shift === this.shift) return
    this.shift = shift
    this.redraw()
  }

  onPage(page: number, listener: PageListener): () => void {
    let listeners = this.pageListeners.get(page)
    if (!listeners) this.pageListeners.set(page, (listeners = new Set()))
    listeners.add(listener)
    return () => {
      listeners.delete(listener)
      if (!listeners.size && this.pageListeners.get(page) === listeners)
        this.pageListeners.delete(page)
    }
  }

  /** The pages that are on the screen now, while `visible` may already be what comes next. */
  get mountedPages(): number[] {
    return [...this.pageListeners.keys()]
  }

  emitPage(page: number, scrolled = false): void {
    const listeners = this.pageListeners.get(page)
    if (listeners) for (const listener of [...listeners]) listener(scrolled)
  }

  /** The page under a screen point; `loose` also takes the nearest one. */
  hit(clientX: number, clientY: number, loose = false): PageHit | null {
    const content = this.el?.firstElementChild
    if (!content) return null
    const corner = content.getBoundingClientRect()
    const at = { x: clientX - corner.left, y: clientY - corner.top + this.shift }
    const found = nearestBox(this.lay, at.x, at.y)
    if (!found || (found.distance > 0 && !loose)) return null
    const { box, distance } = found
    const page = this.doc.pages[box.i]
    // Pages may have gone since they were laid out.
    if (!page) return null
    const point = toPagePt(page, box, at, this.lay)
    return { i: box.i, ...point, box, inside: distance === 0 }
  }

  /** Keeps what is under a screen point, or near the top of the view, in place through a zoom. */
  setAnchor(clientX?: number, clientY?: number): void {
    if (!this.el) return
    const corner = this.el.getBoundingClientRect()
    const x = clientX ?? corner.left + this.vw / 2
    const y = clientY ?? corner.top + Math.min(80, this.vh / 3)
    const hit = this.hit(x, y, true)
    if (!hit) return
    const anchor = { i: hit.i, px: hit.x, py: hit.y, sx: x - corner.left, sy: y - corner.top }
    const { lastAnchor: last } = this
    const same = last?.i === anchor.i && last.sx === anchor.sx && last.sy === anchor.sy
    const off = same ? Math.hypot(last.px - hit.x, last.py - hit.y) * this.lay.ppp : 0
    // Views scroll by whole pixels: over the many steps of a zoom the differences would add up.
    this.anchor = this.lastAnchor = same && off < 2 ? last : anchor
  }

  /** Brings the anchor's page point to its place in the view. */
  scrollToAnchor({ i, px, py, sx, sy }: ViewAnchor): void {
    const box = this.box(i)
    const page = this.doc.pages[i]
    if (!box || !page) return
    const { ppp, rot } = this.lay
    const shown = toShown(page, rot, px, py)
    this.scrollTo(box.y + shown.y * ppp - sy, box.x + shown.x * ppp - sx)
  }

  /** Keeps the place that is being read, and its page the current one. */
  anchorCurrent(): void {
    if (!this.isShown) {
      this.own.scrollTo = { page: this.own.view.page }
      return
    }
    const kept = this.restsAt()?.anchor
    if (kept) {
      // Through any number of changes it is the same place.
      this.anchor = kept
      return
    }
    const { page } = this.own.view
    const corner = this.el?.getBoundingClientRect()
    const box = this.box(page)
    if (!this.el || !corner || !box) return
    const left = box.x - this.el.scrollLeft
    // In a spread the middle lies between the pages.
    const x = clamp(this.vw / 2, left + 1, left + box.w - 1)
    this.setAnchor(corner.left + x, corner.top + CURRENT_AT * this.vh)
    if (this.anchor) this.anchor = { ...this.anchor, keepsPage: true }
  }

  zoomBy(factor: number, clientX: number, clientY: number): void {
    const { view } = this.own
    this.setAnchor(clientX, clientY)
    view.fit = null
    view.zoom = clamp(view.zoom * factor, MIN_ZOOM, MAX_ZOOM)
    this.doc.touch()
  }

  /** Brings a page, or a point of it, into view. */
  scrollToPage(wanted: number, y = 0, smooth = false, x?: number): void {
    const { doc, own, el } = this
    const { view } = own
    const page = clamp(wanted, 0, Math.max(0, doc.count - 1))
    const box = this.box(page)
    if (!isContinuous(view.mode)) {
      view.page = page
      if (!box) {
        // The next drawing lays out that page's row and comes back here.
        own.scrollTo = { page, y, x }
        doc.touch()
        return
      }
    }
    // A document that isn't on screen has no height to scroll; its next drawing comes back here.
    if (!box || !el?.clientHeight) {
      own.scrollTo = { page, y, x }
      return
    }
    const { ppp, rot } = this.lay
    // Without a point it is the top of the page as shown, whichever way the view is turned.
    const shown = x || y ? toShown(doc.pages[page]!, rot, x ?? 0, y) : { x: 0, y: 0 }
    const point = x || y ? box.y + shown.y * ppp : this.startOf(box)
    const above = Math.min(point, y ? ABOVE_POINT : 10)
    const left = x === undefined ? this.leftFor(box) : Math.max(0, box.x + shown.x * ppp - 60)
    const start = this.top
    this.scrollTo(point - above, left)
    // A zoom that follows the page changes now. The page may be too small, or too far down the last
    // view, to be found there by a point that it would keep in place.
    const sx = clamp(this.vw / 2, box.x - left, box.x + box.w - left)
    const at = toPagePt(doc.pages[page]!, box, { x: left + sx, y: point }, this.lay)
    const anchor = { i: page, px: at.x, py: at.y, sx, sy: above, keepsPage: true }
    this.arrived = { page, top: this.top, anchor }
    if (smooth && !wantsCalm()) {
      const bar = el.scrollTop
      // A long way passes pages that nobody can read: only its last part is shown.
      el.scrollTo({
        top: clamp(start - this.shift, bar - 2 * this.vh, bar + 2 * this.vh),
        behavior: 'instant'
      })
      el.scrollTo({ top: bar, left, behavior: 'smooth' })
    }
    view.page = page
  }

  /** Where a page begins, or the taller one beside it, as long as this one stays in view. */
  private startOf({ i, y }: LayoutBox): number {
    const start = Math.min(...this.lay.boxesIn(this.lay.rowOf(i)).map(box => box.y))
    return y - start < this.vh / 2 ? start : y
  }

  /** The `y` with which `scrollToPage` shows a page as it is shown now; 0 in a turned view. */
  scrollOffset(page: number): number {
    const box = this.box(page)
    if (!box || !this.el?.clientHeight || this.lay.rot) return 0
    return (this.top - box.y + ABOVE_POINT) / this.lay.ppp
  }

  /** The scroll position across at which a page is in view: the present one when it will do. */
  leftFor({ x, w }: LayoutBox): number {
    const left = this.el?.scrollLeft ?? 0
    if (w + 2 * PAGE_MARGIN > this.vw)
      return clamp(left, x - PAGE_MARGIN, x + w + PAGE_MARGIN - this.vw)
    // Among wider pages a narrow one may stand beside the view.
    return x >= left && x + w <= left + this.vw ? left : x + w / 2 - this.vw / 2
  }

  /** Where the view was taken, while it is still there. */
  private restsAt() {
    return this.arrived && Math.abs(this.arrived.top - this.top) < 2 ? this.arrived : null
  }

  /** The page that counts as current at the scroll position. */
  currentPage(): number {
    if (!this.el) return this.own.view.page
    // Small pages and the last ones can't come to the line below.
    const arrived = this.restsAt()
    if (arrived && this.visibleRect(arrived.page)) return arrived.page
    const probe = this.top + CURRENT_AT * this.vh
    return nearestBox(this.lay, null, probe)?.box.i ?? this.own.view.page
  }

  /** The part of a page that is in view, in page points. */
  visibleRect(page: number): Rect | null {
    const box = this.box(page)
    if (!box || !this.el) return null
    const { scrollLeft } = this.el
    const scrollTop = this.top
    const left = Math.max(box.x, scrollLeft)
    const top = Math.max(box.y, scrollTop)
    const right = Math.min(box.x + box.w, scrollLeft + this.vw)
    const bottom = Math.min(box.y + box.h, scrollTop + this.vh)
    if (right <= left || bottom <= top) return null
    const { ppp, rot } = this.lay
    const info = this.doc.pages[page]
    if (!info) return null
    const a = fromShown(info, rot, (left - box.x) / ppp, (top - box.y) / ppp)
    const b = fromShown(info, rot, (right - box.x) / ppp, (bottom - box.y) / ppp)
    return normRect(a.x, a.y, b.x, b.y)
  }

  /** Where a rectangle of a page is in the window, in pixels. */
  onScreen(page: number, { x, y, w, h }: Rect): Rect | null {
    const [box, info] = [this.box(page), this.doc.pages[page]]
    const corner = this.el?.getBoundingClientRect()
    if (!box || !info || !corner) return null
    const { ppp, rot } = this.lay
    const [a, b] = [toShown(info, rot, x, y), toShown(info, rot, x + w, y + h)]
    const shown = normRect(a.x * ppp, a.y * ppp, b.x * ppp, b.y * ppp)
    const left = corner.left + box.x - this.el!.scrollLeft
    return { ...shown, x: left + shown.x, y: corner.top + box.y - this.top + shown.y }
  }

  /** Whether all of a page's rectangle can be seen: nothing of the window lies over it. */
  isInSight(page: number, rect: Rect): boolean {
    const at = this.onScreen(page, rect)
    const view = this.el?.getBoundingClientRect()
    if (!at || !view) return false
    const isInside =
      at.x >= view.left &&
      at.y >= view.top &&
      at.x + at.w <= view.left + this.vw &&
      at.y + at.h <= view.top + this.vh
    return isInside && ![...covers].some(cover => overlaps(at, boxOf(cover)))
  }

  /** Brings a page's rectangle into sight, unless it is. */
  reveal(page: number, rect: Rect): void {
    if (this.isInSight(page, rect)) return
    if (!this.visibleRect(page)) this.scrollToPage(page)
    // The next drawing lays the page out and comes back here.
    if (this.own.scrollTo) this.own.scrollTo = { page, rect }
    else if (!this.isInSight(page, rect)) {
      const [px, py] = [rect.x + rect.w / 2, rect.y + rect.h / 2]
      this.scrollToAnchor({ i: page, px, py, sx: this.vw / 2, sy: this.vh / 2 })
    }
    this.own.view.page = page
  }

  /** Takes note of a new scroll position. */
  scrolledBy(pixels: number): void {
    const now = performance.now()
    const elapsed = now - this.lastScroll
    // After a rest it is a jump, which says nothing about the next one.
    const speed = Math.abs(pixels) / Math.max(elapsed, 8)
    this.speed = elapsed > STILL_MS ? 0 : (this.speed + speed) / 2
    this.lastScroll = now
  }

  /** Whether a page of this height in pixels is gone again before its picture comes. */
  outruns(height: number): boolean {
    const scrolling = performance.now() - this.lastScroll < STILL_MS
    return scrolling && this.speed * this.drawMs > height
  }

  /**
   * Runs a job once the view has stopped scrolling, so that it doesn't keep the engine from pages
   * that come into view. Answers what calls it off.
   */
  whenStill(job: () => void): () => void {
    const asked = performance.now()
    let timer: ReturnType<typeof setTimeout>
    const look = () => {
      const now = performance.now()
      const rest = this.lastScroll + STILL_MS - now
      if (rest <= 0 || now - asked > LONGEST_WAIT_MS) job()
      else timer = setTimeout(look, rest)
    }
    timer = setTimeout(look, 0)
    return () => clearTimeout(timer)
  }
}

/** What lies over the views, such as the find bar. */
export const covers = new Set<Element>()

function boxOf(element: Element): Rect {
  const { x, y, width: w, height: h } = element.getBoundingClientRect()
  return { x, y, w, h }
}

/** The controllers of the views on screen, by view key. */
export const controllers = new Map<string, ViewerCtl>()

/** Told of every scroll of every view. */
export const viewScrolled = signal<[doc: Doc, el: HTMLElement]>()

/** The controller of the view, or of the half of it, that the user works in. */
export function ctl(doc: Doc | null | undefined): ViewerCtl | undefined {
  return doc ? controllers.get(doc.viewKey) : undefined
}

export function annotRect(annot: Annot): Rect {
  return fromE(annot.rect)
}

/** The distance of the grid's lines in points. */
export function gridStep(): number {
  const { gridStep: step, units } = app.settings
  if (step > 0) return step
  if (units === 'cm' || units === 'mm') return 5 * UNIT_PT.mm
  return units === 'pt' ? 12 : 18
}
