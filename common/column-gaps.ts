// Tells the blanks between two columns from those between two words.
import { median } from './median'
import { GENERATED, HAS_BOX, HYPHEN } from './text-flags'

/** The characters of a page as they are read, with their boxes. */
export interface BoxedText {
  chars: string[]
  /** x, y, w, h of each. */
  boxes: Float32Array
  /** The bits of text-flags.ts. */
  flags: Uint8Array
  /** The direction of each character's line, clockwise in radians. */
  angles?: Float32Array
}

/** In parts of the line's height: no blank between two words is as wide. */
const COLUMN_GAP = 0.9
/** Some scans were recognized by programs whose words end short of their ink: there, all blanks are wide. */
const TIMES_USUAL = 1.5
/** Fewer blanks don't tell what is usual. */
const LEAST_BLANKS = 10

export const isBoxed = ({ flags }: BoxedText, i: number) => ((flags[i] ?? 0) & HAS_BOX) !== 0

export const isGenerated = ({ flags }: BoxedText, i: number) => ((flags[i] ?? 0) & GENERATED) !== 0

/** Whether a blank lies between two columns of a table. */
export function partsColumns(text: BoxedText, i: number): boolean {
  const { chars, boxes } = text
  if (!/[ \u00a0]/.test(chars[i]!)) return false
  let [before, after] = [i - 1, i + 1]
  while (chars[before] === ' ') before--
  while (chars[after] === ' ') after++
  if (!isBoxed(text, before) || !isBoxed(text, after)) return false
  const [x1, y1, w1, h1] = boxes.subarray(4 * before) as unknown as number[]
  const [x2, y2, w2, h2] = boxes.subarray(4 * after) as unknown as number[]
  const across = Math.max(x2! - x1! - w1!, x1! - x2! - w2!)
  const down = Math.max(y2! - y1! - h1!, y1! - y2! - h2!)
  const gap = columnGap(text)
  return across > gap * h1! || down > gap * w1!
}

const gaps = new WeakMap<BoxedText, number>()

/** From how many heights of its line a blank of this page is one between columns. */
function columnGap(text: BoxedText): number {
  const known = gaps.get(text)
  if (known) return known
  const { chars, boxes } = text
  const usual: number[] = []
  for (let i = 1; i < chars.length - 1; i++) {
    if (chars[i] !== ' ' || isGenerated(text, i)) continue
    if (!isBoxed(text, i - 1) || !isBoxed(text, i + 1)) continue
    const [x, w, h] = [boxes[4 * i - 4]!, boxes[4 * i - 2]!, boxes[4 * i - 1]!]
    const gap = (boxes[4 * i + 4]! - x - w) / h
    if (gap > 0 && gap < COLUMN_GAP) usual.push(gap)
  }
  const isKnown = usual.length >= LEAST_BLANKS
  const gap = isKnown ? Math.max(COLUMN_GAP, TIMES_USUAL * median(usual)!) : COLUMN_GAP
  gaps.set(text, gap)
  return gap
}

/**
 * Whether a line of few words is stretched to the margins of its paragraph: it begins and ends where the next line does,
 * above or below, its gaps are equally wide, and words of those lines stand across them. Between columns all is clear.
 */
export function isStretched(text: BoxedText, i: number): boolean {
  const { boxes } = text
  const line = lineAround(text, i)
  if (line.length < 2) return false
  const leftOf = (at: number) => boxes[4 * at]!
  const rightOf = (at: number) => boxes[4 * at]! + boxes[4 * at + 2]!
  const height = boxes[4 * line[0]! + 3]!
  const areNear = (a: number, b: number) => Math.abs(a - b) < MARGIN * height
  const beside = [lineAround(text, line[0]! - 1), lineAround(text, nextBoxed(text, line.at(-1)!))]
  const near = beside.filter(
    other =>
      other.length > 1 && other[0] !== line[0] && areNear(leftOf(other[0]!), leftOf(line[0]!))
  )
  const gaps = gapsIn(text, line)
  const widths = gaps.map(([from, to]) => to - from)
  /** What the gap has in common with those of the other lines. */
  const clearOf = (gap: Gap): Gap[] =>
    near.reduce<Gap[]>(
      (clear, other) => {
        const end: Gap = [rightOf(other.at(-1)!), Number.POSITIVE_INFINITY]
        const beside = [...gapsIn(text, other), end]
        return clear.flatMap(([from, to]) =>
          beside.map(([left, right]): Gap => [Math.max(from, left), Math.min(to, right)])
        )
      },
      [gap]
    )
  const isColumnGap = ([from, to]: Gap) => to - from > CLEAR * height
  return (
    gaps.length > 0 &&
    Math.max(...widths) - Math.min(...widths) < SAME_GAP * height &&
    near.some(other => areNear(rightOf(other.at(-1)!), rightOf(line.at(-1)!))) &&
    !gaps.flatMap(clearOf).some(isColumnGap)
  )
}

/** In parts of the line's narrowest blank: the others of a stretched line are no wider. */
const WIDER = 1.5

/** Whether the other blanks of the line are about as wide. */
export function isUsualInLine(text: BoxedText, i: number): boolean {
  const line = lineAround(text, i)
  const widths = gapsIn(text, line).map(([from, to]) => to - from)
  const [left, right] = [line.findLast(at => at < i), line.find(at => at > i)]
  if (left === undefined || right === undefined) return true
  const own = text.boxes[4 * right]! - text.boxes[4 * left]! - text.boxes[4 * left + 2]!
  return own < WIDER * Math.min(...widths)
}

type Gap = readonly [from: number, to: number]

/** Between the words of a line. */
const gapsIn = ({ boxes }: BoxedText, inked: number[]): Gap[] =>
  inked
    .slice(1)
    .flatMap((at, n) =>
      at > inked[n]! + 1
        ? [[boxes[4 * inked[n]!]! + boxes[4 * inked[n]! + 2]!, boxes[4 * at]!] as const]
        : []
    )

/** In heights of a line: the blanks of a stretched line differ by no more. */
const SAME_GAP = 0.15
/** In the same measure: punctuation may stand out so far. */
const MARGIN = 0.3
/** In the same measure: more room than two words have between them stays clear between two columns. */
const CLEAR = 0.4

function nextBoxed(text: BoxedText, i: number): number {
  let next = i + 1
  while (next < text.chars.length && !(text.chars[next]!.trim() && isBoxed(text, next))) next++
  return next < text.chars.length ? next : -1
}

/** The characters with ink of the line that this one stands in, or ends. */
function lineAround(text: BoxedText, i: number): number[] {
  const { chars, flags } = text
  /** A hyphen at a line's end reads as a blank, and no line break need follow it. */
  const endsLine = (at: number) => chars[at] === '\n' || (flags[at]! & HYPHEN) !== 0
  let end = i
  while (end >= 0 && !isBoxed(text, end)) end--
  if (end < 0) return []
  let start = end
  while (start > 0 && !endsLine(start - 1)) start--
  while (end + 1 < chars.length && !endsLine(end) && chars[end + 1] !== '\n') end++
  return Array.from({ length: Math.max(0, end - start + 1) }, (_, n) => start + n).filter(
    at => chars[at]!.trim() && isBoxed(text, at)
  )
}
