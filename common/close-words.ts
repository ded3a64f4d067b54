// Finds the words that stand too close for a blank in the text, as in "ofthe": a reader tells them apart, since letters of
// one word stand closer.
import { type BoxedText, HAS_BOX } from './text-flags'

/** In parts of the letters' height. */
const LEAST_GAP = 0.09
/** Letters that are set wide stand as far from each other everywhere. */
const TIMES_USUAL = 2.5
/** So many letters on either side tell what is usual. */
const AROUND = 4

const IS_LETTER = /^[\p{L}\p{M}\p{N}]/u

/** The indices of the characters that begin such a word. */
export function closeWords({ chars, boxes, flags }: BoxedText): Set<number> {
  /** From the letter before to this one; nothing if they don't stand in one line. */
  const gapAt = (i: number) => {
    if (!(flags[i - 1]! & flags[i]! & HAS_BOX)) return Number.NaN
    const [a, b] = [4 * i - 4, 4 * i]
    const isLevel = Math.abs(boxes[b + 1]! - boxes[a + 1]!) < 0.2 * boxes[a + 3]!
    if (!isLevel) return Number.NaN
    const [left, right] = boxes[b]! > boxes[a]! ? [a, b] : [b, a]
    return boxes[right]! - boxes[left]! - boxes[left + 2]!
  }
  const neighbours = (from: number, step: -1 | 1) => {
    const gaps: number[] = []
    for (let i = from + step; gaps.length < AROUND; i += step) {
      const gap = gapAt(i)
      if (Number.isNaN(gap)) break
      gaps.push(gap)
    }
    return gaps
  }
  const starts = new Set<number>()
  for (let i = 1; i < chars.length; i++) {
    const gap = gapAt(i)
    // Most letters end here. A column is no word's neighbour.
    if (!(gap > LEAST_GAP * boxes[4 * i + 3]!)) continue
    if (!IS_LETTER.test(chars[i - 1]!) || !IS_LETTER.test(chars[i]!)) continue
    const others = [...neighbours(i, -1), ...neighbours(i, 1)]
    if (others.length && gap > TIMES_USUAL * Math.max(...others)) starts.add(i)
  }
  return starts
}
