// Columns that stand so close to each other that their gaps might be those between words, where the file has no spaces.
import { closeCells } from './close-cells'
import { behindDots } from './contents'
import { inCells, type Jump } from './jumps'
import type { TextLine } from './model'

/** In ems: the space between two words, and the narrowest gap between two columns. */
const [SPACE, NARROWEST_GAP] = [0.3, 0.4]

/** Tells the cells of such lines. */
export const narrowJump = (lines: TextLine[]): NonNullable<Jump> => ({
  least: Number.POSITIVE_INFINITY,
  ...closeCells(
    lines.flatMap(({ phrases }) => phrases),
    SPACE,
    NARROWEST_GAP
  )
})

/** The lines from top to bottom, with their cells parted at such gaps, too. */
export function withNarrowColumns(lines: TextLine[]): TextLine[] {
  const jump = narrowJump(lines)
  const mayPart = (line: TextLine) =>
    behindDots(line).length > 0 ||
    line.phrases.some(({ words }) => words.some(word => jump.firsts!.has(word)))
  return lines.map(line => (mayPart(line) ? inCells(line, jump) : line))
}
