// The bullets that browsers and others draw as shapes, as the characters that they stand for.

import type { Phrase } from '../../common/layout/source-types'
import { overlaps, rightOf } from '../../common/rects'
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
    const level = phrases.filter(one => !one.angle && isBulletOf(one, dot))
    const line = level.find(one => one.x > x)
    if (!line || level.some(one => one.x < x) || figures.some(box => overlaps(box, dot))) continue
    const { look, order } = line.words[0]!
    // Halfway to the number before it, which another phrase may have.
    const place = { x, w, advance: w, base: line.base, order: order - 0.5 }
    line.words.unshift({ ...place, text: '•', look, spaced: true })
    line.w = rightOf(line) - x
    line.x = x
  }
}
