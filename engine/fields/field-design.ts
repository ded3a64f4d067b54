// Making, changing and arranging form fields. Each operation is one incremental update, however many
// fields it concerns.
import { FIELD } from '../../common/annot-subtypes'
import { FIELD_FLAGS, type FieldChanges, type NewField } from '../../common/forms/form-types'
import { operands } from '../../common/operands'
import { annotIndices } from '../annots/annot-removal'
import { changeCatalog } from '../file/document-edit'
import { dictionary } from '../file/edited-file'
import { encodeName, type PdfValue, Ref, textString } from '../file/pdf-syntax'
import { pageToPdf } from '../geometry'
import type { OpenDocument } from '../open-document'
import { boundsOf } from '../polygons'
import type { Rect } from '../types'
import { drawField } from './field-appearance'
import { fontsFor } from './field-fonts'
import { addWidget, attach, exportValue, freeState, takenError } from './field-names'
import { workingOrder, writeCalculationOrder } from './field-scripts'
import { applyChanges, mustBeUnsigned, provideFont } from './field-settings'
import {
  acroForm,
  dictAt,
  type Entries,
  type Field,
  isToggle,
  isTyped,
  numberOf,
  setEntries,
  textOf,
  type Widget
} from './field-tree'
import { OFF } from './field-values'
import { Filling } from './filling'
import { widgetRect } from './form-logic'
import { designForm, type Form, fieldNamed } from './open-form'
import { completeAppearances } from './undrawn-fields'
import { widgetBox } from './widget-frame'
import { PRINT } from './widget-look'

/** The field type and the flags of each kind. */
const KINDS: Record<number, [type: string, flags: number]> = {
  [FIELD.BUTTON]: ['/Btn', FIELD_FLAGS.PUSHBUTTON],
  [FIELD.CHECKBOX]: ['/Btn', 0],
  [FIELD.RADIO]: ['/Btn', FIELD_FLAGS.RADIO | FIELD_FLAGS.NO_TOGGLE_TO_OFF],
  [FIELD.COMBO]: ['/Ch', FIELD_FLAGS.COMBO],
  [FIELD.LIST]: ['/Ch', 0],
  [FIELD.TEXT]: ['/Tx', 0],
  [FIELD.SIGNATURE]: ['/Sig', 0]
}

function design<T>(doc: OpenDocument, change: (form: Form) => T): T {
  return designForm(doc, form => {
    const result = change(form)
    if (form.redrawn.size) completeAppearances(form)
    return result
  })
}

/** Answers the ids of the new widgets. */
export function addFields(doc: OpenDocument, specs: NewField[]): string[] {
  return design(doc, form => {
    const ids = specs.map(spec => {
      const { widgetId, num } = newWidget(form, spec.page, spec.rect)
      const known = form.fields.get(spec.name)
      if (known && known.type !== spec.type) throw takenError(spec.name)
      if (known) addWidget(form, known, num, spec.page)
      setUp(form, known ?? newField(form, num, spec), num, spec)
      return widgetId
    })
    if (specs.some(({ scripts }) => scripts?.calc)) {
      orderCalculations(form)
      recalculate(form)
    }
    return ids
  })
}

function pdfRect({ doc }: Form, page: number, { x, y, w, h }: Rect): string[] {
  const geo = doc.geo(page)
  const box = boundsOf([pageToPdf(geo, x, y), pageToPdf(geo, x + w, y + h)])
  return operands(box.left, box.bottom, box.right, box.top).split(' ')
}

/** A widget annotation on its page, still without a field. */
function newWidget(form: Form, page: number, rect: Rect, entries: Entries = {}) {
  const { file, pages } = form
  const widgetId = crypto.randomUUID()
  const ref = file.add(dictionary({ Type: '/Annot', Subtype: '/Widget', F: String(PRINT) }))
  const own = { NM: textString(widgetId), Rect: pdfRect(form, page, rect), P: new Ref(pages[page]) }
  setEntries(file, ref.num, { ...entries, ...own })
  setEntries(file, pages[page], { Annots: [...annotsOf(form, page), ref] })
  return { widgetId, num: ref.num }
}

