// Fonts for the text in the appearance streams that the engine writes itself: each word is set in the
// first font that has it, whatever its script. Plain Latin text takes a standard font, which every reader
// has; all others are embedded as subsets.
import { mirrored, visualOrder } from '../../common/bidi'
import { isCjk } from '../../common/scripts'
import { libFileFor } from '../../common/standard-fonts'
import { dictionary, type EditedFile } from '../file/edited-file'
import type { PdfDict, PdfValue } from '../file/pdf-syntax'
import type { PdfEngine } from '../pdf-engine'
import { hex, hexCid, toUnicodeCMap } from './cid-fonts'
import { CJK_FILES, notoFiles } from './font-choice'
import { faceNamed, measuringDoc, normalizeText, STD_FONTS } from './fonts'
import { graphemesOf, itemize, paragraphOf } from './itemize'
import type { Face, GlyphCluster } from './opentype/face'
import { postScriptName, readTables, words } from './opentype/sfnt'
import { clusterKey, subsetFont } from './opentype/subset'
import { fitsWinAnsi, winAnsiCode } from './win-ansi'

export interface TextFonts {
  /** The advance width in ems. */
  width(line: string): number
  /** The operators that show a line. */
  write(line: string, size: string): string
  /** The fonts in use, by their resource names. */
  resources(file: EditedFile): PdfDict
}

/** A part of a line that is set in one font and runs in one direction. */
interface Stretch {
  line: string
  from: number
  to: number
  rtl: boolean
}

interface RunFont {
  has(text: string): boolean
  /** In ems. */
  width(stretch: Stretch): number
  /** The character codes in hexadecimal, from left to right. */
  codes(stretch: Stretch): string
  resource(file: EditedFile): PdfValue
}

const textOf = ({ line, from, to, rtl }: Stretch) => {
  const text = line.slice(from, to)
  return rtl ? Array.from(text).reverse().map(mirrored).join('') : text
}

/** The widths of characters in the standard fonts; measuring a font takes longer than drawing a field. */
const measured = new WeakMap<PdfEngine, Map<string, Map<string, number>>>()

const written = new WeakMap<EditedFile, Map<string, PdfValue>>()

class StandardFont implements RunFont {
  private readonly widths: Map<string, number>

  constructor(
    private readonly engine: PdfEngine,
    private readonly name: string
  ) {
    const known = measured.get(engine) ?? new Map<string, Map<string, number>>()
    measured.set(engine, known)
    this.widths = known.get(name) ?? new Map()
    known.set(name, this.widths)
  }

  has(text: string): boolean {
    return fitsWinAnsi(text)
  }

  width({ line, from, to }: Stretch): number {
    const { m, mem } = this.engine
    const chars = Array.from(line.slice(from, to))
    const missing = chars.filter(char => !this.widths.has(char))
    if (missing.length) {
      const object = m.FPDFPageObj_NewTextObj(measuringDoc(this.engine), this.name, 1)
      const font = m.FPDFTextObj_GetFont(object)
      mem.with(4, ptr => {
        for (const char of missing) {
          m.FPDFFont_GetGlyphWidth(font, char.charCodeAt(0), 1000, ptr)
          this.widths.set(char, mem.f32(ptr) / 1000)
        }
      })
      m.FPDFPageObj_Destroy(object)
    }
    return chars.reduce((sum, char) => sum + (this.widths.get(char) ?? 0), 0)
  }

  codes(stretch: Stretch): string {
    return Array.from(textOf(stretch), char => hexCid(winAnsiCode(char)).slice(2)).join('')
  }

  /** One object for all appearances that are written at a time. */
  resource(file: EditedFile): PdfValue {
    const known = written.get(file) ?? new Map<string, PdfValue>()
    written.set(file, known)
    const font = { Type: '/Font', Subtype: '/Type1', Encoding: '/WinAnsiEncoding' }
    const ref = known.get(this.name) ?? file.add(dictionary({ ...font, BaseFont: `/${this.name}` }))
    known.set(this.name, ref)
    return ref
  }
}

/** A face of which a subset is embedded. */
class EmbeddedFont implements RunFont {
  /** The clusters that are shown, by their keys; the CIDs count them from 1. */
  private readonly used = new Map<string, GlyphCluster & { cid: number }>()

  /** `text` is all that will be written. */
  constructor(
    readonly face: Face,
    text: string
  ) {
    if (!face.isCff) return
    // A CFF font has no CIDToGIDMap, so its CIDs are settled beforehand: the glyphs in their order.
    const clusters = Array.from(new Set(text))
      .filter(char => face.has(char))
      .map(char => face.plain(char))
    const { cids } = subsetFont(face, clusters)
    for (const cluster of clusters) {
      const key = clusterKey(cluster)
      this.used.set(key, { ...cluster, cid: cids.get(key)! })
    }
  }

  has(text: string): boolean {
    return this.face.has(text)
  }

