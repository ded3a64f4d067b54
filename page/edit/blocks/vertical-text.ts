// Chinese and Japanese in vertical writing, whose letters stand upright below each other. Its objects can't be
// joined into lines that run to the right.
import { isCjk } from '../../../common/scripts'
import type { PageObject } from '../../../engine/content/content-types'
import { isEditableText } from './grouping'

// Distances in ems.
const MOST_ASIDE = 0.5
const LEAST_STEP = 0.5
const MOST_STEP = 2

/** The text objects of a page whose ideographs mostly run down; none of any other page. */
export function verticalText(objects: PageObject[]): Set<number> {
  const texts = objects
    .filter(isEditableText)
    .filter(({ text, angle = 0 }) => Math.abs(angle) < 2 && isCjk(text))
  const isColumn = ({ text, box }: PageObject) =>
    [...text!.trim()].length > 1 && box.h > box.w * 1.5
  let [down, across] = [0, 0]
  for (const [i, { box, size, text }] of texts.entries()) {
    const before = texts[i - 1]?.box
    const isAlone = [...text.trim()].length === 1
    if (isColumn(texts[i]!)) down++
    else if (!isAlone) across++
    else if (before) {
      const aside = Math.abs(box.x + box.w / 2 - before.x - before.w / 2) / size
      const step = (box.y + box.h / 2 - before.y - before.h / 2) / size
      if (aside < MOST_ASIDE && step > LEAST_STEP && step < MOST_STEP) down++
      else if (Math.abs(step) < MOST_ASIDE) across++
    }
  }
  if (down <= across) return new Set()
  const runsDown = (one: PageObject) => [...one.text!.trim()].length === 1 || isColumn(one)
  return new Set(texts.filter(runsDown).map(({ k }) => k))
}