const annotsOf = ({ file, pages }: Form, page: number): PdfValue[] =>
  file.list(dictAt(file, pages[page]).get('Annots'))

/** Makes the widget a field of its own. */
function newField(form: Form, num: number, { name, type, page }: NewField): Field {
  const { file } = form
  if ([...form.names.values()].includes(name)) throw takenError(name)
  const [FT, flags] = KINDS[type]
  const DA = textString(`/${provideFont(file, 'Helvetica')} 0 Tf 0 g`)
  if (!acroForm(file).has('DA')) changeCatalog(file, ['AcroForm'], dict => dict.set('DA', DA))
  const field = { name, type, nums: [num], widgets: [{ num, page }] }
  setEntries(file, num, { FT, Ff: String(flags), DA, V: isToggle(field) ? `/${OFF}` : undefined })
  attach(form, num, name)
  form.fields.set(name, field)
  return field
}

function setUp(form: Form, field: Field, num: number, spec: NewField): void {
  const { file, doc } = form
  const widgets = field.widgets.filter(widget => widget.num === num)
  if (isToggle(field)) {
    const state = spec.state ?? (field.type === FIELD.RADIO ? freeState(file, field) : 'Yes')
    // The name of the state comes first; its appearance is drawn below.
    setEntries(file, num, { [encodeName(state)]: 'null' }, 'AP', 'N')
    setEntries(file, num, { AS: `/${OFF}` })
  }
  const check = field.type === FIELD.RADIO ? 'l' : '4'
  const look = { rot: 90 * doc.geo(spec.page).rot, check, ...spec.look }
  const { value, ...settings } = spec
  const flags = spec.flags === undefined ? undefined : spec.flags | KINDS[spec.type][1]
  applyChanges(form, { ...field, widgets }, { ...settings, flags, look })
  if (value !== undefined) applyChanges(form, field, { value })
  if (spec.action?.kind === 'image') {
    const fit = dictionary({ SW: '/A', S: '/P', FB: 'true' })
    setEntries(file, num, { TP: '1', IF: fit }, 'MK')
  }
  if (field.type === FIELD.BUTTON && !spec.look?.size)
    applyChanges(form, field, { look: { size: captionSize(form, num) } })
  drawField(form, field, widgets)
}

/** The font size at which a button's caption fits, in half points. */
function captionSize(form: Form, num: number): number {
  const { w, h, look } = widgetBox(form.file, num)
  const ems = fontsFor(form, look, look.caption).width(look.caption)
  return Math.max(6, Math.floor(2 * Math.min(12, 0.55 * h, ems ? (w - 8) / ems : 12)) / 2)
}

function recalculate(form: Form): void {
  new Filling(form).recalculate()
}

/** Once calculations have changed: other readers work them out in the order that the form states. */
function orderCalculations(form: Form): void {
  writeCalculationOrder(form.file, form, workingOrder(form.file, form, form.scripts))
}

/** Changes fields by name; those that are gone are passed over. */
export function changeFields(doc: OpenDocument, all: Map<string, FieldChanges>): void {
  let isReordered = false
  design(doc, form => {
    const calculationOf = (name: string) => JSON.stringify(form.scripts.get(name)?.calc)
    for (const [name, changes] of all) {
      if (!form.fields.has(name)) continue
      const before = calculationOf(name)
      const { field, isStale } = applyChanges(form, fieldNamed(form, name), changes)
      if (isStale) drawField(form, field)
      isReordered ||= !!changes.scripts && calculationOf(field.name) !== before
    }
  })
  const calculates = [...all.values()].some(({ scripts, value }) => scripts || value !== undefined)
  // Renaming has changed scripts, so the form is read again.
  if (!calculates) return
  design(doc, form => {
    if (isReordered) orderCalculations(form)
    recalculate(form)
  })
}

/** Runs a change with widgets of a page, found by their ids. */
export function withWidgets<T>(
  doc: OpenDocument,
  page: number,
  ids: string[],
  change: (form: Form, widgets: { field: Field; num: number }[]) => T
): T {
  const indices = ids.map(one => annotIndices(doc, page, [{ id: one }])[0])
  return design(doc, form => {
    const widgets = indices.map(index => {
      const ref = annotsOf(form, page)[index]
      if (!(ref instanceof Ref)) throw new Error('That form field is no longer on the page.')
      return { field: fieldNamed(form, form.names.get(ref.num) ?? ''), num: ref.num }
    })
    return change(form, widgets)
  })
}

