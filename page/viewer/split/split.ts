// One document in two halves, each with a zoom and a place of its own. Everything else, such as the
// pages, the selection and Undo, is the document's and so the same in both.
import { app, type SplitDirection } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { type DocView, newView } from '../../core/document/doc-view'
import { ctl } from '../controller'
import { leaveReadingView } from '../navigate'
import { sharedPlace } from '../scroll-target'
import { setSide } from '../side-by-side'

/** Null for a document that isn't split. */
export function splitOf(doc: Doc): SplitDirection | null {
  return app.ui.split?.id === doc.id ? app.ui.split.dir : null
}

/** The second half, which begins where the first one is. */
export function twinOf(doc: Doc): DocView {
  if (!doc.twinOwn) {
    const vc = ctl(doc)
    doc.twinOwn = newView(`${doc.id}#2`, { ...doc.view })
    doc.twinOwn.scrollTo = vc ? sharedPlace(vc) : { page: doc.view.page }
  }
  return doc.twinOwn
}

/** At most one document is split. Without a direction the split ends, and the first half stays. */
export function setSplit(doc: Doc | null, dir: SplitDirection | null): void {
  const before = app.docs.find(({ id }) => id === app.ui.split?.id)
  if (before && (before !== doc || !dir)) join(before)
  app.ui.split = doc && dir ? { id: doc.id, dir } : null
  if (doc && dir) {
    leaveReadingView(doc)
    twinOf(doc)
    setSide(null)
  }
  for (const open of app.docs) open.touch()
  app.notify()
}

function join(doc: Doc): void {
  const { bitmaps } = twinOf(doc)
  doc.frontView = doc.mainView
  doc.twinOwn = undefined
  for (const { bmp } of bitmaps.values()) bmp.close()
  bitmaps.clear()
}

/**
 * Where what began in a half goes on, whichever half the user works in. Once the split has ended, and while
 * a presentation shows one half only, there is no choice.
 */
export function halfOrRest(doc: Doc, half: DocView): DocView {
  return doc.views.includes(half) && !app.ui.presenting ? half : doc.frontView
}

/** From now on commands zoom and move this half. */
export function workInHalf(doc: Doc, half: DocView): void {
  if (doc.frontView === half) return
  doc.frontView = half
  doc.touch()
}
