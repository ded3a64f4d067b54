// The names of form fields. A fully qualified name joins the partial names of a field's ancestors and its own.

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
  editDocument(host, id, file => detachFromParent(file, fieldObjectId!), true)
  setName(name)
  return true
}

/** The entries that a field may inherit from its parent. */
const INHERITED = ['FT', 'Ff', 'V', 'DV', 'DA', 'Q', 'MaxLen', 'Opt', 'TI', 'I']

function detachFromParent(file: EditedFile, num: number): void {
  const field = file.dict(new Ref(num))
  const parent = field.get('Parent')
  const own: PdfDict = new Map(field)
  own.delete('Parent')
  for (const key of INHERITED) {
    const value = own.has(key) ? undefined : file.inherited(file.dict(parent), key)
    if (value !== undefined) own.set(key, value)
  }
  file.set(num, own)
  const isLeft = (item: PdfValue) => !(item instanceof Ref && item.num === num)
  if (parent instanceof Ref) {
    const dict = file.dict(parent)
    file.set(parent.num, new Map(dict).set('Kids', file.list(dict.get('Kids')).filter(isLeft)))
  }
  changeCatalog(file, ['AcroForm'], form => {
    form.set('Fields', [...file.list(form.get('Fields')), new Ref(num)])
  })
}
