// New text on a page: lines at given points, and glyphs that the page has already shaped.
import type { AddTextSpec, GlyphRun, PlaceGlyphsSpec, TextLine } from '../content/content-types'
import { markActualText } from '../content/marks'
import { addToPage } from '../content/page-edit'
import { alphaOf, placeText } from '../content/placing'
import type { EngineHost } from '../host'
import { readCmap } from './cmap-table'
import { fitsWinAnsi, loadFont, measuringDoc, newText, STD_FONTS } from './fonts'
import { inVisualOrder } from './visual-order'

/** Adds lines of text; answers how many could be set. */
export function addText(host: EngineHost, id: string, page: number, spec: AddTextSpec): number {
  const geo = host.geo(id, page)
  const alpha = alphaOf(spec.opacity)
  return addToPage(host, id, page, spec, inserter => {
    for (const line of spec.lines) {
      if (!line.text) continue
      const font = fontFor(host, spec, line)
      const object = newText(host, inserter.docPtr, font, spec.size, line.text)
      if (!object) continue
      const color = line.color ?? spec.color
      placeText(host, geo, object, line, { ...spec, color, alpha })
      inserter.add(object)
    }
    return inserter.count
  })
}

function fontFor({ fontData }: EngineHost, spec: AddTextSpec, line: TextLine): string {
  let font = line.font ?? spec.font
  const { fallback, stdFaces } = spec
  if (fallback && STD_FONTS.includes(font) && !fitsWinAnsi(line.text) && fontData.has(fallback))
    font = fallback
  const face = stdFaces?.[font]
  return face && fontData.has(face) ? face : font
}

/** Adds glyphs by glyph id. Each gets its share of the text as ActualText, for search and copying. */
export function placeGlyphs(
  host: EngineHost,
  id: string,
  page: number,
  spec: PlaceGlyphsSpec
): number {
  const { m, mem } = host
  const geo = host.geo(id, page)
  const look = { color: spec.color, alpha: alphaOf(spec.opacity), angle: spec.angle }
  const isFont = (name: string) => !STD_FONTS.includes(name) && host.fontData.has(name)
  const runs = spec.runs.filter(({ font }) => isFont(font))
  const actualTexts = spec.text === undefined ? null : actualTextPerGlyph(host, runs, spec.text)
  return addToPage(host, id, page, spec, inserter => {
    for (const run of runs) {
      const font = loadFont(host, inserter.docPtr, run.font, 'glyphs')!
      for (let i = 0; i < run.glyphs.length; i++) {
        const object = m.FPDFPageObj_CreateTextObj(inserter.docPtr, font, spec.size)
        mem.with(4, ptr => {
          m.pdfium.HEAPU32[ptr >> 2] = run.glyphs[i]
          m.FPDFText_SetCharcodes(object, ptr, 1)
        })
        placeText(host, geo, object, { x: run.xs[i], y: run.ys[i] }, look)
        inserter.add(object)
        // Readers honour ActualText only on the innermost marked-content sequence.
        if (actualTexts)
          markActualText(host, inserter.docPtr, object, actualTexts[inserter.count - 1])
      }
    }
    return inserter.count
  })
}

/** The ActualText of every glyph: word for word where the spaces agree, else evenly. */
function actualTextPerGlyph({ fontData }: EngineHost, runs: GlyphRun[], text: string): string[] {
  const isSpace = runs.flatMap(({ font, glyphs }) => {
    const space = readCmap(fontData.get(font)!)?.get(' '.charCodeAt(0))
    return Array.from(glyphs, glyph => glyph === space)
  })
  const share = (chars: string[], glyphs: number) =>
    Array.from({ length: glyphs }, (_, i) => {
      const [from, to] = [i, i + 1].map(at => Math.round((at * chars.length) / glyphs))
      return chars.slice(from, to).join('')
    })
  const ordered = inVisualOrder(text)
  const words = ordered.split(' ')
  const spaces = isSpace.flatMap((space, i) => (space ? [i] : []))
  if (words.length !== spaces.length + 1) return share(Array.from(ordered), isSpace.length)
  return words.flatMap((word, i) => {
    const [from, to] = [i ? spaces[i - 1] + 1 : 0, spaces[i] ?? isSpace.length]
    const parts = share(Array.from(word), to - from)
    return i < spaces.length ? [...parts, ' '] : parts
  })
}

/** How wide the text is in this font, in points; 0 when it can't be measured. */
export function measureText(
  host: EngineHost,
  id: string,
  font: string,
  size: number,
  text: string
): number {
  const { m, mem } = host
  host.peek(id)
  const object = newText(host, measuringDoc(host), font, size, text)
  if (!object) return 0
  try {
    return mem.with(16, ptr =>
      m.FPDFPageObj_GetBounds(object, ptr, ptr + 4, ptr + 8, ptr + 12)
        ? mem.f32(ptr, 2) - mem.f32(ptr)
        : 0
    )
  } finally {
    m.FPDFPageObj_Destroy(object)
  }
}
