// Blocks of rich text: a font for every word, lines broken and aligned, then set on the page.
import {
  OBJECT,
  type TypesetResult,
  type TypesetRun,
  type TypesetSpec
} from '../content/content-types'
import { objectsOf } from '../content/loaded-page'
import { addToPage, editPage, withPage } from '../content/page-edit'
import { alphaOf, Inserter, placeText, turn } from '../content/placing'
import { pageToPdf, parseHexColor } from '../geometry'
import type { EngineHost } from '../host'
import type { PageGeometry } from '../types'
import {
  fitsWinAnsi,
  loadFont,
  measuringDoc,
  normalizeText,
  STD_FONTS,
  standardText
} from './fonts'
import { GlyphCheck } from './glyph-check'
import { breakLines, type Line, type Piece, splitWords } from './line-breaking'

type FontSource = 'original' | 'installed' | 'substituted'

interface ChosenFont {
  handle: number
  source: FontSource
  /** The piece as this font can write it. */
  text: string
}

/** A run with nothing left to look up in the spec. */
interface SetPiece extends Piece {
  font: ChosenFont
  size: number
  sx: number
  color: string
  tracking: number
  rise: number
}

/** How many substituted words a result names. */
const NAMED_WORDS = 8

export function typeset(
  host: EngineHost,
  id: string,
  page: number,
  spec: TypesetSpec
): TypesetResult {
  const geo = host.geo(id, page)
  const lay = (docPtr: number, objects: number[], inserter?: Inserter) => {
    const fonts = new FontChooser(host, docPtr, objects, spec)
    try {
      return setLines(host, geo, spec, fonts, inserter)
    } finally {
      fonts.close()
    }
  }
  const usesPageFonts = [spec, ...(spec.runs ?? [])].some(({ likeK }) => likeK !== undefined)
  if (spec.measure)
    return usesPageFonts
      ? withPage(host, id, page, ctx => lay(measuringDoc(host), objectsOf(host, ctx)))
      : lay(measuringDoc(host), [])
  // Text in the page's own fonts can only be written on that page.
  return usesPageFonts
    ? editPage(host, id, page, ctx =>
        lay(ctx.docPtr, objectsOf(host, ctx), new Inserter(host, ctx, spec))
      )
    : addToPage(host, id, page, spec, inserter => lay(inserter.docPtr, [], inserter))
}

/** Picks the font of every piece of a word: the page's own, a registered one, then what is left. */
class FontChooser {
  readonly glyphs: GlyphCheck
  private readonly standard = new Map<string, { object: number; handle: number }>()

  constructor(
    private readonly host: EngineHost,
    private readonly docPtr: number,
    private readonly objects: number[],
    private readonly spec: TypesetSpec
  ) {
    this.glyphs = new GlyphCheck(host)
  }

  choose(piece: string, run: TypesetRun): ChosenFont {
    const { spec } = this
    const text = normalizeText(piece)
    const own = this.fontOfObject(run.likeK ?? spec.likeK)
    if (own && this.glyphs.hasAll(own, text)) return { handle: own, source: 'original', text }
    const face = this.registered(run.face ?? spec.face)
    if (face && this.glyphs.hasAll(face, text)) return { handle: face, source: 'installed', text }
    const fallback = fitsWinAnsi(text) ? undefined : this.registered(spec.fallback)
    if (fallback) return { handle: fallback, source: 'substituted', text }
    const named = run.font ?? spec.font ?? ''
    const font = STD_FONTS.includes(named) ? named : STD_FONTS[0]
    const embedded = spec.stdFaces?.[font]
    const handle = embedded && this.registered(embedded)
    return handle
      ? { handle, source: 'substituted', text }
      : { handle: this.standardFont(font), source: 'substituted', text: standardText(font, text) }
  }

  private fontOfObject(k: number | undefined): number {
    const object = k === undefined ? undefined : this.objects[k]
    const { m } = this.host
    return object && m.FPDFPageObj_GetType(object) === OBJECT.text
      ? m.FPDFTextObj_GetFont(object)
      : 0
  }

  private registered(name: string | undefined): number | undefined {
    return name ? loadFont(this.host, this.docPtr, name) : undefined
  }

  private standardFont(name: string): number {
    const known = this.standard.get(name)
    if (known) return known.handle
    const { m } = this.host
    const object = m.FPDFPageObj_NewTextObj(this.docPtr, name, 12)
    const handle = m.FPDFTextObj_GetFont(object)
    this.standard.set(name, { object, handle })
    return handle
  }

  close(): void {
    for (const { object } of this.standard.values()) this.host.m.FPDFPageObj_Destroy(object)
  }
}

