// The operations on form fields.
import {
  createField,
  deleteField,
  joinRadio,
  setFieldExtras,
  setFieldShown,
  setWidgetRect,
  updateField
} from './field-design'
import { renameField } from './field-names'
import { clearForm, fields, fillByName, pageFields, redrawFields, setField } from './fields'
import { flattenFields } from './flattening'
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
