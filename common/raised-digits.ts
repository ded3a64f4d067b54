// Finds the numbers and letters of footnotes. They stand raised or small at a word, and are no part of it: "Hargreaves¹"
// is the whole word "Hargreaves". For a search they become superscript digits, which no word has, and asterisks.
import { type BoxedText, HAS_BOX, RAISED as IS_RAISED } from './text-flags'

interface SetText extends BoxedText {
  /** Where not all text runs level: how high each character is in its line. */
  heights?: Float32Array
}

const SUPERSCRIPTS = '⁰¹²³⁴⁵⁶⁷⁸⁹'
const RAISED_LETTERS = 'ᵃᵇᶜᵈᵉᶠᵍʰⁱʲᵏˡᵐⁿᵒᵖqʳˢᵗᵘᵛʷˣʸᶻ'

/** Every character keeps its place. */
export const asSuperscript = (text: string) =>
  text.replace(/[0-9]/g, digit => SUPERSCRIPTS[Number(digit)]!)

export const asSubscript = (text: string) =>
  text.replace(/[0-9]/g, digit => String.fromCodePoint(0x2080 + Number(digit)))

/** The letter of a note behind a figure. */
export const asRaisedLetter = (letter: string) =>
  RAISED_LETTERS[letter.charCodeAt(0) - 97] ?? letter

/** In parts of a word's height: a smaller digit is no higher, and a raised one stands as far above its line. */
export const [SMALL, RAISED] = [0.9, 0.15]

const IS_DIGIT = /^[0-9]$/
const IS_LETTER = /^\p{L}/u

/** The text with such digits; the same one where there are none. */
export function withRaisedDigits<Text extends SetText>(text: Text): Text {
  const { chars, boxes, flags, angles, heights } = text
  const heightOf = (i: number) => heights?.[i] ?? boxes[4 * i + 3]!
  const footOf = (i: number) => boxes[4 * i + 1]! + boxes[4 * i + 3]!
  const isRaisedAt = (word: number, i: number) => {
    if (!IS_LETTER.test(chars[word] ?? '') || !(flags[i]! & flags[word]! & HAS_BOX)) return false
    const height = heightOf(word)
    const isHigher = !angles?.[word] && footOf(word) - footOf(i) > RAISED * height
    return isHigher || heightOf(i) < SMALL * height
  }
  let raised: string[] | undefined
  /** Authors of papers have them behind their names, and tables before the notes below. */
  const isNoteLetter = (i: number, word: number, other: number) =>
    heightOf(i) < SMALL * heightOf(word) &&
    /^[a-z]$/.test(chars[i]!) &&
    !IS_LETTER.test(chars[other] ?? '') &&
    (flags[i]! & flags[word]! & HAS_BOX) !== 0 &&
    /^[\p{L}\p{N}]/u.test(chars[word]!) &&
    footOf(word) - footOf(i) > RAISED * heightOf(word)
  for (let i = 0; i < chars.length; i++) {
    // Most letters are as high as their neighbours.
    const own = boxes[4 * i + 3]
    const isOther = own !== boxes[4 * i - 1] || own !== boxes[4 * i + 7]
    if (isOther && (isNoteLetter(i, i - 1, i + 1) || isNoteLetter(i, i + 1, i - 1))) {
      raised ??= [...chars]
      raised[i] = '*'
    }
    if (!IS_DIGIT.test(chars[i]!)) continue
    let end = i + 1
    while (IS_DIGIT.test(chars[end] ?? '')) end++
    if (flags[i]! & IS_RAISED || isRaisedAt(i - 1, i) || isRaisedAt(end, i)) {
      raised ??= [...chars]
      for (let at = i; at < end; at++) raised[at] = asSuperscript(chars[at]!)
    }
    i = end
  }
  return raised ? { ...text, chars: raised } : text
}
