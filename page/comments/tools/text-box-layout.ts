// The geometry of text boxes: the area of the text, a callout's leader, and making room for more text.
import { textInset } from '../../../common/text-box'
import type { Annot, Point, Rect } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { fromE, padRect, toE, unionRects } from '../../core/util'

/** The leader leaves the text area level, for so long. */
const BEND = 12
const MARGIN = 4

/** A leader from the nearer side of the text area to the tip, and the rectangle around both. */
export function calloutGeometry(
  tip: Point,
  area: Rect,
  lineWidth = 1
): Pick<Annot, 'rect' | 'calloutLine' | 'rectangleDifferences'> {
  const leftward = tip.x < area.x
  const knee = { x: leftward ? area.x : area.x + area.w, y: area.y + area.h / 2 }
  const bend = { x: knee.x + (leftward ? -BEND : BEND), y: knee.y }
  const arrowhead = padRect({ ...tip, w: 0, h: 0 }, Math.max(0, 5.5 * lineWidth - MARGIN))
  const box = padRect(unionRects([area, arrowhead, { ...bend, w: 0, h: 0 }]), MARGIN)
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

/** A box for a single line widens with its text; in a higher one the text wraps. */
export function widensWithText(box: Annot): boolean {
  return textArea(box).h - 2 * textInset(box) < 2.3 * (box.fontSize || 12)
}

/** A point more or less cuts no letter off. */
const TOLERANCE = 1

/** Says so when the box is too low for its text, of which readers then show only the beginning. */
export async function noticeCutText(doc: Doc, box: Annot): Promise<void> {
  const { rotation, unrotatedRect, rect } = box
  const area = textArea({ ...box, rect: (rotation && unrotatedRect) || rect })
  const frame = 2 * textInset(box)
  const text = await doc.engine.call('textBoxExtent', box, area.w - frame)
  if (text.h + frame > area.h + TOLERANCE)
    app.toast('Not all of the text fits in its box. Make the box larger or the text smaller.')
}

/** The text box grown to the right and downwards until its text fits, as far as the page goes. */
export async function fittedToText(
  doc: Doc,
  page: number,
  box: Annot,
  widens = widensWithText(box)
): Promise<Annot> {
  const area = textArea(box)
  const size = doc.pages[page]!
  const frame = 2 * textInset(box)
  const widest = widens ? Math.max(area.w, size.w - area.x) : area.w
  const text = await doc.engine.call('textBoxExtent', box, widest - frame)
  // The extra point keeps PDFium's rounding from wrapping the last word.
  const w = Math.max(area.w, Math.min(text.w + frame + 1, widest))
  const h = Math.max(area.h, Math.min(text.h + frame, size.h - area.y))
  const grown = box.rotation ? box : grownTo(box, area, { ...area, w, h })
  await noticeCutText(doc, grown)
  return grown
}

function grownTo(box: Annot, from: Rect, to: Rect): Annot {
  if (to.w === from.w && to.h === from.h) return box
  const tip = box.calloutLine?.[0]
  if (tip) return { ...box, ...calloutGeometry(tip, to, box.strokeWidth) }
  const outer = fromE(box.rect)
  return { ...box, rect: toE({ ...outer, w: outer.w + to.w - from.w, h: outer.h + to.h - from.h }) }
}
