// The program of a subset with only the glyphs that some codes show. It may have the glyphs of a text in their order, too.
import type { EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref, toText } from '../file/pdf-syntax'
import { type GlyphNames, glyphNamesOf, withDifferences } from '../preflight/encodings'
import { viewOf } from '../text/opentype/sfnt'
import { symbolGlyphs, trueTypeWith } from './glyph-outlines'
import { type1With } from './type1-glyphs'

/** The object number of a font's embedded program; undefined for what is no font, or has none that is looked into. */
export function programOf(file: EditedFile, font: PdfDict): number | undefined {
  if (!FONTS.has(String(font.get('Subtype')))) return undefined
  const [descendant = font] = file.list(font.get('DescendantFonts'))
  const descriptor = file.dict(file.dict(descendant).get('FontDescriptor'))
  const program = descriptor.get('FontFile2') ?? descriptor.get('FontFile')
  return program instanceof Ref ? program.num : undefined
}

const FONTS = new Set(['/Type0', '/TrueType', '/Type1', '/MMType1'])

/** A new descriptor for the font; null where it can't be told which glyphs the codes show. */
export function descriptorWith(file: EditedFile, font: PdfDict, codes: Set<number>): Ref | null {
  const [descendant] = file.list(font.get('DescendantFonts'))
  const cidFont = descendant === undefined ? null : file.dict(descendant)
  const descriptor = file.dict((cidFont ?? font).get('FontDescriptor'))
  try {
    const rest = cidFont
      ? withCids(file, font, cidFont, descriptor, codes)
      : (withSymbols(file, font, descriptor, codes) ?? withNames(file, font, descriptor, codes))
    return rest && file.add(rest)
  } catch (failure) {
    // A damaged program is left as it is.
    if (failure instanceof RangeError || failure instanceof TypeError) return null
    throw failure
  }
}

function withCids(
  file: EditedFile,
  font: PdfDict,
  cidFont: PdfDict,
  descriptor: PdfDict,
  cids: Set<number>
): PdfDict | null {
  const program = file.stream(descriptor.get('FontFile2'))
  // Vertical text may take other forms of its glyphs.
  if (!program || file.resolve(font.get('Encoding')) !== '/Identity-H') return null
  const map = file.stream(cidFont.get('CIDToGIDMap'))
  const glyphs = map && viewOf(file.decoded(map))
  const kept = Array.from(cids, cid => (glyphs ? glyphs.getUint16(2 * cid) : cid))
  return withStream(file, descriptor, 'FontFile2', trueTypeWith(file.decoded(program), kept))
}

/** Of font descriptors. */
const SYMBOLIC = 4

/** A TrueType font whose codes stand for nothing but its glyphs. */
function withSymbols(
  file: EditedFile,
  font: PdfDict,
  descriptor: PdfDict,
  codes: Set<number>
): PdfDict | null {
  const stream = file.stream(descriptor.get('FontFile2'))
  const isSymbolic = Number(file.resolve(descriptor.get('Flags'))) & SYMBOLIC
  if (!stream || !isSymbolic || font.has('Encoding')) return null
  const program = file.decoded(stream)
  const kept = symbolGlyphs(program, codes)
  return kept && withStream(file, descriptor, 'FontFile2', trueTypeWith(program, kept))
}

/** A Type 1 font, whose codes stand for names. */
function withNames(
  file: EditedFile,
  font: PdfDict,
  descriptor: PdfDict,
  codes: Set<number>
): PdfDict | null {
  const stream = file.stream(descriptor.get('FontFile'))
  if (!stream) return null
  const program = file.decoded(stream)
  const entries = file.dict(stream.value)
  const [clear, encrypted] = ['Length1', 'Length2'].map(key =>
    Number(file.resolve(entries.get(key)))
  )
  const all = namesByCode(file, font, toText(program.subarray(0, clear)))
  const names = new Set(Array.from(codes, code => all[code] ?? ''))
  const rest = type1With(program, [clear, encrypted], names)
  if (!rest) return null
  const changed = withStream(file, descriptor, 'FontFile', rest)
  if (changed.has('CharSet'))
    changed.set('CharSet', `(${Array.from(names, name => `/${name}`).join('')})`)
  return changed
}

/** The program's own encoding holds where the file names no other (ISO 32000-1, 9.6.6.2). */
function namesByCode(file: EditedFile, font: PdfDict, program: string): GlyphNames {
  const encoding = file.resolve(font.get('Encoding'))
  if (typeof encoding === 'string' || file.dict(encoding).has('BaseEncoding'))
    return glyphNamesOf(file, font)
  if (/\/Encoding\s+StandardEncoding\s+def/.test(program)) return glyphNamesOf(file, font)
  const names: GlyphNames = Array.from({ length: 256 }, () => undefined)
  for (const [, code, name] of program.matchAll(/dup\s+(\d+)\s*\/(\S+)\s+put/g))
    names[Number(code)] = name
  return withDifferences(file, font, names)
}

function withStream(file: EditedFile, descriptor: PdfDict, key: string, program: Uint8Array) {
  const entries: PdfDict = file.dict(descriptor.get(key))
  const data: PdfValue = file.addCompressed(entries, program)
  return new Map(descriptor).set(key, data)
}
