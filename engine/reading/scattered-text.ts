// Slanted text whose letters are drawn one by one: PDFium reads it by rows, across its lines, and no word is left of it.
import { HAS_BOX } from '../../common/text-flags'
import type { PageText } from '../types'

/** Of the sine of twice the angle: level and upright text is read in order. */
const SLANTED = 0.1
/** In lengths of a character: the next letter of a word isn't farther away, nor behind. */
const FARTHEST = 4
/** Kerning and marks make few such steps. */
const MOST_STEPS = 0.3
const FEWEST = 8

/** How many slanted characters don't follow each other. */
export function countScattered({ n, chars, boxes, flags, angles }: PageText): number {
  if (!angles) return 0
  let [slanted, steps, last] = [0, 0, -1]
  for (let i = 0; i < n; i++) {
    const angle = angles[i]
    if (!(flags[i] & HAS_BOX) || !chars[i].trim() || Math.abs(Math.sin(2 * angle)) < SLANTED)
      continue
    if (last >= 0 && last === i - 1 && angles[last] === angle) {
      const [x, y] = [0, 1].map(
        side =>
          boxes[4 * i + side] +
          boxes[4 * i + side + 2] / 2 -
          boxes[4 * last + side] -
          boxes[4 * last + side + 2] / 2
      )
      const ahead = x * Math.cos(angle) + y * Math.sin(angle)
      const size = Math.max(boxes[4 * i + 2], boxes[4 * i + 3])
      slanted++
      if (ahead < 0 || ahead > FARTHEST * size) steps++
    }
    last = i
  }
  return slanted >= FEWEST && steps > MOST_STEPS * slanted ? steps : 0
}
