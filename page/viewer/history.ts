// Where a document was looked at before each jump, to go back there and forward again.
import type { Doc, DocView } from '../core/document/doc'
import type { PageFit, PageMode } from '../core/document/view-state'
import { clamp } from '../core/util'
import { controllers, ctl } from './controller'
import { isContinuous } from './layout'

interface ViewPoint {
  page: number
  /** The viewer's scroll position in pixels. */
  top: number
  left: number
  zoom: number
  fit: PageFit | null
  mode: PageMode
}

interface ViewHistory {
  /** The oldest first. */
  back: ViewPoint[]
  /** The views gone back from, the latest last. */
  fwd: ViewPoint[]
}

const MOST_VIEWS = 80
/** A view this close to the last recorded one is the same place. */
const SAME_PLACE_PX = 60

const histories = new WeakMap<Doc, ViewHistory>()

function historyOf(doc: Doc): ViewHistory {
  let history = histories.get(doc)
  if (!history) histories.set(doc, (history = { back: [], fwd: [] }))
  return history
}

function present(doc: Doc): ViewPoint {
  const { page, zoom, fit, mode } = doc.view
  const vc = ctl(doc)
  return { page, top: vc?.top ?? 0, left: vc?.el?.scrollLeft ?? 0, zoom, fit, mode }
}

/** Records the present view; call it before a jump. */
export function rememberView(doc: Doc): void {
  const history = historyOf(doc)
  const now = present(doc)
  const last = history.back.at(-1)
  if (last?.page === now.page && Math.abs(last.top - now.top) < SAME_PLACE_PX) return
  history.back.push(now)
  if (history.back.length > MOST_VIEWS) history.back.shift()
  history.fwd = []
}

export function canBack(doc: Doc): boolean {
  return historyOf(doc).back.length > 0
}

export function canForward(doc: Doc): boolean {
  return historyOf(doc).fwd.length > 0
}

export function viewBack(doc: Doc): void {
  const { back, fwd } = historyOf(doc)
  step(doc, back, fwd)
}

export function viewForward(doc: Doc): void {
  const { back, fwd } = historyOf(doc)
  step(doc, fwd, back)
}

function step(doc: Doc, from: ViewPoint[], to: ViewPoint[]): void {
  const point = from.pop()
  if (!point) return
  to.push(present(doc))
  showPoint(doc, point)
}

function showPoint(doc: Doc, point: ViewPoint): void {
  const { view } = doc
  const vc = ctl(doc)
  const page = clamp(point.page, 0, Math.max(0, doc.count - 1))
  view.page = page
  const sameLayout =
    view.mode === point.mode &&
    view.fit === point.fit &&
    Math.abs(view.zoom - point.zoom) < 0.000001
  if (vc?.el && sameLayout && isContinuous(view.mode)) {
    vc.scrollTo(point.top, point.left)
    vc.arrived = { page, top: vc.top }
  } else showPage(doc, page)
  doc.touch()
}

/** Scrolls to the top of a page, now or once the document is on screen. */
export function showPage(half: Pick<DocView, 'viewKey' | 'scrollTo'>, page: number): void {
  const vc = controllers.get(half.viewKey)
  if (vc) vc.scrollToPage(page)
  else half.scrollTo = { page }
}
