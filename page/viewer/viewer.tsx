// One document in a scrolling area.
import type { Doc } from '../core/doc'

/** `active`: the document is the window's active one, so that the Space bar pans it. */
export function Viewer(_props: { doc: Doc; active: boolean }) {
  return null
}
