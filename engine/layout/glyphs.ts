// A page's characters in logical order, each with its place on its baseline and its look.

import { CURRENCY } from '../../common/currencies'
import type { Look, TextTag } from '../../common/layout/source-types'
import type { Matrix } from '../../common/matrix'
import { asSuperscript } from '../../common/raised-digits'
import { isCjk } from '../../common/scripts'
import { hexColor } from '../colour/hex-color'
import type { LoadedPage } from '../content/loaded-page'
import { readingDirection } from '../content/objects/object-reading'
import { readFont } from '../content/objects/objects'
import { pdfToPage } from '../geometry'
import type { PdfEngine } from '../pdf-engine'
import { PDFIUM_HYPHEN } from '../pdfium'
import { charBox } from '../reading/char-boxes'
import type { TextChar } from '../reading/line-order'
import { isOwnMark } from '../reading/raised-marks'
import { LINE_END_HYPHEN, readingOrder } from '../reading/reading-order'
import type { PageGeometry } from '../types'
import { AXIS, highSignsOf, mayBeHigh } from './formulas'

export interface Glyph {
  text: string
  /** Along and across the baseline, whose direction is `angle`. */
  x: number
  w: number
  base: number
  angle: number
  vertical?: boolean
  look: Look
  tag?: TextTag
  /** Its index in the page's text. */
  at: number
  /** What stands before it: a space or a tab of the file's, a space that PDFium suspects, or the end of a cell. */
  space: 'real' | 'tab' | 'guessed' | 'cell' | null
  /** The file has a space before it, also where the characters are read in another order than PDFium's. */
  typed?: boolean
  /** The file's blanks lead to it from a sign at the left edge of its cell. */
  isFilled?: boolean
  /** The text object that draws it. */
  object?: number
  /** The width of the space behind it, if it is the last letter of an invisible word that ends with one. */
  trailing?: number
  /** Where the ink of a formula's sign begins and ends, which may be higher than its line. */
  ink?: { top: number; bottom: number }
}

type Place = Pick<Glyph, 'x' | 'w' | 'base'>

/** Lines of a crooked scan still count as level. */
const SKEW_DEGREES = 6
const NEAR_BLACK = 60
/** With the places that symbolic fonts have for it in the Private Use Area. */
const SPACES = [0x20, 0xa0, 0xe020, 0xf020]
const TAB = 9
/** TeX's fonts have them in turns. */
const BRACKETS = '()'
/** The text rendering mode. */
const INVISIBLE = 3

export function turned(x: number, y: number, degrees: number): [number, number] {
  if (!degrees) return [x, y]
  const [cos, sin] = [Math.cos((degrees * Math.PI) / 180), Math.sin((degrees * Math.PI) / 180)]
  return [x * cos - y * sin, x * sin + y * cos]
}

/** From the page's user space to places along and across a baseline of this direction. */
function baselineMatrix(geo: PageGeometry, angle: number): Matrix {
  const direction = { ...geo, w: 0, h: 0, ox: 0, oy: 0 }
  const [a, b] = turned(...pdfToPage(direction, 1, 0), -angle)
  const [c, d] = turned(...pdfToPage(direction, 0, 1), -angle)
  return [a, b, c, d, ...turned(...pdfToPage(geo, 0, 0), -angle)]
}

/**
 * `unseen`: the indices of characters to leave out. `shownRot`: the page's own rotation where `geo` has another one;
 * its characters are counted as they show.
 */
