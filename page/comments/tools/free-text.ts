// Editing a text box in place: which one, and how it ends.
import { numberedFont } from '../../../common/standard-fonts'
import type { Annot } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import { dropTyping, finishTyping, type Typing } from '../../core/document/typing'
import { attempt } from '../../core/job'
import { cssFamily, type ScreenFont } from '../../edit/blocks/standard-fonts'
import { storeText } from './comment-typing'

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

/** The screen font for a text box's font number. */
export function fontOf(number: number): ScreenFont {
  const { family, bold, italic } = numberedFont(number) ?? {
    family: 'Helvetica',
    bold: false,
    italic: false
  }
  return { faces: cssFamily(family), bold, italic }
}

export function editFreeText(doc: Doc, page: number, annot: Annot, isNew = false): void {
  ftEdit = { doc: doc.id, page, a: annot, isNew }
  doc.sel = { kind: 'annots', page, ids: [annot.id] }
  doc.touch()
}

/** For a new text box that somebody has left before its editor was open. */
export async function leaveNewTextBox(doc: Doc, box: Annot, text: string): Promise<void> {
  if (ftEdit?.a.id === box.id) ftEdit = null
  if (text.trim()) await storeText(doc, box, text, 'Edit text box')
  else await doc.deleteAnnots(box.pageIndex, [box], 'Remove empty text box')
}

/** Ends the editing: stores what was typed, or removes a new box without text. */
export async function finishFreeText(typing: Typing<string>): Promise<void> {
  const edited = ftEdit
  const { doc } = typing
  const close = () => {
    if (ftEdit === edited) ftEdit = null
    doc.touch()
  }
  if (!edited || doc.closed) return close()
  const { page, a, isNew } = edited
  if (!isNew || typing.text().trim()) return finishTyping(typing, close)
  close()
  dropTyping(typing)
  await attempt(() => doc.deleteAnnots(page, [a], 'Remove empty text box'))
  doc.touch()
}
