// Making form fields and changing what they are: rectangle, tooltip, displayed text, radio groups.

import { FIELD, WIDGET } from '../../common/annot-subtypes'
import { removeAnnot } from '../annots/annot-removal'
import { checkColors, placeAnnot, withAnnot } from '../annots/annotations'
import type { EngineHost } from '../host'
import { settled } from '../layer'
import type { FieldWidget, Rect } from '../types'
import { markRotation } from './field-appearance'
import { changeField } from './field-changes'
import { findWidget, redrawField, setField } from './fields'
import { withForm } from './form-session'

const PRINT = 4

export function createField(
  host: EngineHost,
  id: string,
  page: number,
  widget: FieldWidget
): string {
  const record = host.page(id, page)
  const { type } = widget.field
  if (![FIELD.TEXT, FIELD.CHECKBOX, FIELD.RADIO, FIELD.COMBO, FIELD.LIST].includes(type))
    throw new Error('Vellumora cannot make that kind of field here.')
  checkColors(widget)
  const name = widget.id || crypto.randomUUID()
  const wanted = { ...widget, id: name, type: WIDGET, pageIndex: page }
  settled(host.e.createPageAnnotation(host.doc(id), record, wanted))
  withAnnot(host, id, page, name, annot => markRotation(host, annot, record.rotation))
  try {
    redrawField(host, id, page, name)
  } catch {
    // The field is there; it shows its value as soon as somebody fills it in.
  }
  return name
}

export function updateField(host: EngineHost, id: string, page: number, widget: FieldWidget): true {
  host.page(id, page)
  changeField(host, id, page, widget)
  return true
}

export function setWidgetRect(
  host: EngineHost,
  id: string,
  page: number,
  widget: string,
  { x, y, w, h }: Rect
): true {
  const rect = { origin: { x, y }, size: { width: w, height: h } }
  const moved = withAnnot(host, id, page, widget, annot => placeAnnot(host, id, page, annot, rect))
  if (moved === null) throw new Error('That form field is no longer on the page.')
  if (!moved) throw new Error('Vellumora could not move that field.')
  redrawField(host, id, page, widget)
  return true
}

/** "split" when /TU belongs in the widget's parent field; the caller writes it there. */
export function setFieldExtras(
  host: EngineHost,
  id: string,
  page: number,
  widget: string,
  { tooltip, print }: { tooltip?: string; print?: boolean }
): boolean | 'split' {
  const { m, e } = host
  const result = withAnnot(host, id, page, widget, (annot): true | 'split' => {
    if (print !== undefined) {
      const flags = m.FPDFAnnot_GetFlags(annot)
      m.FPDFAnnot_SetFlags(annot, print ? flags | PRINT : flags & ~PRINT)
    }
    if (tooltip === undefined) return true
    if (!m.FPDFAnnot_HasKey(annot, 'T')) return 'split'
    e.setAnnotString(annot, 'TU', tooltip)
    return true
  })
  return result ?? false
}

/** Shows one text in a field, such as a formatted number, and stores another as its value. */
export function setFieldShown(
  host: EngineHost,
  id: string,
  page: number,
  widget: string,
  value: string,
  shown: string
): boolean {
  setField(host, id, page, widget, { kind: 'text', text: shown })
  if (value === shown) return true
  return withForm(host, id, ({ form, onPage }) =>
    onPage(page, pagePtr => {
      const annot = host.e.getAnnotationByName(pagePtr, widget)
      if (!annot) return false
      const stored = host.mem.withUtf16(value, ptr =>
        host.m.EPDFAnnot_SetFormFieldValue(form, annot, ptr)
      )
      host.m.FPDFPage_CloseAnnot(annot)
      return stored
    })
  )
}

export function deleteField(host: EngineHost, id: string, page: number, widget: string): boolean {
  return removeAnnot(host, id, page, findWidget(host, id, page, widget))
}

/** Moves the first widget into the second one's field, so that both show one value. */
export function joinRadio(
  host: EngineHost,
  id: string,
  pageA: number,
  widgetA: string,
  pageB: number,
  widgetB: string
): true {
  const a = findWidget(host, id, pageA, widgetA)
  const b = findWidget(host, id, pageB, widgetB)
  settled(host.e.shareWidgetField(host.doc(id), host.page(id, pageA), a, host.page(id, pageB), b))
  return true
}
