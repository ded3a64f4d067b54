// A font of the page, by character code: what a code reads as, how far it advances, and which code shows a
// character. PDFium knows every encoding and font format, but has no call that takes a code, so it is shown
// the codes on a scratch page and asked about the objects.

import { scriptOf } from '../../common/scripts'
import { type PathPoint, readPoints } from '../content/objects/path-points'
import { dictionary, type EditedFile } from '../file/edited-file'
import { hexString, type PdfValue, Ref, toBytes, toText } from '../file/pdf-syntax'
import type { FileInUse, PdfEngine } from '../pdf-engine'
import { withDifferences } from '../preflight/encodings'
import { lettersOf } from '../reading/glyph-names'
import { type CodeSplitter, codeSplitterOf, isVertical } from '../text/character-codes'
import type { OutlineGlyph } from '../text/opentype/outline-font'
import { UNKNOWN_CHAR } from './editing-types'
import { codeNumber, readToUnicode } from './to-unicode'

interface CodeInfo {
  text: string
  /** In ems. */
  advance: number
  /** The glyph's bounds as a fingerprint; "" when it paints nothing. */
  ink: string
}

const PROBE_SIZE = 10
const ALL_BYTES = Array.from({ length: 256 }, (_, code) => String.fromCharCode(code))
const BASIC_LETTERS = [...'abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ']
/** A two-byte code that no font has a glyph for. */
const UNUSED_CODE = '\xff\xfe'
const twoBytes = (code: number) => String.fromCharCode(code >> 8, code & 255)
const PRIVATE_USE = 0xe000
/** More glyphs than anybody types, but not all of a Chinese font. */
const MAX_OUTLINES = 1000
/** Bounds that so many codes of a simple font share are those of .notdef. */
const NOTDEF_SHARE = 24

/** The stroke that widens Arabic words in justified lines is no higher than so many ems. */
const MAX_KASHIDA = 0.15

/** What was found out about a font, which holds for all pages that use it. */
interface Findings {
  known: Map<string, CodeInfo>
  /** Its ToUnicode map. */
  texts?: Map<number, string>
  /** The codes that it maps to each text. */
  codes?: Map<string, string[]>
  /** The outlines of glyphs, by their codes. */
  drawn?: Map<string, PathPoint[]>
}

/** By the fonts' object numbers, for as long as their file stays loaded. */
const findings = new WeakMap<FileInUse, Map<number, Findings>>()

function findingsOf({ inUse }: PdfEngine, file: EditedFile, font: PdfValue): Findings {
  const none: Findings = { known: new Map() }
  if (!inUse || !(font instanceof Ref) || file.changed.has(font.num)) return none
  const fonts = findings.get(inUse) ?? new Map<number, Findings>()
  findings.set(inUse, fonts)
  const found = fonts.get(font.num) ?? none
  fonts.set(font.num, found)
  return found
}

export class PageFont {
  readonly split: CodeSplitter
  readonly vertical: boolean
  /** How often the page shows each code. */
  readonly uses = new Map<string, number>()
  private readonly subtype: string
  private readonly found: Findings
  private readonly codes = new Map<string, string | undefined>()
  /** Those that only the page tells. */
  private readonly told = new Map<string, CodeInfo>()

  constructor(
    private readonly engine: PdfEngine,
    private readonly file: EditedFile,
    private readonly value: PdfValue,
    /** What the page's other texts tell of a code that the font doesn't name. */
    private readonly letterOf: (code: number) => string | undefined = () => undefined
  ) {
    const dict = file.dict(value)
    this.subtype = String(file.resolve(dict.get('Subtype')))
    this.split = codeSplitterOf(file, dict)
    this.vertical = isVertical(file, dict)
    this.found = findingsOf(engine, file, value)
  }

  private get isSimple(): boolean {
    return this.subtype !== '/Type0'
  }

