// Changing how a document opens.
import type { OpeningView } from '../../../engine/document/opening-view'
import type { Doc } from '../../core/document/doc'
import { changeInfo } from '../properties/extras'

/** What is left out stays as it is. False when nothing differs. */
export async function setInitialView(doc: Doc, change: Partial<OpeningView>): Promise<boolean> {
  const now = await doc.engine.call('openingView', doc.id)
  const wanted = { ...now, ...change }
  if (Object.entries(wanted).every(([key, value]) => now[key as keyof OpeningView] === value))
    return false
  const write = () => doc.engine.call('setOpeningView', doc.id, wanted)
  await changeInfo(doc, 'Change how the file opens', write)
  return true
}
