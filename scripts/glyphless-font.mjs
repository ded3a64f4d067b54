// Makes fonts/GlyphLess.ttf, the font of the invisible text over scanned pages. It has two glyphs,
// half an em wide: 0 for missing characters, 1 for every character of the text. Neither draws
// anything, but glyph 1 has a point in two of its corners: readers take the height of a selection
// from the outline.
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { ROOT } from './root.mjs'

/**
 * Builds a TrueType file by hand from big-endian buffers. The tables are made as the module loads,
 * then assemble pads them, writes their directory and sets the checksum over the whole font. The
 * metrics here feed several tables at once, so the outline, line height and widths agree. They are
 * in font units, of which EM make one em.
 */
const EM = 1000
const ADVANCE = 500
const ASCENT = 880
const DESCENT = -240
const NAME = 'GlyphLessFont'

/**
 * The mask stores negative values as two's complement: -240 becomes 0xFF10.
 */
const u16 = (...values) => {
  const bytes = Buffer.alloc(values.length * 2)
  for (const [i, value] of values.entries()) bytes.writeUInt16BE(value & 0xffff, i * 2)
  return bytes
}
const u32 = (...values) => {
  const bytes = Buffer.alloc(values.length * 4)
  for (const [i, value] of values.entries()) bytes.writeUInt32BE(value >>> 0, i * 4)
  return bytes
}
const zeros = count => Array(count).fill(0)

/**
 * Names are UTF-16BE, with offsets counted from the end of the records. The four texts take 26,
 * 14, 26 and 26 bytes, so they begin at 0, 26, 40 and 66.
 */
function nameTable() {
  const names = { 1: NAME, 2: 'Regular', 4: NAME, 6: NAME }
  const texts = Object.values(names).map(text => Buffer.from(text, 'utf16le').swap16())
  let offset = 0
  const records = Object.keys(names).map((id, i) => {
    const record = u16(3, 1, 0x409, Number(id), texts[i].length, offset)
    offset += texts[i].length
    return record
  })
  return Buffer.concat([u16(0, texts.length, 6 + 12 * texts.length), ...records, ...texts])
}

/**
 * Coordinates are steps from the previous point: y goes to -240, then up 1120 to 880. The 26 bytes
 * are an even number, as loca's short format needs, since it stores halves.
 */
const GLYPH = Buffer.concat([
  u16(2, 0, DESCENT, ADVANCE, ASCENT),
  u16(0, 1, 0),
  Buffer.from([1, 1]),
  u16(0, ADVANCE, DESCENT, ASCENT - DESCENT)
])

/**
 * The keys stand in byte order of their tags, which the font directory requires; a new table must
 * keep it.
 */
const tables = {
  'OS/2': Buffer.concat([
    u16(3, ADVANCE, 400, 5, 0, 650, 600, 0, 75, 650, 600, 0, 350, 50, 300, 0),
    Buffer.alloc(10),
    u32(1, 0, 0, 0),
    Buffer.from('VELM'),
    u16(0x40, 32, 0xffff, ASCENT, DESCENT, 0, ASCENT, -DESCENT),
    u32(1, 0),
    u16(500, 700, 0, 32, 1)
  ]),
  // Format 4, with the space alone.
  cmap: Buffer.concat([
    u16(0, 1, 3, 1),
    u32(12),
    u16(4, 32, 0, 4, 4, 1, 0, 0x20, 0xffff, 0, 0x20, 0xffff, 1 - 0x20, 1, 0, 0)
  ]),
  // Glyph 1: two contours of one point each.
  glyf: GLYPH,
  head: Buffer.concat([
    u32(0x10000, 0x10000, 0, 0x5f0f3cf5),
    u16(3, EM),
    u32(0, 0xc0000000, 0, 0xc0000000),
    u16(0, DESCENT, ADVANCE, ASCENT, 0, 8, 2, 0, 0)
  ]),
  hhea: Buffer.concat([
    u32(0x10000),
    u16(ASCENT, DESCENT, 0, ADVANCE, 0, 0, ADVANCE, 1, ...zeros(7), 2)
  ]),
  hmtx: u16(ADVANCE, 0, ADVANCE, 0),
  loca: u16(0, 0, GLYPH.length / 2),
  maxp: Buffer.concat([u32(0x10000), u16(2, 2, 2, 0, 0, 1, ...zeros(8))]),
  name: nameTable(),
  post: Buffer.concat([u32(0x30000, 0), u16(-100, 50), u32(1, 0, 0, 0, 0)])
}

/**
 * The outer remainder keeps a full length unchanged: 26 bytes become 28, but 28 stay 28.
 */
const padded = bytes => Buffer.concat([bytes, Buffer.alloc((4 - (bytes.length % 4)) % 4)])

/**
 * Needs a length divisible by four, or the last read throws. The sum wraps at 32 bits.
 */
function checksum(bytes) {
  let sum = 0
  for (let i = 0; i < bytes.length; i += 4) sum = (sum + bytes.readUInt32BE(i)) >>> 0
  return sum
}

function assemble() {
  const names = Object.keys(tables)
  // For ten tables the power is 8, giving the search fields 128, 3 and 32.
  const power = 2 ** Math.floor(Math.log2(names.length))
  const header = u16(names.length, power * 16, Math.log2(power), names.length * 16 - power * 16)
  const directory = []
  let offset = 12 + 16 * names.length
  let head = 0
  for (const name of names) {
    const bytes = padded(tables[name])
    if (name === 'head') head = offset
    // The checksum covers the padded bytes, while the length recorded is the unpadded one.
    directory.push(Buffer.from(name), u32(checksum(bytes), offset, tables[name].length))
    offset += bytes.length
  }
  const font = Buffer.concat([
    u32(0x10000),
    header,
    ...directory,
    ...Object.values(tables).map(padded)
  ])
  // The adjustment field, 8 bytes into head, must still be zero while the whole font is summed.
  font.writeUInt32BE((0xb1b0afba - checksum(font)) >>> 0, head + 8)
  return font
}

writeFileSync(join(ROOT, 'fonts', 'GlyphLess.ttf'), assemble())
