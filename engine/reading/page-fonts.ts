// What the fonts of a page tell of their letters beside PDFium: the names of their glyphs, and the characters that their
// font programs have for them.
import { readToUnicode } from '../editing/to-unicode'
import { decodeName, EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref, toText } from '../file/pdf-syntax'
import type { FileInUse, PdfEngine } from '../pdf-engine'
import { type GlyphNames, withDifferences } from '../preflight/encodings'
import { glyphChars } from '../text/opentype/cmap'
import { readTables, type Tables, viewOf } from '../text/opentype/sfnt'
import type { TextPage } from './glyph-letters'
import { lettersOf } from './glyph-names'

/** So many codes are their own characters for each that isn't. */
const LEAST_ASCII = 4
/** No glyph that its font program has for one character stands for so many letters. */
const TOO_LONG = 8

export interface FontLetters {
  /** Without the tag of a subset. */
  baseName: string
  /** What a glyph shows by its name, or by the font program. */
  letterOf(code: number): string | undefined
  /** Whether the ToUnicode CMap leaves out this code of a glyph. */
  isUnmapped(code: number): boolean
  /** The codes that the ToUnicode CMap turns into each control character or space. */
  blanks: Map<string, number[]>
  /** Whether most of the other codes are what they are in ASCII, as far as they are mapped. */
  isAscii: boolean
  /** Nothing tells its letters but the plain ones, though PDFium guesses them. */
  isGuessed: boolean
  /** Of a false ToUnicode CMap, each text with its letters in order of their codes, and what the glyph shows. */
  misread: Map<string, string>
  /** Whether its ToUnicode CMap is only false if that of another font of the page is. */
  isDoubtful?: boolean
}

/** By object numbers, for as long as their file stays loaded. */
interface Found {
  fonts: Map<number, FontLetters | null>
  /** Whether each font lacks an encoding. */
  bare: Map<number, boolean>
  /** The resources of XObjects. */
  forms: Map<number, PdfDict>
  /** A page is mostly asked about twice in a row. */
  last?: { page: number; fonts: FontLetters[] }
}
const found = new WeakMap<FileInUse, Found>()

/** PDFium drops the tag of a simple font's subset. */
export const withoutTag = (name: string) => name.replace(/^[A-Z]{6}\+/, '')

/** PDFium turns some texts around. */
export const sorted = (text: string) => Array.from(text.replace(/\s/g, '')).sort().join('')

/** The fonts in a page's resources. */
export function pageFonts(engine: PdfEngine, page: TextPage): FontLetters[] {
  const known = knownIn(engine, page)
  if (!known) return []
  if (known.last?.page === page.pageIdx) return known.last.fonts
  const fonts = eachFont(engine, page, known, known.fonts, readFont).filter(font => font !== null)
  const isFalse = fonts.some(font => font.misread.size && !font.isDoubtful)
  known.last = {
    page: page.pageIdx,
    fonts: fonts.filter(font => isFalse || !font.isDoubtful)
  }
  return known.last.fonts
}

/** Whether one of them may number its letters as it likes. It takes less time to ask than to read them all. */
export function hasBareFont(engine: PdfEngine, page: TextPage): boolean {
  const known = knownIn(engine, page)
  return !!known && eachFont(engine, page, known, known.bare, isBare).includes(true)
}

function knownIn({ inUse }: PdfEngine, { docPtr }: TextPage): Found | null {
  if (inUse?.docPtr !== docPtr) return null
  const known: Found = found.get(inUse) ?? { fonts: new Map(), bare: new Map(), forms: new Map() }
  found.set(inUse, known)
  return known
}

function eachFont<Answer>(
  engine: PdfEngine,
  { docPtr, pageIdx }: TextPage,
  { forms }: Found,
  known: Map<number, Answer>,
  read: (file: EditedFile, font: PdfDict) => Answer
): Answer[] {
  const { inUse, m } = engine
  const page = m.EPDFDoc_GetPageObjectNumberByIndex(docPtr, pageIdx)
  if (!inUse?.isStored(page)) return []
  const fonts = new Set<Answer>()
  inUse.read(({ bytes, password }) => {
    const file = new EditedFile(engine, bytes, password)
    const once = <T>(values: Map<number, T>, value: PdfValue, read: () => T): T => {
      const num = value instanceof Ref ? value.num : 0
      const result = values.has(num) ? values.get(num)! : read()
      if (num) values.set(num, result)
      return result
    }
    // A set's loop also visits what is added meanwhile, and nothing twice.
    const all = new Set([file.dict(file.inherited(file.dict(new Ref(page)), 'Resources'))])
    for (const resources of all) {
      for (const value of file.dict(resources.get('Font')).values())
        fonts.add(once(known, value, () => read(file, file.dict(value))))
      for (const value of file.dict(resources.get('XObject')).values())
        all.add(once(forms, value, () => file.dict(file.dict(value).get('Resources'))))
    }
  })
  return [...fonts]
}

const isBare = (file: EditedFile, font: PdfDict) =>
  !font.has('ToUnicode') &&
  !font.has('Encoding') &&
  file.resolve(font.get('Subtype')) === '/TrueType'

function unicodeTexts(file: EditedFile, font: PdfDict): Map<number, string> {
  const cmap = file.stream(font.get('ToUnicode'))
  return readToUnicode(cmap ? toText(file.decoded(cmap)) : '')
}

/** The texts of a font's codes by its ToUnicode CMap, or where that is false, by its font program. */
export function textsByCode(
  file: EditedFile,
  font: PdfDict
): { texts: Map<number, string>; isMended: boolean } {
  const texts = unicodeTexts(file, font)
  const isComposite = file.resolve(font.get('Subtype')) === '/Type0'
  const letters = isComposite && texts.size ? readComposite(file, font, '', texts) : null
  if (!letters || letters.isDoubtful) return { texts, isMended: false }
  const mended = Array.from(texts.keys(), (code): [number, string] => [
    code,
    letters.letterOf(code) ?? ''
  ])
  return { texts: new Map(mended.filter(([, text]) => text)), isMended: true }
}

