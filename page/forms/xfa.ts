// Forms that build their own pages (XFA). Only their place in a document so far: such a form shows the
// ordinary pages of its file.
import type { Doc, XfaState } from '../core/document/doc'

/** The document's built form, or null. */
export function xfaOf(doc: Doc): XfaState | null {
  return doc.xfa ?? null
}
