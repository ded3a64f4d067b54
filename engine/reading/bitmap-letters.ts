// The letters of old bitmap fonts, which don't name their glyphs: their codes are ASCII, or what TeX has beyond that.
import { isGreek, LGR, TEX_SIGNS, texLetters } from './tex-encodings'

/** The part that letters, digits and common signs have in any Latin text, and vowels among its letters. */
const LEAST_PLAIN = 0.6
const [FEWEST_VOWELS, MOST_VOWELS] = [0.2, 0.65]
/** Fewer letters may have any vowels. */
const LEAST_LETTERS = 12
/** Where TeX's fonts have neither letters nor ligatures. */
const MOST_CONTROLS = 0.05
/** So few letters of a font are judged with those of the page's others. */
const FEW = 40

export const charOf = (code: number) => String.fromCodePoint(code % 0x110000)

/** The codes of neighbours, as strings. */
export function wordsOf(indices: number[], codeOf: (index: number) => number): string[] {
  const words: string[] = []
  for (const [i, index] of indices.entries()) {
    const char = charOf(codeOf(index))
    if (index === indices[i - 1] + 1) words[words.length - 1] += char
    else words.push(char)
  }
  return words
}

/**
 * Tells what a code shows; undefined where nobody knows. `codes` are those that the page
 * shows of each font, and `wordsIn` tells how they stand together in these fonts.
 */
export function bitmapLetters(
  codes: ReadonlyMap<number, number[]>,
  wordsIn: (fonts: number[]) => string[]
) {
  const greek = new Map(Array.from(codes.keys(), font => [font, isGreek(wordsIn([font]))]))
  const hasGreek = [...greek.values()].includes(true)
  const words = wordsIn([...codes.keys()].filter(font => !greek.get(font)))
  const letters = texLetters(words)
  const textOf = (code: number) => letters?.get(code) ?? charOf(code)
  // Where these are letters, other encodings have none.
  const latinOf = (codes: number[]) =>
    codes.filter(code => !(code >= 0x80 && code < 0xa0) && !/\p{sc=Cyrillic}/u.test(textOf(code)))
  const all = Array.from(words.join(''), char => char.charCodeAt(0))
  const isText = isSpelt(latinOf(all))
  const readingOf = (font: number): ((code: number) => string | undefined) => {
    const own = codes.get(font) ?? []
    // Lone signs come from fonts of signs.
    if (!own.some(code => /[a-z]|\p{sc=Cyrillic}/iu.test(textOf(code))))
      return code => TEX_SIGNS.get(code)
    if (greek.get(font)) return code => LGR.get(code) ?? charOf(code)
    // Beside Greek text, a few words may be either.
    if (hasGreek && greek.get(font) === undefined) return () => undefined
    const latin = latinOf(own)
    const isOther = latin.length < own.length / 2
    const isKnown = isOther || (own.length < FEW ? isText : isSpelt(latin))
    return isKnown ? textOf : () => undefined
  }
  const readings = new Map<number, ReturnType<typeof readingOf>>()
  return (font: number, code: number): string | undefined => {
    const reading = readings.get(font) ?? readingOf(font)
    readings.set(font, reading)
    return reading(code)
  }
}

/** Whether codes are the characters of a Latin text. */
export function isSpelt(codes: number[]): boolean {
  const text = codes.map(charOf).join('')
  const count = (set: RegExp) => text.match(set)?.length ?? 0
  const letters = count(/[a-z]/gi)
  const vowels = count(/[aeiouy]/gi)
  const isPlain = letters + count(/[\d.,;:()/'+=-]/g) >= LEAST_PLAIN * text.length
  if (!isPlain || count(/[\0-\n\x7f-\x9f]/g) > MOST_CONTROLS * text.length) return false
  return (
    letters < LEAST_LETTERS || (vowels > FEWEST_VOWELS * letters && vowels < MOST_VOWELS * letters)
  )
}
