// Filling in the fields of a form.
import type { FieldWidget } from '../../engine/types'
import { app } from '../core/app'
import type { Doc } from '../core/document/doc'

/** Answers a click on a field. */
export async function activateField(_doc: Doc, _page: number, _widget: FieldWidget): Promise<void> {
  app.toast('This version of Vellumora does not fill in forms yet.')
}

/** Enters text into a text field, as one undo step. */
export async function commitText(
  doc: Doc,
  page: number,
  widget: FieldWidget,
  text: string
): Promise<void> {
  await doc.mustEdit('fill')
  await doc.inTurn(async () => {
    const value = { kind: 'text', text } as const
    await doc.engine.call('setField', doc.id, page, widget.id, value)
    doc.pushFieldUndo(page, widget, undefined, value)
    // The field may have widgets on other pages.
    doc.invalidate('all')
  })
  await recalc(doc)
}

/** Works out the calculated fields again; answers the names of those that changed. */
export async function recalc(_doc: Doc): Promise<string[]> {
  return []
}
