// All that the page needs to know about how a form's fields behave and look.
import { FIELD } from '../../common/annot-subtypes'
import {
  FIELD_FLAGS,
  type FieldLogic,
  type FieldLook,
  type FormLogic,
  type WidgetStyle
} from '../../common/forms/form-types'
import type { EditedFile } from '../file/edited-file'
import { pdfRectToPage } from '../geometry'
import type { OpenDocument } from '../open-document'
import type { Rect } from '../types'
import { readAction } from './button-actions'
import { fieldsLockedBy } from './field-lock'
import { calculationOrder, isLeftToScript } from './field-scripts'
import {
  dictAt,
  type Field,
  fieldEntry,
  flagsOf,
  isChoice,
  isToggle,
  textOf,
  type Widget
} from './field-tree'
import { buttonsOf, optionsOf } from './field-values'
import { type Form, openForm } from './open-form'
import { widgetLook } from './widget-look'

export function formLogic(doc: OpenDocument): FormLogic {
  const form = openForm(doc)
  const { file } = form
  const logic: FormLogic = {
    fields: new Map(),
    co: calculationOrder(file, form),
    tabs: new Map(),
    widgets: new Map()
  }
  for (const field of form.fields.values()) {
    const own: FieldLogic = { ...form.scripts.get(field.name), look: fieldLook(file, field) }
    if (isLeftToScript(file, field)) own.isLeftToScript = true
    if (field.type === FIELD.SIGNATURE) {
      own.signed = file.dict(fieldEntry(file, field, 'V')).has('Contents')
      own.locks = fieldsLockedBy(file, form, field).length
    }
    logic.fields.set(
      field.name,
      field.type === FIELD.BUTTON ? { ...own, ...readAction(form, field) } : own
    )
    const buttons = isToggle(field) ? buttonsOf(file, field) : []
    logic.widgets.set(
      field.name,
      field.widgets.flatMap((widget, i) =>
        widget.page < 0 ? [] : widgetStyle(form, field, widget, buttons[i])
      )
    )
  }
  for (const [page, num] of form.pages.entries()) {
    const tabs = textOf(file, dictAt(file, num).get('Tabs'))
    if (tabs) logic.tabs.set(page, tabs)
  }
  return logic
}

export function fieldLook(file: EditedFile, field: Field): FieldLook {
  const first = field.widgets[0]?.num ?? field.nums[0]
  const { bold, italic, ownFont, inks, inset, ...look } = widgetLook(file, first)
  const hasOptions = isChoice(field) && fieldEntry(file, field, 'Opt')
  const dv = isToggle(field) ? '' : textOf(file, fieldEntry(file, field, 'DV'))
  return { ...look, dv, ...(hasOptions && { opts: optionsOf(file, field) }) }
}

/** In page points. */
export function widgetRect({ doc, file }: Form, { num, page }: Widget): Rect {
  const { left, bottom, right, top } = file.box(dictAt(file, num).get('Rect'))
  return pdfRectToPage(doc.geo(page), left, bottom, right, top)
}

function widgetStyle(
  form: Form,
  field: Field,
  { num, page }: Widget,
  { state, answer } = { state: '', answer: '' }
): WidgetStyle {
  const { file } = form
  const { align, font, size, color, fill, border, rot, bold, italic, inset, hidden } = widgetLook(
    file,
    num
  )
  const rect = widgetRect(form, { num, page })
  const isFillable = !hidden.startsWith('hidden') && !(flagsOf(file, field) & FIELD_FLAGS.READONLY)
  const look = { align, font, size, color, fill, border, rot, bold, italic, inset }
  return { ...look, page, rect, state, answer, isFillable }
}
