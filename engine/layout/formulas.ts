// Formulas that stand apart from the text, on several levels: fractions, roots, sums. Their pieces mean nothing as lines
// of text, so a copy shows each formula as one picture, with its number.
import type { Phrase, Word } from '../../common/layout/source-types'
import {
  bottomOf,
  clusters,
  holdsCentre,
  intersection,
  overlaps,
  padRect,
  rightOf,
  unionRects
} from '../../common/rects'
import type { Rect } from '../types'
import { type Figure, textOf } from './figures'

/** TeX's fonts for formulas, and those of word processors and browsers. */
const MATH_FONT =
  /math|symbol|mt-?extra|(?:tx|px|\b(?:cm|mt|eu))(?:mi|sy|ex|bsy|fm|sm)|ms[ab]m|rsfs/i
/** Browsers have letters of their own for formulas. */
const MATH_LETTER = /[\u{1d400}-\u{1d7ff}]/u
/** Brackets, roots and sums that are higher than a line. */
const HIGH_FONT = /(?:tx|px|\b(?:cm|mt|eu))ex|extension|mt-?extra/i
const HIGH_SIGN = /[∏∐∑√∫-∳⋀-⋃⎛-⎳⨀-⨆]/
const BRACKET = /[()[\]{}|‖⟨⟩]/
const OPERATOR = /[=<>≤≥≈≠≡∼≃≅→⇒↔⇔∈⊂⊆±∓·×+−-]/
const FUNCTION =
  /^(?:sin|cos|tan|cot|sinh|cosh|tanh|log|exp|lim|max|min|sup|inf|det|arg|dim|ker|mod)$/
/** Ideographs are words by themselves. */
const WORD = /\p{L}{3}|[\u3040-\u30ff\u3400-\u9fff\uac00-\ud7af]/u
/** As "(1.2)" beside a formula. */
const NUMBER = /^\([A-Z]?[\d.–-]+[a-z*′]?\)$/

// Distances are in ems.
/** The pieces of a formula stand no farther apart: beside each other, and above each other. */
const [BESIDE, ABOVE] = [2.2, 0.35]
/** Words that are closer hold the formula in their line. */
const IN_TEXT = 1.2
/** A longer text beside it is no condition. */
const LONGEST_REMARK = 25
/** The lines of a text above and below a formula are farther from it than from each other. */
const LEAST_ROOM = 0.3
/** The bar of a fraction is hardly wider than what stands above and below it, and no farther from it. */
const [OVERHANG, NEXT_TO_BAR] = [0.6, 1.3]
/** In points: letters may reach out of their boxes. */
const MARGIN = 2
export const FORMULA_SCALE = 4

/** In ems: the signs of a formula are centred so far above its baseline. */
export const AXIS = 0.25

/** How many signs of a font are higher than a line. TeX has fonts for them alone, at the places of control characters. */
export const highSignsOf = (font: string): 'all' | 'some' | 'none' =>
  HIGH_FONT.test(font) ? 'all' : MATH_FONT.test(font) ? 'some' : 'none'

export const mayBeHigh = (sign: string): boolean => HIGH_SIGN.test(sign) || BRACKET.test(sign)

export const isMath = ({ text, look }: Pick<Word, 'text' | 'look'>) =>
  MATH_FONT.test(look.font) || MATH_LETTER.test(text)
const isPiece = (word: Word) =>
  isMath(word) || !WORD.test(word.text) || FUNCTION.test(word.text.replace(/\P{L}/gu, ''))
const isHigh = ({ text, look }: Word) => HIGH_FONT.test(look.font) || HIGH_SIGN.test(text)
const lengthOf = (phrases: Phrase[]) => phrases.map(textOf).join('').length

export const areLevel = (a: Rect, b: Rect) =>
  Math.min(bottomOf(a), bottomOf(b)) - Math.max(a.y, b.y) > 0.3 * Math.min(a.h, b.h)
export const gapBetween = (a: Rect, b: Rect) => Math.max(a.x - rightOf(b), b.x - rightOf(a))

