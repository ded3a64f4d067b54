// How much of a page's text can't be told: its glyphs have no character, or none that says anything, so neither a
// search nor a redaction by words finds what people read there. Symbols, bullets and formulas aren't lost words.
import { groupBy } from '../../common/group-by'
import type { PdfEngine } from '../pdf-engine'
import { PDFIUM_HYPHEN } from '../pdfium'
import { charOf, isSpelt } from './bitmap-letters'
import { glyphLetters, type TextPage } from './glyph-letters'
import { PRIVATE_LETTERS } from './glyph-names'

const SPACE = 32
/** Without the parts of large brackets and of arrows, which have the end of it. */
const PRIVATE_USE = /[\ue000-\uf8e4\ufffd]/
/** So many glyphs in a row without a character are a word; formulas have fewer. */
const LEAST_IN_WORD = 3
/** Fonts with higher codes have thousands of glyphs. */
const MOST_SIMPLE = 255
/** The character of whatever has none. */
const NOTHING = 0xfffd
/** The pieces of a brace over a formula, in TeX's fonts. */
const BRACE = /^[z{|}]+$/
/** In ems: the stroke that widens Arabic words in justified lines is no higher. */
const MAX_KASHIDA = 0.15

/**
 * Programs that convert a file by way of PostScript number its glyphs "a1", "a2" …, which are the names of dingbats, and so
 * tell "✁✂✄" for any words.
 */
const SYMBOL = /[\u2600-\u27bf]/
const SYMBOL_WORDS = /[\u2600-\u27bf]{3,}/g
/** So many different ones in words are no stars of a review. */
const LEAST_SYMBOLS = 8

const isInSymbols = (text: string) =>
  new Set(text.match(SYMBOL_WORDS)?.join('')).size >= LEAST_SYMBOLS

/** Letters of scripts that formulas don't use. */
const FAR_LETTER = /(?![\p{sc=Latin}\p{sc=Greek}\p{sc=Zinh}\p{sc=Zyyy}])[\p{L}\p{M}]/u
/** Quick to look for, and missing in most Latin texts. */
const MAY_BE_FAR = /[\u0530-\u1dff\u2c00-\udfff\uf900-\uffef]/
const FAR_LETTERS = new RegExp(FAR_LETTER, 'gu')

/** Scripts whose letters stand in one word. Latin, Greek and Cyrillic ones stand beside any others. */
const FAMILIES = [
  'Han}\\p{scx=Hira}\\p{scx=Kana}\\p{scx=Hang}\\p{scx=Bopo',
  ...'Arab Armn Beng Cans Cher Deva Ethi Geor Gujr Guru Hebr Khmr Knda Laoo Mlym Mong'.split(' '),
  ...'Mymr Ogam Orya Runr Sinh Syrc Taml Telu Thaa Thai Tibt Yiii'.split(' ')
].map(script => new RegExp(`[\\p{scx=${script}}]`, 'u'))

interface Glyph {
  index: number
  font: number
  code: number
  /** Nothing tells its character. */
  isLost: boolean
  /** It has ink, but reads as a blank, or as what PDFium guesses. */
  isMisread: boolean
}

const isPrivate = (code: number) =>
  PRIVATE_USE.test(charOf(code)) && !PRIVATE_LETTERS.has(charOf(code))

