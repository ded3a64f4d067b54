// Tells from a content stream alone whether its text may have the color of what lies behind it. Nearly all
// pages have none such, and needn't be drawn to find out.
import { byName } from '../../common/by-name'
import type { Matrix } from '../../common/matrix'
import type { ContentScanner } from '../content/content-scanner'
import type { EditedFile } from '../file/edited-file'
import { type PdfDict, Ref } from '../file/pdf-syntax'

/** Red, green and blue up to 1; null where only drawing tells. */
type Color = number[] | null

const BLACK = [0, 0, 0]
const WHITE = [1, 1, 1]
/** Color profiles move a color by less. */
const NEAR = 0.35
/** In points: a smaller thing is a rule or a bullet, and lies behind no word. */
const LEAST_AREA = { short: 4, long: 10 }
/** Text that is nearly transparent may have any color. */
const FAINTEST_ALPHA = 0.25

const isNear = (a: Color, b: Color) =>
  !a || !b || a.every((value, i) => Math.abs(value - b[i]!) < NEAR)

const fromValues = (values: number[]): Color => {
  if (values.length === 1) return [values[0]!, values[0]!, values[0]!]
  if (values.length === 3) return values
  if (values.length !== 4) return null
  const black = values[3]!
  return values.slice(0, 3).map(value => Math.max(0, 1 - value - black))
}

const COMPONENTS = byName<number>({
  ...{ DeviceGray: 1, G: 1, CalGray: 1, DeviceRGB: 3, RGB: 3, CalRGB: 3, DeviceCMYK: 4, CMYK: 4 }
})

export class FillColors {
  /** Of text, and of areas that may lie behind it. Each color stands there once. */
  private readonly texts = new Map<string, Color>()
  private readonly areas = new Map<string, Color>()
  /** With which color each form begins, by the offset of its Do. */
  private readonly atForms = new Map<number, Color>()
  private hasBlendedIcon = false
  private color: Color = BLACK
  private lastText?: Color
  private readonly saved: Color[] = []
  /** How many components the color space has; 0 where its values tell no color. */
  private components = 1
  private box = [Infinity, Infinity, -Infinity, -Infinity]

  constructor(
    private readonly file: EditedFile,
    private readonly resources: PdfDict
  ) {}

  /** Takes the next operation; `alpha` and `matrix` are those of the graphics state. */
  see(scan: ContentScanner, alpha: number, matrix: Matrix): void {
    switch (scan.op) {
      case 'Tj':
      case 'TJ':
      case "'":
      case '"':
        if (alpha < FAINTEST_ALPHA) this.note(this.texts, null)
        else if (this.color !== this.lastText) {
          this.note(this.texts, this.color)
          this.lastText = this.color
        }
        break
      case 'g':
        this.color = fromValues(scan.numbers(1))
        break
      case 'rg':
        this.color = fromValues(scan.numbers(3))
        break
      case 'k':
        this.color = fromValues(scan.numbers(4))
        break
      case 'cs':
        this.components = this.componentsOf(scan.operand().slice(1))
        this.color = this.components ? BLACK : null
        break
      case 'sc':
      case 'scn':
        this.color = this.components ? fromValues(scan.numbers(this.components)) : null
        break
      case 'q':
        this.saved.push(this.color)
        break
      case 'Q':
        this.color = this.saved.pop() ?? this.color
        break
      case 're': {
        const [x, y, w, h] = scan.numbers(4) as Matrix
        this.reach(x, y)
        this.reach(x + w, y + h)
        break
      }
      case 'm':
      case 'l':
      case 'c':
      case 'v':
      case 'y': {
        const [x, y] = scan.numbers(2) as [number, number]
        this.reach(x, y)
        break
      }
      case 'f':
      case 'F':
      case 'f*':
      case 'B':
      case 'B*':
      case 'b':
      case 'b*':
        if (this.isArea(matrix)) this.note(this.areas, this.color)
        this.box = [Infinity, Infinity, -Infinity, -Infinity]
        break
      case 'S':
      case 's':
      case 'n':
        this.box = [Infinity, Infinity, -Infinity, -Infinity]
        break
      case 'Do':
        this.atForms.set(scan.start, this.color)
    }
  }

  /** Takes those of the form that is painted at this offset. An icon lies behind no text but its own. */
  add(inner: FillColors, offset: number, isIcon: boolean): void {
    if (inner.texts.size) this.note(this.texts, this.atForms.get(offset) ?? null)
    if (isIcon) {
      // Its words lie on what it paints itself.
      this.hasBlendedIcon ||= inner.mayBlend(inner.areas.size ? [] : [WHITE])
      return
    }
    for (const [key, color] of inner.texts) this.texts.set(key, color)
    for (const [key, color] of inner.areas) this.areas.set(key, color)
  }

  mayBlend(paper: Color[] = [WHITE]): boolean {
    const behind = [...paper, ...this.areas.values()]
    if (this.hasBlendedIcon) return true
    return [...this.texts.values()].some(text => behind.some(color => isNear(text, color)))
  }

  private note(colors: Map<string, Color>, color: Color): void {
    const key = String(color)
    if (!colors.has(key)) colors.set(key, color)
  }

  private reach(x: number, y: number): void {
    const { box } = this
    if (x < box[0]!) box[0] = x
    if (y < box[1]!) box[1] = y
    if (x > box[2]!) box[2] = x
    if (y > box[3]!) box[3] = y
  }

  private isArea([a, b, c, d]: Matrix): boolean {
    const [left, bottom, right, top] = this.box as [number, number, number, number]
    const sides = [(right - left) * Math.hypot(a, b), (top - bottom) * Math.hypot(c, d)]
    return Math.min(...sides) >= LEAST_AREA.short && Math.max(...sides) >= LEAST_AREA.long
  }

  private componentsOf(name: string): number {
    const { file, resources } = this
    const space = file.resolve(file.dict(resources.get('ColorSpace')).get(name))
    if (!Array.isArray(space))
      return COMPONENTS.get(name) ?? COMPONENTS.get(String(space).slice(1)) ?? 0
    const family = String(file.resolve(space[0])).slice(1)
    if (family !== 'ICCBased') return COMPONENTS.get(family) ?? 0
    return space[1] instanceof Ref ? Number(file.resolve(file.dict(space[1]).get('N'))) || 0 : 0
  }
}
