// The operations on form fields.

import { flattenFields } from './annots/flattening'
import {
  createField,
  deleteField,
  joinRadio,
  setFieldExtras,
  setFieldShown,
  setWidgetRect,
  updateField
} from './fields/field-design'
import { renameField } from './fields/field-names'
import { clearForm, fields, fillByName, pageFields, redrawFields, setField } from './fields/fields'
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
