// Accounts have the currency's sign, and often the minus, at the left edge of a cell, apart from the amount. Here each
// comes back to the amount at its right, before anybody takes it for a column, or for the end of the figure before it.
import { CURRENCY } from '../currencies'
import { bottomOf, type Rect, rightOf } from '../rects'
import { withWords } from './jumps'
import { isOneNumber, phrasesByLine, wordsAcross } from './lines'
import type { TextCell, TextLine } from './model'
import type { PageSource, Phrase, Word } from './source-types'
import { columnAt, findColumns, inLine, isAmount, overlap, type Stretch } from './table-columns'

const STROKE = /^[-−–]$/
const SIGN = new RegExp(`^[-−–(]{0,2}${CURRENCY}$`, 'u')

/** In ems: how far a sign is from its amount where both are printed as one. */
const SPACE = 0.25
/** In ems: wider is no space between a figure and its currency, and none between two words. */
const [WIDEST_SPACE, APART] = [0.4, 0.6]
/** In ems: the widest blank of fixed-pitch type. By the second factor, such a space may be wider than the page's usual one. */
const [WIDEST_BLANK, WIDER] = [0.9, 1.1]
/** In ems: the lines of a heading are closer, and so are the figures of a column to the left edge of the next one. */
const [WRAPPED, EDGE] = [1.4, 1]

interface Sign {
  /** Its line. */
  at: number
  word: Word
  before?: Word
  amount: Word
  /** The place of the whole amount, which may have several words: "60 603,11". */
  figure: Stretch
  /** In ems: how far a currency stands behind its figure at most. */
  space: number
}

const isStroke = ({ text }: { text: string }) => STROKE.test(text)
const isCurrency = ({ text }: Word) => SIGN.test(text)
const maySign = (word: Word) => isStroke(word) || isCurrency(word)
const isApart = (word: Word, next: Word, gap = APART) =>
  next.x - rightOf(word) > gap * next.look.size

/** In "160 132 CHF" the currency belongs to the figure before it, and so do the others of its row, also behind a "-" for none. */
function isBehind(words: Word[], space: number): boolean {
  const at = words.findIndex((word, i) => isCurrency(word) && !(i && isStroke(words[i - 1])))
  const before = words[at - 1]
  return !!before && isAmount(before) && !isApart(before, words[at], space)
}

/** In ems: how far a currency stands behind its figure at most. */
function widestSpace(phrases: Phrase[], lines: Word[][]): number {
  const areWords = ([last, next]: Word[]) =>
    next.spaced && !/\d$/.test(last.text) && !/^\d/.test(next.text)
  // At the end of a line, a currency has no other figure.
  const isPrice = ([last, next]: Word[]) => !!next && isCurrency(next) && isAmount(last)
  const pairs = [
    ...phrases
      .flatMap(({ words }) => words.slice(1).map((next, i) => [words[i], next]))
      .filter(areWords),
    ...lines.map(words => words.slice(-2)).filter(isPrice)
  ]
  const spaces = pairs
    .map(([last, next]) => (next.x - rightOf(last)) / next.look.size)
    .filter(space => space < WIDEST_BLANK)
  const usual = spaces.sort((a, b) => a - b)[Math.floor(spaces.length / 4)] ?? 0
  return Math.max(WIDEST_SPACE, WIDER * usual)
}

