// Correcting the appearance streams that PDFium generates for text and choice fields. It ignores the
// rotation of a widget that was made on a rotated page, and shows nothing for characters that the
// standard 14 fonts lack.
import { FIELD, WIDGET } from '../../common/annot-subtypes'
import { AWAY, rotateAppearance } from '../annots/layer-annots'
import { writeUnicodeAppearance } from '../annots/unicode-appearance'
import type { EngineHost } from '../host'
import type { FormField } from '../types'

/** Remembers in a new field the page's rotation. */
export function markRotation({ m }: EngineHost, annot: number, turns: number): void {
  if (turns) m.EPDFAnnot_SetRotate(annot, turns * 90)
}

/**
 * Lets PDFium draw a field as on an upright page until the returned function is called, which rotates
 * the appearance and restores the widget's /Rect.
 */
export function standUpright(host: EngineHost, annot: number): () => void {
  const { m, mem } = host
  const turns = mem.with(4, ptr =>
    m.EPDFAnnot_GetRotate(annot, ptr) ? (mem.f32(ptr) / 90) & 3 : 0
  )
  if (!turns) return () => {}
  const [left, top, right, bottom] = mem.with(16, ptr => {
    m.EPDFAnnot_GetRect(annot, ptr)
    return [0, 1, 2, 3].map(side => mem.f32(ptr, side))
  })
  const setRect = (box: number[]) => mem.withF32(box, ptr => m.FPDFAnnot_SetRect(annot, ptr))
  const [w, h] = [right - left, top - bottom]
  const [width, height] = turns & 1 ? [h, w] : [w, h]
  setRect([AWAY, AWAY + height, AWAY + width, AWAY])
  return () => {
    // Only a regenerated appearance is upright; an older one has been rotated before.
    const upright = (ptr: number) => m.EPDFAnnot_GetAPMatrix(annot, 0, ptr) && mem.f32(ptr) === 1
    if (mem.with(24, upright)) rotateAppearance(m, annot, turns)
    setRect([left, top, right, bottom])
  }
}

const MULTILINE = 1 << 12
const PASSWORD = 1 << 13
const COMB = 1 << 24

/** The width of a combo box's drop-down button. */
const ARROW = 13

/** PDFium takes the standard fonts for these characters alone, and for others fonts that files lack. */
const PLAIN = /^[\r\n\x20-\x7e\xa0-\xff€]*$/

/** A field's widgets on this page, starting with `annot`. The caller closes all but the first. */
export function widgetsOnPage(
  { m }: EngineHost,
  form: number,
  pagePtr: number,
  annot: number
): number[] {
  const widgets = [annot]
  if (m.FPDFAnnot_GetFormControlCount(form, annot) < 2) return widgets
  const field = m.EPDFAnnot_GetFormFieldObjectNumber(form, annot)
  const own = m.EPDFAnnot_GetObjectNumber(annot)
  for (let i = 0; i < m.FPDFPage_GetAnnotCount(pagePtr); i++) {
    const other = m.FPDFPage_GetAnnot(pagePtr, i)
    const isTwin =
      m.FPDFAnnot_GetSubtype(other) === WIDGET &&
      m.EPDFAnnot_GetFormFieldObjectNumber(form, other) === field &&
      m.EPDFAnnot_GetObjectNumber(other) !== own
    if (isTwin) widgets.push(other)
    else m.FPDFPage_CloseAnnot(other)
  }
  return widgets
}

/** Completes the appearance stream of a text or choice field that PDFium has filled in. */
export function finishAppearance(
  host: EngineHost,
  docPtr: number,
  form: number,
  annot: number,
  field: FormField
): void {
  const { m, mem } = host
  if (!m.FPDFAnnot_HasKey(annot, 'AP')) m.EPDFAnnot_GenerateFormFieldAP(annot)
  const text = textIn(host, form, annot, field)
  if ([text].flat().every(row => PLAIN.test(row))) return
  const isList = field.type === FIELD.LIST
  const wraps = field.type === FIELD.TEXT && !!(field.flag & MULTILINE)
  writeUnicodeAppearance(host, docPtr, annot, {
    text,
    size: mem.with(4, ptr => (m.FPDFAnnot_GetFontSize(form, annot, ptr) ? mem.f32(ptr) : 0)),
    align: m.EPDFAnnot_GetTextAlignment(annot),
    vertical: wraps || isList ? 0 : 1,
    wraps,
    cells: field.type === FIELD.TEXT && field.flag & COMB ? field.maxLen : undefined,
    taken: field.type === FIELD.COMBO ? ARROW : 0
  })
}

/** What a field shows; of a list, its rows from the first one in sight. */
function textIn(
  { m, mem }: EngineHost,
  form: number,
  annot: number,
  field: FormField
): string | string[] {
  if (![FIELD.COMBO, FIELD.LIST, FIELD.TEXT].includes(field.type)) return ''
  if (field.type === FIELD.TEXT && field.flag & PASSWORD) return ''
  const count =
    field.type === FIELD.COMBO || field.type === FIELD.LIST
      ? m.FPDFAnnot_GetOptionCount(form, annot)
      : 0
  const labels = Array.from({ length: Math.max(0, count) }, (_, i) =>
    mem.readUtf16((ptr, size) => m.FPDFAnnot_GetOptionLabel(form, annot, i, ptr, size))
  )
  if (field.type === FIELD.LIST) {
    const first = mem.with(4, ptr =>
      m.FPDFAnnot_GetNumberValue(annot, 'TI', ptr) ? mem.f32(ptr) : 0
    )
    return labels.slice(first)
  }
  const chosen = labels.find((_, i) => m.FPDFAnnot_IsOptionSelected(form, annot, i))
  return (
    chosen ?? mem.readUtf16((ptr, size) => m.EPDFAnnot_GetFormFieldRawValue(form, annot, ptr, size))
  )
}
