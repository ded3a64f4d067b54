// Fonts for text of any script in drawings that the worker writes itself. The program's own fonts are
// embedded with the letters in use; readers have the standard fonts, and those for Chinese, Japanese and Korean.
import { dictionary, type EditedFile } from '../file/edited-file'
import type { PdfDict, PdfValue } from '../file/pdf-syntax'
import type { EngineHost } from '../host'
import type { FontLoader } from '../layer'
import { hex, unicodeMap } from './coded-fonts'
import { TrueTypeFont } from './font-subset'
import { measuringDoc } from './fonts'

/** Letters that stand in squares, for which readers have fonts. */
const SQUARE =
  /[\u1100-\u11ff\u2e80-\ua4cf\uac00-\ud7af\uf900-\ufaff\ufe30-\ufe4f\uff00-\uff60\u{20000}-\u{3ffff}]/u

/** The fonts for these, by letters that only one language has. */
const SQUARE_FONTS = [
  { letters: /[\u3040-\u30ff]/, name: 'KozMinPr6N-Regular', ordering: 'Japan1', codes: 'UniJIS' },
  {
    letters: /[\u1100-\u11ff\uac00-\ud7af]/,
    name: 'HYSMyeongJo-Medium',
    ordering: 'Korea1',
    codes: 'UniKS'
  },
  { letters: /(?:)/, name: 'STSong-Light', ordering: 'GB1', codes: 'UniGB' }
]

/** Fonts that were read before, by their bytes. */
const known = new WeakMap<Uint8Array, TrueTypeFont>()

interface Face {
  /** Undefined when readers have the font. */
  font?: TrueTypeFont
  name: string
  /** Its glyphs in use and the characters that they stand for. */
  used: Map<number, { code: number; letters: string }>
}

export function isSquare(letter: string): boolean {
  return SQUARE.test(letter)
}

export interface TextFonts {
  /** In text of size 1. */
  width(line: string): number
  /** Page content that writes letters in the order in which they stand. */
  write(line: string, size: string): string
  /** The fonts in use, by the names that the content has for them. */
  resources(file: EditedFile): PdfDict
}

/** The characters that the standard fonts have from code 128 on; a space where there is none. */
const WINDOWS = '€ ‚ƒ„…†‡ˆ‰Š‹Œ Ž  ‘’“”•–—˜™š›œ žŸ'

/** One of the standard fonts, for text that it can write. */
export class StandardFont implements TextFonts {
  private readonly widths = new Map<string, number>()

  constructor(
    private readonly host: EngineHost,
    private readonly name: string
  ) {}

  width(line: string): number {
    const { m, mem } = this.host
    const missing = Array.from(line).filter(letter => !this.widths.has(letter))
    if (missing.length) {
      const object = m.FPDFPageObj_NewTextObj(measuringDoc(this.host), this.name, 1)
      const font = m.FPDFTextObj_GetFont(object)
      mem.with(4, ptr => {
        for (const letter of missing) {
          m.FPDFFont_GetGlyphWidth(font, letter.charCodeAt(0), 1000, ptr)
          this.widths.set(letter, mem.f32(ptr) / 1000)
        }
      })
      m.FPDFPageObj_Destroy(object)
    }
    return Array.from(line).reduce((sum, letter) => sum + (this.widths.get(letter) ?? 0), 0)
  }

  write(line: string, size: string): string {
    const codes = Array.from(line, letter => {
      const place = letter === ' ' ? -1 : WINDOWS.indexOf(letter)
      return hexCode(place < 0 ? letter.charCodeAt(0) : 128 + place).slice(2)
    })
    return `/VelmF ${size} Tf <${codes.join('')}> Tj`
  }

  resources(): PdfDict {
    const font = { Type: '/Font', Subtype: '/Type1', Encoding: '/WinAnsiEncoding' }
    return dictionary({ VelmF: dictionary({ ...font, BaseFont: `/${this.name}` }) })
  }
}

export class ScriptFonts implements TextFonts {
  private readonly faces: Face[]

  /** `text` is all that will be written. */
  constructor(
    load: FontLoader,
    private readonly text: string,
    { bold = false, italic = false }
  ) {
    const weight = bold ? 'Bold' : 'Regular'
    const names = [
      `NotoSans-${italic ? `${bold ? 'Bold' : ''}Italic` : weight}`,
      `NotoSansHebrew-${weight}`,
      `NotoNaskhArabic-${weight}`
    ]
    this.faces = names.flatMap(name => {
      const bytes = load(`${name}.ttf`)
      if (!bytes) return []
      const font = known.get(bytes) ?? new TrueTypeFont(bytes)
      known.set(bytes, font)
      return [{ font, name, used: new Map() }]
    })
    this.faces.push({ name: '', used: new Map() })
  }

