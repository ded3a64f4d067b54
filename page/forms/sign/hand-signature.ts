// Hand signatures and initials, which go on the page as stamps.
import { type PendingStamp, setStamp, stampEach } from '../../comments/stamps/placing'
import { chooseTool } from '../../comments/tools/choose'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { dataUrlBytes } from '../../core/files/pictures'
import type { SavedSignature } from '../../core/settings'

const WIDEST_INITIALS = 60
/** From the page's bottom right corner. */
const INITIALS_MARGIN = { x: 36, y: 30 }

const WHERE = {
  sign: 'Click where your signature should go, or drag to size it.',
  initials: 'Click where your initials should go, or drag to size them.'
}

/**
 * A signature saved without its size counts as 60 by 24. Initials get the stamp kind `sign` as
 * well; just their name and label differ.
 */
function stampOf({ kind, data, w = WIDEST_INITIALS, h = 24 }: SavedSignature): PendingStamp {
  const label = kind === 'sign' ? 'Signature' : 'Initials'
  return { name: label, label, data: dataUrlBytes(data), w, h, kind: 'sign' }
}

export async function placeHandSignature(kind: SavedSignature['kind']): Promise<void> {
  const chosen = await app.dialog<SavedSignature>('signature', { kind })
  // Closing the dialog without a choice leaves the current tool and stamp as they were.
  if (!chosen) return
  // The stamp has to be set before the tool is chosen, so that the tool has something to place.
  setStamp({ ...stampOf(chosen), hint: WHERE[kind] })
  await chooseTool('stamp')
}

/** Answers the number of pages that got the initials. */
export async function initialsEveryPage(doc: Doc): Promise<number> {
  const saved = app.settings.signatures.find(({ kind }) => kind === 'initials')
  if (!saved) {
    app.toast('Make your initials first (Fill & Sign > Initials), then try again.')
    return 0
  }
  const stamp = stampOf(saved)
  // Wide initials shrink and narrow ones keep their size; the height follows in proportion, so 120
  // by 30 becomes 60 by 15.
  const w = Math.min(WIDEST_INITIALS, stamp.w)
  const h = (stamp.h * w) / stamp.w
  // The corner is worked out for each page, as sizes may differ. Where a page is too small,
  // `Math.max` holds the stamp at the left or top edge instead of a negative position.
  await stampEach(doc, 'Initial every page', [...doc.pages.keys()], { ...stamp, w, h }, page => ({
    x: Math.max(0, page.w - w - INITIALS_MARGIN.x),
    y: Math.max(0, page.h - h - INITIALS_MARGIN.y)
  }))
  return doc.count
}
