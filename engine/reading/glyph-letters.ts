// Letters that PDFium can't tell, or tells falsely: ligatures whose glyph names it doesn't know, and glyphs with ink
// that a false ToUnicode CMap turns into a space or a control character. Mostly the font itself names them.
import type { LoadedPage } from '../content/loaded-page'
import type { PdfEngine } from '../pdf-engine'
import { PDFIUM_HYPHEN } from '../pdfium'
import type { Bounds } from '../polygons'
import { INVISIBLE } from '../text/text-layer'
import { bitmapLetters, charOf, isSpelt, wordsOf } from './bitmap-letters'
import { PRIVATE_LETTERS, STROKE } from './glyph-names'
import { type FontLetters, hasBareFont, pageFonts, sorted, withoutTag } from './page-fonts'
import { strokedBeginnings } from './stroked-letters'

/** TeX's fonts for the euro sign have it in the place of an "e". */
const EURO_FONT = /^(?:TeX-)?[fg]ey[mb][rol]\d+$/
const SMALL_E = 101
const SPACE = 32
const NO_BREAK_SPACE = 160
const [SMALL_L, LARGE_L] = [108, 76]
/** The flag of a font that isn't Latin, or has an encoding of its own. */
const SYMBOLIC = 4
/** Between them are the letters with accents. */
const [FIRST_ACCENTED, LAST_ACCENTED] = [0xc0, 0x17f]
const SOME_BLANKS = 40
/** Dashes are thicker. */
const NO_WIDTH = 0.01
/** In ems. */
const [SAME_PLACE, STROKE_REACH] = [0.0005, 0.1]
/** Some tables have the letters of ligatures with the low byte first, which makes ideographs of them. */
const SWAPPED = new Set(Array.from('fijlt', char => char.charCodeAt(0) << 8))
const isPrivate = (code: number) => (code >= 0xe000 && code < 0xf900) || code === 0xfffd
/** In points: smaller ink can't be read. */
const LEAST_INK = 0.2
/** Spaces may have boxes that are mere lines. */
const LEAST_ASPECT = 0.06
export type TextPage = Pick<LoadedPage, 'docPtr' | 'pageIdx' | 'getTextPage'>

/**
 * What stands before a character is asked last: nearly none of them gets so far. An accented letter at a figure may be
 * its minus.
 */
const MAY_BE_UNTOLD =
  /[À-ſ](?= ?[\dC])(?<!\p{L}.)|[^\P{Cc}\t\r\n]|\r(?!\n)|\n(?<!\r\n)|h(?<!\p{L}h)(?:\p{Lu}|[∗*]?\p{L}+i(?!\p{L}))|e(?<=\d(?:[.,]\d\d\s?)?e)(?!\p{L})|e(?<![\p{L}\d]e)(?:\d|\s\d+[.,]\d)/u

/**
 * Whether `glyphLetters` may tell some: it looks at each glyph. `all` is the page's text. Ligatures mostly have codes of
 * control characters, and the angle brackets of TeX's fonts those of "h" and "i".
 */
export const mayHaveGlyphLetters = (engine: PdfEngine, textPage: number, all: string): boolean =>
  MAY_BE_UNTOLD.test(all) ||
  all.length < engine.m.FPDFText_CountChars(textPage) ||
  engine.mem.with(32, ptr => hasUntold(engine, textPage, all, ptr)) ||
  hasInkInBlanks(engine, textPage, all)

/** Whether something but a plain letter has no character. Asked of each blank of a document. */
function hasUntold(engine: PdfEngine, textPage: number, all: string, ptr: number): boolean {
  for (let at = 0; at < all.length; at++) {
    const code = all.charCodeAt(at)
    if ((code > SPACE && code < 127) || code === 10 || code === 13) continue
    if (engine.m.FPDFText_HasUnicodeMapError(textPage, at) === 1) return true
    const next = all.charCodeAt(at + 1)
    if (code === SPACE) {
      const isL = next === SMALL_L || next === LARGE_L
      if (isL && mayHaveStroke(engine, textPage, at + 1, ptr)) return true
    } else if (isPrivate(code) || (SWAPPED.has(code) && SWAPPED.has(next))) return true
  }
  return false
}

/**
 * TeX's oldest fonts have the stroke of an "ł" in the place of the space, so PDFium drops it behind another one. Then that
 * doesn't end where the letter begins.
 */
function mayHaveStroke({ m, mem }: PdfEngine, textPage: number, index: number, ptr: number) {
  if (!index || m.FPDFText_IsGenerated(textPage, index - 1) !== 1) return false
  const [start, end] = [index, index - 1].map(at => {
    m.FPDFText_GetCharOrigin(textPage, at, ptr, ptr + 8)
    return [mem.f64(ptr), mem.f64(ptr, 1)]
  })
  const distance = Math.hypot(start[0] - end[0], start[1] - end[1])
  const size = m.FPDFText_GetFontSize(textPage, index)
  return distance > SAME_PLACE * size && distance < STROKE_REACH * size
}

