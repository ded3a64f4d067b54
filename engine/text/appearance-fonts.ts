// Fonts for text of any script in the appearance streams that the engine writes itself. Bundled fonts
// are embedded as subsets; the standard fonts and the CJK fonts are left to the reader.
import { dictionary, type EditedFile } from '../file/edited-file'
import type { PdfDict, PdfValue } from '../file/pdf-syntax'
import type { EngineHost } from '../host'
import type { FontLoader } from '../layer'
import { hex, toUnicodeCMap } from './cid-fonts'
import { TrueTypeFont } from './font-subset'
import { measuringDoc } from './fonts'

/** CJK characters, which are one em wide and for which readers have fonts. */
const CJK =
  /[\u1100-\u11ff\u2e80-\ua4cf\uac00-\ud7af\uf900-\ufaff\ufe30-\ufe4f\uff00-\uff60\u{20000}-\u{3ffff}]/u

/** The CID fonts for these, chosen by characters that only one language has. */
const CJK_FONTS = [
  { chars: /[\u3040-\u30ff]/, name: 'KozMinPr6N-Regular', ordering: 'Japan1', codes: 'UniJIS' },
  {
    chars: /[\u1100-\u11ff\uac00-\ud7af]/,
    name: 'HYSMyeongJo-Medium',
    ordering: 'Korea1',
    codes: 'UniKS'
  },
  { chars: /(?:)/, name: 'STSong-Light', ordering: 'GB1', codes: 'UniGB' }
]

/** Fonts that were read before, by their bytes. */
const known = new WeakMap<Uint8Array, TrueTypeFont>()

interface Face {
  /** Undefined when readers have the font. */
  font?: TrueTypeFont
  name: string
  /** Its glyphs in use and the characters that they stand for. */
  used: Map<number, { code: number; chars: string }>
}

export function isCjk(char: string): boolean {
  return CJK.test(char)
}

export interface TextFonts {
  /** The advance width in ems. */
  width(line: string): number
  /** The operators that show a line, which is given in visual order. */
  write(line: string, size: string): string
  /** The fonts in use, by their resource names. */
  resources(file: EditedFile): PdfDict
}

/** WinAnsiEncoding from code 128 on; a space where there is none. */
const WIN_ANSI_HIGH = '€ ‚ƒ„…†‡ˆ‰Š‹Œ Ž  ‘’“”•–—˜™š›œ žŸ'

/** One of the standard fonts, for text that it can write. */
export class StandardFont implements TextFonts {
  private readonly widths = new Map<string, number>()

  constructor(
    private readonly host: EngineHost,
    private readonly name: string
  ) {}

  width(line: string): number {
    const { m, mem } = this.host
    const missing = Array.from(line).filter(char => !this.widths.has(char))
    if (missing.length) {
      const object = m.FPDFPageObj_NewTextObj(measuringDoc(this.host), this.name, 1)
      const font = m.FPDFTextObj_GetFont(object)
      mem.with(4, ptr => {
        for (const char of missing) {
          m.FPDFFont_GetGlyphWidth(font, char.charCodeAt(0), 1000, ptr)
          this.widths.set(char, mem.f32(ptr) / 1000)
        }
      })
      m.FPDFPageObj_Destroy(object)
    }
    return Array.from(line).reduce((sum, char) => sum + (this.widths.get(char) ?? 0), 0)
  }

  write(line: string, size: string): string {
    const codes = Array.from(line, char => {
      const index = char === ' ' ? -1 : WIN_ANSI_HIGH.indexOf(char)
      return hexCode(index < 0 ? char.charCodeAt(0) : 128 + index).slice(2)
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

  private find(char: string): { face: number; glyph: number; width: number } {
    const code = char.codePointAt(0) ?? 0
    const own = this.faces.findIndex(({ font }) => font?.glyphs.has(code))
    if (own < 0 && isCjk(char)) return { face: this.faces.length - 1, glyph: 0, width: 1000 }
    // A character that no font has is shown as .notdef.
    const face = Math.max(0, own)
    const { font } = this.faces[face]
    const glyph = font?.glyphs.get(code) ?? 0
    return { face, glyph, width: font?.width(glyph) ?? 0 }
  }

  width(line: string): number {
    return Array.from(line).reduce((sum, char) => sum + this.find(char).width, 0) / 1000
  }

  write(line: string, size: string): string {
    const parts: { face: number; codes: string }[] = []
    for (const char of Array.from(line)) {
      const { face, glyph } = this.find(char)
      const { font, used } = this.faces[face]
      const known = used.get(glyph) ?? { code: used.size + 1, chars: char.normalize('NFKC') }
      used.set(glyph, known)
      const codes = font ? hexCode(known.code) : hex(char)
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
        fonts.set(`VelmF${i}`, face.font ? embedded(file, face, face.font) : this.cjkFont(file))
    })
    return fonts
  }

  /** The CJK font, which isn't embedded. */
  private cjkFont(file: EditedFile): PdfValue {
    const { name, ordering, codes } = CJK_FONTS.find(({ chars }) => chars.test(this.text))!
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
  const [ascent, descent] = font.height
  const fontDescriptor = descriptor(
    tagged,
    ['-1000', String(descent), '3000', String(ascent)],
    ascent,
    descent
  )
  fontDescriptor.set(
    'FontFile2',
    file.addCompressed(dictionary({ Length1: String(data.length) }), data)
  )
  const lines = Array.from(used.values(), ({ code, chars }) => `<${hexCode(code)}> <${hex(chars)}>`)
  const descendant = dictionary({
    Type: '/Font',
    Subtype: '/CIDFontType2',
    BaseFont: `/${tagged}`,
    CIDSystemInfo: dictionary({ Registry: '(Adobe)', Ordering: '(Identity)', Supplement: '0' }),
    CIDToGIDMap: '/Identity',
    W: ['1', glyphs.map(glyph => String(Math.round(font.width(glyph))))],
    FontDescriptor: file.add(fontDescriptor)
  })
  return file.add(
    dictionary({
      Type: '/Font',
      Subtype: '/Type0',
      BaseFont: `/${tagged}`,
      Encoding: '/Identity-H',
      DescendantFonts: [file.add(descendant)],
      ToUnicode: file.addCompressed(new Map(), toUnicodeCMap('bfchar', lines))
    })
  )
}

function descriptor(name: string, box: string[], ascent: number, descent: number): PdfDict {
  return dictionary({
    Type: '/FontDescriptor',
    FontName: `/${name}`,
    Flags: '4',
    FontBBox: box,
    ItalicAngle: '0',
    Ascent: String(ascent),
    Descent: String(descent),
    CapHeight: '700',
    StemV: '80'
  })
}

const hexCode = (code: number) => hex(String.fromCharCode(code))
