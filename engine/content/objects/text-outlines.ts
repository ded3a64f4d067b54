// Converts text objects to paths made of their glyph outlines, which look the same without the
// font.

import { byName } from '../../../common/by-name'
import { OBJECT } from '../../../common/page-objects'
import type { OpenDocument } from '../../open-document'
import type { PdfEngine } from '../../pdf-engine'
import { type LoadedPage, objectsOf, removeObject } from '../loaded-page'
import { editPage } from '../page-edit'
import { fillOf, isActive, strokeOf, strokeWidthOf } from './object-reading'
import { addPoints, type PathPoint, readPoints, WINDING } from './path-points'

/** Characters that draw nothing: none, space, line breaks, and PDFium's sign for a hyphen. */
const BLANK = new Set([0, 32, 13, 10, 65534])

/** Ligature glyphs, which PDFium's text page reports as separate characters. */
const LIGATURES = byName<number>({
  ff: 0xfb00,
  fi: 0xfb01,
  fl: 0xfb02,
  ffi: 0xfb03,
  ffl: 0xfb04,
  st: 0xfb06
})

/**
 * A text object's outline so far: a path handle, 0 before the first glyph, 'none' if it has no
 * outlines.
 */
type Outline = number | 'none'

/** Returns how many text objects became paths; text without glyph outlines stays as it is. */
export function textToOutlines(doc: OpenDocument, page: number, ks: number[]): number {
  const { engine } = doc
  const { m } = engine
  return editPage(doc, page, ctx => {
    const all = objectsOf(engine, ctx)
    const chosen = [...new Set(ks)]
      .sort((a, b) => b - a)
      .filter(k => all[k] !== undefined && m.FPDFPageObj_GetType(all[k]) === OBJECT.text)
    const outlines = outlinesOf(engine, ctx.getTextPage(), new Set(chosen.map(k => all[k])))
    let replaced = 0
    for (const k of chosen) {
      const outline = outlines.get(all[k]) ?? outlineAlone(engine, ctx, all[k])
      if (outline === 'none') continue
      if (outline) {
        paintLike(engine, outline, all[k])
        m.FPDFPage_InsertObjectAtIndex(ctx.pagePtr, outline, k + 1)
        ctx.edits?.redrawn.set(outline, all[k])
        replaced++
      }
      removeObject(engine, ctx, all[k])
    }
    return replaced
  })
}

function paintLike(engine: PdfEngine, path: number, text: number): void {
  const { m } = engine
  // ISO 32000-1, table 106: the low two bits of the rendering mode say fill, stroke, both or neither.
  const mode = m.FPDFTextObj_GetTextRenderMode(text) & 3
  m.FPDFPageObj_SetFillColor(path, ...(fillOf(engine, text) ?? [0, 0, 0, 255]))
  m.FPDFPageObj_SetStrokeColor(path, ...(strokeOf(engine, text) ?? [0, 0, 0, 255]))
  m.FPDFPageObj_SetStrokeWidth(path, strokeWidthOf(engine, text))
  m.FPDFPath_SetDrawMode(path, mode === 1 ? 0 : WINDING, mode === 1 || mode === 2)
}

/** PDFium's text page drops text that overprints the same text, unless the other objects are hidden. */
function outlineAlone(engine: PdfEngine, { pagePtr }: LoadedPage, object: number): Outline {
  const { m } = engine
  const others = objectsOf(engine, { pagePtr } as LoadedPage).filter(
    other => other !== object && isActive(engine, other)
  )
  for (const other of others) m.FPDFPageObj_SetIsActive(other, false)
  const text = m.FPDFText_LoadPage(pagePtr)
  const outline = outlinesOf(engine, text, new Set([object])).get(object)
  m.FPDFText_ClosePage(text)
  for (const other of others) m.FPDFPageObj_SetIsActive(other, true)
  return outline ?? 0
}

