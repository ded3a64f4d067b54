// Blocks of rich text: a font for every word, lines broken and aligned, then set on the page.

import { visualOrder } from '../../common/bidi'
import { isCjk, scriptOf } from '../../common/scripts'
import { DEFAULT_LEAD } from '../../common/text-metrics'
import { parseHexColor } from '../colour/hex-color'
import type { TypesetResult, TypesetRun, TypesetSpec } from '../content/content-types'
import { objectsOf } from '../content/loaded-page'
import { WINDING } from '../content/objects/path-points'
import { addToPage, editPage, withPage } from '../content/page-edit'
import { alphaOf, Inserter, placeText, turn } from '../content/placing'
import { pageToPdf } from '../geometry'
import type { OpenDocument } from '../open-document'
import type { PdfEngine } from '../pdf-engine'
import type { PageGeometry } from '../types'
import { FontChooser, type ShapedText } from './font-choice'
import { measuringDoc } from './fonts'
import { breakLines, type Line, type Piece, splitWords, type Word } from './line-breaking'
import { type Cluster, widthOf } from './text-fonts'

/** A run with nothing left to look up in the spec. */
interface SetPiece extends Piece, ShapedText {
  size: number
  sx: number
  color: string
  /**
   * Added after each cluster, the last one too, and 0 for Arabic.
   */
  tracking: number
  /**
   * Points above the baseline; below 0 the piece is lowered.
   */
  rise: number
}

/** How many substituted words a result names. */
const NAMED_WORDS = 8

/**
 * Measuring and writing both go through `setLines`, so a measured height is the one that writing
 * gives. Only the document that the fonts belong to and the inserter differ; without an inserter
 * nothing is drawn.
 */
export function typeset(doc: OpenDocument, page: number, spec: TypesetSpec): TypesetResult {
  const { engine } = doc
  const geo = doc.geo(page)
  const lay = (docPtr: number, objects: number[], inserter?: Inserter) => {
    const fonts = new FontChooser(engine, docPtr, objects, spec)
    // The chooser is closed even when shaping or drawing throws.
    try {
      return setLines(engine, geo, spec, fonts, inserter)
    } finally {
      fonts.close()
    }
  }
  // One `likeK` in the spec or in any run is enough. It is compared with undefined because 0 is an
  // index too.
  const usesPageFonts = [spec, ...(spec.runs ?? [])].some(({ likeK }) => likeK !== undefined)
  if (spec.measure)
    return usesPageFonts
      ? withPage(doc, page, ctx => lay(measuringDoc(engine), objectsOf(engine, ctx)))
      : lay(measuringDoc(engine), [])
  // Text in the page's own fonts can only be written on that page.
  return usesPageFonts
    ? editPage(doc, page, ctx =>
        lay(ctx.docPtr, objectsOf(engine, ctx), new Inserter(engine, ctx, spec, spec.beforeK))
      )
    : addToPage(doc, page, spec, inserter => lay(inserter.docPtr, [], inserter))
}

function setLines(
  engine: PdfEngine,
  geo: PageGeometry,
  spec: TypesetSpec,
  fonts: FontChooser,
  inserter?: Inserter
): TypesetResult {
  // An empty list of runs counts as none, and a spec without text is still set as one empty run.
  const runs = spec.runs?.length ? spec.runs : [{ text: spec.text ?? '' }]
  const styled = (shaped: ShapedText, run: TypesetRun): SetPiece => {
    // A size or scale of 0 falls back to the spec's, as a missing one does.
    const size = run.size || spec.size
    const sx = run.sx || spec.sx || 1
    // Letter spacing would tear joined letters apart.
    const tracking = scriptOf(shaped.text) === 'arabic' ? 0 : (run.tracking ?? 0)
    // Cluster widths are in ems, so 5 clusters of 2.5 ems together at size 10, scale 1 and
    // tracking 1 are 25 + 5 = 30 points wide.
    return {
      ...shaped,
      run,
      size,
      sx,
      tracking,
      color: run.color || spec.color || '#000000',
      rise: run.rise ?? 0,
      width: widthOf(shaped.clusters) * size * sx + tracking * shaped.clusters.length,
      space: shaped.font.space.width * size * sx + (spec.wordSpace ?? 0)
    }
  }
  const paragraphs = splitWords(runs, !spec.unshaped, (paragraph, from, to, run) => {
    const wanted = {
      likeK: run.likeK ?? spec.likeK,
      face: run.face ?? spec.face,
      font: run.font ?? spec.font
    }
    // One stretch of a run can come back as several pieces; each takes the style of that run.
    return fonts.shape(paragraph, from, to, wanted).map(shaped => styled(shaped, run))
  })
  // Called once the whole text has been shaped, and before the first object goes onto the page.
  fonts.requireGlyphs()
  const width = spec.width ?? 0
  const breaking = { width, indent: spec.indent ?? 0, lists: spec.lists !== false }
  const lines = paragraphs.flatMap(words => breakLines(words, breaking))

  const result: TypesetResult = {
    lines: lines.length,
    height: 0,
    width: 0,
    lineWidths: lines.map(line => line.width + line.offset),
    original: 0,
    installed: 0,
    substituted: 0,
    words: []
  }
  result.width = Math.max(...result.lineWidths)
  // The setter counts straight into `result`. When only measuring there is no setter, so the font
  // counts stay 0 and `words` stays empty.
  const setter = inserter && new LineSetter(engine, geo, spec, inserter, result)
  for (const line of lines) {
    // The height so far places the baseline: the first line stands at `spec.y` itself, and with a
    // lead of 1.2 at size 10 the next ones follow 12 and 24 points below.
    setter?.set(line, spec.y + result.height)
    result.height +=
      (spec.lead || DEFAULT_LEAD) * spec.size + (line.last ? (spec.paraSpace ?? 0) : 0)
  }
  return result
}

