// Zooming to a part of a page: to what it shows, or to what is selected.
import type { Rect } from '../../engine/types'
import { app } from '../core/app'
import type { Doc } from '../core/document/doc'
import { selRects } from '../core/document/text-geometry'
import { clamp, normRect, PX, unionRects } from '../core/util'
import { annotRect, ctl, MIN_ZOOM } from './controller'
import { fromShown, toShown } from './layout'
import { leaveReadingView } from './navigate'
import { rangeOnPage } from './tools/text-selection'

/** Screen pixels that stay free beside the area, or above it. */
const ROOM_PX = 24
const MAX_ZOOM = 32

/** Points around the area stay in view, too. With `widthOnly` its top comes to the top of the view. */
export function zoomToRect(
  doc: Doc,
  page: number,
  rect: Rect,
  { widthOnly = false, margin = 10 } = {}
): void {
  const vc = ctl(doc)
  const info = doc.pages[page]
  if (!vc || !info) return
  leaveReadingView(doc)
  const { view } = doc
  const rot = view.rot % 4
  const a = toShown(info, rot, rect.x, rect.y)
  const b = toShown(info, rot, rect.x + rect.w, rect.y + rect.h)
  const { x, y, w, h } = normRect(a.x, a.y, b.x, b.y)
  const fit = (room: number, length: number) => (room - 2 * ROOM_PX) / ((length + 2 * margin) * PX)
  const across = fit(vc.vw, w)
  view.fit = null
  view.zoom = clamp(widthOnly ? across : Math.min(across, fit(vc.vh, h)), MIN_ZOOM, MAX_ZOOM)
  const point = fromShown(info, rot, x + w / 2, widthOnly ? y - margin : y + h / 2)
  doc.goTo({ page, point, at: { x: vc.vw / 2, y: widthOnly ? ROOM_PX : vc.vh / 2 } })
}

/** Leaves out the page's empty margins. */
export async function fitContent(doc: Doc): Promise<void> {
  const { page } = doc.view
  const { w, h } = doc.pages[page]!
  const content = await doc.engine.call('contentBounds', doc.id, page)
  zoomToRect(doc, page, content ?? { x: 0, y: 0, w, h }, { widthOnly: true, margin: 8 })
}

export async function zoomToSelection(doc: Doc): Promise<void> {
  const { sel } = doc
  const rects = await selectedRects(doc)
  if (!sel || sel.kind === 'pages' || !rects.length)
    return app.toast('Select something on the page first.')
  zoomToRect(doc, sel.page, unionRects(rects), { margin: 16 })
}

/** On the selection's first page. */
async function selectedRects(doc: Doc): Promise<Rect[]> {
  const { sel } = doc
  if (sel?.kind === 'annots') {
    const annots = await doc.annots(sel.page)
    return annots.filter(({ id }) => sel.ids.includes(id)).map(annotRect)
  }
  if (sel?.kind !== 'text') return []
  const text = await doc.text(sel.page)
  const range = rangeOnPage(sel, sel.page, text.n)
  return range ? selRects(text, ...range) : []
}
