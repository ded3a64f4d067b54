// Recognition takes a currency for another word: "EIR" or "&£" stands beside amounts in euros.
import { CURRENCY } from '../../../common/currencies'
import { rightOf } from '../../../common/rects'
import type { OcrResult, OcrWord } from './ocr-result'

const CODE = /^[A-Z]{3}$/
const KNOWN = new RegExp(`^${CURRENCY}$`, 'u')
/** "GHEE." may be "CHF". */
const SHORT = /^\D{1,5}$/
const SIGN = /^\p{Sc}$/u
/** One sign that was read as two, alone or behind its amount. */
const GARBLED_SIGN = /(?<=^|\d)[&@©®\p{Sc}]{2}$/u
const AMOUNT = /^\W{0,2}\d[\d.,]*\W?$/

/** Two narrow letters are one wide one: "ELIR". */
const codeOf = ({ text }: OcrWord) => text.replace(/L[IJ]/, 'U')

const isBesideAmount = (words: OcrWord[], i: number) =>
  [words[i - 1], words[i + 1]].some(word => !!word && AMOUNT.test(word.text))

const isCode = (words: OcrWord[], i: number) =>
  CODE.test(codeOf(words[i]!)) && isBesideAmount(words, i)

const areAlike = (a: string, b: string) => [...a].filter((letter, i) => letter !== b[i]).length < 2

/** In heights of a word: how near others of its column are, and how far their edges may lie apart. */
const [NEAR, ALIGNED] = [15, 0.5]
/** So many others of a column tell its currency. */
const FEWEST = 2
/** Confidences: of a word that is no currency, and the least one of a currency that its column confirms. */
const [SURE, CONFIRMED] = [75, 90]

/** The currency that stands in the same place beside the amounts above and below; undefined where they differ. */
function currencyOfColumn(word: OcrWord, known: OcrWord[]): string | undefined {
  const isAligned = (a: number, b: number) => Math.abs(a - b) < ALIGNED * word.h
  const [first, ...others] = known.filter(
    one =>
      one !== word &&
      isAligned(one.x, word.x) &&
      isAligned(rightOf(one), rightOf(word)) &&
      Math.abs(one.y - word.y) < NEAR * word.h
  )
  const areOne = others.length + 1 >= FEWEST && others.every(({ text }) => text === first!.text)
  return areOne ? first!.text : undefined
}

/** With the codes and signs of the page's other amounts in place of those that no currency has. */
export function withCurrencies(result: OcrResult): OcrResult {
  const namesOf = (isName: (words: OcrWord[], i: number) => boolean) =>
    new Set(
      result.lines.flatMap(({ words }) =>
        words.flatMap(({ text }, i) => (isName(words, i) ? text : []))
      )
    )
  const codes = namesOf((words, i) => isCode(words, i) && KNOWN.test(words[i]!.text))
  const signs = namesOf((words, i) => SIGN.test(words[i]!.text) && isBesideAmount(words, i))
  if (!codes.size && !signs.size) return result
  const known = result.lines.flatMap(({ words }) =>
    words.filter(({ text }, i) => KNOWN.test(text) && isBesideAmount(words, i))
  )
  const lines = result.lines.map(line => {
    const words = line.words.map((word, i) => {
      const isWord = word.conf > SURE && /^\p{L}\p{Ll}+$/u.test(word.text)
      // In a line of its own, it was read later than its amount.
      const isBeside = line.words.length === 1 || isBesideAmount(line.words, i)
      const mayBeCurrency = SHORT.test(word.text) && !isWord && isBeside
      const ofColumn = mayBeCurrency && currencyOfColumn(word, known)
      if (ofColumn && (ofColumn === word.text || !KNOWN.test(word.text)))
        return { ...word, text: ofColumn, conf: Math.max(word.conf, CONFIRMED) }
      if (signs.size === 1 && GARBLED_SIGN.test(word.text) && isBesideAmount(line.words, i))
        return { ...word, text: word.text.replace(GARBLED_SIGN, [...signs][0]!) }
      if (KNOWN.test(word.text) || !isCode(line.words, i)) return word
      const text = [...codes].find(code => areAlike(code, codeOf(word)))
      return text ? { ...word, text } : word
    })
    return { ...line, words, text: words.map(({ text }) => text).join(' ') }
  })
  return { ...result, lines, words: lines.flatMap(line => line.words) }
}