export function readGlyphs(
  engine: PdfEngine,
  page: Pick<LoadedPage, 'docPtr' | 'pageIdx' | 'pagePtr' | 'getTextPage'>,
  geo: PageGeometry,
  unseen: ReadonlySet<number> = new Set(),
  tags: ReadonlyMap<number, TextTag> = new Map(),
  shownRot = geo.rot
): Glyph[] {
  const textPage = page.getTextPage()
  const order = readingOrder(engine, page, shownRot)
  const count = order?.length ?? (textPage ? engine.m.FPDFText_CountChars(textPage) : 0)
  const glyphs = engine.mem.with(32, ptr => {
    const reader = new GlyphReader(engine, textPage, geo, order, ptr)
    for (let i = 0; i < count; i++) reader.read(i, unseen, tags)
    return reader.glyphs
  })
  mendSizes(glyphs)
  markFixedPitch(glyphs)
  markFills(glyphs)
  markVertical(glyphs)
  return glyphs
}

/** Reads one character after another. Numbers are read one by one, too: pages have thousands. */
class GlyphReader {
  readonly glyphs: Glyph[] = []
  private readonly settingOf: (index: number) => Setting | null
  /** From user space to the baseline of the last glyph, and the direction of that. */
  private toBaseline: Matrix = [0, 0, 0, 0, 0, 0]
  private angle: number | undefined
  /** What stands before the next glyph. */
  private space: Glyph['space'] = null
  private typed = false

  constructor(
    private readonly engine: PdfEngine,
    private readonly textPage: number,
    private readonly geo: PageGeometry,
    private readonly order: TextChar[] | null,
    private readonly ptr: number
  ) {
    this.settingOf = settingReader(engine, textPage, geo, ptr)
  }

  read(i: number, unseen: ReadonlySet<number>, tags: ReadonlyMap<number, TextTag>): void {
    const { m } = this.engine
    const char = this.order?.[i]
    const index = char ? char.index : i
    const code = char ? char.text.codePointAt(0)! : m.FPDFText_GetUnicode(this.textPage, index)
    const isHyphen = code === PDFIUM_HYPHEN && m.FPDFText_IsHyphen(this.textPage, index) === 1
    const isControl = code < 32 || (code >= 0x7f && code < 0xa0) || code > 0x10ffff
    const isBlank = !isHyphen && (isControl || SPACES.includes(code))
    const isMade = isBlank && m.FPDFText_IsGenerated(this.textPage, index) === 1
    const isBracket = isBlank && code <= 32 && !isMade && this.settingOf(index)?.highSigns === 'all'
    if (isBlank && !isBracket) {
      this.noteBlank(index, code, isMade, char)
      return
    }
    const setting = unseen.has(index) ? null : this.settingOf(index)
    const place = setting && this.placeOf(i, index, setting)
    if (!place) return
    const { angle, look, object } = setting
    const { x, w, base } = place
    const text = isBracket ? BRACKETS[code % 2] : textOf(code)
    const isRaised = code >= 0x30 && code <= 0x39 && this.isRaised(index, place)
    const ink = this.highInk(index, text, base, setting)
    this.glyphs.push({
      text: isHyphen ? '-' : isRaised ? asSuperscript(text) : text,
      x,
      w,
      // TeX hangs its high signs from the line.
      base: ink ? (ink.top + ink.bottom) / 2 + AXIS * look.size : base,
      angle,
      look,
      tag: tags.get(object),
      at: i,
      space: this.space,
      typed: this.typed,
      isFilled: false,
      object,
      // Glyphs of one shape are read several times as fast.
      ink
    })
    this.space = null
    this.typed = false
  }

  private noteBlank(index: number, code: number, isMade: boolean, char?: TextChar): void {
    const { m, mem } = this.engine
    const isOwn =
      SPACES.includes(code) &&
      (!char || SPACES.includes(m.FPDFText_GetUnicode(this.textPage, index)))
    this.typed ||= isOwn && !isMade
    const last = this.glyphs.at(-1)
    if (last?.look.invisible && !char && isOwn && this.settingOf(index)?.look === last.look) {
      m.FPDFText_GetLooseCharBox(this.textPage, index, this.ptr)
      last.trailing = Math.abs(this.toBaseline[0] * (mem.f32(this.ptr, 2) - mem.f32(this.ptr)))
    }
    if (char?.endsCell) this.space = 'cell'
    else if (code === TAB) this.space = 'tab'
    else if (!this.space || this.space === 'guessed')
      this.space = this.typed && !char ? 'real' : 'guessed'
  }

