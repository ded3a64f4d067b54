// The geometry of a callout: a text area, and a leader from its side to the tip.
import type { Annot, Point, Rect } from '../../../engine/types'
import { fromE, padRect, toE, unionRects } from '../../core/util'

/** The leader leaves the text area level, for so long. */
const BEND = 12
/** Room for the arrowhead. */
const MARGIN = 4

export function calloutGeometry(
  tip: Point,
  area: Rect
): Pick<Annot, 'rect' | 'calloutLine' | 'rectangleDifferences'> {
  const leftward = tip.x < area.x
  const knee = { x: leftward ? area.x : area.x + area.w, y: area.y + area.h / 2 }
  const bend = { x: knee.x + (leftward ? -BEND : BEND), y: knee.y }
  const points = [tip, bend].map(point => ({ ...point, w: 0.1, h: 0.1 }))
  const box = padRect(unionRects([area, ...points]), MARGIN)
  return {
    rect: toE(box),
    calloutLine: [tip, bend, knee],
    rectangleDifferences: {
      left: area.x - box.x,
      top: area.y - box.y,
      right: box.x + box.w - area.x - area.w,
      bottom: box.y + box.h - area.y - area.h
    }
  }
}

/** The part of a text box's rectangle that holds its text. */
export function textArea({ rect, rectangleDifferences }: Annot): Rect {
  const { x, y, w, h } = fromE(rect)
  const { left = 0, top = 0, right = 0, bottom = 0 } = rectangleDifferences ?? {}
  return { x: x + left, y: y + top, w: w - left - right, h: h - top - bottom }
}
