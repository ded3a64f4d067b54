// Form fields: listing them and filling them in. A field is found by the name of one of its widgets.
import { FIELD, WIDGET } from '../../common/annot-subtypes'
import { eachAnnot, readField, readFields } from '../annots/annotations'
import type { EngineHost } from '../host'
import { layerError } from '../layer'
import type { FieldWidget, FormField, FormFieldValue } from '../types'
import { finishAppearance, standUpright, widgetsOnPage } from './field-appearance'
import { type FormSession, withForm } from './form-session'

type FieldValues = Record<string, string | number | boolean | null | undefined>

const ENTER = 13
const LETTER = 97
const RADIO_FLAG = 1 << 15
const EDIT_FLAG = 1 << 18

export function fields(host: EngineHost, id: string): FieldWidget[] {
  return readFields(
    host,
    id,
    host.doc(id).pages.map(page => page.index)
  )
}

export function pageFields(host: EngineHost, id: string, page: number): FieldWidget[] {
  return readFields(host, id, [page])
}

export function findWidget(
  host: EngineHost,
  id: string,
  page: number,
  widget: string
): FieldWidget {
  const found = withForm(host, id, session => readField(host, id, page, widget, session))
  if (!found) throw new Error('That form field is no longer on the page.')
  return found
}

export function setField(
  host: EngineHost,
  id: string,
  page: number,
  widget: string,
  value: FormFieldValue
): true {
  const field = findWidget(host, id, page, widget)
  if (field.field.type === FIELD.RADIO && value.kind === 'checked' && !value.checked) {
    releaseRadios(host, id, [field])
    return true
  }
  withTyping(host, id, value.kind === 'text' ? [field] : [], session => {
    fill(host, session, page, field, value)
    for (const twin of twins(host, id, session, field))
      fill(host, session, twin.pageIndex, twin, value, true)
  })
  return true
}

/** Regenerates the appearance of a text or choice field, for instance because its size has changed. */
export function redrawField(host: EngineHost, id: string, page: number, widget: string): void {
  const found = findWidget(host, id, page, widget)
  const value = shownValue(found)
  if (value) withTyping(host, id, [found], session => fill(host, session, page, found, value, true))
}

/** What a field shows, as a value to set; null for buttons and for lists without options. */
function shownValue({ field }: FieldWidget): FormFieldValue | null {
  const { type, value, options = [] } = field
  const index = options.findIndex(option => option.isSelected)
  if (type === FIELD.TEXT || (type === FIELD.COMBO && index < 0))
    return { kind: 'text', text: value }
  if ((type !== FIELD.COMBO && type !== FIELD.LIST) || !options.length) return null
  return { kind: 'selection', index: Math.max(0, index), isSelected: index >= 0 }
}

/**
 * One widget of the same field from every other page: PDFium draws a new value on the loaded page
 * only. Buttons only switch their appearance state.
 */
function twins(
  host: EngineHost,
  id: string,
  { form }: FormSession,
  { pageIndex, field }: FieldWidget
): FieldWidget[] {
  if (!field.fieldObjectId || field.type === FIELD.CHECKBOX || field.type === FIELD.RADIO) return []
  const pages = new Set<number>()
  for (const { index } of host.doc(id).pages)
    eachAnnot(host, host.docPtr(id), index, (annot, subtype) => {
      if (subtype !== WIDGET || index === pageIndex || pages.has(index)) return
      if (host.m.EPDFAnnot_GetFormFieldObjectNumber(form, annot) === field.fieldObjectId)
        pages.add(index)
    })
  return readFields(host, id, [...pages]).filter(
    (widget, i, all) =>
      widget.field.fieldObjectId === field.fieldObjectId &&
      all.findIndex(
        other =>
          other.pageIndex === widget.pageIndex && other.field.fieldObjectId === field.fieldObjectId
      ) === i
  )
}

/** A field on a loaded page of a form session. */
interface OpenField {
  form: number
  pagePtr: number
  annot: number
  field: FormField
}

