// The direction in which each character's line runs, on pages where not all text runs level to the right.
import { isCjk } from '../../common/scripts'
import { HAS_BOX } from '../../common/text-flags'
import type { PdfEngine } from '../pdf-engine'
import type { PageText } from '../types'

const QUARTER = Math.PI / 2
/** A line that is off by less than this many radians, as on many scans, counts as straight. */
const STRAIGHT = 0.01

/**
 * The direction of a character's baseline as PDFium measures it: clockwise, from 0 to two pi. PDFium itself takes
 * oblique letters for slanted lines, but it knows quickly what is neither.
 */
export function lineAngle({ m, mem }: PdfEngine, textPage: number, index: number): number {
  if (m.FPDFText_GetCharAngle(textPage, index) === 0) return 0
  return mem.with(24, ptr => {
    m.FPDFText_GetMatrix(textPage, index, ptr)
    const angle = -Math.atan2(mem.f32(ptr, 1), mem.f32(ptr))
    return angle < 0 ? angle + 4 * QUARTER : angle
  })
}

/** A character on a page that is turned until a line at `angle` runs level, by two corners of its cell and its origin. */
export function onLevelLine(angle: number, [x1, y1, x2, y2]: number[], [x, y]: number[]) {
  // PDFium measures this angle clockwise.
  const [cos, sin] = [Math.cos(angle), -Math.sin(angle)]
  const along = [x1 * cos + y1 * sin, x2 * cos + y2 * sin]
  const across = [y1 * cos - x1 * sin, y2 * cos - x2 * sin]
  return {
    left: Math.min(...along),
    top: Math.max(...across),
    right: Math.max(...along),
    bottom: Math.min(...across),
    height: Math.abs(across[0] - across[1]),
    base: y * cos - x * sin
  }
}

/**
 * A character's direction on the displayed page, clockwise in radians; 0 for text that reads as usual.
 * `turns` is the page's rotation in quarters.
 */
export function charAngle(
  { m, mem }: PdfEngine,
  textPage: number,
  index: number,
  turns: number
): number {
  const isLevel = m.FPDFText_GetCharAngle(textPage, index) === 0
  const exact = isLevel
    ? turns
    : mem.with(24, ptr => {
        m.FPDFText_GetMatrix(textPage, index, ptr)
        const flipped = m.FPDFText_GetFontSize(textPage, index) < 0 ? 2 : 0
        return turns + 4 + flipped - Math.atan2(mem.f32(ptr, 1), mem.f32(ptr)) / QUARTER
      })
  const quarter = Math.round(exact)
  return ((Math.abs(exact - quarter) * QUARTER < STRAIGHT ? quarter : exact) % 4) * QUARTER
}

/** Adds `angles` and `heights` to the text; `indexOf` gives a character's index in PDFium's text page. */
export function addDirections(
  engine: PdfEngine,
  textPage: number,
  turns: number,
  text: PageText,
  indexOf: (i: number) => number
): void {
  const { n, boxes, flags } = text
  const angles = new Float32Array(n)
  // Two neighbours as high as each other are on one level line, and asking takes time.
  const isLevelWith = (i: number, at = i * 4) =>
    flags[i - 1] & HAS_BOX && boxes[at + 1] === boxes[at - 3] && boxes[at + 3] === boxes[at - 1]
  for (let i = 0; i < n; i++)
    if (flags[i] & HAS_BOX)
      angles[i] = isLevelWith(i) ? angles[i - 1] : charAngle(engine, textPage, indexOf(i), turns)
  markVertical(text, angles)
  if (!angles.some(angle => angle)) return
  const fontHeight = fontHeights(engine, textPage)
  text.angles = angles
  text.heights = Float32Array.from(angles, (angle, i) => {
    const [w, h] = [boxes[i * 4 + 2], boxes[i * 4 + 3]]
    const quarters = angle / QUARTER
    if (Math.abs(quarters - Math.round(quarters)) < 1e-3) return Math.round(quarters) % 2 ? w : h
    // The box is the upright one around the slanted cell.
    const sides = (w + h) / (Math.abs(Math.cos(angle)) + Math.abs(Math.sin(angle)))
    const height = fontHeight(indexOf(i))
    return height > 0 && height < sides ? height : sides / 2
  })
}

/** How high the cells of a character's font are on the page, from descent to ascent. */
function fontHeights({ m, mem }: PdfEngine, textPage: number): (index: number) => number {
  let known = { object: 0, height: 0 }
  return index => {
    const object = m.FPDFText_GetTextObject(textPage, index)
    if (object === known.object) return known.height
    const height = mem.with(24, ptr => {
      const font = m.FPDFTextObj_GetFont(object)
      const size = m.FPDFText_GetFontSize(textPage, index)
      if (!m.FPDFFont_GetAscent(font, size, ptr) || !m.FPDFFont_GetDescent(font, size, ptr + 4))
        return 0
      const upright = mem.f32(ptr) - mem.f32(ptr, 1)
      m.FPDFText_GetMatrix(textPage, index, ptr)
      const [a, b, c, d] = [0, 1, 2, 3].map(k => mem.f32(ptr, k))
      return Math.abs((upright * (a * d - b * c)) / (Math.hypot(a, b) || 1))
    })
    known = { object, height }
    return height
  }
}

/** Ideographs that stand below each other are a line that runs down. */
function markVertical({ n, chars, boxes, flags }: PageText, angles: Float32Array): void {
  const isColumn = (i: number, next: number) => {
    if (!(flags[i] & flags[next] & HAS_BOX) || !isCjk(chars[i]) || !isCjk(chars[next])) return false
    const [x, y, w, h] = boxes.subarray(i * 4, i * 4 + 4)
    const [nextX, nextY, nextW, nextH] = boxes.subarray(next * 4, next * 4 + 4)
    const size = Math.max(w, h, nextW, nextH)
    const down = nextY + nextH / 2 - y - h / 2
    return Math.abs(nextX + nextW / 2 - x - w / 2) < size / 2 && down > size / 2 && down < 2 * size
  }
  for (let i = 1; i < n; i++)
    if (chars[i] > '\u2e80' && !angles[i] && isColumn(i - 1, i)) angles[i - 1] = angles[i] = QUARTER
}
