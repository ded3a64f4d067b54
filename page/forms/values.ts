// The values of a document's form fields, as texts by field name.
import type { Doc } from '../core/document/doc'

const [CHECK_BOX, RADIO] = [2, 3]

/** A field without a value has an empty text. */
export async function valuesByName(doc: Doc): Promise<Map<string, string>> {
  const values = new Map<string, string>()
  for (const { field, exportValue } of await doc.engine.call('fields', doc.id)) {
    const { name, type, value = '', options = [] } = field
    const on = value === 'Off' ? '' : value
    const chosen = options.flatMap(({ label, isSelected }) => (isSelected ? [label] : []))
    if (type === RADIO) values.set(name, on === exportValue ? on : (values.get(name) ?? ''))
    else values.set(name, type === CHECK_BOX ? on : chosen.join(', ') || value)
  }
  return values
}
