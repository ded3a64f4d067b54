// Accounts have the currency's sign, and often the minus, at the left edge of a cell, apart from the amount. Here each
// comes back to the amount at its right, before anybody takes it for a column, or for the end of the figure before it.
import { CURRENCY } from '../currencies'
import { rightOf } from '../rects'
import { withWords } from './jumps'
import { phrasesByLine, wordsAcross } from './lines'
import type { Phrase, Word } from './source-types'
import { isAmount, overlap } from './table-columns'

const STROKE = /^[-−–]$/
const SIGN = new RegExp(`^[-−–(]{0,2}${CURRENCY}$`, 'u')

/** In ems: how far a sign is from its amount where both are printed as one. */
const SPACE = 0.25
/** In ems: wider is no space between a figure and its currency, and none between two words. */
const [WIDEST_SPACE, APART] = [0.4, 0.6]

interface Sign {
  /** Its line. */
  at: number
  word: Word
  before?: Word
  amount: Word
}

const isStroke = ({ text }: Word) => STROKE.test(text)
const isCurrency = ({ text }: Word) => SIGN.test(text)
const maySign = (word: Word) => isStroke(word) || isCurrency(word)
const isApart = (word: Word, next: Word, gap = APART) =>
  next.x - rightOf(word) > gap * next.look.size

/** In "160 132 CHF" the currency belongs to the figure before it, and so do the others of its row, also behind a "-" for none. */
function isBehind(words: Word[]): boolean {
  const at = words.findIndex((word, i) => isCurrency(word) && !(i && isStroke(words[i - 1])))
  const before = words[at - 1]
  return !!before && isAmount(before) && !isApart(before, words[at], WIDEST_SPACE)
}

/** The phrases of a page, each sign with its amount. */
export function withSignsAtAmounts(phrases: Phrase[]): Phrase[] {
  if (!phrases.some(({ words }) => words.some(maySign))) return phrases
  const lines = phrasesByLine(phrases.filter(({ angle }) => !angle)).map(all =>
    wordsAcross({ phrases: all })
  )
  const signs = lines.flatMap((words, at) =>
    words.flatMap((word, i): Sign[] => {
      const amount = words[i + 1]
      if (!amount || !maySign(word) || (isCurrency(word) && isBehind(words))) return []
      const isNext = isStroke(word) ? /^\d/.test(amount.text) : isStroke(amount) || isAmount(amount)
      return isNext ? [{ at, word, amount, before: words[i - 1] }] : []
    })
  )
  const isFar = (sign: Sign) => {
    const { word, before, amount } = sign
    const isBetween = !!before && isAmount(before)
    if (isStroke(word)) {
      const isFree = !before || isApart(before, word) || isCurrency(before)
      return isApart(word, amount)
        ? (isFree || isBetween) && isAtEdge(sign, lines)
        : isFree && !isNone(sign, lines)
    }
    return (isBetween || isApart(word, amount)) && isAtEdge(sign, lines)
  }
  const far = signs.filter(isFar)
  if (!far.length) return phrases
  const taken = new Set(far.map(({ word }) => word))
  const found = new Map(far.map(({ word, amount }) => [amount, [word]]))
  // In "$   - 250", both belong to the figure.
  for (const { word, amount } of signs)
    if (taken.has(amount)) {
      taken.add(word)
      found.delete(amount)
      for (const own of found.values()) if (own[0] === amount) own.unshift(word)
    }
  return phrases.flatMap(phrase => {
    if (!phrase.words.some(word => taken.has(word) || found.has(word))) return [phrase]
    const parts: Word[][] = [[]]
    for (const word of phrase.words) {
      const own = found.get(word)
      if (own) parts.push(asOne(own, word))
      else if (taken.has(word)) parts.push([])
      else parts.at(-1)!.push(word)
    }
    return parts.flatMap(words => (words.length ? [withWords(phrase, words)] : []))
  })
}

const endsFigure = (one: Word, words: Word[]) =>
  isAmount(one) || (isCurrency(one) && isBehind(words))

const over = (words: Word[], place: Word) => words.filter(one => overlap(one, place) > 0)
const isName = (word: Word) => /\p{L}{2}/u.test(word.text) && !isCurrency(word)

/** The lines between the headings above and below an amount. */
function rowsAround({ at, amount }: Sign, lines: Word[][]): Word[][] {
  const isHead = (words: Word[]) => over(words, amount).some(isName)
  const below = lines.slice(at).findIndex(isHead)
  const above = lines.slice(0, at).findLastIndex(isHead)
  return lines.slice(above + 1, below < 0 ? undefined : at + below)
}

/** Whether a stroke stands for none: other rows have a figure there, and another one beside it. */
const isNone = (sign: Sign, lines: Word[][]) =>
  rowsAround(sign, lines).some(
    words =>
      over(words, sign.amount).some(isAmount) &&
      over(words, sign.word).some(one => endsFigure(one, words) && overlap(one, sign.amount) <= 0)
  )

/**
 * Whether the rows above and below have nothing else at the sign's place. A column of its own has a name, or other
 * currencies, and a stroke in one stands for none. In "9 - 17" it belongs to both, and rows without it lack the first.
 */
function isAtEdge(sign: Sign, lines: Word[][]): boolean {
  const { word, amount, before } = sign
  const own = rowsAround(sign, lines).filter(words => over(words, amount).length)
  const isFree = (words: Word[]) =>
    !over(words, word).some(isStroke) &&
    (!before || !isAmount(before) || over(words, before).some(isAmount))
  // A longer amount reaches as far.
  const edges = own.map(words => over(words, word).filter(one => overlap(one, amount) <= 0))
  const currencies = new Set(edges.flat().map(({ text }) => text.replace(/^[-−–(]+/, '')))
  currencies.delete('')
  const isFigure = (words: Word[], i: number) =>
    edges[i].some(one => !maySign(one) || endsFigure(one, words))
  return own.some(isFree) && currencies.size < 2 && !own.some(isFigure)
}

function asOne(signs: Word[], amount: Word): Word[] {
  const words: Word[] = [{ ...amount, typed: true }]
  for (const sign of signs.toReversed()) {
    const x = words[0].x - SPACE * amount.look.size - sign.w
    words.unshift({ ...sign, x, tag: amount.tag })
  }
  return words
}
