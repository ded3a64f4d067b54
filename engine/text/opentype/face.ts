// One face of a font file: which characters it has, and the glyphs that HarfBuzz shapes them into.
import { needsShaping } from '../../../common/scripts'
import type { Bounds } from '../../polygons'
import type { FontLoader } from '../fallback-fonts'
import { type HarfBuzz, shaper, tag } from './harfbuzz'
import { readTables, type Tables, viewOf } from './sfnt'

/** A glyph and its offset from the cluster's origin, in font units. */
interface PlacedGlyph {
  id: number
  x: number
  y: number
  /** A horizontal scale below 1, for a glyph that stands in for a narrower one. */
  scaleX?: number
}

/** Characters that can't be drawn apart: a letter with its marks, a ligature, an Indic syllable. */
export interface GlyphCluster {
  /** From left to right: in right-to-left text a letter's marks come before it. */
  text: string
  glyphs: PlacedGlyph[]
  /** In font units. */
  advance: number
}

const LEFT_TO_RIGHT = 4
const RIGHT_TO_LEFT = 5
/** The 32-bit fields of hb_glyph_info_t and of hb_glyph_position_t. */
const FIELDS = 5

/**
 * hb_feature_t records that switch off kerning and ligatures. Text that needs no shaping keeps one glyph
 * for each character and the plain widths, like the text around it in the page's own fonts.
 */
const PLAIN = Int32Array.from(
  ['kern', 'liga', 'clig', 'calt'].flatMap(name => [tag(name), 0, 0, -1])
)

/** Joiners, direction marks and variation selectors: they steer shaping and need no glyph. */
const IGNORABLE = /\p{Default_Ignorable_Code_Point}/u

/**
 * Readers disagree on the order of the letters that one code stands for in right-to-left text. So each
 * letter of a ligature gets a share of its width, and the leftmost one draws it.
 */
function lettersFromLeft({ text, glyphs, advance }: GlyphCluster): GlyphCluster[] {
  const letters = text.match(/.[\p{M}\p{Cf}]*/gsu)!.reverse()
  const share = Math.floor(advance / letters.length)
  return letters.map((letter, i) => ({
    text: Array.from(letter).reverse().join(''),
    glyphs: i ? [] : glyphs,
    advance: i ? share : advance - share * (letters.length - 1)
  }))
}

export class Face {
  readonly tables: Tables
  readonly unitsPerEm: number
  readonly isCff: boolean
  private readonly hb: HarfBuzz
  private readonly font: number
  private readonly nominal = new Map<string, number>()

  /** Throws when the bytes aren't a font with outlines. */
  constructor(
    readonly load: FontLoader,
    readonly bytes: Uint8Array,
    readonly index = 0
  ) {
    this.tables = readTables(bytes, index)
    this.isCff = this.tables.has('CFF ')
    if (!this.isCff && !this.tables.has('glyf')) throw new Error('The font has no outlines.')
    const hb = (this.hb = shaper(load))
    // The face lives as long as the worker, and so does this copy.
    const ptr = hb.c.malloc(bytes.length)
    hb.bytes(ptr, bytes.length).set(bytes)
    const face = hb.face(ptr, bytes.length, index)
    this.unitsPerEm = hb.c.hb_face_get_upem(face)
    this.font = hb.c.hb_font_create(face)
  }

  /** 0, which is .notdef, when the face lacks the character. */
  glyphOf(char: string): number {
    let id = this.nominal.get(char)
    if (id === undefined) {
      const { hb } = this
      id = hb.with(new Int32Array(1), ptr =>
        hb.c.hb_font_get_nominal_glyph(this.font, char.codePointAt(0)!, ptr)
          ? hb.ints(ptr, 1)[0]
          : 0
      )
      this.nominal.set(char, id)
    }
    return id
  }

  has(text: string): boolean {
    // A cluster of several glyphs is embedded as a composite glyph, which CFF doesn't have.
    if (this.isCff && (needsShaping(text) || /\p{M}/u.test(text.replace(IGNORABLE, ''))))
      return false
    return Array.from(text).every(char => this.glyphOf(char) || IGNORABLE.test(char))
  }