  /** Null beside the crop box: text there is no part of the page. */
  private placeOf(i: number, index: number, { angle, look }: Setting): Place | null {
    const { textPage, ptr } = this
    const { m, mem } = this.engine
    if (!m.FPDFText_GetCharOrigin(textPage, index, ptr, ptr + 8)) return null
    const span = this.order?.[i].span
    const px = span ? span.origin[0] : mem.f64(ptr)
    const py = span ? span.origin[1] : mem.f64(ptr, 1)
    const { size } = look
    const { ox, oy, w, h, rot } = this.geo
    const [right, top] = rot % 2 ? [ox + h, oy + w] : [ox + w, oy + h]
    if (px < ox - size || px > right + size || py < oy - size || py > top + size) return null
    if (angle !== this.angle) this.toBaseline = baselineMatrix(this.geo, (this.angle = angle))
    const [a, b, c, d, e, f] = this.toBaseline
    const x = a * px + c * py + e
    const base = b * px + d * py + f
    if (span && span === this.order?.[i - 1]?.span) {
      // The first character of an ActualText stands for its whole place.
      const before = this.glyphs.at(-1)
      return { x: before ? before.x + before.w : x, w: 0, base }
    }
    if (span) mem.setF32(ptr, [span.cell.left, span.cell.top, span.cell.right, span.cell.bottom])
    else m.FPDFText_GetLooseCharBox(textPage, index, ptr)
    const start = a * mem.f32(ptr) + c * mem.f32(ptr, 1)
    const end = a * mem.f32(ptr, 2) + c * mem.f32(ptr, 3)
    return { x, w: Math.max(0, Math.max(start, end) + e - x), base }
  }

  /** Whether a digit is raised by its font alone. */
  private isRaised(index: number, { w, base }: Place): boolean {
    const last = this.glyphs.at(-1)
    if (!last || this.space) return false
    const riseOf = (index: number) => () => base - (this.inkOf(index)?.bottom ?? Number.NaN)
    const before = this.order ? this.order[last.at].index : last.at
    return isOwnMark(
      { w, rise: riseOf(index), height: () => this.heightOf(index) },
      { text: last.text, w: last.w, rise: riseOf(before) }
    )
  }

  /** The ink of a sign that may be higher than its line. */
  private highInk(index: number, text: string, base: number, { highSigns, look }: Setting) {
    if (highSigns === 'none' || (highSigns === 'some' && !mayBeHigh(text))) return undefined
    const ink = this.inkOf(index)
    return ink && (highSigns === 'all' || isHigh(ink, base, look.size)) ? ink : undefined
  }

  private inkOf(index: number): Glyph['ink'] {
    const ink = charBox(this.engine, this.textPage, index)
    if (!ink || ink.isCell) return undefined
    const [, b, , d, , f] = this.toBaseline
    const ends = [b * ink.left + d * ink.bottom, b * ink.right + d * ink.top]
    return { top: Math.min(...ends) + f, bottom: Math.max(...ends) + f }
  }

  private heightOf(index: number): number {
    const { m, mem } = this.engine
    m.FPDFText_GetLooseCharBox(this.textPage, index, this.ptr)
    const [left, top, right, bottom] = [0, 1, 2, 3].map(at => mem.f32(this.ptr, at))
    const [, b, , d] = this.toBaseline
    return Math.abs(b * (right - left)) + Math.abs(d * (top - bottom))
  }
}

/** In ems: signs that are higher than this, or centred so much beside the middle of a line, are no letters. */
const [HIGHEST, OFF_LINE] = [1.25, 0.2]

