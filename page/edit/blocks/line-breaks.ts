// Tells lines that flow on, as those of a paragraph do, from lines that only stand under each other: an
// address, a price list, the labels of check boxes, a title.
import { markerOf } from '../../../common/list-markers'
import { rightOf } from '../../../common/rects'
import { endsSentence } from '../../../common/text-lines'
import type { BlockLine } from './lines'

/** In ems. */
const MAX_STACK_WIDTH = 20
const ROW_STEP = 1.5
export const MAX_STACK_WORDS = 5
/** Lines with more words than this are prose, whatever comes next. */
export const PROSE_WORDS = 8
/** Running text has more words on a line than this. */
const MAX_LABEL_WORDS = 2
/** How much of the widest line the others of centred running text fill. */
const CENTRED_FILL = 0.8

export const wordsOf = ({ text }: BlockLine) => text.trim().split(/\s+/).length

const PAUSE = /[.!?:;,—–]["”“’)]*\s*$/
const isHyphenated = ({ text }: BlockLine) => /\p{L}[-\u00ad]\s*$/u.test(text)
/** Thai, Chinese and Japanese don't show where a word ends. */
const hasNoSpaces = ({ text }: BlockLine) => /[\u0e00-\u0eff\u1000-\u109f\u2e80-\ud7af]/.test(text)
export const startsItem = ({ text, bullet }: BlockLine) => bullet !== undefined || !!markerOf(text)
/** Whether it starts with a capital, a number or a sign, as a new entry does. */
export const startsAnew = ({ text }: BlockLine) => /^\P{L}*(?:\p{Lu}|$)|^\s*\p{N}/u.test(text)

/** Whether the first word of `line` would have fitted at the end of the line before it. */
export function fitsAfter(
  before: BlockLine,
  line: BlockLine,
  right: number,
  left?: number
): boolean {
  const text = line.text.trim()
  // CJK text has no spaces and may break after any character.
  const [word] = /^[\u2e80-\ud7af]|^\S*/.exec(text)!
  const room = right - rightOf(before) + (left === undefined ? 0 : before.x - left)
  return room >= (line.w * word.length) / text.length + 0.6 * before.size
}

/**
 * For each line whether it flows on from the one before. `isRagged` says that the lines don't share their
 * left edge, and `isCentred` that they share their middle.
 */
export function flowingLines(
  lines: BlockLine[],
  { isRagged, isCentred }: { isRagged: boolean; isCentred: boolean }
): boolean[] {
  const right = Math.max(...lines.map(rightOf))
  const left = isRagged ? Math.min(...lines.map(({ x }) => x)) : undefined
  const isFull = lines.map((line, i) => i > 0 && !fitsAfter(lines[i - 1], line, right, left))
  if (standsAlone(lines, isFull, isCentred)) return lines.map(() => false)
  const isNext = countedLines(lines)
  return lines.map((line, i) => isFull[i] && !lines[i - 1].leads && !isNext[i] && !startsItem(line))
}

/**
 * For each line whether it starts with the next number, as the rows of a form do and the headings in a table of
 * contents: "1 Income", "2 Tax", "2.1 Deductions".
 */
export function countedLines(lines: BlockLine[]): boolean[] {
  let last: string[] | undefined
  return lines.map(({ text }, i) => {
    const number = /^\s*(\d{1,3}(?:\.\d{1,3})*)\.?\s/.exec(text)?.[1]?.split('.')
    const end = number?.length ?? 0
    const isNext =
      !!number &&
      !!last &&
      end <= last.length + 1 &&
      Number(number[end - 1]) === Number(last[end - 1] ?? 0) + 1 &&
      number.slice(0, -1).every((part, k) => part === last![k])
    if (isNext || !i) last = number
    return isNext
  })
}

/** Whether no line flows on. `isFull` tells which lines had no room left on the line before. */
function standsAlone(lines: BlockLine[], isFull: boolean[], isCentred: boolean): boolean {
  const before = lines.slice(0, -1)
  if (before.every(({ text }) => endsSentence(text))) return true
  // Prose pauses at the end of a line by chance, and verse does so each time, or mostly where its lines are known to be
  // texts of their own.
  const paused = before.filter(({ text }) => PAUSE.test(text)).length
  if (before.length > 2 && paused === before.length) return true
  const areApart = lines.every(
    ({ part }, i) => part && (!i || part.flow !== lines[i - 1]!.part?.flow)
  )
  if (areApart && 2 * paused > before.length) return true
  if (before.some(isHyphenated)) return false
  const { size } = lines[0]
  const left = Math.min(...lines.map(({ x }) => x))
  const width = Math.max(...lines.map(rightOf)) - left
  const fills = (part: number) => lines.filter(({ w }) => w > part * width).length
  // A title of two lines, or lines of any length below each other.
  if (isCentred && before.length < 2) return wordsOf(lines[0]!) < PROSE_WORDS
  if (isCentred) return fills(CENTRED_FILL) < before.length
  const isNarrow = width < MAX_STACK_WIDTH * size
  const full = lines.flatMap((line, i) => (isFull[i] ? { line, last: lines[i - 1]! } : []))
  const startAnew = full.every(({ line }) => startsAnew(line))
  if (isNarrow && startAnew && lines.every(line => wordsOf(line) <= MAX_STACK_WORDS)) return true
  // The lines of a paragraph take what they have room for; these mostly don't.
  const loose = before.length - full.length
  const isPaused = full.every(({ last }) => PAUSE.test(last.text)) || fills(0.5) === 1
  if (startAnew && (loose > full.length || (loose === full.length && isPaused))) return true
  const areInRows = isNarrow && lines.every(({ inRow }) => inRow)
  if (areInRows && loose && loose >= full.length) return true
  // The rows of a table are further apart than the lines of text.
  const areRows = lines.every((line, i) => !i || line.base - lines[i - 1].base > ROW_STEP * size)
  if (areInRows && areRows && lines.every(line => wordsOf(line) <= MAX_STACK_WORDS)) return true
  if (lines.some(hasNoSpaces)) return false
  // The short last line of a list item tells nothing.
  const endsItem = (i: number) =>
    isFull[i] && !isFull[i + 1] && wordsOf(lines[i - 1]!) >= MAX_STACK_WORDS
  const counts = before.flatMap((line, i) => (endsItem(i) ? [] : wordsOf(line)))
  counts.sort((a, b) => a - b)
  return counts[(counts.length - 1) >> 1]! <= MAX_LABEL_WORDS
}
