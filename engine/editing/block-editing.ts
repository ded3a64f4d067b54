// The operations that read a block of page text and change it in place.

import { isRightToLeft } from '../../common/bidi'
import { apply, type Matrix } from '../../common/matrix'
import { median } from '../../common/median'
import { OBJECT } from '../../common/page-objects'
import { needsShaping } from '../../common/scripts'
import type { TypesetSpec } from '../content/content-types'
import type { ContentWriter } from '../content/content-writer'
import { type LoadedPage, objectsOf } from '../content/loaded-page'
import { matches } from '../content/objects/object-changes'
import { CLIPPING } from '../content/page-content'
import { withPage, writerFor } from '../content/page-edit'
import { PageStream } from '../content/page-stream'
import { readableFile } from '../file/document-edit'
import { Ref } from '../file/pdf-syntax'
import { pageToPdf, textAxes } from '../geometry'
import type { OpenDocument } from '../open-document'
import type { PageGeometry, Point } from '../types'
import {
  type BlockChange,
  type BlockSource,
  type MissingText,
  type RichRun,
  type ScreenText,
  SUPPLY_GRID,
  type SuppliedText,
  type TextLook,
  UNKNOWN_CHAR
} from './editing-types'
import { changeLines, writeChanges } from './glyph-writing'
import { openLineMarks } from './line-marks'
import {
  type Cluster,
  type OldLine,
  type OldText,
  objectOf,
  readOldText,
  typedText
} from './old-text'
import type { PageFont } from './page-font'
import { frameAlong, type Glyph, PageGlyphs, sizeOf } from './page-glyphs'
import { type Edit, roomFor } from './page-room'
import { endedLines } from './paragraph-ends'
import { inLayers, type Piece, piecesOf, unreadWord } from './pieces'
import { alignmentOf, reflow } from './reflow'
import { screenTextOf } from './screen-text'
import { rowsAround } from './table-cells'
import { whatBreaks } from './untouched-words'

function refuse(reason: string): never {
  throw new Error(`This text cannot be changed: ${reason}. You can still move or delete it.`)
}

interface Block {
  source: BlockSource
  glyphs: PageGlyphs
  frame: Matrix
  old: OldText
}

function openBlock(glyphs: PageGlyphs, source: BlockSource): Block {
  const { stream } = glyphs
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
  const { old, lines } = readParagraphs(glyphs, source, frame)
  const letters = old.clusters.filter(({ text }) => text.trim())
  const unknown = letters.filter(({ text }) => text.includes(UNKNOWN_CHAR))
  if (2 * unknown.length >= letters.length) refuse('the PDF does not say which letters it shows')
  if (old.clusters.some(({ glyphs }) => glyphs.some(readsAsMore)))
    refuse('the PDF tells wrongly which letters it shows')
  return { source: { ...source, lines, align: alignmentOf(old, source.align) }, glyphs, frame, old }
}

/** The text of a block. Only its spaces and gaps may show that what seems to be one paragraph are several. */
function readParagraphs(glyphs: PageGlyphs, source: BlockSource, frame: Matrix) {
  const { lines } = source
  const old = readOldText(glyphs, source, frame)
  const ended = endedLines(old)
  if (!ended.size) return { old, lines }
  const parted = lines.map((line, i) =>
    ended.has(old.lines[i - 1]!) ? { ...line, soft: false } : line
  )
  return { old: readOldText(glyphs, { ...source, lines: parted }, frame), lines: parted }
}

/** Arabic formulas that are one character. */
const FORMULAS = ['\ufdfa', '\ufdfb'].map(char => char.normalize('NFKC'))

/** Whether the table of its font has a glyph stand for several words. */
const readsAsMore = ({ text, span }: Glyph) =>
  !span && text.length > 2 && /\S \S/.test(text) && !FORMULAS.includes(text)

const UNPARSED = 'the page is written in a way that Vellumora cannot follow'

