// Cutting a face down to what a text needs. Every cluster becomes one CID with one glyph, a composite
// where shaping placed several. So a line of any script is a plain string in the content stream, and
// the ToUnicode CMap alone gives its text back, in every reader and after any later edit.
import { appendComposites } from './composites'
import type { Face, GlyphCluster } from './face'
import { subsetter, tag } from './harfbuzz'
import { readTables, subsetTag, tagFont, writeTables } from './sfnt'

/** A CID, with the text and the glyph id that it stands for. */
export interface CidEntry {
  cid: number
  text: string
  glyph: number
}

export interface Subset {
  bytes: Uint8Array
  /** In ascending order of CIDs; `advance` is in font units. */
  entries: (CidEntry & { advance: number })[]
  /** By `clusterKey`. */
  cids: Map<string, number>
}

export const clusterKey = ({ text, glyphs, advance }: GlyphCluster): string =>
  `${text} ${advance} ${glyphs.map(({ id, x, y }) => `${id},${x},${y}`)}`

/** hb_subset_flags_t. */
const NO_HINTING = 0x1
const RETAIN_GIDS = 0x2
const NOTDEF_OUTLINE = 0x40
const NO_LAYOUT_CLOSURE = 0x200
const NO_BIDI_CLOSURE = 0x800
const CFF_IDENTITY_CHARSET = 0x8000
/** hb_subset_sets_t. */
const DROP_TABLES = 3

/** Layout, vertical and colour tables: a PDF reader uses none of them. */
const DROPPED = 'GSUB GPOS GDEF BASE MATH STAT hdmx vhea vmtx VORG COLR CPAL CBDT CBLC sbix'

/** The face with these glyphs alone; a variable face becomes its default instance. */
function subsetGlyphs(face: Face, glyphs: number[]): Uint8Array {
  const hb = subsetter(face.load)
  const { c } = hb
  // Hints would be half the size. But some Chinese fonts assemble their strokes with them.
  const hinting = face.glyphOf('中') ? 0 : NO_HINTING
  const numbering = face.isCff ? CFF_IDENTITY_CHARSET : RETAIN_GIDS
  return hb.with(face.bytes, ptr => {
    const source = hb.face(ptr, face.bytes.length, face.index)
    const input = c.hb_subset_input_create_or_fail()
    for (const glyph of glyphs) c.hb_set_add(c.hb_subset_input_glyph_set(input), glyph)
    for (const name of DROPPED.split(' '))
      c.hb_set_add(c.hb_subset_input_set(input, DROP_TABLES), tag(name))
    const flags = hinting | numbering | NOTDEF_OUTLINE | NO_LAYOUT_CLOSURE | NO_BIDI_CLOSURE
    c.hb_subset_input_set_flags(input, flags)
    if (face.tables.has('fvar')) c.hb_subset_input_pin_all_axes_to_default(input, source)
    const result = c.hb_subset_or_fail(source, input)
    const blob = result && c.hb_face_reference_blob(result)
    const length = blob && c.hb_blob_get_length(blob)
    const bytes = hb.bytes(blob && c.hb_blob_get_data(blob, 0), length).slice()
    c.hb_blob_destroy(blob)
    c.hb_face_destroy(result)
    c.hb_subset_input_destroy(input)
    c.hb_face_destroy(source)
    if (!length) throw new Error('Vellumora could not embed the font.')
    return bytes
  })
}

const LATIN_BASE = Array.from({ length: 95 }, (_, i) => String.fromCharCode(32 + i))

/** The last subset of each face: a header on a thousand pages asks for the same one each time. */
const latest = new WeakMap<Face, { key: string; subset: Subset }>()

export function subsetFont(face: Face, used: GlyphCluster[]): Subset {
  // With all of ASCII in it, one subset serves every page number, and later edits can reuse it.
  const isLatin = used.some(({ text }) => /^\w$/.test(text))
  const base = isLatin ? LATIN_BASE.filter(char => face.glyphOf(char)) : []
  const unique = new Map(
    [...base.map(char => face.plain(char)), ...used].map(cluster => [clusterKey(cluster), cluster])
  )
  const keys = [...unique.keys()].sort()
  const key = keys.join('\n')
  const known = latest.get(face)
  if (known?.key === key) return known.subset
  const clusters = keys.map(key => unique.get(key)!)
  const { font, numbers } = (face.isCff ? cffSubset : trueTypeSubset)(face, clusters)
  const entries = new Map<number, Subset['entries'][number]>()
  for (const [i, { text, advance }] of clusters.entries())
    if (!entries.has(numbers[i].cid)) entries.set(numbers[i].cid, { ...numbers[i], text, advance })
  const subset = {
    bytes: tagFont(font, subsetTag(font)),
    entries: [...entries.values()].sort((a, b) => a.cid - b.cid),
    cids: new Map(keys.map((key, i) => [key, numbers[i].cid]))
  }
  latest.set(face, { key, subset })
  return subset
}

function glyphsOf(clusters: GlyphCluster[]): number[] {
  const ids = new Set([0, ...clusters.flatMap(({ glyphs }) => glyphs.map(({ id }) => id))])
  return [...ids].sort((a, b) => a - b)
}

/** A CFF CIDFont has no CIDToGIDMap, so each CID is the glyph's id in the subset. */
function cffSubset(face: Face, clusters: GlyphCluster[]) {
  const kept = glyphsOf(clusters)
  const ids = clusters.map(({ glyphs }) => kept.indexOf(glyphs[0].id))
  return { font: subsetGlyphs(face, kept), numbers: ids.map(id => ({ cid: id, glyph: id })) }
}

function trueTypeSubset(face: Face, clusters: GlyphCluster[]) {
  const isPlain = ({ glyphs, advance }: GlyphCluster) =>
    glyphs.length === 1 && !glyphs[0].x && !glyphs[0].y && advance === face.advanceOf(glyphs[0].id)
  const tables = readTables(subsetGlyphs(face, glyphsOf(clusters)))
  const composites = clusters.filter(cluster => !isPlain(cluster))
  let next = composites.length && appendComposites(tables, composites)
  const numbers = clusters.map((cluster, i) => ({
    cid: i + 1,
    glyph: isPlain(cluster) ? cluster.glyphs[0].id : next++
  }))
  return { font: writeTables(tables), numbers }
}
