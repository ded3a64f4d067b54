// TrueType fonts cut down to the letters that a text needs.
import { readCmap } from './cmap-table'

/** Flags of a letter that is made of others. */
const WORDS = 1
const SCALE = 8
const MORE = 32
const TWO_SCALES = 64
const MATRIX = 128

/**
 * Reads the table directory once, then answers measurements and cuts subsets from the same bytes,
 * which it neither copies nor changes.
 */
export class TrueTypeFont {
  /** Glyph numbers by characters. */
  readonly glyphs: Map<number, number>
  private readonly view: DataView
  private readonly tables = new Map<string, { at: number; length: number }>()
  private readonly unitsPerEm: number

  constructor(private readonly bytes: Uint8Array) {
    this.view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length)
    for (let i = 0; i < this.view.getUint16(4); i++) {
      const at = 12 + i * 16
      const tag = String.fromCharCode(...bytes.subarray(at, at + 4))
      // A directory record has 16 bytes: tag, checksum, offset from the file's start, and length.
      const [start, length] = [this.view.getUint32(at + 8), this.view.getUint32(at + 12)]
      this.tables.set(tag, { at: start, length })
    }
    this.glyphs = readCmap(bytes) ?? new Map()
    this.unitsPerEm = this.view.getUint16(this.at('head') + 18)
  }

  private at(table: string): number {
    return this.tables.get(table)?.at ?? 0
  }

  /** How far a glyph leads on, in thousandths of the font's size. */
  width(glyph: number): number {
    // Only the first glyphs have an advance of their own; later ones share the last. With 3
    // measured, glyph 7 reads entry 2. An advance of 1024 at 2048 units per em gives 500.
    const measured = this.view.getUint16(this.at('hhea') + 34)
    const at = this.at('hmtx') + Math.min(glyph, measured - 1) * 4
    return (this.view.getUint16(at) * 1000) / this.unitsPerEm
  }

  /** How high letters may stand above and below their line, in thousandths of the font's size. */
  get height(): [above: number, below: number] {
    // Signed numbers, as the depth below the line is normally negative.
    return [4, 6].map(
      field => (this.view.getInt16(this.at('hhea') + field) * 1000) / this.unitsPerEm
    ) as [number, number]
  }

  /** Where a glyph's outline is. */
  private outline(glyph: number): Uint8Array {
    const isLong = this.view.getInt16(this.at('head') + 50) === 1
    // Short tables store half of each offset, hence the doubling.
    const place = (i: number) =>
      isLong
        ? this.view.getUint32(this.at('loca') + i * 4)
        : this.view.getUint16(this.at('loca') + i * 2) * 2
    const start = this.at('glyf')
    // A glyph ends where the next one starts, so equal places mean an empty outline, as for a
    // space. The result shares the font's memory.
    return this.bytes.subarray(start + place(glyph), start + place(glyph + 1))
  }

  /** Where a glyph's outline names the glyphs that it is made of. */
  private partsOf(outline: Uint8Array): number[] {
    const view = new DataView(outline.buffer, outline.byteOffset, outline.length)
    // A negative contour count marks a glyph made of others.
    if (!outline.length || view.getInt16(0) >= 0) return []
    const parts: number[] = []
    for (let at = 10, flags = MORE; flags & MORE; ) {
      flags = view.getUint16(at)
      parts.push(at + 2)
      // Each record is flags, glyph number, two arguments of one or two bytes each, and an
      // optional scale. With WORDS and SCALE that is 4 + 4 + 2 bytes, so a record at 10 is
      // followed by one at 20.
      at += 4 + (flags & WORDS ? 4 : 2)
      at += flags & SCALE ? 2 : flags & TWO_SCALES ? 4 : flags & MATRIX ? 8 : 0
    }
    return parts
  }

  /** A font file with these glyphs alone, numbered from 1 on. */
  subset(glyphs: number[]): Uint8Array {
    // Glyph 0 stands for letters that the font lacks.
    const kept = [0, ...glyphs]
    const numbers = new Map(kept.map((glyph, i) => [glyph, i]))
    const outlines: Uint8Array[] = []
    // The list grows while it is walked, so parts that are themselves made of parts are also kept.
    // For subset([40]), where 40 uses 7 and 9, it becomes [0, 40, 7, 9]: the requested glyphs keep
    // their order and parts follow them.
    for (let i = 0; i < kept.length; i++) {
      // The copy lets part numbers be rewritten without touching the font, and starts at 0 in its
      // own buffer, as the view expects.
      const outline = this.outline(kept[i]).slice()
      const view = new DataView(outline.buffer)
      for (const at of this.partsOf(outline)) {
        const part = view.getUint16(at)
        if (!numbers.has(part)) numbers.set(part, kept.push(part) - 1)
        view.setUint16(at, numbers.get(part)!)
      }
      outlines.push(outline)
    }
    // One place more than there are glyphs, so that the last one has an end; the first stays 0.
    // Places take four bytes here, which is why 'head' gets a 1 at 50.
    const places = new DataView(new ArrayBuffer((kept.length + 1) * 4))
    const widths = new DataView(new ArrayBuffer(kept.length * 4))
    const measured = this.view.getUint16(this.at('hhea') + 34)
    let length = 0
    kept.forEach((glyph, i) => {
      length += outlines[i].length
      places.setUint32((i + 1) * 4, length)
      const metrics = this.at('hmtx') + Math.min(glyph, measured - 1) * 4
      widths.setUint32(i * 4, this.view.getUint32(metrics))
    })
    // Tables go in order of their tags, as the format wants. There is no 'cmap', so glyphs can be
    // reached only by number.
    return fontFile([
      ['glyf', joined(outlines)],
      ['head', this.changed('head', 50, 1)],
      ['hhea', this.changed('hhea', 34, kept.length)],
      ['hmtx', new Uint8Array(widths.buffer)],
      ['loca', new Uint8Array(places.buffer)],
      ['maxp', this.changed('maxp', 4, kept.length)]
    ])
  }

  /** A table with another number in one place. */
  private changed(tag: string, place: number, value: number): Uint8Array {
    const { at, length } = this.tables.get(tag)!
    const table = this.bytes.slice(at, at + length)
    new DataView(table.buffer).setUint16(place, value)
    return table
  }
}