function withPageText<T>(
  doc: OpenDocument,
  page: number,
  use: (open: (source: BlockSource) => Block) => T
): T {
  const { engine } = doc
  const file = readableFile(doc)
  const stream = new PageStream(file, new Ref(doc.page(page).objectNumber))
  return withPage(doc, page, loaded => {
    if (!matches(engine, loaded, stream.content.objects)) refuse(UNPARSED)
    const glyphs = new PageGlyphs(engine, stream, loaded, objectsOf(engine, loaded))
    return use(source => openBlock(glyphs, source))
  })
}

function runsOf({ old }: Block): RichRun[] {
  const runs: RichRun[] = []
  let last: TextLook | undefined
  for (const cluster of old.clusters) {
    const { look } = cluster
    const text = typedText(cluster)
    // Neighbours mostly share their look, and a page has thousands of them.
    if (look === last) runs[runs.length - 1].text += text
    else runs.push({ text, ...look })
    last = look
  }
  return runs
}

/** A block's text in logical order. Fails for text that can't be changed faithfully. */
export function readBlock(doc: OpenDocument, page: number, source: BlockSource): RichRun[] {
  return withPageText(doc, page, open => runsOf(open(source)))
}

/** The same, with the fonts to show it in while it is edited, and where `point` on the page lies in it. */
export function screenText(
  doc: OpenDocument,
  page: number,
  source: BlockSource,
  point?: Point
): ScreenText {
  return withPageText(doc, page, open => {
    const block = open(source)
    return {
      runs: runsOf(block),
      caret: point && offsetAt(block, pageToPdf(doc.geo(page), point.x, point.y)),
      breaks: softStarts(block.old),
      align: block.source.align,
      ...screenTextOf(block.glyphs, block.old)
    }
  })
}

/** In ems above the baseline: the middle of a line's letters. */
const MIDDLE = 0.25

/** The offset in the text that is nearest to a place in PDF space. */
function offsetAt({ old, frame }: Block, place: [number, number]): number {
  const [x, y] = apply(frame, ...place)
  const distance = ({ baseline, size }: OldLine) => Math.abs(baseline + MIDDLE * size - y)
  const line = old.lines.reduce((a, b) => (distance(b) < distance(a) ? b : a))
  // What is typed behind a line goes on with its last word.
  const end = line.clusters.findLastIndex(({ text }) => text.trim()) + 1
  const before = old.clusters.slice(0, old.clusters.indexOf(line.clusters[0]))
  let at = before.reduce((sum, { text }) => sum + text.length, 0)
  let nearest = { gap: Number.POSITIVE_INFINITY, offset: at }
  for (const { text, x: left, w } of line.clusters.slice(0, end)) {
    const gap = Math.max(left - x, x - left - w, 0)
    const part = Math.min(1, Math.max(0, (x - left) / (w || 1)))
    const passed = isRightToLeft(text) ? 1 - part : part
    if (gap < nearest.gap) nearest = { gap, offset: at + Math.round(passed * text.length) }
    at += text.length
  }
  return nearest.offset
}

function softStarts({ lines, clusters }: OldText): number[] {
  const starts = new Set(lines.filter(({ soft }) => soft).map(line => line.clusters[0]))
  const breaks: number[] = []
  let at = 0
  for (const cluster of clusters) {
    if (starts.has(cluster)) breaks.push(at)
    at += cluster.text.length
  }
  return breaks
}

/** In ems: how wide a letter is likely to be that no font of the page has. */
function letterWidth({ clusters }: OldText): number {
  const letters = clusters.filter(({ text }) => /^\p{L}$/u.test(text))
  return median(letters.map(({ w, look }) => w / look.size)) ?? 0.5
}

/** Where the lines of a block would break if it were changed. Nothing is written. */
export function lineBreaks(
  doc: OpenDocument,
  page: number,
  source: BlockSource,
  change: BlockChange
): number[] {
  return withPageText(doc, page, open => {
    const {
      glyphs,
      old,
      source: { align }
    } = open(source)
    const pieces = piecesOf(glyphs, old, change)
    const width = letterWidth(old)
    for (const piece of pieces)
      if (piece.missing) piece.w = width * piece.missing.size * piece.text.length
    return reflow(old, align, change, pieces)
      .filter(({ soft, cell }) => soft && !cell)
      .map(({ at }) => at)
  })
}

