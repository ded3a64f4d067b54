// Tells in which lines a word goes on from the line before. A narrow cell breaks its lines anywhere, also in the middle
// of a word.
import { groupBy } from './group-by'
import { median } from './median'
import type { BoxedText } from './text-flags'
import { JOINING_WORDS } from './text-lines'
import type { Range, TextPart } from './text-parts'

/** A line of a cell or a paragraph. */
export interface ReadLine {
  ranges: Range[]
  /** The line before it was full, so a word may go on. */
  isBroken: boolean
}

interface Line {
  ranges: Range[]
  text: string
  w: number
  /** The width of its first character. */
  first: number
  height: number
}

/** Where words keep together, not so many lines of a column are full by chance, nor such a part of them. */
const FEWEST_FULL = 4
const MOST_ARE = 0.75

/** The lines of each part. */
export function linesOfParts(text: BoxedText, parts: TextPart[]): ReadLine[][] {
  /** Only the cells of a column tell how wide it is. */
  const columns = groupBy<TextPart, unknown>(parts, part =>
    part.cell ? `${part.cell.table} ${part.cell.column}` : part
  )
  return [...columns.values()].flatMap(column => {
    const cells = column.map(({ cell, lines }) => ({
      isCell: !!cell,
      lines: lines.map(line => lineOf(text, line))
    }))
    const all = cells.flatMap(({ lines }) => lines)
    const height = median(all.map(line => line.height)) ?? 0
    // A heading is no line of the column.
    const widest = Math.max(
      ...all.filter(line => Math.abs(line.height - height) <= 0.15 * height).map(({ w }) => w)
    )
    const isFull = (above: Line, line: Line) => above.w + line.first > widest - 0.1 * height
    const joints = cells.flatMap(({ isCell, lines }) =>
      isCell ? lines.slice(1).map((line, i) => isFull(lines[i]!, line)) : []
    )
    const full = joints.filter(Boolean).length
    const breaksAnywhere = full >= FEWEST_FULL && full >= MOST_ARE * joints.length
    return cells.map(({ isCell, lines }, k) =>
      lines.map((line, i) => {
        const above = lines[i - 1]
        const known = column[k]!.lines[i]!.isBroken
        const isBroken =
          known ??
          (!!above &&
            (isCell || isOneWord(above) || breaksAddress(above, line)) &&
            isFull(above, line) &&
            !beginsAnew(above, line) &&
            (mayGoOn(above, line, lines.at(-1)!) ||
              (breaksAnywhere && /\p{L}$/u.test(above.text) && /^\p{L}/u.test(line.text))))
        return { ranges: line.ranges, isBroken }
      })
    )
  })
}

function lineOf(text: BoxedText, { ranges, w, h }: TextPart['lines'][number]): Line {
  const shown = ranges.map(range => text.chars.slice(...range).join('')).join(' ')
  return {
    ranges,
    text: shown.trim(),
    w,
    first: text.boxes[4 * (ranges[0]?.[0] ?? 0) + 2]!,
    height: h
  }
}

/** Behind the "@" of an address a dot must follow. */
const CUT_ADDRESS = /\w@[\w-]*\s*$/

/** At a line's end, which may break it anywhere. */
const ADDRESS = /(?:\w@|:\/\/|www\.)\S*$/

/** In a narrow box, a word breaks that is wider than it. */
const isOneWord = ({ text }: Line) => /^\p{L}\S{3,}$/u.test(text)

/** Whether the second line may go on with an address, whose beginning has the first one to itself. */
const breaksAddress = (line: Line, below: Line) =>
  ADDRESS.test(line.text) || (/^[\p{Ll}\d._+-]+$/u.test(line.text) && /^\S*@/.test(below.text))

/** Where a whole address ends. */
const DOMAIN = /^(?:com|org|net|edu|gov|info|biz|example|[a-z]{2})$/i

/** "j.p.me/yer@mail.example" and "ada@mail.co/lumbia.example" go on, but another address begins anew. */
function isRestOfAddress(line: Line, below: Line): boolean {
  const hasName = /^[^\s@]+@/.test(below.text)
  return /@\S*$/.test(line.text)
    ? !hasName && /^(?!www\.)[a-z\d-]+\.[a-z]/i.test(below.text)
    : hasName && !/(?:\/\/|www\.)\S*$/.test(line.text)
}

function endsAddress(line: Line, below: Line): boolean {
  if (isRestOfAddress(line, below)) return false
  const end = /\.([a-z]{2,})$(?<=\S[@.]\S*\.[a-z]+)/i.exec(line.text)?.[1]
  const start = /^[a-z]*/i.exec(below.text)![0]
  return !!end && DOMAIN.test(end) && !DOMAIN.test(end + start)
}

/** Where the sentence goes on, an address has ended. It may have begun in a line further above. */
const [OF_ADDRESS, JOINS] = [/[./=@_]\S*$/, new RegExp(`^(?:${JOINING_WORDS})(?:\\s|$)`)]

/** No word goes on with a capital behind a small letter. Behind half an address, it is an "l" that was misread. */
const beginsAnew = (line: Line, below: Line) =>
  endsAddress(line, below) ||
  (OF_ADDRESS.test(line.text) && JOINS.test(below.text)) ||
  (/[\p{Ll}.]$/u.test(line.text) && /^\p{Lu}/u.test(below.text) && !CUT_ADDRESS.test(line.text))

/** A word that is too long for its cell mostly has the line to itself. */
function mayGoOn(line: Line, below: Line, lastOfCell: Line): boolean {
  const end = /\S*$/.exec(line.text)![0]
  const start = /^\S*/.exec(below.text)![0]
  // Two numbers of a kind may stand under each other. One that was broken ends with a shorter part.
  if (/^\d+$/.test(end) && /^\d+$/.test(start) && end.length === start.length)
    return lastOfCell.text.length < start.length
  // No column is too narrow for a short one.
  if (end === line.text && /^\d{1,4}$/.test(end) && /^\d/.test(start)) return false
  // An amount and its currency.
  if (/\d$/.test(end) && /^\p{Sc}$/u.test(below.text)) return true
  if (/[,;!?)}\]>]$/.test(end)) return false
  // An address fills most of its line, or goes on with a part that is no word.
  const isAddress = 2 * end.length > line.text.length || /[./@]\w/.test(start)
  return end === line.text || (isAddress && ADDRESS.test(end))
}
