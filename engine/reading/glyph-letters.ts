// Letters that PDFium can't tell, or tells falsely: ligatures whose glyph names it doesn't know, and glyphs with ink
// that a false ToUnicode CMap turns into a space or a control character. Mostly the font itself names them.
import { withPlainForms } from '../../common/words-pattern'
import type { LoadedPage } from '../content/loaded-page'
import { readToUnicode } from '../editing/to-unicode'
import { decodeName, EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref, toText } from '../file/pdf-syntax'
import type { FileInUse, PdfEngine } from '../pdf-engine'
import { PDFIUM_HYPHEN } from '../pdfium'
import { type GlyphNames, listedChar, withDifferences } from '../preflight/encodings'
import { INVISIBLE } from '../text/text-layer'

/** Names that the Adobe Glyph List lacks, but TeX's fonts have. */
const TEX_NAMES = new Map(
  Object.entries({ longs: 'ſ', angbracketleft: '⟨', angbracketright: '⟩', dotlessj: 'ȷ' })
)

const SPACE = 32
const NO_BREAK_SPACE = 160
const SOME_BLANKS = 40
/** In points: smaller ink can't be read. */
const LEAST_INK = 0.2
/** Spaces may have boxes that are mere lines. */
const LEAST_ASPECT = 0.06
/** So many codes are their own characters for each that isn't. */
const LEAST_ASCII = 4
/** The part that letters, digits and common signs have in any Latin text, and vowels among its letters. */
const LEAST_PLAIN = 0.6
const [FEWEST_VOWELS, MOST_VOWELS] = [0.2, 0.65]
/** Fewer letters may have any vowels. */
const LEAST_LETTERS = 12
/** Where TeX's fonts have neither letters nor ligatures. */
const MOST_CONTROLS = 0.05

export type TextPage = Pick<LoadedPage, 'docPtr' | 'pageIdx' | 'getTextPage'>

interface FontLetters {
  /** Without the tag of a subset. */
  baseName: string
  /** By code, as far as the font names its glyphs. */
  names: GlyphNames
  /** The codes of glyphs that the ToUnicode CMap leaves out. */
  unmapped: Set<number>
  /** The codes that the ToUnicode CMap turns into each control character or space. */
  blanks: Map<string, number[]>
  /** Whether most of the other codes are what they are in ASCII, as far as they are mapped. */
  isAscii: boolean
}

/** The fonts, and the resources of XObjects, by their object numbers, for as long as their file stays loaded. */
const found = new WeakMap<
  FileInUse,
  { fonts: Map<number, FontLetters | null>; forms: Map<number, PdfDict> }
>()

/** The letters of a glyph by its name (Adobe Glyph List Specification, 2). */
export function lettersOf(name = ''): string | undefined {
  const parts = name.replace(/\..*/s, '').split('_')
  const chars = parts.map(part => {
    const [, units, point] = /^(?:uni((?:[\dA-F]{4})+)|u([\dA-F]{4,6}))$/.exec(part) ?? []
    const points = units?.match(/.{4}/g) ?? (point ? [point] : [])
    const spelt = points.map(hex => String.fromCodePoint(Number.parseInt(hex, 16) % 0x110000))
    return spelt.join('') || TEX_NAMES.get(part) || listedChar(part)
  })
  return chars.includes(undefined) ? undefined : withPlainForms(chars.join(''))
}

/**
 * Whether `glyphLetters` may tell some: it looks at each glyph. `all` is the page's text. Ligatures mostly have codes of
 * control characters, and the angle brackets of TeX's fonts those of "h" and "i".
 */
export const mayHaveGlyphLetters = (engine: PdfEngine, textPage: number, all: string): boolean =>
  /(?![\t\r\n])\p{Cc}|\r(?!\n)|(?<!\r)\n|(?<!\p{L})h(?:\p{Lu}|[∗*]?\p{L}+i(?!\p{L}))/u.test(all) ||
  all.length < engine.m.FPDFText_CountChars(textPage) ||
  hasInkInBlanks(engine, textPage, all)