function setLines(
  host: EngineHost,
  geo: PageGeometry,
  spec: TypesetSpec,
  fonts: FontChooser,
  inserter?: Inserter
): TypesetResult {
  const runs = spec.runs?.length ? spec.runs : [{ text: spec.text ?? '' }]
  const measure = (piece: string, run: TypesetRun): SetPiece => {
    const font = fonts.choose(piece, run)
    const { text } = font
    const size = run.size || spec.size
    const sx = run.sx || spec.sx || 1
    const tracking = run.tracking ?? 0
    const chars = Array.from(text)
    const ems = chars.reduce(
      (sum, char) => sum + fonts.glyphs.width(font.handle, char.codePointAt(0)!),
      0
    )
    return {
      text,
      run,
      font,
      size,
      sx,
      tracking,
      color: run.color || spec.color || '#000000',
      rise: run.rise ?? 0,
      width: ems * size * sx + tracking * chars.length,
      space: fonts.glyphs.space(font.handle).w * size * sx + (spec.wordSpace ?? 0)
    }
  }
  const width = spec.width ?? 0
  const breaking = { width, indent: spec.indent ?? 0, lists: spec.lists !== false }
  const lines = splitWords(runs, measure).flatMap(words => breakLines(words, breaking))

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
  const setter = inserter && new LineSetter(host, geo, spec, fonts.glyphs, inserter, result)
  for (const line of lines) {
    setter?.set(line, spec.y + result.height)
    result.height += (spec.lead || 1.2) * spec.size + (line.last ? (spec.paraSpace ?? 0) : 0)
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
  piece: SetPiece
}

class LineSetter {
  private readonly alpha: number
  private readonly wantsOwnFont: boolean

  constructor(
    private readonly host: EngineHost,
    private readonly geo: PageGeometry,
    private readonly spec: TypesetSpec,
    private readonly glyphs: GlyphCheck,
    private readonly inserter: Inserter,
    private readonly result: TypesetResult
  ) {
    this.alpha = alphaOf(spec.opacity)
    const first = spec.runs?.[0]
    this.wantsOwnFont = (first?.likeK ?? spec.likeK) !== undefined || !!(first?.face ?? spec.face)
  }

  set(line: Line<SetPiece>, baseline: number): void {
    const [start, extra] = this.align(line)
    const underline = new BarPen(bar =>
      this.drawBar(bar, baseline, -0.11, Math.min(0, bar.piece.rise))
    )
    const strike = new BarPen(bar => this.drawBar(bar, baseline, 0.28, bar.piece.rise))
    let pen = start
    let pending: { text: string; from: number; piece: SetPiece } | null = null
    const flush = () => {
      if (pending) this.drawText(pending.text, pending.piece, pending.from, baseline)
      pending = null
    }
    line.words.forEach(({ word, gap }, i) => {
      pen += gap + (i ? extra : 0)
      word.pieces.forEach((piece, part) => {
        this.count(piece)
        const spaces = part || !pending ? 0 : word.spaces
        const joins =
          pending &&
          sameStyle(pending.piece, piece) &&
          (part > 0 || (!extra && this.joinsWords(piece, spaces)))
        if (pending && joins) pending.text += ' '.repeat(spaces) + piece.text
        else {
          flush()
          pending = { text: piece.text, from: pen, piece }
        }
        const to = pen + piece.width
        underline.move(!!piece.run.underline, pen, to, piece)
        strike.move(!!piece.run.strike, pen, to, piece)
        pen = to
      })
    })
    flush()
    underline.lift()
    strike.lift()
  }

  /** Whether a word can follow in the same text object, after real spaces. */
  private joinsWords({ font, tracking }: SetPiece, spaces: number): boolean {
    const set = !this.spec.wordSpace && !tracking && spaces > 0
    return set && this.glyphs.space(font.handle).real
  }

  /** Where the line starts and what is added to each of its word gaps. */
  private align({ words, width, offset, last }: Line<SetPiece>): [start: number, extra: number] {
    const { x, align = 0, width: column } = this.spec
    if (align === 1) return [x + ((column || width) - width) / 2, 0]
    if (align === 2) return [x + (column || width) - width, 0]
    const room = column ? column - offset : width
    const slack = room - width
    const stretched =
      align === JUSTIFY && !last && words.length > 1 && slack > 0 && slack < MAX_SLACK * room
    return [x + offset, stretched ? slack / (words.length - 1) : 0]
  }

  private count({ font, text }: SetPiece): void {
    if (font.source !== 'substituted') this.result[font.source]++
    else if (this.wantsOwnFont) {
      this.result.substituted++
      if (this.result.words.length < NAMED_WORDS) this.result.words.push(text)
    }
  }

  private drawText(text: string, piece: SetPiece, x: number, baseline: number): void {
    if (!piece.tracking) {
      this.addText(text, piece, x, baseline)
      return
    }
    for (const char of text) {
      this.addText(char, piece, x, baseline)
      const advance = this.glyphs.width(piece.font.handle, char.codePointAt(0)!)
      x += advance * piece.size * piece.sx + piece.tracking
    }
  }

  private addText(text: string, piece: SetPiece, x: number, baseline: number): void {
    const { m, mem } = this.host
    const { angle = 0 } = this.spec
    const object = m.FPDFPageObj_CreateTextObj(this.inserter.docPtr, piece.font.handle, piece.size)
    if (!object) return
    mem.withUtf16(text, ptr => m.FPDFText_SetText(object, ptr))
    placeText(
      this.host,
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
    const { m } = this.host
    const middle = baseline - height * piece.size - rise
    const half = Math.max(0.5, 0.055 * piece.size) / 2
    const [first, ...rest] = [
      [from, middle - half],
      [to, middle - half],
      [to, middle + half],
      [from, middle + half]
    ].map(([x, y]) => {
      const point = turn({ x, y }, this.spec, this.spec.angle ?? 0)
      return pageToPdf(this.geo, point.x, point.y)
    })
    const path = m.FPDFPageObj_CreateNewPath(...first)
    for (const point of rest) m.FPDFPath_LineTo(path, ...point)
    m.FPDFPath_Close(path)
    m.FPDFPageObj_SetFillColor(path, ...parseHexColor(piece.color), this.alpha)
    const WINDING = 2
    m.FPDFPath_SetDrawMode(path, WINDING, false)
    this.inserter.add(path)
  }
}

/** Draws one underline or strike-out across neighbouring pieces of the same colour and size. */
class BarPen {
  private bar: Bar | null = null

  constructor(private readonly draw: (bar: Bar) => void) {}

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

function sameStyle(a: SetPiece, b: SetPiece): boolean {
  return (
    a.font.handle === b.font.handle &&
    a.size === b.size &&
    a.sx === b.sx &&
    a.color === b.color &&
    a.rise === b.rise &&
    a.tracking === b.tracking
  )
}
