// Where PDFium ends a line, and where one ends. It takes a raised mark for a line of its own, and the words of a line that
// runs from right to left for several.
import { COLUMN_GAP, isMark, type TextPage } from './line-order'
import { lineAngle, onLevelLine } from './text-directions'

const RETURN = 13
const SAME_ANGLE = 0.01
/** In heights of a character. Letters that are drawn below others may leave the baseline by so much. */
const SAME_BASE = 0.03

/** `indexAt` gives the index in PDFium's text page of what stands at a place of its rows, and `codeAt` its character code. */
export function lineEnds(
  page: TextPage,
  isRightToLeft: boolean,
  indexAt: (i: number) => number,
  codeAt: (i: number) => number
) {
  const { count } = page
  /** The letter before or behind a line's end. A mark may have a baseline of its own, or seem a line of its own. */
  const letterFrom = (i: number, step: number) => {
    let at = i
    let isMarked = false
    for (; at > 0 && at < count - 1; at += step) {
      const text = String.fromCodePoint(codeAt(at) % 0x110000)
      if (isMark(text)) isMarked = true
      else if (!/[ \r\n]/.test(text)) break
    }
    return { index: indexAt(at), isMarked }
  }
  /** Whether the line goes on behind the line's end that PDFium has here. */
  const goesOn = (i: number) => {
    if (i === 0 || i >= count - 2 || codeAt(i) !== RETURN) return false
    const [before, after] = [letterFrom(i - 1, -1), letterFrom(i + 2, 1)]
    const gap = gapOnLine(page, before.index, after.index)
    if (isRightToLeft || gap === null) return gap !== null
    return (before.isMarked || after.isMarked) && Math.abs(gap) < COLUMN_GAP
  }
  return {
    goesOn,
    /** Whether a line ends behind the hyphen at this place, and a word goes on in the next one. */
    dividesWord(i: number, before = '') {
      if (codeAt(i + 1) !== RETURN || i + 3 >= count) return false
      const after = String.fromCodePoint(codeAt(i + 3))
      return /\p{L}/u.test(before) && /[\p{L}\p{N}\u00ad]/u.test(after)
    },
    /** Whether the blank at this place is the last character of its line. */
    isLastSpace(i: number) {
      if (i + 1 >= count || codeAt(i + 1) !== RETURN || goesOn(i + 1)) return false
      // The last character in PDFium's order may stand in the middle of a right-to-left line.
      return !(isRightToLeft && isDrawn(page, indexAt(i)))
    }
  }
}

/** In right-to-left text PDFium forgets which spaces it generated, but their boxes are points. */
function isDrawn({ engine: { m, mem }, textPage }: TextPage, space: number): boolean {
  return mem.with(16, ptr => {
    m.FPDFText_GetLooseCharBox(textPage, space, ptr)
    return mem.f32(ptr, 2) > mem.f32(ptr)
  })
}

/**
 * How far apart two letters stand that share a baseline, in heights of the first; null where they don't. PDFium may
 * see a line break between the parts of one line.
 */
function gapOnLine({ engine, textPage, spans }: TextPage, a: number, b: number): number | null {
  const { m, mem } = engine
  const angle = lineAngle(engine, textPage, a)
  return mem.with(16, ptr => {
    const [first, second] = [a, b].map(index => {
      const isLetter = m.FPDFText_GetUnicode(textPage, index) > 32
      const turn = lineAngle(engine, textPage, index) - angle
      if (!isLetter || !(Math.abs(turn) < SAME_ANGLE)) return null
      const span = spans.get(m.FPDFText_GetTextObject(textPage, index))
      m.FPDFText_GetCharOrigin(textPage, index, ptr, ptr + 8)
      const origin = span?.origin ?? [mem.f64(ptr), mem.f64(ptr, 1)]
      m.FPDFText_GetLooseCharBox(textPage, index, ptr)
      const corners = span
        ? [span.cell.left, span.cell.top, span.cell.right, span.cell.bottom]
        : [0, 1, 2, 3].map(i => mem.f32(ptr, i))
      return onLevelLine(angle, corners, origin)
    })
    if (!first || !second || !(Math.abs(first.base - second.base) < SAME_BASE * first.height))
      return null
    return (second.left - first.right) / first.height
  })
}
