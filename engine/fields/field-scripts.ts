// The scripts in a field's additional-actions dictionary, and the form's calculation order.
import { inOrderOfDependence } from '../../common/forms/dependence'
import type { FieldScripts } from '../../common/forms/form-types'
import { changeCatalog } from '../file/document-edit'
import { dictionary, type EditedFile } from '../file/edited-file'
import { hexString, type PdfDict, type PdfValue, Ref, utf16Bytes } from '../file/pdf-syntax'
import {
  acroForm,
  dictAt,
  type Field,
  type FieldTree,
  setEntries,
  textOf,
  walkFields
} from './field-tree'
import { parseScripts, type ScriptTexts, scriptsFor } from './standard-scripts'

/** Keystroke, format, validate, calculate. */
const TRIGGERS = ['K', 'F', 'V', 'C']

/** Of an annotation's flags. */
const HIDDEN = 2

const triggersOf = (file: EditedFile, num: number) => file.dict(dictAt(file, num).get('AA'))

export const scriptAction = (script: string): PdfDict =>
  dictionary({ S: '/JavaScript', JS: hexString(utf16Bytes(script)) })

/** The field's own scripts, else those of its first widget. */
export function readScripts(file: EditedFile, { nums, widgets }: Field): FieldScripts {
  const [own, below] = [nums[0], widgets[0]?.num ?? nums[0]].map(num => triggersOf(file, num))
  if (!own.size && !below.size) return {}
  const script = (key: string) => textOf(file, file.dict(own.get(key) ?? below.get(key)).get('JS'))
  return parseScripts(...(TRIGGERS.map(script) as ScriptTexts))
}

/** By a script of any kind, also one that isn't known. */
export const isCalculated = (file: EditedFile, num: number): boolean =>
  triggersOf(file, num).has('C')

/** Whether it has a calculation that isn't known, or a result that only a script would show. */
export function isLeftToScript(file: EditedFile, { nums, widgets }: Field): boolean {
  const scriptsOf = (key: string) =>
    [...nums, ...widgets.map(({ num }) => num)]
      .map(num => textOf(file, file.dict(triggersOf(file, num).get(key)).get('JS')))
      .filter(script => script.trim())
  const calculations = scriptsOf('C')
  if (calculations.some(script => !parseScripts('', '', '', script).calc)) return true
  const isHidden = widgets.every(({ num }) => Number(dictAt(file, num).get('F')) & HIDDEN)
  const isShownBy = (script: string) => /\.(hidden|display)\s*=[^=]/.test(script)
  return calculations.length > 0 && isHidden && TRIGGERS.flatMap(scriptsOf).some(isShownBy)
}

/** Writes the scripts whose meaning changes; the others stay, known or not. */
export function writeScripts(file: EditedFile, field: Field, wanted: FieldScripts): void {
  const before = scriptsFor(readScripts(file, field))
  for (const [i, script] of scriptsFor(wanted).entries()) {
    if (script === before[i]) continue
    const key = TRIGGERS[i]
    for (const { num } of field.widgets) setTrigger(file, num, key)
    for (const num of field.nums) setTrigger(file, num, key, script)
    if (key !== 'C' || (script && before[i])) continue
    const isOther = (entry: PdfValue) => !(entry instanceof Ref && field.nums.includes(entry.num))
    const others = file.list(acroForm(file).get('CO')).filter(isOther)
    setCalculations(file, script ? [...others, new Ref(field.nums[0])] : others)
  }
}

function setTrigger(file: EditedFile, num: number, key: string, script = ''): void {
  if (!script && !triggersOf(file, num).has(key)) return
  setEntries(file, num, { [key]: script ? scriptAction(script) : undefined }, 'AA')
  if (!triggersOf(file, num).size) setEntries(file, num, { AA: undefined })
}

export function setCalculations(file: EditedFile, order: PdfValue[]): void {
  changeCatalog(file, ['AcroForm'], form =>
    order.length ? form.set('CO', order) : form.delete('CO')
  )
}

export function calculationOrder(file: EditedFile, { fields, names }: FieldTree): string[] {
  const listed = file.list(acroForm(file).get('CO'))
  const order = listed.map(entry => (entry instanceof Ref && names.get(entry.num)) || '')
  return [...new Set(order)].filter(name => fields.has(name))
}

/**
 * The form's calculated fields, each after those that it uses. Readers that run scripts work them out once, in
 * the order of /CO, which stays as it is where that gives the same results.
 */
export function workingOrder(
  file: EditedFile,
  tree: FieldTree,
  scripts: Map<string, FieldScripts>
): string[] {
  const listed = new Set([...calculationOrder(file, tree), ...scripts.keys()])
  const calcOf = (name: string) => scripts.get(name)?.calc
  return inOrderOfDependence(listed, calcOf, new Set(tree.fields.keys())).filter(calcOf)
}

/**
 * Entries of a /CO that this program puts together from those of other files: what their authors got wrong
 * doesn't go on. `roots` are the fields among which they are; without them, all of the form.
 */
export function inWorkingOrder(file: EditedFile, listed: Ref[], roots?: Ref[]): Ref[] {
  if (listed.length < 2) return listed
  const { fields, names } = walkFields(file, [], roots)
  const order = listed.map(({ num }) => names.get(num) ?? '')
  if (!order.every(name => fields.has(name))) return listed
  const calcOf = (name: string) => readScripts(file, fields.get(name)!).calc
  const sorted = inOrderOfDependence(order, calcOf, new Set(fields.keys()))
  return sorted.map(name => new Ref(fields.get(name)!.nums[0]))
}

/** Fields that aren't named, such as those with scripts of their own, keep their places. */
export function writeCalculationOrder(file: EditedFile, tree: FieldTree, order: string[]): void {
  const waiting = order.filter(name => tree.fields.has(name))
  const names = calculationOrder(file, tree).map(name =>
    order.includes(name) ? waiting.shift()! : name
  )
  setCalculations(
    file,
    [...names, ...waiting].map(name => new Ref(tree.fields.get(name)!.nums[0]))
  )
}
