// The operations on form fields.

import { flattenFields } from './annots/flattening'
import { findBlanks } from './fields/detection/blanks'
import { fdfValues } from './fields/fdf-values'
import {
  addFields,
  changeFields,
  copyWidgets,
  setCalculationOrder,
  setTabOrder,
  setWidgetRects
} from './fields/field-design'
import { putFieldPicture } from './fields/field-pictures'
import { fields, pageFields } from './fields/fields'
import { clearForm, fieldAnswers, fillFields, hideFields, restoreFields } from './fields/filling'
import { formLogic } from './fields/form-logic'
import type { OpTable } from './table'
import { copyAnswersToXfa, setXfaAnswers, unboundXfaAnswers, xfaChoices } from './xfa/xfa-answers'
import { removeXfa } from './xfa/xfa-packets'

/**
 * The shorthand makes each function's name its key in the table, so renaming an import also
 * renames the operation. `satisfies` checks the entries against `OpTable` but keeps the exact keys
 * and each function's own signature, which a type annotation would widen to those of `OpTable`.
 */
export const engineFormOps = {
  addFields,
  changeFields,
  clearForm,
  copyWidgets,
  copyAnswersToXfa,
  fdfValues,
  fieldAnswers,
  fields,
  fillFields,
  findBlanks,
  flattenFields,
  formLogic,
  hideFields,
  pageFields,
  putFieldPicture,
  removeXfa,
  restoreFields,
  setCalculationOrder,
  setTabOrder,
  setWidgetRects,
  setXfaAnswers,
  unboundXfaAnswers,
  xfaChoices
} satisfies OpTable
