// Where a view goes, and what it keeps in place. Whoever wants either sets the view's one target
// (`Doc.goTo`, `keepPoint`), which waits until the view is on screen and its pages are laid out. Of
// several the last one holds, but keeping a place never stands in the way of going to another.
import type { Point, Rect } from '../../engine/types'
import type { PageTarget, PinnedPoint, ScrollTarget } from '../core/document/view-state'
import { wantsCalm } from '../core/theme'
import { clamp } from '../core/util'
import type { ViewerCtl } from './controller'
import { type LayoutBox, nearestBox, toPagePt, toShown } from './layout'

/** The page at this part of the view's height is the current one. */
const CURRENT_AT = 0.35
/** Pixels that stay in view above a page, above a point of it, and beside a part that is wide. */
const ABOVE_PAGE = 10
const ABOVE_POINT = 40
const BESIDE_PART = 60
/** Views scroll by whole pixels. */
const SAME_PX = 2

/** Takes the view to its target. Call it once the pages are laid out. */
export function reachTarget(vc: ViewerCtl): void {
  const { own, reached } = vc
  if (!vc.isShown) {
    // A glide that went out of sight ends when it is back.
    if (reached && glides(vc)) own.scrollTo ??= reached.target
    return
  }
  const target = own.scrollTo
  own.scrollTo = null
  if (!target || !vc.box(target.page)) return
  const start = vc.top
  if ('at' in target) pin(vc, target)
  else if (target.rect) reveal(vc, target, target.rect)
  else pin(vc, pinnedLine(vc, target))
  if ('smooth' in target && target.smooth && !wantsCalm()) glideFrom(vc, start)
}

/** Brings a part of a page into sight. */
function reveal(vc: ViewerCtl, target: PageTarget, rect: Rect): void {
  const { page, y } = target
  if (vc.isInSight(page, rect)) return
  if (y !== undefined || !vc.visibleRect(page)) pin(vc, pinnedLine(vc, target))
  if (vc.isInSight(page, rect)) return
  const middle = { x: rect.x + rect.w / 2, y: rect.y + rect.h / 2 }
  if (y === undefined) pin(vc, { page, point: middle, at: { x: vc.vw / 2, y: vc.vh / 2 } })
  else pin(vc, { page, point: { x: rect.x, y }, at: { x: BESIDE_PART, y: ABOVE_POINT } })
}

function pin(vc: ViewerCtl, target: PinnedPoint): void {
  const { page, point, at } = target
  const { ppp, rot } = vc.lay
  const box = vc.box(page)!
  const shown = toShown(vc.doc.pages[page]!, rot, point.x, point.y)
  if (vc.reached) vc.reached.from = undefined
  const left = box.x + shown.x * ppp - at.x
  // Where another page is wider, a fitted one wouldn't be whole in view by itself.
  vc.scrollTo(box.y + shown.y * ppp - at.y, vc.own.view.fit ? vc.leftFor(box, left) : left)
  // A view that hasn't moved is still where it was taken before.
  if (!target.keeps || !restsAt(vc)) vc.reached = { target, top: vc.top }
}

/** The top or the end of a page, or a height of it, with the place below the view's top where it shows. */
function pinnedLine(vc: ViewerCtl, target: PageTarget): PinnedPoint {
  const { page, y, end, above = y ? ABOVE_POINT : ABOVE_PAGE } = target
  const { ppp, rot } = vc.lay
  const info = vc.doc.pages[page]!
  const box = vc.box(page)!
  let line = end ? box.y + box.h : startOf(vc, box)
  if (y) line = box.y + toShown(info, rot, 0, y).y * ppp
  const left = vc.leftFor(box)
  const at = { x: clamp(vc.vw / 2, box.x - left, box.x + box.w - left), y: Math.min(line, above) }
  return { page, point: toPagePt(info, box, { x: left + at.x, y: line }, vc.lay), at }
}

/** Where a page begins, or the taller one beside it, as long as this one stays in view. */
function startOf({ lay, vh }: ViewerCtl, { i, y }: LayoutBox): number {
  const start = Math.min(...lay.boxesIn(lay.rowOf(i)).map(box => box.y))
  return y - start < vh / 2 ? start : y
}

