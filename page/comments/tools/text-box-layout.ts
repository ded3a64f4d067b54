// The geometry of text boxes: the area of the text, a callout's leader, and making room for more text.
import { turnedSides } from '../../../common/sides'
import { textInset } from '../../../common/text-box'
import type { Annot, Point, Rect } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { fromE, normRect, padRect, toE, unionRects } from '../../core/util'
import { mapAnnot } from '../../viewer/tools/map-annot'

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

/**
 * A text box as it is when its text is upright, and where the page lies then. `back` turns a record the way
 * its text is turned on the page.
 */
export function uprightBox(box: Annot, { w, h }: Pick<Rect, 'w' | 'h'>) {
  const { origin, size } = box.rect
  const middle = { x: origin.x + size.width / 2, y: origin.y + size.height / 2 }
  const { textTurns = 0 } = box
  const turnPoint = (quarters: number) => (point: Point) => quarterTurned(point, middle, quarters)
  const turn = (annot: Annot, quarters: number): Annot => {
    const { rectangleDifferences: sides } = annot
    return {
      ...mapAnnot(annot, turnPoint(quarters)),
      modified: annot.modified,
      ...(sides && { rectangleDifferences: turnedSides(sides, quarters) })
    }
  }
  const [a, b] = [
    { x: 0, y: 0 },
    { x: w, y: h }
  ].map(turnPoint(-textTurns))
  return {
    box: textTurns ? turn(box, -textTurns) : box,
    page: normRect(a!.x, a!.y, b!.x, b!.y),
    middle,
    back: (annot: Annot) => (textTurns ? turn(annot, textTurns) : annot)
  }
}

function quarterTurned({ x, y }: Point, middle: Point, quarters: number): Point {
  const [across, down] = [x - middle.x, y - middle.y]
  const [dx, dy] = [
    [across, down],
    [-down, across],
    [-across, -down],
    [down, -across]
  ][(quarters + 4) % 4]!
  return { x: middle.x + dx!, y: middle.y + dy! }
}

/** The part of a text box's rectangle that holds its text. */
export function textArea({ rect, rectangleDifferences }: Annot): Rect {
  const { x, y, w, h } = fromE(rect)
  const { left = 0, top = 0, right = 0, bottom = 0 } = rectangleDifferences ?? {}
  return { x: x + left, y: y + top, w: w - left - right, h: h - top - bottom }
}

/** A box for a single line widens with its text; in a higher one the text wraps. */
export function widensWithText(box: Annot): boolean {
  const area = textArea(box)
  const height = (box.textTurns ?? 0) % 2 ? area.w : area.h
  return height - 2 * textInset(box) < 2.3 * (box.fontSize || 12)
}

/** A point more or less cuts no letter off. */
const TOLERANCE = 1

/** Says so when the box is too low for its text, of which readers then show only the beginning. */
export async function noticeCutText(doc: Doc, box: Annot): Promise<void> {
  const { rotation, unrotatedRect, rect } = box
  const { box: upright } = uprightBox(box, doc.pages[box.pageIndex]!)
  const area = textArea(rotation ? { ...box, rect: unrotatedRect ?? rect } : upright)
  const frame = 2 * textInset(box)
  const text = await doc.engine.call('textBoxExtent', box, area.w - frame)
  if (text.h + frame > area.h + TOLERANCE)
    app.toast('Not all of the text fits in its box. Make the box larger or the text smaller.')
}

/** The text box grown to the right and downwards until its text fits, as far as the page goes. */
export async function fittedToText(
  doc: Doc,
  page: number,
  given: Annot,
  widens = widensWithText(given)
): Promise<Annot> {
  const { box, page: paper, back } = uprightBox(given, doc.pages[page]!)
  const area = textArea(box)
  const frame = 2 * textInset(box)
  const widest = widens ? Math.max(area.w, paper.x + paper.w - area.x) : area.w
  const text = await doc.engine.call('textBoxExtent', box, widest - frame)
  // The extra point keeps PDFium's rounding from wrapping the last word.
  const w = Math.max(area.w, Math.min(text.w + frame + 1, widest))
  const h = Math.max(area.h, Math.min(text.h + frame, paper.y + paper.h - area.y))
  const grown = box.rotation ? given : back(grownTo(box, area, { ...area, w, h }))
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
