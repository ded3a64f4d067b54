// The areas of a page that are pictures: images, and drawings together with their labels.

import { hasAxis } from '../../common/layout/charts'
import type { Phrase } from '../../common/layout/source-types'
import {
  bottomOf,
  clusters,
  holdsCentre,
  intersection,
  overlaps,
  padRect,
  rightOf,
  unionRects
} from '../../common/rects'
import type { Rect } from '../types'
import type { Graphics } from './graphics'

export interface Figure extends Rect {
  /** Pixels per point that do it justice. */
  scale: number
  labels: Phrase[]
  behind: boolean
  /** It shows no text: what reaches into it stands on the page. */
  isBare: boolean
}

const LEAST_SIDE = 24
const FULL_PAGE = 0.97
/** A page-sized image under more lines than this is a recognised scan or a background. */
const MOST_LINES_ON_PHOTO = 3
const DRAWING_SCALE = 3
const DRAWING_GAP = 6
/** An area with a longer phrase, or fuller of text, is decorated text and no drawing. */
const LONGEST_LABEL = 40
const MOST_TEXT_SHARE = 0.15
/** The share of a box that its ground covers, and the least that a drawing on it does. */
const GROUND = 0.9
const LEAST_DRAWN = 0.2
const THICKEST_FRAME = 4
/** More images than this on a page are the tiles of one. */
const MOST_FIGURES = 60

export const textOf = ({ words }: Phrase) => words.map(({ text }) => text).join('')
const isLarge = ({ w, h }: Rect) => w >= LEAST_SIDE && h >= LEAST_SIDE

/** A page that is painted, but has no text, is one itself. */
export function findFigures(graphics: Graphics, phrases: Phrase[], sheet: Rect): Figure[] {
  const isFull = ({ w, h }: Rect) => w > FULL_PAGE * sheet.w && h > FULL_PAGE * sheet.h
  const lines = new Set(phrases.map(({ base }) => Math.round(base))).size
  const isChart = areLabels(phrases, sheet) && hasAxis(graphics.rules, phrases)
  const isWanted = (box: Rect) => !isFull(box) || lines <= MOST_LINES_ON_PHOTO || isChart
  const drawings = findDrawings(graphics, phrases, sheet, box => !isFull(box))
  const images = graphics.images.filter(
    image =>
      isWanted(image) &&
      !drawings.some(drawing => holdsCentre(drawing, image) && drawing.w >= image.w)
  )
  // Writers cut large images into strips.
  const photos = clusters(images, images.length > MOST_FIGURES ? DRAWING_GAP : 0.5)
    .filter(({ box }) => isLarge(box) && isWanted(box))
    .map(({ box, members }) => ({
      ...box,
      scale: members.reduce((most, { scale }) => Math.max(most, scale), 1),
      labels: isChart && isFull(box) ? phrases : [],
      behind: !(isChart && isFull(box)) && phrases.some(phrase => holdsCentre(box, phrase)),
      isBare: !isChart && phrases.some(phrase => overlaps(box, phrase))
    }))
  const figures = [...drawings, ...photos]
  const isPainted =
    graphics.artwork.length > 0 || graphics.fills.some(({ color }) => color !== 'ffffff')
  if (figures.length || phrases.length || !isPainted) return figures
  return [{ ...sheet, scale: DRAWING_SCALE, labels: [], behind: false, isBare: false }]
}

/** Whether the texts in an area are so short and few that it isn't there for them. */
function areLabels(phrases: Phrase[], box: Rect): boolean {
  const area = phrases.reduce((sum, { w, h }) => sum + w * h, 0)
  const isText = phrases.some(phrase => textOf(phrase).length > LONGEST_LABEL)
  return !isText && area <= MOST_TEXT_SHARE * box.w * box.h
}

function findDrawings(
  { artwork, rules, fills, rounded, shaded }: Graphics,
  phrases: Phrase[],
  sheet: Rect,
  isPart: (box: Rect) => boolean
): Figure[] {
  // A shading with text on it is its ground.
  const grounds = shaded.filter(box => phrases.some(phrase => holdsCentre(box, phrase)))
  const curved = new Set(artwork.filter(part => !grounds.includes(part)))
  const colored = new Set<Rect>(fills.filter(({ color }) => color !== 'ffffff'))
  const taken = new Set<Phrase>()
  const drawingsAmong = (parts: Rect[]): Figure[] =>
    clusters(parts, DRAWING_GAP).flatMap(({ box, members }) => {
      if (!isLarge(box)) return []
      const inside = phrases.filter(phrase => holdsCentre(box, phrase))
      const curves = members.filter(member => curved.has(member))
      const boxes = rounded.filter(frame => holdsCentre(box, frame))
      const isArt = isArtwork(curves, boxes, rules, inside)
      const inner = withoutGround(members, box, curved)
      if (inner.length < members.length && !isFilledBy(inner, box)) {
        const drawings = drawingsAmong(inner)
        // The dots of a chart are drawings only together.
        if (drawings.length || !isArt) return drawings
      }
      const bars = members.filter(member => colored.has(member))
      const isDrawn = isArt || isDiagram(boxes, members) || isBarChart(bars, inside)
      if (!isDrawn || !areLabels(inside, box)) return []
      const isBeside = (phrase: Phrase) =>
        textOf(phrase).length <= 8 &&
        overlaps(padRect(box, (phrase.angle ? 2 : 0.8) * phrase.size), phrase)
      const labels = [...new Set([...inside, ...phrases.filter(isBeside)])].filter(
        p => !taken.has(p)
      )
      for (const label of labels) taken.add(label)
      const whole = intersection(sheet, padRect(unionRects([box, ...labels]), 1))
      return whole ? { ...whole, scale: DRAWING_SCALE, labels, behind: false, isBare: false } : []
    })
  return drawingsAmong([...artwork, ...rules, ...colored].filter(isPart))
}

