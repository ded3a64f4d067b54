// What the looks of annotations are drawn with: operands, colours and paths.

import { parseHexColor } from '../../geometry'
import type { Annot, EngineRect, Point } from '../../types'

/** No page is as large; damaged files name such places. */
const FARTHEST = 1e7

/** A number operand; content streams know no exponents (ISO 32000-1, 7.3.3). */
export const operand = (value: number) =>
  String(Number(Math.max(-FARTHEST, Math.min(FARTHEST, value)).toFixed(3)) || 0)

export const operands = (values: number[]) => values.map(operand).join(' ')

/** Writes points of the page for the upright box of this rectangle. */
export function plotter({ origin, size }: EngineRect): (...points: Point[]) => string {
  return (...points) =>
    operands(points.flatMap(({ x, y }) => [x - origin.x, origin.y + size.height - y]))
}

export const isVisible = (color?: string): color is string => !!color && color !== 'transparent'

/** Sets a colour: "RG" for strokes, "rg" for what is filled. */
export function setColor(color: string, operator: 'RG' | 'rg'): string {
  return `${operands(parseHexColor(color).map(part => part / 255))} ${operator}`
}

/** How a shape is painted; `paint` ends the path of a closed one. */
export interface Paint {
  width: number
  /** The operators that set colours, line width and dashes. */
  setup: string
  paint: string
  /** Paints an open path. */
  stroke: string
}

export function paintOf({ strokeColor, color, strokeWidth = 1, strokeDashArray }: Annot): Paint {
  const width = isVisible(strokeColor) ? strokeWidth : 0
  const isFilled = isVisible(color)
  const dashes = strokeDashArray?.filter(length => length > 0) ?? []
  const setup = [
    isFilled && setColor(color, 'rg'),
    width && `${setColor(strokeColor!, 'RG')} ${operand(width)} w`,
    width && dashes.length && `[${operands(dashes)}] 0 d`
  ]
  return {
    width,
    setup: setup.filter(Boolean).join(' '),
    paint: isFilled ? (width ? 'b' : 'f') : width ? 's' : 'n',
    stroke: width ? 'S' : 'n'
  }
}

/** An open path through these points. */
export function pathThrough(points: Point[], plot: ReturnType<typeof plotter>): string {
  return points.map((point, at) => `${plot(point)} ${at ? 'l' : 'm'}`).join(' ')
}

export function grownBy({ origin, size }: EngineRect, by: number): EngineRect {
  return {
    origin: { x: origin.x - by, y: origin.y - by },
    size: { width: size.width + 2 * by, height: size.height + 2 * by }
  }
}

/** A rectangle as large as both. */
export function union(a: EngineRect, b: EngineRect): EngineRect {
  const [left, top] = [Math.min(a.origin.x, b.origin.x), Math.min(a.origin.y, b.origin.y)]
  const right = Math.max(a.origin.x + a.size.width, b.origin.x + b.size.width)
  const bottom = Math.max(a.origin.y + a.size.height, b.origin.y + b.size.height)
  return { origin: { x: left, y: top }, size: { width: right - left, height: bottom - top } }
}