/** A long way passes pages that nobody can read: only its last part is shown. */
function glideFrom(vc: ViewerCtl, start: number): void {
  const el = vc.el!
  const { scrollTop: top, scrollLeft: left } = el
  const near = clamp(start - vc.shift, top - 2 * vc.vh, top + 2 * vc.vh)
  el.scrollTo({ top: near, behavior: 'instant' })
  if (el.scrollTop === top) return
  vc.reached!.from = el.scrollTop
  el.scrollTo({ top, left, behavior: 'smooth' })
}

const glides = ({ reached }: ViewerCtl) => reached?.from !== undefined

/** Takes note that the view has stopped scrolling. */
export function endGlide({ reached, el }: ViewerCtl): void {
  // The jump to where a glide begins ends first.
  if (reached && reached.from !== el!.scrollTop) reached.from = undefined
}

/** How far below the view's top one looks when the pages get another size. */
const upperLine = ({ vh }: ViewerCtl) => Math.min(80, vh / 3)

/** Keeps what is under a screen point, or near the top of the view, in place through a zoom. */
export function keepPoint(vc: ViewerCtl, clientX?: number, clientY?: number): void {
  const { own, reached } = vc
  if (!vc.isShown || (own.scrollTo && !isKept(own.scrollTo))) return
  // A page that was gone to stays at its top, and a match where it shows.
  const rests = clientX === undefined || glides(vc) ? restsAt(vc) : null
  if (rests) {
    own.scrollTo = rests
    return
  }
  const corner = vc.el!.getBoundingClientRect()
  const x = clientX ?? corner.left + vc.vw / 2
  const y = clientY ?? corner.top + upperLine(vc)
  const hit = vc.hit(x, y, true)
  if (!hit) return
  const at = { x: x - corner.left, y: y - corner.top }
  const last = reached?.target
  const isSame =
    last?.page === hit.i &&
    last.at.x === at.x &&
    last.at.y === at.y &&
    Math.hypot(last.point.x - hit.x, last.point.y - hit.y) * vc.lay.ppp < SAME_PX
  // Over the many steps of a zoom the parts of a pixel would add up.
  const point = isSame ? last.point : { x: hit.x, y: hit.y }
  own.scrollTo = { page: hit.i, point, at, keeps: true }
}

const isKept = (target: ScrollTarget) => 'at' in target && !!target.keeps

/** Where the view is, or is about to be, with the current page: a target that leads back there. */
export function placeOf(vc: ViewerCtl): ScrollTarget {
  const { own } = vc
  const { page } = own.view
  if (own.scrollTo && !isKept(own.scrollTo)) return own.scrollTo
  if (!vc.vh || !vc.box(page) || !vc.doc.pages[page]) return { page }
  // Through any number of changes it is the same place.
  const reached = restsAt(vc)
  return reached?.page === page ? reached : pinned(vc, page)
}

/** Where another view of the document begins, to show the same. */
export function sharedPlace(vc: ViewerCtl): ScrollTarget {
  const { page } = vc.own.view
  return vc.isShown && vc.box(page) ? pinned(vc, page, upperLine(vc)) : { page }
}

/** What of the page lies at a height of the view, by default where the page being read is. */
function pinned(vc: ViewerCtl, page: number, y = CURRENT_AT * vc.vh): PinnedPoint {
  const box = vc.box(page)!
  const left = vc.scrolled.x
  // In a spread the middle lies between the pages.
  const at: Point = { x: clamp(vc.vw / 2, box.x - left + 1, box.x + box.w - left - 1), y }
  const point = { x: left + at.x, y: vc.top + at.y }
  return { page, point: toPagePt(vc.doc.pages[page]!, box, point, vc.lay), at }
}

/** The target that the view was taken to last, while it is still there or on its way. */
function restsAt(vc: ViewerCtl): PinnedPoint | null {
  const { reached, top, lay, el } = vc
  if (!reached || reached.target.keeps) return null
  // A view that has become higher can't be scrolled as far down any more.
  const place = Math.min(reached.top, Math.max(0, lay.H - el!.clientHeight))
  return glides(vc) || Math.abs(place - top) < SAME_PX ? reached.target : null
}

/** The page that counts as current at the scroll position. */
export function currentPage(vc: ViewerCtl): number {
  // Small pages and the last ones can't come to the line below.
  const reached = restsAt(vc)
  if (reached && (glides(vc) || vc.visibleRect(reached.page))) return reached.page
  return nearestBox(vc.lay, null, vc.top + CURRENT_AT * vc.vh)?.box.i ?? vc.own.view.page
}
