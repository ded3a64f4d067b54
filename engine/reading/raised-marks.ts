// The numbers of footnotes, and powers. They stand raised behind a word or a figure, and plain text needs signs of
// their own for them: £318¹ is no £3181. PDFium also ends a line behind many of them.
import { RAISED, SMALL } from '../../common/raised-digits'
import type { PdfEngine } from '../pdf-engine'
import type { Bounds } from '../polygons'
import { charBox } from './char-boxes'
import { LEAST_SPACE } from './char-gaps'
import { lineAngle, onLevelLine } from './text-directions'

export interface RaisedMarks {
  digits: Set<number>
  /** The characters of line breaks that are none, and what should stand there. */
  breaks: Map<number, ' ' | ''>
}

/** A character on a page that is turned until its line runs level. */
interface Cell extends ReturnType<typeof onLevelLine> {
  /** Its place among the characters. */
  i: number
  /** The lower end of something on the turned page. */
  footOf: (box: Bounds) => number
}

const IS_DIGIT = /^\d$/
const IS_FIGURE = /^[\d.,:/-]$/
/** Where the ink of such a character is as high as that of the digit behind it, the font has all its letters there. */
const STANDS_ON_LINE = /^[\p{L}\p{Nd}\p{Sc}]$/u
const IS_LETTER = /^\p{L}$/u
const IS_BREAK = /^[\r\n]$/
/** Of an exponent with more than a number, single digits would be raised. */
const IS_FORMULA = /^[\p{L}\p{Sm}/-]$/u
/** In heights of the letters behind it: a line goes on so close to a mark. */
const BESIDE = 0.6
/** In heights of the letters beside it. */
const DROP_CAP = 1.9
/** Some fonts have such digits of their own, narrower than others, and so high above the line, in heights of a cell. */
const [NARROWER, OWN_RISE] = [0.9, 0.18]

interface Sign {
  w: number
  /** How far the foot of its ink is above the line; NaN for what has none. */
  rise: () => number
}

/** Whether a font has raised a digit itself, given the height of its cell and the character that it stands behind. */
export function isOwnMark(
  mark: Sign & { height: () => number },
  before: Sign & { text: string }
): boolean {
  if (IS_FIGURE.test(before.text) && mark.w >= NARROWER * before.w) return false
  const [rise, least] = [mark.rise(), OWN_RISE * mark.height()]
  return rise > least && !(STANDS_ON_LINE.test(before.text) && rise - before.rise() < least)
}

/** `indexOf` gives the index of each of the characters in PDFium's text page. */
export function raisedMarks(
  engine: PdfEngine,
  textPage: number,
  chars: ArrayLike<string>,
  indexOf: (i: number) => number = i => i
): RaisedMarks {
  const { m, mem } = engine
  const [digits, breaks] = [new Set<number>(), new Map<number, ' ' | ''>()]
  const cellOf = (i: number): Cell =>
    mem.with(32, ptr => {
      const index = indexOf(i)
      const angle = lineAngle(engine, textPage, index)
      const [cos, sin] = [Math.cos(angle), -Math.sin(angle)]
      const footOf = ({ left, right, bottom, top }: Bounds) =>
        Math.min(bottom * cos, top * cos) - Math.max(left * sin, right * sin)
      m.FPDFText_GetLooseCharBox(textPage, index, ptr)
      m.FPDFText_GetCharOrigin(textPage, index, ptr + 16, ptr + 24)
      const corners = [0, 1, 2, 3].map(at => mem.f32(ptr, at))
      const origin = [2, 3].map(at => mem.f64(ptr, at))
      return { i, footOf, ...onLevelLine(angle, corners, origin) }
    })
  const isSmallAbove = (mark: Cell, word: Cell) =>
    mark.height < SMALL * word.height && mark.base - word.base > RAISED * word.height
  /** The cells of mathematical signs may be as high as a line. */
  const isSign = ({ i }: Cell) => /^\p{Sm}$/u.test(chars[i]!)
  const sizeOf = ({ i }: Cell) => m.FPDFText_GetFontSize(textPage, indexOf(i))
  const signOf = (cell: Cell, base: number) => ({
    w: cell.right - cell.left,
    rise() {
      const ink = charBox(engine, textPage, indexOf(cell.i))
      return ink && !ink.isCell ? cell.footOf(ink) - base : Number.NaN
    }
  })
  const isOwnSign = (mark: Cell, word: Cell) => {
    const own = { ...signOf(mark, mark.base), height: () => mark.height }
    return isOwnMark(own, { ...signOf(word, mark.base), text: chars[word.i]! })
  }
  /** The cell before, and the last one on the line, behind which marks may follow each other. */
  let last: Cell | undefined
  let word: Cell | undefined
  for (let i = 1; i < chars.length; i++) {
    const [before, char] = [chars[i - 1]!, chars[i]!]
    if (IS_DIGIT.test(char) && before.trim()) {
      const followsMark = digits.has(i - 1) || (/[,;]/.test(before) && digits.has(i - 2))
      if (!followsMark) word = last?.i === i - 1 ? last : cellOf(i - 1)
      const mark = cellOf(i)
      last = mark
      if (word && (isSmallAbove(mark, word) || isOwnSign(mark, word))) digits.add(i)
    } else if (digits.has(i - 1) && IS_FORMULA.test(char) && isSmallAbove(cellOf(i), word!)) {
      for (let at = i - 1; digits.delete(at); at--);
    } else if (IS_BREAK.test(char) && before.trim() && !IS_BREAK.test(before)) {
      let next = i + 1
      while (next < chars.length && !chars[next]!.trim()) next++
      if (next === chars.length) break
      const [end, start] = [cellOf(i - 1), cellOf(next)]
      // The mark stands behind a word, or before one: "p < 0.05, **p < 0.01".
      const [mark, rest] = end.base > start.base ? [end, start] : [start, end]
      const gap = (start.left - end.right) / rest.height
      const hasBlank = !IS_BREAK.test(chars[next - 1]!)
      // In an index, a large letter stands above its first entry.
      const isBeside = gap < BESIDE && start.left > (end.left + end.right) / 2
      const isMark =
        isSmallAbove(mark, rest) || (isSign(mark) && sizeOf(mark) < SMALL * sizeOf(rest))
      const rise = (mark.base - rest.base) / rest.height
      const isDropCap =
        mark === start && IS_LETTER.test(chars[next]!) && rest.height > DROP_CAP * mark.height
      const isApart = hasBlank || gap > LEAST_SPACE
      if (!isBeside || !isMark || isDropCap || rise <= RAISED || rise >= 1) continue
      for (let at = i; at < next && IS_BREAK.test(chars[at]!); at++)
        breaks.set(at, at === i && !hasBlank && isApart ? ' ' : '')
      if (mark !== start || isApart || !IS_DIGIT.test(chars[next]!)) continue
      digits.add(next)
      word = end
    }
  }
  return { digits, breaks }
}
