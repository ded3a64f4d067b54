// For tests without a browser: typing into the text box that is open.
import type { Doc } from '../../core/document/doc'
import { openTyping } from '../../core/document/typing'
import { commentTyping, editableText } from './comment-typing'
import { finishFreeText, ftEdit } from './free-text'

/** Types this in place of its text, and leaves the box. */
export async function typeInBox(doc: Doc, text: string): Promise<void> {
  if (!ftEdit) return
  const { a } = ftEdit
  const field = { value: text, textContent: text, blur() {} }
  const typing = commentTyping(doc, field, () => a, 'Edit text box')
  openTyping(typing, editableText(a))
  await finishFreeText(typing)
}
