// Widgets whose field PDFium can't tell, because only the field's /Kids leads to them.
import { lookInto } from '../file/document-edit'
import type { OpenDocument } from '../open-document'
import type { PdfEngine } from '../pdf-engine'
import type { Annot, FieldWidget } from '../types'
import { fieldEntry, flagsOf, formRoots, isChoice, isToggle, nameText, textOf } from './field-tree'
import { answerText, onStateOf, optionsOf, storedValue } from './field-values'
import { type Form, openForm } from './open-form'

/** The object numbers of widgets without a /Parent, by their records. */
const parentless = new WeakMap<Annot, number>()

/**
 * The note is kept under the record object itself, so `withTreeFields` finds it only if it is
 * handed the same object, not a copy.
 */
export function noteParentless({ m }: PdfEngine, record: Annot, annot: number): void {
  if (!m.FPDFAnnot_HasKey(annot, 'Parent'))
    parentless.set(record, m.EPDFAnnot_GetObjectNumber(annot))
}

/** The records with the fields that the form's tree gives to such widgets. */
export function withTreeFields(doc: OpenDocument, records: Annot[]): Annot[] {
  if (!records.some(record => parentless.has(record))) return records
  // The cheap checks come first. Only a widget that has no /Parent and isn't among the form's
  // roots either makes it necessary to open the whole form.
  const listed = lookInto(doc, formRoots, true)
  const isUnlisted = (record: Annot) =>
    parentless.has(record) && !listed.has(parentless.get(record)!)
  if (!records.some(isUnlisted)) return records
  const form = openForm(doc)
  return records.map(record =>
    isUnlisted(record) ? withField(form, record as FieldWidget, parentless.get(record)!) : record
  )
}

function withField({ file, names, fields }: Form, widget: FieldWidget, num: number): FieldWidget {
  // The object number leads to the field's name, and the name to the field. A widget that the tree
  // doesn't know, or whose field has no type, keeps its record as it was.
  const field = fields.get(names.get(num) ?? '')
  if (!field?.type) return widget
  const value = storedValue(file, field)
  const alternateName = textOf(file, fieldEntry(file, field, 'TU'))
  const own = {
    name: field.name,
    type: field.type,
    flag: flagsOf(file, field),
    value: isToggle(field) ? String(value) : answerText(file, field, value),
    ...(alternateName && { alternateName }),
    ...(isChoice(field) && {
      options: optionsOf(file, field).map(option => {
        // A list may have one value or several; `flat` lets both be searched alike.
        return { label: option.label, isSelected: [value].flat().includes(option.value) }
      })
    })
  }
  // A toggle is on when the field's value equals this `exportValue`, so both have to come from the
  // tree. In the result, the tree's entries replace those of the record, and the others stay.
  const state = isToggle(field) && { exportValue: nameText(onStateOf(file, num)) }
  return { ...widget, field: { ...widget.field, ...own }, ...state }
}
