// How much of a page's text can't be told: its glyphs have no character, or none that says anything, so neither a
// search nor a redaction by words finds what people read there. Symbols, bullets and formulas aren't lost words.
import { groupBy } from '../../common/group-by'
import type { PdfEngine } from '../pdf-engine'
import { PRIVATE_LETTERS } from './restored-letters'

const SPACE = 32
const PDFIUM_HYPHEN = 2
/** Without the parts of large brackets and of arrows, which have the end of it. */
const PRIVATE_USE = /[\ue000-\uf8e4\ufffd]/
/** So many glyphs in a row without a character are a word; formulas have fewer. */
const LEAST_IN_WORD = 3
/** The part that letters, digits and common signs have in any Latin text, and vowels among its letters. */
const LEAST_PLAIN = 0.6
const [FEWEST_VOWELS, MOST_VOWELS] = [0.2, 0.65]
/** Fewer letters may have any vowels. */
const LEAST_LETTERS = 12
/** Where TeX's fonts have neither letters nor ligatures. */
const MOST_CONTROLS = 0.05
/** Stars, or the dots of a leader. */
const ROW = /^.?(.)\1*.?$/su
/** The pieces of a brace over a formula, in TeX's fonts. */
const BRACE = /^[z{|}]+$/
/** In ems: the stroke that widens Arabic words in justified lines is no higher. */
const MAX_KASHIDA = 0.15

/** Letters of scripts that formulas don't use. */
const FAR_LETTER = /(?![\p{sc=Latin}\p{sc=Greek}\p{sc=Zinh}\p{sc=Zyyy}])[\p{L}\p{M}]/u

interface Glyph {
  index: number
  font: number
  code: number
  isLost: boolean
}

/** How many characters of the page stand in words and can't be told as letters. `text` saves looking at each, where it is known. */
export function countUnreadable(
  engine: PdfEngine,
  textPage: number,
  count: number,
  text?: string
): number {
  const { m } = engine
  /** PDFium gives the character code where it knows no character. */
  const isLost = (index: number, code: number) =>
    code !== SPACE &&
    (m.FPDFText_HasUnicodeMapError(textPage, index) === 1 ||
      (PRIVATE_USE.test(String.fromCodePoint(code % 0x110000)) &&
        !PRIVATE_LETTERS.has(String.fromCodePoint(code))))
  let first = 0
  while (first < count && m.FPDFText_HasUnicodeMapError(textPage, first) !== 1) first++
  if (first === count && text !== undefined && !PRIVATE_USE.test(text)) return 0
  const words: Glyph[][] = [[]]
  for (let index = 0; index < count; index++) {
    const code = m.FPDFText_GetUnicode(textPage, index)
    const object = m.FPDFText_GetTextObject(textPage, index)
    const font = object && m.FPDFTextObj_GetFont(object)
    const last = words.at(-1)!
    if (code === SPACE || !font || code === PDFIUM_HYPHEN) {
      if (last.length) words.push([])
      continue
    }
    const glyph = { index, font, code, isLost: isLost(index, code) }
    if (last.length && last[0].font !== font) words.push([glyph])
    else last.push(glyph)
  }
  let sum = 0
  for (const own of groupBy(
    words.filter(word => word.length),
    ([{ font }]) => font
  ).values()) {
    const lost = own.flat().filter(glyph => glyph.isLost)
    if (!lost.length || isSpelt(lost)) continue
    for (const word of own) sum += lostIn(engine, textPage, word)
  }
  return sum
}

/** Old fonts without glyph names mostly have ASCII codes, which are the characters. */
function isSpelt(glyphs: Glyph[]): boolean {
  const text = glyphs.map(({ code }) => String.fromCodePoint(code % 0x110000)).join('')
  const count = (set: RegExp) => text.match(set)?.length ?? 0
  const letters = count(/[a-z]/gi)
  const vowels = count(/[aeiouy]/gi)
  const isPlain = letters + count(/[\d.,;:()/'+=-]/g) >= LEAST_PLAIN * text.length
  if (!isPlain || count(/[\0-\n\x7f-\x9f]/g) > MOST_CONTROLS * text.length) return false
  return (
    letters < LEAST_LETTERS || (vowels > FEWEST_VOWELS * letters && vowels < MOST_VOWELS * letters)
  )
}

function lostIn(engine: PdfEngine, textPage: number, word: Glyph[]): number {
  let sum = 0
  const isArabic = word.some(({ code }) =>
    /\p{sc=Arabic}/u.test(String.fromCodePoint(code % 0x110000))
  )
  for (let from = 0, to = 0; from < word.length; from = to + 1) {
    to = from
    while (word[to]?.isLost) to++
    const lost = word.slice(from, to)
    const mayBeBlank = ({ code }: Glyph) => !code || isArabic
    const text = String.fromCodePoint(...lost.map(({ code }) => code % 0x110000))
    const isWord = lost.length >= LEAST_IN_WORD && !ROW.test(text) && !BRACE.test(text)
    const isBesideLetter = [word[from - 1], word[to]].some(
      glyph => glyph && FAR_LETTER.test(String.fromCodePoint(glyph.code % 0x110000))
    )
    if (isWord || (to > from && isBesideLetter))
      sum += lost.filter(glyph => !mayBeBlank(glyph) || hasInk(engine, textPage, glyph)).length
  }
  return sum
}

function hasInk({ m, mem }: PdfEngine, textPage: number, { index }: Glyph): boolean {
  return mem.with(32, ptr => {
    if (!m.FPDFText_GetCharBox(textPage, index, ptr, ptr + 8, ptr + 16, ptr + 24)) return false
    return mem.f64(ptr, 3) - mem.f64(ptr, 2) > MAX_KASHIDA * m.FPDFText_GetFontSize(textPage, index)
  })
}