/** The parts on a ground, or in a frame, that is as large as all of them. */
function withoutGround(parts: Rect[], box: Rect, curved: ReadonlySet<Rect>): Rect[] {
  const isAt = (place: number, edge: number) => Math.abs(place - edge) < THICKEST_FRAME
  const isWide = ({ w }: Rect) => w > GROUND * box.w
  const isHigh = ({ h }: Rect) => h > GROUND * box.h
  const [across, down] = [
    parts.filter(part => isWide(part) && part.h < THICKEST_FRAME),
    parts.filter(part => isHigh(part) && part.w < THICKEST_FRAME)
  ]
  const sides = [
    across.filter(({ y }) => isAt(y, box.y)),
    across.filter(part => isAt(bottomOf(part), bottomOf(box))),
    down.filter(({ x }) => isAt(x, box.x)),
    down.filter(part => isAt(rightOf(part), rightOf(box)))
  ]
  const frame = new Set(sides.every(({ length }) => length) ? sides.flat() : [])
  return parts.filter(
    part => !frame.has(part) && (curved.has(part) || !isWide(part) || !isHigh(part))
  )
}

/** A chart takes up much of its ground. A card, a letterhead or a sidebar has a logo or icons among its text. */
function isFilledBy(parts: Rect[], box: Rect): boolean {
  const drawn = clusters(parts, DRAWING_GAP).reduce((sum, { box: { w, h } }) => sum + w * h, 0)
  return drawn > LEAST_DRAWN * box.w * box.h
}

/** Whether curves are more than the signs in some lines of text: bullets, ticks, icons or circles to tick. */
function isArtwork(curves: Rect[], boxes: Rect[], rules: Rect[], phrases: Phrase[]): boolean {
  if (!curves.length) return false
  if (!phrases.length) return isLarge(unionRects([...curves, ...boxes]))
  if (!isLarge(unionRects(curves))) return false
  const isSign = (curve: Rect) => {
    const middle = curve.y + curve.h / 2
    const isInLine = ({ y, h, size, angle }: Phrase) =>
      !angle && Math.max(curve.w, curve.h) < 2 * size && middle > y && middle < y + h
    // What marks a place in a plan has lines running to it.
    return phrases.some(isInLine) && !rules.some(rule => overlaps(padRect(rule, 0.1), curve))
  }
  let drawn: Rect | undefined
  for (const curve of curves) {
    if (isSign(curve)) continue
    drawn = drawn ? unionRects([drawn, curve]) : curve
    if (isLarge(drawn)) return true
  }
  return false
}

/** Whether lines lead from box to box, as in a plan of who does what. */
function isDiagram(boxes: Rect[], lines: Rect[]): boolean {
  const leadsTo = (line: Rect, box: Rect) => {
    const isLevel = line.w > line.h
    const [start, end, from, to] = isLevel
      ? [line.x, rightOf(line), box.x, rightOf(box)]
      : [line.y, bottomOf(line), box.y, bottomOf(box)]
    const [middle, top, height] = isLevel
      ? [line.y + line.h / 2, box.y, box.h]
      : [line.x + line.w / 2, box.x, box.w]
    const isOutside = Math.abs(end - from) < 2 || Math.abs(start - to) < 2
    return isOutside && Math.abs(middle - top - height / 2) < height / 3
  }
  return boxes.length > 1 && boxes.every(box => lines.some(line => leadsTo(line, box)))
}

/** Bars are alike in thickness, unlike in length, begin on one line, and have no text on them as a table's cells do. */
function isBarChart(fills: Rect[], phrases: Phrase[]): boolean {
  const bars = fills.filter(fill => !phrases.some(phrase => holdsCentre(fill, phrase)))
  const kinds = (side: 'w' | 'h') => new Set(bars.map(bar => Math.round(bar[side] / 2))).size
  const isUpright = kinds('w') < kinds('h')
  const [few, many] = [kinds('w'), kinds('h')].sort((a, b) => a - b)
  const feet = bars.map(bar => (isUpright ? bottomOf(bar) : bar.x)).sort((a, b) => a - b)
  const isOnLine = feet.some((foot, i) => feet[i + 2] - foot < 1)
  const areUnlike = many >= 3 && few < many && 2 * many > bars.length
  return areUnlike && isOnLine && bars.length >= 0.6 * fills.length
}
