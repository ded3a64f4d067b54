// The bullets that browsers and others draw as shapes, as the characters that they stand for.

import type { Phrase } from '../../common/layout/source-types'
import { bottomOf, holdsCentre, overlaps, rightOf } from '../../common/rects'
import { isBulletOf } from '../../common/text-lines'
import type { Rect } from '../types'
import type { Graphics } from './graphics'

/** A page with more dots than this is a map or a chart. */
const MOST_DOTS = 300

/** Lets each line that begins with a dot begin with a bullet. `figures`: their dots are none. */
export function addDrawnBullets(
  { artwork, fills }: Graphics,
  phrases: Phrase[],
  figures: Rect[]
): void {
  const isDot = ({ w, h }: Rect) => w > 1 && w < 12 && Math.abs(w - h) < 0.15 * w
  const dots = [...artwork, ...fills].filter(isDot)
  if (dots.length > MOST_DOTS) return
  for (const dot of dots) {
    const { x, w } = dot
    const level = phrases.filter(phrase => !phrase.angle && isBulletOf(phrase, dot))
    const line = level.find(phrase => phrase.x > x)
    if (!line || level.some(phrase => phrase.x < x) || figures.some(box => overlaps(box, dot)))
      continue
    const { look, order } = line.words[0]!
    // Halfway to the number before it, which another phrase may have.
    const place = { x, w, advance: w, base: line.base, order: order - 0.5 }
    line.words.unshift({ ...place, text: '•', look, spaced: true })
    line.w = rightOf(line) - x
    line.x = x
  }
}

/** Puts the boxes of a filled-in form before their texts, where one is ticked: else nobody sees what was chosen. */
export function addDrawnTicks({ artwork, squares }: Graphics, phrases: Phrase[]): void {
  const isTicked = (box: Rect) =>
    artwork.some(({ x, y, w, h }) => {
      const isAsLarge = w > box.w / 3 && w < 1.6 * box.w && h > box.h / 3 && h < 1.6 * box.h
      return isAsLarge && holdsCentre(box, { x, y, w, h })
    })
  if (squares.length > MOST_DOTS || !squares.some(isTicked)) return
  const holdsText = (box: Rect) =>
    phrases.some(({ words: [word], ...phrase }) => word && holdsCentre(box, phrase))
  for (const box of squares) {
    const middle = box.y + box.h / 2
    const isBehind = ({ x }: { x: number }, size: number) =>
      x > rightOf(box) - 1 && x - rightOf(box) < size
    const line = phrases.find(
      phrase =>
        !phrase.angle &&
        middle > phrase.y &&
        middle < bottomOf(phrase) &&
        phrase.words.some(word => isBehind(word, phrase.size))
    )
    if (!line || holdsText(box)) continue
    const at = line.words.findIndex(word => isBehind(word, line.size))
    const { look, order } = line.words[at]!
    const place = { x: box.x, w: box.w, advance: box.w, base: line.base, order: order - 0.5 }
    line.words[at] = { ...line.words[at]!, spaced: true }
    line.words.splice(at, 0, { ...place, text: isTicked(box) ? '☒' : '☐', look, spaced: at > 0 })
    if (!at) Object.assign(line, { x: box.x, w: rightOf(line) - box.x })
  }
}
