// Form fields whose widgets are removed leave the form with their last one.
import { changeCatalog } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'

/** Takes the fields of these annotations out of the form, while the annotations are still there. */
export function removeFields(file: EditedFile, annots: PdfValue[]): void {
  const isWidget = (annot: PdfValue) => file.dict(annot).get('Subtype') === '/Widget'
  const widgets = annots.filter(annot => annot instanceof Ref && isWidget(annot)) as Ref[]
  if (!widgets.length || !file.catalog.has('AcroForm')) return
  const removed = new Set(widgets.map(({ num }) => num))
  const isLeft = (value: PdfValue) => !(value instanceof Ref && removed.has(value.num))
  const parents = new Map<number, Ref>()
  const note = (field: Ref) => {
    const parent = file.dict(field).get('Parent')
    if (!(parent instanceof Ref)) return
    // Move it to the end, so that the loop below visits it again.
    parents.delete(parent.num)
    parents.set(parent.num, parent)
  }
  widgets.forEach(note)
  for (const [num, parent] of parents) {
    const field = withKids(file, file.dict(parent), isLeft)
    const isEmpty = !file.list(field.get('Kids')).length
    if (isEmpty) {
      removed.add(num)
      note(parent)
    }
    file.set(num, isEmpty ? 'null' : field)
  }
  changeCatalog(file, ['AcroForm'], form => {
    for (const key of ['Fields', 'CO'])
      if (form.has(key)) form.set(key, file.list(form.get(key)).filter(isLeft))
    // An XFA form would bring the fields back.
    if (!file.list(form.get('Fields')).length) form.delete('XFA')
  })
}

/** The field with only some of its /Kids. */
export function withKids(
  file: EditedFile,
  field: PdfDict,
  stays: (kid: PdfValue) => boolean
): PdfDict {
  const kids = file.list(field.get('Kids'))
  const own = new Map(field).set('Kids', kids.filter(stays))
  // A button field's /Opt has one export value for each kid.
  const values = file.list(field.get('Opt'))
  const isButton = file.inherited(field, 'FT') === '/Btn'
  if (isButton && values.length === kids.length)
    own.set(
      'Opt',
      values.filter((_, i) => stays(kids[i]))
    )
  return own
}
