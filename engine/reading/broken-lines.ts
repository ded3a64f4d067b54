// PDFium takes some pages with little text, such as a short table, for vertical writing, and ends a line behind
// every letter. Neither a search nor a redaction would find a word there.
import type { PdfEngine } from '../pdf-engine'
import { gapBetween, LEAST_SPACE, readCell } from './char-gaps'
import type { RowOrder } from './row-order'

/** Elsewhere fewer lines, and a smaller part of them, have a single letter. */
const LEAST_LETTERS = 5
const LEAST_PART = 1 / 3
const RETURN = 13
const SPACE = 32
/** In heights of a character. */
const SAME_LINE = 0.3

/** PDFium takes a sign that a font of its own draws for a line. That of TeX's euro has the code of another one. */
const CURRENCY_SIGN = /[\p{Sc}¿]/u
/** In heights of a character: a sign further away stands in another cell. */
const WIDEST_SPACE = 0.6

function hasLettersApart(all: string): boolean {
  const lines = all.split('\r\n')
  const letters = lines.filter(line => line.trim().length === 1).length
  return letters >= LEAST_LETTERS && letters > LEAST_PART * lines.length
}

/**
 * The line ends that PDFium sees inside lines, and what should stand there; null where there are none. `all` is the
 * page's text. Elsewhere than on such pages only those inside words count: cells may stand as close as words.
 */
export function brokenLines(
  engine: PdfEngine,
  textPage: number,
  all: string
): RowOrder['spaces'] | null {
  const { m, mem } = engine
  const isByLetter = hasLettersApart(all)
  const count = m.FPDFText_CountChars(textPage)
  const spaces: RowOrder['spaces'] = new Map()
  mem.with(16, ptr => {
    const originOf = (index: number) => {
      m.FPDFText_GetCharOrigin(textPage, index, ptr, ptr + 8)
      return { x: mem.f64(ptr), base: mem.f64(ptr, 1) }
    }
    // Characters beyond the first 65,536 take two places in a text.
    const hasPlaces = all.length === count
    const nextEnd = (from: number) => {
      if (hasPlaces) return all.indexOf('\r', from)
      let i = from
      while (i < count && m.FPDFText_GetUnicode(textPage, i) !== RETURN) i++
      return i < count ? i : -1
    }
    for (let i = nextEnd(1); i > 0 && i + 2 < count; i = nextEnd(i + 1)) {
      const [end, start] = [originOf(i - 1), originOf(i + 2)]
      // Nearly all lines end here, before more is asked.
      if (start.x < end.x) continue
      const [before, after] = [i - 1, i + 2].map(at => readCell(engine, textPage, at, 0, ptr))
      if (Math.abs(start.base - end.base) >= SAME_LINE * (before.top - before.bottom)) continue
      const hasSpace = [i - 1, i + 2].some(at => m.FPDFText_GetUnicode(textPage, at) === SPACE)
      const gap = gapBetween(before, after)
      const isGap = gap > LEAST_SPACE
      const charAt = (at: number) => String.fromCodePoint(m.FPDFText_GetUnicode(textPage, at))
      const isAmount =
        isGap && gap < WIDEST_SPACE && CURRENCY_SIGN.test(charAt(i + 2)) && /\d/.test(charAt(i - 1))
      if (isByLetter || isAmount || (!isGap && !hasSpace && gap > -LEAST_SPACE))
        spaces.set(i, isGap && !hasSpace ? ' ' : '').set(i + 1, '')
    }
  })
  return spaces.size ? spaces : null
}
