// The question before a form is saved while fields that must be filled in are empty.
import { FIELD_FLAGS } from '../../../common/forms/form-types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { dataFields } from './answers'

const MOST_NAMED = 8

const savedAnyway = new WeakSet<Doc>()

/** The labels of the empty required fields; none until the form has been filled in. */
async function emptyRequired(doc: Doc): Promise<string[]> {
  if (!doc.filled.size) return []
  // Nothing that goes wrong here may keep the work from being saved.
  const fields = await doc.inTurn(() => dataFields(doc)).catch(() => [])
  const empty = fields.filter(({ flags, text }) => flags & FIELD_FLAGS.REQUIRED && !text.trim())
  return [...new Set(empty.map(({ tooltip, name }) => tooltip || name))]
}

export async function maySave(doc: Doc): Promise<boolean> {
  if (doc.designForms || savedAnyway.has(doc)) return true
  const labels = await emptyRequired(doc)
  if (!labels.length) return true
  const more = labels.length > MOST_NAMED ? ` and ${labels.length - MOST_NAMED} more` : ''
  const agreed = await app.confirm(
    'Some required fields are empty',
    `These fields must be filled in: ${labels.slice(0, MOST_NAMED).join(', ')}${more}. Save anyway?`,
    'Save anyway',
    'Go back'
  )
  if (agreed) savedAnyway.add(doc)
  return agreed
}
