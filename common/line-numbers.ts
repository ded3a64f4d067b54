// Numbers in the margin that count the lines, as in contracts, pleadings and editions. They stand between a line's last
// word and the next one, where a name or a word may go on.
import { type BoxedText, HYPHEN, isBoxed } from './text-flags'

const NUMBER = /^[1-9]\d{0,3}[A-Z]?$/
/** In heights of the number: it is farther from its line than a word from the next. */
const LEAST_GAP = 0.5
/** In gaps between words. */
const FAR = 1.5
/** In points: numbers below each other begin or end at one place. */
const ALIGNED = 0.5

interface MarginNumber {
  chars: number[]
  value: number
  left: number
  right: number
  /** Whether its line has nothing else. */
  isAlone: boolean
  /** Whether the words of its line are clearly nearer to each other. */
  isFar: boolean
}

/** Quick to look for first: most pages have no lines that begin or end so. */
const AT_LINE_ENDS = /(?:^|\n)\d{1,4}[A-Z]? +\S|\S +\d{1,4}[A-Z]?(?=\s*(?:\n|$))/g

export interface LineNumbers {
  /** The indices of the characters of all that may be such numbers. */
  all: Set<number>
  /** The first characters of those that can't be anything else. */
  starts: Set<number>
}

export function lineNumbersOf(text: BoxedText): LineNumbers {
  if ((text.chars.join('').match(AT_LINE_ENDS)?.length ?? 0) < 2)
    return { all: new Set(), starts: new Set() }
  const lines = linesOf(text)
  const sides = [
    lines.flatMap(words => numberOf(text, words) ?? []),
    lines.flatMap(words => numberOf(text, words.toReversed()) ?? [])
  ]
  const runs = sides.flatMap(longRunsOf)
  const counting = sides.flatMap(side => countingOf(side.filter(({ isAlone }) => !isAlone)))
  return {
    all: new Set([...counting, ...runs].flatMap(({ chars }) => chars)),
    starts: new Set(runs.map(({ chars }) => chars[0]!))
  }
}

/** Often only each fifth line has its number. */
const MOST_STEP = 5

const areAligned = (a: MarginNumber, b: MarginNumber) =>
  Math.abs(a.left - b.left) < ALIGNED || Math.abs(a.right - b.right) < ALIGNED

/** Those that stand below others and count on, which the ends of phone numbers don't. */
const countingOf = (numbers: MarginNumber[]) =>
  numbers.filter((number, i) =>
    numbers.some((other, k) => {
      const steps = (other.value - number.value) / (k - i)
      return k !== i && steps > 0 && steps <= MOST_STEP && areAligned(number, other)
    })
  )

/** Prices may rise as evenly by chance, but not for so long. */
const LONG_RUN = 5

/** Those that count evenly, one below the other. */
function longRunsOf(numbers: MarginNumber[]): MarginNumber[] {
  const runs: MarginNumber[][] = []
  for (const number of numbers) {
    const run = runs.at(-1)
    const [above, first] = [run?.at(-1), run?.at(-2)]
    const step = above ? number.value - above.value : 0
    const isEven = step > 0 && step <= MOST_STEP && (!first || above!.value - first.value === step)
    if (run && isEven && areAligned(number, above!)) run.push(number)
    else runs.push([number])
  }
  // The last digits of phone numbers stand as far from the others as those from each other.
  return runs
    .filter(
      run => run.length >= LONG_RUN && 2 * run.filter(({ isFar }) => isFar).length > run.length
    )
    .flat()
}

/** The words of each line, as the indices of their characters. */
function linesOf(text: BoxedText): number[][][] {
  const lines: number[][][] = [[]]
  let isOpen = false
  for (const [i, char] of text.chars.entries()) {
    const isInk = !!char.trim() && isBoxed(text, i)
    if (isInk && isOpen) lines.at(-1)!.at(-1)!.push(i)
    else if (isInk) lines.at(-1)!.push([i])
    // No line break need follow a hyphen that the engine has found at a line's end.
    const isEnd = char === '\n' || (text.flags[i]! & HYPHEN) !== 0
    if (isEnd) lines.push([])
    isOpen = isInk && !isEnd
  }
  return lines
}

/** The first of these words, if it may be such a number. */
function numberOf(text: BoxedText, [chars, next, third]: number[][]): MarginNumber | null {
  const written = chars?.map(i => text.chars[i]).join('') ?? ''
  if (!NUMBER.test(written)) return null
  const gap = next ? gapBetween(text, chars!, next) : 0
  if (next && gap <= LEAST_GAP) return null
  const [first, last] = [4 * chars![0]!, 4 * chars!.at(-1)!]
  return {
    chars: chars!,
    value: Number.parseInt(written, 10),
    left: text.boxes[first]!,
    right: text.boxes[last]! + text.boxes[last + 2]!,
    isAlone: !next,
    isFar: !!next && (!third || gap > FAR * gapBetween(text, next, third))
  }
}

/** In heights of the first word; either may stand on the left. */
function gapBetween({ boxes }: BoxedText, word: number[], other: number[]): number {
  const [left, right] = word[0]! < other[0]! ? [word, other] : [other, word]
  const [a, b] = [4 * left.at(-1)!, 4 * right[0]!]
  return (boxes[b]! - boxes[a]! - boxes[a + 2]!) / boxes[4 * word[0]! + 3]!
}
