// The form fields on pages that are deleted, which leave the form with their pages.

import { changeCatalog } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { type PdfValue, Ref } from '../file/pdf-syntax'
import { withKids } from './copied-fields'

export function removeFields(file: EditedFile, pages: Ref[]): void {
  const gone = new Set<number>()
  // Values without an object number always count as left.
  const isLeft = (value: PdfValue) => !(value instanceof Ref && gone.has(value.num))
  let parents = new Map<number, Ref>()
  const remove = (field: PdfValue) => {
    const parent = file.dict(field).get('Parent')
    if (parent instanceof Ref) parents.set(parent.num, parent)
    if (field instanceof Ref) gone.add(field.num)
  }
  for (const page of pages)
    for (const annot of file.list(file.dict(page).get('Annots')))
      if (file.dict(annot).get('Subtype') === '/Widget') remove(annot)
  if (!gone.size) return
  // Climbs one level per round: a parent that loses its last kid is removed too, which queues its
  // own parent. One with two widgets, of which one goes, stays with the other.
  while (parents.size) {
    const concerned = [...parents.values()]
    parents = new Map()
    for (const parent of concerned) {
      const field = withKids(file, file.dict(parent), isLeft)
      file.set(parent.num, field)
      // The isLeft check keeps a parent from being removed twice, which also ends the climb if
      // Parent entries form a loop.
      if (!file.list(field.get('Kids')).length && isLeft(parent)) remove(parent)
    }
  }
  if (file.catalog.has('AcroForm'))
    changeCatalog(file, ['AcroForm'], form => {
      for (const key of ['Fields', 'CO'])
        if (form.has(key)) form.set(key, file.list(form.get(key)).filter(isLeft))
    })
}
