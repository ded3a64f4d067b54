// Turning a simple font that has no font program into an embedded TrueType font. The codes keep their
// characters and their widths, so no content stream changes and no letter moves.
import { UNKNOWN_CHAR } from '../editing/editing-types'
import { PageFont } from '../editing/page-font'
import { readToUnicode } from '../editing/to-unicode'
import { dictionary, type EditedFile } from '../file/edited-file'
import { decimal, type PdfDict, type PdfValue } from '../file/pdf-syntax'
import type { PdfEngine } from '../pdf-engine'
import { toUnicodeCMap } from '../text/cid-fonts'
import type { Face, GlyphCluster } from '../text/opentype/face'
import {
  postScriptName,
  readTables,
  type Tables,
  viewOf,
  words,
  writeTables
} from '../text/opentype/sfnt'
import { clusterKey, subsetFont } from '../text/opentype/subset'
import { glyphNamesOf, listedChar, spelledChar, winAnsiNames } from './encodings'

interface Slot {
  code: number
  name?: string
  /** "" for a code that shows nothing. */
  char: string
  /** In thousandths of an em. */
  width: number
}

/** Font descriptor flags (ISO 32000-1, 9.8.2). */
const [FIXED_PITCH, SERIF, SYMBOLIC, NONSYMBOLIC, ITALIC] = [1, 2, 4, 32, 64]

/** Changes the font in place. False, and no change, when the face lacks a glyph that is shown. */
export function embedSimpleFont(
  engine: PdfEngine,
  file: EditedFile,
  font: PdfDict,
  face: Face,
  shown: Set<number>
): boolean {
  const all = readSlots(engine, file, font, face)
  const needed = all.filter(({ code }) => shown.has(code))
  const canShow = ({ char }: Slot) => !char.trim() || face.glyphOf(char) !== 0
  if (!needed.every(canShow)) return false
  // Checkers and readers disagree about /Differences in a TrueType font, so a font that needs any becomes
  // a symbolic one. So does one with two widths for a character, because the others find glyphs by it.
  const winAnsi = winAnsiNames()
  const isWinAnsi = ({ code, name }: Slot) => name !== undefined && name === winAnsi[code]
  const widths = new Map(needed.map(({ char, width }) => [char, width]))
  const isPlain = needed.every(slot => isWinAnsi(slot) && widths.get(slot.char) === slot.width)
  // The other characters come along, for whoever fills in a field of the copy.
  const slots = all.filter(
    slot => shown.has(slot.code) || (canShow(slot) && (isPlain ? isWinAnsi(slot) : slot.char))
  )
  if (isPlain)
    for (const slot of slots) {
      slot.width = widths.get(slot.char) ?? slot.width
      widths.set(slot.char, slot.width)
    }

  const tables = fontProgram(face, slots, isPlain)
  const byCode = new Map(slots.map(slot => [slot.code, slot]))
  const first = Math.min(32, ...byCode.keys())
  font
    .set('Type', '/Font')
    .set('Subtype', '/TrueType')
    .set('BaseFont', `/${postScriptName(tables)}`)
  font.set('FirstChar', String(first)).set('LastChar', '255')
  font.set(
    'Widths',
    all.slice(first).map(({ code }) => decimal(byCode.get(code)?.width ?? 0))
  )
  font.set('FontDescriptor', file.add(descriptorOf(file, tables, isPlain)))
  if (isPlain) font.set('Encoding', '/WinAnsiEncoding')
  else font.set('ToUnicode', toUnicodeOf(file, font, slots)).delete('Encoding')
  return true
}

function readSlots(engine: PdfEngine, file: EditedFile, font: PdfDict, face: Face): Slot[] {
  // PDFium knows the widths of the standard fonts, and the glyph names beyond the Latin ones.
  const probe = new PageFont(engine, file, new Map(font))
  const info = (code: number) => probe.info(String.fromCharCode(code))
  const stated = file.numbers(font.get('Widths'))
  const first = Number(file.resolve(font.get('FirstChar'))) || 0
  const missing =
    Number(file.resolve(file.dict(font.get('FontDescriptor')).get('MissingWidth'))) || 0
  const charOf = (code: number, name?: string) => {
    const char = name && (listedChar(name) ?? spelledChar(name) ?? info(code).text)
    return !char || char === UNKNOWN_CHAR ? '' : char
  }
  const widthOf = (code: number, char: string) => {
    if (stated.length) return Math.max(0, stated[code - first] ?? missing)
    const own = char ? face.advanceOf(face.glyphOf(char)) / face.unitsPerEm : 0
    return Math.round(1000 * (info(code).advance || own))
  }
  return glyphNamesOf(file, font).map((name, code) => {
    const char = charOf(code, name)
    return { code, name, char, width: widthOf(code, char) }
  })
}

