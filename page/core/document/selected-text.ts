// Text of a document that the browser lets people select, as on the pages of the reading view.
import { app } from '../app'
import { isTextField } from '../commands'
import type { Doc } from './doc'
import { mustAllow } from './permissions'

/** For the element around it: the text is copied or dragged elsewhere only if the file allows that. */
export function guardText(doc: Doc) {
  const guard = (event: Event) => {
    // What people type is theirs.
    if (isTextField(event.target)) return
    try {
      mustAllow(doc, 'copy')
    } catch (refusal) {
      event.preventDefault()
      app.error(refusal)
    }
  }
  return { onCopy: guard, onDragStart: guard }
}
