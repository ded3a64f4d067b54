// Text boxes, typewriter text and callouts.

import { dictionary, type EditedFile } from '../../file/edited-file'
import type { EngineHost } from '../../host'
import { ScriptFonts, StandardFont, type TextFonts } from '../../text/appearance-fonts'
import { AppearanceText, type Area } from '../../text/appearance-text'
import { fitsWinAnsi, normalizeText, STD_FONTS } from '../../text/fonts'
import type { Annot } from '../../types'
import type { Appearance } from '../appearance'
import { rectAround } from '../stored-geometry'
import { rectanglePath } from './clouds'
import {
  grownBy,
  isVisible,
  operands,
  paintOf,
  pathThrough,
  plotter,
  setColor,
  union
} from './drawing'
import { endingAt } from './line-endings'
import { within } from './shapes'

/** The standard fonts by a text box's font number. */
const TEXT_BOX_FONTS = [
  ...['Courier', 'Courier-Bold', 'Courier-BoldOblique', 'Courier-Oblique'],
  ...['Helvetica', 'Helvetica-Bold', 'Helvetica-BoldOblique', 'Helvetica-Oblique'],
  ...['Times-Roman', 'Times-Bold', 'Times-BoldItalic', 'Times-Italic']
]

const DEFAULT_FONT_SIZE = 12
/** Between the border and the text. */
const PADDING = 2

export function drawTextBox(annot: Annot, file: EditedFile, host: EngineHost): Appearance {
  const { calloutLine: leader = [], strokeWidth = 0, fontColor = '#000000' } = annot
  const fill = annot.color ?? annot.backgroundColor
  const look = paintOf({ ...annot, color: fill, strokeWidth })
  const box = within(annot.rect, annot.rectangleDifferences)
  const ending = leader.length > 1 && endingAt(annot.lineEnding, leader[0], leader[1], look.width)
  const inked = leader.length ? rectAround(leader, look.width / 2) : annot.rect
  const reach = ending ? rectAround(ending.points, look.width) : inked
  const rect = union(annot.rect, union(inked, reach))
  const plot = plotter(rect)
  const content = [look.setup]
  if (leader.length > 1 && look.width) content.push(`${pathThrough(leader, plot)} S`)
  if (ending && look.width)
    content.push(`${pathThrough(ending.points, plot)} ${ending.isClosed ? look.paint : 'S'}`)
  content.push(rectanglePath(grownBy(box, -look.width / 2), plot), look.paint)

  const inner = grownBy(box, -look.width - PADDING)
  const { width, height } = inner.size
  const text = normalizeText(annot.contents ?? '')
  if (!text || width <= 0 || height <= 0) return { rect, content: content.join('\n') }
  const left = inner.origin.x - rect.origin.x
  const bottom = rect.origin.y + rect.size.height - inner.origin.y - height
  const area: Area = [left, bottom, width, height]
  const fonts = fontsFor(host, text, annot.fontFamily)
  const size = annot.fontSize || DEFAULT_FONT_SIZE
  const { textAlign: align, verticalAlign: vertical } = annot
  const laid = new AppearanceText(area, { text, size, align, vertical, wraps: true }, fonts)
  const color = setColor(isVisible(fontColor) ? fontColor : '#000000', 'rg')
  content.push(`${operands(area)} re W n`, `BT ${color}`, ...laid.contents, 'ET')
  const resources = dictionary({ Font: fonts.resources(file) })
  return { rect, content: content.join('\n'), resources }
}

/** The room that a text box's text needs when its lines wrap at `width`. */
export function textBoxExtent(
  host: EngineHost,
  { contents = '', fontFamily, fontSize }: Pick<Annot, 'contents' | 'fontFamily' | 'fontSize'>,
  width: number
): { w: number; h: number } {
  const text = normalizeText(contents)
  const shown = { text, size: fontSize || DEFAULT_FONT_SIZE, wraps: true }
  return new AppearanceText([0, 0, width, 0], shown, fontsFor(host, text, fontFamily)).extent()
}

/** The standard font where that has all characters, else embedded ones in its style. */
function fontsFor(host: EngineHost, text: string, fontFamily = -1): TextFonts {
  const font = TEXT_BOX_FONTS[fontFamily] ?? STD_FONTS[0]
  if (fitsWinAnsi(text)) return new StandardFont(host, font)
  const style = { bold: /bold/i.test(font), italic: /italic|oblique/i.test(font) }
  return new ScriptFonts(host, text, style)
}
