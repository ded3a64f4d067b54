// Numbers in the margin that count the lines, as in contracts, pleadings and editions. They stand between a line's last
// word and the next one, where a name or a word may go on.
import { type BoxedText, isBoxed } from './column-gaps'
import { HYPHEN } from './text-flags'

const NUMBER = /^[1-9]\d{0,3}[A-Z]?$/
/** In heights of the number: it is farther from its line than a word from the next. */
const LEAST_GAP = 0.5
/** In points: numbers below each other begin or end at one place. */
const ALIGNED = 0.5

interface MarginNumber {
  chars: number[]
  value: number
  left: number
  right: number
}

/** Quick to look for first: most pages have no lines that begin or end so. */
const AT_LINE_ENDS = /(?:^|\n)\d{1,4}[A-Z]? +\S|\S +\d{1,4}[A-Z]?(?=\s*(?:\n|$))/g

/** The indices of the characters of such numbers. */
export function lineNumbersOf(text: BoxedText): Set<number> {
  if ((text.chars.join('').match(AT_LINE_ENDS)?.length ?? 0) < 2) return new Set()
  const [before, behind]: MarginNumber[][] = [[], []]
  for (const words of linesOf(text)) {
    if (words.length < 2) continue
    const [first, second] = words
    const [last, other] = [words.at(-1)!, words.at(-2)!]
    const start = numberOf(text, first!)
    if (start && isApart(text, first!.at(-1)!, second![0]!)) before.push(start)
    const end = numberOf(text, last)
    if (end && isApart(text, other.at(-1)!, last[0]!)) behind.push(end)
  }
  return new Set([...countingOf(before), ...countingOf(behind)].flatMap(({ chars }) => chars))
}

/** Often only each fifth line has its number. */
const MOST_STEP = 5

/** Those that stand below others and count on, which the ends of phone numbers don't. */
const countingOf = (numbers: MarginNumber[]) =>
  numbers.filter((number, i) =>
    numbers.some((other, k) => {
      const steps = (other.value - number.value) / (k - i)
      const isBelow = k !== i && steps > 0 && steps <= MOST_STEP
      const isAligned = (side: 'left' | 'right') => Math.abs(other[side] - number[side]) < ALIGNED
      return isBelow && (isAligned('left') || isAligned('right'))
    })
  )

/** The words of each line, as the indices of their characters. */
function linesOf(text: BoxedText): number[][][] {
  const lines: number[][][] = [[]]
  let isOpen = false
  for (const [i, char] of text.chars.entries()) {
    if (char === '\n') lines.push([])
    const isInk = !!char.trim() && isBoxed(text, i)
    if (isInk && isOpen) lines.at(-1)!.at(-1)!.push(i)
    else if (isInk) lines.at(-1)!.push([i])
    isOpen = isInk && !(text.flags[i]! & HYPHEN)
  }
  return lines
}

function numberOf({ chars, boxes }: BoxedText, word: number[]): MarginNumber | null {
  const written = word.map(i => chars[i]).join('')
  if (!NUMBER.test(written)) return null
  const [first, last] = [4 * word[0]!, 4 * word.at(-1)!]
  return {
    chars: word,
    value: Number.parseInt(written, 10),
    left: boxes[first]!,
    right: boxes[last]! + boxes[last + 2]!
  }
}

const isApart = ({ boxes }: BoxedText, a: number, b: number) =>
  boxes[4 * b]! - boxes[4 * a]! - boxes[4 * a + 2]! > LEAST_GAP * boxes[4 * b + 3]!