/** The glyph with the width that the PDF states: the two must agree (ISO 19005-2, 6.2.11.5). */
function clusterOf(face: Face, { char, width }: Slot): GlyphCluster {
  const advance = Math.round((width * face.unitsPerEm) / 1000)
  if (!char.trim()) return { text: char, glyphs: [], advance }
  const plain = face.plain(char.replace('\u00ad', '-'))
  if (Math.abs((1000 * plain.advance) / face.unitsPerEm - width) < 0.75) return plain
  // Readers squeeze a substitute that is too wide, as for Arial Narrow.
  const scaleX = advance && advance < plain.advance ? advance / plain.advance : undefined
  return { text: char, glyphs: [{ ...plain.glyphs[0], scaleX }], advance }
}

function fontProgram(face: Face, slots: Slot[], isPlain: boolean): Tables {
  const clusters = slots.map(slot => clusterOf(face, slot))
  const { bytes, entries, cids } = subsetFont(face, clusters)
  const glyphs = new Map(entries.map(({ cid, glyph }) => [cid, glyph]))
  const cmap = new Map(
    slots.map(({ code, char }, i) => [
      // ISO 32000-1, 9.6.6.4: a symbolic font has its codes from F000 on.
      isPlain ? char.charCodeAt(0) : 0xf000 + code,
      glyphs.get(cids.get(clusterKey(clusters[i]))!)!
    ])
  )
  // Some readers take the second codes of the space and the hyphen for characters of their own.
  for (const [second, char] of [
    [0xa0, 0x20],
    [0xad, 0x2d]
  ])
    if (cmap.has(char) && !cmap.has(second)) cmap.set(second, cmap.get(char)!)
  return readTables(bytes).set('cmap', cmapTable(cmap, isPlain ? 1 : 0))
}

/** One subtable of format 4 for the Windows platform, with a segment for each character. */
function cmapTable(glyphs: Map<number, number>, encoding: number): Uint8Array {
  const chars = [...glyphs.keys(), 0xffff].sort((a, b) => a - b)
  const count = chars.length
  const power = Math.floor(Math.log2(count))
  return words([
    ...[0, 1, 3, encoding, 0, 12],
    ...[4, 16 + 8 * count, 0, 2 * count, 2 << power, power, 2 * count - (2 << power)],
    ...[...chars, 0, ...chars],
    ...chars.map(char => (glyphs.get(char) ?? 0) - char),
    ...chars.map(() => 0)
  ])
}

/** The font's own ToUnicode CMap, completed by what the glyph names have told so far. */
function toUnicodeOf(file: EditedFile, font: PdfDict, slots: Slot[]): PdfValue {
  const own = readToUnicode(file.joined(font.get('ToUnicode')))
  const entries = slots
    .map(({ code, char }) => ({ cid: code, text: own.get(code) || char, glyph: 0 }))
    .filter(({ text }) => text)
  return file.addCompressed(new Map(), toUnicodeCMap(entries, 1))
}

function descriptorOf(file: EditedFile, tables: Tables, isPlain: boolean): PdfDict {
  /** A signed 16-bit field; 0 when the font lacks it. */
  const field = (table: string, at: number) => {
    const bytes = tables.get(table)
    return bytes && bytes.length >= at + 2 ? viewOf(bytes).getInt16(at) : 0
  }
  const scaled = (units: number) => String(Math.round((1000 * units) / field('head', 18)))
  const name = postScriptName(tables)
  const italicAngle = field('post', 4) + (field('post', 6) & 0xffff) / 65_536
  const flags =
    (isPlain ? NONSYMBOLIC : SYMBOLIC) |
    (field('post', 12) || field('post', 14) ? FIXED_PITCH : 0) |
    (/Serif|Times|Tinos/i.test(name) ? SERIF : 0) |
    (italicAngle ? ITALIC : 0)
  const program = writeTables(tables)
  return dictionary({
    Type: '/FontDescriptor',
    FontName: `/${name}`,
    Flags: String(flags),
    FontBBox: [36, 38, 40, 42].map(at => scaled(field('head', at))),
    ItalicAngle: decimal(italicAngle),
    Ascent: scaled(field('OS/2', 68) || field('hhea', 4)),
    Descent: scaled(field('OS/2', 70) || field('hhea', 6)),
    CapHeight: scaled(field('OS/2', 88) || 0.7 * field('hhea', 4)),
    StemV: field('OS/2', 4) >= 600 ? '140' : '80',
    FontFile2: file.addCompressed(dictionary({ Length1: String(program.length) }), program)
  })
}
