// The two kinds of font that page text is set in: those that PDFium already holds (the page's own and the
// standard ones), and font files, which are shaped and then embedded as subsets.
import { mirrored } from '../../common/bidi'
import { needsShaping } from '../../common/scripts'
import type { PdfEngine } from '../pdf-engine'
import { loadFont } from './fonts'
import type { GlyphCheck } from './glyph-check'
import type { Face, GlyphCluster } from './opentype/face'
import { clusterKey, type Subset, subsetFont } from './opentype/subset'

/** What one character code shows. */
export interface Cluster {
  text: string
  /** In ems. */
  width: number
  /** Its glyphs, in a font file. */
  shaped?: GlyphCluster
}

export const widthOf = (clusters: Cluster[]) => clusters.reduce((sum, { width }) => sum + width, 0)

/** Lives as long as one request. All of its text is shaped before the first object is made. */
export interface TextFont {
  readonly space: Cluster
  /** False when the font has no space glyph, so that each word must be positioned on its own. */
  readonly hasSpace: boolean
  has(text: string): boolean
  /** The clusters of a stretch of text, from left to right. */
  shape(text: string, from: number, to: number, rtl: boolean): Cluster[]
  /** A text object that shows these clusters; 0 when it can't be made. */
  newObject(docPtr: number, size: number, clusters: Cluster[]): number
}

/** Whether looking each character up is enough: Hebrew without points needs only reordering. */
export function isOneGlyphEach(text: string): boolean {
  return !needsShaping(text.replace(/[\u05be\u05d0-\u05f4]/g, '')) && !/\p{M}/u.test(text)
}

export class PdfiumFont implements TextFont {
  readonly space: Cluster
  readonly hasSpace: boolean

  /** `encodes` tells which text the font can write, where its glyphs needn't be looked at. */
  constructor(
    private readonly engine: PdfEngine,
    private readonly glyphs: GlyphCheck,
    private readonly handle: number,
    private readonly encodes?: (text: string) => boolean
  ) {
    const { real, w } = glyphs.space(handle)
    this.space = { text: ' ', width: w }
    this.hasSpace = real
  }

  has(text: string): boolean {
    // A font inside a PDF has lost the tables that shaping needs.
    return this.encodes?.(text) ?? (isOneGlyphEach(text) && this.glyphs.hasAll(this.handle, text))
  }

  shape(text: string, from: number, to: number, rtl: boolean): Cluster[] {
    const chars = Array.from(text.slice(from, to))
    return (rtl ? chars.reverse().map(mirrored) : chars).map(char => ({
      text: char,
      width: this.glyphs.width(this.handle, char.codePointAt(0)!)
    }))
  }

  newObject(docPtr: number, size: number, clusters: Cluster[]): number {
    const { m, mem } = this.engine
    const object = m.FPDFPageObj_CreateTextObj(docPtr, this.handle, size)
    const text = clusters.map(({ text }) => text).join('')
    if (object) mem.withUtf16(text, ptr => m.FPDFText_SetText(object, ptr))
    return object
  }
}

export class FileFont implements TextFont {
  readonly space: Cluster
  readonly hasSpace: boolean
  private readonly used: GlyphCluster[] = []
  private subset?: Subset

  constructor(
    private readonly engine: PdfEngine,
    readonly face: Face,
    private readonly unshaped = false
  ) {
    this.hasSpace = face.has(' ')
    this.space = this.hasSpace ? this.use(face.plain(' ')) : { text: ' ', width: 0.28 }
  }

  private use(shaped: GlyphCluster): Cluster {
    this.used.push(shaped)
    // The widths in the PDF are whole thousandths.
    const width = Math.round((1000 * shaped.advance) / this.face.unitsPerEm) / 1000
    return { text: shaped.text, width, shaped }
  }

  has(text: string): boolean {
    return this.face.has(text)
  }

  shape(text: string, from: number, to: number, rtl: boolean): Cluster[] {
    const clusters = this.unshaped
      ? Array.from(text.slice(from, to), char => this.face.plain(char))
      : this.face.shape(text, from, to, rtl)
    return clusters.map(cluster => this.use(cluster))
  }

  newObject(docPtr: number, size: number, clusters: Cluster[]): number {
    if (!clusters.length) return 0
    const { m, mem } = this.engine
    const subset = (this.subset ??= subsetFont(this.face, this.used))
    const object = m.FPDFPageObj_CreateTextObj(docPtr, loadFont(this.engine, docPtr, subset), size)
    const cids = Uint32Array.from(clusters, ({ shaped }) => subset.cids.get(clusterKey(shaped!))!)
    if (object)
      mem.withBytes(new Uint8Array(cids.buffer), ptr =>
        m.FPDFText_SetCharcodes(object, ptr, cids.length)
      )
    return object
  }
}
