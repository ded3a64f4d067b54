// The signed marks of a part of a page: letters and digits, whatever drew them, with the small signs beside
// them. Rules, frames and rows of dots aren't read: they are there to be written on.
import { points } from './revision-pictures'
import {
  gapAcross,
  gapAlong,
  type PixelBox,
  type Shape,
  type Shapes,
  shapesIn,
  transposed,
  turned,
  withoutRules
} from './shapes'

/** How much higher than letters the side of a frame is. */
const HIGHER = 1.2
const RULE = { length: points(20), thickness: points(3) }
/** A line that underlines a word, or strikes it out. */
const STROKE = { length: points(8), thickness: points(3) }
/** A wavy one is a little higher. */
const HIGHEST_WAVE = points(4)
/** The same where it touches the feet of the letters. */
const UNDERLINE = { length: points(16), thickness: points(3) }
/** Smaller shapes are dots and dashes, and those of a row to write on are no larger. */
const [SMALLEST_LETTER, LARGEST_DOT] = [points(2.5), points(4)]
/** In pixels, with the blur of its edges. */
const HAIRLINE = 2
/** In widths of a dot: how far apart those of a row are. */
const [CLOSEST_DOTS, FURTHEST_DOTS] = [0.5, 4]
/** In pixels of ink. */
const SMALLEST_SIGN = 3
/** In heights of a letter: how far off its line goes on, the next word begins, and its own word goes on. */
const [SAME_LINE, NEXT_WORD, SAME_WORD] = [1.5, 0.6, 0.3]
const FURTHEST = points(16)
/** The same where a space is wider. */
export const LARGE_SPACE = 0.55
/** In heights of a word: how much of it may be the tips and the tails of its letters. */
const [TIPS, TAILS] = [0.3, 0.3]
/** In heights of a letter, from its foot: where the rule lies that a line is written on. */
const [RULE_ABOVE, RULE_BELOW] = [0.3, 0.7]
/** In heights of a letter: how much of the end of a word is its last letter. */
const LAST_LETTER = 0.25
/** In sizes of a letter: how near the next one is, and how long a word is at least whose letters touch. */
const [NEXT_LETTER, WORD] = [0.35, 2.5]

/** Level lines of text. */
interface Lines {
  w: number
  h: number
  letters: PixelBox[]
  /** All signed ink, and the part of it that nobody reads: one byte for each pixel. */
  ink: Uint8Array
  rules: Uint8Array
  /** Whether this mark is known to end in a letter or a colon, and not in a digit. */
  endsWord(mark: PixelBox): boolean
}

export class Marks {
  /** By the number of their shape, which is 0 for rules and frames. */
  private readonly kinds: ('rule' | 'letter' | 'dot')[]
  private readonly shapes: Shapes
  private readonly lines: Lines

  /** `ink` has one byte for each pixel. `lettersOf` gives the places of letters that the page's text tells. */
  constructor(ink: Uint8Array, w: number, h: number, lettersOf: () => PixelBox[]) {
    this.shapes = shapesIn(withoutRules(ink, w, h, RULE), w, h)
    const { list, at } = this.shapes
    const kindOf = ({ box }: Shape) =>
      isInRow(box, list) || isHairline(box)
        ? 'rule'
        : sizeOf(box) < SMALLEST_LETTER
          ? 'dot'
          : 'letter'
    this.kinds = ['rule', ...list.map(kindOf)]
    const letters = list.filter((_, i) => this.kinds[i + 1] === 'letter').map(({ box }) => box)
    const rules = ink.map((value, pixel) => (value && this.kinds[at[pixel]] === 'rule' ? 1 : 0))
    let known: PixelBox[] | undefined
    const endsWord = (mark: PixelBox) => {
      known ??= lettersOf()
      // Letters that touch are one shape.
      const end = { ...mark, left: Math.max(mark.left, mark.right - LAST_LETTER * heightOf(mark)) }
      return known.some(box => gapAcross(box, end) < 0 && gapAlong(box, end) < 0)
    }
    this.lines = { w, h, letters, ink, rules, endsWord }
  }

  /** Whether a mark that somebody reads has several of these pixels. */
  areHitBy(pixels: number[]): boolean {
    const hits = new Map<number, number>()
    for (const pixel of pixels) {
      const number = this.shapes.at[pixel]
      hits.set(number, (hits.get(number) ?? 0) + 1)
    }
    return [...hits].some(([number, count]) => count >= SMALLEST_SIGN && this.isRead(number))
  }

