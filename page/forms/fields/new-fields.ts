// Making, copying and deleting fields. Each exported change is one undo step.
import { FIELD } from '../../../common/annot-subtypes'
import { datePatternOf } from '../../../common/forms/dates'
import type {
  ButtonAction,
  Calculation,
  FieldChanges,
  FieldLook,
  NewField
} from '../../../common/forms/form-types'
import { sourcesOf } from '../../../common/forms/formulas'
import type { FieldWidget, Rect } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { freePlace, fromE } from '../../core/util'
import { readLogic } from '../logic/form-logic'
import { FIELD_KINDS, type FieldKind, kindOf, lastRadio } from './field-kinds'
import { hasXfaToo } from './field-settings'

/** As the user's country writes dates. */
export const usualDatePattern = (): string => datePatternOf(app.info?.locale)

export const USUAL_CHOICES = ['Choice 1', 'Choice 2', 'Choice 3']

/** What the settings dialog remembers under "form-field" for the next new field. */
export const NEW_FIELD_LOOK = { size: 0, color: '#000000', fill: '#ffffff', border: '#7a7a7a' }

export interface ButtonSpec {
  label: string
  action: ButtonAction
  fill: string
  text: string
  border: string
}

const PICTURE_BUTTON: ButtonSpec = {
  label: '',
  action: { kind: 'image' },
  fill: '#f4f6f9',
  text: '#000000',
  border: '#9aa4b2'
}

/** The names that a new field can't have: those of fields and of their ancestors. */
export async function takenNames(doc: Doc): Promise<Set<string>> {
  const answers = await doc.engine.call('fieldAnswers', doc.id)
  return new Set(
    answers.flatMap(({ name }) => name.split('.').map((_, i, all) => all.slice(0, i + 1).join('.')))
  )
}

/** The base and the lowest number that makes a free name, which is then taken. */
export function uniqueName(taken: Set<string>, base: string): string {
  let number = 1
  while (taken.has(base + number)) number++
  taken.add(base + number)
  return base + number
}

/** The name itself while it is free, else with a number; it is then taken. */
export function claimName(taken: Set<string>, name: string): string {
  if (taken.has(name)) return uniqueName(taken, `${name} `)
  taken.add(name)
  return name
}

interface FieldOptions {
  name?: string
  tooltip?: string
  /** The choices of a drop-down list or list box. */
  options?: string[]
  /** False: a radio button starts a group of its own. */
  join?: boolean
  button?: ButtonSpec
  /** Of a date; else the usual one. */
  pattern?: string
}

/** A field of this kind in the usual look, for `addFields`. */
export function fieldSpec(
  kind: FieldKind,
  page: number,
  rect: Rect,
  {
    name,
    tooltip,
    options = USUAL_CHOICES,
    button = PICTURE_BUTTON,
    pattern: fmt = usualDatePattern()
  }: FieldOptions & { name: string }
): NewField {
  const spec = { name, tooltip, type: FIELD_KINDS[kind].type, page, rect }
  if (kind === 'sig') return { ...spec, look: { border: NEW_FIELD_LOOK.border } }
  if (spec.type === FIELD.BUTTON) {
    const { label: caption, action, fill, text: color, border } = button
    if (action.kind === 'image') spec.tooltip ??= 'Click to add a picture'
    const look = { caption: action.kind === 'image' ? '' : caption, fill, color, border }
    return { ...spec, action, look }
  }
  const look: Partial<FieldLook> = {
    ...app.toolProps('form-field', NEW_FIELD_LOOK),
    opts: options.map(label => ({ label, value: label }))
  }
  if (kind !== 'date') return { ...spec, look }
  spec.tooltip ??= `Date (${fmt})`
  return { ...spec, look, scripts: { fmt: { kind: 'date', fmt } } }
}

/** Answers the ids of the new widgets. */
export function addFields(doc: Doc, label: string, specs: NewField[]): Promise<string[]> {
  const add = () => doc.engine.call('addFields', doc.id, specs)
  // The document's information counts its signature fields.
  const hasSignatures = specs.some(({ type }) => type === FIELD.SIGNATURE)
  const pages = [...new Set(specs.map(({ page }) => page))]
  return doc.change(label, add, hasSignatures || hasXfaToo(doc) ? 'structure' : pages)
}

/** Answers the new widget's id; nothing when the dialog for a button was cancelled. */
export async function createField(
  doc: Doc,
  page: number,
  kind: FieldKind,
  rect: Rect,
  options: FieldOptions = {}
): Promise<string | undefined> {
  const { label, base } = FIELD_KINDS[kind]
  const asks = kind === 'button' && !options.button
  const button = asks ? await app.dialog<ButtonSpec>('button-new', { doc }) : options.button
  if (asks && !button) return undefined
  const taken = await takenNames(doc)
  const { group } = lastRadio
  const joins = kind === 'radio' && options.join !== false && group?.doc === doc.id
  const name =
    options.name ?? (joins && taken.has(group.name) ? group.name : uniqueName(taken, base))
  const spec = fieldSpec(kind, page, rect, { ...options, name, button: button ?? undefined })
  const [id] = await addFields(doc, `Add ${label.toLowerCase()}`, [spec])
  if (kind === 'radio') lastRadio.group = { doc: doc.id, name }
  return id
}

