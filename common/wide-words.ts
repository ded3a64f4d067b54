// Finds the blanks inside words: in those that are set wide, letter by letter, as "Z A N Z I B A R", and where a writer
// kerns two letters by drawing a space and going back.
import { type BoxedText, isBoxed, isGenerated } from './text-flags'

/** What stands between the letters of "Smith-Jones" and "O’Neil", and in addresses. */
const IN_NAMES = /^[-‐‑'’.@_]$/
/** Drawn as one letter, also in a word that is set wide. */
const LIGATURE = /^f(?:f[il]?|[il])/

/** Fewer single letters in a row are no word that is set wide. */
const FEWEST_LETTERS = 4
/** The way to the next word is that much longer than to the next letter. */
const WIDER = 1.5
/** In parts of the letters' height: single figures further apart stand in the columns of a table. */
const WIDEST = 2
/** In parts of the letters' height: a blank that takes less is none to see. */
const NO_ROOM = 0.05

/** The same of a blank in a stretched word, which is hardly wider than the gaps between the letters next to it. */
const [MOST_ROOM, STRETCHED, NEAR] = [0.3, 1.5, 5]
/** The same of the one that TeX sets behind the comma of "1,250" in a formula. Most fonts have more between words. */
const BEHIND_COMMA = 0.2

/** Of twice the angle, as a sine. */
const SLANT = 0.1

export function blanksInWords(page: BoxedText): Set<number> {
  const { chars, boxes } = page
  const isLetter = (i: number) => /^[\p{L}\p{N}]$/u.test(chars[i] ?? '') && isBoxed(page, i)
  const isOfWord = (i: number) => isLetter(i) || IN_NAMES.test(chars[i] ?? '')
  /** From the letter before the blank to the one behind it. */
  const gapAt = (blank: number) => {
    const [x1 = 0, y1 = 0, w1 = 0, h1 = 0] = boxes.subarray(4 * blank - 4)
    const [x2 = 0, y2 = 0, w2 = 0, h2 = 0] = boxes.subarray(4 * blank + 4)
    return Math.max(x2 - x1 - w1, x1 - x2 - w2, y2 - y1 - h1, y1 - y2 - h2)
  }
  /** The boxes of such letters overlap, however wide the gap between them is. */
  const isSlanted = (i: number) => Math.abs(Math.sin(2 * (page.angles?.[i] ?? 0))) > SLANT
  const isBoxedInk = (i: number) => !!chars[i]?.trim() && isBoxed(page, i)
  /** The widest gap between the letters on both sides, without another blank. */
  const widestNear = (blank: number) => {
    let widest = 0
    for (const step of [-1, 1])
      for (
        let i = blank + step;
        Math.abs(i + step - blank) <= NEAR && isBoxedInk(i + step);
        i += step
      ) {
        const [left, right] = [4 * Math.min(i, i + step), 4 * Math.max(i, i + step)]
        widest = Math.max(widest, boxes[right]! - boxes[left]! - boxes[left + 2]!)
      }
    return widest
  }
  const isDigit = (i: number) => /^\d$/.test(chars[i] ?? '')
  const partsFigure = (i: number) => chars[i - 1] === ',' && isDigit(i - 2) && isDigit(i + 1)
  const blanks = new Set<number>()
  for (let i = 1; i < chars.length; i++) {
    if (chars[i] === ' ' && partsFigure(i) && isGenerated(page, i))
      if (gapAt(i) < BEHIND_COMMA * boxes[4 * i + 7]!) blanks.add(i)
    if (chars[i] !== ' ' || !isLetter(i - 1) || !isLetter(i + 1) || isSlanted(i - 1)) continue
    const [gap, height] = [gapAt(i), boxes[4 * i - 1]!]
    // Where a word is stretched to fill its line, the engine takes a gap between two letters for a blank.
    const isStretched =
      isGenerated(page, i) && gap < MOST_ROOM * height && gap < STRETCHED * widestNear(i)
    if (Math.abs(gap) < NO_ROOM * height || isStretched) blanks.add(i)
  }
  for (let i = 0; i < chars.length; i++) {
    if (!isLetter(i) || isLetter(i - 1)) continue
    let end = i
    const gaps: [blank: number, gap: number][] = []
    while (chars[end + 1] === ' ' && isOfWord(end + 2)) {
      const blank = end + 1
      const next = chars.slice(blank + 1, blank + 4).join('')
      const last = blank + (LIGATURE.exec(next)?.[0].length ?? 1)
      if (isOfWord(last + 1)) break
      gaps.push([blank, gapAt(blank)])
      end = last
    }
    const least = Math.min(...gaps.map(([, gap]) => gap))
    const size = Math.max(boxes[4 * i + 2]!, boxes[4 * i + 3]!)
    if (gaps.length + 1 >= FEWEST_LETTERS && least < WIDEST * size) {
      for (const [blank, gap] of gaps)
        if (gap < WIDER * least + 0.1 * boxes[4 * i + 3]!) blanks.add(blank)
    }
    i = end
  }
  return blanks
}