/** How many characters of the page stand in words and can't be told as letters. `text` is that of the page. */
export function countUnreadable(engine: PdfEngine, page: TextPage, text: string): number {
  const { m } = engine
  const textPage = page.getTextPage()
  const count = m.FPDFText_CountChars(textPage)
  const { letters, unnamed, blanks, guessed } = glyphLetters(engine, page)
  const familyOf = mixedFamilies(text)
  const hasFalseSymbols = isInSymbols(text)
  const hasPrivate = hasFalseSymbols || PRIVATE_USE.test(text)
  if (!unnamed.size && !blanks.size && !guessed.size && !familyOf && !hasPrivate) return 0
  const words: Glyph[][] = [[]]
  for (let index = 0; index < count; index++) {
    const code = letters.get(index)?.codePointAt(0) ?? m.FPDFText_GetUnicode(textPage, index)
    const object = m.FPDFText_GetTextObject(textPage, index)
    const font = object && m.FPDFTextObj_GetFont(object)
    const last = words.at(-1)!
    const isMisread = blanks.has(index) || guessed.has(index)
    if ((code === SPACE && !isMisread) || !font || code === PDFIUM_HYPHEN) {
      if (last.length) words.push([])
      continue
    }
    const isLost =
      unnamed.has(index) ||
      (code !== SPACE && isPrivate(code)) ||
      (hasFalseSymbols && SYMBOL.test(charOf(code)))
    const glyph = { index, font, code, isLost, isMisread }
    if (last.length && last[0].font !== font) words.push([glyph])
    else last.push(glyph)
  }
  const far = text.match(FAR_LETTERS)?.length ?? 0
  const isFar = far > (text.match(/[a-z]/gi)?.length ?? 0)
  const inked = words.filter(word => word.length)
  let sum = 0
  for (const own of groupBy(inked, ([{ font }]) => font).values()) {
    const lost = own.flat().filter(glyph => glyph.isLost)
    const isText = isSpelt(lost.map(({ code }) => code))
    for (const word of own) {
      if (lost.length && !isText) sum += lostIn(engine, textPage, word, isFar)
      const isInWord = word.some(({ code, isMisread }) => !isMisread && /\p{L}/u.test(charOf(code)))
      if (isInWord) sum += word.filter(glyph => glyph.isMisread).length
      if (familyOf) sum += mixedIn(word, familyOf)
    }
  }
  return sum
}

/** Tells the family of a letter's scripts; null where the text has those of one alone. */
function mixedFamilies(text: string): ((letter: string) => number | undefined) | null {
  if (!MAY_BE_FAR.test(text)) return null
  const letters = new Set(text.match(FAR_LETTERS))
  const families = new Map<string, number>()
  for (const letter of letters) {
    const family = FAMILIES.findIndex(scripts => scripts.test(letter))
    if (family >= 0) families.set(letter, family)
  }
  return new Set(families.values()).size > 1 ? letter => families.get(letter) : null
}

/** Scripts that don't belong together stand in one word only where a ToUnicode CMap is false. */
function mixedIn(word: Glyph[], familyOf: (letter: string) => number | undefined): number {
  const families = word.flatMap(({ code, isLost }) =>
    isLost ? [] : (familyOf(charOf(code)) ?? [])
  )
  return new Set(families).size > 1 ? families.length : 0
}

function lostIn(engine: PdfEngine, textPage: number, word: Glyph[], isFar: boolean): number {
  let sum = 0
  const isArabic = word.some(({ code }) => /\p{sc=Arabic}/u.test(charOf(code)))
  for (let from = 0, to = 0; from < word.length; from = to + 1) {
    to = from
    while (word[to]?.isLost) to++
    const lost = word.slice(from, to)
    const mayBeBlank = ({ code }: Glyph) => !code || isArabic
    const text = lost.map(({ code }) => charOf(code)).join('')
    const isWord =
      lost.length >= LEAST_IN_WORD && !isRow(engine, textPage, lost) && !BRACE.test(text)
    const isBesideLetter = [word[from - 1], word[to]].some(
      glyph => glyph && FAR_LETTER.test(charOf(glyph.code))
    )
    // In Chinese or Japanese, one glyph of a large font is a word.
    const isIdeograph = isFar && lost.some(({ code }) => code > MOST_SIMPLE && !isPrivate(code))
    if (isWord || isIdeograph || (to > from && isBesideLetter))
      sum += lost.filter(glyph => !mayBeBlank(glyph) || hasInk(engine, textPage, glyph)).length
  }
  return sum
}

/** Stars, or the dots of a leader. */
function isRow({ m, mem }: PdfEngine, textPage: number, glyphs: Glyph[]): boolean {
  const shapes = glyphs.slice(1, -1).map(({ index, code }) => {
    if (code !== NOTHING) return String(code)
    return mem.with(32, ptr => {
      m.FPDFText_GetCharBox(textPage, index, ptr, ptr + 8, ptr + 16, ptr + 24)
      const [left, right, bottom, top] = [0, 1, 2, 3].map(i => mem.f64(ptr, i))
      return `${(right - left).toFixed(1)} ${(top - bottom).toFixed(1)}`
    })
  })
  return new Set(shapes).size < 2
}

function hasInk({ m, mem }: PdfEngine, textPage: number, { index }: Glyph): boolean {
  return mem.with(32, ptr => {
    if (!m.FPDFText_GetCharBox(textPage, index, ptr, ptr + 8, ptr + 16, ptr + 24)) return false
    return mem.f64(ptr, 3) - mem.f64(ptr, 2) > MAX_KASHIDA * m.FPDFText_GetFontSize(textPage, index)
  })
}
