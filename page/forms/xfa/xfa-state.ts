// Whether a document is a form that builds its own pages (XFA). Unlike its neighbours, it loads at start.
import type { Doc, XfaState } from '../../core/document/doc'

export const buildsOwnPages = (doc: Doc | null) => doc?.info?.formType === 2

/** The built form; null also while redacting or sanitizing has taken it out of the document. */
export function xfaOf(doc: Doc | null): XfaState | null {
  return buildsOwnPages(doc) ? (doc!.xfa ?? null) : null
}

/** The built form while its pages show in place of the file's. */
export function shownXfa(doc: Doc): XfaState | null {
  return doc.xfa?.show ? xfaOf(doc) : null
}
