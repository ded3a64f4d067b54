// Filling in form fields: the one being edited, storing a value, and answers typed before.
import type { FieldWidget } from '../../engine/types'
import { app } from '../core/app'
import type { Doc } from '../core/document/doc'
import type { OpArgs } from '../core/document/engine-client'
import { recalc } from './fill'

const MOST_ANSWERS = 8
const LONGEST_ANSWER = 200

/** The form field being edited in place, among all documents of the window. */
export const formEdit: { cur: { doc: string; page: number; id: string } | null } = { cur: null }

/** Sets a field as one undo step. `before` is its earlier text, or null to read it from the widget. */
export async function setFieldValue(
  doc: Doc,
  page: number,
  widget: FieldWidget,
  value: OpArgs<'setField'>[3],
  before: string | null
): Promise<void> {
  try {
    await doc.mustEdit('fill')
    await doc.engine.call('setField', doc.id, page, widget.id, value)
    doc.pushFieldUndo(page, widget, before, value)
    doc.dirty = true
    doc.filled = true
    doc.invalidate([page])
    await recalc(doc)
  } catch (error) {
    app.error(error, 'Vellumora could not fill that field.')
  }
}

/** What fields of the same meaning have in common: "form1[0].Page1[0].FirstName[0]" is "firstname". */
export function fieldKey(name: string): string {
  const last = name
    .toLowerCase()
    .replace(/\[\d+\]/g, '')
    .split('.')
    .at(-1)!
  return last.replace(/[^a-z0-9]/g, '')
}

/** Answers typed into such a field before, the newest first. */
export function answersFor(name: string): string[] {
  const { rememberAnswers, answers = {} } = app.settings
  const key = fieldKey(name)
  return rememberAnswers && Object.hasOwn(answers, key) ? answers[key]! : []
}

export async function rememberAnswer(name: string, text: string): Promise<void> {
  const key = fieldKey(name)
  if (!key || !app.settings.rememberAnswers || !text.trim() || text.length > LONGEST_ANSWER) return
  const others = answersFor(name).filter(answer => answer !== text)
  const answers = { ...app.settings.answers, [key]: [text, ...others].slice(0, MOST_ANSWERS) }
  await app.saveSettings({ answers })
}
