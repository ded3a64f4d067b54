// Recognition takes a currency for another word: "EIR" or "&£" stands beside amounts in euros.
import { CURRENCY } from '../../../common/currencies'
import type { OcrResult, OcrWord } from './ocr-result'

const CODE = /^[A-Z]{3}$/
const KNOWN = new RegExp(`^${CURRENCY}$`, 'u')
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
  const lines = result.lines.map(line => {
    const words = line.words.map((word, i) => {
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