  private shape({ line, from, to, rtl }: Stretch): GlyphCluster[] {
    return this.face.shape(line, from, to, rtl)
  }

  width(stretch: Stretch): number {
    const units = this.shape(stretch).reduce((sum, { advance }) => sum + advance, 0)
    return units / this.face.unitsPerEm
  }

  codes(stretch: Stretch): string {
    const { used } = this
    const cids = this.shape(stretch).map(cluster => {
      const key = clusterKey(cluster)
      if (!used.has(key)) used.set(key, { ...cluster, cid: used.size + 1 })
      return hexCid(used.get(key)!.cid)
    })
    return cids.join('')
  }

  resource(file: EditedFile): PdfValue {
    return embedded(file, this.face, this.used)
  }
}

interface Language {
  chars: RegExp
  name: string
  ordering: string
  codes: string
}

/** The CJK fonts that other readers may have, by characters that only one language has. */
const LANGUAGES: Language[] = [
  { chars: /[\u3040-\u30ff]/, name: 'KozMinPr6N-Regular', ordering: 'Japan1', codes: 'UniJIS' },
  {
    chars: /[\u1100-\u11ff\u3130-\u318f\uac00-\ud7af]/,
    name: 'HYSMyeongJo-Medium',
    ordering: 'Korea1',
    codes: 'UniKS'
  },
  { chars: /(?:)/, name: 'STSong-Light', ordering: 'GB1', codes: 'UniGB' }
]

/** A font that isn't embedded, for characters that no font on this computer has. */
class ReadersFont implements RunFont {
  constructor(private readonly language: Language) {}

  has(text: string): boolean {
    return isCjk(text)
  }

  width({ line, from, to }: Stretch): number {
    return Array.from(line.slice(from, to)).length
  }

  codes(stretch: Stretch): string {
    return hex(textOf(stretch))
  }