/** Moves and resizes widgets of a page, by id. */
export function setWidgetRects(doc: OpenDocument, page: number, rects: Map<string, Rect>) {
  const wanted = [...rects.values()]
  withWidgets(doc, page, [...rects.keys()], (form, widgets) => {
    for (const [i, { field, num }] of widgets.entries()) {
      mustBeUnsigned(form.file, field)
      const before = widgetBox(form.file, num)
      setEntries(form.file, num, { Rect: pdfRect(form, page, wanted[i]) })
      const { w, h } = widgetBox(form.file, num)
      const isResized = Math.abs(w - before.w) + Math.abs(h - before.h) > 0.01
      if (isResized && !hasArtwork(form, field, num)) drawField(form, field, [{ num, page }])
    }
  })
}

/** A button whose appearance nothing in /MK describes can't be drawn again; readers scale it to fit. */
function hasArtwork({ file }: Form, field: Field, num: number): boolean {
  const widget = dictAt(file, num)
  const mk = file.dict(widget.get('MK'))
  const isDescribed = textOf(file, mk.get('CA')) || numberOf(file, mk.get('TP'))
  return (field.type === FIELD.BUTTON || isToggle(field)) && widget.has('AP') && !isDescribed
}

/** Gives the fields of these widgets one more widget on each target page; answers how many. */
export function copyWidgets(
  doc: OpenDocument,
  page: number,
  ids: string[],
  targets: number[]
): number {
  return withWidgets(doc, page, ids, (form, widgets) => {
    const copied = widgets.filter(({ field }) => isTyped(field) || isToggle(field))
    for (const target of targets)
      for (const { field, num } of copied) copyWidget(form, field, { num, page }, target)
    return copied.length * targets.length
  })
}

function copyWidget(form: Form, field: Field, { num, page }: Widget, target: number): void {
  const { file, doc } = form
  const source = dictAt(file, num)
  const [from, to] = [doc.geo(page), doc.geo(target)]
  const { x, y, w, h } = widgetRect(form, { num, page })
  const rect = { x: Math.min(x, to.w - w), y: Math.min(y, to.h - h), w, h }
  const entries = ['F', 'MK', 'BS', 'Border', 'DA', 'Q', 'AP', 'AS'].map(k => [k, source.get(k)])
  const copy = newWidget(form, target, rect, Object.fromEntries(entries))
  const turns = (widgetBox(file, num).look.rot / 90 + to.rot - from.rot) & 3
  if (to.rot !== from.rot) setEntries(file, copy.num, { R: String(90 * turns) }, 'MK')
  addWidget(form, field, copy.num, target, exportValue(file, field, num))
  if (to.rot !== from.rot) drawField(form, field, [{ num: copy.num, page: target }])
}

/** "R" rows, "C" columns, "S" structure; "manual" sorts each page's widgets by a list of field names. */
export function setTabOrder(
  doc: OpenDocument,
  pages: number[],
  mode: 'R' | 'C' | 'S' | 'manual',
  orders = new Map<number, string[]>()
): void {
  design(doc, form => {
    for (const page of pages) {
      setEntries(form.file, form.pages[page], { Tabs: mode === 'manual' ? undefined : `/${mode}` })
      const order = mode === 'manual' && orders.get(page)
      if (!order) continue
      const rank = (annot: PdfValue) => {
        const name = annot instanceof Ref ? form.names.get(annot.num) : undefined
        if (name === undefined) return order.length + 1
        return order.includes(name) ? order.indexOf(name) : order.length
      }
      const Annots = annotsOf(form, page).toSorted((a, b) => rank(a) - rank(b))
      setEntries(form.file, form.pages[page], { Annots })
    }
  })
}

export function setCalculationOrder(doc: OpenDocument, order: string[]): void {
  design(doc, form => {
    writeCalculationOrder(form.file, form, order)
    orderCalculations(form)
    recalculate(form)
  })
}
