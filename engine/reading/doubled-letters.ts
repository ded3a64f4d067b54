// Programs print a line twice, a little apart, for a shadow or to look bold. PDFium says both letters of each pair:
// "NNeeiitthheerr".
import { HAS_BOX } from '../../common/text-flags'
import type { PdfEngine } from '../pdf-engine'
import type { PageText } from '../types'
import { distanceBetween, readCell } from './char-gaps'
import type { RowOrder } from './row-order'
import { lineAngle, onLevelLine } from './text-directions'

/**
 * Quick to look for. No word has so many pairs in a row. Of letters in the same place PDFium itself says one, but both
 * ligatures: "offiffice".
 */
const PAIRS = /(?:([^\0-@])\1){4}|(ff[il]?|f[il])\2/
/** The letters of a ligature. */
const LONGEST = 3

/** In parts of a letter's size: the next letter of a word stands further away. */
const NEAREST = 0.5

/** The second letters of such pairs, which say nothing; null where there are none. */
export function doubledLetters(
  { m, mem }: PdfEngine,
  textPage: number,
  all: string
): RowOrder['spaces'] | null {
  if (!PAIRS.test(all)) return null
  const doubled: RowOrder['spaces'] = new Map()
  const letters: { index: number; code: number; edges: Edges }[] = []
  const count = m.FPDFText_CountChars(textPage)
  mem.with(16, ptr => {
    for (let index = 0; index < count; index++) {
      const code = m.FPDFText_GetUnicode(textPage, index)
      if (code > 32 && m.FPDFText_GetLooseCharBox(textPage, index, ptr))
        letters.push({ index, code, edges: [0, 1, 2, 3].map(i => mem.f32(ptr, i)) as Edges })
    }
  })
  const isTwin = (a: number, b: number) => {
    const [one, other] = [letters[a], letters[b]]
    if (!one || one.code !== other?.code) return false
    const [left, top, right, bottom] = other.edges
    const [x, y] = [Math.abs(one.edges[0] - left), Math.abs(one.edges[1] - top)]
    // The letters of one ligature share their place.
    return x < NEAREST * (right - left) && y < NEAREST * (top - bottom) && (b - a > 1 || x + y > 0)
  }
  /** Of a letter, or of those of a ligature, which share their place. */
  const twinsOf = (i: number) => {
    for (let length = LONGEST; length; length--) {
      const twins = letters.slice(i + length, i + 2 * length)
      if (twins.length < length || !twins.every((_, k) => isTwin(i + k, i + length + k))) continue
      const [first] = twins
      if (twins.every(({ edges }) => edges.every((edge, side) => edge === first.edges[side])))
        return twins
    }
    return []
  }
  let row: typeof letters = []
  for (let i = 0; i <= letters.length; i++) {
    const twins = twinsOf(i)
    if (twins.length) {
      if (twins.length > 1) for (const { index } of twins) doubled.set(index, '')
      row.push(...twins)
      i += 2 * twins.length - 1
      continue
    }
    // The boxes of slanted letters, or of those that the file calls too wide, reach over the next: "ll" may be no pair.
    if (new Set(row.map(({ code }) => code)).size >= FEWEST)
      for (const { index } of row) doubled.set(index, '')
    row = []
  }
  return doubled
}

/**
 * A letter, or a sign behind one, and the same in front of or behind it, perhaps after a blank or a line's end that PDFium
 * has made up. The dots of a plot and the parts of a bracket may be as close.
 */
