// A large first letter that reaches down several lines. Where it shares the baseline of the last of them, PDFium reads
// it there: "ottingham is a town … Nthe next line".

import { pdfRectToPage } from '../geometry'
import type { PdfEngine } from '../pdf-engine'
import type { PageGeometry, PageText } from '../types'
import type { RowOrder } from './row-order'

/** In heights of the letters beside it: how high it is at least, and how far away they may begin. */
const LEAST_HEIGHT = 1.7
const WIDEST_GAP = 0.8
const MOST_LINES = 8
/** Its paragraph may go on below it, or come after others. */
const MOST_BETWEEN = 60
/** Small letters are passed over quickly. */
const CAPS = /(?![\0-@[-\xbf])\p{Lu}(?:(?<=\s.)(?=\p{L})|(?<=(?:^|\r\n).)(?=\s*$|\r))/gu

/** The rows with such letters before their first lines; null stands for PDFium's own order. `all` is the page's text. */
export function withDropCaps(
  engine: PdfEngine,
  textPage: number,
  all: string,
  rows: RowOrder | null
): RowOrder | null {
  const { m, mem } = engine
  // Characters beyond the first 65,536 take two places in a text.
  if (all.length !== m.FPDFText_CountChars(textPage)) return rows
  const moved: { chars: number[]; to: number }[] = []
  mem.with(32, ptr => {
    const boxAt = (index: number, at: number) =>
      m.FPDFText_GetLooseCharBox(textPage, index, ptr + 16 * at)
        ? [0, 1, 2, 3].map(i => mem.f32(ptr, 4 * at + i))
        : [0, 0, 0, 0]
    /** Browsers paint floats before all text. */
    const lineBehind = (cap: number) => {
      const [, top, right, bottom] = boxAt(cap, 0)
      let start = all.indexOf('\n', cap) + 1
      for (let lines = 0; start > 0 && lines < MOST_BETWEEN; lines++) {
        const [left, lineTop, , lineBottom] = boxAt(start, 1)
        const height = lineTop - lineBottom
        const middle = (lineTop + lineBottom) / 2
        const isBeside =
          Math.abs(left - right) < WIDEST_GAP * height && middle < top && middle > bottom
        if (isBeside && top - bottom >= LEAST_HEIGHT * height) return start
        start = all.indexOf('\n', start) + 1
      }
      return 0
    }
    for (const { index: cap } of all.matchAll(CAPS)) {
      const [, top, right, bottom] = boxAt(cap, 0)
      // Where it was painted after its paragraph, it is a line of its own behind all others.
      const isLine = !/\p{L}/u.test(all.charAt(cap + 1))
      let [nextLeft, nextTop, , nextBottom] = isLine ? [0, 0, 0, 0] : boxAt(cap + 1, 1)
      const isLarge = () => {
        const height = nextTop - nextBottom
        return height > 0 && top - bottom >= LEAST_HEIGHT * height
      }
      // Most are as high as the letters behind them.
      if (!isLine && !isLarge()) continue
      let first = cap
      let end = cap + 1
      for (let lines = 0; end > 0 && lines < (isLine ? MOST_BETWEEN : MOST_LINES); lines++) {
        const start = all.lastIndexOf('\n', end - 1) + 1
        end = start - 1
        if (start === cap) continue
        const [left, lineTop, , lineBottom] = boxAt(start, 1)
        const middle = (lineTop + lineBottom) / 2
        if (isLine && first === cap) {
          ;[nextLeft, nextTop, nextBottom] = [left, lineTop, lineBottom]
        }
        const height = nextTop - nextBottom
        const isBeside = Math.abs(left - right) < WIDEST_GAP * height && middle < top
        if (isLine && first === cap && !(isBeside && middle > bottom)) continue
        if (!isLarge()) break
        if (!isBeside || Math.abs(left - nextLeft) > height) break
        first = start
      }
      // With the line break before it, which then follows.
      if (first < cap) moved.push({ chars: isLine ? [cap, cap - 2, cap - 1] : [cap], to: first })
      else if (isLine) {
        const line = lineBehind(cap)
        if (line > cap + 3) moved.push({ chars: [cap, cap + 1, cap + 2], to: line })
      }
    }
  })
  if (!moved.length) return rows
  const order = [...(rows?.order ?? Array(all.length).keys())]
  for (const { chars, to } of moved) {
    for (const char of chars) order.splice(order.indexOf(char), 1)
    order.splice(order.indexOf(to), 0, ...chars)
  }
  return { spaces: new Map(), ...rows, order }
}

/** Gives large first letters the boxes of their ink: their cells reach over the lines above and below. */
export function lowerDropCaps(
  { m, mem }: PdfEngine,
  textPage: number,
  geo: PageGeometry,
  { chars, boxes, n }: PageText,
  indexOf: (i: number) => number
): void {
  for (let i = 0; i < n; i++) {
    let next = i + 1
    while (next < n && next < i + 6 && !boxes[4 * next + 3]) next++
    const height = boxes[4 * next + 3]
    if (!(height && boxes[4 * i + 3] >= LEAST_HEIGHT * height)) continue
    const isBeside = Math.abs(boxes[4 * next] - boxes[4 * i] - boxes[4 * i + 2]) < height
    if (!isBeside || !/^\p{Lu}$/u.test(chars[i]) || !/^\p{L}$/u.test(chars[next])) continue
    mem.with(32, ptr => {
      m.FPDFText_GetCharBox(textPage, indexOf(i), ptr, ptr + 8, ptr + 16, ptr + 24)
      const [left, right, bottom, top] = [0, 1, 2, 3].map(at => mem.f64(ptr, at))
      if (!(right > left && top > bottom)) return
      const { x, y, w, h } = pdfRectToPage(geo, left, bottom, right, top)
      boxes.set([x, y, w, h], 4 * i)
    })
  }
}
