// Where a field stands in the tree. Its fully qualified name joins the partial names of its ancestors
// and its own, so another name may mean another parent.
import { FIELD } from '../../common/annot-subtypes'
import { changeCatalog } from '../file/document-edit'
import { dictionary, type EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref, textString } from '../file/pdf-syntax'
import {
  acroForm,
  dictAt,
  type Field,
  fieldEntry,
  isToggle,
  nameText,
  setEntries,
  setFieldEntry,
  type Widget
} from './field-tree'
import { OFF, onStateOf, statesOf } from './field-values'
import type { FileForm, Form } from './open-form'
import { followRenaming } from './renamed-references'

/** The entries that a field may inherit from its parent. */
const INHERITED = ['FT', 'Ff', 'V', 'DV', 'DA', 'Q', 'MaxLen', 'Opt', 'TI', 'I']
/** Those of a field that is its own widget which belong to the field. */
const FIELD_KEYS = [...INHERITED, 'T', 'TU', 'TM', 'RV', 'DS', 'Parent', 'Lock', 'SV']
const FIELD_TRIGGERS = ['K', 'F', 'V', 'C']

const isRef = (num: number) => (item: PdfValue) => item instanceof Ref && item.num === num

/** Changes the /Kids of a node, or the form's /Fields when there is none. */
function changeKids(
  file: EditedFile,
  parent: PdfValue | undefined,
  change: (kids: PdfValue[]) => PdfValue[]
): void {
  if (parent instanceof Ref)
    setEntries(file, parent.num, { Kids: change(file.list(file.dict(parent).get('Kids'))) })
  else
    changeCatalog(file, ['AcroForm'], form =>
      form.set('Fields', change(file.list(form.get('Fields'))))
    )
}

export function takenError(name: string): Error {
  return new Error(
    `Another field is already named ${name}. Fields with the same name share one value.`
  )
}

/** Puts a field's dictionary into the tree under this name, below nodes that are made as needed. */
export function attach(form: Form, num: number, name: string): void {
  const { file, names, fields } = form
  const parts = name.split('.')
  if (parts.includes('')) throw new Error('The name of a field needs text on both sides of a dot.')
  const above = parts.slice(0, -1).join('.')
  if (fields.has(above)) throw takenError(above)
  let parent = above ? [...names].find(([, known]) => known === above)?.[0] : undefined
  if (above && parent === undefined) {
    parent = file.add(dictionary({ Kids: [] })).num
    attach(form, parent, above)
  }
  const Parent = parent === undefined ? undefined : new Ref(parent)
  setEntries(file, num, { T: textString(parts.at(-1)!), Parent })
  changeKids(file, Parent, kids => [...kids, new Ref(num)])
  names.set(num, name)
}

/** Takes a node out of the tree with all that it inherits. Ancestors without other kids go too. */
function detach(form: Form, num: number): void {
  const { file, names } = form
  const dict = dictAt(file, num)
  const parent = dict.get('Parent')
  const inherited = INHERITED.map(key => [key, file.inherited(dict, key)])
  setEntries(file, num, { ...Object.fromEntries(inherited), Parent: undefined })
  changeKids(file, parent, kids => kids.filter(kid => !isRef(num)(kid)))
  names.delete(num)
  if (parent instanceof Ref && !file.list(file.dict(parent).get('Kids')).length)
    detach(form, parent.num)
}

/** The name of another radio group makes a radio button a member of that group. */
export function renameField(form: Form, field: Field, name: string): Field {
  const { file, fields, names, scripts } = form
  const old = field.name
  const other = fields.get(name)
  const joins = field.type === FIELD.RADIO && other?.type === FIELD.RADIO
  if (!joins && [...names.values()].includes(name)) throw takenError(name)
  followRenaming(file, form, form.pages, old, name)
  for (const num of field.nums) detach(form, num)
  fields.delete(old)
  if (joins) {
    const values = field.widgets.map(({ num }) => exportValue(file, field, num))
    for (const [i, widget] of field.widgets.entries()) joinGroup(form, other, widget, values[i])
    return other
  }
  for (const num of field.nums) attach(form, num, name)
  const renamed = { ...field, name }
  fields.set(name, renamed)
  if (scripts.has(old)) scripts.set(name, scripts.get(old)!)
  return renamed
}

