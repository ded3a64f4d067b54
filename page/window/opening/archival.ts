// Archival files (PDF/A) open read-only: a change would most likely break their claim.
import type { PdfaClaim } from '../../../engine/document/opening-facts'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { addMessage, dismiss } from '../../core/document/messages'

/**
 * Marks the lock as the archival one, so that mayEditArchival asks about no other.
 */
const LOCKED = 'pdfa'

/**
 * The read-only setting wins: its message appears even with the message bar switched off, since it
 * carries the button that lifts the lock. The plain note needs the bar. Part 2 with conformance B
 * reads "PDF/A-2B".
 */
export function lockArchival(doc: Doc, { part, conformance }: PdfaClaim): void {
  const { pdfaReadOnly, messageBar } = app.settings
  const name = `PDF/A-${part}${conformance}`
  if (pdfaReadOnly) {
    doc.locked = LOCKED
    addMessage(doc, {
      id: 'pdfa',
      rank: 1,
      kind: 'lock',
      icon: 'archive',
      text: `This file says it follows ${name}, the standard for keeping documents unchanged for the long term, so it is open read-only.`,
      actions: [{ label: 'Enable editing', run: () => unlock(doc) }]
    })
  } else if (messageBar)
    addMessage(doc, {
      id: 'pdfa',
      rank: 1,
      kind: 'info',
      icon: 'archive',
      text: `This file says it follows ${name}, the archival standard. Changes may break that claim.`,
      actions: []
    })
}

/**
 * Lock and message go together, or the bar would go on offering to enable what is already enabled.
 */
function unlock(doc: Doc): void {
  doc.locked = ''
  dismiss(doc, 'pdfa')
}

/** Asks before an archival file is changed. */
export async function mayEditArchival(doc: Doc): Promise<boolean> {
  // Once unlocked, here or from the message, the file passes without another question.
  if (doc.locked !== LOCKED) return true
  const agreed = await app.confirm(
    'Edit this archival file?',
    'This file says it follows PDF/A, the standard for keeping documents unchanged for the long term. Changing it will most likely break that claim.\n\nTo keep the original as it is, save your changes under a new name.',
    'Edit anyway',
    'Cancel'
  )
  // After a refusal the lock stays, so the next attempt asks again.
  if (agreed) unlock(doc)
  return agreed
}
