// The values of a document's form fields, by field name.

import type { FieldValue, FillResult } from '../../../common/forms/form-types'
import { toNumber } from '../../../common/forms/formats'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { noticeMissing } from '../../core/missing-characters'
import { firstOf } from '../../core/util'
import { readLogic } from './form-logic'

/** The answers as people read them; a field without one has an empty text. */
export async function valuesByName(doc: Doc): Promise<Map<string, string>> {
  const answers = await doc.engine.call('fieldAnswers', doc.id)
  return new Map(answers.map(({ name, text }) => [name, text]))
}

/** Sets the values, shows them in their formats and works out the calculated fields, as one undo step. */
export async function fillFields(
  doc: Doc,
  values: Map<string, FieldValue>,
  label = 'Fill in field'
): Promise<FillResult> {
  const result = await doc.fillIn(label, () => doc.engine.call('fillFields', doc.id, values))
  noticeMissing(result.unshown)
  await tellLeftToScripts(doc, values)
  return result
}

/** The documents of which the user knows that scripts would work out some of their fields. */
const told = new WeakSet<object>()
const MOST_NAMES = 5

/** Otherwise an old total would go out beside new amounts, and nobody would notice. */
async function tellLeftToScripts(doc: Doc, values: Map<string, FieldValue>): Promise<void> {
  const { fields } = await readLogic(doc)
  const names = [...fields].flatMap(([name, own]) => (own.isLeftToScript ? name : []))
  const isAmount = ([name, value]: [string, FieldValue]) =>
    !names.includes(name) && toNumber(String(value)) !== null
  if (!names.length || told.has(doc.engine) || ![...values].some(isAmount)) return
  told.add(doc.engine)
  app.toast(
    `Vellumora does not run scripts in PDFs, so check what they would work out: ${firstOf(names, MOST_NAMES)}.`
  )
}

interface Clearing {
  fields?: string[]
  exclude?: boolean
  resets?: boolean
}

/** Empties all fields, or some, as one undo step. */
export async function emptyFields(doc: Doc, label: string, clearing?: Clearing): Promise<void> {
  const clear = () => doc.engine.call('clearForm', doc.id, clearing)
  const hasPictures = (await doc.engine.call('filledPictures', doc.id)).length > 0
  if (!hasPictures) {
    await doc.fillIn(label, clear)
    return
  }
  // Answers can be typed back; pictures come back with the document as it was.
  const { after } = await doc.change(label, clear, 'all', 'fill')
  for (const name of after.keys()) doc.filled.add(name)
}

/** Answers the labels of the fields that still say something, since they are read-only. */
export async function clearForm(doc: Doc): Promise<string[]> {
  await emptyFields(doc, 'Clear form')
  const left = await doc.engine.call('fieldAnswers', doc.id)
  return left.filter(({ text }) => text).map(({ tooltip, name }) => tooltip.trim() || name)
}

export async function flattenForm(doc: Doc): Promise<void> {
  await doc.change('Flatten form', () => doc.engine.call('flattenFields', doc.id), 'all')
}