const JUSTIFY = 3
/** A line with more room left than this part of its width isn't stretched. */
const MAX_SLACK = 0.4

/** An underline or a strike-out that may go on in the next piece. */
interface Bar {
  from: number
  to: number
  /**
   * The piece that the bar began with; its colour, size and rise hold for the whole bar.
   */
  piece: SetPiece
}

/** The room between two words. */
interface Gap {
  level: number
  width: number
  /**
   * 0 between words that no space parts, as in CJK text.
   */
  spaces: number
}

/** Justifying widens spaces; CJK text has none, so there it widens the gaps between characters. */
const stretches = ({ spaces, pieces }: Word<SetPiece>) => spaces > 0 || isCjk(pieces[0].text)

/**
 * Sets one line at a time: finds its start and stretch, puts gaps and pieces in visual order,
 * joins what it can into text objects and draws the bars. Between lines it keeps nothing but the
 * counts in the shared `result`.
 */
class LineSetter {
  private readonly alpha: number
  private readonly wantsOwnFont: boolean

  constructor(
    private readonly engine: PdfEngine,
    private readonly geo: PageGeometry,
    private readonly spec: TypesetSpec,
    private readonly inserter: Inserter,
    private readonly result: TypesetResult
  ) {
    this.alpha = alphaOf(spec.opacity)
    const first = spec.runs?.[0]
    // The first run speaks for the whole text. Unless it or the spec names a face or a font of the
    // page, substitutes aren't reported.
    this.wantsOwnFont = (first?.likeK ?? spec.likeK) !== undefined || !!(first?.face ?? spec.face)
  }

  set(line: Line<SetPiece>, baseline: number): void {
    const [start, extra] = this.align(line)
    // 0.11 ems below the baseline. Raised pieces leave the underline where it is, lowered ones
    // take it down with them.
    const underline = new BarPen(bar =>
      this.drawBar(bar, baseline, -0.11, Math.min(0, bar.piece.rise))
    )
    const strike = new BarPen(bar => this.drawBar(bar, baseline, 0.28, bar.piece.rise))
    const parts = line.words.flatMap(({ word, gap }, i): (Gap | SetPiece)[] => {
      for (const piece of word.pieces) this.count(piece)
      // The first word's gap never grows, which matches the count of gaps in `align`; otherwise a
      // justified line would overrun its column.
      const width = gap + (i && stretches(word) ? extra : 0)
      const before = { level: word.spaceLevel, width, spaces: word.spaces }
      return width ? [before, ...word.pieces] : word.pieces
    })
    const objects: { clusters: Cluster[]; from: number; piece: SetPiece }[] = []
    let pen = start
    let gap = { width: 0, spaces: 0 }
    for (const part of visualOrder(parts)) {
      const from = pen
      pen += part.width
      if ('spaces' in part) {
        // Gaps can come to stand side by side after reordering, so they add up until the next
        // piece.
        gap = { width: gap.width + part.width, spaces: gap.spaces + part.spaces }
        continue
      }
      const last = objects.at(-1)
      // Two words of one style with an ordinary space between them become one text object that
      // holds the space glyph. The clusters are copied when an object begins, since later pieces
      // are appended to that array.
      if (last && sameStyle(last.piece, part) && this.isPlainGap(gap, part))
        last.clusters.push(...Array(gap.spaces).fill(part.font.space), ...part.clusters)
      else objects.push({ clusters: [...part.clusters], from, piece: part })
      gap = { width: 0, spaces: 0 }
      // Gaps aren't reported to the pens. A bar that goes on is extended to the end of the next
      // piece and so covers the gap before it.
      underline.move(!!part.run.underline, from, pen, part)
      strike.move(!!part.run.strike, from, pen, part)
    }
    for (const { clusters, piece, from } of objects) this.drawText(clusters, piece, from, baseline)
    // A bar that reaches the end of the line is still open and would otherwise be lost.
    underline.lift()
    strike.lift()
  }

  /** Whether the font's own space glyphs fill the gap, so that the text object can go on. */
  private isPlainGap({ width, spaces }: Omit<Gap, 'level'>, piece: SetPiece): boolean {
    if (!width) return true
    // `piece.space` already includes the word spacing, so the widths could agree although the bare
    // glyph is narrower. Such gaps, and justified ones, start a new object at the exact position.
    const isSpaced = !!this.spec.wordSpace || !!piece.tracking
    return piece.font.hasSpace && !isSpaced && Math.abs(width - spaces * piece.space) < 1e-6
  }

