// Where a document was looked at before each jump, to go back there and forward again.
import type { Doc } from '../core/document/doc'
import type { PageFit, PageMode, ScrollTarget } from '../core/document/view-state'
import { ctl } from './controller'
import { isContinuous } from './layout'
import { placeOf } from './scroll-target'

interface ViewPoint {
  place: ScrollTarget
  /** The scroll position in pixels. */
  top: number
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
  return { place: vc ? placeOf(vc) : { page }, top: vc?.top ?? 0, zoom, fit, mode }
}

/** Records the present view; call it before a jump. */
export function rememberView(doc: Doc): void {
  const history = historyOf(doc)
  const now = present(doc)
  const last = history.back.at(-1)
  if (last?.place.page === now.place.page && Math.abs(last.top - now.top) < SAME_PLACE_PX) return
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

function showPoint(doc: Doc, { place, zoom, fit, mode }: ViewPoint): void {
  const { view } = doc
  const isSameLayout =
    isContinuous(mode) &&
    view.mode === mode &&
    view.fit === fit &&
    Math.abs(view.zoom - zoom) < 0.000001
  doc.goTo(isSameLayout ? place : { page: place.page })
}
