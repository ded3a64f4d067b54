// Pictures as answers: a button that asks for one shows what somebody has chosen, such as their photograph.
import { FIELD } from '../../common/annot-subtypes'
import type { OpenDocument } from '../open-document'
import { readAction } from './button-actions'
import { drawField } from './field-appearance'
import { dictAt, type Field, setEntries, type Widget } from './field-tree'
import { type Form, openForm } from './open-form'

/** Fields into which people put pictures of their own, and have. */
export function filledPictures(doc: OpenDocument): string[] {
  const form = openForm(doc)
  return Array.from(form.fields.values()).flatMap(field =>
    hasPicture(form, field) ? field.name : []
  )
}

/** A button may also show its author's picture: only one that asks for a picture holds an answer. */
export function hasPicture(form: Form, field: Field): boolean {
  const { file } = form
  const isFilled = ({ num }: Widget) => {
    const { value } = file.stream(file.dict(dictAt(file, num).get('AP')).get('N')) ?? {}
    const shown = file.dict(file.dict(file.dict(value).get('Resources')).get('XObject'))
    return shown.size > 0 || file.dict(dictAt(file, num).get('MK')).has('I')
  }
  return (
    field.type === FIELD.BUTTON &&
    readAction(form, field).action?.kind === 'image' &&
    field.widgets.some(isFilled)
  )
}

const ICONS = { I: undefined, RI: undefined, IX: undefined }

export function clearPicture(form: Form, field: Field): void {
  for (const { num } of field.widgets) setEntries(form.file, num, ICONS, 'MK')
  drawField(form, field)
}