const isHigh = ({ top, bottom }: NonNullable<Glyph['ink']>, base: number, size: number) =>
  bottom - top > HIGHEST * size ||
  Math.abs((top + bottom) / 2 + AXIS * size - base) > OFF_LINE * size

function textOf(code: number): string {
  const text = String.fromCodePoint(code)
  if (code < 0xad) return text
  if (text === LINE_END_HYPHEN || text === '\u00ad') return '-'
  // Ligatures and Arabic presentation forms can be neither searched nor edited.
  return /[\ufb00-\ufdff\ufe70-\ufefc]/.test(text) ? text.normalize('NFKC') : text
}

interface Setting {
  object: number
  angle: number
  look: Look
  highSigns: ReturnType<typeof highSignsOf>
}

/** Reads a character's look and direction, once for each text object. */
function settingReader(engine: PdfEngine, textPage: number, geo: PageGeometry, ptr: number) {
  const { m, mem } = engine
  const fonts = new Map<number, ReturnType<typeof readFont>>()
  const looks = new Map<string, Pick<Setting, 'look' | 'highSigns'>>()
  let known: Setting | undefined
  return (index: number) => {
    const object = m.FPDFText_GetTextObject(textPage, index)
    if (!object) return null
    if (object === known?.object) return known
    m.FPDFText_GetMatrix(textPage, index, ptr)
    const [a, b, c, d] = [0, 1, 2, 3].map(k => mem.f32(ptr, k))
    const [x, y] = readingDirection(engine, object, [a, b, c, d, 0, 0])
    const nominal = m.FPDFText_GetFontSize(textPage, index)
    const height = Math.abs((nominal * (a * d - b * c)) / (Math.hypot(a, b) || 1))
    const size = Math.max(0.1, Math.round(height * 10) / 10)
    const exact = geo.rot * 90 - (Math.atan2(y, x) * 180) / Math.PI + (nominal < 0 ? 180 : 0)
    const quarter = Math.round(exact / 90) * 90
    const angle =
      ((Math.abs(exact - quarter) < SKEW_DEGREES ? quarter : Math.round(exact)) + 360) % 360
    const isFilled = m.FPDFText_GetFillColor(textPage, index, ptr, ptr + 4, ptr + 8, ptr + 12)
    const rgb = [0, 1, 2].map(k => mem.u32(ptr, k))
    const color = isFilled && Math.max(...rgb) > NEAR_BLACK ? hexColor(rgb).slice(1) : ''
    const handle = m.FPDFTextObj_GetFont(object)
    const invisible = m.FPDFTextObj_GetTextRenderMode(object) === INVISIBLE
    // Each word over a scan is stretched to its ink, which says nothing about the letters.
    const stretch = invisible
      ? 100
      : Math.round((100 * Math.abs(nominal) * Math.hypot(a, b)) / (height || 1))
    const key = `${handle} ${size} ${stretch} ${color} ${invisible}`
    if (!fonts.has(handle)) fonts.set(handle, readFont(engine, handle))
    if (!looks.has(key)) {
      const { font = '', mono, serif, bold = false, italic = false } = fonts.get(handle)!
      // The font of a recognised scan's words has a fixed pitch only because it has no shapes.
      const generic = invisible ? 'serif' : mono ? 'mono' : serif ? 'serif' : 'sans'
      const look: Look = {
        font,
        generic,
        size,
        b: bold,
        i: italic,
        color,
        invisible,
        ...(stretch !== 100 && { stretch })
      }
      looks.set(key, { look, highSigns: highSignsOf(font) })
    }
    const { look, highSigns } = looks.get(key)!
    return (known = { object, angle, look, highSigns })
  }
}

/** In ems: by so much less an "i" differs from an "m" in a font of a fixed pitch, whatever its name says. */
const SAME_ADVANCE = 0.02

