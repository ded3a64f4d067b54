// Editing a text box in place: which one, and how it ends.
import type { Annot } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import { dropTyping, leaveTyping, type Typing } from '../../core/document/typing'
import { attempt } from '../../core/job'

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

/** Ends the editing: stores what was typed, or removes a new box without text. */
export async function finishFreeText(typing: Typing<string>): Promise<void> {
  const edited = ftEdit
  ftEdit = null
  const { doc } = typing
  if (!edited || doc.closed) return
  const { page, a, isNew } = edited
  await attempt(async () => {
    if (!isNew || typing.text().trim()) return leaveTyping(typing)
    dropTyping(typing)
    await doc.deleteAnnots(page, [a], 'Remove empty text box')
  })
  doc.touch()
}
