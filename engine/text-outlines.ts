// Turning text into the outlines of its letters, which look the same without the font.
import { OBJECT } from './content-types'
import type { EngineHost } from './host'
import { objectsOf, removeObject } from './loaded-page'
import { fillOf } from './object-reading'
import { editPage } from './page-edit'
import { addPoints, readPoints } from './path-points'

/** Characters that draw nothing: none, space, line breaks, and PDFium's sign for a hyphen. */
const BLANK = new Set([0, 32, 13, 10, 65534])

const WINDING = 2

/** Answers how many text objects became paths; text without outlines stays as it is. */
export function textToOutlines(host: EngineHost, id: string, page: number, ks: number[]): number {
  const { m, mem } = host
  return editPage(host, id, page, ctx => {
    const all = objectsOf(host, ctx)
    const chosen = [...new Set(ks)]
      .sort((a, b) => b - a)
      .filter(k => all[k] !== undefined && m.FPDFPageObj_GetType(all[k]) === OBJECT.text)
    /** The outline of each text object so far; null for those that must stay text. */
    const outlines = new Map<number, number | null>(chosen.map(k => [all[k], 0]))

    const text = ctx.getTextPage()
    const count = m.FPDFText_CountChars(text)
    for (let i = 0; i < count; i++) {
      const object = m.FPDFText_GetTextObject(text, i)
      const outline = outlines.get(object)
      const code = m.FPDFText_GetUnicode(text, i)
      if (outline === undefined || outline === null || BLANK.has(code)) continue
      const font = m.FPDFTextObj_GetFont(object)
      const size = m.FPDFText_GetFontSize(text, i)
      if (!font || !size) continue
      const glyph = m.FPDFFont_GetGlyphPath(font, code, size)
      if (!glyph) {
        if (outline) m.FPDFPageObj_Destroy(outline)
        outlines.set(object, null)
        continue
      }
      const points = readPoints(host, m.FPDFGlyphPath_CountGlyphSegments(glyph), segment =>
        m.FPDFGlyphPath_GetGlyphPathSegment(glyph, segment)
      )
      const [a, b, c, d, x0, y0] = mem.with(40, ptr => {
        const known = m.FPDFText_GetMatrix(text, i, ptr)
        const matrix = known ? [0, 1, 2, 3].map(n => mem.f32(ptr, n)) : [1, 0, 0, 1]
        m.FPDFText_GetCharOrigin(text, i, ptr + 24, ptr + 32)
        return [...matrix, mem.f64(ptr + 24), mem.f64(ptr + 32)]
      })
      // Outlines are in ems, from the character's origin.
      const placed = points.map(point => {
        const x = point.x * size
        const y = point.y * size
        return { ...point, x: x0 + a * x + c * y, y: y0 + b * x + d * y }
      })
      outlines.set(object, addPoints(host, outline, placed))
    }

    let replaced = 0
    for (const k of chosen) {
      const outline = outlines.get(all[k])
      if (outline === null) continue
      if (outline) {
        m.FPDFPageObj_SetFillColor(outline, ...(fillOf(host, all[k]) ?? [0, 0, 0, 255]))
        m.FPDFPath_SetDrawMode(outline, WINDING, false)
        m.FPDFPage_InsertObjectAtIndex(ctx.pagePtr, outline, k + 1)
        replaced++
      }
      removeObject(host, ctx, all[k])
    }
    return replaced
  })
}
