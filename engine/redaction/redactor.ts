// Redacts form XObjects and tiling patterns, and records what was removed for the clean-up
// afterwards.

import type { Glyph, TextState } from '../content/glyph-positions'
import type { EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref, toText } from '../file/pdf-syntax'
import type { PdfEngine } from '../pdf-engine'
import {
  type Bounds,
  boundsOf,
  common,
  contains,
  meet,
  type Polygon,
  rectangle,
  type Spot
} from '../polygons'
import {
  allMappedBack,
  type Content,
  mappedBack,
  type Redacted,
  type RedactTask,
  redactContent
} from './redact-content'

/** No real file nests form XObjects this deep. */
const MAX_DEPTH = 20
/** Entries that may hold another version of a form, or speak of it. */
const TRACES = ['PieceInfo', 'Metadata', 'Ref', 'OPI', 'AF']

export class ContentRedactor {
  /** The objects that something was taken out of. */
  readonly replaced = new Set<number>()
  /** The MCIDs that have lost content, by their stream's StructParents key. */
  readonly tags = new Map<number, Set<number>>()

  /** The removed character codes of Type 3 fonts, by the font's object number. */
  readonly glyphs = new Map<number, Set<string>>()

  /** The removed character codes of all fonts. */
  readonly fonts = new Map<number, Set<string>>()

  /** The decoded page content streams that showed text and had something taken out. */
  readonly oldContents = new Set<string>()

  constructor(
    readonly engine: PdfEngine,
    readonly file: EditedFile
  ) {}

  /** Something was taken out of a form or image. */
  noteReplaced(ref: Ref, entries: PdfDict): void {
    this.replaced.add(ref.num)
    const parent = this.file.resolve(entries.get('StructParent'))
    if (parent !== undefined) this.noteTag(Number(parent), 0)
  }

  /** A page's Contents were replaced; `isCut` tells whether they lost anything. */
  noteContents(contents: PdfValue | undefined, isCut: boolean): void {
    for (const part of this.file.items(contents)) {
      if (!(part instanceof Ref)) continue
      this.replaced.add(part.num)
      const text = isCut ? this.file.joined(part) : ''
      if (/T[jJ]|[)>]\s*['"]/.test(text)) this.oldContents.add(text)
    }
  }

  noteGlyphs(glyphs: Glyph[]): void {
    for (const { code, font } of glyphs) {
      if (!(font.value instanceof Ref)) continue
      const { num } = font.value
      for (const codes of font.drawn ? [this.fonts, this.glyphs] : [this.fonts])
        codes.set(num, (codes.get(num) ?? new Set()).add(code))
    }
  }

  noteTag(structParents: number, number: number): void {
    const numbers = this.tags.get(structParents) ?? new Set()
    this.tags.set(structParents, numbers.add(number))
  }

  /** Content without what lies in the areas; null when nothing does. */
  redact(task: RedactTask): Content | null {
    return redactContent(this, task)
  }

  /** The form without what lies under the areas, which are in the space that it is drawn in. */
  redactForm(ref: Ref, under: Redacted, outer: RedactTask, state: TextState): Ref | null {
    const { file } = this
    const form = file.stream(ref)
    if (!form) return null
    const dict = file.dict(form.value)
    const inner = allMappedBack(under, file.matrix(dict.get('Matrix')))
    const box = file.box(dict.get('BBox'))
    const text = toText(file.decoded(form))
    // Text that the BBox clips away can still be searched and copied.
    if (!inner.areas.some(area => meet(boundsOf(area), box)) && !/BT|Do/.test(text)) return null
    const own = dict.get('Resources')
    const structParents = dict.has('StructParents') ? Number(dict.get('StructParents')) : undefined
    const rest =
      outer.depth < MAX_DEPTH
        ? this.redact({
            text,
            resources: own ? file.dict(own) : outer.resources,
            ...inner,
            state,
            structParents,
            depth: outer.depth + 1
          })
        : { text: '', resources: new Map() }
    if (!rest) return null
    this.noteReplaced(ref, dict)
    const entries = new Map(dict).set('Resources', rest.resources)
    for (const key of TRACES) entries.delete(key)
    return file.addCompressed(entries, rest.text)
  }

  /**
   * A pattern without what lies in the areas, for a shape that is filled with it. What can also be seen
   * beside the areas stays. Null when that is all.
   */
  redactPattern(ref: Ref, areas: Polygon[], shape: Polygon, outer: RedactTask): Ref | null {
    const { file } = this
    const pattern = file.stream(ref)
    if (!pattern || outer.depth > MAX_DEPTH || outer.onlyUnseen) return null
    const dict = file.dict(pattern.value)
    const matrix = file.matrix(dict.get('Matrix'))
    const steps = ['XStep', 'YStep'].map(key => Number(file.resolve(dict.get(key))))
    const tile = { box: file.box(dict.get('BBox')), steps }
    const [filled] = mappedBack([shape], matrix)
    const covered = filled && coveredOfTile(tile, mappedBack(areas, matrix), boundsOf(filled))
    if (!covered?.length) return null
    const rest = this.redact({
      text: toText(file.decoded(pattern)),
      resources: file.dict(dict.get('Resources')),
      areas: covered,
      inPictures: covered,
      state: { settings: {} },
      depth: outer.depth + 1
    })
    if (!rest) return null
    this.replaced.add(ref.num)
    return file.addCompressed(new Map(dict).set('Resources', rest.resources), rest.text)
  }
}

interface Tile {
  box: Bounds
  /** XStep and YStep. */
  steps: number[]
}

/** Among this many tiles, some are sure to be wholly visible. */
const MANY_TILES = 400

/** The areas as they lie in a pattern's tile, without those parts of it that can be seen elsewhere. */
function coveredOfTile({ box, steps }: Tile, areas: Polygon[], filled: Bounds): Polygon[] {
  const { left, bottom, right, top } = box
  const places = (from: number, to: number, low: number, high: number, step: number) => {
    const size = Math.abs(step) || high - low
    const first = Math.ceil((from - high) / size)
    const count = Math.min(MANY_TILES, Math.floor((to - low) / size) - first + 1)
    return Array.from({ length: Math.max(0, count) }, (_, i) => (first + i) * size)
  }
  const rows = places(filled.bottom, filled.top, bottom, top, steps[1])
  const tiles = places(filled.left, filled.right, left, right, steps[0]).flatMap(x =>
    rows.map((y): Spot => [x, y])
  )
  if (tiles.length > MANY_TILES) return []
  const isSeen = (part: Bounds, [x, y]: Spot) => {
    const here = {
      left: part.left + x,
      bottom: part.bottom + y,
      right: part.right + x,
      top: part.top + y
    }
    return contains(filled, here) && !areas.some(area => meet(boundsOf(area), here))
  }
  return tiles.flatMap(([x, y]) =>
    areas.flatMap(area => {
      const part = common(
        area.map(([ax, ay]): Spot => [ax - x, ay - y]),
        rectangle(box)
      )
      return part.length && !tiles.some(tile => isSeen(boundsOf(part), tile)) ? [part] : []
    })
  )
}
