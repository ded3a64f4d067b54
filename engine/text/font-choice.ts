// Which font sets which part of a text. A word stays in one font if it can: the page's own, the matching
// installed face, the standard font. Otherwise each character goes to the first font that has it.
import { charactersNamed } from '../../common/character-names'
import { OBJECT } from '../../common/page-objects'
import { isCjk, scriptOf } from '../../common/scripts'
import { libFileFor } from '../../common/standard-fonts'
import { codedError } from '../coded-error'
import type { FontChoice, TextFonts } from '../content/content-types'
import type { PdfEngine } from '../pdf-engine'
import { faceNamed, normalizeText, STD_FONTS } from './fonts'
import { GlyphCheck } from './glyph-check'
import { itemize, type Paragraph } from './itemize'
import { type Cluster, FileFont, PdfiumFont, type TextFont } from './text-fonts'
import { fitsWinAnsi } from './win-ansi'

export interface ShapedText {
  /** In logical order. */
  text: string
  level: number
  font: TextFont
  source: 'original' | 'installed' | 'substituted'
  /** From left to right. */
  clusters: Cluster[]
}

/** The shipped fonts for what the Liberation faces lack: Noto Sans, Hebrew and Arabic. */
export function notoFiles(bold: boolean, italic: boolean): string[] {
  const weight = bold ? 'Bold' : 'Regular'
  return [
    `NotoSans-${italic ? `${bold ? 'Bold' : ''}Italic` : weight}.ttf`,
    `NotoSansHebrew-${weight}.ttf`,
    `NotoNaskhArabic-${weight}.ttf`
  ]
}

/** The fonts that a user may have downloaded. */
export const CJK_FILES = ['SC', 'JP', 'KR', 'TC'].map(code => `cjk/NotoSans${code}-Regular.otf`)

/** The characters of a text for which an installed face is needed, because no shipped font has them. */
export function missingCharacters(engine: PdfEngine, text: string): string {
  const files = notoFiles(false, false)
  const isShipped = (char: string) => files.some(file => faceNamed(engine, file)?.has(char))
  return [...new Set(normalizeText(text))]
    .filter(char => !fitsWinAnsi(char) && !isShipped(char))
    .join('')
}

/** Lives as long as one request; `objects` are those of the page whose fonts may be reused. */
export class FontChooser {
  private readonly glyphs: GlyphCheck
  /** By PDFium's handle or by name. */
  private readonly fonts = new Map<number | string, TextFont | undefined>()
  /** Text objects that keep standard fonts loaded. */
  private readonly holders: number[] = []
  private readonly missing = new Set<string>()

  constructor(
    private readonly engine: PdfEngine,
    private readonly docPtr: number,
    private readonly objects: number[],
    private readonly options: TextFonts
  ) {
    this.glyphs = new GlyphCheck(engine)
  }

  /** Shapes a stretch of a paragraph; answers its parts in logical order. */
  shape(paragraph: Paragraph, from: number, to: number, wanted: FontChoice): ShapedText[] {
    const text = paragraph.text.slice(from, to)
    const whole = firstWith(this.preferred(text, wanted), text)
    const fontOf = (grapheme: string, before?: TextFont) =>
      whole ?? this.fallback(grapheme, wanted, before)
    return itemize(paragraph, from, to, fontOf).map(({ from, to, level, font }) => ({
      text: paragraph.text.slice(from, to),
      level,
      font,
      source: this.sourceOf(font, wanted),
      clusters: font.shape(paragraph.text, from, to, level % 2 === 1)
    }))
  }

  /** Fails when some of the text that was shaped is in no font: it would vanish from the page. */
  requireGlyphs(): void {
    if (!this.missing.size) return
    const list = charactersNamed(this.missing)
    const [these, them] =
      this.missing.size === 1 ? ['this character', 'it'] : ['these characters', 'them']
    throw codedError(
      `No font on this computer can write ${list}. Remove ${these}, or install a font that has ${them}.`,
      'no-glyph'
    )
  }

  close(): void {
    for (const object of this.holders) this.engine.m.FPDFPageObj_Destroy(object)
  }

  private sourceOf(font: TextFont, { likeK, face }: FontChoice): ShapedText['source'] {
    if (font === this.own(likeK)) return 'original'
    return font === this.file(face) ? 'installed' : 'substituted'
  }

  /** One at a time, so that no font is loaded before it is needed. */
  private *preferred(text: string, { likeK, face, font = '' }: FontChoice) {
    yield this.own(likeK)
    yield this.file(face)
    if (!STD_FONTS.includes(font)) yield this.file(font)
    const standard = STD_FONTS.includes(font) ? font : STD_FONTS[0]
    const liberation = libFileFor(standard)
    if (!liberation || !this.options.embed) yield this.standard(standard)
    const [, hebrew, arabic] = notoFor(font)
    if (scriptOf(text) === 'hebrew') yield this.file(hebrew)
    else if (scriptOf(text) === 'arabic') yield this.file(arabic)
    else yield this.file(liberation ?? undefined)
  }

  private *candidates(grapheme: string, wanted: FontChoice, before?: TextFont) {
    // Spaces and punctuation stay in the font of the word that they follow.
    if (!/[\p{L}\p{N}]/u.test(grapheme)) yield before
    yield* this.preferred(grapheme, wanted)
    const installed = this.options.fallbacks ?? []
    const downloaded = isCjk(grapheme) ? CJK_FILES : []
    const shipped = [...notoFor(wanted.font), ...notoFor()]
    for (const name of [...shipped, ...installed, ...downloaded]) yield this.file(name)
  }

  private fallback(grapheme: string, wanted: FontChoice, before?: TextFont): TextFont {
    const font = firstWith(this.candidates(grapheme, wanted, before), grapheme)
    if (!font) this.missing.add(grapheme)
    return font ?? this.standard(STD_FONTS[0])
  }

  private remember<Font extends TextFont | undefined>(
    key: number | string,
    make: () => Font
  ): Font {
    if (!this.fonts.has(key)) this.fonts.set(key, make())
    return this.fonts.get(key) as Font
  }

  private own(k: number | undefined): TextFont | undefined {
    const object = k === undefined ? undefined : this.objects[k]
    const { m } = this.engine
    if (!object || m.FPDFPageObj_GetType(object) !== OBJECT.text) return undefined
    const handle = m.FPDFTextObj_GetFont(object)
    if (!handle) return undefined
    return this.remember(handle, () => new PdfiumFont(this.engine, this.glyphs, handle))
  }

  private file(name: string | undefined): TextFont | undefined {
    if (!name) return undefined
    return this.remember(`file ${name}`, () => {
      const face = faceNamed(this.engine, name)
      return face && new FileFont(this.engine, face, this.options.unshaped)
    })
  }

  private standard(name: string): TextFont {
    return this.remember(name, () => {
      const { m } = this.engine
      const holder = m.FPDFPageObj_NewTextObj(this.docPtr, name, 12)
      this.holders.push(holder)
      // Symbol and ZapfDingbats have encodings of their own.
      const encodes = libFileFor(name) ? fitsWinAnsi : () => true
      return new PdfiumFont(this.engine, this.glyphs, m.FPDFTextObj_GetFont(holder), encodes)
    })
  }
}

const notoFor = (font = '') => notoFiles(font.includes('Bold'), /Italic|Oblique/.test(font))

function firstWith(fonts: Iterable<TextFont | undefined>, text: string): TextFont | undefined {
  for (const font of fonts) if (font?.has(text)) return font
  return undefined
}
