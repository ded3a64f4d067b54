// Which way the characters of a line run. In a line with Hebrew or Arabic, numbers and Latin words run to the right and
// all else to the left (UAX #9), so where a drag begins and ends on the page doesn't say by itself what lies between.
import { HAS_BOX } from '../../../common/text-flags'
import type { PageText } from '../../../engine/types'

/** Hebrew, Arabic and their neighbours, except for the digits that most of them share (bidi classes AN and EN). */
const RIGHT_TO_LEFT = /[\u0590-\u065f\u066d-\u06ef\u06fa-\u08ff\ufb1d-\ufdff\ufe70-\ufefe]/

export const runsLeft = (char: string) => RIGHT_TO_LEFT.test(char)

/** Characters that follow each other in one direction. */
export interface TextRun {
  start: number
  end: number
  leftwards: boolean
  /** The line around it runs the other way. */
  isEmbedded: boolean
}

/** Of letters and digits 1 or -1; other signs go with those around them. */
const stepOf = (char: string) => (runsLeft(char) ? -1 : /[\p{L}\p{N}]/u.test(char) ? 1 : 0)

/** In heights of a character, from the middle of one to that of the next. */
const COLUMN_GAP = 2

const isBreak = (char: string) => char === '\n' || char === '\r'

/** Null in lines that run to the right alone. */
export function runAt(text: PageText, index: number): TextRun | null {
  const { chars, flags, n } = text
  let [start, end] = [index, index]
  while (start > 0 && !isBreak(chars[start - 1]!)) start--
  while (end < n && !isBreak(chars[end]!)) end++
  if (!chars.slice(start, end).some(runsLeft)) return null
  const runs: { start: number; end: number; step: number; place: number }[] = []
  let last = 0
  for (let i = start; i < end; i++) {
    if (!(flags[i]! & HAS_BOX)) continue
    const place = placeOf(text, i)
    const run = runs.at(-1)
    const own = stepOf(chars[i]!)
    const way = run ? Math.sign(place - last) : 0
    // Marks, and the letters of a ligature, have one place.
    const isWithin = run && (!way || /\p{M}/u.test(chars[i]!))
    const goesOn = run && way === (run.step || own || way) && (!own || own === way)
    if (isWithin || (goesOn && Math.abs(place - last) < COLUMN_GAP * heightOf(text, i))) {
      run.end = i + 1
      run.step ||= own
    } else runs.push({ start: i, end: i + 1, step: own, place })
    if (!isWithin) last = place
  }
  const run = runs.find(run => run.start <= index && index < run.end)
  if (!run) return null
  const [first, final] = [runs[0]!, runs.at(-1)!]
  const step = first === final ? first.step : Math.sign(final.place - first.place)
  return {
    start: run.start,
    end: run.end,
    leftwards: (run.step || step) < 0,
    isEmbedded: !!run.step && run.step !== step
  }
}

const heightOf = ({ boxes, heights }: PageText, i: number) => heights?.[i] || boxes[4 * i + 3]!

/** Of a character's middle, along its line. */
function placeOf({ boxes, angles }: PageText, i: number): number {
  const at = 4 * i
  const angle = angles?.[i] ?? 0
  const [x, y] = [boxes[at]! + boxes[at + 2]! / 2, boxes[at + 1]! + boxes[at + 3]! / 2]
  return x * Math.cos(angle) + y * Math.sin(angle)
}