function markFixedPitch(glyphs: Glyph[]): void {
  const [narrow, wide] = [new Map<Look, number>(), new Map<Look, number>()]
  for (const { text, look, w } of glyphs)
    if (look.generic !== 'mono' && !look.invisible)
      if ('iljt'.includes(text)) narrow.set(look, w)
      else if ('mwMW'.includes(text)) wide.set(look, w)
  for (const [look, w] of wide)
    if (Math.abs(w - (narrow.get(look) ?? 0)) < SAME_ADVANCE * look.size) look.generic = 'mono'
}

/** In ems: no space between two words is so wide. */
const WIDEST_SPACE = 0.9
const SIGNS = new RegExp(`^(?:[-−–(]{1,2}|[-−–(]{0,2}${CURRENCY})$`, 'u')
const STROKES = /^[-−–]$/
const LONGEST_SIGNS = 6

/**
 * A sheet's format for accounts fills the room between a minus and its amount with blanks, all in one text object. Where
 * objects draw several cells, they tell nothing.
 */
function markFills(glyphs: Glyph[]): void {
  const filled: Glyph[] = []
  const starts: Glyph[] = []
  /** What the text object begins with. */
  let [text, start] = ['', 0]
  for (const [i, glyph] of glyphs.entries()) {
    const last = glyphs[i - 1]
    // Behind a stroke for none, another begins the next cell.
    const isNext = glyph.typed && STROKES.test(text) && STROKES.test(glyph.text)
    if (glyph.object !== last?.object || isNext) [text, start] = ['', i]
    else if (glyph.typed && SIGNS.test(text)) {
      filled.push(glyph)
      // A figure may reach up to the sign of the next cell.
      if (!glyphs[start].space && /\d/.test(glyph.text)) starts.push(glyphs[start])
    } else if (
      glyph.x - last.x - last.w > WIDEST_SPACE * glyph.look.size &&
      glyph.base === last.base
    )
      return
    if (text.length < LONGEST_SIGNS) text += glyph.text
  }
  for (const glyph of filled) glyph.isFilled = true
  for (const glyph of starts) glyph.space = 'cell'
}

/** A Type 3 font has a scale of its own, so its nominal size may say nothing: its advances tell. */
function mendSizes(glyphs: Glyph[]): void {
  const widths = new Map<Look, { sum: number; count: number }>()
  for (const { look, w } of glyphs) {
    if (look.font && look.size > 1) continue
    const tally = widths.get(look) ?? { sum: 0, count: 0 }
    widths.set(look, { sum: tally.sum + w, count: tally.count + 1 })
  }
  for (const [look, { sum, count }] of widths) {
    const guess = Math.round((2 * sum) / count)
    if (guess && (guess > 3 * look.size || guess < look.size / 3)) look.size = guess
  }
}

/**
 * Turns three or more ideographs that stand close below each other into a line that runs down. On a page with
 * such a line two are enough.
 */
function markVertical(glyphs: Glyph[]): void {
  const isBelow = (above: Glyph, glyph?: Glyph) => {
    if (!glyph || glyph.angle || above.angle) return false
    const { size } = above.look
    const step = glyph.base - above.base
    return Math.abs(glyph.x - above.x) < 0.7 * size && step > 0.3 * size && step < 1.7 * size
  }
  const columns: Glyph[][] = []
  for (let from = 0, to = 1; from < glyphs.length; from = to++) {
    while (isBelow(glyphs[to - 1], glyphs[to])) to++
    if (to - from < 2) continue
    const column = glyphs.slice(from, to)
    if (2 * column.filter(({ text }) => isCjk(text)).length >= column.length) columns.push(column)
  }
  if (!columns.some(column => column.length > 2)) return
  for (const column of columns) {
    const base = -(column[0].x + 0.2 * column[0].look.size)
    for (const glyph of column) {
      const { size } = glyph.look
      Object.assign(glyph, { x: glyph.base - 0.8 * size, w: size, base, angle: 90, vertical: true })
    }
  }
}
