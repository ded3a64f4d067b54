// Filling in: values are stored, shown in their formats and carried into the calculated fields, all in
// one incremental update.
import { FIELD } from '../../common/annot-subtypes'
import type {
  FieldAnswer,
  FieldFormat,
  FieldValue,
  FillResult
} from '../../common/forms/form-types'
import { FIELD_FLAGS, isAmong } from '../../common/forms/form-types'
import { storedNumber } from '../../common/forms/formats'
import { calculate, sourcesOf } from '../../common/forms/formulas'
import { textString } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { showValue } from './field-appearance'
import { isCalculated, workingOrder } from './field-scripts'
import {
  dictAt,
  type Field,
  fieldEntry,
  flagsOf,
  isToggle,
  isTyped,
  numberOf,
  setEntries,
  setFieldEntry,
  textOf
} from './field-tree'
import {
  answerText,
  exportedText,
  numberIn,
  OFF,
  storedValue,
  storeValue,
  valueFor
} from './field-values'
import { cutLastFilling, type Form, fieldNamed, fillForm, openForm } from './open-form'
import { clearPicture, hasPicture } from './picture-answers'
import { completeAppearances } from './undrawn-fields'
import { HIDDEN, NO_VIEW, PRINT } from './widget-look'

/** Every field once, in the form's order; or only the one of this name. */
export function fieldAnswers(doc: OpenDocument, only?: string): FieldAnswer[] {
  const form = openForm(doc)
  const { file, fields } = form
  return Array.from(only ? [fieldNamed(form, only)] : fields.values(), field => {
    const { name, type } = field
    const value = storedValue(file, field)
    const tooltip = textOf(file, fieldEntry(file, field, 'TU'))
    const [text, exported] = [answerText, exportedText].map(read => read(file, field, value))
    return { name, type, tooltip, flags: flagsOf(file, field), value, text, exported }
  })
}

/**
 * The answers that the form itself takes for numbers, because of their format or for a total, as it calculates
 * with them.
 */
export function answeredNumbers(doc: OpenDocument): Map<string, number> {
  const { file, fields, scripts } = openForm(doc)
  const names = new Set(fields.keys())
  /** By a field that a total uses, the total's format. */
  const totals = new Map<string, FieldFormat | undefined>()
  for (const { calc, fmt } of scripts.values())
    for (const source of calc ? sourcesOf(calc, names) : [])
      totals.set(source, totals.get(source) ?? fmt)
  const found = new Map<string, number>()
  for (const field of fields.values()) {
    const own = scripts.get(field.name) ?? {}
    const isNumber = own.fmt ? 'sep' in own.fmt : !!own.calc || totals.has(field.name)
    if (!isNumber || field.type !== FIELD.TEXT) continue
    const number = numberIn(file, field, own, totals.get(field.name))
    if (number !== null) found.set(field.name, number)
  }
  return found
}

/** By the scripts that it follows from: one answer after the other needs the same. */
const orders = new WeakMap<Form['scripts'], string[]>()

/** Gathers what changes while a form is filled in. */
export class Filling {
  private readonly before = new Map<string, FieldValue>()
  private readonly after = new Map<string, FieldValue>()
  private readonly richTexts = new Map<string, string>()
  private readonly filled: string[] = []

  constructor(private readonly form: Form) {}

  get hasChanges(): boolean {
    return this.after.size > 0
  }

  /** Takes an answer as people and data files give it. */
  answer(field: Field, given: FieldValue, byLabel = false): void {
    const value = valueFor(this.form.file, field, given, byLabel)
    if (value === null) return
    this.set(field, value)
    this.filled.push(field.name)
  }

  set(field: Field, value: FieldValue): void {
    const old = storedValue(this.form.file, field)
    if (JSON.stringify(old) === JSON.stringify(value)) return
    if (!this.before.has(field.name)) this.before.set(field.name, old)
    this.after.set(field.name, value)
    const richText = textOf(this.form.file, fieldEntry(this.form.file, field, 'RV'))
    if (richText) this.richTexts.set(field.name, richText)
    storeValue(this.form.file, field, value)
    showValue(this.form, field)
  }

  /** One pass, so that no circle of fields can loop. */
  recalculate(keeps?: (name: string) => unknown): void {
    const { file, fields, scripts } = this.form
    const names = new Set(fields.keys())
    const order = orders.get(scripts) ?? workingOrder(file, this.form, scripts)
    orders.set(scripts, order)
    for (const name of order) {
      const [field, { calc, fmt } = {}] = [fields.get(name), scripts.get(name)]
      if (!calc || field?.type !== FIELD.TEXT || keeps?.(name)) continue
      const result = calculate(calc, names, source =>
        numberIn(file, fields.get(source)!, scripts.get(source) ?? {}, fmt)
      )
      if (result !== null) this.set(field, storedNumber(result))
    }
  }