function joinGroup(form: Form, group: Field, { num, page }: Widget, exported?: PdfValue): void {
  const { file } = form
  const on = onStateOf(file, num)
  const isTaken = group.widgets.some(widget => onStateOf(file, widget.num) === on)
  const state = isTaken ? freeState(file, group) : on
  const states = [...statesOf(file, num)].map(([key, value]) => [key === on ? state : key, value])
  setEntries(file, num, {
    ...Object.fromEntries(FIELD_KEYS.filter(key => key !== 'DA').map(key => [key, undefined])),
    AP: dictionary({ N: new Map(states as [string, PdfValue][]) }),
    AS: `/${OFF}`
  })
  addWidget(form, group, num, page, exported)
}

/** An on state that no button of the group has. */
export function freeState(file: EditedFile, group?: Field): string {
  const taken = new Set(group?.widgets.map(({ num }) => nameText(onStateOf(file, num))))
  let number = 1
  while (taken.has(`Choice${number}`)) number++
  return `Choice${number}`
}

/** A button field's /Opt has one export value for each widget (ISO 32000-1, table 227). */
const exportValues = (file: EditedFile, field: Field): PdfValue[] =>
  isToggle(field) ? file.list(fieldEntry(file, field, 'Opt')) : []

export const exportValue = (file: EditedFile, field: Field, num: number): PdfValue | undefined =>
  exportValues(file, field)[field.widgets.findIndex(widget => widget.num === num)]

/** Makes a widget one more of this field's. */
export function addWidget(
  form: FileForm,
  field: Field,
  num: number,
  page: number,
  exported?: PdfValue
): void {
  const { file } = form
  if (dictAt(file, field.nums[0]).has('Rect')) separate(form, field)
  const parent = new Ref(field.nums[0])
  setEntries(file, num, { Parent: parent })
  changeKids(file, parent, kids => [...kids, new Ref(num)])
  const values = exportValues(file, field)
  if (values.length) {
    const own = exported ?? textString(nameText(onStateOf(file, num)))
    setFieldEntry(file, field, 'Opt', [...values, own])
  }
  field.widgets.push({ num, page })
  form.names.set(num, field.name)
}

/**
 * One more widget like this one, which shows the same answer. Undefined for buttons and signatures, which stand in one
 * place.
 */
export function twinOf(form: FileForm, { num }: Ref): Ref | undefined {
  const { file, fields, names } = form
  const field = fields.get(names.get(num) ?? '')
  if (!field || ![FIELD.TEXT, FIELD.COMBO, FIELD.LIST].includes(field.type)) return undefined
  const twin = file.add(new Map())
  addWidget(form, field, twin.num, -1)
  file.set(twin.num, new Map(dictAt(file, num)))
  return twin
}

/** Splits a dictionary that is both field and widget. The widget keeps its number, and so its id. */
function separate({ file, names }: FileForm, field: Field): void {
  const [num] = field.nums
  const widget = new Map(dictAt(file, num))
  const triggers = new Map(file.dict(widget.get('AA')))
  const own = takeOut(widget, FIELD_KEYS).set('Kids', [new Ref(num)])
  const ownTriggers = takeOut(triggers, FIELD_TRIGGERS)
  if (ownTriggers.size) own.set('AA', ownTriggers)
  if (triggers.size) widget.set('AA', triggers)
  else widget.delete('AA')
  const ref = file.add(own)
  file.set(num, widget.set('Parent', ref))
  const replace = (list: PdfValue[]) => list.map(item => (isRef(num)(item) ? ref : item))
  changeKids(file, own.get('Parent'), replace)
  const order = file.list(acroForm(file).get('CO'))
  if (order.some(isRef(num)))
    changeCatalog(file, ['AcroForm'], form => form.set('CO', replace(order)))
  field.nums[0] = ref.num
  names.set(ref.num, field.name)
}

function takeOut(dict: PdfDict, keys: string[]): PdfDict {
  const taken = new Map([...dict].filter(([key]) => keys.includes(key)))
  for (const key of keys) dict.delete(key)
  return taken
}
