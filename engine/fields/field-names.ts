// The names of form fields. A field that belongs to a group has the group's name in front of its own.

import { changeCatalog, editDocument } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'
import type { EngineHost } from '../host'
import { settled } from '../layer'
import { findWidget } from './fields'

export function renameField(
  host: EngineHost,
  id: string,
  page: number,
  widget: string,
  name: string
): true {
  const isNamed = () => findWidget(host, id, page, widget).field.name === name
  const setName = (own: string) => {
    const field = findWidget(host, id, page, widget)
    settled(host.e.renameWidgetField(host.doc(id), host.page(id, page), field, own))
  }
  setName(name)
  if (isNamed()) return true
  setName(name.slice(name.lastIndexOf('.') + 1))
  if (isNamed()) return true
  const { fieldObjectId } = findWidget(host, id, page, widget).field
  editDocument(host, id, (file, readable) => leaveGroup(file, readable(), fieldObjectId!), true)
  setName(name)
  return true
}

/** What a field takes from its group when it doesn't state it. */
const INHERITED = ['FT', 'Ff', 'V', 'DV', 'DA', 'Q', 'MaxLen', 'Opt', 'TI', 'I']

function leaveGroup(file: EditedFile, readable: EditedFile, num: number): void {
  const field = file.dict(new Ref(num))
  const group = field.get('Parent')
  const own: PdfDict = new Map(field)
  own.delete('Parent')
  for (const key of INHERITED) {
    const value = own.has(key) ? undefined : readable.inherited(readable.dict(group), key)
    // The texts of an encrypted document belong to the objects that they stand in.
    if (value !== undefined) own.set(key, readable === file ? value : file.add(value))
  }
  file.set(num, own)
  const isLeft = (item: PdfValue) => !(item instanceof Ref && item.num === num)
  if (group instanceof Ref) {
    const dict = file.dict(group)
    file.set(group.num, new Map(dict).set('Kids', file.list(dict.get('Kids')).filter(isLeft)))
  }
  changeCatalog(file, ['AcroForm'], form => {
    form.set('Fields', [...file.list(form.get('Fields')), new Ref(num)])
  })
}
