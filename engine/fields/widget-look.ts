// How a widget asks to look: its default appearance string, appearance characteristics and border style.
import { byName } from '../../common/by-name'
import type { FieldFont, FieldLook, FieldVisibility } from '../../common/forms/form-types'
import { hexOfComponents } from '../colour/hex-color'
import { type EditedFile, named } from '../file/edited-file'
import type { PdfValue } from '../file/pdf-syntax'
import { acroForm, dictAt, numberOf, textOf } from './field-tree'

/** Annotation flags. */
export const [HIDDEN, PRINT, NO_VIEW] = [2, 4, 32]

export const FONT_SELECTION = /(\/[^\s/]+)\s+([-+\d.]+)\s+Tf/
export const FILL_COLOR = /((?:(?<![^\s])[-+\d.]+\s+){1,4})(g|rg|k)\b/
const COMPONENTS = byName<number>({ g: 1, rg: 3, k: 4 })

export interface WidgetLook extends Omit<FieldLook, 'opts' | 'dv'> {
  bold: boolean
  italic: boolean
  /** The font that the default appearance names, if the form has it. */
  ownFont?: PdfValue
  /** The components of the colours, in the file's own colour space. */
  inks: { text: number[]; fill: number[]; border: number[] }
  /** The room that the border takes on each side. */
  inset: number
}

/** An entry of variable text, which the form itself may state for all fields. */
const variableText = (file: EditedFile, num: number, key: string) =>
  file.inherited(dictAt(file, num), key) ?? acroForm(file).get(key)

export const defaultAppearance = (file: EditedFile, num: number): string =>
  textOf(file, variableText(file, num, 'DA'))

export function widgetLook(file: EditedFile, num: number): WidgetLook {
  const widget = dictAt(file, num)
  const [mk, bs] = ['MK', 'BS'].map(key => file.dict(widget.get(key)))
  const da = defaultAppearance(file, num)
  const [, resource = '/Helv', size] = FONT_SELECTION.exec(da) ?? []
  const ownFont = [file.inherited(widget, 'DR'), acroForm(file).get('DR')]
    .map(resources => named(file.dict(file.dict(resources).get('Font')), resource))
    .find(font => file.dict(font).size)
  const fontName = `${resource} ${textOf(file, file.dict(ownFont).get('BaseFont'))}`
  const [, operands = '0', operator = 'g'] = FILL_COLOR.exec(da) ?? []
  const inks = {
    text: operands
      .trim()
      .split(/\s+/)
      .slice(-COMPONENTS.get(operator)!)
      .map(part => Number(part) || 0),
    fill: file.numbers(mk.get('BG')),
    border: file.numbers(mk.get('BC'))
  }
  const borderW = numberOf(file, bs.get('W') ?? file.list(widget.get('Border'))[2], 1)
  const borderS = textOf(file, bs.get('S')) || 'S'
  const caption = textOf(file, mk.get('CA'))
  return {
    align: Math.min(2, Math.max(0, numberOf(file, variableText(file, num, 'Q')))),
    font: familyOf(fontName),
    bold: /bold|black|^\/(HeBo|TiB[oI]|CoBo) /i.test(fontName),
    italic: /[iI]talic|[oO]blique|^\/(HeBO|HeOb|TiBI|TiIt|CoBO|CoOb) /.test(fontName),
    ownFont,
    size: Math.max(0, Number(size) || 0),
    color: hexOfComponents(inks.text) || '#000000',
    fill: hexOfComponents(inks.fill),
    border: hexOfComponents(inks.border),
    inks,
    borderW,
    borderS,
    inset: isRelief(borderS) ? 2 * borderW : inks.border.length ? borderW : 0,
    hidden: visibilityOf(numberOf(file, widget.get('F'), PRINT)),
    rot: ((numberOf(file, mk.get('R')) / 90) & 3) * 90,
    check: caption,
    caption
  }
}

/** Bevelled or inset. */
export const isRelief = (style: string) => style === 'B' || style === 'I'

function familyOf(fontName: string): FieldFont {
  if (/^\/Co(Bo|Ob) |cour|mono/i.test(fontName)) return 'Courier'
  const isSerif = /^\/Ti(Ro|Bo|BI|It) |times|georgia|garamond|minion|(?<!sans-?)serif/i
  return isSerif.test(fontName) ? 'Times' : 'Helvetica'
}

function visibilityOf(flags: number): FieldVisibility {
  if (flags & HIDDEN) return flags & PRINT ? 'hidden-print' : 'hidden'
  if (flags & NO_VIEW) return 'hidden-print'
  return flags & PRINT ? 'visible' : 'noprint'
}

/** Gray, RGB or CMYK components as "#rrggbb"; "" for none. */