export function findFormulas(phrases: Phrase[], rules: Rect[], sheet: Rect): Figure[] {
  const level = phrases.filter(({ angle }) => !angle)
  const pieces = level.filter(({ words }) => words.every(isPiece))
  if (!pieces.some(({ words }) => words.some(isMath))) return []
  const texts = level.filter(phrase => !pieces.includes(phrase))
  const textsBeside = (box: Rect, size: number) =>
    texts.filter(phrase => areLevel(phrase, box) && gapBetween(phrase, box) < IN_TEXT * size)
  // "if x > 0" and the like stand behind what they are said of.
  const isRemark = (phrase: Phrase, box: Rect) =>
    phrase.x > box.x && textOf(phrase).length < LONGEST_REMARK
  const apart = pieces.filter(phrase =>
    textsBeside(phrase, phrase.size).every(text => isRemark(text, phrase))
  )
  const held = pieces.filter(phrase => !apart.includes(phrase))
  return formulasAmong(apart).flatMap(parts => {
    const box = unionRects(parts)
    const size = Math.max(...parts.map(phrase => phrase.size))
    const bars = rules.filter(rule => isFractionBar(rule, parts))
    const numbers = numbersOf(parts, level)
    const remarks = textsBeside(box, size)
    // The rest of it is held in a line, and so is all of it.
    const around = padRect(box, size)
    if (held.some(phrase => phrase.words.some(isHigh) && overlaps(phrase, around))) return []
    if (!isFormula(parts, bars.length + numbers.length > 0)) return []
    if (!remarks.every(phrase => isRemark(phrase, box)) || lengthOf(remarks) > lengthOf(parts))
      return []
    const room = { ...box, y: box.y - LEAST_ROOM * size, h: box.h + 2 * LEAST_ROOM * size }
    if (texts.some(phrase => !remarks.includes(phrase) && overlaps(phrase, room))) return []
    const labels = [...parts, ...remarks, ...numbers]
    // The bar of a root lies above all that it covers.
    const reach = padRect(box, ABOVE * size)
    const drawn = rules.filter(rule => rule.w < reach.w && holdsCentre(reach, rule))
    const whole = intersection(sheet, padRect(unionRects([...labels, ...drawn]), MARGIN))
    return whole ? { ...whole, scale: FORMULA_SCALE, labels, behind: false, isBare: false } : []
  })
}

/** The numbers at the right of a formula's lines. */
function numbersOf(parts: Phrase[], phrases: Phrase[]): Phrase[] {
  const box = unionRects(parts)
  const beside = phrases.filter(
    phrase => !parts.includes(phrase) && phrase.x > rightOf(box) && areLevel(phrase, box)
  )
  const isNumber = (phrase: Phrase) => NUMBER.test(textOf(phrase))
  const end = Math.min(...beside.filter(phrase => !isNumber(phrase)).map(({ x }) => x))
  return beside.filter(phrase => isNumber(phrase) && phrase.x < end)
}

/** Pieces that stand together. Beside each other they have more room than above each other. */
function formulasAmong(pieces: Phrase[]): Phrase[][] {
  const size = Math.max(...pieces.map(phrase => phrase.size))
  const squeezed = pieces
    .filter(phrase => !NUMBER.test(textOf(phrase)))
    .map(phrase => ({
      x: (phrase.x * ABOVE) / BESIDE,
      w: (phrase.w * ABOVE) / BESIDE,
      y: phrase.y,
      h: phrase.h,
      phrase
    }))
  return clusters(squeezed, ABOVE * size).map(({ members }) => members.map(({ phrase }) => phrase))
}

function isFractionBar(rule: Rect, parts: Phrase[]): boolean {
  if (rule.h || !rule.w) return false
  const near = parts
    .filter(
      ({ x, w, base, size }) =>
        x + w / 2 > rule.x &&
        x + w / 2 < rightOf(rule) &&
        Math.abs(base - 0.3 * size - rule.y) < NEXT_TO_BAR * size
    )
    .sort((a, b) => a.x - b.x)
  const sides = [true, false].map(isAbove => near.filter(({ base }) => base < rule.y === isAbove))
  // Between the cells of a table there is more room. A root has nothing above its bar.
  const isWhole = (side: Phrase[]) =>
    side.every((phrase, i) => !i || phrase.x - rightOf(side[i - 1]) < IN_TEXT * phrase.size)
  if (!sides[1].length || !sides.every(isWhole)) return false
  const { x, w } = unionRects(near)
  const reach = OVERHANG * near[0].size
  return rule.x > x - reach && rightOf(rule) < x + w + reach
}

/** Whether these are no figures of a table, and more than a line of signs. */
function isFormula(parts: Phrase[], isMarked: boolean): boolean {
  const words = parts.flatMap(phrase => phrase.words)
  const signs = words.filter(word => isMath(word) || OPERATOR.test(word.text))
  return (
    words.some(isMath) &&
    words.some(({ text }) => OPERATOR.test(text)) &&
    3 * signs.length > words.length &&
    signs.length > 1 &&
    (isMarked || words.some(isHigh))
  )
}
