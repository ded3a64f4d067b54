// The areas of a page that are pictures: images, and drawings together with their labels.

import { hasAxis } from '../../common/layout/charts'
import type { Phrase } from '../../common/layout/source-types'
import {
  clusters,
  holdsCentre,
  intersection,
  overlaps,
  padRect,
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
/** More images than this on a page are the tiles of one. */
const MOST_FIGURES = 60

const textOf = ({ words }: Phrase) => words.map(({ text }) => text).join('')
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
  const found = [...drawings, ...photos]
  const isPainted =
    graphics.artwork.length > 0 || graphics.fills.some(({ color }) => color !== 'ffffff')
  if (found.length || phrases.length || !isPainted) return found
  return [{ ...sheet, scale: DRAWING_SCALE, labels: [], behind: false, isBare: false }]
}

/** Whether the texts in an area are so short and few that it isn't there for them. */
function areLabels(phrases: Phrase[], box: Rect): boolean {
  const area = phrases.reduce((sum, { w, h }) => sum + w * h, 0)
  const isText = phrases.some(phrase => textOf(phrase).length > LONGEST_LABEL)
  return !isText && area <= MOST_TEXT_SHARE * box.w * box.h
}

function findDrawings(
  { artwork, rules, fills }: Graphics,
  phrases: Phrase[],
  sheet: Rect,
  isPart: (box: Rect) => boolean
): Figure[] {
  const curved = new Set(artwork)
  const colored = new Set<Rect>(fills.filter(({ color }) => color !== 'ffffff'))
  const parts = [...artwork, ...rules, ...colored]
  const taken = new Set<Phrase>()
  return clusters(parts.filter(isPart), DRAWING_GAP).flatMap(({ box, members }) => {
    const curves = members.filter(member => curved.has(member))

    if (!isLarge(box)) return []
    const inside = phrases.filter(phrase => holdsCentre(box, phrase))
    // A tick in a cell doesn't make a table a drawing.
    const isDrawn = curves.length > 0 && isLarge(unionRects(curves))
    if (
      !isDrawn &&
      !isBarChart(
        members.filter(member => colored.has(member)),
        inside
      )
    )
      return []
    if (!areLabels(inside, box)) return []
    const isBeside = (phrase: Phrase) =>
      textOf(phrase).length <= 8 &&
      overlaps(padRect(box, (phrase.angle ? 2 : 0.8) * phrase.size), phrase)
    const labels = [...new Set([...inside, ...phrases.filter(isBeside)])].filter(p => !taken.has(p))
    for (const label of labels) taken.add(label)
    const whole = intersection(sheet, padRect(unionRects([box, ...labels]), 1))
    return whole ? { ...whole, scale: DRAWING_SCALE, labels, behind: false, isBare: false } : []
  })
}

/** Bars are alike in thickness, unlike in length, and have no text on them as a table's cells do. */
function isBarChart(fills: Rect[], phrases: Phrase[]): boolean {
  const bars = fills.filter(fill => !phrases.some(phrase => holdsCentre(fill, phrase)))
  const kinds = (side: 'w' | 'h') => new Set(bars.map(bar => Math.round(bar[side] / 2))).size
  const [few, many] = [kinds('w'), kinds('h')].sort((a, b) => a - b)
  return many >= 3 && few < many && 2 * many > bars.length && bars.length >= 0.6 * fills.length
}
