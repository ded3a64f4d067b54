// Whether a document is a form that builds its own pages (XFA). Unlike its neighbours, it loads at start.
import type { DocInfo } from '../../../engine/types'
import { run } from '../../core/commands'
import type { Doc, XfaState } from '../../core/document/doc'
import { Refusal } from '../../core/errors'

export const buildsOwnPages = (doc: { info: Pick<DocInfo, 'formType'> | null } | null) =>
  doc?.info?.formType === 2

/** The built form; null also while redacting or sanitizing has taken it out of the document. */
export function xfaOf(doc: Doc | null): XfaState | null {
  return buildsOwnPages(doc) ? (doc!.xfa ?? null) : null
}

/** Refuses work that would only reach the placeholder page, which no reader of the form sees. */
export function mustBeOrdinary(doc: Doc): void {
  if (!buildsOwnPages(doc)) return
  throw new Refusal('This works with ordinary forms. Make a normal copy of this form first.', {
    label: 'Make a normal copy',
    run: () => run('xfa-normal-copy')
  })
}

/** The built form while its pages show in place of the file's. */
export function shownXfa(doc: Doc): XfaState | null {
  return doc.xfa?.show ? xfaOf(doc) : null
}

/** Refuses work on the file's pages while the user sees those that the form builds. */
export function mustShowFilePages(doc: Doc): void {
  if (shownXfa(doc)) mustBeOrdinary(doc)
}
