// Whether a font really has a glyph for a character, and how wide it is. Embedded fonts are
// often subsets that hold only the glyphs their text needs.
import type { PdfEngine } from '../pdf-engine'

/** Characters that few fonts have: the outline that two of them share is that of .notdef. */
const RARE = [0xe123, 0xe124, 0xa4, 0xac, 0xfe, 0xb6, 0x2021, 0xf0]
const SPACE = 0x20
const NO_BREAK_SPACE = 0xa0

interface Space {
  /** False when the font has no space glyph, so that each word must be positioned on its own. */
  real: boolean
  w: number
}

function remember<T>(cache: Map<string, T>, key: string, make: () => T): T {
  const known = cache.get(key)
  if (known !== undefined) return known
  const value = make()
  cache.set(key, value)
  return value
}

/** Lives as long as one typesetting job; fonts are PDFium's handles. */
export class GlyphCheck {
  private readonly widths = new Map<string, number>()
  private readonly outlines = new Map<string, string | null>()
  private readonly notdefs = new Map<string, string | null>()
  private readonly spaces = new Map<string, Space>()

  constructor(private readonly engine: PdfEngine) {}

  /** The glyph's advance as a fraction of the em. */
  width(font: number, code: number): number {
    const { m, mem } = this.engine
    return remember(this.widths, `${font} ${code}`, () =>
      mem.with(4, ptr =>
        m.FPDFFont_GetGlyphWidth(font, code, 1000, ptr) ? mem.f32(ptr) / 1000 : 0
      )
    )
  }

  /** A fingerprint of the glyph's outline: "" when it is empty, null when there is none. */
  private outline(font: number, code: number): string | null {
    const { m, mem } = this.engine
    return remember(this.outlines, `${font} ${code}`, () => {
      const path = m.FPDFFont_GetGlyphPath(font, code, 100)
      if (!path) return null
      const count = m.FPDFGlyphPath_CountGlyphSegments(path)
      if (count <= 0) return ''
      let outline = `${count}:`
      mem.with(8, ptr => {
        for (let i = 0; i < Math.min(6, count); i++) {
          const segment = m.FPDFGlyphPath_GetGlyphPathSegment(path, i)
          // PDFium gives outlines in ems: compare them to a thousandth.
          if (m.FPDFPathSegment_GetPoint(segment, ptr, ptr + 4))
            outline += `${Math.round(mem.f32(ptr) * 1000)},${Math.round(mem.f32(ptr, 1) * 1000)};`
        }
      })
      return outline
    })
  }

  private notdefOutline(font: number): string | null {
    return remember(this.notdefs, String(font), () => {
      const seen = new Set<string>()
      for (const code of RARE) {
        const outline = this.outline(font, code)
        if (outline === null) continue
        if (seen.has(outline)) return outline
        seen.add(outline)
      }
      return null
    })
  }

  space(font: number): Space {
    return remember(this.spaces, String(font), () => {
      const w = this.width(font, SPACE)
      // Only an embedded subset may lack the space glyph.
      const isNotdef =
        this.engine.m.FPDFFont_GetIsEmbedded(font) === 1 &&
        w === this.width(font, RARE[0]) &&
        this.outline(font, SPACE) === this.outline(font, RARE[0])
      if (w > 0 && !isNotdef) return { real: true, w }
      const narrow = [...'iltj.'].map(char => char.charCodeAt(0)).find(code => this.has(font, code))
      return { real: false, w: narrow ? this.width(font, narrow) : 0.28 }
    })
  }

  has(font: number, code: number): boolean {
    if (code === SPACE || code === NO_BREAK_SPACE) return this.space(font).real
    if (this.width(font, code) <= 0) return false
    const outline = this.outline(font, code)
    return !!outline && outline !== this.notdefOutline(font)
  }

  hasAll(font: number, text: string): boolean {
    return Array.from(text).every(char => this.has(font, char.codePointAt(0)!))
  }
}
