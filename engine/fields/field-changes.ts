// Changing what a form field is and how it looks. Only what differs is written: regenerating an appearance
// stream would lose the look that another program gave it, and takes long in a large form.
import { FIELD } from '../../common/annot-subtypes'
import { checkColors, eachAnnot, placeAnnot, readField, withAnnot } from '../annots/annotations'
import { fieldAppearance } from '../annots/layer-annots'
import type { EngineHost } from '../host'
import type { FieldWidget } from '../types'
import { renameField } from './field-names'
import { setOptions } from './field-options'
import { findWidget, redrawField, setField } from './fields'
import { type FormSession, withForm } from './form-session'

const TYPED = [FIELD.TEXT, FIELD.COMBO, FIELD.LIST]
const SOLID = 1

/** Flags that go with the kind of a field. */
const KIND_FLAGS: Record<number, number> = { [FIELD.RADIO]: 3 << 14, [FIELD.COMBO]: 1 << 17 }
/** Field flags that affect the appearance: Multiline, Password, Comb. */
const APPEARANCE_FLAGS = (1 << 12) | (1 << 13) | (1 << 24)

const differ = (a: unknown, b: unknown) => JSON.stringify(a) !== JSON.stringify(b)

/** Gives a field what the record says. What the record leaves out gets its usual value. */
export function changeField(host: EngineHost, id: string, page: number, wanted: FieldWidget): void {
  checkColors(wanted)
  // PDFium reads the whole form for each session.
  const { current, isDrawnOtherwise } = withForm(host, id, session => {
    const current = readField(host, id, page, wanted.id, session)
    if (!current) throw new Error('That form field is no longer on the page.')
    return { current, isDrawnOtherwise: changeRules(host, id, page, current, wanted, session) }
  })
  const hasOtherLook = changeLook(host, id, page, current, wanted)
  if (TYPED.includes(current.field.type)) {
    const isDrawn = changeValue(host, id, page, current, wanted)
    if (!isDrawn && (hasOtherLook || isDrawnOtherwise)) redrawField(host, id, page, wanted.id)
  } else if (hasOtherLook)
    withAnnot(host, id, page, wanted.id, annot => host.m.EPDFAnnot_GenerateFormFieldAP(annot))
  const { name } = wanted.field
  if (name && name !== current.field.name) renameField(host, id, page, wanted.id, name)
}

/** Writes /Rect, colours, border and flags; returns whether the appearance must be regenerated. */
function changeLook(
  host: EngineHost,
  id: string,
  page: number,
  current: FieldWidget,
  wanted: FieldWidget
): boolean {
  const { e } = host
  const { strokeWidth: width = 1, strokeColor = 'transparent', color = 'transparent' } = wanted
  const isTyped = TYPED.includes(current.field.type)
  const hasOtherText =
    isTyped &&
    (['fontFamily', 'fontSize', 'fontColor'] as const).some(key =>
      differ(current[key], wanted[key])
    )
  const colors = [strokeColor, color]
  const hasOtherFrame =
    differ([current.strokeColor, current.color], colors) || current.strokeWidth !== width
  const hasOtherFlags = !!wanted.flags && differ(current.flags, wanted.flags)
  const hasOtherData = !!wanted.custom && differ(current.custom, wanted.custom)
  const isMoved = differ(current.rect, wanted.rect)
  const isChanged = [hasOtherText, hasOtherFrame, hasOtherFlags, hasOtherData, isMoved].some(
    Boolean
  )
  if (!isChanged) return false
  withAnnot(host, id, page, wanted.id, annot => {
    if (isMoved) placeAnnot(host, id, page, annot, wanted.rect)
    if (hasOtherText) e.setAnnotString(annot, 'DA', textStyle(host, annot, current, wanted))
    if (current.strokeWidth !== width) e.setBorderStyle(annot, SOLID, width)
    for (const [kind, value] of hasOtherFrame ? colors.entries() : [])
      if (value === 'transparent') e.clearMKColor(annot, kind)
      else e.setMKColor(annot, kind, value)
    if (hasOtherFlags) e.setAnnotationFlags(annot, wanted.flags!)
    if (hasOtherData) e.setAnnotCustom(annot, { ...current.custom, ...wanted.custom })
  })
  // A button's appearance streams scale with its /Rect.
  return hasOtherText || hasOtherFrame || (isTyped && differ(current.rect.size, wanted.rect.size))
}

/** The new /DA; a font that isn't changed stays, also when it is none of the usual ones. */
function textStyle(
  host: EngineHost,
  annot: number,
  current: FieldWidget,
  { fontFamily = -1, fontSize, fontColor }: FieldWidget
): string {
  const style = fieldAppearance(fontFamily, fontSize, fontColor)
  const font = /\/\S+(?=\s+[\d.]+\s+Tf)/.exec(host.e.getAnnotString(annot, 'DA') ?? '')?.[0]
  return font && fontFamily === current.fontFamily ? style.replace(/^\/\S+/, font) : style
}

/** Writes the field's /Ff and /MaxLen; returns whether that affects its appearance. */
function changeRules(
  host: EngineHost,
  id: string,
  page: number,
  { field: current }: FieldWidget,
  { id: name, field: { flag = 0, maxLen } }: FieldWidget,
  { form }: FormSession
): boolean {
  const { m, e } = host
  const longer = !!maxLen && maxLen !== current.maxLen
  if (flag === current.flag && !longer) return false
  eachAnnot(host, host.docPtr(id), page, annot => {
    if (e.getAnnotString(annot, 'NM') !== name) return
    const flags = flag | (KIND_FLAGS[current.type] ?? 0)
    if (flag !== current.flag) m.FPDFAnnot_SetFormFieldFlags(form, annot, flags)
    if (longer) m.EPDFAnnot_SetNumberValue(annot, 'MaxLen', maxLen)
  })
  return longer || ((flag ^ current.flag) & APPEARANCE_FLAGS) !== 0
}

/** Sets the text, or the options and what is chosen; answers whether the field has been drawn. */
function changeValue(
  host: EngineHost,
  id: string,
  page: number,
  { field: current }: FieldWidget,
  { id: name, field: wanted }: FieldWidget
): boolean {
  const text = wanted.value ?? ''
  const setText = () => setField(host, id, page, name, { kind: 'text', text })
  if (current.type === FIELD.TEXT) return text !== current.value && setText()
  const options = wanted.options ?? []
  const labels = options.map(({ label }) => label)
  if (differ(labels, current.options?.map(({ label }) => label) ?? []))
    setOptions(host, id, current.fieldObjectId!, labels)
  const now = findWidget(host, id, page, name).field.options ?? []
  const changes = options.flatMap(({ isSelected }, index) =>
    isSelected === now[index]?.isSelected ? [] : [{ index, isSelected }]
  )
  // Deselect first: in a single-selection list, deselecting later would clear the new selection.
  for (const change of changes.sort((a, b) => Number(a.isSelected) - Number(b.isSelected)))
    setField(host, id, page, name, { kind: 'selection', ...change })
  const isChosen = options.some(({ isSelected }) => isSelected)
  if (current.type === FIELD.COMBO && !isChosen && text !== current.value) return setText()
  return changes.length > 0
}