/**
 * Sets a widget as a user would. PDFium draws a field only when its value changes; `again` makes it
 * draw one that has the value already.
 */
function fill(
  host: EngineHost,
  session: FormSession,
  page: number,
  widget: FieldWidget,
  value: FormFieldValue,
  again = false
): void {
  const { m } = host
  const { form } = session
  session.onPage(page, pagePtr => {
    const annot = host.e.getAnnotationByName(pagePtr, widget.id)
    if (!annot) throw layerError('NotFound', 'annotation not found')
    const open: OpenField = { form, pagePtr, annot, field: widget.field }
    const isCombo = widget.field.type === FIELD.COMBO
    // PDFium regenerates the appearance of all the field's widgets on the page.
    const siblings = value.kind === 'checked' ? [annot] : widgetsOnPage(host, form, pagePtr, annot)
    for (const sibling of siblings) host.touch(sibling)
    const putBack = siblings.map(sibling => standUpright(host, sibling))
    try {
      if (value.kind === 'text') {
        if (again) typeText(host, open, value.text ? '' : ' ')
        typeText(host, open, value.text)
      } else if (value.kind === 'selection') {
        const { index, isSelected } = value
        if (again && isCombo && widget.field.options?.length === 1) typeText(host, open, '')
        else if (again && isCombo) selectOption(host, open, index ? 0 : 1, true)
        else if (again) selectOption(host, open, index, !isSelected)
        selectOption(host, open, index, isSelected)
      } else if (!!m.FPDFAnnot_IsChecked(form, annot) !== value.checked) {
        pressButton(host, open)
      }
      keepOwnValue(host, form, annot)
      for (const sibling of siblings)
        finishAppearance(host, session.docPtr, form, sibling, widget.field)
    } finally {
      m.FORM_ForceToKillFocus(form)
      for (const put of putBack) put()
      for (const sibling of siblings) m.FPDFPage_CloseAnnot(sibling)
    }
  })
}

/**
 * PDFium takes fonts that the file lacks for characters like these, and loses emoji. It is given a placeholder
 * for each UTF-16 code unit, and the true value once it has cut the text to what fits.
 */
const OTHERS = /[^\0-\x7e\xa0-\xff€]|¤/g
const STAND_IN = '¤'
/** A high surrogate whose low surrogate didn't fit. */
const LONE_SURROGATE = /[\ud800-\udbff]$/

function typeText(host: EngineHost, open: OpenField, text: string): void {
  const { m, mem } = host
  const { form, pagePtr, annot, field } = open
  focus(host, open)
  if (!m.FORM_SelectAllText(form, pagePtr))
    throw layerError('CantSelectText', 'failed to select all text')
  // A combo box gives up its choice only when a key is pressed.
  if (field.type === FIELD.COMBO && m.FORM_OnChar(form, pagePtr, LETTER, 0))
    m.FORM_SelectAllText(form, pagePtr)
  const others = text.match(OTHERS)
  const typed = others ? text.replace(OTHERS, STAND_IN) : text
  mem.withUtf16(typed, ptr => m.FORM_ReplaceSelection(form, pagePtr, ptr))
  m.FORM_ForceToKillFocus(form)
  if (!others) return
  const stored = rawValue(host, form, annot).replaceAll(STAND_IN, () => others.shift() ?? '')
  mem.withUtf16(stored.replace(LONE_SURROGATE, ''), ptr =>
    m.EPDFAnnot_SetFormFieldValue(form, annot, ptr)
  )
}

function selectOption(host: EngineHost, open: OpenField, index: number, on: boolean): void {
  const { m, mem } = host
  const { form, pagePtr, annot, field } = open
  focus(host, open)
  if (!m.FORM_SetIndexSelected(form, pagePtr, index, on))
    throw layerError('CantSelectOption', 'failed to set index selected')
  m.FORM_ForceToKillFocus(form)
  // PDFium loses emoji.
  const label = field.options?.[index]?.label ?? ''
  if (on && field.type === FIELD.COMBO && /[\ud800-\udfff]/.test(label))
    mem.withUtf16(label, ptr => m.EPDFAnnot_SetFormFieldValue(form, annot, ptr))
}