  finish(): FillResult {
    const { before, after, richTexts, filled, form } = this
    if (after.size) completeAppearances(form)
    const pages = [...form.redrawn].filter(page => page >= 0)
    return { before, after, richTexts, filled, pages, unshown: [...form.unshown] }
  }
}

function fill(doc: OpenDocument, work: (filling: Filling, form: Form) => void) {
  return fillForm(doc, form => {
    const filling = new Filling(form)
    work(filling, form)
    return filling.finish()
  })
}

interface FillOptions {
  /** A calculated field that is given a value keeps it. */
  keepsTotals?: boolean
  /** People wrote the values, so a choice's label counts before another's export value. */
  byLabel?: boolean
  /** The values are those that the file stores, such as the on states of buttons that were clicked. */
  isStored?: boolean
}

/**
 * Fills in fields by name and works out the calculated ones. A choice is given by export value or label;
 * a check box also takes any yes or no. Unknown names and choices are passed over. Without any
 * values it only calculates.
 */
export function fillFields(
  doc: OpenDocument,
  values: Map<string, FieldValue>,
  { keepsTotals, byLabel, isStored }: FillOptions = {}
): FillResult {
  return fill(doc, (filling, { fields }) => {
    for (const [name, value] of values) {
      const field = fields.get(name)
      if (field && isStored) filling.set(field, value)
      else if (field) filling.answer(field, value, byLabel)
    }
    if (filling.hasChanges || !values.size)
      filling.recalculate(name => keepsTotals && values.get(name))
  })
}

/** Puts back values exactly as a `FillResult` told them. */
export function restoreFields(
  doc: OpenDocument,
  values: Map<string, FieldValue>,
  richTexts = new Map<string, string>()
): FillResult {
  let last: FillResult | undefined
  const isWanted = (result: unknown) => {
    last = result as FillResult | undefined
    return !!last?.before && JSON.stringify([...last.before]) === JSON.stringify([...values])
  }
  if (cutLastFilling(doc, isWanted))
    return { ...last!, before: last!.after, after: values, richTexts: new Map(), filled: [] }
  return fill(doc, (filling, { file, fields }) => {
    for (const [name, value] of values) if (fields.has(name)) filling.set(fields.get(name)!, value)
    for (const [name, text] of richTexts)
      if (fields.has(name)) setFieldEntry(file, fields.get(name)!, 'RV', textString(text))
  })
}

interface Clearing {
  /** Without it, all fields. */
  fields?: string[]
  /** All but `fields`. */
  exclude?: boolean
  /** Text fields get their default values, and totals are worked out, as when a form is reset. */
  resets?: boolean
}

/** Empties fields. What the result tells doesn't bring back their pictures. */
export function clearForm(doc: OpenDocument, clearing: Clearing = {}): FillResult {
  const { fields: listed, exclude = false, resets } = clearing
  return fill(doc, (filling, form) => {
    const { file, fields } = form
    const isTotal = ({ nums, widgets }: Field) =>
      [...nums, ...widgets.map(({ num }) => num)].some(num => isCalculated(file, num))
    for (const field of fields.values()) {
      if (listed && isAmong(field.name, listed) === exclude) continue
      // Nobody could type a read-only text again: it is the author's, such as a rate to calculate with.
      if (flagsOf(file, field) & FIELD_FLAGS.READONLY && !isTotal(field)) continue
      if (hasPicture(form, field)) clearPicture(form, field)
      else if (isToggle(field)) filling.set(field, OFF)
      else if (field.type === FIELD.TEXT)
        filling.set(field, resets ? textOf(file, fieldEntry(file, field, 'DV')) : '')
      else if (isTyped(field)) filling.set(field, '')
    }
    if (resets) filling.recalculate()
  })
}

/** What a button's hide action does. */
export function hideFields(doc: OpenDocument, names: string[], hide: boolean): void {
  fillForm(doc, ({ file, fields }) => {
    for (const { name, widgets } of fields.values())
      for (const { num } of isAmong(name, names) ? widgets : []) {
        const others = numberOf(file, dictAt(file, num).get('F')) & ~(HIDDEN | NO_VIEW)
        setEntries(file, num, { F: String(others | PRINT | (hide ? HIDDEN : 0)) })
      }
  })
}