/** Looks at the first ones: a letter that reads as one is soon among them. */
function hasInkInBlanks(engine: PdfEngine, textPage: number, all: string): boolean {
  // PDFium has U+FFFE for a character 0, and for hyphens.
  const hasAmong = (blank: string, ptr: number) => {
    let at = -1
    for (let i = 0; i < SOME_BLANKS; i++) {
      at = all.indexOf(blank, at + 1)
      if (at < 0) return false
      const code = engine.m.FPDFText_GetUnicode(textPage, at)
      if ((code === SPACE || !code) && hasInk(engine, textPage, at, ptr)) return true
    }
    return false
  }
  return engine.mem.with(32, ptr => hasAmong(' ', ptr) || hasAmong('\ufffe', ptr))
}

/** In parts of the type size: an accented letter is higher than a sign, and a minus is a bar. */
const [HIGHEST_SIGN, HIGHEST_BAR] = [0.45, 0.15]

/** Which sign a glyph shows that is told as an accented letter: its shape proves that it is none. */
function signOf({ m, mem }: PdfEngine, textPage: number, index: number): string | undefined {
  return mem.with(32, ptr => {
    m.FPDFText_GetCharBox(textPage, index, ptr, ptr + 8, ptr + 16, ptr + 24)
    const size = m.FPDFText_GetFontSize(textPage, index)
    const [width, height] = [mem.f64(ptr, 1) - mem.f64(ptr), mem.f64(ptr, 3) - mem.f64(ptr, 2)]
    if (height <= 0 || height > HIGHEST_SIGN * size) return undefined
    if (height < HIGHEST_BAR * size) return width > 2 * height ? '−' : undefined
    return Math.abs(width - height) < 0.1 * height ? '°' : undefined
  })
}

const SLANTED = 0.02

/** `ptr` has room for four numbers: this is asked of each space of a document. */
function hasInk({ m, mem }: PdfEngine, textPage: number, index: number, ptr: number): boolean {
  m.FPDFText_GetCharBox(textPage, index, ptr, ptr + 8, ptr + 16, ptr + 24)
  const width = mem.f64(ptr, 1) - mem.f64(ptr)
  const height = mem.f64(ptr, 3) - mem.f64(ptr, 2)
  const [short, long] = width < height ? [width, height] : [height, width]
  const isInk = long > LEAST_INK && short > LEAST_ASPECT * long
  if (!isInk || m.FPDFText_IsGenerated(textPage, index) === 1) return false
  // The box around a slanted blank is as high as it is wide.
  if (Math.abs(Math.sin(2 * m.FPDFText_GetCharAngle(textPage, index))) > SLANTED) return false
  // In the fonts of text layers, each glyph is a box that nobody sees.
  return m.FPDFTextObj_GetTextRenderMode(m.FPDFText_GetTextObject(textPage, index)) !== INVISIBLE
}

/** What a character shows that reads as a blank; null for a true one. */
export const inkOfBlank = (engine: PdfEngine, textPage: number, index: number): Bounds | null =>
  engine.mem.with(32, ptr => {
    if (!hasInk(engine, textPage, index, ptr)) return null
    const [left, right, bottom, top] = [0, 1, 2, 3].map(i => engine.mem.f64(ptr, i))
    return { left, right, bottom, top }
  })

/** Whether a character takes room, but shows nothing. */
function isBlank({ m, mem }: PdfEngine, textPage: number, index: number, ptr: number): boolean {
  m.FPDFText_GetCharBox(textPage, index, ptr, ptr + 8, ptr + 16, ptr + 24)
  const [short, long] = [mem.f64(ptr, 1) - mem.f64(ptr), mem.f64(ptr, 3) - mem.f64(ptr, 2)].sort(
    (a, b) => a - b
  )
  if (long > LEAST_INK && short > NO_WIDTH * long) return false
  m.FPDFText_GetLooseCharBox(textPage, index, ptr)
  const [x1, y1, x2, y2] = [0, 1, 2, 3].map(i => mem.f32(ptr, i))
  return Math.max(Math.abs(x2 - x1), Math.abs(y2 - y1)) > LEAST_INK
}