/** The outlines of those wanted objects that appear in the text page. */
function outlinesOf(engine: PdfEngine, text: number, wanted: Set<number>): Map<number, Outline> {
  const { m } = engine
  const outlines = new Map<number, Outline>()
  const count = m.FPDFText_CountChars(text)
  for (let i = 0; i < count; i++) {
    const object = m.FPDFText_GetTextObject(text, i)
    if (!wanted.has(object)) continue
    const outline = outlines.get(object) ?? 0
    outlines.set(object, outline)
    if (outline === 'none' || BLANK.has(m.FPDFText_GetUnicode(text, i))) continue
    const first = i
    const [x, y] = originOf(engine, text, i)
    const isSame = (other: number) => {
      const [otherX, otherY] = originOf(engine, text, other)
      return m.FPDFText_GetTextObject(text, other) === object && otherX === x && otherY === y
    }
    while (i + 1 < count && !BLANK.has(m.FPDFText_GetUnicode(text, i + 1)) && isSame(i + 1)) i++
    const points = glyphOf(engine, text, object, first, i)
    if (points) outlines.set(object, addPoints(engine, outline, points))
    else {
      if (outline) m.FPDFPageObj_Destroy(outline)
      outlines.set(object, 'none')
    }
  }
  return outlines
}

function originOf({ m, mem }: PdfEngine, text: number, char: number): [x: number, y: number] {
  return mem.with(16, ptr => {
    m.FPDFText_GetCharOrigin(text, char, ptr, ptr + 8)
    return [mem.f64(ptr), mem.f64(ptr, 1)]
  })
}

/** The outline of one glyph, which may be a ligature of several characters; null when there is none. */
function glyphOf(
  engine: PdfEngine,
  text: number,
  object: number,
  first: number,
  last: number
): PathPoint[] | null {
  const { m, mem } = engine
  const codes: number[] = []
  for (let i = first; i <= last; i++) codes.push(m.FPDFText_GetUnicode(text, i))
  const code = codes.length > 1 ? LIGATURES.get(String.fromCodePoint(...codes)) : codes[0]
  const font = m.FPDFTextObj_GetFont(object)
  const size = m.FPDFText_GetFontSize(text, first)
  const glyph = code && font && size && m.FPDFFont_GetGlyphPath(font, code, size)
  if (!glyph) return null
  const points = readPoints(engine, m.FPDFGlyphPath_CountGlyphSegments(glyph), segment =>
    m.FPDFGlyphPath_GetGlyphPathSegment(glyph, segment)
  )
  const [a, b, c, d] = mem.with(24, ptr =>
    m.FPDFText_GetMatrix(text, first, ptr) ? [0, 1, 2, 3].map(n => mem.f32(ptr, n)) : [1, 0, 0, 1]
  )
  const [x0, y0] = originOf(engine, text, first)
  // Outlines are in ems, from the character's origin.
  const placed = points.map(point => {
    const x = point.x * size
    const y = point.y * size
    return { ...point, x: x0 + a * x + c * y, y: y0 + b * x + d * y }
  })
  return fitsBox(engine, text, first, placed, size * Math.hypot(c, d)) ? placed : null
}

/** How far an outline may be off the box of its character, in ems. */
const TOLERANCE = 0.1

/** Whether the outline is of the glyph shown: the font may map the code point to another one. */
function fitsBox(
  { m, mem }: PdfEngine,
  text: number,
  char: number,
  points: PathPoint[],
  em: number
): boolean {
  if (!points.length) return true
  const xs = points.map(({ x }) => x)
  const ys = points.map(({ y }) => y)
  const sides = [Math.min(...xs), Math.max(...xs), Math.min(...ys), Math.max(...ys)]
  return mem.with(32, ptr => {
    if (!m.FPDFText_GetCharBox(text, char, ptr, ptr + 8, ptr + 16, ptr + 24)) return true
    return sides.every((side, i) => Math.abs(side - mem.f64(ptr, i)) <= TOLERANCE * em)
  })
}
