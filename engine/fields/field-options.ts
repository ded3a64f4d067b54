// The /Opt array of choice fields. An option may have an export value besides its label.
import { editDocument } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { type PdfValue, Ref, textOfString, textString } from '../file/pdf-syntax'
import type { EngineHost } from '../host'

/** Gives a field these options; those that it has already keep their export values. */
export function setOptions(host: EngineHost, id: string, field: number, labels: string[]): void {
  const change = (file: EditedFile) => {
    const dict = file.dict(new Ref(field))
    const known = new Map<string, PdfValue>()
    for (const option of file.list(file.inherited(dict, 'Opt'))) {
      const value = file.resolve(option) ?? '()'
      const label = Array.isArray(value) ? (file.resolve(value[1]) ?? '()') : value
      known.set(textOfString(String(label)), value)
    }
    const options = file.add(labels.map(label => known.get(label) ?? textString(label)))
    file.set(field, new Map(dict).set('Opt', options))
  }
  editDocument(host, id, change, true)
}