const REPEATED = /([\p{L}\p{N}]|(?<=[\p{L}\p{N}]\s*)[.,'’-])(?=\s*\1)/gu
/** They stand as high as their letters let them, so that two of a kind may be as close as a shadow. */
const MARK = /\p{M}/u
/** In heights of a letter: its shadow is so far above or below it, and no further beside it. */
const [LEAST_SHIFT, MOST_SHIFT] = [0.015, 0.25]
/** In widths of a letter, or heights of its ink: some files call bitmap letters as high as several lines. */
const TALLEST = 4
/** In heights: what stands further behind a word is the next one, and further behind a line another cell. */
const [WORD_GAP, CELL_GAP] = [0.12, 1]

/**
 * The shadows of letters that are drawn one by one, which stand a little above or below them, and the letters before
 * which a blank stands without them. PDFium leaves most shadows out, but those of narrow letters are too far away for it:
 * "Miilllleerr". `all` is the page's text.
 */
export function shadowLetters(
  engine: PdfEngine,
  textPage: number,
  all: string
): { spaces: RowOrder['spaces']; blanks: Set<number> } | null {
  const { m, mem } = engine
  // Characters beyond the first 65,536 take two places in a text.
  if (all.length !== m.FPDFText_CountChars(textPage)) return null
  const objectAt = (i: number) => m.FPDFText_GetTextObject(textPage, i)
  return mem.with(32, ptr => {
    const placeOf = (i: number, angle: number) => {
      m.FPDFText_GetCharBox(textPage, i, ptr, ptr + 8, ptr + 16, ptr + 24)
      const ink = Math.max(mem.f64(ptr, 1) - mem.f64(ptr), mem.f64(ptr, 3) - mem.f64(ptr, 2))
      m.FPDFText_GetCharOrigin(textPage, i, ptr, ptr + 8)
      const origin: [number, number] = [mem.f64(ptr), mem.f64(ptr, 1)]
      const cell = readCell(engine, textPage, i, angle, ptr)
      const most = TALLEST * Math.max(ink, cell.right - cell.left)
      const height = Math.min(cell.top - cell.bottom, most)
      return { ...cell, height, base: onLevelLine(angle, [0, 0, 0, 0], origin).base }
    }
    /** The next letter in one direction that is another one. */
    const otherFrom = (at: number, step: 1 | -1) => {
      let i = at + step
      while (i >= 0 && i < all.length && (all[i] <= ' ' || all[i] === all[at])) i += step
      return i
    }
    const isShadow = (i: number, of: number) => {
      if (all[i] !== all[of] || MARK.test(all[of]) || objectAt(i) === objectAt(of)) return false
      const angle = lineAngle(engine, textPage, of)
      const [letter, shadow] = [placeOf(of, angle), placeOf(i, angle)]
      const { height } = letter
      const shift = Math.abs(shadow.base - letter.base) / height
      // The next letters of a line that climbs go on doing so. Those on other lines tell nothing.
      const isClimbing = () => {
        const direction = Math.sign(shadow.base - letter.base)
        const [before, after] = [otherFrom(of, -1), otherFrom(i, 1)].map(other =>
          other >= 0 && other < all.length ? placeOf(other, angle).base : Number.NaN
        )
        const steps = [letter.base - before, after - shadow.base]
          .map(step => (direction * step) / height)
          .filter(step => Math.abs(step) < 1)
        return steps.length > 0 && steps.every(step => step > LEAST_SHIFT / 2)
      }
      return (
        shift > LEAST_SHIFT &&
        shift < MOST_SHIFT &&
        Math.abs(shadow.left - letter.left) < MOST_SHIFT * height &&
        Math.abs(shadow.height - height) < LEAST_SHIFT * height &&
        !isClimbing()
      )
    }
    const nextInk = (i: number) => {
      let next = i + 1
      while (next < all.length && all[next] <= ' ') next++
      return next
    }
    const hasShadow = Array.from(all.matchAll(REPEATED)).some(({ index }) =>
      isShadow(nextInk(index), index)
    )
    if (!hasShadow) return null
    const spaces: RowOrder['spaces'] = new Map()
    const blanks = new Set<number>()
    /** Each letter, with what is drawn of it. */
    const letters: number[][] = []
    for (let i = nextInk(-1); i < all.length; i = nextInk(i)) {
      const last = letters.at(-1)
      if (last && isShadow(i, last[0])) last.push(i)
      else letters.push([i])
    }
    for (const [at, own] of letters.entries()) {
      const next = letters[at + 1]
      for (let i = own[0] + 1; i <= own.at(-1)!; i++) spaces.set(i, '')
      if (!next || own.length + next.length < 3) continue
      const angle = lineAngle(engine, textPage, own[0])
      const [ones, others] = [own, next].map(some => some.map(i => placeOf(i, angle)))
      // A letter is as far from the next one as their shadows are from each other.
      const [last, other] = ones
        .flatMap(one => others.map(other => [one, other] as const))
        .reduce((a, b) => (shiftOf(b) < shiftOf(a) ? b : a))
      const gap = distanceBetween(last, other)
      const height = last.top - last.bottom
      if (shiftOf([last, other]) > MOST_SHIFT * height || other.left < last.left || gap > CELL_GAP)
        continue
      for (let i = own.at(-1)! + 1; i < next[0]; i++) spaces.set(i, '')
      if (gap > WORD_GAP) blanks.add(next[0])
    }
    return { spaces, blanks }
  })
}

const shiftOf = ([a, b]: readonly { base: number }[]) => Math.abs(a.base - b.base)

type Edges = [left: number, top: number, right: number, bottom: number]

/** In heights of a line: no letter of a word stands so far before the last one. */
const FAR_BACK = 3
/** So many equal letters in the same places are no chance. */
const FEWEST = 4
/** In characters: a piece of a line is no longer. */
const LONGEST_PIECE = 300

/**
 * Whether a piece of a line stands in the text twice, one behind the other: "The house The house has". No word goes on
 * there.
 */
export function hasRepeated({ n, chars, boxes, flags }: PageText): boolean {
  let [start, last] = [0, -1]
  const isTwin = (a: number, b: number) =>
    chars[a] === chars[b] &&
    [0, 1].every(
      side =>
        Math.abs(boxes[4 * a + side] - boxes[4 * b + side]) < NEAREST * boxes[4 * b + side + 2]
    )
  const isAgain = (a: number, b: number) => {
    let length = 0
    while (length < FEWEST && isTwin(a + length, b + length)) length++
    return length === FEWEST
  }
  for (let i = 0; i < n; i++) {
    if (chars[i] === '\n') start = i + 1
    if (!(flags[i] & HAS_BOX) || chars[i] <= ' ') continue
    if (last >= start && boxes[4 * last] - boxes[4 * i] > FAR_BACK * boxes[4 * i + 3])
      for (let k = Math.max(start, i - LONGEST_PIECE); k < last; k++) if (isAgain(k, i)) return true
    last = i
  }
  return false
}