  /** Where the line's left end is, and what is added to each gap that stretches. */
  private align({
    words,
    width,
    offset,
    last,
    rtl
  }: Line<SetPiece>): [start: number, extra: number] {
    const { x, align = 0, width: column } = this.spec
    // In a column of 200, a line of 150 starts 25 points in when centred and 50 when set right.
    // Without a column it starts at `x`.
    if (align === 1) return [x + ((column || width) - width) / 2, 0]
    if (align === 2) return [x + (column || width) - width, 0]
    const room = column ? column - offset : width
    const slack = room - width
    const gaps = words.slice(1).filter(({ word }) => stretches(word)).length
    // In a room of 200, a slack of 30 over 6 gaps adds 5 to each, while a slack of 80 or more
    // leaves the line as it is. Without gaps there is no division.
    const stretched = align === JUSTIFY && !last && gaps && slack > 0 && slack < MAX_SLACK * room
    if (stretched) return [rtl ? x : x + offset, slack / gaps]
    // A line read from the right keeps its offset free on the right: it ends at `x + column -
    // offset`.
    return [x + (rtl ? slack : offset), 0]
  }

  private count({ source, text }: SetPiece): void {
    if (source !== 'substituted') this.result[source]++
    else if (this.wantsOwnFont) {
      this.result.substituted++
      // Counting goes on after the list of names is full.
      if (this.result.words.length < NAMED_WORDS) this.result.words.push(text)
    }
  }

  private drawText(clusters: Cluster[], piece: SetPiece, x: number, baseline: number): void {
    if (!piece.tracking) {
      this.addText(clusters, piece, x, baseline)
      return
    }
    // Each cluster becomes an object of its own, moved on by the same sum that the piece's width
    // was made of, so the last one ends where the next piece begins.
    for (const cluster of clusters) {
      this.addText([cluster], piece, x, baseline)
      x += cluster.width * piece.size * piece.sx + piece.tracking
    }
  }

  private addText(clusters: Cluster[], piece: SetPiece, x: number, baseline: number): void {
    const { angle = 0 } = this.spec
    const object = piece.font.newObject(this.inserter.docPtr, piece.size, clusters)
    // The pen has already moved past this text, so what follows keeps its place.
    if (!object) return
    placeText(
      this.engine,
      this.geo,
      object,
      turn({ x, y: baseline - piece.rise }, this.spec, angle),
      {
        color: piece.color,
        alpha: this.alpha,
        angle,
        sx: piece.sx
      }
    )
    this.inserter.add(object)
  }

  /** A bar over these points of the line, `height` ems and `rise` points above its baseline. */
  private drawBar({ from, to, piece }: Bar, baseline: number, height: number, rise: number): void {
    const { m } = this.engine
    const middle = baseline - height * piece.size - rise
    // Half the thickness, which is 0.66 points at size 12 and never less than 0.5.
    const half = Math.max(0.5, 0.055 * piece.size) / 2
    const [first, ...rest] = [
      [from, middle - half],
      [to, middle - half],
      [to, middle + half],
      [from, middle + half]
    ].map(([x, y]) => {
      // Each corner is turned and converted by itself, so the bar follows slanted text and turned
      // pages.
      const point = turn({ x, y }, this.spec, this.spec.angle ?? 0)
      return pageToPdf(this.geo, point.x, point.y)
    })
    const path = m.FPDFPageObj_CreateNewPath(...first)
    for (const point of rest) m.FPDFPath_LineTo(path, ...point)
    m.FPDFPath_Close(path)
    m.FPDFPageObj_SetFillColor(path, ...parseHexColor(piece.color), this.alpha)
    m.FPDFPath_SetDrawMode(path, WINDING, false)
    this.inserter.add(path)
  }
}

/** Draws one underline or strike-out across neighbouring pieces of the same colour and size. */
class BarPen {
  private bar: Bar | null = null

  constructor(private readonly draw: (bar: Bar) => void) {}

  /**
   * Extends the open bar if the piece matches the one it began with; otherwise draws that bar
   * first and then begins a new one, if one is wanted.
   */
  move(down: boolean, from: number, to: number, piece: SetPiece): void {
    const before = this.bar?.piece
    if (
      down &&
      this.bar &&
      before?.color === piece.color &&
      Math.abs(before.size - piece.size) <= 0.01 &&
      before.rise === piece.rise
    ) {
      this.bar.to = to
      return
    }
    this.lift()
    if (down) this.bar = { from, to, piece }
  }

  lift(): void {
    if (this.bar) this.draw(this.bar)
    this.bar = null
  }
}

/**
 * The runs themselves aren't compared: underlines and strike-outs are drawn apart from the text,
 * so they needn't split an object.
 */
function sameStyle(a: SetPiece, b: SetPiece): boolean {
  return (
    a.font === b.font &&
    a.size === b.size &&
    a.sx === b.sx &&
    a.color === b.color &&
    a.rise === b.rise &&
    a.tracking === b.tracking
  )
}
