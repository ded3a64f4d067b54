// The operations on form fields.

import { flattenFields } from '../annots/flattening'
import { findBlanks } from '../fields/detection/blanks'
import { fdfValues } from '../fields/fdf-values'
import {
  addFields,
  changeFields,
  copyWidgets,
  setCalculationOrder,
  setTabOrder,
  setWidgetRects
} from '../fields/field-design'
import { putFieldPicture } from '../fields/field-pictures'
import { fields, pageFields } from '../fields/fields'
import {
  answeredNumbers,
  clearForm,
  fieldAnswers,
  fillFields,
  hideFields,
  restoreFields
} from '../fields/filling'
import { formLogic } from '../fields/form-logic'
import { filledPictures } from '../fields/picture-answers'
import { copyAnswersToXfa, setXfaAnswers, unboundXfaAnswers, xfaStored } from '../xfa/xfa-answers'
import { removeXfa } from '../xfa/xfa-packets'
import { apart, atOnce } from './table'

/**
 * `pageFields` carries 'endsSoon' and `fields` does not, although both come from the same module,
 * so the group and not the module decides. The XFA operations are rows like the others and share
 * one set of names with them. The order within a group has no effect, since rows are found by
 * name; a name given twice would keep its later row.
 */
export const engineFormOps = {
  ...atOnce({ findBlanks, pageFields }, 'endsSoon'),
  ...atOnce({
    fieldAnswers,
    answeredNumbers,
    filledPictures,
    fields,
    formLogic,
    unboundXfaAnswers,
    xfaStored,
    addFields,
    changeFields,
    clearForm,
    copyWidgets,
    copyAnswersToXfa,
    fillFields,
    flattenFields,
    hideFields,
    putFieldPicture,
    removeXfa,
    restoreFields,
    setCalculationOrder,
    setTabOrder,
    setWidgetRects,
    setXfaAnswers
  }),
  ...apart({ fdfValues })
}