  resource(file: EditedFile): PdfValue {
    const { name, ordering, codes } = this.language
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

/** Ideographs stand alone; everything else goes by words. */
const WORDS =
  /[\u1100-\u11ff\u2e80-\ua4cf\uac00-\ud7af\uf900-\ufaff\u{20000}-\u{3ffff}]+|[^\s\u1100-\u11ff\u2e80-\ua4cf\uac00-\ud7af\uf900-\ufaff\u{20000}-\u{3ffff}]+|\s+/gu

export class RunFonts implements TextFonts {
  private readonly standard: StandardFont
  private readonly files: string[]
  private readonly opened = new Map<string | Face | Language, RunFont | undefined>()
  private readonly chosen = new Map<string, RunFont>()
  /** In the order of their resource names. */
  private readonly shown: RunFont[] = []

  /** `text` is all that will be written; `standard` names the font whose style it has. */
  constructor(
    private readonly engine: PdfEngine,
    private readonly text: string,
    standard = STD_FONTS[0],
    /** Registered faces to choose from besides the installed ones. */
    others: string[] = []
  ) {
    this.standard = new StandardFont(engine, standard)
    const [isBold, isItalic] = [/bold/i.test(standard), /italic|oblique/i.test(standard)]
    const installed = [...engine.fontData.keys()].filter(name => name.startsWith('sys:'))
    this.files = [
      libFileFor(standard) ?? '',
      ...notoFiles(isBold, isItalic),
      ...others,
      ...installed
    ]
  }

  /** One at a time, so that no font is loaded before it is needed. */
  private *candidates(text: string): Generator<RunFont | undefined> {
    yield this.standard
    for (const name of this.files) yield this.file(name)
    if (!isCjk(text)) return
    // The same ideograph looks different in each language, and the text around it tells which one it is.
    for (const name of CJK_FILES.toSorted((a, b) => this.rank(a) - this.rank(b)))
      yield this.file(name)
  }

  private rank(file: string): number {
    const [japanese, korean] = LANGUAGES
    if (file.includes('JP')) return japanese.chars.test(this.text) ? 0 : 3
    if (file.includes('KR')) return korean.chars.test(this.text) ? 1 : 4
    return 2
  }

  private file(name: string): RunFont | undefined {
    if (!this.opened.has(name)) this.opened.set(name, this.open(name))
    return this.opened.get(name)
  }

  private open(name: string): RunFont | undefined {
    try {
      const face = faceNamed(this.engine, name)
      if (face && !this.opened.has(face)) this.opened.set(face, new EmbeddedFont(face, this.text))
      return face && this.opened.get(face)
    } catch {
      // A font that can't be read is no help, but others may be.
      return undefined
    }
  }

  private fontWith(text: string): RunFont | undefined {
    for (const font of this.candidates(text)) if (font?.has(text)) return font
    return undefined
  }

  /** The font of what no font here has. The annotation's own text still has it. */
  private substitute(grapheme: string): RunFont {
    if (!isCjk(grapheme)) return this.file(this.files[1]) ?? this.standard
    const own = LANGUAGES.find(({ chars }) => chars.test(grapheme))!
    const language = own === LANGUAGES[2] ? LANGUAGES.find(it => it.chars.test(this.text))! : own
    const font = this.opened.get(language) ?? new ReadersFont(language)
    this.opened.set(language, font)
    return font
  }

  /** The font of each grapheme. A word stays in one font if there is one that has it. */
  private fontsOf(line: string): RunFont[] {
    const fonts: RunFont[] = []
    for (const [word] of line.matchAll(WORDS)) {
      const isSpace = !word.trim()
      const before = fonts.at(-1)
      const whole =
        isSpace && before?.has(word) ? before : (this.chosen.get(word) ?? this.fontWith(word))
      if (whole && !isSpace) this.chosen.set(word, whole)
      for (const grapheme of graphemesOf(word))
        fonts.push(whole ?? this.fontWith(grapheme) ?? this.substitute(grapheme))
    }
    return fonts
  }

  /** The characters that don't show, because no font here has them. */
  get missing(): string[] {
    if (this.standard.has(this.text)) return []
    const graphemes = graphemesOf(this.text.replace(/\s/g, ''))
    return [...new Set(graphemes)].filter(grapheme => !this.fontWith(grapheme))
  }

  /** The line's stretches from left to right. */
  private stretches(line: string): (Stretch & { font: RunFont })[] {
    if (this.standard.has(line))
      return [{ line, from: 0, to: line.length, rtl: false, font: this.standard }]
    const fonts = this.fontsOf(line)
    let next = 0
    const items = itemize<RunFont>(paragraphOf(line), 0, line.length, () => fonts[next++])
    return visualOrder(items).map(({ from, to, level, font }) => ({
      line,
      from,
      to,
      rtl: level % 2 === 1,
      font
    }))
  }

  width(line: string): number {
    return this.stretches(line).reduce((sum, stretch) => sum + stretch.font.width(stretch), 0)
  }

  write(line: string, size: string): string {
    const shown = this.stretches(line).map(stretch => {
      const { font } = stretch
      if (!this.shown.includes(font)) this.shown.push(font)
      return `/VelmF${this.shown.indexOf(font)} ${size} Tf <${font.codes(stretch)}> Tj`
    })
    return shown.join(' ')
  }

  resources(file: EditedFile): PdfDict {
    return new Map(this.shown.map((font, i) => [`VelmF${i}`, font.resource(file)]))
  }
}

/** The text as an appearance stream shows it: fonts without colours have one picture for all skin tones. */
export const appearanceText = (text: string) => normalizeText(text).replace(/\p{EMod}/gu, '')

/** The characters of a text that no font here has, those that the page has registered included. */
export function charactersWithoutFont(engine: PdfEngine, text: string): string[] {
  return new RunFonts(engine, appearanceText(text)).missing
}

function embedded(
  file: EditedFile,
  face: Face,
  used: Map<string, GlyphCluster & { cid: number }>
): PdfValue {
  const { bytes, entries, cids } = subsetFont(face, [...used.values()])
  // The content was written before the subset was made, with CIDs of its own.
  const shown = Array.from(used, ([key, { cid }]) => ({ ...entries[cids.get(key)! - 1], cid }))
  const tagged = postScriptName(readTables(bytes))
  const [ascent, descent] = face.lineMetrics.map(ems => Math.round(1000 * ems))
  const box = ['-1000', String(descent), '3000', String(ascent)]
  const fontDescriptor = descriptor(tagged, box, ascent, descent)
  if (face.isCff) {
    const program = readTables(bytes).get('CFF ')!
    fontDescriptor.set(
      'FontFile3',
      file.addCompressed(dictionary({ Subtype: '/CIDFontType0C' }), program)
    )
  } else
    fontDescriptor.set(
      'FontFile2',
      file.addCompressed(dictionary({ Length1: String(bytes.length) }), bytes)
    )
  const descendant = dictionary({
    Type: '/Font',
    Subtype: face.isCff ? '/CIDFontType0' : '/CIDFontType2',
    BaseFont: `/${tagged}`,
    CIDSystemInfo: dictionary({ Registry: '(Adobe)', Ordering: '(Identity)', Supplement: '0' }),
    ...(!face.isCff && {
      CIDToGIDMap: file.addCompressed(new Map(), words([0, ...shown.map(({ glyph }) => glyph)]))
    }),
    W: shown.flatMap(({ cid, advance }) => [
      String(cid),
      [String(Math.round((1000 * advance) / face.unitsPerEm))]
    ]),
    FontDescriptor: file.add(fontDescriptor)
  })
  return file.add(
    dictionary({
      Type: '/Font',
      Subtype: '/Type0',
      BaseFont: `/${tagged}`,
      Encoding: '/Identity-H',
      DescendantFonts: [file.add(descendant)],
      ToUnicode: file.addCompressed(new Map(), toUnicodeCMap(shown))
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
