// Form fields whose widgets are removed leave the form with their last one.
import { changeCatalog } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { type PdfValue, Ref } from '../file/pdf-syntax'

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
    // To the end, also when it has had its turn.
    parents.delete(parent.num)
    parents.set(parent.num, parent)
  }
  widgets.forEach(note)
  for (const [num, parent] of parents) {
    const kids = file.list(file.dict(parent).get('Kids')).filter(isLeft)
    if (!kids.length) {
      removed.add(num)
      note(parent)
    }
    file.set(num, kids.length ? new Map(file.dict(parent)).set('Kids', kids) : 'null')
  }
  changeCatalog(file, ['AcroForm'], form => {
    for (const key of ['Fields', 'CO'])
      if (form.has(key)) form.set(key, file.list(form.get(key)).filter(isLeft))
    // The other version of the form would bring the fields back.
    if (!file.list(form.get('Fields')).length) form.delete('XFA')
  })
}