/** Whether a swapped letter shares its glyph with another one. An ideograph never does. */
function isInLigature({ m, mem }: PdfEngine, textPage: number, index: number, ptr: number) {
  const placeOf = (at: number) => {
    m.FPDFText_GetCharOrigin(textPage, at, ptr, ptr + 8)
    return `${mem.f64(ptr)} ${mem.f64(ptr, 1)}`
  }
  const others = [index - 1, index + 1].filter(at =>
    SWAPPED.has(m.FPDFText_GetUnicode(textPage, at))
  )
  return others.some(at => placeOf(at) === placeOf(index))
}

/** By the characters' indices in PDFium's text page. */
export interface GlyphLetters {
  letters: Map<number, string>
  /** Neither PDFium nor the font knows these. PDFium gives their codes. */
  unnamed: Set<number>
  /** They have ink, but read as a blank or a control character. */
  blanks: Set<number>
  /** PDFium guesses these, and nothing in the file tells whether it is right. */
  guessed: Set<number>
  /** What a font shows for a code that PDFium can't tell, also one that isn't on the page. */
  letterIn: (font: number, code: number) => string | undefined
}

export function glyphLetters(engine: PdfEngine, page: TextPage): GlyphLetters {
  const { m, mem } = engine
  const textPage = page.getTextPage()
  const count = m.FPDFText_CountChars(textPage)
  const found: GlyphLetters = {
    letters: new Map(),
    unnamed: new Set(),
    blanks: new Set(),
    guessed: new Set(),
    letterIn: () => undefined
  }
  const { letters, unnamed, blanks, guessed } = found
  const strokes: number[] = []
  const accented: number[] = []
  /** An "l" behind a blank that nobody has typed. */
  const beginnings: number[] = []
  const fontOf = (index: number) => {
    const object = m.FPDFText_GetTextObject(textPage, index)
    return object && m.FPDFTextObj_GetFont(object)
  }
  const names = new Map<number, string>()
  const nameOf = (font: number) => {
    let name = names.get(font)
    if (name === undefined) {
      name = font ? mem.readUtf8((ptr, size) => m.FPDFFont_GetBaseFontName(font, ptr, size)) : ''
      names.set(font, name)
    }
    return name
  }
  mem.with(32, ptr => {
    for (let index = 0; index < count; index++) {
      const code = m.FPDFText_GetUnicode(textPage, index)
      if ((code === SMALL_L || code === LARGE_L) && mayHaveStroke(engine, textPage, index, ptr))
        strokes.push(index)
      else if (code === SMALL_L && index && m.FPDFText_IsGenerated(textPage, index - 1) === 1)
        beginnings.push(index)
      if (code === SMALL_E && EURO_FONT.test(withoutTag(nameOf(fontOf(index)))))
        letters.set(index, '€')
      if (m.FPDFText_HasUnicodeMapError(textPage, index) === 1) {
        unnamed.add(index)
        continue
      }
      if (SWAPPED.has(code) && isInLigature(engine, textPage, index, ptr))
        letters.set(index, charOf(code >> 8))
      const isUnknown = isPrivate(code) && !PRIVATE_LETTERS.has(charOf(code))
      if (isUnknown && isBlank(engine, textPage, index, ptr)) letters.set(index, ' ')
      if ((code > SPACE && code !== NO_BREAK_SPACE) || code === PDFIUM_HYPHEN) {
        if (code >= FIRST_ACCENTED && code <= LAST_ACCENTED) accented.push(index)
        continue
      }
      if (hasInk(engine, textPage, index, ptr)) blanks.add(index)
    }
  })
  const isSymbolic = (font: number) => (m.FPDFFont_GetFlags(font) & SYMBOLIC) !== 0
  const mayBeGuessed =
    Array.from(new Set(accented.map(fontOf))).some(isSymbolic) && hasBareFont(engine, page)
  if (!unnamed.size && !blanks.size && !strokes.length && !mayBeGuessed) return found
  const codeOf = (index: number) => m.FPDFText_GetUnicode(textPage, index)
  const fonts = pageFonts(engine, page)
  /** The codes of each font's unnamed glyphs. */
  const codes = new Map<number, number[]>()
  for (const index of unnamed) {
    const font = fontOf(index)
    if (!codes.has(font)) codes.set(font, [])
    codes.get(font)!.push(codeOf(index))
  }
  const candidates = new Map<number, FontLetters[]>()
  const lettersIn = (font: number) => {
    let own = candidates.get(font)
    if (!own) {
      const name = withoutTag(nameOf(font))
      const used = codes.get(font) ?? []
      own = fonts.filter(font => font.baseName === name && used.every(font.isUnmapped))
      candidates.set(font, own)
    }
    return own
  }
  if (mayBeGuessed)
    for (const index of accented) {
      const own = lettersIn(fontOf(index))
      if (!own.length || !own.every(font => font.isGuessed)) continue
      const sign = signOf(engine, textPage, index)
      if (sign) letters.set(index, sign)
      else guessed.add(index)
    }
  const isBitmap = (font: number) => font !== 0 && !nameOf(font)
  const bitmaps = [...unnamed].filter(index => isBitmap(fontOf(index)))
  const bitmapLetter = bitmapLetters(codes, fonts =>
    wordsOf(
      bitmaps.filter(index => fonts.includes(fontOf(index))),
      codeOf
    )
  )
  // Several fonts of a page may have one name: they are to agree.
  const agreed = (texts: (string | undefined)[]) =>
    new Set(texts).size === 1 ? texts[0] : undefined
  found.letterIn = (font, code) =>
    agreed(lettersIn(font).flatMap(own => own.letterOf(code) ?? [])) ??
    (isBitmap(font) && codes.has(font) ? bitmapLetter(font, code) : undefined)
  const known = new Map<string, string | undefined>()
  const letterOf = (index: number) => {
    const [font, code] = [fontOf(index), codeOf(index)]
    const key = `${font} ${code}`
    if (!known.has(key)) {
      const inBlank = (own: FontLetters) => blankLetters(own, code, isSpelt(codes.get(font) ?? []))
      const text = unnamed.has(index)
        ? found.letterIn(font, code)
        : agreed(lettersIn(font).flatMap(inBlank))
      known.set(key, text)
    }
    return known.get(key)
  }
  for (const index of [...unnamed, ...blanks]) {
    const text = letterOf(index)
    if (text && text === charOf(codeOf(index))) unnamed.delete(index)
    else if (text) letters.set(index, text)
  }
  if (beginnings.length && (strokes.length || [...letters.values()].includes(STROKE))) {
    const isStroked = strokedBeginnings(engine, page)
    const textFrom = (index: number) =>
      Array.from({ length: 20 }, (_, i) => charOf(index + i < count ? codeOf(index + i) : SPACE))
    strokes.push(...beginnings.filter(index => isStroked(textFrom(index).join(''))))
  }
  for (const index of strokes) {
    const font = fontOf(index)
    const hasStroke = ({ letterOf, isUnmapped }: FontLetters) =>
      letterOf(SPACE) === STROKE ||
      (isBitmap(font) && isUnmapped(SPACE) && bitmapLetter(font, SPACE) === STROKE)
    if (lettersIn(font).some(hasStroke)) letters.set(index, codeOf(index) === SMALL_L ? 'ł' : 'Ł')
  }
  const misreadIn = (index: number) => {
    const own = lettersIn(fontOf(index))
    return own.length === 1 && own[0].misread.size ? own[0] : undefined
  }
  if (fonts.some(({ misread }) => misread.size))
    for (const [index, text] of misreadLetters(engine, textPage, count, misreadIn))
      letters.set(index, text)
  for (const index of letters.keys()) {
    unnamed.delete(index)
    blanks.delete(index)
  }
  return found
}

