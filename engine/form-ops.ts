// The operations on form fields.
import {
  createField,
  deleteField,
  flattenFields,
  joinRadio,
  renameField,
  setFieldExtras,
  setFieldShown,
  setWidgetRect,
  updateField
} from './field-design'
import { clearForm, fields, fillByName, pageFields, redrawFields, setField } from './fields'
import type { OpTable } from './table'

export const engineFormOps = {
  clearForm,
  createField,
  deleteField,
  fields,
  fillByName,
  flattenFields,
  joinRadio,
  pageFields,
  redrawFields,
  renameField,
  setField,
  setFieldExtras,
  setFieldShown,
  setWidgetRect,
  updateField
} satisfies OpTable
