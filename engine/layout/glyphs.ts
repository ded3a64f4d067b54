// A page's characters in logical order, each with its place on its baseline and its look.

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
  /** The width of the space behind it, if it is the last letter of an invisible word that ends with one. */
  trailing?: number
  /** Where the ink of a formula's sign begins and ends, which may be higher than its line. */
  ink?: { top: number; bottom: number }
}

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
 * its characters are counted as they show. Numbers are read one by one: pages have thousands.
 */
export function readGlyphs(
  engine: PdfEngine,
  page: Pick<LoadedPage, 'docPtr' | 'pageIdx' | 'pagePtr' | 'getTextPage'>,
  geo: PageGeometry,
  unseen: ReadonlySet<number> = new Set(),
  tags: ReadonlyMap<number, TextTag> = new Map(),
  shownRot = geo.rot
): Glyph[] {
  const { m, mem } = engine
  const textPage = page.getTextPage()
  const order = readingOrder(engine, page, shownRot)
  const count = order?.length ?? (textPage ? m.FPDFText_CountChars(textPage) : 0)
  const glyphs: Glyph[] = []
  const { ox, oy } = geo
  const [right, top] = geo.rot % 2 ? [ox + geo.h, oy + geo.w] : [ox + geo.w, oy + geo.h]
  let direction: number | undefined
  let [a, b, c, d, e, f] = [0, 0, 0, 0, 0, 0]
  mem.with(32, ptr => {
    const settingOf = settingReader(engine, textPage, geo, ptr)
    let space: Glyph['space'] = null
    let typed = false
    const inkOf = (index: number) => {
      const ink = charBox(engine, textPage, index)
      if (!ink || ink.isCell) return undefined
      const ends = [b * ink.left + d * ink.bottom, b * ink.right + d * ink.top]
      return { top: Math.min(...ends) + f, bottom: Math.max(...ends) + f }
    }
    const riseOf = (index: number, base: number) => () =>
      base - (inkOf(index)?.bottom ?? Number.NaN)
    const heightOf = (index: number) => {
      m.FPDFText_GetLooseCharBox(textPage, index, ptr)
      const [left, top, right, bottom] = [0, 1, 2, 3].map(at => mem.f32(ptr, at))
      return Math.abs(b * (right - left)) + Math.abs(d * (top - bottom))
    }
    for (let i = 0; i < count; i++) {
      const index = order ? order[i].index : i
      const code = order ? order[i].text.codePointAt(0)! : m.FPDFText_GetUnicode(textPage, index)
      const isHyphen = code === PDFIUM_HYPHEN && m.FPDFText_IsHyphen(textPage, index) === 1
      const isControl = code < 32 || (code >= 0x7f && code < 0xa0) || code > 0x10ffff
      const isBlank = !isHyphen && (isControl || SPACES.includes(code))
      const isMade = isBlank && m.FPDFText_IsGenerated(textPage, index) === 1
      const isBracket = isBlank && code <= 32 && !isMade && settingOf(index)?.highSigns === 'all'
      if (isBlank && !isBracket) {
        const isOwn =
          !isControl && (!order || SPACES.includes(m.FPDFText_GetUnicode(textPage, index)))
        typed ||= isOwn && !isMade
        const last = glyphs.at(-1)
        if (last?.look.invisible && !order && isOwn && settingOf(index)?.look === last.look) {
          m.FPDFText_GetLooseCharBox(textPage, index, ptr)
          last.trailing = Math.abs(a * (mem.f32(ptr, 2) - mem.f32(ptr)))
        }
        const isReal = typed && !order
        if (order?.[i].endsCell) space = 'cell'
        else if (code === TAB) space = 'tab'
        else if (!space || space === 'guessed') space = isReal ? 'real' : 'guessed'
        continue
      }
      const setting = unseen.has(index) ? null : settingOf(index)
      if (!setting || !m.FPDFText_GetCharOrigin(textPage, index, ptr, ptr + 8)) continue
      const { look, angle, object, highSigns } = setting
      const { size } = look
      const span = order?.[i].span
      const px = span ? span.origin[0] : mem.f64(ptr)
      const py = span ? span.origin[1] : mem.f64(ptr, 1)
      // Text beside the crop box is no part of the page.
      if (px < ox - size || px > right + size || py < oy - size || py > top + size) continue
      if (angle !== direction) [a, b, c, d, e, f] = baselineMatrix(geo, (direction = angle))
      const base = b * px + d * py + f
      let x = a * px + c * py + e
      let w = 0
      if (span && span === order[i - 1]?.span) {
        // The first character of an ActualText stands for its whole place.
        const before = glyphs.at(-1)
        if (before) x = before.x + before.w
      } else {
        if (span)
          mem.setF32(ptr, [span.cell.left, span.cell.top, span.cell.right, span.cell.bottom])
        else m.FPDFText_GetLooseCharBox(textPage, index, ptr)
        const one = a * mem.f32(ptr) + c * mem.f32(ptr, 1)
        const other = a * mem.f32(ptr, 2) + c * mem.f32(ptr, 3)
        w = Math.max(0, Math.max(one, other) + e - x)
      }
      const last = glyphs.at(-1)
      const isRaised =
        !!last &&
        !space &&
        code >= 0x30 &&
        code <= 0x39 &&
        isOwnMark(
          { w, rise: riseOf(index, base), height: () => heightOf(index) },
          {
            text: last.text,
            w: last.w,
            rise: riseOf(order ? order[last.at].index : last.at, base)
          }
        )
      const tag = tags.get(object)
      const text = isBracket ? BRACKETS[code % 2]! : textOf(code)
      const hasInk = highSigns === 'all' || (highSigns === 'some' && mayBeHigh(text))
      const sign = hasInk ? inkOf(index) : undefined
      const isOwn = sign && (highSigns === 'all' || isHigh(sign, base, size))
      const ink = isOwn ? sign : undefined
      const glyph: Glyph = {
        text: isHyphen ? '-' : isRaised ? asSuperscript(text) : text,
        x,
        w,
        // TeX hangs its high signs from the line.
        base: ink ? (ink.top + ink.bottom) / 2 + AXIS * size : base,
        angle,
        look,
        tag,
        at: i,
        space,
        typed,
        // Glyphs of one shape are read several times as fast.
        ink
      }
      glyphs.push(glyph)
      space = null
      typed = false
    }
  })
  mendSizes(glyphs)
  markFixedPitch(glyphs)
  markVertical(glyphs)
  return glyphs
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
