// Named destinations, which users know as named places: spots that links, bookmarks and web addresses reach
// by a name.
import type { LinkTarget, NamedDest } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import { ctl } from '../controller'

/** Where the view's first lines are, in pixels from its corner. */
const [LEFT, TOP] = [40, 20]

export function listDests(doc: Doc): Promise<NamedDest[]> {
  return doc.engine.call('namedDests', doc.id)
}

/** A place that gives no height shows from the top of its page. */
export function destTarget(doc: Doc, { page, x, y }: NamedDest): LinkTarget {
  const hasHeight = (doc.pages[page]?.rot ?? 0) % 2 ? x !== null : y !== null
  const view = hasHeight ? [x ?? 0, y ?? 0, 0] : []
  return {
    type: 'destination',
    destination: { pageIndex: page, zoom: { mode: hasHeight ? 1 : 2 }, view }
  }
}

/** The spot at the top of the view. */
export function spotInView(doc: Doc): { page: number; top: number } {
  const view = ctl(doc)
  const corner = view?.el?.getBoundingClientRect()
  const hit = corner && view?.hit(corner.left + LEFT, corner.top + TOP, true)
  return hit ? { page: hit.i, top: Math.max(0, hit.y) } : { page: doc.view.page, top: 0 }
}

/** `top` counts from the top of the page as it shows. */
export async function addDest(doc: Doc, name: string, page: number, top: number): Promise<void> {
  const [x, y] = await doc.engine.call('toPdf', doc.id, page, 0, top)
  const isTurned = doc.pages[page]!.rot % 2 === 1
  const spot = { page, x: isTurned ? x : null, y: isTurned ? null : y }
  const add = () => doc.engine.call('addNamedDest', doc.id, name, spot)
  await doc.change('Add named place', add, [])
}

export async function renameDest(doc: Doc, name: string, newName: string): Promise<void> {
  const rename = () => doc.engine.call('renameNamedDest', doc.id, name, newName)
  await doc.change('Rename named place', rename, [])
}

export async function deleteDest(doc: Doc, name: string): Promise<void> {
  const remove = () => doc.engine.call('removeNamedDest', doc.id, name)
  await doc.change('Delete named place', remove, [])
}