  private get toUnicode(): Map<number, string> {
    if (!this.found.texts) {
      const cmap = this.file.stream(this.file.dict(this.value).get('ToUnicode'))
      this.found.texts = readToUnicode(cmap ? toText(this.file.decoded(cmap)) : '')
    }
    return this.found.texts
  }

  private codesReading(text: string): string[] {
    if (!this.found.codes) {
      const codes = new Map<string, string[]>()
      for (const [number, own] of this.toUnicode) {
        if (!codes.has(own)) codes.set(own, [])
        codes.get(own)!.push(twoBytes(number))
      }
      this.found.codes = codes
    }
    return this.found.codes.get(text) ?? []
  }

  info(code: string): CodeInfo {
    // One scratch page answers for all the codes that are likely to be asked about.
    if (!this.found.known.has(code))
      this.probe(this.isSimple ? ALL_BYTES : [code, UNUSED_CODE, ...this.uses.keys()])
    const info = this.found.known.get(code)!
    // Bitmap fonts mostly have no names for their glyphs, so that PDFium takes codes for letters.
    const isDoubtful = this.subtype === '/Type3' && !this.toUnicode.has(codeNumber(code))
    if (info.text !== UNKNOWN_CHAR && !isDoubtful) return info
    let told = this.told.get(code)
    if (!told) {
      const letter = this.letterOf(codeNumber(code))
      told = letter ? { ...info, text: plainText(letter) } : info
      this.told.set(code, told)
    }
    return told
  }

  /** The code that shows this character; undefined when the font, often a subset, lacks its glyph. */
  codeFor(char: string): string | undefined {
    if (!this.codes.has(char)) this.codes.set(char, this.shownCode(char) ?? this.spareCode(char))
    return this.codes.get(char)
  }

  /**
   * Whether other programs read a hyphen as its twin U+2010, as browsers write it that also have soft hyphens, or a
   * space as a soft hyphen, with which it shares its glyph in papers by LibreOffice.
   */
  readsOtherwise(code: string, char: string): boolean {
    const read = this.toUnicode.get(codeNumber(code))
    return (char === '-' && read === '\u2010') || (char === ' ' && read === '\u00ad')
  }

  /** How many ems it advances for each of the basic Latin letters that it has. */
  letterAdvances(): [char: string, ems: number][] {
    return BASIC_LETTERS.flatMap(char => {
      const code = this.codeFor(char)
      return code === undefined ? [] : [[char, this.info(code).advance]]
    })
  }

  private shownCode(char: string): string | undefined {
    // Of several glyphs for one character, such as a small capital, the commonest is the plain one.
    return [...this.uses]
      .filter(([code]) => this.info(code).text === char && this.info(code).advance > 0)
      .sort((a, b) => b[1] - a[1])[0]?.[0]
  }

  private spareCode(char: string): string | undefined {
    if (char === ' ') return undefined
    const candidates = this.isSimple
      ? ALL_BYTES
      : this.codesReading(char).filter(code => this.split(code).length === 1)
    return candidates.find(code => {
      const { text, advance, ink } = this.info(code)
      return text === char && advance > 0 && ink !== '' && !this.isNotdef(ink)
    })
  }

  private isNotdef(ink: string): boolean {
    if (!this.isSimple) return ink === this.info(UNUSED_CODE).ink
    return ALL_BYTES.filter(code => this.info(code).ink === ink).length >= NOTDEF_SHARE
  }

  /** What the font draws for each single character that it has; nothing for a Type 3 font. */
  outlines(): OutlineGlyph[] {
    const spare = this.isSimple ? ALL_BYTES : [...this.toUnicode.keys()].map(twoBytes)
    this.probe([...this.uses.keys(), UNUSED_CODE, ...spare.slice(0, MAX_OUTLINES)])
    const glyphs = new Map<string, OutlineGlyph>()
    const codes: string[] = []
    for (const own of this.found.known.keys()) {
      const { text } = this.info(own)
      const code = Array.from(text).length === 1 && text !== ' ' && this.codeFor(text)
      if (!code || text === UNKNOWN_CHAR || glyphs.has(text)) continue
      glyphs.set(text, { char: text, advance: this.info(code).advance, points: [] })
      codes.push(code)
    }
    const all = [...glyphs.values()]
    this.addOutlines(codes, all)
    return all.filter(({ points }) => points.length)
  }

