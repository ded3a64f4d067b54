// Fonts for text of any script in the appearance streams that the engine writes itself. Bundled fonts
// are embedded as subsets; the standard fonts and, as a rule, the CJK fonts are left to the reader.
import { visualOrder } from '../../common/bidi'
import { isCjk } from '../../common/scripts'
import { dictionary, type EditedFile } from '../file/edited-file'
import type { PdfDict, PdfValue } from '../file/pdf-syntax'
import type { EngineHost } from '../host'
import { hex, hexCid, toUnicodeCMap } from './cid-fonts'
import { notoFiles } from './font-choice'
import { faceNamed, measuringDoc } from './fonts'
import { itemize, paragraphOf } from './itemize'
import type { Face, GlyphCluster } from './opentype/face'
import { postScriptName, readTables, words } from './opentype/sfnt'
import { clusterKey, subsetFont } from './opentype/subset'

/** The CJK fonts that readers have, chosen by characters that only one language has. */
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

export interface TextFonts {
  /** The advance width in ems. */
  width(line: string): number
  /** The operators that show a line. */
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
      return hexCid(index < 0 ? char.charCodeAt(0) : 128 + index).slice(2)
    })
    return `/VelmF ${size} Tf <${codes.join('')}> Tj`
  }

  resources(): PdfDict {
    const font = { Type: '/Font', Subtype: '/Type1', Encoding: '/WinAnsiEncoding' }
    return dictionary({ VelmF: dictionary({ ...font, BaseFont: `/${this.name}` }) })
  }
}

/** The clusters that are shown in one face, by their keys; the CIDs count them from 1. */
type UsedClusters = Map<string, GlyphCluster & { cid: number }>

export class ScriptFonts implements TextFonts {
  private readonly files: string[]
  /** The key null stands for the CJK font. */
  private readonly used = new Map<Face | null, UsedClusters>()

  /** `text` is all that will be written. */
  constructor(
    private readonly host: EngineHost,
    private readonly text: string,
    { bold = false, italic = false },
    /** Registered faces for CJK text, which is otherwise left to the reader. */
    private readonly cjkFiles: string[] = []
  ) {
    const installed = [...host.fontData.keys()].filter(name => name.startsWith('sys:'))
    this.files = [...notoFiles(bold, italic), ...installed]
  }

  private faceFor(grapheme: string, before?: Face | null): Face | null {
    if (isCjk(grapheme))
      return (
        this.cjkFiles.map(name => faceNamed(this.host, name)).find(it => it?.has(grapheme)) ?? null
      )
    if (grapheme === ' ' && before?.has(' ') && !before.isCff) return before
    for (const name of this.files) {
      const face = faceNamed(this.host, name)
      if (face && !face.isCff && face.has(grapheme)) return face
    }
    // A character that no font has is shown as .notdef; the annotation's own text still has it.
    return faceNamed(this.host, this.files[0]) ?? null
  }

  /** The line's stretches from left to right. Those in the CJK font have only their text. */
  private shape(line: string) {
    const items = itemize<Face | null>(paragraphOf(line), 0, line.length, (grapheme, before) =>
      this.faceFor(grapheme, before)
    )
    return visualOrder(items).map(({ from, to, level, font: face }) => ({
      face,
      text: line.slice(from, to),
      clusters: face?.shape(line, from, to, level % 2 === 1) ?? []
    }))
  }

  width(line: string): number {
    let ems = 0
    for (const { face, text, clusters } of this.shape(line))
      if (face) for (const { advance } of clusters) ems += advance / face.unitsPerEm
      else ems += Array.from(text).length
    return ems
  }

  write(line: string, size: string): string {
    const shown = this.shape(line).map(({ face, text, clusters }) => {
      const used: UsedClusters =
        this.used.get(face) ?? (face?.isCff ? this.cffClusters(face) : new Map())
      this.used.set(face, used)
      const cids = clusters.map(cluster => {
        const key = clusterKey(cluster)
        if (!used.has(key)) used.set(key, { ...cluster, cid: used.size + 1 })
        return hexCid(used.get(key)!.cid)
      })
      const name = `VelmF${[...this.used.keys()].indexOf(face)}`
      return `/${name} ${size} Tf <${face ? cids.join('') : hex(text)}> Tj`
    })
    return shown.join(' ')
  }

  /** A CFF font has no CIDToGIDMap, so its CIDs are settled beforehand: the glyphs in their order. */
  private cffClusters(face: Face): UsedClusters {
    const chars = [...new Set(this.text)].filter(char => this.faceFor(char) === face)
    const clusters = chars.map(char => face.plain(char))
    const { cids } = subsetFont(face, clusters)
    return new Map(clusters.map(it => [clusterKey(it), { ...it, cid: cids.get(clusterKey(it))! }]))
  }

  resources(file: EditedFile): PdfDict {
    return new Map(
      Array.from(this.used, ([face, used], i) => [
        `VelmF${i}`,
        face ? embedded(file, face, used) : this.cjkFont(file)
      ])
    )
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

function embedded(file: EditedFile, face: Face, used: UsedClusters): PdfValue {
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
