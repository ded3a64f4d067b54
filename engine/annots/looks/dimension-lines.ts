// What a line shows besides itself (ISO 32000-1, 12.5.6.7): leader lines from the points that it measures,
// and a caption, such as "12 cm".

import { operands } from '../../../common/operands'
import type { EditedFile } from '../../file/edited-file'
import type { PdfDict } from '../../file/pdf-syntax'
import type { PdfEngine } from '../../pdf-engine'
import { appearanceText, RunFonts } from '../../text/appearance-fonts'
import { AppearanceText } from '../../text/appearance-text'
import type { Annot, Point } from '../../types'
import { type plotter, setColor } from './drawing'

type Ends = [start: Point, end: Point]

interface Measured {
  /** Where the line itself is drawn. */
  line: Ends
  leaders: Ends[]
}

/** Leader lines lead to the left of a line's way, as far as the line is drawn beside its points. */
export function withLeaders([start, end]: Ends, dimension: Annot['dimension']): Measured {
  const { leader = 0, extension = 0, gap = 0 } = dimension ?? {}
  const length = Math.hypot(end.x - start.x, end.y - start.y)
  if (!leader || !length) return { line: [start, end], leaders: [] }
  const [x, y] = [(end.y - start.y) / length, (start.x - end.x) / length]
  const beside = (point: Point, by: number) => ({ x: point.x + x * by, y: point.y + y * by })
  const way = Math.sign(leader)
  return {
    line: [beside(start, leader), beside(end, leader)],
    leaders: [start, end].map(point => [
      beside(point, way * gap),
      beside(point, leader + way * extension)
    ])
  }
}

const SIZE = 9
const PADDING = 2

interface Caption {
  corners: Point[]
  /** The pieces of the line beside it. */
  pieces: Ends[]
  content: (plot: ReturnType<typeof plotter>) => string
  resources: (file: EditedFile) => PdfDict
}

/** The caption of a line, if it shows one: on the line where there is room, else above it. */
export function captionOf(
  { contents, dimension, strokeColor = '#000000' }: Annot,
  [start, end]: Ends,
  engine: PdfEngine
): Caption | null {
  const text = appearanceText(contents ?? '')
  if (!dimension?.caption || !text) return null
  const fonts = new RunFonts(engine, text, 'Helvetica')
  const laidIn = (width: number, height: number) =>
    new AppearanceText(
      [-width / 2, -height / 2, width, height],
      { text, size: SIZE, align: 1, vertical: 1, wraps: true },
      fonts
    )
  const extent = laidIn(Number.MAX_SAFE_INTEGER, 0).extent()
  const [width, height] = [extent.w + 2 * PADDING, extent.h]
  const length = Math.hypot(end.x - start.x, end.y - start.y) || 1
  const isInline = dimension.caption === 'inline' && width < length / 2
  // The text is never upside down.
  const isBackward = end.x < start.x || (end.x === start.x && end.y > start.y)
  const way = isBackward ? -1 : 1
  const [cos, sin] = [(way * (end.x - start.x)) / length, (way * (end.y - start.y)) / length]
  const raised = isInline ? 0 : height / 2 + PADDING
  const middle = {
    x: (start.x + end.x) / 2 + sin * raised,
    y: (start.y + end.y) / 2 - cos * raised
  }
  const at = (along: number, down: number): Point => ({
    x: middle.x + cos * along - sin * down,
    y: middle.y + sin * along + cos * down
  })
  const [right, bottom] = [width / 2, height / 2]
  const sides = isBackward ? [at(right, 0), at(-right, 0)] : [at(-right, 0), at(right, 0)]
  return {
    corners: [at(-right, -bottom), at(right, -bottom), at(-right, bottom), at(right, bottom)],
    pieces: isInline
      ? [
          [start, sides[0]],
          [sides[1], end]
        ]
      : [[start, end]],
    content: plot =>
      [
        `q ${operands(cos, -sin, sin, cos)} ${plot(middle)} cm`,
        `BT ${setColor(strokeColor, 'rg')}`,
        ...laidIn(width, height).contents,
        'ET Q'
      ].join('\n'),
    resources: file => fonts.resources(file)
  }
}