  /** Of these codes, whatever they read as. */
  outlinesOf(codes: string[]): PathPoint[][] {
    const glyphs = codes.map(() => ({ char: ' ', advance: 0, points: [] }))
    this.addOutlines(codes, glyphs)
    return glyphs.map(({ points }) => points)
  }

  /** Each glyph is drawn once, however many paragraphs are opened. */
  private addOutlines(codes: string[], glyphs: OutlineGlyph[]): void {
    this.found.drawn ??= new Map()
    const { drawn } = this.found
    const left = [...codes.keys()].filter(i => !drawn.has(codes[i]!))
    const added = left.map(i => glyphs[i]!)
    if (left.length)
      this.draw(
        left.map(i => codes[i]!),
        added
      )
    for (const [i, at] of left.entries()) drawn.set(codes[at]!, added[i]!.points)
    for (const [i, glyph] of glyphs.entries()) glyph.points = drawn.get(codes[i]!)!
  }

  /** PDFium gives a glyph's outline by its character, so each code gets a character of its own. */
  private draw(codes: string[], glyphs: OutlineGlyph[]): void {
    const { m } = this.engine
    const font = this.file.dict(this.value)
    const [descendant] = this.file.list(font.get('DescendantFonts'))
    const descriptor = this.file.dict(this.file.dict(descendant ?? font).get('FontDescriptor'))
    const isEmbedded = ['FontFile', 'FontFile2', 'FontFile3'].some(key => descriptor.has(key))
    const pairs = codes.map((code, i) => `${hexString(code)} <${(PRIVATE_USE + i).toString(16)}>`)
    const cmap = toBytes(`${pairs.length} beginbfchar\n${pairs.join('\n')}\nendbfchar`)
    const data = toBytes(`BT /F 1 Tf ${hexString(codes[0])} Tj ET`)
    this.file.asPdf(
      add => {
        const own = new Map(font)
        // The stand-in for a missing font is chosen by the real characters.
        if (isEmbedded) own.set('ToUnicode', add(dictionary({ Length: String(cmap.length) }), cmap))
        return {
          page: dictionary({
            MediaBox: ['0', '0', '100', '100'],
            Contents: add(dictionary({ Length: String(data.length) }), data),
            Resources: dictionary({ Font: dictionary({ F: add(own) }) })
          })
        }
      },
      docPtr => {
        const page = m.FPDF_LoadPage(docPtr, 0)
        const handle = m.FPDFTextObj_GetFont(m.FPDFPage_GetObject(page, 0))
        for (const [i, glyph] of glyphs.entries()) {
          const char = isEmbedded ? PRIVATE_USE + i : glyph.char.codePointAt(0)!
          const path = handle && m.FPDFFont_GetGlyphPath(handle, char, 1)
          if (path)
            glyph.points = readPoints(this.engine, m.FPDFGlyphPath_CountGlyphSegments(path), at =>
              m.FPDFGlyphPath_GetGlyphPathSegment(path, at)
            )
        }
        m.FPDF_ClosePage(page)
      }
    )
  }

