// One controller a document view: what other parts ask when they need to find, show or redraw
// something in it.
import type { Annot, Point, Rect } from '../../engine/types'
import type { Doc } from '../core/document/doc'
import type { DocView } from '../core/document/doc-view'
import type { PinnedPoint } from '../core/document/view-state'
import { signal } from '../core/hook'
import { clamp, fromE, normRect, overlaps } from '../core/util'
import {
  fromShown,
  type LayoutBox,
  NO_LAYOUT,
  nearestBox,
  PAGE_MARGIN,
  pageBox,
  toPagePt,
  toShown,
  type ViewLayout
} from './layout'
import { Pace } from './pace'
import { keepPoint } from './scroll-target'
import { barAt, ENDS, TALLEST, topAt } from './tall-view'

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

/** Called to redraw a page's overlay; `scrolled` when only the scroll position changed. */
type PageListener = (scrolled: boolean) => void

export const MIN_ZOOM = 0.1
export const MAX_ZOOM = 64

export class ViewerCtl {
  doc: Doc
  /** The half of the document's view that this one shows. */
  readonly own: DocView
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
  pageListeners = new Map<number, Set<PageListener>>()
  /** Where the view was taken last, and the scroll position there. It glides there `from` another one. */
  reached: { target: PinnedPoint; top: number; from?: number } | null = null
  readonly pace = new Pace()
  #scrolled: Point = { x: 0, y: 0 }
  /** Frees pictures once nothing has been drawn for a while. */
  restTimer: ReturnType<typeof setTimeout> | undefined

  constructor(doc: Doc, own: DocView) {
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

  /** How far the element is scrolled, or was when it was last seen. */
  get scrolled(): Point {
    if (this.isShown) this.#scrolled = { x: this.el!.scrollLeft, y: this.el!.scrollTop }
    return this.#scrolled
  }

  /** The scroll position in the layout. */
  get top(): number {
    return this.scrolled.y + this.shift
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

  zoomBy(factor: number, clientX: number, clientY: number): void {
    const { view } = this.own
    keepPoint(this, clientX, clientY)
    view.fit = null
    view.zoom = clamp(view.zoom * factor, MIN_ZOOM, MAX_ZOOM)
    this.doc.touch()
  }

  /** The scroll position nearest to `left` at which a page is in view, with all of its spread if that fits. */
  leftFor(box: LayoutBox, left = this.el?.scrollLeft ?? 0): number {
    const row = this.lay.boxesIn(this.lay.rowOf(box.i))
    const start = Math.min(...row.map(({ x }) => x))
    const end = Math.max(...row.map(({ x, w }) => x + w))
    const [x, w] = end - start + 2 * PAGE_MARGIN > this.vw ? [box.x, box.w] : [start, end - start]
    if (w + 2 * PAGE_MARGIN > this.vw)
      return clamp(left, x - PAGE_MARGIN, x + w + PAGE_MARGIN - this.vw)
    // Among wider pages a narrow one may stand beside the view.
    return x >= left && x + w <= left + this.vw ? left : x + w / 2 - this.vw / 2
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