function joined(parts: Uint8Array[]): Uint8Array {
  const all = new Uint8Array(parts.reduce((sum, part) => sum + part.length, 0))
  let at = 0
  for (const part of parts) {
    all.set(part, at)
    at += part.length
  }
  return all
}

function fontFile(tables: [string, Uint8Array][]): Uint8Array {
  const head = new DataView(new ArrayBuffer(12 + tables.length * 16))
  const power = Math.floor(Math.log2(tables.length))
  head.setUint32(0, 0x00010000)
  head.setUint16(4, tables.length)
  // Search hints from the largest power of two that fits: six tables give 64, 2 and 32.
  head.setUint16(6, 16 << power)
  head.setUint16(8, power)
  head.setUint16(10, tables.length * 16 - (16 << power))
  let at = head.byteLength
  const parts = tables.map(([tag, data], i) => {
    // Tables start at multiples of four and are summed as 32-bit words, so zeros fill the end; the
    // record still gets the unpadded length.
    const padded = new Uint8Array(Math.ceil(data.length / 4) * 4)
    padded.set(data)
    const view = new DataView(padded.buffer)
    let sum = 0
    for (let k = 0; k < padded.length; k += 4) sum = (sum + view.getUint32(k)) >>> 0
    const record = 12 + i * 16
    for (let k = 0; k < 4; k++) head.setUint8(record + k, tag.charCodeAt(k))
    head.setUint32(record + 4, sum)
    head.setUint32(record + 8, at)
    head.setUint32(record + 12, data.length)
    at += padded.length
    return padded
  })
  return joined([new Uint8Array(head.buffer), ...parts])
}
