// Finds what goes on from one page to the next, in the last lines of the one and the first lines of the other.
import { personalDataIn } from '../../../common/personal-data'
import type { TextPart } from '../../../common/text-parts'
import { jointsFor, matchedRanges, readingsOf } from '../../../common/text-readings'
import type { PageText } from '../../../engine/types'
import type { TextRange } from '../../core/document/text-geometry'
import { matchesIn } from './page-matches'
import type { RedactSearch } from './patterns'

/** So many lines at a page's end, and at its beginning, may repeat on each page or go on. */
const MOST_LINES = 4
const PAGE_NUMBER = /^[^\p{L}\d]*(?:\p{L}+\.? )?\d{1,4}(?: ?\/ ?\d+| \p{L}+ \d+)?[^\p{L}\d]*$/u

/** In points. */
const SAME_PLACE = 3

interface Line {
  range: TextRange
  text: string
  /** Of its first character. */
  y: number
}

function linesOf({ chars, boxes }: PageText): Line[] {
  const lines: Line[] = []
  let start = 0
  for (let i = 0; i <= chars.length; i++) {
    if (i < chars.length && chars[i] !== '\n') continue
    const text = chars.slice(start, i).join('').trim()
    if (text) lines.push({ range: [start, i], text, y: boxes[4 * start + 1]! })
    start = i + 1
  }
  return lines
}

const withoutDigits = ({ text }: Line) => text.replace(/\d+/g, '0')

/** The lines that stand in the same place of the other page, too, and page numbers, are no part of the text. */
function withoutRepeats(lines: Line[], others: Line[]): Line[] {
  const isRepeated = (line: Line) =>
    others.some(
      other =>
        Math.abs(other.y - line.y) < SAME_PLACE && withoutDigits(other) === withoutDigits(line)
    )
  return lines.filter(line => !isRepeated(line) && !PAGE_NUMBER.test(line.text))
}

interface PageEnd {
  text: PageText
  parts: TextPart[]
}

/** What belongs together within a range of the page's text, for a text that has this range at another place. */
function partsWithin(parts: TextPart[], [from, to]: TextRange, at: number): TextPart[] {
  const moved = ([start, end]: TextRange): TextRange[] =>
    start < to && end > from
      ? [[Math.max(start, from) - from + at, Math.min(end, to) - from + at]]
      : []
  return parts.flatMap(part => {
    const lines = part.lines.map(line => ({ ...line, ranges: line.ranges.flatMap(moved) }))
    const own = lines.filter(({ ranges }) => ranges.length)
    return own.length ? { ...part, lines: own } : []
  })
}

/** The matches that begin on a page and end on the next one, by their ranges on both. */
export function matchPageBreak(
  search: RedactSearch,
  { text: before, parts: partsBefore }: PageEnd,
  { text: after, parts: partsAfter }: PageEnd
): { before: TextRange[]; after: TextRange[] } {
  const [above, below] = [linesOf(before), linesOf(after)]
  const ends = withoutRepeats(above.slice(-MOST_LINES), below.slice(-MOST_LINES))
  const starts = withoutRepeats(below.slice(0, MOST_LINES), above.slice(0, MOST_LINES))
  const none = { before: [], after: [] }
  if (!ends.length || !starts.length) return none
  const [from, to] = [ends[0]!.range[0], ends.at(-1)!.range[1]]
  const [next, end] = [starts[0]!.range[0], starts.at(-1)!.range[1]]
  const boxes = new Float32Array(4 * (to - from + 1 + end - next))
  boxes.set(before.boxes.subarray(4 * from, 4 * to))
  const split = to - from + 1
  boxes.set(after.boxes.subarray(4 * next, 4 * end), 4 * split)
  // As if it went on below.
  for (let i = split; i < boxes.length / 4; i++) boxes[4 * i + 1]! += before.boxes[4 * to - 3]!
  const joined = {
    chars: [...before.chars.slice(from, to), '\n', ...after.chars.slice(next, end)],
    boxes,
    flags: Uint8Array.from([
      ...before.flags.subarray(from, to),
      0,
      ...after.flags.subarray(next, end)
    ])
  }
  const parts = [
    ...partsWithin(partsBefore, [from, to], 0),
    ...partsWithin(partsAfter, [next, end], split)
  ]
  const texts = search.expressions.length
    ? readingsOf(joined, parts, false, jointsFor(search.lines))
    : []
  const columns = search.kinds.length ? readingsOf(joined, parts, true) : []
  const matches = [
    ...matchesIn(
      texts.map(({ text }) => text),
      search.expressions
    ),
    ...columns.map(({ text }) => personalDataIn(text, search.kinds))
  ]
  const across = matchedRanges([...texts, ...columns], matches, joined.chars).filter(
    ([start, end]) => start < split - 1 && end > split
  )
  return {
    before: across.map(([start]) => [start + from, to]),
    after: across.map(([, end]) => [next, end - split + next])
  }
}
