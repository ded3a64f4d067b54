// The operations that read a block of page text and change it in place.

import { apply, type Matrix } from '../../common/matrix'
import { needsShaping } from '../../common/scripts'
import { OBJECT, type TypesetSpec } from '../content/content-types'
import { objectsOf } from '../content/loaded-page'
import { matches } from '../content/objects/object-changes'
import { CLIPPING } from '../content/page-content'
import { withPage, writerFor } from '../content/page-edit'
import { PageStream } from '../content/page-stream'
import { readableFile } from '../file/document-edit'
import { Ref } from '../file/pdf-syntax'
import { pageToPdf, textAxes } from '../geometry'
import type { EngineHost } from '../host'
import type { PageGeometry } from '../types'
import {
  type BlockChange,
  type BlockSource,
  type MissingText,
  type RichRun,
  SUPPLY_GRID,
  type SuppliedText,
  UNKNOWN_CHAR
} from './editing-types'
import { writeLines } from './glyph-writing'
import { type OldText, objectOf, readOldText } from './old-text'
import { frameAlong, type Glyph, PageGlyphs, sizeOf } from './page-glyphs'
import { type Piece, piecesOf } from './pieces'
import { reflow } from './reflow'

function refuse(reason: string): never {
  throw new Error(`This text cannot be changed: ${reason}. You can still move or delete it.`)
}

interface Block {
  glyphs: PageGlyphs
  frame: Matrix
  old: OldText
}

function openBlock(
  host: EngineHost,
  stream: PageStream,
  handles: number[],
  source: BlockSource
): Block {
  const glyphs = new PageGlyphs(host, stream, handles)
  const ks = source.lines.flatMap(line => line.ks)
  for (const k of ks) {
    const object = stream.content.objects[k]
    if (object?.type !== OBJECT.text) throw new Error('That text is no longer on the page.')
    const font = glyphs.font(glyphs.fontNameOf(k))
    if (!font) refuse('its font is missing from the PDF')
    if (font.vertical) refuse('it is written from top to bottom')
    if (object.state.textMode >= CLIPPING) refuse('its letters are cut out of a picture or pattern')
  }
  const frame = glyphs.frameOf(ks[0])
  const old = readOldText(glyphs, source, frame)
  const letters = old.clusters.filter(({ text }) => text.trim())
  const unknown = letters.filter(({ text }) => text.includes(UNKNOWN_CHAR))
  if (2 * unknown.length >= letters.length) refuse('the PDF does not say which letters it shows')
  return { glyphs, frame, old }
}

const UNPARSED = 'the page is written in a way that Vellumora cannot follow'

function withBlock<T>(
  host: EngineHost,
  id: string,
  page: number,
  source: BlockSource,
  use: (block: Block) => T
): T {
  const file = readableFile(host, id)
  const stream = new PageStream(file, new Ref(host.page(id, page).objectNumber!))
  return withPage(host, id, page, loaded => {
    if (!matches(host, loaded, stream.content.objects)) refuse(UNPARSED)
    return use(openBlock(host, stream, objectsOf(host, loaded), source))
  })
}

/** A block's text in logical order, a run for each cluster. Fails for text that can't be changed faithfully. */
export function readBlock(
  host: EngineHost,
  id: string,
  page: number,
  source: BlockSource
): RichRun[] {
  return withBlock(host, id, page, source, ({ old }) =>
    old.clusters.map(({ text, look }) => ({ text, ...look }))
  )
}

/** What of a block's new text no font of the page can show, and where to typeset it. */
export function missingText(
  host: EngineHost,
  id: string,
  page: number,
  source: BlockSource,
  change: BlockChange
): { missing: MissingText[]; grid: TypesetSpec } {
  const pieces = withBlock(host, id, page, source, ({ glyphs, old }) =>
    piecesOf(glyphs, old, change)
  )
  return { missing: pieces.flatMap(({ missing }) => missing ?? []), grid: SUPPLY_GRID }
}

/** Changes a block. What `missingText` has named must be `supplied`. */
export function rewriteBlock(
  host: EngineHost,
  id: string,
  page: number,
  source: BlockSource,
  change: BlockChange,
  supplied?: SuppliedText
): true {
  withPage(host, id, page, loaded => {
    const writer = writerFor(host, id) ?? refuse('the file is too large')
    writer.rewrite(page, stream => {
      if (!matches(host, loaded, stream.content.objects)) refuse(UNPARSED)
      const handles = objectsOf(host, loaded)
      const { glyphs, frame, old } = openBlock(host, stream, handles, source)
      const { first, widths } = supplied ?? { first: handles.length, widths: [] }
      const pieces = piecesOf(glyphs, old, change, first)
      const supply = suppliedGlyphs(glyphs, host.geo(id, page), first)
      pieces
        .filter(piece => piece.missing)
        .forEach((piece, i) => {
          if (!supply[i]) throw new Error(`Vellumora has no font for “${piece.text}”.`)
          fill(piece, supply[i], widths[i], change.tracking)
        })
      const lines = reflow(old, source.align, change, pieces)
      return writeLines(glyphs, frame, old, lines, first) ?? refuse(UNPARSED)
    })
  })
  return true
}

/** The glyphs on each line of the supply grid, positioned from the line's start. */
function suppliedGlyphs(page: PageGlyphs, geo: PageGeometry, first: number): Glyph[][] {
  const [rightX, rightY] = textAxes(geo)
  const frame = frameAlong(rightX, rightY)
  const [left, top] = apply(frame, ...pageToPdf(geo, SUPPLY_GRID.x, SUPPLY_GRID.y))
  const step = SUPPLY_GRID.size * SUPPLY_GRID.lead
  const rows: Glyph[][] = []
  for (let k = first; k < page.handles.length; k++)
    for (const glyph of page.glyphsOf(k, frame)) {
      const row = Math.round((top - glyph.y) / step)
      rows[row] ??= []
      rows[row].push({ ...glyph, x: glyph.x - left, y: glyph.y - top + row * step })
    }
  return rows
}

/** Gives a missing piece its supplied glyphs, as large and as wide as the text around it. */
function fill(piece: Piece, glyphs: Glyph[], width: number, tracking?: number): void {
  const { size, rise } = piece.missing!
  const { like, line, look } = piece.owner
  const [a, , , d] = like.style.matrix
  const stretch = Math.abs(a / d)
  const scale = size / SUPPLY_GRID.size
  const spacing = needsShaping(piece.text) ? 0 : (tracking ?? line.tracking)
  piece.glyphs = glyphs.map((glyph, i) => ({
    ...glyph,
    style: {
      font: glyph.style.font,
      fontSize: sizeOf(glyph.style) * scale,
      matrix: [stretch, 0, glyph.style.matrix[2] / glyph.style.matrix[3], 1, 0, 0]
    },
    x: glyph.x * scale * stretch + i * spacing,
    y: glyph.y * scale + rise,
    k: objectOf(piece.owner),
    span: piece.span,
    color: piece.look.color === look.color ? undefined : piece.look.color
  }))
  piece.w = width * scale * stretch + glyphs.length * spacing
}
