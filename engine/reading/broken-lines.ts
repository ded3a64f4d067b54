// PDFium takes some pages with little text, such as a short table, for vertical writing, and ends a line behind
// every letter. Neither a search nor a redaction would find a word there.
import type { PdfEngine } from '../pdf-engine'
import type { RowOrder } from './row-order'

/** Elsewhere fewer lines, and a smaller part of them, have a single letter. */
const LEAST_LETTERS = 5
const LEAST_PART = 1 / 3
const RETURN = 13
const SPACE = 32
/** In heights of a character: a narrower gap is none. */
const LEAST_SPACE = 0.06
const SAME_LINE = 0.3

function hasLettersApart(all: string): boolean {
  const lines = all.split('\r\n')
  const letters = lines.filter(line => line.trim().length === 1).length
  return letters >= LEAST_LETTERS && letters > LEAST_PART * lines.length
}

/** PDFium's own order without the line ends inside lines; null where there are none. `all` is the page's text. */
export function unbrokenOrder(engine: PdfEngine, textPage: number, all: string): RowOrder | null {
  if (!hasLettersApart(all)) return null
  const { m, mem } = engine
  const count = m.FPDFText_CountChars(textPage)
  const spaces: RowOrder['spaces'] = new Map()
  mem.with(16, ptr => {
    const placeOf = (index: number) => {
      m.FPDFText_GetCharOrigin(textPage, index, ptr, ptr + 8)
      const base = mem.f64(ptr, 1)
      m.FPDFText_GetLooseCharBox(textPage, index, ptr)
      const [left, top, right, bottom] = [0, 1, 2, 3].map(i => mem.f32(ptr, i))
      return { base, left, right, height: top - bottom }
    }
    for (let i = 1; i + 2 < count; i++) {
      if (m.FPDFText_GetUnicode(textPage, i) !== RETURN) continue
      const [before, after] = [placeOf(i - 1), placeOf(i + 2)]
      const isOnLine = Math.abs(after.base - before.base) < SAME_LINE * before.height
      if (!isOnLine || after.left < before.left) continue
      const hasSpace = [i - 1, i + 2].some(at => m.FPDFText_GetUnicode(textPage, at) === SPACE)
      const isGap = after.left - before.right > LEAST_SPACE * before.height
      spaces.set(i, isGap && !hasSpace ? ' ' : '').set(i + 1, '')
    }
  })
  return spaces.size ? { order: [...Array(count).keys()], spaces } : null
}
