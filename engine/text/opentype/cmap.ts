// The cmap table of a font program: which glyph shows a character. Here it is read the other way round.
import { type Tables, viewOf } from './sfnt'

/** By platform and encoding: those whose codes are Unicode (OpenType, "cmap"). */
const UNICODE_SUBTABLES = [0x3_000a, 0x3_0001, 0x0_0006, 0x0_0004, 0x0_0003, 0x0_0002, 0x0_0001, 0]
const SEGMENTS = 4
const GROUPS = 12
/** Unicode has no more. Damaged ranges may claim billions, and each of them the same ones. */
const MOST_CHARS = 0x11_0000

/**
 * The characters that the glyphs show, each with the first one of its own. Empty where the font doesn't tell. Fails with a
 * `RangeError` when the table is damaged.
 */
export function glyphChars(tables: Tables): Map<number, string> {
  const chars = new Map<number, string>()
  const cmap = tables.get('cmap')
  if (!cmap) return chars
  const view = viewOf(cmap)
  const offsets = new Map(
    Array.from({ length: view.getUint16(2) }, (_, i) => [
      view.getUint32(4 + 8 * i),
      view.getUint32(8 + 8 * i)
    ])
  )
  const start = UNICODE_SUBTABLES.map(key => offsets.get(key)).find(at => at !== undefined)
  if (start === undefined) return chars
  let left = MOST_CHARS
  const add = (glyph: number, point: number) => {
    if (!left--) throw new RangeError('The font has more characters than there are.')
    if (glyph && !chars.has(glyph)) chars.set(glyph, String.fromCodePoint(point))
  }
  const format = view.getUint16(start)
  if (format === GROUPS)
    for (let i = 0; i < view.getUint32(start + 12); i++) {
      const [first, last, glyph] = [0, 4, 8].map(at => view.getUint32(start + 16 + 12 * i + at))
      for (let char = first; char <= last; char++) add(glyph + char - first, char)
    }
  if (format === SEGMENTS) {
    const size = view.getUint16(start + 6)
    const ends = start + 14
    for (let at = 0; at < size; at += 2) {
      const [end, first, delta, range] = [0, size + 2, 2 * size + 2, 3 * size + 2].map(part =>
        view.getUint16(ends + part + at)
      )
      for (let char = first; char <= end && char < 0xffff; char++) {
        const listed = ends + 3 * size + 2 + at + range + 2 * (char - first)
        const glyph = range ? view.getUint16(listed) : char
        add(glyph && (glyph + delta) & 0xffff, char)
      }
    }
  }
  return chars
}