  /** Shows every code twice on a line of its own: the second glyph starts at the first one's advance. */
  private probe(wanted: string[]): void {
    const codes = [...new Set(wanted)].filter(code => !this.found.known.has(code))
    const lines = codes.map(code => `${hexString(code)} Tj ${hexString(code)} Tj T*`)
    const data = toBytes(`BT /F ${PROBE_SIZE} Tf ${3 * PROBE_SIZE} TL\n${lines.join('\n')}\nET`)
    const { m, mem } = this.engine
    // Of ligatures, often only the glyphs' names tell the letters.
    const names = this.isSimple ? withDifferences(this.file, this.file.dict(this.value), []) : []
    this.file.asPdf(
      add => ({
        page: dictionary({
          MediaBox: ['0', '0', '1000', '1000'],
          Contents: add(dictionary({ Length: String(data.length) }), data),
          Resources: dictionary({ Font: dictionary({ F: this.value }) })
        })
      }),
      docPtr => {
        const page = m.FPDF_LoadPage(docPtr, 0)
        const texts = this.textsOn(page)
        mem.with(24, ptr =>
          codes.forEach((code, i) => {
            const [first, second] = [0, 1].map(n => m.FPDFPage_GetObject(page, 2 * i + n))
            const advance = m.FPDFPageObj_GetMatrix(second, ptr) ? mem.f32(ptr, 4) / PROBE_SIZE : 0
            m.FPDFPageObj_GetBounds(first, ptr, ptr + 4, ptr + 8, ptr + 12)
            const [left, bottom, right, top] = [0, 1, 2, 3].map(n => mem.f32(ptr, n))
            const isBlank = right - left < 0.02 || top - bottom < 0.02
            const ink = isBlank ? '' : [left, right, top - bottom].map(n => n.toFixed(2)).join()
            const text =
              this.toUnicode.get(codeNumber(code)) ??
              texts.get(first) ??
              lettersOf(names[codeNumber(code)])
            const isKashida = text === undefined && top - bottom < MAX_KASHIDA * PROBE_SIZE
            const read = isKashida && this.isArabic ? '' : readable(text, isBlank, advance)
            this.found.known.set(code, { text: read, advance, ink })
          })
        )
        m.FPDF_ClosePage(page)
      }
    )
  }

  private get isArabic(): boolean {
    return [...this.toUnicode.values()].some(text => scriptOf(text[0] ?? '') === 'arabic')
  }

  /** The text of each object whose characters PDFium can tell from the font's encoding. */
  private textsOn(page: number): Map<number, string> {
    const { m } = this.engine
    const texts = new Map<number, string>()
    // A subset without an encoding numbers its glyphs as they come, so a code that isn't mapped says nothing.
    const isEncoded = !this.isSimple || this.file.dict(this.value).has('Encoding')
    if (!isEncoded && this.toUnicode.size) return texts
    const textPage = m.FPDFText_LoadPage(page)
    for (let i = 0, count = m.FPDFText_CountChars(textPage); i < count; i++) {
      if (m.FPDFText_IsGenerated(textPage, i)) continue
      const unicode = m.FPDFText_GetUnicode(textPage, i)
      // Old bitmap fonts have no glyph names, but their codes are ASCII, which PDFium passes on.
      const isAscii = this.subtype === '/Type3' && unicode < 127
      if (m.FPDFText_HasUnicodeMapError(textPage, i) && !isAscii) continue
      const object = m.FPDFText_GetTextObject(textPage, i)
      texts.set(object, (texts.get(object) ?? '') + String.fromCodePoint(unicode))
    }
    m.FPDFText_ClosePage(textPage)
    return texts
  }
}

function readable(text: string | undefined, isBlank: boolean, advance: number): string {
  if (isBlank && advance > 0 && !/\p{L}/u.test(text ?? '')) return ' '
  if (text === undefined || /\p{Cc}/u.test(text)) return isBlank ? '' : UNKNOWN_CHAR
  return isBlank && text === '\u00ad' ? '' : plainText(text)
}

/**
 * Text as people would type it: no ligatures, presentation forms or special spaces. A soft hyphen that shares its glyph
 * with a letter only allows a break there.
 */
export function plainText(text: string): string {
  return text
    .replace(/(?<=.)\u00ad|\u00ad(?=.)/gs, '')
    .replace(/[\ufb00-\ufdff\ufe70-\ufefe]/g, form => form.normalize('NFKC'))
    .replace(/[\u200b\u2060\ufeff]/g, '')
    .replace(/\s/g, ' ')
    .replace(/[\u00ad\u2010]/g, '-')
}