/** Looks at the first ones: a letter that reads as one is soon among them. */
function hasInkInBlanks(engine: PdfEngine, textPage: number, all: string): boolean {
  // PDFium has U+FFFE for a character 0, and for hyphens.
  const hasAmong = (blank: string, ptr: number) => {
    let at = -1
    for (let i = 0; i < SOME_BLANKS; i++) {
      at = all.indexOf(blank, at + 1)
      if (at < 0) return false
      const code = engine.m.FPDFText_GetUnicode(textPage, at)
      if ((code === SPACE || !code) && hasInk(engine, textPage, at, ptr)) return true
    }
    return false
  }
  return engine.mem.with(32, ptr => hasAmong(' ', ptr) || hasAmong('\ufffe', ptr))
}

const SLANTED = 0.02

/** `ptr` has room for four numbers: this is asked of each space of a document. */
function hasInk({ m, mem }: PdfEngine, textPage: number, index: number, ptr: number): boolean {
  m.FPDFText_GetCharBox(textPage, index, ptr, ptr + 8, ptr + 16, ptr + 24)
  const width = mem.f64(ptr, 1) - mem.f64(ptr)
  const height = mem.f64(ptr, 3) - mem.f64(ptr, 2)
  const [short, long] = width < height ? [width, height] : [height, width]
  const isInk = long > LEAST_INK && short > LEAST_ASPECT * long
  if (!isInk || m.FPDFText_IsGenerated(textPage, index) === 1) return false
  // The box around a slanted blank is as high as it is wide.
  if (Math.abs(Math.sin(2 * m.FPDFText_GetCharAngle(textPage, index))) > SLANTED) return false
  // In the fonts of text layers, each glyph is a box that nobody sees.
  return m.FPDFTextObj_GetTextRenderMode(m.FPDFText_GetTextObject(textPage, index)) !== INVISIBLE
}

/** By the characters' indices in PDFium's text page. */
export interface GlyphLetters {
  letters: Map<number, string>
  /** Neither PDFium nor the font knows these. PDFium gives their codes. */
  unnamed: Set<number>
  /** They have ink, but read as a blank or a control character. */
  blanks: Set<number>
}

export function glyphLetters(engine: PdfEngine, page: TextPage): GlyphLetters {
  const { m, mem } = engine
  const textPage = page.getTextPage()
  const count = m.FPDFText_CountChars(textPage)
  const found: GlyphLetters = { letters: new Map(), unnamed: new Set(), blanks: new Set() }
  const { letters, unnamed, blanks } = found
  mem.with(32, ptr => {
    for (let index = 0; index < count; index++) {
      if (m.FPDFText_HasUnicodeMapError(textPage, index) === 1) {
        unnamed.add(index)
        continue
      }
      const code = m.FPDFText_GetUnicode(textPage, index)
      if ((code > SPACE && code !== NO_BREAK_SPACE) || code === PDFIUM_HYPHEN) continue
      if (hasInk(engine, textPage, index, ptr)) blanks.add(index)
    }
  })
  if (!unnamed.size && !blanks.size) return found
  const fontOf = (index: number) => {
    const object = m.FPDFText_GetTextObject(textPage, index)
    return object && m.FPDFTextObj_GetFont(object)
  }
  const codeOf = (index: number) => m.FPDFText_GetUnicode(textPage, index)
  const fonts = pageFonts(engine, page)
  /** The codes of each font's unnamed glyphs. */
  const codes = new Map<number, number[]>()
  for (const index of unnamed) {
    const font = fontOf(index)
    if (!codes.has(font)) codes.set(font, [])
    codes.get(font)!.push(codeOf(index))
  }
  const candidates = new Map<number, FontLetters[]>()
  const lettersIn = (font: number) => {
    let own = candidates.get(font)
    if (!own) {
      const name = font && mem.readUtf8((ptr, size) => m.FPDFFont_GetBaseFontName(font, ptr, size))
      const used = codes.get(font) ?? []
      own = fonts.filter(
        ({ baseName, unmapped }) =>
          baseName === withoutTag(name || '') && used.every(code => unmapped.has(code))
      )
      candidates.set(font, own)
    }
    return own
  }
  const known = new Map<string, string | undefined>()
  const letterOf = (index: number) => {
    const [font, code] = [fontOf(index), codeOf(index)]
    const key = `${font} ${code}`
    if (!known.has(key)) {
      const texts = lettersIn(font).flatMap(own =>
        unnamed.has(index)
          ? own.names[code]
            ? [lettersOf(own.names[code])]
            : []
          : blankLetters(own, code, isSpelt(codes.get(font) ?? []))
      )
      // Several fonts of a page may have one name: they are to agree.
      known.set(key, new Set(texts).size === 1 ? texts[0] : undefined)
    }
    return known.get(key)
  }
  for (const index of [...unnamed, ...blanks]) {
    const text = letterOf(index)
    if (text) letters.set(index, text)
  }
  for (const index of letters.keys()) {
    unnamed.delete(index)
    blanks.delete(index)
  }
  return found
}

