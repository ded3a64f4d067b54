// Moving through a document and changing how it is shown.
import { app } from '../core/app'
import type { Doc } from '../core/document/doc'
import type { DocView } from '../core/document/doc-view'
import type { PageFit, PageMode } from '../core/document/view-state'
import { clamp, unitOf } from '../core/util'
import { ctl, MAX_ZOOM, MIN_ZOOM } from './controller'
import { rememberView } from './history'
import { isSpread } from './layout'
import { choosePane } from './panes/pane-header'
import { keepPoint } from './scroll-target'

/** The factors that zooming in and out steps through. */
const ZOOM_STEPS = [
  0.1, 0.25, 0.33, 0.5, 0.67, 0.75, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3, 4, 5, 6.4, 8, 12, 16,
  24, 32, 64
]

/** The step after (1) or before (-1) a zoom, which may lie between two steps. */
export function nextZoom(zoom: number, direction: 1 | -1): number {
  return direction > 0
    ? (ZOOM_STEPS.find(step => step > zoom + 0.001) ?? MAX_ZOOM)
    : (ZOOM_STEPS.findLast(step => step < zoom - 0.001) ?? MIN_ZOOM)
}

/** Back to the pages, at the one that was read. False when they are in view already. */
export function leaveReadingView(doc: Doc): boolean {
  if (app.ui.reflow !== doc.id) return false
  app.ui.reflow = null
  // The pages were out of sight.
  doc.goTo({ page: doc.view.page })
  app.notify()
  return true
}

/** The zoom as people know it: at 1 the current page is as large as on paper. */
export function zoomOf({ view, pages }: Pick<Doc, 'view' | 'pages'>): number {
  return view.zoom / unitOf(pages[view.page])
}

/** A number fixes the zoom, a name lets it follow the window's size. */
export function setZoom(doc: Doc, zoom: number | PageFit): void {
  const vc = ctl(doc)
  if (!leaveReadingView(doc) && vc) keepPoint(vc)
  if (typeof zoom === 'number') {
    doc.view.fit = null
    doc.view.zoom = clamp(zoom * unitOf(doc.pages[doc.view.page]), MIN_ZOOM, MAX_ZOOM)
  } else doc.view.fit = zoom
  doc.touch()
}

/** The page being read, of how many: those that the file has, or those that a form builds itself (XFA). */
export function pageOf(doc: Doc): { page: number; count: number } {
  if (doc.xfa?.show) return { page: doc.xfa.page, count: doc.xfa.pages.length }
  return { page: doc.view.page, count: doc.count }
}

export function turnPage(doc: Doc, direction: 1 | -1): void {
  goPage(doc, pageOf(doc).page + direction * (doc.xfa?.show ? 1 : pageStep(doc)))
}

/** How many pages one turn passes. */
export function pageStep({ view }: Pick<DocView, 'view'>): number {
  return isSpread(view.mode) ? 2 : 1
}

/** Goes to a page, in the half of a split view that the user works in or in the one given. */
export function goPage(doc: Doc, page: number, half = doc.frontView): void {
  const target = clamp(page, 0, Math.max(0, pageOf(doc).count - 1))
  if (doc.xfa?.show) {
    doc.xfa.goPage?.(target)
    return
  }
  if (half === doc.frontView && Math.abs(target - half.view.page) > 1) rememberView(doc)
  doc.goTo({ page: target }, half)
}

export function setMode(doc: Doc, mode: PageMode): void {
  keepPlace(doc)
  doc.view.mode = mode
  doc.touch()
}

/** Turns the view by clockwise quarters. */
export function turnView(doc: Doc, quarters: number): void {
  keepPlace(doc)
  doc.view.rot = (doc.view.rot + quarters) % 4
  doc.touch()
}

/** Call it before pages are laid out in another way: a page seen from its top is seen so again. */
function keepPlace(doc: Doc): void {
  if (leaveReadingView(doc)) return
  const vc = ctl(doc)
  const { page } = doc.view
  if (!vc || vc.top <= (vc.box(page)?.y ?? 0)) doc.goTo({ page })
}

/** Shows a side pane, or hides it when it is the one that shows; the next start knows the choice. */
export function togglePane(id: string): Promise<void> {
  return choosePane(app.ui.leftPane === id ? null : id)
}

/** The page that a typed label ("iv") or number names; null for text that is neither. */
export function findPage(labels: (string | undefined)[], text: string): number | null {
  const typed = text.trim()
  const labelled = labels.indexOf(typed)
  if (typed && labelled >= 0) return labelled
  const number = Number.parseInt(typed, 10)
  return Number.isNaN(number) ? null : number - 1
}
