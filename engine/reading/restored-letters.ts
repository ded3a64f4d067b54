// Letters that PDFium doesn't tell as people know them: with an accent that is a glyph of its own, as TeX sets them,
// with a character of the Private Use Area, or ligatures of bitmap fonts, which have no names.
import type { PdfEngine } from '../pdf-engine'
import { type Bounds, include } from '../polygons'
import { glyphLetters, mayHaveGlyphLetters, type TextPage } from './glyph-letters'
import { PRIVATE_LETTERS, STROKE } from './glyph-names'
import type { RowOrder } from './row-order'
import { lineAngle } from './text-directions'

/** Accents as characters that take room, each with its combining form. */
export const SPACING_ACCENTS = new Map(
  Object.entries({
    '`': '\u0300',
    '´': '\u0301',
    ˆ: '\u0302',
    '^': '\u0302',
    '˜': '\u0303',
    '~': '\u0303',
    '¯': '\u0304',
    '˘': '\u0306',
    '˙': '\u0307',
    '¨': '\u0308',
    '˚': '\u030a',
    '˝': '\u030b',
    ˇ: '\u030c',
    '¸': '\u0327',
    '˛': '\u0328'
  })
)
const isBelow = (mark: string) => mark === '\u0327' || mark === '\u0328'
export const accentOf = (text: string) => (text === STROKE ? STROKE : SPACING_ACCENTS.get(text))
export const withStroke = (text: string) =>
  text.replace(/[lL]\u0335/, letters => (letters[0] === 'l' ? 'ł' : 'Ł'))

/** In bitmap fonts of TeX's oldest encoding, these are accents. */
const TEX_ACCENTS = new Map([
  ['_', '˙'],
  ['}', '˝']
])