function readFont(file: EditedFile, font: PdfDict): FontLetters | null {
  const baseName = withoutTag(
    decodeName(String(file.resolve(font.get('BaseFont')) ?? '/').slice(1))
  )
  const texts = unicodeTexts(file, font)
  return file.resolve(font.get('Subtype')) === '/Type0'
    ? readComposite(file, font, baseName, texts)
    : readSimple(file, font, baseName, texts)
}

function readSimple(
  file: EditedFile,
  font: PdfDict,
  baseName: string,
  texts: Map<number, string>
): FontLetters {
  const names = withDifferences(file, font, builtInNames(file, font))
  // Makers of Type 3 fonts also use one or two letters as mere numbers, but not where they are their codes' characters.
  const isType3 = file.resolve(font.get('Subtype')) === '/Type3'
  const isNumber = (name: string, code: number) =>
    isType3 && name.length < 3 && name !== String.fromCharCode(code)
  const used = Array.from(names.entries()).filter(([, name]) => name !== undefined)
  const isNamed =
    !isType3 ||
    used.filter(([code, name]) => !isNumber(name!, code) && lettersOf(name)).length >
      used.length / 2
  const first = Number(file.resolve(font.get('FirstChar'))) || 0
  const widths = file.numbers(font.get('Widths'))
  const has = (code: number) => !widths.length || !!widths[code - first]
  const blanks: FontLetters['blanks'] = new Map()
  let [ascii, others] = [0, 0]
  for (const [code, text] of texts) {
    if (!has(code)) continue
    if (/^[\0- \x7f-\xa0]$/.test(text)) blanks.set(text, [...(blanks.get(text) ?? []), code])
    else if (text === String.fromCharCode(code)) ascii++
    else others++
  }
  const unmapped = new Set([...names.keys()].filter(code => has(code) && !texts.has(code)))
  return {
    baseName,
    letterOf: code => (has(code) && isNamed ? lettersOf(names[code]) : undefined),
    isUnmapped: code => unmapped.has(code),
    blanks,
    isAscii: ascii + unmapped.size >= LEAST_ASCII * others,
    isGuessed: isBare(file, font) && !namesGlyphs(file, font),
    misread: new Map()
  }
}

/** The version of the post table that names glyphs. */
const WITH_NAMES = 0x0002_0000

/** Whether an embedded TrueType font names its glyphs. PDFium knows the encodings of all others. */
function namesGlyphs(file: EditedFile, font: PdfDict): boolean {
  const program = file.stream(file.dict(font.get('FontDescriptor')).get('FontFile2'))
  if (!program) return true
  const post = tablesIn(file.decoded(program)).get('post')
  return !!post && post.length > 3 && viewOf(post).getUint32(0) === WITH_NAMES
}

/** Those of a Type 1 font program, whose first part is plain PostScript. */
function builtInNames(file: EditedFile, font: PdfDict): GlyphNames {
  const names: GlyphNames = Array.from({ length: 256 }, () => undefined)
  const program = file.stream(file.dict(font.get('FontDescriptor')).get('FontFile'))
  if (!program || font.has('Encoding')) return names
  const text = toText(file.decoded(program).subarray(0, 20_000))
  for (const [, code, name] of text.matchAll(/dup\s+(\d+)\s*\/(\S+)\s+put/g))
    if (Number(code) < 256 && name !== '.notdef') names[Number(code)] = name
  return names
}

/**
 * A composite font whose codes are glyph numbers. Null where its ToUnicode CMap can be believed: what that leaves out
 * belongs to a letter beside it, as a vowel sign does.
 */
function readComposite(
  file: EditedFile,
  font: PdfDict,
  baseName: string,
  texts: Map<number, string>
): FontLetters | null {
  const all = [...texts.values()]
  const [isLong, hasNone] = [all.some(text => text.length > TOO_LONG), all.includes('')]
  const own = file.dict(file.list(font.get('DescendantFonts'))[0])
  const program = file.stream(file.dict(own.get('FontDescriptor')).get('FontFile2'))
  const isPlain =
    /^\/Identity-[HV]$/.test(String(file.resolve(font.get('Encoding')))) &&
    !file.stream(own.get('CIDToGIDMap'))
  if (!program || !isPlain || !(isLong || hasNone || !texts.size)) return null
  const chars = charsIn(file.decoded(program))
  const letterOf = (code: number) => chars.get(code)?.normalize('NFKC')
  const misread = Array.from(texts).flatMap(([code, text]): [string, string][] => {
    const letter = letterOf(code)
    return letter && letter !== text && text.length > 1 ? [[sorted(text), letter]] : []
  })
  return {
    baseName,
    letterOf,
    isUnmapped: code => !texts.get(code),
    blanks: new Map(),
    isAscii: false,
    isGuessed: false,
    misread: new Map(misread),
    isDoubtful:
      texts.size > 0 &&
      !misread.some(([text, letter]) => text.length > TOO_LONG && letter.length === 1)
  }
}

/** A damaged font program tells nothing. */
function tablesIn(program: Uint8Array): Tables {
  return ifReadable(() => readTables(program)) ?? new Map()
}

const charsIn = (program: Uint8Array) =>
  ifReadable(() => glyphChars(readTables(program))) ?? new Map<number, string>()

function ifReadable<Answer>(read: () => Answer): Answer | undefined {
  try {
    return read()
  } catch (failure) {
    if (failure instanceof RangeError) return undefined
    throw failure
  }
}