/** The text of many blocks of a page, or why a block can't be changed. */
export function readBlocks(
  doc: OpenDocument,
  page: number,
  sources: BlockSource[]
): (RichRun[] | string)[] {
  const reasonOf = (failure: unknown) => (failure instanceof Error ? failure.message : '')
  const attempt = <T>(read: () => T) => {
    try {
      return read()
    } catch (failure) {
      return reasonOf(failure)
    }
  }
  const all = attempt(() =>
    withPageText(doc, page, open => sources.map(source => attempt(() => runsOf(open(source)))))
  )
  return typeof all === 'string' ? sources.map(() => all) : all
}

/** What of a block's new text no font of the page can show, and where to typeset it. */
export function missingText(
  doc: OpenDocument,
  page: number,
  source: BlockSource,
  change: BlockChange
): { missing: MissingText[]; grid: TypesetSpec } {
  const missing = withPageText(doc, page, open => {
    const { glyphs, old } = open(source)
    const pieces = piecesOf(glyphs, old, change)
    const unread = unreadWord(pieces)
    if (unread)
      throw new Error(
        `The PDF does not say which letters “${unread}” has, so Vellumora can't write it anew.`
      )
    return pieces.flatMap(({ missing, owner }): MissingText[] =>
      missing ? [{ ...missing, advances: fontOf(glyphs, owner).letterAdvances() }] : []
    )
  })
  return { missing, grid: SUPPLY_GRID }
}

/** Changes a block. What `missingText` has named must be `supplied`. */
export function rewriteBlock(
  doc: OpenDocument,
  page: number,
  source: BlockSource,
  change: BlockChange,
  supplied?: SuppliedText
): true {
  const { engine } = doc
  withPage(doc, page, loaded => {
    const writer = writerFor(doc)
    writer.rewrite(page, stream => {
      if (!matches(engine, loaded, stream.content.objects)) refuse(UNPARSED)
      const handles = objectsOf(engine, loaded)
      const glyphs = new PageGlyphs(engine, stream, loaded, handles)
      const block = openBlock(glyphs, source)
      const { old } = block
      const { first, widths } = supplied ?? { first: handles.length, widths: [] }
      const pieces = piecesOf(glyphs, old, change, first)
      const supply = suppliedGlyphs(glyphs, doc.geo(page), first)
      pieces
        .filter(piece => piece.missing)
        .forEach((piece, i) => {
          if (!supply[i]) throw new Error(`Vellumora has no font for “${piece.text}”.`)
          const fit = change.replacesFont ? 1 : fitOf(fontOf(glyphs, piece.owner), piece, supply[i])
          fill(piece, supply[i], { width: widths[i]!, fit, tracking: change.tracking })
          const scale = piece.missing!.size / sizeOf(piece.owner.like.style)
          if (!change.replacesFont) piece.glyphs = inLayers(piece.glyphs, piece, scale)
        })
      // The editor could only guess how wide the letters are that other fonts have supplied.
      const breaks = supplied && !change.replacesFont ? undefined : change.breaks
      const rows = rowsAround(glyphs, block.frame, old, change.texts)
      const lines = reflow(old, block.source.align, { ...change, breaks }, pieces, rows)
      return written(glyphs, doc.geo(page), [{ ...block, change, lines }], first)
    })
  })
  return true
}

/** A block with the lines that it is to have. */
type LaidOut = Edit & { frame: Matrix; change: BlockChange }

/** The page's content stream with the new lines of these blocks, for which it has made room. */
function written(
  glyphs: PageGlyphs,
  geo: PageGeometry,
  blocks: LaidOut[],
  first = glyphs.handles.length
): string {
  const [x, y] = textAxes(geo)
  const upright = frameAlong(x, y)
  const isUpright = ({ frame }: LaidOut) => frame.every((value, i) => isNear(value, upright[i]))
  const level = blocks.filter(isUpright)
  const room = roomFor(glyphs, upright, level, first)
  const changes = blocks.map(block => {
    const { source, frame, old, change } = block
    const { lines, pushed } = room.edits[level.indexOf(block)] ?? { lines: block.lines, pushed: [] }
    const broken = whatBreaks(glyphs, frame, old, lines, first)
    if (broken) refuse(broken)
    const marks = openLineMarks(old, source, change, lines, pushed)
    return changeLines(glyphs, frame, old, lines, marks, first, room.shifts)
  })
  const text = writeChanges(glyphs, changes, room.changes) ?? refuse(UNPARSED)
  room.moveAnnots()
  return text
}

