// The question before a form is saved or sent while fields that must be filled in are empty.
import { FIELD_FLAGS } from '../../../common/forms/form-types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { firstOf } from '../../core/util'
import { dataFields } from './answers'

const MOST_NAMED = 8

const savedAnyway = new WeakSet<Doc>()

/** The labels of the empty required fields. */
async function emptyRequired(doc: Doc): Promise<string[]> {
  // Nothing that goes wrong here may keep the work from being saved.
  const fields = await doc.inTurn(() => dataFields(doc)).catch(() => [])
  const empty = fields.filter(({ flags, text }) => flags & FIELD_FLAGS.REQUIRED && !text.trim())
  return [...new Set(empty.map(({ tooltip, name }) => tooltip || name))]
}

export async function maySave(doc: Doc): Promise<boolean> {
  // Whoever hasn't filled anything in doesn't want to be told of it.
  if (!doc.filled.size || doc.designForms || savedAnyway.has(doc)) return true
  const question = (labels: string) => `These fields must be filled in: ${labels}. Save anyway?`
  const agreed = await mayLeaveEmpty(doc, question, 'Save anyway')
  if (agreed) savedAnyway.add(doc)
  return agreed
}

/** Before the form's own button sends it. */
export function maySend(doc: Doc): Promise<boolean> {
  const question = (labels: string) => `These fields must be filled in: ${labels}. Send anyway?`
  return mayLeaveEmpty(doc, question, 'Send anyway')
}

async function mayLeaveEmpty(
  doc: Doc,
  question: (labels: string) => string,
  ok: string
): Promise<boolean> {
  const labels = await emptyRequired(doc)
  if (!labels.length) return true
  const text = question(firstOf(labels, MOST_NAMED))
  return app.confirm('Some required fields are empty', text, ok, 'Go back')
}
