// One page of a template while it is drawn: a content stream and a list of form fields. Coordinates are
// PDF's, from the lower left corner.

import { operands } from '../../../common/operands'

/** The operands of rg and RG. */
export const BLACK = '0 0 0'
export const RULE_BLUE = '0.62 0.72 0.85'
export const PALE_BLUE = '0.8 0.84 0.9'

export const MARGIN = 36
const CHECK_BOX_SIZE = 13

export interface SheetField {
  kind: 'line' | 'lines' | 'check'
  name: string
  rect: [x: number, y: number, w: number, h: number]
}

export class Sheet {
  readonly operators: string[] = []
  readonly fields: SheetField[] = []

  constructor(
    readonly w: number,
    readonly h: number,
    readonly page: number,
    /** Keeps field names apart in a document of several pages. */
    readonly suffix: string,
    /** Gives a text's string operand. */
    private readonly encode: (text: string) => string
  ) {}

  get right(): number {
    return this.w - MARGIN
  }

  line(x1: number, y1: number, x2: number, y2: number, color = RULE_BLUE, width = 0.6): void {
    this.operators.push(`${color} RG ${width} w ${operands(x1, y1)} m ${operands(x2, y2)} l S`)
  }

  /** A line from the left margin to the right one. */
  rule(y: number, color: string, width: number): void {
    this.line(MARGIN, y, this.right, y, color, width)
  }

  /** Round dots where these columns and rows cross. */
  dots(xs: number[], ys: number[], color: string, radius: number): void {
    // Not every reader paints the round caps of a line without length.
    const points = ys.flatMap(y => xs.map(x => `${operands(x, y)} m ${operands(x + 0.01, y)} l`))
    this.operators.push(`q 1 J ${color} RG ${2 * radius} w`, ...points, 'S Q')
  }

  text(text: string, x: number, y: number, size = 11, font = 'Helv'): void {
    this.operators.push(`BT /${font} ${size} Tf ${operands(x, y)} Td ${this.encode(text)} Tj ET`)
  }

  bold(text: string, x: number, y: number, size = 11): void {
    this.text(text, x, y, size, 'HeBo')
  }

  field(name: string, rect: SheetField['rect'], multiline = false): void {
    this.fields.push({ kind: multiline ? 'lines' : 'line', name: name + this.suffix, rect })
  }

  /** The name is taken as it is. */
  checkBox(name: string, x: number, y: number): void {
    this.fields.push({ kind: 'check', name, rect: [x, y, CHECK_BOX_SIZE, CHECK_BOX_SIZE] })
  }
}
