// Looking a code point up in the Unicode subtables (formats 4 and 12) of an OpenType "cmap" table.

const PLATFORM_UNICODE = 0
const PLATFORM_WINDOWS = 3
const SYMBOL_ENCODING = 0

/** The glyph that shows a character; 0 for none. */
export function glyphFor(cmap: Buffer, code: number): number {
  for (let record = 4; record < 4 + 8 * cmap.readUInt16BE(2); record += 8) {
    const [platform, encoding] = [cmap.readUInt16BE(record), cmap.readUInt16BE(record + 2)]
    const isUnicode =
      platform === PLATFORM_UNICODE ||
      (platform === PLATFORM_WINDOWS && encoding !== SYMBOL_ENCODING)
    if (!isUnicode) continue
    const subtable = cmap.subarray(cmap.readUInt32BE(record + 4))
    const format = subtable.readUInt16BE(0)
    const glyph =
      format === 4 ? segmentGlyph(subtable, code) : format === 12 ? groupGlyph(subtable, code) : 0
    if (glyph) return glyph
  }
  return 0
}

/** Format 4: a glyph id is the code point plus idDelta, or is looked up through idRangeOffset. */
function segmentGlyph(table: Buffer, code: number): number {
  const size = table.readUInt16BE(6)
  const starts = 16 + size
  for (let i = 0; i < size; i += 2) {
    if (table.readUInt16BE(14 + i) < code) continue
    const start = table.readUInt16BE(starts + i)
    if (code < start) return 0
    const lookup = starts + 2 * size + i
    const offset = table.readUInt16BE(lookup)
    const found = offset ? table.readUInt16BE(lookup + offset + (code - start) * 2) : code
    return found && (found + table.readUInt16BE(starts + size + i)) & 0xffff
  }
  return 0
}

/** Format 12: the characters of a group have glyphs that follow each other, too. */
function groupGlyph(table: Buffer, code: number): number {
  for (let group = 16; group < 16 + 12 * table.readUInt32BE(12); group += 12)
    if (code <= table.readUInt32BE(group + 4)) {
      const start = table.readUInt32BE(group)
      return code < start ? 0 : table.readUInt32BE(group + 8) + code - start
    }
  return 0
}