const MAY_BE_NEEDED = /[`´ˆ˜¯˘˙¨˚˝ˇ¸˛^~\uf643-\uf64c\uf6be-\uf7ff]|[^\P{Cc}\t\r\n]/u

/** Whether a character is a blank, a figure or an unmarked letter, as nearly all are. */
const isPlain = (code: number) =>
  code === 0x20 ||
  (code >= 0x30 && code <= 0x39) ||
  (code >= 0x41 && code <= 0x5a) ||
  (code >= 0x61 && code <= 0x7a)

/** How far the middle of an accent may lie beside its letter, and in parts of the letters' height, a space is wider. */
const REACH = 0.1
const LEAST_SPACE = 0.15
const SAME_LINE = 0.3
/** Above an accent there may be another. */
const WIDEST_GAP = 0.8
/** So many characters that PDFium made up may stand between a letter and its accent. */
const MOST_BETWEEN = 5

interface Letter {
  text: string
  /** Around the accents that have been joined to it. */
  accents?: Bounds
}

export interface RestoredLetters {
  /** By their indices in PDFium's text page. */
  letters: Map<number, Letter>
  /** What is to stand in the place of accents, and of spaces that PDFium has put around them. */
  spaces: RowOrder['spaces']
}

/** Ink along and across the baseline. */
interface Ink {
  left: number
  right: number
  bottom: number
  top: number
  base: number
  angle: number
  box: Bounds
  /** The extent of its cell. */
  start: number
  end: number
}

/** Null where there are none. `all` is the page's text. */
export function restoredLetters(
  engine: PdfEngine,
  page: TextPage,
  all: string
): RestoredLetters | null {
  const letters: RestoredLetters['letters'] = new Map()
  if (mayHaveGlyphLetters(engine, page.getTextPage(), all))
    for (const [i, text] of glyphLetters(engine, page).letters) letters.set(i, { text })
  if (!letters.size && !MAY_BE_NEEDED.test(all)) return null
  const { m } = engine
  const textPage = page.getTextPage()
  const count = m.FPDFText_CountChars(textPage)
  const spaces: RestoredLetters['spaces'] = new Map()
  const accents = new Map<number, string>()
  const isBitmap = bitmapFonts(engine, textPage)
  const isMade = (i: number) => m.FPDFText_IsGenerated(textPage, i) === 1
  const charAt = (i: number) => String.fromCodePoint(m.FPDFText_GetUnicode(textPage, i) % 0x110000)
  for (let i = 0; i < count; i++) {
    const told = letters.get(i)?.text
    if (told === undefined && isPlain(m.FPDFText_GetUnicode(textPage, i))) continue
    const char = told ?? charAt(i)
    const isNeeded = MAY_BE_NEEDED.test(char) || char === STROKE || TEX_ACCENTS.has(char)
    if (!isNeeded) continue
    const known = PRIVATE_LETTERS.get(char)
    if (known) letters.set(i, { text: known })
    const isTex = told === undefined && TEX_ACCENTS.has(char) && isBitmap(i)
    const accent = accentOf(isTex ? TEX_ACCENTS.get(char)! : char)
    if (accent) accents.set(i, accent)
  }
  const textAt = (i: number) => letters.get(i)?.text ?? charAt(i)
  const inks = new Map<number, Ink | null>()
  const letterInk = (i: number) => {
    let ink = inks.get(i)
    if (ink === undefined) {
      ink = /^\p{L}/u.test(textAt(i)) ? inkOf(engine, textPage, i) : null
      inks.set(i, ink)
    }
    return ink
  }
  /** The accents of each letter, the nearest first. */
  const joined = new Map<number, { mark: string; ink: Ink; distance: number }[]>()
  for (const [i, mark] of accents) {
    const ink = inkOf(engine, textPage, i)
    const distanceTo = (at: number) => {
      const letter = letterInk(at)
      return letter && distanceOf(ink, letter, mark)
    }
    const near = [1, -1].map(step => {
      let at = i + step
      for (let passed = 0; passed < MOST_BETWEEN && (accents.has(at) || isMade(at)); passed++)
        at += step
      return at
    })
    const within = (all: Iterable<number>) =>
      Array.from(all).flatMap(at => {
        const distance = at >= 0 && at < count ? distanceTo(at) : null
        return distance ? [{ at, ...distance }] : []
      })
    let found = within(near)
    // PDFium moves an accent that stands higher than its line behind it. In code, a grave is mostly a sign.
    const isSign = (char: string) =>
      /[~^]/.test(char) ||
      (char === '`' && ![i - 1, i + 1].every(at => accents.has(at) || isMade(at)))
    if (!found.length && !isSign(charAt(i))) found = within(Array(count).keys())
    if (!found.length) continue
    const { at, across } = found.reduce((a, b) => (b.along < a.along ? b : a))
    const own = joined.get(at) ?? []
    // Text that is drawn twice to look bold has its accents twice.
    if (!own.some(other => other.mark === mark)) own.push({ mark, ink, distance: across })
    joined.set(at, own)
    spaces.set(i, '')
  }
  for (const [i, own] of joined) {
    const box = { ...own[0].ink.box }
    for (const { ink } of own) {
      include(box, ink.box.left, ink.box.bottom)
      include(box, ink.box.right, ink.box.top)
    }
    const marks = own.sort((a, b) => a.distance - b.distance).map(({ mark }) => mark)
    const bare = textAt(i).replace('ı', 'i').replace('ȷ', 'j')
    letters.set(i, { text: withStroke(bare + marks.join('')).normalize('NFC'), accents: box })
  }
  for (const i of [...spaces.keys()]) mendSpaces(engine, textPage, count, i, spaces)
  return letters.size ? { letters, spaces } : null
}

/** Tells whether a character is drawn by a bitmap font, which has no names for its glyphs. */
function bitmapFonts({ m, mem }: PdfEngine, textPage: number): (index: number) => boolean {
  const known = new Map<number, boolean>()
  return index => {
    const object = m.FPDFText_GetTextObject(textPage, index)
    if (!object || m.FPDFText_HasUnicodeMapError(textPage, index) !== 1) return false
    const font = m.FPDFTextObj_GetFont(object)
    let isBitmap = known.get(font)
    if (isBitmap === undefined) {
      isBitmap = !mem.readUtf8((ptr, size) => m.FPDFFont_GetBaseFontName(font, ptr, size))
      known.set(font, isBitmap)
    }
    return isBitmap
  }
}