/**
 * What the glyphs of falsely mapped fonts show. PDFium gives all the letters that such a glyph is to stand for, in this
 * or that order, and for those that are left out, their codes.
 */
function misreadLetters(
  { m, mem }: PdfEngine,
  textPage: number,
  count: number,
  fontOf: (index: number) => FontLetters | undefined
): Map<number, string> {
  const letters = new Map<number, string>()
  const placeOf = (index: number) =>
    mem.with(16, ptr => {
      m.FPDFText_GetCharOrigin(textPage, index, ptr, ptr + 8)
      return `${m.FPDFText_GetTextObject(textPage, index)} ${mem.f64(ptr)} ${mem.f64(ptr, 1)}`
    })
  for (let start = 0, end = 0; start < count; start = end) {
    end = start + 1
    const font = m.FPDFText_IsGenerated(textPage, start) === 1 ? undefined : fontOf(start)
    if (!font) continue
    const place = placeOf(start)
    while (end < count && placeOf(end) === place) end++
    const codes = Array.from({ length: end - start }, (_, i) =>
      m.FPDFText_GetUnicode(textPage, start + i)
    )
    const text = font.misread.get(sorted(String.fromCodePoint(...codes)))
    const letter = text ?? (font.isUnmapped(codes[0]) ? font.letterOf(codes[0]) : undefined)
    if (letter) for (let i = start; i < end; i++) letters.set(i, i === start ? letter : '')
  }
  return letters
}

/** What the glyphs may be that read as this character. */
const blankLetters = (font: FontLetters, char: number, isText: boolean) =>
  (font.blanks.get(String.fromCharCode(char)) ?? []).map(code => {
    const isPlain = font.isAscii && isText && code > SPACE && code < 127
    return font.letterOf(code) ?? (isPlain ? String.fromCharCode(code) : undefined)
  })