/** The fields that go with these widgets, and the calculated ones that use them. */
async function usersOf(doc: Doc, page: number, ids: string[]) {
  const { fields, widgets } = await readLogic(doc)
  const names = (await doc.annots(page)).flatMap(annot =>
    'field' in annot && ids.includes(annot.id) ? (annot as FieldWidget).field.name : []
  )
  const countOf = (name: string) => names.filter(one => one === name).length
  const gone = names.filter(name => countOf(name) >= (widgets.get(name)?.length ?? 0))
  const uses = (calc: Calculation) =>
    sourcesOf(calc, new Set(fields.keys())).some(source => gone.includes(source))
  const users = [...fields].filter(([name, { calc }]) => calc && !gone.includes(name) && uses(calc))
  return { gone, users }
}

/** Totals go on without the fields that are deleted. A formula that names one is for the user to change. */
export async function deleteFields(doc: Doc, page: number, ids: string[]): Promise<void> {
  if (!ids.length) return
  const { gone, users } = await usersOf(doc, page, ids)
  const changes = new Map<string, FieldChanges>()
  const formulas: string[] = []
  for (const [name, { fmt, range, calc }] of users) {
    if (!calc || 'expr' in calc) {
      formulas.push(name)
      continue
    }
    const fields = calc.fields.filter(one => !gone.includes(one))
    changes.set(name, { scripts: { fmt, range, calc: { ...calc, fields } } })
  }
  const widgets = ids.map(id => ({ id }))
  const remove = async () => {
    await doc.engine.call('removeAnnots', doc.id, page, widgets)
    if (doc.info?.signatureFields) await doc.refreshInfo()
    if (changes.size) await doc.engine.call('changeFields', doc.id, changes)
    else if (users.length) await doc.engine.call('fillFields', doc.id, new Map())
  }
  const label = ids.length > 1 ? 'Delete fields' : 'Delete field'
  await doc.change(label, remove, users.length ? 'all' : [page])
  if (formulas.length)
    app.toast(`The formula of ${formulas.join(', ')} still names ${[...new Set(gone)].join(', ')}.`)
}

/** Makes new fields like this one, with its look, format and choices but without its answer. */
async function copier(doc: Doc, page: number, { field }: FieldWidget) {
  const { fmt, range, look, action } = (await readLogic(doc)).fields.get(field.name) ?? {}
  const { type, flag: flags, maxLen, alternateName: tooltip } = field
  const like = { type, flags, maxLen, tooltip, page, look, action, scripts: { fmt, range } }
  return (name: string, rect: Rect): NewField => ({ ...like, name, rect })
}

/** A new field right below this one; answers its widget's id. */
export async function duplicateField(doc: Doc, page: number, widget: FieldWidget): Promise<string> {
  const { label, base } = FIELD_KINDS[kindOf(widget.field.type) ?? 'text']
  const rect = fromE(widget.rect)
  const others = (await doc.annots(page)).map(annot => fromE(annot.rect))
  const place = freePlace(rect, others, doc.pages[page], { x: 0, y: rect.h + 6 })
  const copy = await copier(doc, page, widget)
  const spec = copy(uniqueName(await takenNames(doc), base), { ...rect, ...place })
  return (await addFields(doc, `Add ${label.toLowerCase()}`, [spec]))[0]
}

/** The copies are widgets of the same fields, so they share their values. Answers how many there are. */
export function copyFieldsTo(doc: Doc, page: number, ids: string[], targets: number[]) {
  const copy = () => doc.engine.call('copyWidgets', doc.id, page, ids, targets)
  return doc.change('Copy fields to pages', copy, 'all')
}

export interface FieldGrid {
  rows: number
  cols: number
  gapX: number
  gapY: number
}

/** Repeats a field in rows and columns as far as the page reaches; answers the number of copies. */
export async function fieldGrid(
  doc: Doc,
  page: number,
  widget: FieldWidget,
  { rows, cols, gapX, gapY }: FieldGrid
): Promise<number> {
  const { x, y, w, h } = fromE(widget.rect)
  const sheet = doc.pages[page]
  const [copy, taken] = await Promise.all([copier(doc, page, widget), takenNames(doc)])
  const base = `${widget.field.name.replace(/_\d+$/, '')}_`
  const specs = Array.from({ length: rows * cols }, (_, i) => {
    return { x: x + (i % cols) * (w + gapX), y: y + Math.floor(i / cols) * (h + gapY), w, h }
  })
    .slice(1)
    .filter(rect => rect.x + w <= sheet.w + 0.5 && rect.y + h <= sheet.h + 0.5)
    .map(rect => copy(uniqueName(taken, base), rect))
  if (specs.length) await addFields(doc, 'Make field copies', specs)
  return specs.length
}