  /** A dot is read with the letter beside it. */
  private isRead(number: number): boolean {
    if (this.kinds[number] !== 'dot') return this.kinds[number] === 'letter'
    const { box } = this.shapes.list[number - 1]
    return this.lines.letters.some(
      letter => gapAcross(box, letter) < 0 && gapAlong(box, letter) < heightOf(letter)
    )
  }

  /**
   * Whether new ink stands in a line with letters. Those in `loose` boxes mind only what follows like the next
   * word. `fresh` has one byte for each pixel.
   */
  areContinuedBy(fresh: Uint8Array, loose: PixelBox[] = []): boolean {
    const { w, h, ink, rules, letters, endsWord } = this.lines
    const reachOf = (letter: PixelBox) =>
      loose.some(box => isInside(letter, box)) ? NEXT_WORD : SAME_LINE
    const ways = letters.map(letter => runs(letter, letters))
    const level = letters.filter((_, i) => ways[i].level)
    const up = letters.filter((_, i) => ways[i].up)
    if (goesOn({ ...this.lines, letters: level }, fresh, reachOf)) return true
    if (!up.length) return false
    const [turnedInk, turnedRules, turnedFresh] = [ink, rules, fresh].map(it =>
      transposed(it, w, h)
    )
    const upright = {
      ...{ w: h, h: w, letters: up.map(turned), ink: turnedInk, rules: turnedRules },
      endsWord: (mark: PixelBox) => endsWord(turned(mark))
    }
    return goesOn(upright, turnedFresh, letter => reachOf(turned(letter)))
  }

  /** Whether new ink touches a letter. */
  areTouchedBy(fresh: Uint8Array): boolean {
    const { w } = this.lines
    const isLetter = (pixel: number) => this.kinds[this.shapes.at[pixel]] === 'letter'
    let count = 0
    for (let pixel = w; pixel < fresh.length - w; pixel++)
      if (fresh[pixel] && [pixel - w, pixel - 1, pixel + 1, pixel + w].some(isLetter)) count++
    return count > SMALLEST_SIGN
  }
}

/** The short lines between the boxes for single letters are thinner than any letter of their height. */
function isHairline(box: PixelBox): boolean {
  const [short, long] = [box.right - box.left, heightOf(box)].sort((a, b) => a - b)
  return short <= HAIRLINE && long >= 9 * HAIRLINE
}

/** Whether the next shape in its line is another such dot. */
function isInRow(dot: PixelBox, shapes: Shape[]): boolean {
  const size = sizeOf(dot)
  if (size > LARGEST_DOT) return false
  const [next, previous] = [Infinity, Infinity].map(gap => ({ gap, box: dot }))
  for (const { box } of shapes) {
    if (box === dot || gapAcross(box, dot) >= 0) continue
    const side = box.left > dot.left ? next : previous
    const gap = gapAlong(box, dot)
    if (gap < side.gap) Object.assign(side, { gap, box })
  }
  return [next, previous].some(
    ({ gap, box }) =>
      gap >= CLOSEST_DOTS * size && gap <= FURTHEST_DOTS * size && Math.abs(sizeOf(box) - size) <= 1
  )
}

const sizeOf = (box: PixelBox) => Math.max(box.right - box.left, heightOf(box))

const isInside = (a: PixelBox, b: PixelBox) =>
  a.left >= b.left - 1 && a.top >= b.top - 1 && a.right <= b.right + 1 && a.bottom <= b.bottom + 1

const heightOf = ({ top, bottom }: PixelBox) => bottom - top

