// Rulers along the edges of the paper, whose figures have nothing to do with the text beside them.
import { bottomOf, rightOf } from '../rects'
import type { PageSource, Phrase } from './source-types'

/** The share of the paper's width that no text comes so close to. */
const EDGE = 0.04
const FEWEST = 5
/** In points: the figures of a ruler are as far apart as each other. */
const EVEN = 1.5

/** The figures of the rulers at the left and right edges. Those above and below the text are lines of their own. */
export function rulerFigures({ phrases, w }: PageSource): Phrase[] {
  const isFigure = ({ words, angle }: Phrase) =>
    !angle && words.length === 1 && /^\d+$/.test(words[0]!.text)
  const isAtLeft = (phrase: Phrase) => rightOf(phrase) < EDGE * w
  const isAtRight = (phrase: Phrase) => phrase.x > (1 - EDGE) * w
  return [isAtLeft, isAtRight].flatMap(isAtEdge => {
    const atEdge = phrases.filter(isAtEdge).sort((a, b) => a.y - b.y)
    const steps = atEdge.slice(1).map((phrase, i) => bottomOf(phrase) - bottomOf(atEdge[i]!))
    const isRuler =
      atEdge.length >= FEWEST &&
      atEdge.every(isFigure) &&
      steps.every(step => Math.abs(step - steps[0]!) < EVEN)
    return isRuler ? atEdge : []
  })
}
