// "Make final": answers, hand signatures and comments become page content.
import { keptComments } from '../../comments/review/kept-comments'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { endTyping } from '../../core/document/typing'
import { Refusal } from '../../core/errors'

const QUESTION =
  'Fields, placed signatures and comments become part of the pages. They can no longer be edited, moved or filled in.\n\nYou can still Undo until you close the file.'

export async function makeFinal(doc: Doc): Promise<void> {
  if (doc.info?.signatureCount)
    throw new Refusal('This PDF has certificate signatures. Making it final would break them.')
  await endTyping(doc)
  if (!(await app.confirm('Make final?', QUESTION, 'Make final'))) return
  // Not PDFium's flattening of whole pages, which drops links and attached files too.
  const flatten = async () => {
    await doc.engine.call('flattenFields', doc.id)
    return doc.engine.call('flattenComments', doc.id)
  }
  const { kept } = await doc.change('Make final', () => app.working('Making it final', flatten))
  if (kept) app.toast(keptComments(kept))
  else app.toast('Done. Everything is now part of the pages.', 'ok')
}
