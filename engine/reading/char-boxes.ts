// Boxes of characters where PDFium's aren't of use: their font is missing, has no glyphs at all, or claims to reach
// far beyond them.
import type { PdfEngine } from '../pdf-engine'
import { type Bounds, include } from '../polygons'

/** PDFium gives a character without an outline a box of a thousandth of an em. */
const FLAT_PART = 0.01
/** In points: what is wider and higher is an outline, as no text is a hundred times as large. */
const LEAST_OUTLINE = 1.5

interface CharBox extends Bounds {
  /** Whether this is the glyph cell, standing in for an outline that isn't there. */
  isCell: boolean
}

/**
 * The box of a character in user space: around its outline, or else its glyph cell. Null for white
 * space and for characters that PDFium inserted.
 */
export const charBox = (engine: PdfEngine, textPage: number, index: number): CharBox | null =>
  engine.mem.with(BOX_BYTES, ptr => readBox(engine, textPage, index, ptr))

const BOX_BYTES = 32

const isGenerated = (m: PdfEngine['m'], textPage: number, index: number) =>
  m.FPDFText_IsGenerated(textPage, index) === 1

function readBox(engine: PdfEngine, textPage: number, index: number, ptr: number): CharBox | null {
  const { m, mem } = engine
  const code = m.FPDFText_GetUnicode(textPage, index)
  // PDFium inserts neither letters nor digits, which are most of all characters.
  const isDrawn = code > 0x2d && code < 0x7f
  if (!isDrawn && (!String.fromCharCode(code).trim() || isGenerated(m, textPage, index)))
    return null
  if (!m.FPDFText_GetCharBox(textPage, index, ptr, ptr + 8, ptr + 16, ptr + 24)) return null
  const left = mem.f64(ptr)
  const right = mem.f64(ptr, 1)
  const bottom = mem.f64(ptr, 2)
  const top = mem.f64(ptr, 3)
  const outline = { left, bottom, right, top, isCell: false }
  if (Math.min(right - left, top - bottom) > LEAST_OUTLINE) return outline
  if (!m.FPDFText_GetLooseCharBox(textPage, index, ptr)) return outline
  const [x1, y2, x2, y1] = [mem.f32(ptr), mem.f32(ptr, 1), mem.f32(ptr, 2), mem.f32(ptr, 3)]
  const isFlat = (height: number) =>
    right - left < (x2 - x1) * FLAT_PART || top - bottom < height * FLAT_PART
  if (!isFlat(y2 - y1)) return outline
  // Beside the highest cells, a hyphen looks flat, too.
  const highest = HIGHEST_CELL * levelSize(engine, textPage, index)
  if (highest && !isFlat(Math.min(highest, y2 - y1))) return outline
  // In vertical writing PDFium puts the flat box an em too far left, in the next column, and
  // widens the cell to hold it.
  const isUpright = m.FPDFText_GetCharAngle(textPage, index) === 0
  const isDoubled = isUpright && Math.abs(right - (x1 + x2) / 2) < (x2 - x1) * FLAT_PART
  return { left: isDoubled ? right : x1, bottom: y1, right: x2, top: y2, isCell: true }
}

/**
 * The rectangles of a character range, one for each text object. Null when every character has an
 * outline, so that PDFium's own rectangles serve.
 */
export function cellRects(
  engine: PdfEngine,
  textPage: number,
  start: number,
  count: number
): Bounds[] | null {
  const { m } = engine
  const total = m.FPDFText_CountChars(textPage)
  const end = count < 0 ? total : Math.min(total, start + count)
  const rects = new Map<number, Bounds>()
  let hasCells = false
  engine.mem.with(BOX_BYTES, ptr => {
    for (let i = Math.max(0, start); i < end; i++) {
      const box = readBox(engine, textPage, i, ptr)
      if (!box) continue
      hasCells ||= box.isCell
      const object = m.FPDFText_GetTextObject(textPage, i)
      const rect = rects.get(object) ?? box
      include(rect, box.left, box.bottom)
      include(rect, box.right, box.top)
      rects.set(object, rect)
    }
  })
  return hasCells ? [...rects.values()] : null
}

/** The cells of most fonts are lower than this, in ems. The others' reach over the lines above and below. */
const HIGHEST_CELL = 2
/** How far letters reach from the baseline, in ems. */
const [ASCENT, DESCENT] = [1.05, 0.35]

interface Reach {
  ascent: number
  descent: number
}

/** The size of a level character on the page; 0 for any other. */
const levelSize = ({ m, mem }: PdfEngine, textPage: number, index: number) =>
  mem.with(24, ptr => {
    m.FPDFText_GetMatrix(textPage, index, ptr)
    const isLevel = !mem.f32(ptr, 1) && !mem.f32(ptr, 2)
    return isLevel ? Math.abs(mem.f32(ptr, 3) * m.FPDFText_GetFontSize(textPage, index)) : 0
  })

/** Tells how far the letters of level text reach whose glyph cells are far higher; null for any other. */
export function highCells(engine: PdfEngine, textPage: number) {
  const { m, mem } = engine
  let known: { object: number; em: number; reach: Reach } | undefined
  let inked: Map<string, Reach> | undefined
  const keyOf = (object: number, em: number) => `${m.FPDFTextObj_GetFont(object)} ${em.toFixed(3)}`
  const emOf = (index: number) => levelSize(engine, textPage, index)
  /** How far the ink of each font reaches: the sizes of bitmap fonts say nothing of their letters. */
  const readInk = () => {
    const reaches = new Map<string, Reach>()
    let last = { object: 0, key: '' }
    mem.with(48, ptr => {
      for (let i = 0, count = m.FPDFText_CountChars(textPage); i < count; i++) {
        const object = m.FPDFText_GetTextObject(textPage, i)
        if (!object) continue
        if (object !== last.object) last = { object, key: keyOf(object, emOf(i)) }
        m.FPDFText_GetCharBox(textPage, i, ptr, ptr + 8, ptr + 16, ptr + 24)
        m.FPDFText_GetCharOrigin(textPage, i, ptr + 32, ptr + 40)
        const [bottom, top, base] = [2, 3, 5].map(at => mem.f64(ptr, at))
        const reach = reaches.get(last.key) ?? { ascent: 0, descent: 0 }
        reach.ascent = Math.max(reach.ascent, top - base)
        reach.descent = Math.max(reach.descent, base - bottom)
        reaches.set(last.key, reach)
      }
    })
    return reaches
  }
  return (index: number, height: number, fontSize: number): Reach | null => {
    // Most text isn't scaled, and needn't be looked at any closer.
    if (height <= HIGHEST_CELL * fontSize) return null
    const object = m.FPDFText_GetTextObject(textPage, index)
    if (object !== known?.object) {
      const em = emOf(index)
      const reach = { ascent: ASCENT * em, descent: DESCENT * em }
      if (em && height > HIGHEST_CELL * em) {
        inked ??= readInk()
        const ink = inked.get(keyOf(object, em))
        if (ink && ink.ascent + ink.descent > HIGHEST_CELL * em) Object.assign(reach, ink)
      }
      known = { object, em, reach }
    }
    return known.em && height > HIGHEST_CELL * known.em ? known.reach : null
  }
}