function inkOf(engine: PdfEngine, textPage: number, index: number): Ink {
  const { m, mem } = engine
  // PDFium measures this angle clockwise.
  const angle = lineAngle(engine, textPage, index)
  const [cos, sin] = [Math.cos(angle), -Math.sin(angle)]
  return mem.with(32, ptr => {
    m.FPDFText_GetCharBox(textPage, index, ptr, ptr + 8, ptr + 16, ptr + 24)
    const [left, right, bottom, top] = [0, 1, 2, 3].map(i => mem.f64(ptr, i))
    m.FPDFText_GetCharOrigin(textPage, index, ptr, ptr + 8)
    const base = mem.f64(ptr, 1) * cos - mem.f64(ptr) * sin
    const along = [left * cos + bottom * sin, right * cos + top * sin]
    const across = [bottom * cos - left * sin, top * cos - right * sin]
    m.FPDFText_GetLooseCharBox(textPage, index, ptr)
    const cell = [0, 2].map(i => mem.f32(ptr, i) * cos + mem.f32(ptr, i + 1) * sin)
    return {
      left: Math.min(...along),
      right: Math.max(...along),
      bottom: Math.min(...across),
      top: Math.max(...across),
      base,
      angle,
      box: { left, bottom, right, top },
      start: Math.min(...cell),
      end: Math.max(...cell)
    }
  })
}

/** How far an accent's middle lies from that of a letter; null where it doesn't stand on it. */
function distanceOf(accent: Ink, letter: Ink, mark: string) {
  const height = letter.top - letter.bottom
  const middle = (accent.left + accent.right) / 2
  const reach = REACH * height
  if (
    accent.angle !== letter.angle ||
    middle < letter.left - reach ||
    middle > letter.right + reach
  )
    return null
  if (Math.abs(accent.base - letter.base) > height) return null
  const across = (accent.bottom + accent.top - letter.bottom - letter.top) / 2
  const isUnder = isBelow(mark)
  const isThrough = accent.bottom > letter.bottom && accent.top < letter.top
  if (mark === STROKE && !isThrough) return null
  const gap = isUnder ? letter.bottom - accent.top : accent.bottom - letter.top
  const isOff = gap > WIDEST_GAP * height || gap < -SAME_LINE * height
  if (mark !== STROKE && (isOff || (isUnder ? across > 0 : across < 0))) return null
  return { along: Math.abs(middle - (letter.left + letter.right) / 2), across: Math.abs(across) }
}

/** PDFium sees spaces and line ends around an accent that stands higher than its line. */
function mendSpaces(
  engine: PdfEngine,
  textPage: number,
  count: number,
  accent: number,
  spaces: RowOrder['spaces']
): void {
  const { m } = engine
  const isBetween = (i: number) => spaces.has(i) || m.FPDFText_IsGenerated(textPage, i) === 1
  let [from, to] = [accent, accent]
  while (from > 0 && isBetween(from - 1)) from--
  while (to < count - 1 && isBetween(to + 1)) to++
  const made = Array.from({ length: to - from + 1 }, (_, i) => from + i).filter(i => !spaces.has(i))
  if (!made.length || !from || to === count - 1) return
  const [before, after] = [from - 1, to + 1].map(i => inkOf(engine, textPage, i))
  const height = Math.max(before.top - before.bottom, after.top - after.bottom)
  const isOnLine = Math.abs(before.base - after.base) < SAME_LINE * height
  if (isOnLine && after.right > before.left) {
    const isApart = after.start - before.end > LEAST_SPACE * height
    for (const [n, i] of made.entries()) spaces.set(i, isApart && !n ? ' ' : '')
    return
  }
  // One line end is enough.
  const isReturn = (i: number) => m.FPDFText_GetUnicode(textPage, i) === 13
  const end = made.find(isReturn) ?? made[0]
  for (const i of made) if (i !== end && i !== end + 1) spaces.set(i, '')
}
