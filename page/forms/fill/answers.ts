// Storing one answer of a person.
import { FIELD } from '../../../common/annot-subtypes'
import { readInput } from '../../../common/forms/formats'
import type { Doc } from '../../core/document/doc'
import { Refusal } from '../../core/errors'
import { readLogic } from '../logic/form-logic'
import { fillFields } from '../logic/values'

export const FILL_FAILED = 'Vellumora could not fill that field.'

/** Enters text as if it were typed. Fails with the reason when the field's format or range refuses it. */
export async function commitText(doc: Doc, name: string, text: string): Promise<void> {
  const input = readInput((await readLogic(doc)).fields.get(name), text)
  if ('error' in input) throw new Refusal(input.error)
  await fillFields(doc, new Map([[name, input.raw]]))
}

/** A click on the check box or radio button that has this on state. */
export async function toggle(doc: Doc, name: string, state: string): Promise<void> {
  await doc.fillIn('Fill in field', async () => {
    // Read in its turn: of two quick clicks, the second takes back the first.
    const [{ type, value }] = await doc.engine.call('fieldAnswers', doc.id, name)
    const wanted = type === FIELD.CHECKBOX && value === state ? 'Off' : state
    const values = new Map([[name, wanted]])
    return doc.engine.call('fillFields', doc.id, values, { isStored: true })
  })
}
