// Check boxes and radio buttons drawn with paths, in place of ZapfDingbats, which can't be embedded.
import { FIELD_FLAGS } from '../../common/forms/form-types'
import { operands } from '../../common/operands'
import { circle, fillColor } from '../fields/widget-frame'
import { dictionary, type EditedFile } from '../file/edited-file'
import type { PdfDict, PdfValue } from '../file/pdf-syntax'
import { type Copy, nameOf, textOf } from './copy'

const { RADIO, PUSHBUTTON } = FIELD_FLAGS

const DINGBATS = /ZapfDingbats|ZaDb/i

/** Answers how many buttons were drawn anew. */
export function drawChecks({ file, pages }: Copy): number {
  let count = 0
  for (const annot of pages.flatMap(page => file.list(file.dict(page).get('Annots')))) {
    const widget = file.dict(annot)
    const flags = Number(file.resolve(file.inherited(widget, 'Ff')) ?? 0)
    if (nameOf(file, file.inherited(widget, 'FT')) !== 'Btn' || flags & PUSHBUTTON) continue
    const normal = file.dict(widget.get('AP')).get('N')
    const states = file.stream(normal) ? new Map() : file.dict(normal)
    if (![...states.values()].some(form => usesDingbats(file, form))) continue
    const drawn = [...new Set([...states.keys(), 'Off'])].map((state): [string, PdfValue] => [
      state,
      drawState(file, widget, !!(flags & RADIO), state !== 'Off')
    ])
    widget.set('AP', dictionary({ N: new Map(drawn) }))
    count++
  }
  return count
}

function usesDingbats(file: EditedFile, form: PdfValue): boolean {
  const fonts = file.dict(file.dict(file.dict(form).get('Resources')).get('Font'))
  // Some programs leave the font to the form's default resources, so the content tells which is used.
  return Array.from(file.joined(form).matchAll(/\/([^\s/]+)\s+[\d.]+\s+Tf/g)).some(([, name]) =>
    DINGBATS.test(`${name} ${nameOf(file, file.dict(fonts.get(name)).get('BaseFont'))}`)
  )
}

function drawState(file: EditedFile, widget: PdfDict, isRadio: boolean, isOn: boolean): PdfValue {
  const { left, bottom, right, top } = file.box(widget.get('Rect'))
  const [w, h] = [right - left, top - bottom]
  const side = Math.min(w, h)
  const outline = (inset: number) =>
    isRadio
      ? circle(w / 2, h / 2, side / 2 - inset)
      : `${operands(inset, inset, w - 2 * inset, h - 2 * inset)} re`
  const look = file.dict(widget.get('MK'))
  const [background, border] = ['BG', 'BC'].map(key => fillColor(file.numbers(look.get(key))))
  const appearance = textOf(file, file.inherited(widget, 'DA'))
  const [ink = '0 g'] = appearance.match(/([\d.]+\s+)+(g|rg|k)\b/) ?? []
  const lines: string[] = []
  if (background) lines.push(background, `${outline(0)} f`)
  if (border) lines.push(`${border.toUpperCase()} 1 w`, `${outline(0.5)} S`)
  if (isOn && isRadio) lines.push(ink, `${circle(w / 2, h / 2, 0.22 * side)} f`)
  else if (isOn)
    lines.push(
      ink.toUpperCase(),
      `${operands(0.12 * side)} w 1 J 1 j`,
      `${operands(0.2 * w, 0.52 * h)} m ${operands(0.42 * w, 0.28 * h)} l ${operands(0.8 * w, 0.75 * h)} l S`
    )
  return addForm(file, w, h, lines.join('\n'))
}

/** A form XObject that needs no resources. */
export function addForm(file: EditedFile, w: number, h: number, content: string): PdfValue {
  const entries = dictionary({ Type: '/XObject', Subtype: '/Form', Resources: new Map() })
  return file.addCompressed(entries.set('BBox', ['0', '0', operands(w), operands(h)]), content)
}