const isNear = (a: number, b: number) => Math.abs(a - b) < 0.01

/** What several blocks of a page are to become. */
export interface PageRewriting {
  page: number
  edits: { source: BlockSource; change: BlockChange }[]
}

/**
 * Changes many blocks at once. Those that need glyphs which no font of their page has are left: it answers
 * their places among the edits of each page.
 */
export function rewriteBlocks(doc: OpenDocument, pages: PageRewriting[]): number[][] {
  const loaded: LoadedPage[] = []
  // Loading a page puts what was written before into the document, which takes longer than the writing.
  const withAll = (): number[][] => {
    if (loaded.length < pages.length)
      return withPage(doc, pages[loaded.length].page, page => {
        loaded.push(page)
        return withAll()
      })
    const writer = writerFor(doc)
    return pages.map((rewriting, i) => rewritePage(doc, writer, rewriting, loaded[i]))
  }
  return withAll()
}

function rewritePage(
  doc: OpenDocument,
  writer: ContentWriter,
  { page, edits }: PageRewriting,
  loaded: LoadedPage
): number[] {
  const { engine } = doc
  const geo = doc.geo(page)
  const left: number[] = []
  writer.rewrite(page, stream => {
    if (!matches(engine, loaded, stream.content.objects)) refuse(UNPARSED)
    const glyphs = new PageGlyphs(engine, stream, loaded, objectsOf(engine, loaded))
    const blocks = edits.flatMap(({ source, change }, i): LaidOut[] => {
      const block = openBlock(glyphs, source)
      const pieces = piecesOf(glyphs, block.old, change)
      if (pieces.some(({ missing }) => missing) || unreadWord(pieces)) {
        left.push(i)
        return []
      }
      const rows = rowsAround(glyphs, block.frame, block.old, change.texts)
      const lines = reflow(block.old, block.source.align, change, pieces, rows)
      return [{ ...block, change, lines }]
    })
    return written(glyphs, geo, blocks)
  })
  return left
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

const fontOf = (glyphs: PageGlyphs, { like }: Cluster) => glyphs.font(like.style.font)!

/** So few letters tell nothing of how wide a font is, and it mustn't look stretched. */
const [LEAST_LETTERS, MOST_STRETCH] = [3, 1.2]
/** Fonts of one design differ by less: files round their widths. */
const SAME_WIDTH = 0.015

/** How much wider the supplied glyphs must be for text that is as wide as the font would have set it. */
function fitOf(font: PageFont, { look, owner }: Piece, glyphs: Glyph[]): number {
  if (look.bold !== owner.look.bold || look.italic !== owner.look.italic) return 1
  const advances = new Map(font.letterAdvances())
  const shared = glyphs.filter(({ text }) => advances.has(text))
  if (shared.length < LEAST_LETTERS) return 1
  const sum = (values: number[]) => values.reduce((a, b) => a + b, 0)
  const fit =
    sum(shared.map(({ text }) => advances.get(text)!)) / sum(shared.map(({ advance }) => advance))
  if (Math.abs(fit - 1) < SAME_WIDTH) return 1
  return Math.min(MOST_STRETCH, Math.max(1 / MOST_STRETCH, fit))
}

interface Supply {
  width: number
  /** By how much the glyphs are stretched. */
  fit: number
  tracking?: number
}

/** Gives a missing piece its supplied glyphs, as large and as wide as the text around it. */
function fill(piece: Piece, glyphs: Glyph[], { width, fit, tracking }: Supply): void {
  const { size, rise } = piece.missing!
  const { like, line, look } = piece.owner
  const [a, , , d] = like.style.matrix
  const stretch = Math.abs(a / d) * fit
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
