// Adding composite glyphs to a TrueType font: glyphs that are made of others, moved by an offset.
import type { GlyphCluster } from './face'
import { type Tables, viewOf, words } from './sfnt'

const ARGS_ARE_WORDS = 1
const ARGS_ARE_XY_VALUES = 2
const MORE_COMPONENTS = 32
const HAS_X_AND_Y_SCALE = 64
/** 1 as an F2DOT14 number. */
const UNSCALED = 0x4000

/** Offsets of the fields that change. */
const HEAD_LOCA_FORMAT = 50
const HHEA_METRIC_COUNT = 34
const MAXP = {
  glyphs: 4,
  points: 6,
  contours: 8,
  allPoints: 10,
  allContours: 12,
  parts: 28,
  depth: 30
}

/** Appends a glyph for each cluster to the tables; answers the id of the first. */
export function appendComposites(tables: Tables, clusters: GlyphCluster[]): number {
  const [head, hhea, maxp] = ['head', 'hhea', 'maxp'].map(name => {
    const copy = tables.get(name)!.slice()
    tables.set(name, copy)
    return viewOf(copy)
  })
  const count = maxp.getUint16(MAXP.glyphs)
  const glyf = tables.get('glyf')!
  const offsets = readOffsets(tables.get('loca')!, count, head.getInt16(HEAD_LOCA_FORMAT) === 1)
  const metrics = readMetrics(tables.get('hmtx')!, count, hhea.getUint16(HHEA_METRIC_COUNT))
  const end = offsets[count]
  const added: number[] = []
  for (const { glyphs, advance } of clusters) {
    const drawn = glyphs.filter(({ id }) => offsets[id + 1] > offsets[id])
    const boxes = drawn.map(({ id, x, y, scaleX = 1 }) =>
      [x, y, x, y].map((shift, side) => {
        const edge = viewOf(glyf).getInt16(offsets[id] + 2 + 2 * side)
        return shift + (side % 2 ? edge : Math.round(edge * scaleX))
      })
    )
    const box = [Math.min, Math.min, Math.max, Math.max].map((pick, side) =>
      pick(...boxes.map(sides => sides[side]))
    )
    if (drawn.length) added.push(-1, ...box)
    for (const [i, { id, x, y, scaleX }] of drawn.entries()) {
      const more = i < drawn.length - 1 ? MORE_COMPONENTS : 0
      const scaled = scaleX ? HAS_X_AND_Y_SCALE : 0
      added.push(ARGS_ARE_WORDS | ARGS_ARE_XY_VALUES | more | scaled, id, x, y)
      if (scaleX) added.push(Math.round(scaleX * UNSCALED), UNSCALED)
    }
    offsets.push(end + 2 * added.length)
    metrics.push(advance, drawn.length ? box[0] : 0)
  }
  const outlines = new Uint8Array(end + 2 * added.length)
  outlines.set(glyf.subarray(0, end))
  outlines.set(words(added), end)
  tables.set('glyf', outlines)
  tables.set('loca', words(offsets.flatMap(offset => [offset >>> 16, offset & 0xffff])))
  tables.set('hmtx', words(metrics))
  head.setInt16(HEAD_LOCA_FORMAT, 1)
  hhea.setUint16(HHEA_METRIC_COUNT, count + clusters.length)
  maxp.setUint16(MAXP.glyphs, count + clusters.length)
  raiseLimits(maxp, Math.max(1, ...clusters.map(({ glyphs }) => glyphs.length)))
  return count
}

/** Where each glyph begins in the glyf table, and where the last one ends. */
export function readOffsets(loca: Uint8Array, count: number, isLong: boolean): number[] {
  const view = viewOf(loca)
  return Array.from({ length: count + 1 }, (_, id) =>
    isLong ? view.getUint32(4 * id) : 2 * view.getUint16(2 * id)
  )
}

/** Advance and left side bearing of every glyph. Glyphs past `full` share the last advance. */
function readMetrics(hmtx: Uint8Array, count: number, full: number): number[] {
  const view = viewOf(hmtx)
  return Array.from({ length: count }, (_, id) => [
    view.getUint16(4 * Math.min(id, full - 1)),
    view.getInt16(id < full ? 4 * id + 2 : 2 * (full + id))
  ]).flat()
}

/** Some rasterisers size their buffers by "maxp", so it must cover the largest new glyph. */
function raiseLimits(maxp: DataView, parts: number): void {
  const get = (field: number) => maxp.getUint16(field)
  const set = (field: number, value: number) => maxp.setUint16(field, Math.min(0xffff, value))
  set(MAXP.allPoints, parts * Math.max(get(MAXP.points), get(MAXP.allPoints)))
  set(MAXP.allContours, parts * Math.max(get(MAXP.contours), get(MAXP.allContours)))
  set(MAXP.parts, Math.max(parts, get(MAXP.parts)))
  set(MAXP.depth, get(MAXP.depth) + 1)
}
