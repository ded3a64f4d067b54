// Nothing on a page makes way for text that has grown, so the user is told when it no longer fits.
import type { PageObject } from '../../../engine/content/content-types'
import type { Rect } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { pageBlocks } from '../blocks/blocks'
import { isEditableText } from '../blocks/grouping'

const NOTICES = {
  edge: 'The text now runs off the page. Shorten it, make it smaller or move it.',
  text: 'The text now runs into other text. Shorten it, make it smaller or move one of them.'
}

const placeOf = ({ box }: PageObject) => [box.x, box.y, box.w, box.h].map(n => n.toFixed(1)).join()

/** Descenders may touch the ascenders of the next line; that is no overprint. */
function overprints(a: Rect, b: Rect): boolean {
  const w = Math.min(a.x + a.w, b.x + b.w) - Math.max(a.x, b.x)
  const h = Math.min(a.y + a.h, b.y + b.h) - Math.max(a.y, b.y)
  return w > 1 && h > 0.15 * Math.max(a.h, b.h)
}

/** What changed text has run into that it was clear of before. */
export function overrunOf(
  before: PageObject[],
  after: PageObject[],
  { w, h }: { w: number; h: number }
): keyof typeof NOTICES | undefined {
  const [old, now] = [before, after].map(objects =>
    objects.filter(one => isEditableText(one) && one.text.trim() && Math.abs(one.angle ?? 0) < 2)
  )
  const [oldPlaces, places] = [old, now].map(objects => new Set(objects.map(placeOf)))
  const gone = old.filter(one => !places.has(placeOf(one)))
  const fresh = now.filter(one => !oldPlaces.has(placeOf(one)))
  const hasBegun = (holds: (box: Rect) => boolean) =>
    fresh.some(({ box }) => holds(box)) && !gone.some(({ box }) => holds(box))
  if (hasBegun(box => box.x < -1 || box.y < -1 || box.x + box.w > w + 1 || box.y + box.h > h + 1))
    return 'edge'
  const stayed = now.filter(one => oldPlaces.has(placeOf(one)))
  return stayed.some(other => hasBegun(box => overprints(box, other.box))) ? 'text' : undefined
}

/** Call it after a change of the page's text, with the objects that the page had before. */
export async function noteOverrun(
  doc: Doc,
  page: number,
  before: PageObject[],
  isNew = false
): Promise<void> {
  const overrun = overrunOf(before, (await pageBlocks(doc, page)).objs, doc.pages[page])
  // New text stands where the user has put it, perhaps on a whiteout.
  if (overrun && !(isNew && overrun === 'text'))
    app.toast(NOTICES[overrun], 'info', undefined, 9000)
}
