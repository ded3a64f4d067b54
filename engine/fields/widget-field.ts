// What PDFium tells of the form field that a widget shows.
import type { PdfEngine } from '../pdf-engine'
import type { FormField } from '../types'

/** The field types that have options. */
const [RADIO, COMBO, LIST] = [3, 4, 5]
const TEXT = 6

/** `form` is a form-fill environment. */
export function widgetField(engine: PdfEngine, form: number, widget: number): FormField {
  const { m, mem } = engine
  const type = m.FPDFAnnot_GetFormFieldType(form, widget)
  const text = (read: typeof m.FPDFAnnot_GetFormFieldName) =>
    mem.readUtf16((ptr, size) => read(form, widget, ptr, size))
  // The call writes the limit to the scratch memory and tells whether there was one. It is read
  // from there before the names and the value are fetched; without a limit, `maxLen` is left out
  // altogether.
  const hasLimit = type === TEXT && m.FPDFAnnot_GetNumberValue(widget, 'MaxLen', mem.scratch)
  return {
    type,
    flag: m.FPDFAnnot_GetFormFieldFlags(form, widget),
    ...(hasLimit && { maxLen: mem.f32(mem.scratch) }),
    name: text(m.FPDFAnnot_GetFormFieldName),
    alternateName: text(m.FPDFAnnot_GetFormFieldAlternateName),
    value: text(m.EPDFAnnot_GetFormFieldRawValue),
    ...([RADIO, COMBO, LIST].includes(type) && { options: optionsOf(engine, form, widget) })
  }
}

/**
 * PDFium reports a failed count as -1, which becomes an empty list here. The label and the
 * selection are both asked for by the option's index.
 */
function optionsOf({ m, mem }: PdfEngine, form: number, widget: number): FormField['options'] {
  return Array.from({ length: Math.max(0, m.FPDFAnnot_GetOptionCount(form, widget)) }, (_, i) => ({
    label: mem.readUtf16((ptr, size) => m.FPDFAnnot_GetOptionLabel(form, widget, i, ptr, size)),
    isSelected: m.FPDFAnnot_IsOptionSelected(form, widget, i)
  }))
}
