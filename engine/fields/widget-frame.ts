// The background and border of a widget, and the form XObject that holds its appearance.
import { operands } from '../../common/operands'
import { dictionary, type EditedFile } from '../file/edited-file'
import type { PdfDict, Ref } from '../file/pdf-syntax'
import { dictAt } from './field-tree'
import { isRelief, type WidgetLook, widgetLook } from './widget-look'

/** A widget as its content sees it: upright, with the origin at the bottom left. */
export interface WidgetBox {
  w: number
  h: number
  look: WidgetLook
}

/**
 * A quarter turn swaps the sides: a /Rect 20 wide and 60 high with a rotation of 90 becomes a box
 * with w 60 and h 20.
 */
export function widgetBox(file: EditedFile, num: number): WidgetBox {
  const look = widgetLook(file, num)
  const { left, bottom, right, top } = file.box(dictAt(file, num).get('Rect'))
  const [w, h] = [right - left, top - bottom]
  return look.rot % 180 ? { w: h, h: w, look } : { w, h, look }
}

/**
 * Found by the number of colour components: one is grey, three are RGB, four are CMYK. Other
 * lengths give no operator and so no colour.
 */
const COLOR_OPERATORS = ['', 'g', '', 'rg', 'k']

/** "" for no colour. */
export function fillColor(parts: number[]): string {
  const operator = COLOR_OPERATORS[parts.length]
  return operator ? `${operands(...parts)} ${operator}` : ''
}

/** `cells` divides the box as a comb field does. */
export function frameContent({ w, h, look }: WidgetBox, { round = false, cells = 0 } = {}): string {
  const { inks, borderW: line, borderS: style } = look
  const outline = (inset: number) =>
    round
      ? circle(w / 2, h / 2, Math.min(w, h) / 2 - inset)
      : `${operands(inset, inset, w - 2 * inset, h - 2 * inset)} re`
  // Later parts paint over earlier ones, so the background comes first, then the relief, then the
  // border.
  const parts = fillColor(inks.fill) ? [`${fillColor(inks.fill)} ${outline(0)} f`] : []
  if (line > 0 && isRelief(style) && !round) parts.push(relief(w, h, look))
  if (line > 0 && fillColor(inks.border)) {
    // The stroking operators are the filling ones in capitals: "0 0 1 rg" becomes "0 0 1 RG".
    parts.push(`${fillColor(inks.border).toUpperCase()} ${operands(line)} w`)
    if (style === 'D') parts.push('[3] 0 d')
    // A stroke spreads to both sides of its path, so the path lies half a line inside the box. A
    // line of 2 inset by 1 covers 0 to 2, and nothing is cut off at the edge.
    const underline = `${operands(0, line / 2)} m ${operands(w, line / 2)} l`
    parts.push(`${style === 'U' ? underline : outline(line / 2)} S`)
    // There is one divider fewer than there are cells: 3 cells in a width of 60 give lines at 20
    // and 40.
    for (let cell = 1; cell < cells && style !== 'U'; cell++)
      parts.push(`${operands((cell * w) / cells, 0)} m ${operands((cell * w) / cells, h)} l S`)
  }
  return parts.length ? `q\n${parts.join('\n')}\nQ\n` : ''
}

/** The lit and the shaded edges inside a bevelled or inset border. */
function relief(w: number, h: number, { borderW: a, borderS }: WidgetLook): string {
  const b = 2 * a
  // Each edge is an L-shaped band between the insets a and 2a, running from the bottom left to the
  // top right corner. The point passed in decides whether it goes round by the top left or the
  // bottom right.
  const edge = (gray: number, [x, y]: number[], [innerX, innerY]: number[]) => {
    const corners = [
      [x, y],
      [w - a, h - a],
      [w - b, h - b],
      [innerX, innerY],
      [b, b]
    ]
    return `${gray} g ${operands(a, a)} m ${corners.map(at => `${operands(...at)} l`).join(' ')} f`
  }
  const [upper, lower] = borderS === 'B' ? [1, 0.5] : [0.5, 0.75]
  return `${edge(upper, [a, h - a], [b, h - b])}\n${edge(lower, [w - a, a], [w - b, b])}`
}

export function circle(x: number, y: number, r: number): string {
  // The usual distance of the control points with which a Bézier curve comes close to a quarter
  // circle.
  const k = 0.5523 * r
  const quarters = [
    [x + r, y + k, x + k, y + r, x, y + r],
    [x - k, y + r, x - r, y + k, x - r, y],
    [x - r, y - k, x - k, y - r, x, y - r],
    [x + k, y - r, x + r, y - k, x + r, y]
  ]
  return `${operands(x + r, y)} m ${quarters.map(points => `${operands(...points)} c`).join(' ')}`
}

/** By quarter turns anticlockwise. */
const TURNS = ['1 0 0 1', '0 1 -1 0', '-1 0 0 -1', '0 -1 1 0']

export function appearanceStream(
  file: EditedFile,
  { w, h, look }: WidgetBox,
  content: string,
  resources: PdfDict = new Map()
): Ref {
  const entries = dictionary({
    Type: '/XObject',
    Subtype: '/Form',
    BBox: operands(0, 0, w, h).split(' '),
    Resources: resources
  })
  // The content is drawn upright and only this matrix turns it, so `rot` has to be 0, 90, 180 or
  // 270. It needs no shift, because readers fit the turned BBox into /Rect.
  if (look.rot) entries.set('Matrix', `${TURNS[look.rot / 90]} 0 0`.split(' '))
  return file.addCompressed(entries, content)
}
