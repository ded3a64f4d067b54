// The faces in which editors show a field's text. They have the widths of the standard PDF fonts.
import type { FieldFont, WidgetStyle } from '../../../common/forms/form-types'
import { appUrl } from '../../core/addresses'

const FAMILIES: Record<FieldFont, string> = { Helvetica: 'Sans', Times: 'Serif', Courier: 'Mono' }

/** Those of appearance streams, so that the text doesn't jump when the editor closes. */
const METRICS: FontFaceDescriptors = {
  ascentOverride: '94.5%',
  descentOverride: '22.4%',
  lineGapOverride: '0%',
  display: 'swap'
}

for (const [font, family] of Object.entries(FAMILIES))
  for (const face of ['Regular', 'Bold', 'Italic', 'BoldItalic']) {
    const source = `url(${appUrl('bundle', `fonts/Liberation${family}-${face}.ttf`)})`
    const weight = face.includes('Bold') ? 'bold' : 'normal'
    const style = face.includes('Italic') ? 'italic' : 'normal'
    document.fonts.add(new FontFace(`Field ${font}`, source, { weight, style, ...METRICS }))
  }

export function cssFont({ font, bold, italic }: WidgetStyle, sizePx: number, linePx: number) {
  const family = `"Field ${font}", "Vellumora Sans", sans-serif`
  return `${italic ? 'italic ' : ''}${bold ? 'bold ' : ''}${sizePx}px/${linePx}px ${family}`
}

const measuring = new OffscreenCanvas(1, 1).getContext('2d')!

/** In ems. */
export function textWidth(style: WidgetStyle, text: string): number {
  measuring.font = cssFont(style, 100, 100)
  measuring.fontKerning = 'none'
  return measuring.measureText(text).width / 100
}
