// CID fonts with our own CIDToGIDMap and ToUnicode CMap (ISO 32000-1, 9.10.3). The CMap that PDFium
// writes maps the hyphen to the soft hyphen, because the two share a glyph.
import type { EngineHost } from '../host'

/** A CID, with the code point and the glyph id that it stands for. */
interface FontCode {
  code: number
  character: number
  glyph: number
}

/** Loads a font with these codes, in ascending order; 0 when it can't be used. */
export function loadCidFont(
  { m, mem }: EngineHost,
  docPtr: number,
  font: Uint8Array,
  codes: FontCode[]
): number {
  // The CIDToGIDMap has two bytes for each CID.
  const glyphs = new DataView(new ArrayBuffer(2 * (codes[codes.length - 1].code + 1)))
  for (const { code, glyph } of codes) glyphs.setUint16(code * 2, glyph)
  return mem.withBytes(font, fontPtr =>
    mem.withBytes(new Uint8Array(glyphs.buffer), glyphsPtr =>
      m.FPDFText_LoadCidType2Font(
        docPtr,
        fontPtr,
        font.length,
        toUnicodeRanges(codes),
        glyphsPtr,
        glyphs.byteLength
      )
    )
  )
}

/** A text's UTF-16 code units in hexadecimal. */
export const hex = (text: string) =>
  Array.from({ length: text.length }, (_, i) =>
    text.charCodeAt(i).toString(16).toUpperCase().padStart(4, '0')
  ).join('')

/** The ToUnicode CMap of these CIDs, as ranges. */
function toUnicodeRanges(codes: FontCode[]): string {
  const ranges: { first: FontCode; last: FontCode }[] = []
  for (const next of codes) {
    const range = ranges[ranges.length - 1]
    // Within a range only the low bytes may change.
    const follows =
      range?.last.code === next.code - 1 &&
      range.last.character === next.character - 1 &&
      next.code & 0xff &&
      next.character & 0xff
    if (follows) range.last = next
    else ranges.push({ first: next, last: next })
  }
  const lines = ranges.map(({ first, last }) => {
    const span = [first, last].map(({ code }) => `<${hex(String.fromCharCode(code))}>`)
    return `${span.join(' ')} <${hex(String.fromCodePoint(first.character))}>`
  })
  return toUnicodeCMap('bfrange', lines)
}

/** A CMap holds at most this many lines in a section. */
const SECTION = 100

/** A ToUnicode CMap with these bfchar or bfrange lines. */
export function toUnicodeCMap(kind: 'bfchar' | 'bfrange', lines: string[]): string {
  const sections: string[] = []
  for (let at = 0; at < lines.length; at += SECTION) {
    const section = lines.slice(at, at + SECTION)
    sections.push(`${section.length} begin${kind}`, ...section, `end${kind}`)
  }
  return [
    '/CIDInit /ProcSet findresource begin',
    '12 dict begin',
    'begincmap',
    '/CIDSystemInfo << /Registry (Adobe) /Ordering (UCS) /Supplement 0 >> def',
    '/CMapName /Adobe-Identity-UCS def',
    '/CMapType 2 def',
    '1 begincodespacerange',
    '<0000> <FFFF>',
    'endcodespacerange',
    ...sections,
    'endcmap',
    'CMapName currentdict /CMap defineresource pop',
    'end',
    'end',
    ''
  ].join('\n')
}