/** The phrases of a page, each sign with its amount. */
export function withSignsAtAmounts({ phrases, rules }: PageSource): Phrase[] {
  if (!phrases.some(({ words }) => words.some(maySign))) return phrases
  const lines = phrasesByLine(phrases.filter(({ angle }) => !angle)).map(all =>
    wordsAcross({ phrases: all })
  )
  const space = widestSpace(phrases, lines)
  const signs = lines.flatMap((words, at) =>
    words.flatMap((word, i): Sign[] => {
      const amount = words[i + 1]
      if (!amount || !maySign(word) || (isCurrency(word) && isBehind(words, space))) return []
      const isNext = isStroke(word) ? /^\d/.test(amount.text) : isStroke(amount) || isAmount(amount)
      const isOther = word.tag?.cell !== amount.tag?.cell || isParted(word, amount, rules)
      if (!isNext || isOther) return []
      let end = i + 1
      while (words[end + 1] && goesOn(words[end], words[end + 1], space)) end++
      const figure = { x: amount.x, w: rightOf(words[end]) - amount.x }
      return [{ at, word, amount, figure, space, before: words[i - 1] }]
    })
  )
  let known: boolean | undefined
  const haveEdges = () => (known ??= signs.some(sign => isEdge(sign, lines)))
  const isFar = (sign: Sign) => {
    const { word, before, amount } = sign
    const isBetween = !!before && isAmount(before)
    const isFree = !before || isApart(before, word) || isCurrency(before)
    if (isStroke(word) && (!(isFree || isBetween) || isInOwnColumn(sign, lines, haveEdges)))
      return false
    if (isStroke(word) && !isApart(word, amount)) return isFree && !isNone(sign, lines)
    return (isBetween || isApart(word, amount)) && isAtEdge(sign, lines)
  }
  const far = signs.filter(isFar)
  if (!far.length) return phrases
  const taken = new Set(far.map(({ word }) => word))
  const signsOf = new Map(far.map(({ word, amount }) => [amount, [word]]))
  // In "$   - 250", both belong to the figure.
  for (const { word, amount } of signs)
    if (taken.has(amount)) {
      taken.add(word)
      signsOf.delete(amount)
      for (const before of signsOf.values()) if (before[0] === amount) before.unshift(word)
    }
  return phrases.flatMap(phrase => {
    if (!phrase.words.some(word => taken.has(word) || signsOf.has(word))) return [phrase]
    const parts: Word[][] = [[]]
    for (const word of phrase.words) {
      const before = signsOf.get(word)
      if (before) parts.push(asOne(before, word))
      else if (taken.has(word)) parts.push([])
      else parts.at(-1)!.push(word)
    }
    return parts.flatMap(words => (words.length ? [withWords(phrase, words)] : []))
  })
}

const endsFigure = (one: Word, words: Word[], space: number) =>
  isAmount(one) || (isCurrency(one) && isBehind(words, space))

/** Whether an amount has more digits behind a space, or its currency. */
const goesOn = (word: Word, next: Word, space: number) =>
  isOneNumber(word, next) || (isCurrency(next) && !isApart(word, next, space))

const isName = (word: Word) => /\p{L}{2}/u.test(word.text) && !isCurrency(word)

/** The lines between the headings above and below an amount. */
const rowsAround = (sign: Sign, lines: Word[][]) => tableAround(sign, lines).rows

function tableAround({ at, figure }: Sign, lines: Word[][]) {
  const isYear = ({ text }: Word) => /(?:^|\D)(?:19|20)\d\d$/.test(text)
  const isHead = (words: Word[]) => {
    const above = inLine(figure, words)
    return above.some(isName) || (above.some(isYear) && !words.some(isAmount))
  }
  const below = lines.slice(at).findIndex(isHead)
  const above = lines.slice(0, at).findLastIndex(isHead)
  return { above, rows: lines.slice(above + 1, below < 0 ? undefined : at + below) }
}

/** Whether a rule stands between two words. */
const isParted = (word: Word, next: Word, rules: Rect[]) =>
  rules.some(
    rule =>
      rule.x > word.x &&
      rightOf(rule) < rightOf(next) &&
      rule.y < word.base &&
      bottomOf(rule) > word.base - word.look.size / 2
  )

