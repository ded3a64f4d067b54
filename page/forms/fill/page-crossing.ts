// Tab beyond a page's last field. Only the pages in sight have their fields in the window, so the
// browser's own Tab would leave the form.
import type { Doc } from '../../core/document/doc'
import { stopTypingAhead, typeAhead } from '../../core/document/type-ahead'
import { ctl } from '../../viewer/controller'
import { cachedLogic } from '../logic/form-logic'
import { formEdit } from './editing'

/** The page that is to take the focus as soon as its fields are there. */
let crossing: { view: string; page: number; step: number } | null = null

/** The nearest page with fields after (1) or before (-1) this one. */
export function nextPageWithFields(doc: Doc, from: number, step: number): number | undefined {
  const [page] = [...(cachedLogic(doc)?.widgets.values() ?? [])]
    .flat()
    .filter(widget => widget.isFillable && (widget.page - from) * step > 0)
    .map(widget => widget.page)
    .sort((a, b) => (a - b) * step)
  return page
}

/** Goes there; false when there is none. */
export function crossPages(doc: Doc, from: number, step: number): boolean {
  const page = nextPageWithFields(doc, from, step)
  if (page === undefined) return false
  crossing = { view: doc.viewKey, page, step }
  // That page may take a moment.
  typeAhead({ inForm: true })
  const over = new AbortController()
  const giveUp = (event: Event) => {
    if (event instanceof KeyboardEvent && event.key !== 'Escape') return
    over.abort()
    if (!crossing) return
    crossing = null
    stopTypingAhead()
  }
  // Whoever clicks meanwhile has chosen another place.
  for (const kind of ['pointerdown', 'keydown'])
    addEventListener(kind, giveUp, { capture: true, signal: over.signal })
  if (!ctl(doc)?.visible.includes(page)) doc.goTo({ page })
  for (const redraw of formEdit.listeners) redraw()
  return true
}

/** The direction in which the keyboard arrives on this page, told once; else 0. */
export function takeCrossing(doc: Doc, page: number): number {
  if (crossing?.view !== doc.viewKey || crossing.page !== page) return 0
  const { step } = crossing
  crossing = null
  return step
}
