// Text boxes, typewriter text and callouts.

import { numberedFont, standardFont } from '../../../common/standard-fonts'
import { textInset } from '../../../common/text-box'
import { dictionary, type EditedFile } from '../../file/edited-file'
import type { PdfEngine } from '../../pdf-engine'
import { appearanceText, RunFonts } from '../../text/appearance-fonts'
import { AppearanceText, type Area } from '../../text/appearance-text'
import type { Annot, EngineRect } from '../../types'
import type { Appearance } from '../appearance'
import { cornersOf, rectAround } from '../stored-geometry'
import { centresAlong, cloudPath, curlRadius, rectanglePath } from './clouds'
import { grownBy, isVisible, paintOf, pathThrough, plotter, setColor, union } from './drawing'
import { endingAt } from './line-endings'
import { within } from './shapes'

/** The standard font for a text box's font number. */
function fontOf(number?: number): string | undefined {
  const font = numberedFont(number)
  return font && standardFont(font.family, font.bold, font.italic)
}

const DEFAULT_FONT_SIZE = 12

export function drawTextBox(annot: Annot, file: EditedFile, engine: PdfEngine): Appearance {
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
  content.push(borderPath(annot, box, look.width, plot), look.paint)

  const inner = grownBy(box, -textInset(annot))
  const { width, height } = inner.size
  const text = appearanceText(annot.contents ?? '')
  if (!text || width <= 0 || height <= 0) return { rect, content: content.join('\n') }
  const left = inner.origin.x - rect.origin.x
  const bottom = rect.origin.y + rect.size.height - inner.origin.y - height
  const area: Area = [left, bottom, width, height]
  const fonts = new RunFonts(engine, text, fontOf(annot.fontFamily))
  const size = annot.fontSize || DEFAULT_FONT_SIZE
  const { textAlign: align, verticalAlign: vertical } = annot
  const laid = new AppearanceText(area, { text, size, align, vertical, wraps: true }, fonts)
  const color = setColor(isVisible(fontColor) ? fontColor : '#000000', 'rg')
  const clip = grownBy(box, -look.width)
  content.push(`${rectanglePath(clip, plot)} W n`, `BT ${color}`, ...laid.contents, 'ET')
  const resources = dictionary({ Font: fonts.resources(file) })
  return { rect, content: content.join('\n'), resources }
}

/** The outline of the box, which a cloudy border curls around. */
function borderPath(
  { cloudyBorderIntensity: cloudy, rectangleDifferences: margins }: Annot,
  box: EngineRect,
  width: number,
  plot: ReturnType<typeof plotter>
): string {
  if (!cloudy || !width) return rectanglePath(grownBy(box, -width / 2), plot)
  const radius = Math.min(curlRadius(cloudy), (box.size.width + box.size.height) / 8)
  const outline = margins ? box : grownBy(box, -radius - width / 2)
  const [upperLeft, upperRight, lowerLeft, lowerRight] = cornersOf(outline)
  const corners = [upperLeft, upperRight, lowerRight, lowerLeft]
  return cloudPath(centresAlong(corners, radius), radius, plot)
}

/** The room that a text box's text needs when its lines wrap at `width`. */
export function textBoxExtent(
  engine: PdfEngine,
  { contents = '', fontFamily, fontSize }: Pick<Annot, 'contents' | 'fontFamily' | 'fontSize'>,
  width: number
): { w: number; h: number } {
  const text = appearanceText(contents)
  const shown = { text, size: fontSize || DEFAULT_FONT_SIZE, wraps: true }
  const fonts = new RunFonts(engine, text, fontOf(fontFamily))
  return new AppearanceText([0, 0, width, 0], shown, fonts).extent()
}
