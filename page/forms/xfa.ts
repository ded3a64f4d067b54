// Forms that build their own pages (XFA). Only their place in a document so far: such a form shows the
// ordinary pages of its file.
import type { Doc } from '../core/doc'

export interface XfaState {
  /** Typed answers aren't in the PDF yet. */
  changed: boolean
  /** The built pages are shown instead of the file's. */
  show: boolean
  /** Frees the form renderer's own document. */
  release(): void
}

/** The document's built form, or null. */
export function xfaOf(doc: Doc): XfaState | null {
  return doc.xfa ?? null
}

/** Writes the typed answers into the engine's copy. No form is built yet, so there are none. */
export async function syncXfa(doc: Doc): Promise<void> {
  if (doc.xfa) doc.xfa.changed = false
}
