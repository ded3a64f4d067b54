// Takes glyphs out of embedded font programs. What stays keeps its place, so that all other tables hold.
import { readOffsets } from '../text/opentype/composites'
import { readTables, viewOf } from '../text/opentype/sfnt'

/** Flags of a composite glyph's components (OpenType, "glyf"). */
const [ARGS_ARE_WORDS, HAS_SCALE, MORE_COMPONENTS, HAS_TWO_SCALES, HAS_MATRIX] = [
  1, 8, 0x20, 0x40, 0x80
]
/** Where a symbolic font may have its codes (ISO 32000-1, 9.6.6.4). */
const SYMBOL_BLOCKS = [0, 0xf000, 0xf100, 0xf200]

/** A TrueType program that draws only these glyphs, and those that they are made of. */
export function trueTypeWith(program: Uint8Array, glyphs: Iterable<number>): Uint8Array {
  const rest = program.slice()
  const tables = readTables(rest)
  const [head, maxp] = ['head', 'maxp'].map(name => viewOf(tables.get(name)!))
  const outlines = tables.get('glyf')!
  const view = viewOf(outlines)
  const offsets = readOffsets(tables.get('loca')!, maxp.getUint16(4), head.getInt16(50) === 1)
  const kept = new Set([0, ...glyphs])
  // A set's loop also visits what is added meanwhile.
  for (const glyph of kept) {
    let at = offsets[glyph] + 10
    if (!(offsets[glyph + 1] > at) || view.getInt16(at - 10) >= 0) continue
    for (let flags = MORE_COMPONENTS; flags & MORE_COMPONENTS; ) {
      flags = view.getUint16(at)
      kept.add(view.getUint16(at + 2))
      const scale = flags & HAS_SCALE ? 2 : flags & HAS_TWO_SCALES ? 4 : flags & HAS_MATRIX ? 8 : 0
      at += 4 + (flags & ARGS_ARE_WORDS ? 4 : 2) + scale
    }
  }
  // A glyph of zeros has no contours.
  for (let glyph = 0; glyph + 1 < offsets.length; glyph++)
    if (!kept.has(glyph)) outlines.fill(0, offsets[glyph], offsets[glyph + 1])
  return rest
}

/** The glyphs of a symbolic font's codes; null where one isn't found. */
export function symbolGlyphs(program: Uint8Array, codes: Iterable<number>): Set<number> | null {
  const cmap = readTables(program).get('cmap')
  if (!cmap) return null
  const view = viewOf(cmap)
  const subtables = Array.from({ length: view.getUint16(2) }, (_, i) => view.getUint32(8 + 8 * i))
  const glyphs = new Set<number>()
  for (const code of codes) {
    const found = subtables.flatMap(at =>
      SYMBOL_BLOCKS.map(block => glyphIn(cmap.subarray(at), block + code))
    )
    if (!found.some(Boolean)) return null
    for (const glyph of found) glyphs.add(glyph)
  }
  return glyphs
}

/** By a cmap subtable of the formats that symbolic fonts have; 0 for none. */
function glyphIn(subtable: Uint8Array, code: number): number {
  const view = viewOf(subtable)
  const format = view.getUint16(0)
  if (format === 0) return code < 256 ? subtable[6 + code] : 0
  if (format === 6) {
    const index = code - view.getUint16(6)
    return index >= 0 && index < view.getUint16(8) ? view.getUint16(10 + 2 * index) : 0
  }
  if (format !== 4) return 0
  const size = view.getUint16(6)
  for (let at = 14; at < 14 + size; at += 2) {
    if (view.getUint16(at) < code) continue
    const [first, delta, range] = [size + 2, 2 * size + 2, 3 * size + 2].map(part =>
      view.getUint16(at + part)
    )
    if (first > code) return 0
    const glyph = range ? view.getUint16(at + 3 * size + 2 + range + 2 * (code - first)) : code
    return glyph && (glyph + delta) & 0xffff
  }
  return 0
}