  private find(letter: string): { face: number; glyph: number; width: number } {
    const code = letter.codePointAt(0) ?? 0
    const own = this.faces.findIndex(({ font }) => font?.glyphs.has(code))
    if (own < 0 && isSquare(letter)) return { face: this.faces.length - 1, glyph: 0, width: 1000 }
    // A letter that no font has is shown as an empty box.
    const face = Math.max(0, own)
    const { font } = this.faces[face]
    const glyph = font?.glyphs.get(code) ?? 0
    return { face, glyph, width: font?.width(glyph) ?? 0 }
  }

  width(line: string): number {
    return Array.from(line).reduce((sum, letter) => sum + this.find(letter).width, 0) / 1000
  }

  write(line: string, size: string): string {
    const parts: { face: number; codes: string }[] = []
    for (const letter of Array.from(line)) {
      const { face, glyph } = this.find(letter)
      const { font, used } = this.faces[face]
      const known = used.get(glyph) ?? { code: used.size + 1, letters: letter.normalize('NFKC') }
      used.set(glyph, known)
      const codes = font ? hexCode(known.code) : hex(letter)
      const last = parts.at(-1)
      if (last?.face === face) last.codes += codes
      else parts.push({ face, codes })
    }
    return parts.map(({ face, codes }) => `/VelmF${face} ${size} Tf <${codes}> Tj`).join(' ')
  }

  resources(file: EditedFile): PdfDict {
    const fonts: PdfDict = new Map()
    this.faces.forEach((face, i) => {
      if (face.used.size)
        fonts.set(`VelmF${i}`, face.font ? embedded(file, face, face.font) : this.square(file))
    })
    return fonts
  }

  /** The font for letters in squares, which isn't embedded. */
  private square(file: EditedFile): PdfValue {
    const { name, ordering, codes } = SQUARE_FONTS.find(({ letters }) => letters.test(this.text))!
    const descendant = dictionary({
      Type: '/Font',
      Subtype: '/CIDFontType0',
      BaseFont: `/${name}`,
      CIDSystemInfo: dictionary({
        Registry: '(Adobe)',
        Ordering: `(${ordering})`,
        Supplement: '0'
      }),
      FontDescriptor: file.add(descriptor(name, ['-100', '-200', '1000', '900'], 880, -120))
    })
    return file.add(
      dictionary({
        Type: '/Font',
        Subtype: '/Type0',
        BaseFont: `/${name}-${codes}-UTF16-H`,
        Encoding: `/${codes}-UTF16-H`,
        DescendantFonts: [file.add(descendant)]
      })
    )
  }
}

function embedded(file: EditedFile, { name, used }: Face, font: TrueTypeFont): PdfValue {
  const glyphs = [...used.keys()]
  const data = font.subset(glyphs)
  const tagged = `VELLUM+${name}`
  const [above, below] = font.height
  const shape = descriptor(tagged, ['-1000', String(below), '3000', String(above)], above, below)
  shape.set('FontFile2', file.addPacked(dictionary({ Length1: String(data.length) }), data))
  const lines = Array.from(
    used.values(),
    ({ code, letters }) => `<${hexCode(code)}> <${hex(letters)}>`
  )
  const descendant = dictionary({
    Type: '/Font',
    Subtype: '/CIDFontType2',
    BaseFont: `/${tagged}`,
    CIDSystemInfo: dictionary({ Registry: '(Adobe)', Ordering: '(Identity)', Supplement: '0' }),
    CIDToGIDMap: '/Identity',
    W: ['1', glyphs.map(glyph => String(Math.round(font.width(glyph))))],
    FontDescriptor: file.add(shape)
  })
  return file.add(
    dictionary({
      Type: '/Font',
      Subtype: '/Type0',
      BaseFont: `/${tagged}`,
      Encoding: '/Identity-H',
      DescendantFonts: [file.add(descendant)],
      ToUnicode: file.addPacked(new Map(), unicodeMap('bfchar', lines))
    })
  )
}

function descriptor(name: string, box: string[], above: number, below: number): PdfDict {
  return dictionary({
    Type: '/FontDescriptor',
    FontName: `/${name}`,
    Flags: '4',
    FontBBox: box,
    ItalicAngle: '0',
    Ascent: String(above),
    Descent: String(below),
    CapHeight: '700',
    StemV: '80'
  })
}

const hexCode = (code: number) => hex(String.fromCharCode(code))
