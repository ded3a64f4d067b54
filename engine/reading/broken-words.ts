// Search hits in words that a narrow table cell has broken: a line that is full goes on in the next one.
import type { CellLine } from '../../common/table-cells'

/** Shorter words fit into every cell. */
const SHORTEST = 6

/** Finds the typed word with blanks and line ends between its letters; null for words that no cell breaks. */
export function brokenPattern(
  typed: string,
  matchCase: boolean,
  wholeWords: boolean
): RegExp | null {
  const letters = [...typed.trim()]
  if (letters.length < SHORTEST || /\s/.test(typed.trim())) return null
  const source = letters.map(letter => letter.replace(/[\\^$.*+?()[\]{}|/]/, '\\$&')).join('\\s*')
  const [before, after] = wholeWords ? ['(?<![\\p{L}\\p{N}])', '(?![\\p{L}\\p{N}])'] : ['', '']
  return new RegExp(before + source + after, matchCase ? 'gu' : 'giu')
}

/**
 * Of the pattern's matches, those that are broken only where a cell's line was full. `charAt` tells which
 * character a place in the text is.
 */
export function brokenMatches(
  text: string,
  pattern: RegExp,
  charAt: (at: number) => number,
  readCells: () => CellLine[][]
): [from: number, to: number][] {
  const found = [...text.matchAll(pattern)].filter(({ 0: match }) => /[\r\n]/.test(match))
  if (!found.length) return []
  const goesOn = new Map<number, number>()
  for (const lines of readCells())
    for (const [i, { start, isBroken }] of lines.entries())
      if (isBroken) goesOn.set(lines[i - 1].end, start)
  return found.flatMap(({ 0: match, index }): [number, number][] => {
    const isInCell = Array.from(match.matchAll(/\s+/g)).every(
      gap => goesOn.get(charAt(index + gap.index)) === charAt(index + gap.index + gap[0].length)
    )
    return isInCell ? [[index, index + match.length]] : []
  })
}
