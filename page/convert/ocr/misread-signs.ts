// The points and commas of figures are small, and get lost on coarse scans. A column tells where one doesn't fit.
import { groupBy } from '../../../common/group-by'
import { median } from '../../../common/median'
import { rightOf } from '../../../common/rects'
import { doubted } from './doubts'
import type { OcrResult, OcrWord } from './ocr-result'

const FIGURE = /^\D{0,2}(\d[\d.,]*\d|\d)\D{0,2}$/
const THOUSANDS = /^(\D{0,2}\d{1,3})([.,])(\d{3}\D{0,2})$/
/** So many others of a column tell its form, if they are so large a part of it. */
const [FEWEST, MOST] = [3, 0.7]
/** In heights of a figure: how near those are, and by how much their ends may lie beside each other. */
const [NEAR, ALIGNED] = [15, 0.5]

const isInColumn = (a: OcrWord, b: OcrWord) =>
  Math.abs(rightOf(a) - rightOf(b)) < ALIGNED * a.h && Math.abs(a.y - b.y) < NEAR * a.h

/** Of 7% and 5.5%, none is misread. 341% may have been 34.1%. */
const isShare = ({ text }: OcrWord, figure: string) => text.endsWith('%') && Number(figure) <= 100

/** What parts the decimals on this page; undefined where that isn't clear. */
function decimalSign(figures: string[]): string | undefined {
  const signs = figures.flatMap(figure => /^\d+([.,])\d\d?$/.exec(figure)?.[1] ?? [])
  const [[sign, own] = [], ...others] = groupBy(signs, sign => sign)
  return own && own.length >= FEWEST && !others.length ? sign : undefined
}

/** Thousands, or three decimals. */
const IS_PARTED = /^\d{1,3}[.,]\d{3}$/

/**
 * "11.473" below whole numbers is no fraction, but eleven thousand. A figure whose decimals aren't as many as those of
 * its column has lost its point or a digit, or a speck was taken for a point: it is offered for review.
 */
export function withSigns(result: OcrResult): OcrResult {
  const figures = result.words.flatMap(word => {
    const figure = FIGURE.exec(word.text)?.[1]
    return figure ? { word, figure } : []
  })
  const decimal = decimalSign(figures.map(({ figure }) => figure))
  const decimalsOf = (figure: string) => {
    const [, sign, digits = ''] = /([.,])(\d+)$/.exec(figure) ?? []
    return sign === decimal || digits.length < 3 ? digits.length : 0
  }
  const changed = new Map<OcrWord, OcrWord>()
  for (const { word, figure } of figures) {
    const others = figures.filter(other => other.word !== word && isInColumn(word, other.word))
    if (others.length < FEWEST) continue
    const decimals = others.map(other => decimalsOf(other.figure))
    const usual = median(decimals)!
    const areAlike = decimals.filter(count => count === usual).length >= MOST * others.length
    const [, head, sign, tail] = THOUSANDS.exec(word.text) ?? []
    const isWhole = decimal && sign === decimal && decimals.every(count => !count)
    const parted = others.filter(other => IS_PARTED.test(other.figure))
    const commas = parted.filter(other => other.figure.includes(',')).length
    const points = parted.length - commas
    // A comma may lose its tail, and most of the column have kept theirs.
    const isComma =
      sign === '.' &&
      decimal !== ',' &&
      commas > points &&
      others.every(other => !/[.,]/.test(other.figure) || parted.includes(other))
    /** Others of the column have the other sign: one of the two is misread. */
    const isMixed = sign && (sign === '.' ? commas : points) > 0
    if (isWhole || isComma) {
      const text = head + (sign === '.' ? ',' : '.') + tail
      changed.set(word, doubted({ ...word, text }))
    } else if (
      isMixed ||
      (areAlike && decimalsOf(figure) !== usual && figure.length > usual && !isShare(word, figure))
    )
      changed.set(word, doubted(word))
  }
  if (!changed.size) return result
  const lines = result.lines.map(line => {
    const words = line.words.map(word => changed.get(word) ?? word)
    return { ...line, words, text: words.map(({ text }) => text).join(' ') }
  })
  return { ...result, lines, words: lines.flatMap(line => line.words) }
}
