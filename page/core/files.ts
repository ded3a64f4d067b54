// Opening, saving and closing documents. Every way a file comes in ends in `openPath` or `openBytes`,
// every way of saving in `saveDoc`.
import type { MovedDocument } from '../../host/contract'
import type { Doc } from './doc'

/** Saves to the target or the document's own file, asking for one when there is neither. */
export async function saveDoc(_doc: Doc, _target?: string): Promise<boolean> {
  throw new Error('TODO')
}

/** Opens a document that another window handed over. */
export async function openMovedDoc(_moved: MovedDocument): Promise<void> {
  throw new Error('TODO')
}