function goesOn(
  { w, h, letters, ink: signed, rules, endsWord }: Lines,
  fresh: Uint8Array,
  reachOf: (letter: PixelBox) => number
): boolean {
  /** How much ink a column has between two rows. */
  const inkIn = (columns: Uint32Array, x: number, top: number, bottom: number) =>
    columns[Math.min(h, Math.max(0, bottom)) * w + x] - columns[Math.max(0, top) * w + x]
  const lineOf = (letter: PixelBox) => {
    const height = heightOf(letter)
    const reach = Math.min(Math.max(FURTHEST, LARGE_SPACE * height), reachOf(letter) * height)
    return [letter.left - reach, letter.right + reach].map(x =>
      Math.round(Math.max(0, Math.min(w, x)))
    )
  }
  const all = columnCounts(fresh, w, h)
  const near = letters.filter(letter => {
    let ink = 0
    for (let [x, to] = lineOf(letter); x < to; x++) ink += inkIn(all, x, letter.top, letter.bottom)
    return ink >= SMALLEST_SIGN
  })
  if (!near.length) return false

  // The sides of a frame stand at the height of text, but nobody reads them. A digit 1 isn't higher than others.
  const tallest = Math.max(0, ...letters.map(heightOf))
  const side = { ...RULE, length: Math.max(RULE.length, HIGHER * tallest) }
  const unframed = withoutRules(fresh, w, h, side, ['upright'])
  const touching = withoutRules(unframed, w, h, UNDERLINE, ['level'], signed)
  const straight = withoutRules(unframed, w, h, STROKE, ['level'])
  const { list, at: numbers } = shapesIn(unframed, w, h)
  const isWavy = ({ box }: Shape) =>
    box.right - box.left >= STROKE.length && heightOf(box) <= HIGHEST_WAVE
  const wavy = [false, ...list.map(isWavy)]
  const read = straight.map((it, at) => (wavy[numbers[at]] ? 0 : it & touching[at]))
  const signs = columnCounts(read, w, h)
  const strokes = columnCounts(
    unframed.map((value, at) => value - read[at]),
    w,
    h
  )
  const ruled = columnCounts(rules, w, h)
  return near.some(letter => {
    const { top, bottom } = letter
    const height = bottom - top
    const [from, to] = lineOf(letter)
    // A line across the tails of g and p underlines them, and one across the tips of d and l the line above.
    const [tips, tails] = [top + TIPS * height, bottom - TAILS * height].map(Math.round)
    const inkAt = (x: number) => inkIn(signs, x, top, bottom) + inkIn(strokes, x, tips, tails)
    let ink = 0
    for (let x = from; x < to; x++) ink += inkAt(x)
    if (ink < SMALLEST_SIGN) return false

    const isRuled = (x: number) => {
      const foot = letter.bottom
      const [above, below] = [foot - RULE_ABOVE * height, foot + RULE_BELOW * height].map(
        Math.round
      )
      for (
        let near = Math.max(0, x - LARGEST_DOT);
        near <= Math.min(w - 1, x + LARGEST_DOT);
        near++
      )
        if (inkIn(ruled, near, above, below)) return true
      return false
    }
    // A rule that begins after the letter is a blank to fill in; one under both underlines them.
    if (isRuled(Math.floor((letter.left + letter.right) / 2))) return true
    // But what is written behind a number makes it another one.
    const end = endsWord(letter) ? to : letter.right
    for (let x = from; x < end; x++) {
      const isApart = Math.max(letter.left - x, x + 1 - letter.right) > SAME_WORD * height
      if (isApart && isRuled(x)) ink -= inkAt(x)
    }
    return ink >= SMALLEST_SIGN
  })
}

/** Which way the line of a letter may run: towards the next letter, or along a word whose letters touch. */
function runs(letter: PixelBox, letters: PixelBox[]): Record<'level' | 'up', boolean> {
  const [width, height] = [letter.right - letter.left, heightOf(letter)]
  let [beside, above] = [Infinity, Infinity]
  for (const other of letters) {
    if (other === letter) continue
    const [along, across] = [gapAlong(letter, other), gapAcross(letter, other)]
    // The boxes of slanted letters may overlap both ways.
    if (across < Math.min(0, along)) beside = Math.min(beside, along)
    else if (along < 0) above = Math.min(above, across)
  }
  const near = NEXT_LETTER * Math.min(width, height)
  const isStacked = above < near && 2 * above < beside && width < WORD * height
  return { level: !isStacked, up: isStacked || (beside > near && height > WORD * width) }
}

/** For each pixel, how many pixels of its column are set above it, with one more row at the end. */
function columnCounts(mask: Uint8Array, w: number, h: number): Uint32Array {
  const counts = new Uint32Array(w * (h + 1))
  for (let at = 0; at < w * h; at++) counts[at + w] = counts[at] + mask[at]
  return counts
}
