// The values of fields as the file stores them (ISO 32000-1, 12.7.4).
import { FIELD } from '../../common/annot-subtypes'
import { choicesIn } from '../../common/forms/choices'
import {
  type ChoiceOption,
  FIELD_FLAGS,
  type FieldFormat,
  type FieldScripts,
  type FieldValue
} from '../../common/forms/form-types'
import { storedAmount, toNumber, withoutBlanks } from '../../common/forms/formats'
import type { EditedFile } from '../file/edited-file'
import { encodeName, type PdfValue, textOfString, textString } from '../file/pdf-syntax'
import {
  dictAt,
  type Field,
  fieldEntry,
  flagsOf,
  isChoice,
  isToggle,
  nameText,
  numberOf,
  setEntries,
  setFieldEntry,
  textOf
} from './field-tree'
import { saysNo } from './yes-no'

export const OFF = 'Off'

export function optionsOf(file: EditedFile, field: Field): ChoiceOption[] {
  return file.list(fieldEntry(file, field, 'Opt')).map(option => {
    const [value = '', label = value] = file.items(option).map(part => textOf(file, part))
    return { value, label }
  })
}

/** A widget's normal appearances by state; none when it has a single stream. */
export function statesOf(file: EditedFile, widget: number): Map<string, PdfValue> {
  const normal = file.dict(dictAt(file, widget).get('AP')).get('N')
  return file.stream(normal) ? new Map() : file.dict(normal)
}

/** The name of a widget's on state as the file spells it, without the slash. */
export function onStateOf(file: EditedFile, widget: number): string {
  const current = String(file.resolve(dictAt(file, widget).get('AS')) ?? '/Off').slice(1)
  return [...statesOf(file, widget).keys(), current].find(state => state !== OFF) || 'Yes'
}

export function storedValue(file: EditedFile, field: Field): FieldValue {
  if (isToggle(field)) return toggleValue(file, field)
  const stored = fieldEntry(file, field, 'V')
  if (!isChoice(field)) return textOf(file, stored)
  const values = file.items(stored).map(item => textOf(file, item))
  return values.length > 1 ? values : (values[0] ?? '')
}

/** Where /V and the appearance states disagree, what people see counts. */
function toggleValue(file: EditedFile, field: Field): string {
  const states = field.widgets.map(({ num }) => textOf(file, dictAt(file, num).get('AS')))
  const on = states.find(state => state && state !== OFF)
  if (on) return on
  return (!states.includes(OFF) && textOf(file, fieldEntry(file, field, 'V'))) || OFF
}

/** LaTeX names states after their answers in UTF-16, spelt as a string's octal escapes, which names don't have. */
const stateText = (state: string): string =>
  /^(?:\\376\\377|\xfe\xff)/.test(state) ? textOfString(`(${state})`) : state

/** The buttons of a check box or radio group: the on state of each, and the answer that it stands for. */
export function buttonsOf(file: EditedFile, field: Field): { state: string; answer: string }[] {
  // /Opt has an export value for each widget, whose states are then mere numbers.
  const exported = optionsOf(file, field)
  return field.widgets.map(({ num }, i) => {
    const state = nameText(onStateOf(file, num))
    return { state, answer: exported[i]?.value || stateText(state) }
  })
}

/** The answer as people read it. */
export function answerText(file: EditedFile, field: Field, value: FieldValue): string {
  if (isToggle(field)) {
    if (value === OFF) return ''
    const state = String(value)
    if (!fieldEntry(file, field, 'Opt')) return stateText(state)
    return buttonsOf(file, field).find(one => one.state === state)?.answer ?? stateText(state)
  }
  const options = isChoice(field) ? optionsOf(file, field) : []
  const labelOf = (one: string) => options.find(option => option.value === one)?.label ?? one
  return [value].flat().map(labelOf).join(', ')
}

/**
 * The answer as data files name it. Buttons that stand for the same answer are told apart by their states, so
 * that the form can be filled in again as it was.
 */