/** What the glyphs may be that read as this character. */
const blankLetters = ({ names, blanks, isAscii }: FontLetters, char: number, isText: boolean) =>
  (blanks.get(String.fromCharCode(char)) ?? []).map(code => {
    const isPlain = isAscii && isText && code > SPACE && code < 127
    return lettersOf(names[code]) ?? (isPlain ? String.fromCharCode(code) : undefined)
  })

/** Old fonts without glyph names mostly have ASCII codes, which are the characters. */
export function isSpelt(codes: number[]): boolean {
  const text = codes.map(code => String.fromCodePoint(code % 0x110000)).join('')
  const count = (set: RegExp) => text.match(set)?.length ?? 0
  const letters = count(/[a-z]/gi)
  const vowels = count(/[aeiouy]/gi)
  const isPlain = letters + count(/[\d.,;:()/'+=-]/g) >= LEAST_PLAIN * text.length
  if (!isPlain || count(/[\0-\n\x7f-\x9f]/g) > MOST_CONTROLS * text.length) return false
  return (
    letters < LEAST_LETTERS || (vowels > FEWEST_VOWELS * letters && vowels < MOST_VOWELS * letters)
  )
}

/** PDFium drops the tag of a simple font's subset. */
const withoutTag = (name: string) => name.replace(/^[A-Z]{6}\+/, '')

/** The simple fonts in a page's resources. */
function pageFonts(engine: PdfEngine, { docPtr, pageIdx }: TextPage): FontLetters[] {
  const { inUse, m } = engine
  const page = m.EPDFDoc_GetPageObjectNumberByIndex(docPtr, pageIdx)
  if (inUse?.docPtr !== docPtr || !inUse.isStored(page)) return []
  const known = found.get(inUse) ?? { fonts: new Map(), forms: new Map() }
  found.set(inUse, known)
  const fonts = new Set<FontLetters>()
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
      for (const value of file.dict(resources.get('Font')).values()) {
        const font = once(known.fonts, value, () => readFont(file, file.dict(value)))
        if (font) fonts.add(font)
      }
      for (const value of file.dict(resources.get('XObject')).values())
        all.add(once(known.forms, value, () => file.dict(file.dict(value).get('Resources'))))
    }
  })
  return [...fonts]
}

function readFont(file: EditedFile, font: PdfDict): FontLetters | null {
  if (file.resolve(font.get('Subtype')) === '/Type0') return null
  const names = withDifferences(file, font, builtInNames(file, font))
  // Makers of Type 3 fonts also use single letters as mere numbers.
  const isType3 = file.resolve(font.get('Subtype')) === '/Type3'
  const isNamed = (code: number) => has(code) && !(isType3 && names[code]?.length === 1)
  const first = Number(file.resolve(font.get('FirstChar'))) || 0
  const widths = file.numbers(font.get('Widths'))
  const has = (code: number) => !widths.length || !!widths[code - first]
  const cmap = file.stream(font.get('ToUnicode'))
  const texts = readToUnicode(cmap ? toText(file.decoded(cmap)) : '')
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
    baseName: withoutTag(decodeName(String(file.resolve(font.get('BaseFont')) ?? '/').slice(1))),
    names: names.map((name, code) => (isNamed(code) ? name : undefined)),
    unmapped,
    blanks,
    isAscii: ascii + unmapped.size >= LEAST_ASCII * others
  }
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
