// Columns that only blanks make, as in the reports of old programs: those before an entry give way when others grow.
import type { OldLine } from './old-text'
import type { Piece } from './pieces'

/** Fewer blanks in a row may stand behind any sentence. */
const FEWEST = 3
/** In points. Some fonts give their blank no width, and no number of those fills a gap. */
const LEAST_WIDTH = 0.1
/** With its sign or unit. */
export const isAmount = (text: string): boolean =>
  /^[^\p{L}]*\d[^\p{L}]*(?:\p{L}{1,3}\s*)?$/u.test(text)

const sum = (values: number[]) => values.reduce((a, b) => a + b, 0)

/** A changed line with as many blanks as keep its entries in their columns, as far as there are any. */
export function withFittingBlanks(pieces: Piece[], widths: number[], line: OldLine): Piece[] {
  const runs: [start: number, end: number][] = []
  const from = pieces.findIndex(({ text }) => text !== ' ')
  for (const [i, { text }] of pieces.entries())
    if (text === ' ' && i > from && i < pieces.length - 1) {
      if (runs.at(-1)?.[1] === i) runs.at(-1)![1]++
      else runs.push([i, i + 1])
    }
  const gaps = runs.filter(([start, end]) => end - start > 1 && widths[start]! > LEAST_WIDTH)
  if (!gaps.some(([start, end]) => end - start >= FEWEST)) return pieces
  const isOld = ({ kept, owner }: Piece) => kept && owner.line === line
  const set = pieces.slice(0, gaps[0]![0])
  let x = line.left + sum(widths.slice(from, gaps[0]![0]))
  for (const [i, [start, end]] of gaps.entries()) {
    const to = gaps[i + 1]?.[0] ?? pieces.length
    const entry = pieces.slice(end, to)
    const width = sum(widths.slice(end, to))
    const blanks = pieces.slice(start, end)
    const [before, behind] = [blanks.at(-1)!, pieces[to]]
    let count = blanks.length
    if (isOld(before) && (!behind || isOld(behind))) {
      // Amounts are flush right.
      const place = isAmount(entry.map(({ text }) => text).join(''))
        ? (behind?.owner.x ?? line.right) - width
        : before.owner.x + before.owner.w
      count = Math.max(1, Math.round((place - x) / widths[start]!))
    }
    const more = Math.max(0, count - blanks.length)
    const added = Array.from({ length: more }, () => ({ ...before, intact: false }))
    set.push(...added, ...blanks.slice(Math.max(0, blanks.length - count)), ...entry)
    x += count * widths[start]! + width
  }
  return set
}