export function exportedText(file: EditedFile, field: Field, value: FieldValue): string {
  // Other programs know buttons without export values by their states alone.
  if (isToggle(field) && !fieldEntry(file, field, 'Opt')) return value === OFF ? '' : String(value)
  const text = answerText(file, field, value)
  const isClear = !text || text === value || !isToggle(field)
  return isClear || valueFor(file, field, text) === value ? text : String(value)
}

/**
 * The number that a calculation takes from a field. Scripts calculate with export values; a label serves where
 * that is no number. What was typed into a field without a format is read as the total writes its numbers.
 */
export function numberIn(
  file: EditedFile,
  field: Field,
  { fmt, calc }: FieldScripts,
  total?: FieldFormat
): number | null {
  const value = storedValue(file, field)
  const isTypedFreely =
    field.type === FIELD.TEXT && !fmt && !calc && !(flagsOf(file, field) & FIELD_FLAGS.READONLY)
  if (isTypedFreely && total && 'sep' in total) return toNumber(String(value), total.sep)
  const own = Array.isArray(value) || isToggle(field) ? null : storedAmount(value, fmt)
  return own ?? toNumber(answerText(file, field, value))
}

/** What a field stores for a given answer; null when it has no such choice. */
export function valueFor(
  file: EditedFile,
  field: Field,
  given: FieldValue,
  byLabel = false
): FieldValue | null {
  const text = [given].flat().join(', ')
  if (field.type === FIELD.TEXT) {
    const isComb = !!(flagsOf(file, field) & FIELD_FLAGS.COMB)
    return withoutBlanks(text, numberOf(file, fieldEntry(file, field, 'MaxLen')), isComb)
  }
  if (isToggle(field)) return stateFor(file, field, text)
  if (!isChoice(field)) return null
  const isMultiple = field.type === FIELD.LIST && !!(flagsOf(file, field) & FIELD_FLAGS.MULTISELECT)
  const values = choicesIn(optionsOf(file, field), given, { isMultiple, byLabel })
  if (!values?.length) return field.type === FIELD.COMBO || !text ? text : null
  return values.length > 1 ? values : values[0]
}

function stateFor(file: EditedFile, field: Field, text: string): string | null {
  const buttons = buttonsOf(file, field)
  const states = buttons.map(({ state }) => state)
  const answers = buttons.map(({ answer }) => answer)
  const named = states[placeOf(answers, text)]
  if (named) return named
  const isTick = field.type === FIELD.CHECKBOX && new Set(states).size === 1
  const hasOwn = answers.some((answer, i) => answer !== states[i])
  const state = isTick && hasOwn ? undefined : states[placeOf(states, text)]
  if (state) return state
  if (saysNo(text)) return OFF
  return isTick ? states[0] : null
}

/** People don't always write a value with its own capitals. */
function placeOf(values: string[], text: string): number {
  const plain = (value: string) => value.trim().toLowerCase()
  const exact = values.indexOf(text)
  return exact < 0 ? values.findIndex(value => plain(value) === plain(text)) : exact
}

/** Stores the value. The appearance streams of text and choices are still to be drawn. */
export function storeValue(file: EditedFile, field: Field, value: FieldValue): void {
  if (isToggle(field)) {
    const states = field.widgets.map(({ num }) => onStateOf(file, num))
    const on = states.find(state => nameText(state) === value) ?? encodeName(String(value))
    setFieldEntry(file, field, 'V', `/${on}`)
    for (const [i, { num }] of field.widgets.entries())
      setEntries(file, num, { AS: `/${states[i] === on ? on : OFF}` })
    return
  }
  setFieldEntry(file, field, 'V', Array.isArray(value) ? value.map(textString) : textString(value))
  // Readers would go on showing the old rich text.
  setFieldEntry(file, field, 'RV')
  if (!isChoice(field)) return
  const options = optionsOf(file, field).map(option => option.value)
  const chosen = [value].flat().map(one => options.indexOf(one))
  const indices = chosen.filter(index => index >= 0).sort((a, b) => a - b)
  setFieldEntry(file, field, 'I', indices.length ? indices.map(String) : undefined)
}
