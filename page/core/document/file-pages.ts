// The pages in the file, and the forms (XFA) that build their own: for them the file has only a
// placeholder, which asks for another program.
import type { DocInfo } from '../../../engine/types'
import { Refusal } from '../errors'
import { hook } from '../hook'
import type { Doc } from './doc'

/** A form that builds its own pages (XFA), while it is open. */
export interface XfaState {
  /** Answers were typed, which the engine's copy may lack. */
  readonly changed: boolean
  /** The built pages are shown instead of the file's. */
  show: boolean
  /** The size of each built page. */
  pages: { w: number; h: number }[]
  /** The built page that is being read. */
  page: number
  /** Brings a built page into view, while they are on screen. */
  goPage?(page: number): void
  /** Writes the typed answers into the engine's copy. */
  sync(): Promise<void>
  /** Frees the form renderer's own document. */
  release(): void
}

export const buildsOwnPages = (doc: { info: Pick<DocInfo, 'formType'> | null } | null) =>
  doc?.info?.formType === 2

/** The built form; null also while redacting or sanitizing has taken it out of the document. */
export function xfaOf(doc: Doc | null): XfaState | null {
  return buildsOwnPages(doc) ? (doc!.xfa ?? null) : null
}

/** The built form while its pages show in place of the file's. */
export function shownXfa(doc: Doc): XfaState | null {
  return doc.xfa?.show ? xfaOf(doc) : null
}

/**
 * What work does with the pages in the file:
 * "view" shows them in another way, and "edit" reads or changes them, which needs them on the screen;
 * "export" takes them for the document's content, so it can't begin before the form is built;
 * "form" fills in, flattens or converts the document, which no form that builds its pages survives.
 */
export type FilePagesUse = 'view' | 'edit' | 'export' | 'form'

/** Whether the work would only reach the placeholder. */
export function lacksFilePages(doc: Doc, use: FilePagesUse): boolean {
  if (use === 'form') return buildsOwnPages(doc)
  if (use === 'export') return buildsOwnPages(doc) && doc.xfa?.show !== false
  return !!shownXfa(doc)
}

/** Makes an ordinary PDF of the active document's form. */
export const makeNormalCopy = hook<() => unknown>('makeNormalCopy')

/** Refuses work that would only reach the placeholder. Commands say it in their row: `filePages`. */
export function mustHaveFilePages(doc: Doc, use: FilePagesUse): void {
  if (!lacksFilePages(doc, use)) return
  throw new Refusal('This works with ordinary forms. Make a normal copy of this form first.', {
    label: 'Make a normal copy',
    run: () => makeNormalCopy(),
    docId: doc.id
  })
}