function focus({ m }: EngineHost, { form, annot }: Pick<OpenField, 'form' | 'annot'>): void {
  if (!m.FORM_SetFocusedAnnot(form, annot))
    throw layerError('CantFocusAnnot', 'failed to set focused annotation')
}

function rawValue({ m, mem }: EngineHost, form: number, annot: number): string {
  return mem.readUtf16((ptr, size) => m.EPDFAnnot_GetFormFieldRawValue(form, annot, ptr, size))
}

/** Some programs write the value into each widget as well, where it would be drawn from. */
function keepOwnValue(host: EngineHost, form: number, annot: number): void {
  const { m, e } = host
  if (!m.FPDFAnnot_HasKey(annot, 'V') || m.FPDFAnnot_HasKey(annot, 'T')) return
  e.setAnnotString(annot, 'V', rawValue(host, form, annot))
}

/** Presses Enter on a button, which switches check boxes over and radio buttons on. */
function pressButton(host: EngineHost, open: Omit<OpenField, 'field'>): void {
  focus(host, open)
  if (!host.m.FORM_OnChar(open.form, open.pagePtr, ENTER, 0))
    throw layerError('CantCheckField', 'failed to set field checked')
}

/** Switches radio buttons off. No key does that, so they are check boxes meanwhile. */
function releaseRadios(host: EngineHost, id: string, radios: FieldWidget[]): void {
  const { m, e } = host
  const press = () =>
    withForm(host, id, ({ form, onPage }) => {
      for (const radio of radios)
        onPage(radio.pageIndex, pagePtr => {
          const annot = e.getAnnotationByName(pagePtr, radio.id) || 0
          if (m.FPDFAnnot_IsChecked(form, annot)) pressButton(host, { form, pagePtr, annot })
          m.FORM_ForceToKillFocus(form)
          m.FPDFPage_CloseAnnot(annot)
        })
    })
  withFlags(host, id, radios, flag => flag & ~RADIO_FLAG, press)
}

/** Runs `use` while these fields have other flags. PDFium heeds them when it reads the form again. */
function withFlags<T>(
  host: EngineHost,
  id: string,
  widgets: FieldWidget[],
  change: (flag: number) => number,
  use: () => T
): T {
  const write = (flagOf: (flag: number) => number) => {
    if (!widgets.length) return
    withForm(host, id, ({ form, onPage }) => {
      for (const { pageIndex, id: name, field } of widgets)
        onPage(pageIndex, pagePtr => {
          const annot = host.e.getAnnotationByName(pagePtr, name) || 0
          host.m.FPDFAnnot_SetFormFieldFlags(form, annot, flagOf(field.flag))
          host.m.FPDFPage_CloseAnnot(annot)
        })
    })
  }
  write(change)
  try {
    return use()
  } finally {
    write(flag => flag)
  }
}

/** A form session in which these widgets take any text; nobody can type into most combo boxes. */
function withTyping<T>(
  host: EngineHost,
  id: string,
  widgets: FieldWidget[],
  use: (session: FormSession) => T
): T {
  const closed = widgets.filter(
    ({ field }) => field.type === FIELD.COMBO && !(field.flag & EDIT_FLAG)
  )
  return withFlags(
    host,
    id,
    closed,
    flag => flag | EDIT_FLAG,
    () => withForm(host, id, use)
  )
}

/**
 * Gives every widget the value that `choose` finds for it and answers how many took it. Widgets that
 * refuse are passed over.
 */
