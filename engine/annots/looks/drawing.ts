// What the looks of annotations are drawn with: operands, colours and paths.

import { operands } from '../../../common/operands'
import { parseHexColor } from '../../colour/hex-color'
import type { Annot, EngineRect, Point } from '../../types'

/** Writes points of the page for the upright box of this rectangle. */
export function plotter({ origin, size }: EngineRect): (...points: Point[]) => string {
  return (...points) =>
    points.map(({ x, y }) => operands(x - origin.x, origin.y + size.height - y)).join(' ')
}

export const isVisible = (color?: string): color is string => !!color && color !== 'transparent'

/** Sets a colour: "RG" for strokes, "rg" for what is filled. */
export function setColor(color: string, operator: 'RG' | 'rg'): string {
  return `${operands(...parseHexColor(color).map(part => part / 255))} ${operator}`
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
    width && `${setColor(strokeColor!, 'RG')} ${operands(width)} w`,
    width && dashes.length && `[${operands(...dashes)}] 0 d`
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
