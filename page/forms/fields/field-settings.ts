// Changing the settings of fields. Each function is one undo step.
import type { FieldChanges } from '../../../common/forms/form-types'
import type { Doc } from '../../core/document/doc'
import type { OpArgs } from '../../core/document/engine-client'

/** New names end the XFA form that comes with an ordinary one, and so change what is known of the document. */
export const hasXfaToo = (doc: Doc): boolean => doc.info?.formType === 3

/** Writes what differs; fields are drawn anew and calculated as needed. */
export function changeFields(doc: Doc, label: string, changes: Map<string, FieldChanges>) {
  const isRenamed = [...changes.values()].some(({ name }) => name !== undefined)
  const write = () => doc.engine.call('changeFields', doc.id, changes)
  return doc.change(label, write, isRenamed && hasXfaToo(doc) ? 'structure' : 'all')
}

export function applyFieldSettings(doc: Doc, name: string, changes: FieldChanges): Promise<void> {
  return changeFields(doc, 'Change field', new Map([[name, changes]]))
}

/** An empty text removes the tooltip. */
export async function writeTooltips(doc: Doc, tooltips: Map<string, string>): Promise<void> {
  const changes = new Map(Array.from(tooltips, ([name, tooltip]) => [name, { tooltip }]))
  if (changes.size) await changeFields(doc, 'Describe form fields', changes)
}

/** For "manual", `orders` has the field names of each page in the wanted order. */
export function setTabOrder(
  doc: Doc,
  pages: number[],
  mode: OpArgs<'setTabOrder'>[2],
  orders?: Map<number, string[]>
): Promise<void> {
  const write = () => doc.engine.call('setTabOrder', doc.id, pages, mode, orders)
  return doc.change('Change tab order', write, pages)
}

export function setCalculationOrder(doc: Doc, names: string[]): Promise<void> {
  const write = () => doc.engine.call('setCalculationOrder', doc.id, names)
  return doc.change('Change calculation order', write, 'all')
}