function fillAll(
  host: EngineHost,
  id: string,
  choose: (widget: FieldWidget) => FormFieldValue[] | null,
  anew = false
): number {
  const wanted = fields(host, id).flatMap(widget => {
    const values = choose(widget)
    return values ? [{ widget, values }] : []
  })
  if (!wanted.length) return 0
  const typed = wanted.filter(row => anew || row.values[0]?.kind === 'text').map(row => row.widget)
  /** The pages on which a field has been drawn with its new value. */
  const drawn = new Map<string, Set<number>>()
  const fillOne = (session: FormSession, widget: FieldWidget, values: FormFieldValue[]) => {
    const { name, type } = widget.field
    const pages = drawn.get(name) ?? new Set()
    // PDFium draws a field's other widgets on the same page by itself. Buttons have a state each.
    const done = pages.has(widget.pageIndex) && type !== FIELD.CHECKBOX && type !== FIELD.RADIO
    if (!done)
      for (const value of values)
        fill(host, session, widget.pageIndex, widget, value, anew || pages.size > 0)
    drawn.set(name, pages.add(widget.pageIndex))
  }
  return withTyping(host, id, typed, session => {
    let filled = 0
    for (const { widget, values } of wanted)
      try {
        fillOne(session, widget, values)
        filled++
      } catch {
        // This widget keeps its value; the others are still worth filling.
      }
    return filled
  })
}

const NO = ['', 'off', 'false', 'no', '0']

export function fillByName(host: EngineHost, id: string, values: FieldValues): number {
  const checkBoxes = fields(host, id).filter(({ field }) => field.type === FIELD.CHECKBOX)
  const exportValues = new Map<string, Set<string>>()
  for (const { field, exportValue = '' } of checkBoxes)
    exportValues.set(field.name, (exportValues.get(field.name) ?? new Set()).add(exportValue))
  return fillAll(host, id, ({ field, exportValue = '' }) => {
    if (!Object.hasOwn(values, field.name)) return null
    const text = String(values[field.name] ?? '')
    switch (field.type) {
      case FIELD.TEXT:
        return [{ kind: 'text', text }]
      case FIELD.CHECKBOX: {
        const isYes = !NO.includes(text.toLowerCase())
        const group = exportValues.get(field.name)!
        if (group.size < 2) return [{ kind: 'checked', checked: isYes }]
        // Boxes of one field with different export values exclude each other, like radio buttons.
        if (group.has(text))
          return exportValue === text ? [{ kind: 'checked', checked: true }] : null
        return isYes ? null : [{ kind: 'checked', checked: false }]
      }
      case FIELD.RADIO:
        return exportValue === text ? [{ kind: 'checked', checked: true }] : null
      case FIELD.COMBO:
      case FIELD.LIST: {
        const index = (field.options ?? []).findIndex(({ label }) => label === text)
        if (index >= 0) return [{ kind: 'selection', index, isSelected: true }]
        return field.type === FIELD.COMBO ? [{ kind: 'text', text }] : null
      }
      default:
        return null
    }
  })
}

export function clearForm(host: EngineHost, id: string): true {
  fillAll(host, id, ({ field }) => {
    switch (field.type) {
      case FIELD.TEXT:
      case FIELD.COMBO:
        return [{ kind: 'text', text: '' }]
      case FIELD.CHECKBOX:
        return [{ kind: 'checked', checked: false }]
      case FIELD.LIST:
        return selected(field).map(index => ({ kind: 'selection', index, isSelected: false }))
      default:
        return null
    }
  })
  const radios = fields(host, id).filter(({ field }) => field.type === FIELD.RADIO)
  if (radios.length) releaseRadios(host, id, radios)
  return true
}

const selected = ({ options = [] }: FieldWidget['field']) =>
  options.flatMap(({ isSelected }, index) => (isSelected ? [index] : []))

/** Regenerates the appearances of text and choice fields from their values. */
export function redrawFields(host: EngineHost, id: string, names?: string[]): number {
  return fillAll(
    host,
    id,
    widget => {
      if (names && !names.includes(widget.field.name)) return null
      const value = shownValue(widget)
      return value && [value]
    },
    true
  )
}