/** The names of the columns, which may have several lines, below a title that reaches over some of them. */
function headsAt(above: number, lines: Word[][]): Stretch[] {
  const heads = lines.slice(0, above + 1)
  const isFar = ([word]: Word[], i: number) =>
    i < above && lines[i + 1][0].base - word.base > WRAPPED * word.look.size
  return findColumns(heads.slice(heads.findLastIndex(isFar) + 1).map(inPieces))
}

/** The words with those in one cell that no wide gap parts. */
function inPieces(words: Word[]): Pick<TextLine, 'cells'> {
  const cells: TextCell[] = []
  for (const [i, word] of words.entries()) {
    const last = cells.at(-1)
    if (!last || isApart(words[i - 1], word)) cells.push({ ...word, words: [word] })
    else {
      last.text += ` ${word.text}`
      last.w = rightOf(word) - last.x
    }
  }
  return { cells }
}

/** Whether a stroke is at the left edge of an amount's cell: in another row, a figure ends right before its place. */
function isEdge(sign: Sign, lines: Word[][]): boolean {
  const { word, amount, figure } = sign
  const isBefore = (one: Word) =>
    isAmount(one) && rightOf(one) <= word.x && word.x - rightOf(one) < EDGE * word.look.size
  const hasEdge = (words: Word[]) =>
    words.some(isBefore) && !inLine(word, words).length && inLine(figure, words).some(isAmount)
  return isStroke(word) && isApart(word, amount) && rowsAround(sign, lines).some(hasEdge)
}

/**
 * Whether a stroke may stand for none in the column right before that of the amount: nothing else is there in its row,
 * and nothing ever, or at its place. Without the columns' names, only the page's other strokes can show that it doesn't.
 */
function isInOwnColumn(sign: Sign, lines: Word[][], haveEdges: () => boolean): boolean {
  const { at, word, before, amount, figure } = sign
  const { above, rows } = tableAround(sign, lines)
  const heads = above < 0 ? [] : headsAt(above, lines)
  const column = columnAt(heads, figure) - 1
  const head = heads[column + 1]
  if (!head || (before && overlap(head, before) > 0)) return isApart(word, amount) && !haveEdges()
  if (column < 0) return false
  // The end of a long name may be nearer to the next column's heading than to its own.
  const cellsIn = (words: Word[]) =>
    inPieces(words).cells.filter(cell => !isStroke(cell) && columnAt(heads, cell) === column)
  if (cellsIn(lines[at]).length) return false
  const cells = rows.flatMap(cellsIn)
  return !cells.length || [heads[column], ...cells].some(cell => word.x < rightOf(cell))
}

/** Whether a stroke stands for none: other rows have a figure there, and another one beside it. */
const isNone = (sign: Sign, lines: Word[][]) =>
  rowsAround(sign, lines).some(
    words =>
      inLine(sign.figure, words).some(isAmount) &&
      inLine(sign.word, words).some(
        one => endsFigure(one, words, sign.space) && overlap(one, sign.figure) <= 0
      )
  )

/** Whether the rows above and below have no figures and no other currencies at the sign's place, as a column of its own has. */
function isAtEdge(sign: Sign, lines: Word[][]): boolean {
  const { word, figure } = sign
  const rows = rowsAround(sign, lines).filter(words => inLine(figure, words).length)
  // A longer amount reaches as far.
  const edges = rows.map(words => inLine(word, words).filter(one => overlap(one, figure) <= 0))
  const currencies = new Set(edges.flat().map(({ text }) => text.replace(/^[-−–(]+/, '')))
  currencies.delete('')
  const isFigure = (words: Word[], i: number) =>
    edges[i].some(one => !maySign(one) || endsFigure(one, words, sign.space))
  return currencies.size < 2 && !rows.some(isFigure)
}

function asOne(signs: Word[], amount: Word): Word[] {
  const words: Word[] = [{ ...amount, typed: true }]
  for (const sign of signs.toReversed()) {
    const x = words[0].x - SPACE * amount.look.size - sign.w
    words.unshift({ ...sign, x, tag: amount.tag })
  }
  return words
}
