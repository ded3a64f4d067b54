// Annotations that are turned on the page as it shows. They are drawn as they were before, and then turned.

import { turnedSides } from '../../common/sides'
import type { Annot, EngineRect, Point } from '../types'
import type { DrawnAnnot } from './appearance'

/** Turns the annotation's points clockwise about the middle of `rect`. */
export function withPointsTurned<T extends Annot>(annot: T, rect: EngineRect, degrees: number): T {
  const turn = (point: Point) => turnedAbout(middleOf(rect), point, degrees)
  const { inkList, linePoints, vertices, calloutLine } = annot
  return {
    ...annot,
    ...(inkList && { inkList: inkList.map(({ points }) => ({ points: points.map(turn) })) }),
    ...(linePoints && {
      linePoints: { start: turn(linePoints.start), end: turn(linePoints.end) }
    }),
    ...(vertices && { vertices: vertices.map(turn) }),
    ...(calloutLine && { calloutLine: calloutLine.map(turn) })
  }
}

const middleOf = ({ origin, size }: EngineRect): Point => ({
  x: origin.x + size.width / 2,
  y: origin.y + size.height / 2
})

function turnedAbout(middle: Point, { x, y }: Point, degrees: number): Point {
  const angle = (degrees * Math.PI) / 180
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)]
  const [across, down] = [x - middle.x, y - middle.y]
  return { x: middle.x + across * cos - down * sin, y: middle.y + across * sin + down * cos }
}

/** The annotation to be drawn, and the clockwise degrees by which the drawing is then turned. */
interface Unturned {
  annot: DrawnAnnot
  rotation: number
}

/** `quarters` is how far it has turned with its page; it may also have a rotation of its own. */
export function unturned(annot: DrawnAnnot, quarters: number): Unturned {
  const { rotation, unrotatedRect, rect, rectangleDifferences: margins } = annot
  if (rotation && unrotatedRect) return { annot: { ...annot, rect: unrotatedRect }, rotation }
  if (!quarters) return { annot, rotation: 0 }
  const { x, y } = middleOf(rect)
  const { width, height } = rect.size
  const size = quarters % 2 ? { width: height, height: width } : rect.size
  const before: DrawnAnnot = {
    ...withPointsTurned(annot, rect, -90 * quarters),
    rect: { origin: { x: x - size.width / 2, y: y - size.height / 2 }, size },
    ...(margins && { rectangleDifferences: turnedSides(margins, -quarters) })
  }
  return { annot: before, rotation: 90 * quarters }
}

/** Where a rectangle's middle comes to lie when it turns with what is drawn in `frame`. */
export function movedByTurn(frame: EngineRect, rect: EngineRect, degrees: number): EngineRect {
  const from = middleOf(rect)
  const to = turnedAbout(middleOf(frame), from, degrees)
  const { x, y } = rect.origin
  return { origin: { x: x + to.x - from.x, y: y + to.y - from.y }, size: rect.size }
}