  advanceOf(glyph: number): number {
    return this.hb.c.hb_font_get_glyph_h_advance(this.font, glyph)
  }

  /** The box round a glyph's outline, from its origin. */
  inkOf(glyph: number): Bounds {
    const { hb } = this
    return hb.with(new Int32Array(4), ptr => {
      hb.c.hb_font_get_glyph_extents(this.font, glyph, ptr)
      const [left, top, width, height] = hb.ints(ptr, 4)
      return { left, bottom: top + height, right: left + width, top }
    })
  }

  /** In ems; the descent is negative. */
  get lineMetrics(): [ascent: number, descent: number] {
    const hhea = viewOf(this.tables.get('hhea')!)
    return [hhea.getInt16(4) / this.unitsPerEm, hhea.getInt16(6) / this.unitsPerEm]
  }

  /** A character's own glyph, without shaping. */
  plain(char: string): GlyphCluster {
    const id = this.glyphOf(char)
    return { text: char, glyphs: [{ id, x: 0, y: 0 }], advance: this.advanceOf(id) }
  }

  /** The clusters of a stretch of text, from left to right. The text around it decides how it joins. */
  shape(text: string, from: number, to: number, rtl: boolean): GlyphCluster[] {
    const part = text.slice(from, to)
    if (this.isCff || (!rtl && /^[ -~]*$/.test(part))) {
      const chars = Array.from(part).filter(char => !IGNORABLE.test(char))
      return (rtl ? chars.reverse() : chars).map(char => this.plain(char))
    }
    // HarfBuzz looks at five characters of context on each side.
    const start = Math.max(0, from - 10)
    const context = text.slice(start, to + 10)
    const clusters = this.run(context, from - start, part, rtl)
    if (rtl) clusters.reverse()
    const texts = clusters.map(({ at }, i) => context.slice(at, clusters[i + 1]?.at ?? to - start))
    const shaped: GlyphCluster[] = []
    for (const [i, { glyphs, advance }] of clusters.entries()) {
      const before = shaped.at(-1)
      // Readers lose characters without a width, so a joiner goes with the letter before it.
      if (before && !advance && IGNORABLE.test(texts[i])) before.text += texts[i]
      else shaped.push({ text: texts[i], glyphs, advance: Math.max(0, advance) })
    }
    return rtl ? shaped.reverse().flatMap(lettersFromLeft) : shaped
  }

  /** hb_shape's glyphs from left to right, grouped by where their cluster starts in the context. */
  private run(context: string, offset: number, part: string, rtl: boolean) {
    const { hb } = this
    const { c } = hb
    const buffer = c.hb_buffer_create()
    try {
      const units = Uint16Array.from(context.split(''), unit => unit.charCodeAt(0))
      hb.with(units, ptr => c.hb_buffer_add_utf16(buffer, ptr, units.length, offset, part.length))
      c.hb_buffer_set_direction(buffer, rtl ? RIGHT_TO_LEFT : LEFT_TO_RIGHT)
      c.hb_buffer_guess_segment_properties(buffer)
      const features = needsShaping(part) ? 0 : PLAIN.length / 4
      hb.with(PLAIN, ptr => c.hb_shape(this.font, buffer, ptr, features))
      const count = c.hb_buffer_get_length(buffer)
      const positions = hb.ints(c.hb_buffer_get_glyph_positions(buffer, 0), count * FIELDS)
      const infos = hb.ints(c.hb_buffer_get_glyph_infos(buffer, 0), count * FIELDS)
      const clusters: { at: number; glyphs: PlacedGlyph[]; advance: number }[] = []
      for (let i = 0; i < count * FIELDS; i += FIELDS) {
        const [id, , at] = infos.subarray(i)
        const [advance, , dx, dy] = positions.subarray(i)
        if (clusters.at(-1)?.at !== at) clusters.push({ at, glyphs: [], advance: 0 })
        const cluster = clusters[clusters.length - 1]
        cluster.glyphs.push({ id, x: cluster.advance + dx, y: dy })
        cluster.advance += advance
      }
      return clusters
    } finally {
      c.hb_buffer_destroy(buffer)
    }
  }
}
