// Texts in coloured boxes, as slides have them side by side. Their lines would else be read across the boxes.
import { linesOf } from '../../common/layout/lines'
import type { PageSource, Phrase } from '../../common/layout/source-types'
import { bottomOf, holdsCentre, rightOf } from '../../common/rects'
import { endsSentence } from '../../common/text-lines'

/** In ems: what stands closer above or below a box may be a cell of its column. */
const NEAR = 1

/** A page with more coloured areas is a drawing or a chart. */
const MOST_BOXES = 200

/** The phrases of each box with running text that has other text beside it, and none close above or below. */
export function boxedTexts({ phrases, fills }: PageSource): Phrase[][] {
  const texts: Phrase[][] = []
  if (fills.length > MOST_BOXES) return texts
  for (const box of fills) {
    const isInside = (phrase: Phrase) => !phrase.angle && holdsCentre(box, phrase)
    const inside = phrases.filter(isInside)
    const isKnown = texts.some(text => text.some(phrase => inside.includes(phrase)))
    if (isKnown || inside.length < 2 || inside.length === phrases.length) continue
    const lines = linesOf(inside)
    const goesOn = lines.some(
      ({ text }, i) => i > 0 && /^\p{Ll}/u.test(text) && !endsSentence(lines[i - 1]!.text)
    )
    if (!goesOn || lines.some(({ cells }) => cells.length > 1)) continue
    const isBeside = ({ base }: Phrase) => base > box.y && base < bottomOf(box)
    const isNear = (phrase: Phrase) =>
      phrase.x < rightOf(box) &&
      rightOf(phrase) > box.x &&
      phrase.y < bottomOf(box) + NEAR * phrase.size &&
      bottomOf(phrase) > box.y - NEAR * phrase.size
    const others = phrases.filter(phrase => !isInside(phrase))
    if (others.some(isBeside) && !others.some(isNear)) texts.push(inside)
  }
  return texts
}
