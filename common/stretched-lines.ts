// Lines of few words that are stretched to their margins look like the rows of a table. But their gaps are equally wide
// between words of any length, which no columns are.
import { type BoxedText, HYPHEN, isBoxed } from './text-flags'

/** Fewer gaps may be alike by chance. */
const FEWEST_GAPS = 4
/** In heights of a line: by how much the gaps may differ, and the words must. */
const [SAME, DIFFERENT] = [0.05, 1]

/** The blanks between the words of such lines. */
export function blanksOfStretchedLines(page: BoxedText): Set<number> {
  const { chars, boxes, flags } = page
  const found = new Set<number>()
  const isInk = (i: number) => !!chars[i]?.trim() && isBoxed(page, i)
  for (let start = 0, end = 0; start < chars.length; start = end + 1) {
    end = start
    while (end < chars.length && chars[end] !== '\n' && !(flags[end]! & HYPHEN)) end++
    const words: { from: number; to: number; left: number; right: number }[] = []
    for (let i = start; i < end; i++) {
      if (!isInk(i)) continue
      const from = i
      while (i + 1 < end && isInk(i + 1)) i++
      words.push({
        from,
        to: i + 1,
        left: boxes[4 * from]!,
        right: boxes[4 * i]! + boxes[4 * i + 2]!
      })
    }
    if (words.length <= FEWEST_GAPS) continue
    const height = boxes[4 * words[0]!.from + 3]!
    const spread = (sizes: number[]) => (Math.max(...sizes) - Math.min(...sizes)) / height
    const gaps = words.slice(1).map(({ left }, i) => left - words[i]!.right)
    const areEven = Math.min(...gaps) > 0 && spread(gaps) < SAME
    if (areEven && spread(words.map(({ left, right }) => right - left)) > DIFFERENT)
      for (let i = start; i < end; i++) if (!isInk(i)) found.add(i)
  }
  return found
}
