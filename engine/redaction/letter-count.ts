// Where the ink of a word is to be cut, when a text layer tells which of its characters are marked. The layer's own
// places are those of another font, and may be a letter off; so the letters of the ink are counted.

export interface Span {
  left: number
  right: number
}

/** A word of the text layer at which a mark begins or ends. */
export interface CutWord {
  chars: string[]
  /** How many of them lie before that end of the mark. */
  at: number
  /** Where the layer has the gaps before the word and behind it, in pixels. Many layers place words too short. */
  from: Span
  to: Span
}

/** How wide the ink of characters is, beside that of a digit. */
const WIDTHS: [RegExp, number][] = [
  [/[.,:;'’!|·]/, 0.25],
  [/[ijlI]/, 0.4],
  [/[ftr()[\]{}/\\"\-–]/, 0.65],
  [/[mwMW@%—]/, 1.6],
  [/\p{Lu}/u, 1.25],
  [/[\u3000-\u9fff\uac00-\ud7af]/, 1.8]
]
const widthOf = (char: string) => WIDTHS.find(([chars]) => chars.test(char))?.[1] ?? 1
/** The gap between two letters, in the same measure. */
const GAP = 0.15

/** What it costs if letters touch, or if one falls apart; and by how much a cut may be worse than the best one. */
const TOUCHING = 0.35
const BROKEN = 0.5
/** The same of a sign that recognition has seen where none is printed. */
const UNPRINTED = 0.4
const IS_SIGN = /[^\p{L}\p{N}]/u
const NEARLY = 0.2
/** What a character costs at most in ink that fits, and how much more doubt there is beyond that. */
const FITS_WELL = 0.1
const DOUBT = 2.5
const MOST_TOUCHING = 12
const MOST_PARTS = 3

/**
 * Where the ink may have to be cut, from left to right, when it comes in spans that no gap divides and that mostly are
 * one letter each: one place, if the letters can be told. There are more if
 * they touch or fall apart so that the count leaves a doubt.
 */
export function cutsOf(ink: Span[], { chars, at, from, to }: CutWord): number[] {
  // The text layer has a word where the picture shows none: it counts as a whole.
  if (!ink.length) return [from.left, to.right]
  const widths = chars.map(widthOf)
  const sums = [0]
  for (const width of widths) sums.push(sums.at(-1)! + width + GAP)
  const whole = ink.at(-1)!.right - ink[0].left
  const unit = whole / (sums.at(-1)! - GAP)
  /** How badly the ink from one span to another fits these characters. */
  const misfit = (start: number, stop: number, first: number, end: number) => {
    const width = (ink[stop - 1].right - ink[start].left) / unit
    const expected = sums[end] - sums[first] - GAP
    return (
      Math.abs(width - expected) / Math.max(1, Math.sqrt(end - first)) +
      TOUCHING * (end - first - 1) +
      BROKEN * (stop - start - 1)
    )
  }
  const [m, n] = [ink.length, chars.length]
  const table = () =>
    Array.from({ length: m + 1 }, () => new Array<number>(n + 1).fill(Number.POSITIVE_INFINITY))
  const [before, behind] = [table(), table()]
  /** Calls `use` for every way in which spans and characters can belong together. */
  const eachMatch = (
    i: number,
    k: number,
    use: (to: number, end: number, cost: number) => void
  ) => {
    for (let end = k + 1; end <= Math.min(n, k + MOST_TOUCHING); end++)
      if (i < m) use(i + 1, end, misfit(i, i + 1, k, end))
    for (let to = i + 2; to <= Math.min(m, i + MOST_PARTS); to++)
      if (k < n) use(to, k + 1, misfit(i, to, k, k + 1))
    if (k < n && IS_SIGN.test(chars[k])) use(i, k + 1, UNPRINTED)
  }
  before[0][0] = 0
  for (let i = 0; i <= m; i++)
    for (let k = 0; k <= n; k++)
      eachMatch(i, k, (to, end, cost) => {
        before[to][end] = Math.min(before[to][end], before[i][k] + cost)
      })
  behind[m][n] = 0
  const cuts: { x: number; cost: number }[] = []
  for (let i = m; i >= 0; i--)
    for (let k = n; k >= 0; k--)
      eachMatch(i, k, (to, end, cost) => {
        behind[i][k] = Math.min(behind[i][k], behind[to][end] + cost)
        // Within touching letters.
        if (k >= at || end <= at) return
        const part = (sums[at] - sums[k] - GAP / 2) / (sums[end] - sums[k] - GAP)
        const { left, right } = ink[i]
        cuts.push({ x: left + part * (right - left), cost: before[i][k] + cost + behind[to][end] })
      })
  for (let i = 0; i <= m; i++) {
    const [left, right] = [ink[Math.max(0, i - 1)], ink[Math.min(i, m - 1)]]
    const x = i === 0 ? right.left : i === m ? left.right : (left.right + right.left) / 2
    cuts.push({ x, cost: before[i][at] + behind[i][at] })
  }
  const best = Math.min(...cuts.map(({ cost }) => cost))
  // The worse the ink fits the characters, the less the best cut means.
  const doubt = Math.max(NEARLY, DOUBT * (best / n - FITS_WELL))
  return cuts
    .filter(({ cost }) => cost <= best + doubt)
    .map(({ x }) => x)
    .sort((a, b) => a - b)
}
