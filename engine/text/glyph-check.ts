// Whether a font really has a glyph for a character, and how wide it is. The copies of fonts in PDFs
// often hold only the letters that their text needs.
import type { EngineHost } from '../host'

/** Characters that few fonts have: the outline that two of them share is the missing glyph's. */
const RARE = [0xe123, 0xe124, 0xa4, 0xac, 0xfe, 0xb6, 0x2021, 0xf0]
const SPACE = 0x20
const NO_BREAK_SPACE = 0xa0

interface Space {
  /** False when the font has no space and words must be set apart by hand. */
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
  private readonly shapes = new Map<string, string | null>()
  private readonly missing = new Map<string, string | null>()
  private readonly spaces = new Map<string, Space>()

  constructor(private readonly host: EngineHost) {}

  /** The glyph's advance as a fraction of the em. */
  width(font: number, code: number): number {
    const { m, mem } = this.host
    return remember(this.widths, `${font} ${code}`, () =>
      mem.with(4, ptr =>
        m.FPDFFont_GetGlyphWidth(font, code, 1000, ptr) ? mem.f32(ptr) / 1000 : 0
      )
    )
  }

  /** A short description of the glyph's outline: "" when it is empty, null when there is none. */
  private shape(font: number, code: number): string | null {
    const { m, mem } = this.host
    return remember(this.shapes, `${font} ${code}`, () => {
      const path = m.FPDFFont_GetGlyphPath(font, code, 100)
      if (!path) return null
      const count = m.FPDFGlyphPath_CountGlyphSegments(path)
      if (count <= 0) return ''
      let shape = `${count}:`
      mem.with(8, ptr => {
        for (let i = 0; i < Math.min(6, count); i++) {
          const segment = m.FPDFGlyphPath_GetGlyphPathSegment(path, i)
          // PDFium gives outlines in ems: tell thousandths apart.
          if (m.FPDFPathSegment_GetPoint(segment, ptr, ptr + 4))
            shape += `${Math.round(mem.f32(ptr) * 1000)},${Math.round(mem.f32(ptr, 1) * 1000)};`
        }
      })
      return shape
    })
  }

  private missingShape(font: number): string | null {
    return remember(this.missing, String(font), () => {
      const seen = new Set<string>()
      for (const code of RARE) {
        const shape = this.shape(font, code)
        if (shape === null) continue
        if (seen.has(shape)) return shape
        seen.add(shape)
      }
      return null
    })
  }

  space(font: number): Space {
    return remember(this.spaces, String(font), () => {
      const w = this.width(font, SPACE)
      // Only a copy of a font in the document may lack its space.
      const likeMissing =
        this.host.m.FPDFFont_GetIsEmbedded(font) === 1 &&
        w === this.width(font, RARE[0]) &&
        this.shape(font, SPACE) === this.shape(font, RARE[0])
      if (w > 0 && !likeMissing) return { real: true, w }
      const narrow = [...'iltj.'].map(char => char.charCodeAt(0)).find(code => this.has(font, code))
      return { real: false, w: narrow ? this.width(font, narrow) : 0.28 }
    })
  }

  has(font: number, code: number): boolean {
    if (code === SPACE || code === NO_BREAK_SPACE) return this.space(font).real
    if (this.width(font, code) <= 0) return false
    const shape = this.shape(font, code)
    return !!shape && shape !== this.missingShape(font)
  }

  hasAll(font: number, text: string): boolean {
    return Array.from(text).every(char => this.has(font, char.codePointAt(0)!))
  }
}
