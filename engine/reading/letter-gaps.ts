// Blanks within a text object that PDFium misses, or that nobody sees. It takes the least gap between an object's letters
// for one that character spacing makes, though nothing else may part the figures of several cells, or short words: "13 2
// 0 1". And some programs draw a blank and go back over it, to kern two letters.
import type { PdfEngine } from '../pdf-engine'
import { charBox } from './char-boxes'
import type { DrawnLine } from './drawn-lines'
import type { RowOrder } from './row-order'

const [SPACE, SMALL_F] = [32, 102]
/** PDFium's sign for a hyphen and the line's end behind it. */
const LINE_END = 0xfffe

/** In heights of a character: a blank is hardly narrower, and letters that are set close are no farther apart. */
const [BLANK, CLOSE] = [0.2, 0.1]
/** In the same measure: the cells of two rows overlap by less, and those of one row by more. */
const UNDER = 0.25
/** In the same measure: the figures of a number that runs down are closer. */
const FAR = 0.25
/** In the same measure, where the whole line may be set wide: no number has its figures so far apart, and no word its letters. */
const [FIGURE_GAP, LETTER_GAP] = [0.5, 0.8]
/** So many letters that are as far from each other are a word that is set wide, unless they are much farther. */
const [FEWEST_SET_WIDE, WIDEST, EVEN] = [4, 2, 0.05]
/** No blank stands before other signs, and other scripts have gaps of their own. */
const BEGINS = /[\p{Script=Latin}\p{Script=Greek}\p{Script=Cyrillic}\p{N}\p{Sc}(+−–-]/u

/** In the same measure: a blank that takes less room may be none to see, if the letters' ink is as close. */
const [NO_ROOM, CLOSE_INK] = [0.05, 0.12]
/** In points: most blanks take more, which is quickly told. */
const MOST_TAKE = 1.5
const IN_WORD = /^\p{L} \p{Ll}$/u

interface LetterGaps {
  /** The characters before which a blank is missing. */
  missing: number[]
  /** The blanks that stand for nothing; null where there are none. */
  unseen: RowOrder['spaces'] | null
  /** Whether a letter stands where the blank before it does: one ActualText has both. */
  hasSharedPlace: boolean
}

/** `all` is the page's text. */
export const letterGaps = (
  engine: PdfEngine,
  textPage: number,
  all: string,
  lines: DrawnLine[]
): LetterGaps =>
  engine.mem.with(32, ptr => {
    const { unseen, hasSharedPlace } = unseenBlanks(engine, textPage, lines.length ? all : '', ptr)
    return {
      missing: missingBlanks(engine, textPage, all, lines, ptr),
      unseen: unseen.length ? new Map(unseen.map(i => [i, ''])) : null,
      hasSharedPlace
    }
  })

const isDigit = (code: number) => code >= 0x30 && code <= 0x39
const isInk = (code: number) => code > SPACE && code !== LINE_END

function missingBlanks(
  { m, mem }: PdfEngine,
  textPage: number,
  all: string,
  lines: DrawnLine[],
  ptr: number
): number[] {
  /** In heights, from the character before; nothing where a blank stands between them. */
  const gapBefore = (i: number) => {
    if (!isInk(all.charCodeAt(i - 1)) || !isInk(all.charCodeAt(i))) return Number.NaN
    m.FPDFText_GetLooseCharBox(textPage, i - 1, ptr)
    m.FPDFText_GetLooseCharBox(textPage, i, ptr + 16)
    const [left, top, right, bottom] = [
      mem.f32(ptr),
      mem.f32(ptr, 1),
      mem.f32(ptr, 2),
      mem.f32(ptr, 3)
    ]
    // Letters may be squeezed to nothing.
    if (!(top > bottom && right > left)) return Number.NaN
    const across = Math.max(mem.f32(ptr, 4) - right, left - mem.f32(ptr, 6))
    const down = Math.max(mem.f32(ptr, 7) - top, bottom - mem.f32(ptr, 5))
    return across > down ? across / (top - bottom) : down / (right - left)
  }
  const isClose = (i: number) => gapBefore(i) < CLOSE
  /** Whether the row below begins here, right under what stands before it: "January" above its first day. */
  const isBelow = (i: number) => {
    m.FPDFText_GetLooseCharBox(textPage, i - 1, ptr)
    m.FPDFText_GetLooseCharBox(textPage, i, ptr + 16)
    const [top, right, bottom] = [1, 2, 3].map(side => mem.f32(ptr, side))
    return mem.f32(ptr, 4) < right && mem.f32(ptr, 5) < bottom + UNDER * (top - bottom)
  }
  /** Whether a figure stands by itself over or far under the one before it, as along the axis of a chart, or beside lines that are counted. */
  const isAtAxis = (i: number) => {
    if (!isDigit(all.charCodeAt(i - 1)) || !isDigit(all.charCodeAt(i))) return false
    m.FPDFText_GetLooseCharBox(textPage, i - 1, ptr)
    m.FPDFText_GetLooseCharBox(textPage, i, ptr + 16)
    const [top, right, bottom] = [1, 2, 3].map(side => mem.f32(ptr, side))
    const isOver = mem.f32(ptr, 7) > top || mem.f32(ptr, 5) < bottom - FAR * (top - bottom)
    return isOver && mem.f32(ptr, 4) < right && !m.FPDFText_GetCharAngle(textPage, i)
  }
  const missing: number[] = []
  /** Looks at characters of one object that are as far from each other as words. */
  const look = (from: number, to: number) => {
    const text = all.slice(from, to)
    const gaps = Array.from(text.slice(1), (_, i) => gapBefore(from + i + 1))
    const isEven = Math.max(...gaps) < Math.min(WIDEST, Math.min(...gaps) + EVEN)
    const isWord = text.length >= FEWEST_SET_WIDE && !/\d/.test(text)
    if (isWord && isEven && !isClose(from) && !isClose(to)) return
    let [start, end] = [from, to]
    while (start > 0 && all[start - 1] !== '\n') start--
    while (end < all.length && all[end] !== '\r') end++
    let hasCloseLetters = false
    for (let i = start; i < end && !hasCloseLetters; i++) hasCloseLetters = isClose(i)
    for (const [i, gap] of gaps.entries()) {
      const widest = /\d/.test(text.slice(i, i + 2)) ? FIGURE_GAP : LETTER_GAP
      if (gap > (hasCloseLetters ? BLANK : widest) && BEGINS.test(text[i + 1]))
        missing.push(from + i + 1)
    }
  }
  /** Some programs draw the cells of a row in another order: a figure, and then the name before it. */
  const goesBack = (start: number, end: number): number[] => {
    // PDFium measures this angle clockwise.
    const angle = -m.FPDFText_GetCharAngle(textPage, start)
    const [cos, sin] = angle ? [Math.cos(angle), Math.sin(angle)] : [1, 0]
    const placeOf = (i: number) => {
      m.FPDFText_GetCharOrigin(textPage, i, ptr, ptr + 8)
      return mem.f64(ptr) * cos + mem.f64(ptr, 1) * sin
    }
    if (placeOf(end - 1) >= placeOf(start)) return []
    const found: number[] = []
    for (let i = start + 1; i < end; i++)
      if (placeOf(i) < placeOf(i - 1) && gapBefore(i) > LETTER_GAP && BEGINS.test(all[i]))
        found.push(i)
    return found
  }
  // One pair of letters tells of its object, since PDFium measures all others by the closest.
  let known = 0
  for (const line of lines) {
    const objectAt = (i: number) => line.object || m.FPDFText_GetTextObject(textPage, i)
    const hasDigits = /\d/.test(all.slice(line.from, line.to))
    for (let start = line.from, end = start; end < line.to; start = ++end) {
      // The rest of the line is drawn with it.
      if (known && known === line.object && !hasDigits) break
      while (isInk(all.charCodeAt(end))) end++
      if (end - start < 2) continue
      if (isDigit(all.charCodeAt(start)) || isDigit(all.charCodeAt(end - 1))) {
        const back = goesBack(start, end)
        missing.push(...back)
        if (back.length) continue
      }
      if (objectAt(start) === known && objectAt(end - 1) === known) continue
      for (let from = start, to = start; from < end; from = to) {
        const object = objectAt(from)
        while (to < end && objectAt(to) === object) to++
        // Letters may also stand below each other, and turned text runs that way.
        const isNewRow = from > start + 1 && isBelow(from) && !isBelow(from - 1)
        if (isNewRow && BEGINS.test(all[from]) && !m.FPDFText_GetCharAngle(textPage, from))
          missing.push(from)
        // These figures may read the other way round: each has a blank before it.
        if (from > start && isAtAxis(from)) missing.push(start, from)
        if (to - from < 2) continue
        if (gapBefore(from + 1) > BLANK) look(from, to)
        else known = object
      }
    }
  }
  return missing
}

function unseenBlanks(engine: PdfEngine, textPage: number, all: string, ptr: number) {
  const { m, mem } = engine
  let hasSharedPlace = false
  const isUnseen = (i: number) => {
    if (m.FPDFText_IsGenerated(textPage, i) === 1) return false
    // No arrays here: this runs for every blank of a document.
    m.FPDFText_GetCharOrigin(textPage, i, ptr, ptr + 8)
    m.FPDFText_GetCharOrigin(textPage, i + 1, ptr + 16, ptr + 24)
    const x2 = mem.f64(ptr, 2)
    const up = mem.f64(ptr, 3) - mem.f64(ptr, 1)
    let room = Math.abs(x2 - mem.f64(ptr)) + Math.abs(up)
    if (!room && isInk(all.charCodeAt(i + 1))) hasSharedPlace = true
    const isBehindLigature = all.charCodeAt(i - 2) === SMALL_F && 'fijlt'.includes(all[i - 1])
    if (room > MOST_TAKE && !isBehindLigature) return false
    if (!IN_WORD.test(all.slice(i - 1, i + 2))) return false
    m.FPDFText_GetLooseCharBox(textPage, i - 1, ptr)
    const [top, right, bottom] = [1, 2, 3].map(side => mem.f32(ptr, side))
    // Some writers put a blank under a ligature.
    if (isBehindLigature && !up) room = x2 - right
    const [before, after] = [i - 1, i + 1].map(index => charBox(engine, textPage, index))
    const ink = before && after ? after.left - before.right : Number.NaN
    return room < NO_ROOM * (top - bottom) && ink < CLOSE_INK * (top - bottom)
  }
  const unseen: number[] = []
  for (let i = all.indexOf(' ', 1); i > 0; i = all.indexOf(' ', i + 1))
    if (all.charCodeAt(i - 1) !== SPACE && isUnseen(i)) unseen.push(i)
  return { unseen, hasSharedPlace }
}
