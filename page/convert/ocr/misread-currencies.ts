// Recognition takes a currency's code for another word: "EIR" stands beside amounts in euros.
import { CURRENCY } from '../../../common/currencies'
import type { OcrResult, OcrWord } from './ocr-result'

const CODE = /^[A-Z]{3}$/
const KNOWN = new RegExp(`^${CURRENCY}$`, 'u')
const AMOUNT = /^\W{0,2}\d[\d.,]*\W?$/

/** Two narrow letters are one wide one: "ELIR". */
const codeOf = ({ text }: OcrWord) => text.replace(/L[IJ]/, 'U')

const isCode = (words: OcrWord[], i: number) =>
  CODE.test(codeOf(words[i]!)) &&
  [words[i - 1], words[i + 1]].some(word => !!word && AMOUNT.test(word.text))

const areAlike = (a: string, b: string) => [...a].filter((letter, i) => letter !== b[i]).length < 2

/** With the codes of the page's other amounts in place of those that no currency has. */
export function withCurrencies(result: OcrResult): OcrResult {
  const codes = new Set(
    result.lines.flatMap(({ words }) =>
      words.flatMap(({ text }, i) => (isCode(words, i) && KNOWN.test(text) ? text : []))
    )
  )
  if (!codes.size) return result
  const lines = result.lines.map(line => {
    const words = line.words.map((word, i) => {
      if (KNOWN.test(word.text) || !isCode(line.words, i)) return word
      const text = [...codes].find(code => areAlike(code, codeOf(word)))
      return text ? { ...word, text } : word
    })
    return { ...line, words, text: words.map(({ text }) => text).join(' ') }
  })
  return { ...result, lines, words: lines.flatMap(line => line.words) }
}
