// Filling in the fields of a form.
import type { FieldWidget } from '../../engine/types'
import { app } from '../core/app'
import type { Doc } from '../core/document/doc'

/** Answers a click on a field. */
export async function activateField(_doc: Doc, _page: number, _widget: FieldWidget): Promise<void> {
  app.toast('This version of Vellumora does not fill in forms yet.')
}

/** Works out the calculated fields again; answers the names of those that changed. */
export async function recalc(_doc: Doc): Promise<string[]> {
  return []
}
