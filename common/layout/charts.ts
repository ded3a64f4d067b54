// Charts, whose labels are no table.
import { type Rect, rightOf } from '../rects'
import type { Phrase } from './source-types'

const FEWEST = 3

/** Whether figures in equal steps have a rule beginning beside each of them: an axis, and the grid of its chart. */
export function hasAxis(rules: Rect[], phrases: Phrase[]): boolean {
  const isMarked = ({ words: [word], base, size }: Phrase) =>
    rules.some(({ x, y, w }) => {
      const gap = x - rightOf(word!)
      return w > size && gap > 0 && gap < size && Math.abs(y - base + size / 4) < size / 2
    })
  const figures = phrases
    .filter(phrase => /^-?\d+$/.test(phrase.words[0]!.text) && isMarked(phrase))
    .sort((a, b) => a.base - b.base)
    .map(({ words }) => Number(words[0]!.text))
  const steps = figures.slice(1).map((figure, i) => figure - figures[i]!)
  return figures.length >= FEWEST && !!steps[0] && steps.every(step => step === steps[0])
}
