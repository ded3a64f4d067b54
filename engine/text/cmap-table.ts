// Which characters a font file has, read from its "cmap" table.

/** The sfnt version of a font with TrueType outlines. */
const TRUE_TYPE = 0x00010000
const MAX_CODE_POINT = 0x10ffff

const PLATFORM_UNICODE = 0
const PLATFORM_WINDOWS = 3
const SYMBOL_ENCODING = 0

/** A TrueType font's glyph ids by code point; null for other fonts. */
export function readCmap(font: Uint8Array): Map<number, number> | null {
  const view = new DataView(font.buffer, font.byteOffset, font.length)
  try {
    if (view.getUint32(0) !== TRUE_TYPE) return null
    const table = findTable(view, 'cmap')
    if (!table) return null
    const glyphs = new Map<number, number>()
    for (let i = 0; i < view.getUint16(table + 2); i++) {
      const record = table + 4 + i * 8
      const [platform, encoding] = [view.getUint16(record), view.getUint16(record + 2)]
      const isUnicode =
        platform === PLATFORM_UNICODE ||
        (platform === PLATFORM_WINDOWS && encoding !== SYMBOL_ENCODING)
      if (isUnicode) readSubtable(view, table + view.getUint32(record + 4), glyphs)
    }
    return glyphs.size ? glyphs : null
  } catch {
    // The table points beyond the end of the file.
    return null
  }
}

function findTable(view: DataView, name: string): number | null {
  for (let i = 0; i < view.getUint16(4); i++) {
    const record = 12 + i * 16
    const tag = [0, 1, 2, 3].map(at => String.fromCharCode(view.getUint8(record + at))).join('')
    if (tag === name) return view.getUint32(record + 8)
  }
  return null
}

function readSubtable(view: DataView, at: number, glyphs: Map<number, number>): void {
  const format = view.getUint16(at)
  if (format === 4) readSegments(view, at, glyphs)
  if (format === 12)
    for (let i = 0; i < view.getUint32(at + 12); i++) {
      const group = at + 16 + i * 12
      const [first, last, glyph] = [0, 4, 8].map(part => view.getUint32(group + part))
      for (let code = first; code <= Math.min(last, MAX_CODE_POINT); code++)
        glyphs.set(code, glyph + code - first)
    }
}

/** Format 4: a glyph id is the code point plus idDelta, or is looked up through idRangeOffset. */
function readSegments(view: DataView, at: number, glyphs: Map<number, number>): void {
  const size = view.getUint16(at + 6)
  const ends = at + 14
  const starts = ends + size + 2
  for (let i = 0; i < size; i += 2) {
    const [start, end] = [view.getUint16(starts + i), view.getUint16(ends + i)]
    const delta = view.getUint16(starts + size + i)
    const lookup = starts + 2 * size + i
    const offset = view.getUint16(lookup)
    for (let code = start; code <= end && code < 0xffff; code++) {
      const found = offset ? view.getUint16(lookup + offset + (code - start) * 2) : code
      const glyph = offset && !found ? 0 : (found + delta) & 0xffff
      if (glyph) glyphs.set(code, glyph)
    }
  }
}
