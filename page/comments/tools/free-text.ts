// Editing a text box in place: which one, and storing what was typed.
import { FREE_TEXT } from '../../../common/annot-subtypes'
import type { Annot } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import { editableText } from '../../core/document/typing'
import { attempt } from '../../core/job'
import { fittedToText } from './text-box-layout'

interface EditedTextBox {
  /** Document id. */
  doc: string
  page: number
  a: Annot
  /** Made just now, so that it goes again when nothing is typed. */
  isNew: boolean
}

/** The text box being edited in place, or null. */
export let ftEdit: EditedTextBox | null = null

/** The text that the typewriter's next box starts with. */
export const typewriter = { text: '' }

/** Screen fonts for the standard fonts 0 to 11: Courier, Helvetica and Times, four styles each. */
export function fontOf(standardFont: number): { family: string; bold: boolean; italic: boolean } {
  const families = [
    '"Courier New", Courier, "Liberation Mono", monospace',
    'Helvetica, Arial, "Liberation Sans", sans-serif',
    '"Times New Roman", Times, "Liberation Serif", serif'
  ]
  return {
    family: families[Math.floor(standardFont / 4)] ?? families[1]!,
    bold: standardFont % 4 === 1 || standardFont % 4 === 2,
    italic: standardFont % 4 === 2 || standardFont % 4 === 3
  }
}

export function editFreeText(doc: Doc, page: number, annot: Annot, isNew = false): void {
  ftEdit = { doc: doc.id, page, a: annot, isNew }
  doc.sel = { kind: 'annots', page, ids: [annot.id] }
  doc.touch()
}

/** Gives any comment this text, for which a text box grows if it must. */
export function storeText(
  doc: Doc,
  comment: Annot,
  contents: string,
  label = 'Edit comment text'
): Promise<void> {
  const { type, pageIndex: page } = comment
  const typed = { ...comment, contents, modified: new Date() }
  // Text that can't be measured is stored all the same.
  const after = type === FREE_TEXT ? fittedToText(doc, page, typed).catch(() => typed) : typed
  return doc.updateAnnot(page, comment, after, label)
}

/** Stores the text and goes on with the editing. */
export async function keepFreeText(doc: Doc, contents: string): Promise<void> {
  const edited = ftEdit
  if (!edited || doc.closed || contents === editableText(edited.a)) return
  const { page, a } = edited
  await storeText(doc, { ...a, pageIndex: page }, contents, 'Edit text box')
  edited.a = (await doc.annots(page)).find(({ id }) => id === a.id) ?? a
}

/** Ends the editing and stores the text. */
export async function finishFreeText(doc: Doc, contents: string): Promise<void> {
  const edited = ftEdit
  ftEdit = null
  if (!edited || doc.closed) return
  const { page, a, isNew } = edited
  await attempt(async () => {
    if (isNew && !contents.trim()) await doc.deleteAnnots(page, [a], 'Remove empty text box')
    else if (contents !== editableText(a))
      await storeText(doc, { ...a, pageIndex: page }, contents, 'Edit text box')
  })
  doc.touch()
}
