// Accounts have the currency's sign, and often the minus, at the left edge of a cell, apart from the amount. Here each
// comes back to the amount at its right, before anybody takes it for a column, or for the end of the figure before it.
import { CURRENCY } from '../currencies'
import { groupBy } from '../group-by'
import { bottomOf, type Rect, rightOf } from '../rects'
import { withWords } from './jumps'
import { isOneNumber, phrasesByLine, wordsAcross } from './lines'
import type { TextCell, TextLine } from './model'
import type { PageSource, Phrase, Word } from './source-types'
import {
  type Column,
  columnAt,
  findColumns,
  headsOf,
  inLine,
  isAmount,
  overlap,
  type Stretch
} from './table-columns'

const STROKE = /^[-−–]$/
const DATE = /^\d{1,2}([./])\d{1,2}\1\d{0,4}$/
const MINUS = /^[-−–(]/
const SIGN = new RegExp(`^[-−–(]{0,2}${CURRENCY}$`, 'u')

/** In ems: how far a sign is from its amount where both are printed as one. */
const SPACE = 0.25
/** In ems: wider is no space between a figure and its currency, also in fixed-pitch type, and none between two words. */
const [WIDEST_SPACE, WIDEST_BLANK, APART] = [0.4, 0.9, 0.65]
/** In ems: the lines of a heading are closer, and so are the figures of a column to the left edge of the next one. */
const [WRAPPED, EDGE] = [1.4, 1]
/** In ems: a heading and the cells below it begin no further apart. */
const INDENT = 0.5
/** In ems: farther behind the figures of a column, the next one hardly begins. */
const FAR = 1.55

/** So many amounts below each other show what the strokes before them are. */
const LEAST_ROWS = 3

/** A line, and its cells as far as gaps and figures tell them, without the signs that stand apart. */
interface Row extends Pick<TextLine, 'cells'> {
  words: Word[]
  /** The values at both sides of each stroke that may lead an amount, if they have as many decimals as those of a range. */
  ranges: number[][]
}

interface Sign {
  /** Its line. */
  at: number
  word: Word
  before?: Word
  amount: Word
  /** The place of the whole amount, which may have several words: "60 603,11". */
  figure: Stretch
}

const isStroke = ({ text }: { text: string }) => STROKE.test(text)
const isCurrency = ({ text }: Word) => SIGN.test(text)
const maySign = (word: Word) => isStroke(word) || isCurrency(word)
const isApart = (word: Word, next: Word, gap = APART) =>
  next.x - rightOf(word) > gap * next.look.size

const isRightBehind = (currency: Word, word: Word) =>
  !isApart(word, currency, currency.look.generic === 'mono' ? WIDEST_BLANK : WIDEST_SPACE)

/** In "$      -" the blanks of a format lead to the stroke, as they do to an amount. */
const isNone = (word: Word) => isStroke(word) && !!word.isFilled

/** Whether a word may be a sign of the next one. */
const mayLead = (word: Word, next?: Word) =>
  !!next &&
  (isStroke(word)
    ? !isNone(word) && /^\d/.test(next.text) && !DATE.test(next.text)
    : isCurrency(word) && (isStroke(next) || isAmount(next)))

/**
 * In "160 132 CHF" the currency belongs to the figure before it, and so do the others of its row, also behind a "-" for
 * none. In "7 € 160 -€ 25" it doesn't, since one of them is no end of a figure.
 */
function isBehind(words: Word[]): boolean {
  const isEnd = (at: number) => {
    const before = words[at - 1]
    return !!before && isAmount(before) && isRightBehind(words[at], before)
  }
  const currencies = [...words.keys()].filter(i => isCurrency(words[i]))
  if (currencies.some(at => MINUS.test(words[at].text))) return false
  const ends = currencies.filter(i => !i || !isStroke(words[i - 1]))
  return ends.length > 0 && ends.every(isEnd)
}

/** The phrases of a page, each sign with its amount. */
export function withSignsAtAmounts({ phrases, rules }: PageSource): Phrase[] {
  if (!phrases.some(({ words }) => words.some(maySign))) return phrases
  const lines = phrasesByLine(phrases.filter(({ angle }) => !angle)).map(all =>
    // Some programs print the space within "5 461,46" with a font of its own.
    wordsAcross({ phrases: all }).filter(({ text }) => text.trim())
  )
  const signs = lines.flatMap((words, at) =>
    words.flatMap((word, i): Sign[] => {
      const amount = words[i + 1]
      if (!mayLead(word, amount) || (isCurrency(word) && isBehind(words))) return []
      if (word.tag?.cell !== amount.tag?.cell || isParted(word, amount, rules)) return []
      let end = i + 1
      while (words[end + 1] && goesOn(words[end], words[end + 1])) end++
      const figure = { x: amount.x, w: rightOf(words[end]) - amount.x }
      return [{ at, word, amount, figure, before: words[i - 1] }]
    })
  )
  if (!signs.length) return phrases
  const rows = lines.map((words): Row => {
    const cells = cellsOf(words)
    return { words, cells, ranges: rangesIn(words, cells) }
  })
  let known: boolean | undefined
  const haveEdges = () => (known ??= signs.some(sign => isEdge(sign, rows)))
  const tables: Tables = new Map()
  const doubtful = new Set<Word>()
  const isFar = (sign: Sign) => {
    const { word, before, amount } = sign
    const isBetween = !!before && isAmount(before)
    const isWide = isApart(word, amount)
    // Some programs draw neighbouring cells as one text.
    if (amount.isFilled && (isStroke(word) ? !isAmongOthers(sign, rows) : isWide)) return true
    if (!isStroke(word))
      return MINUS.test(word.text) || ((isBetween || isWide) && isAtEdge(sign, rows))
    // A long name may end right before the next cell.
    const room = isWide ? WIDEST_SPACE : APART
    const isFree = !before || isApart(before, word, room) || maySign(before)
    const mayBeApart = isFree || (isWide && (isBetween || isBelowOthers(sign, signs)))
    return mayBeApart && !isInOwnColumn(sign, rows, rules, tables, haveEdges, doubtful)
  }
  const far = signs.filter(isFar)
  if (!far.length) return phrases
  const taken = new Set(far.map(({ word }) => word))
  // Three blanks make a text of the whole cell, which no reader of amounts takes for a loss, nor for a gain.
  const asPrinted = (word: Word) =>
    doubtful.has(word) ? { ...word, text: `${word.text}  ` } : word
  const signsOf = new Map(far.map(({ word, amount }) => [amount, [asPrinted(word)]]))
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

const endsFigure = (one: Word, words: Word[]) =>
  isAmount(one) || (isCurrency(one) && isBehind(words))

/** Whether an amount has more digits behind a space, or its currency. */
const goesOn = (word: Word, next: Word) =>
  isOneNumber(word, next) || (isCurrency(next) && isRightBehind(next, word))

function cellsOf(words: Word[]): TextCell[] {
  const cells: TextCell[] = []
  for (const [i, word] of words.entries()) {
    const cell = cells.at(-1)
    const last = cell?.words.at(-1)
    const isNext = last && last === words[i - 1] && !isApart(last, word)
    const isOfFigure = isNext && isAmount(cell!.words[0]) && goesOn(last, word)
    if (!isOfFigure && mayLead(word, words[i + 1])) continue
    // What stands close behind a figure is the next cell.
    if (isOfFigure || (isNext && !isAmount(cell!.words[0]))) {
      cell!.words.push(word)
      cell!.text += ` ${word.text}`
      cell!.w = rightOf(word) - cell!.x
    } else cells.push({ ...word, words: [word] })
  }
  return cells
}

const isName = (word: Word) => /\p{L}{2}/u.test(word.text) && !isCurrency(word)

/** The lines between the headings above and below an amount, and those that name its columns. */
function tableAround({ at, word, figure }: Sign, lines: Row[]) {
  const cell = { x: word.x, w: rightOf(figure) - word.x }
  // A heading at the left of its cell may stand above the sign alone.
  const isOfRow = (one: Word, i: number, words: Word[]) =>
    isAmount(one) || mayLead(one, words[i + 1])
  const isHead = ({ words }: Row) =>
    inLine(figure, words).some(isName) ||
    (!words.some(isOfRow) && inLine(cell, words).some(one => !maySign(one)))
  const below = lines.slice(at).findIndex(isHead)
  const above = lines.slice(0, at).findLastIndex(isHead)
  const end = below < 0 ? lines.length : at + below
  // A line of text below the table has no columns.
  const rows = lines.slice(above + 1, end).filter(({ cells }) => cells.length > 1)
  return { above, end, rows }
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

/** The lines that name the columns, below a title that reaches over some of them. */
function headsAt(above: number, lines: Row[]): Row[] {
  const heads = lines.slice(0, above + 1)
  const isFar = ({ words: [word] }: Row, i: number) =>
    i < above && lines[i + 1].words[0].base - word.base > WRAPPED * word.look.size
  return heads.slice(heads.findLastIndex(isFar) + 1)
}

/** Whether a stroke is at the left edge of an amount's cell: in another row, a figure ends right before its place. */
function isEdge(sign: Sign, lines: Row[]): boolean {
  const { word, amount, figure } = sign
  const isRightBefore = (one: Word) =>
    rightOf(one) <= word.x && word.x - rightOf(one) < EDGE * word.look.size
  const hasEdge = ({ words }: Row) =>
    words.some(one => isRightBefore(one) && endsFigure(one, words)) &&
    !inLine(word, words).length &&
    inLine(figure, words).some(isAmount)
  return isStroke(word) && isApart(word, amount) && tableAround(sign, lines).rows.some(hasEdge)
}

/**
 * Whether a stroke close behind a text stands below others, or is the only one there. Strokes that end names stand where
 * those do.
 */
function isBelowOthers({ word, figure }: Sign, signs: Sign[]): boolean {
  const isClose = ({ word, before }: Sign) =>
    isStroke(word) && !!before && !isAmount(before) && !isApart(before, word, WIDEST_SPACE)
  const isSame = (a: number, b: number) => Math.abs(a - b) < SPACE * word.look.size
  return signs.every(
    other =>
      !isClose(other) ||
      !isSame(rightOf(other.figure), rightOf(figure)) ||
      isSame(other.word.x, word.x)
  )
}

/** Whether the amounts of another column stand above or below a sign. */
function isAmongOthers(sign: Sign, lines: Row[]): boolean {
  const isOfOther = (cell: TextCell) => isAmount(cell.words[0]) && overlap(cell, sign.figure) <= 0
  return tableAround(sign, lines).rows.some(({ cells }) => inLine(sign.word, cells).some(isOfOther))
}

/** By the lines of their headings and of what stands below them. */
type Tables = Map<string, { names: Row[]; columns: Column[]; cells: Map<number, TextCell[]> }>

/**
 * Whether a stroke stands for none in the column before that of the amount: its own row has nothing else there, and other
 * rows have a figure at its place, or that column has a name. Where that can't be told, it is noted as doubtful.
 */
function isInOwnColumn(
  sign: Sign,
  lines: Row[],
  rules: Rect[],
  tables: Tables,
  haveEdges: () => boolean,
  doubtful: Set<Word>
): boolean {
  if (isAmongOthers(sign, lines)) return true
  const { at, word, amount, figure } = sign
  const { above, end: below, rows } = tableAround(sign, lines)
  const key = `${above} ${below}`
  let table = tables.get(key)
  if (!table) {
    const names = headsOf([...headsAt(above, lines), ...rows])
    const columns = findColumns([...names, ...rows])
    const below = rows.flatMap(({ cells }) => cells.filter(cell => !isStroke(cell)))
    table = { names, columns, cells: groupBy(below, cell => columnAt(columns, cell)) }
    tables.set(key, table)
  }
  const { names, columns } = table
  const column = columnAt(columns, figure)
  const before = columns[column - 1]
  if (before && isParted({ ...word, x: before.x }, word, rules)) return false
  const isOther = (one: Word) => one !== word && columnAt(columns, one) === column - 1
  const isTaken = lines[at].words.some(isOther)
  const cellsBefore = table.cells.get(column - 1) ?? []
  const isBare = before && !cellsBefore.length
  // Currencies at its place stand at the left edge of the amounts' cells.
  const isOfAmounts = ({ words }: Row) =>
    inLine(word, words).some(isCurrency) && inLine(figure, words).some(isAmount)
  if (rows.some(isOfAmounts)) return false
  // One heading is above the stroke, and the next one begins before the end of the figure.
  const isNamed = (all: Stretch[]) =>
    inLine(word, all).length > 0 && all.some(({ x }) => x > rightOf(word) && x < rightOf(figure))
  if (names.some(({ cells }) => isNamed(cells))) return true
  const figures = cellsBefore.filter(({ words }) => isAmount(words[0]))
  const end = isBare
    ? rightOf(before)
    : Math.max(...(figures.length ? figures : cellsBefore).map(rightOf))
  const isKnown = names.some(({ cells }) => cells.length > 1) || haveEdges()
  const strokes = strokesOfAll(sign, rows, end, !!isBare, isKnown)
  // A heading that begins there has the strokes in its cells.
  const isAtName = names.some(({ cells }) =>
    cells.some(({ x }) => Math.abs(x - word.x) < INDENT * word.look.size)
  )
  if (strokes === 'apart' && !isAtName) return true
  const isBelow = before && !isTaken && word.x < end
  if (!strokes && isBelow && !isBare) return true
  const isWide = (one: Word, i: number, words: Word[]) =>
    overlap(one, word) > 0 && mayLead(one, words[i + 1]) && isApart(one, words[i + 1])
  const isOpen = () =>
    names.length ? isBare : rows.some(({ words }) => words.some(isWide)) && !haveEdges()
  // Beside "-449", a stroke that stands before all of its column hardly is a minus.
  const isSigned = (one: Word) => /^[-−–]\d[^%]*$/.test(one.text)
  const isOutside = () =>
    !!before &&
    overlap(columns[column], word) <= 0 &&
    rows.some(({ words }) => words.some(isSigned))
  const isUnlike = () => isApart(word, amount) && isOutside()
  const isLed = ({ words }: Row) =>
    !inLine(figure, words).some(isAmount) || inLine(word, words).some(isStroke)
  // The headings of two close columns may look like one, as "Amount EUR" is.
  const isOfNext = () => names.some(({ words }) => isNamed(words)) && rows.every(isLed)
  if (strokes || isBelow || isOpen() || isUnlike() || isOfNext()) doubtful.add(word)
  return false
}

/**
 * What strokes are that stand before all amounts of a column: those for none, or between two figures, as in "9 - 17", are
 * apart. Where all amounts may as well be losses, that is doubtful. `isBare`: the column before has only a name.
 * `isKnown`: names or other signs tell the columns.
 */
function strokesOfAll(
  { word, before, figure }: Sign,
  rows: Row[],
  end: number,
  isBare: boolean,
  isKnown: boolean
): 'apart' | 'doubtful' | undefined {
  const beside = rows.filter(({ words }) => inLine(figure, words).length)
  const hasStroke = ({ words }: Row) => inLine(word, words).some(isStroke)
  const lacksFirst = ({ words }: Row) =>
    !!before && isAmount(before) && !inLine(before, words).some(isAmount)
  if (beside.length < LEAST_ROWS || !beside.every(row => hasStroke(row) || lacksFirst(row))) return
  const ranges = beside.flatMap(row => row.ranges)
  // The columns of a score have no names.
  const areScores =
    (!isKnown || rows.some(({ words }) => !words.some(isAmount))) &&
    ranges.every(([a, b]) => Number.isInteger(a + b))
  const areUp = ranges.every(([a, b]) => a <= b)
  // Each range begins where the one above it ends, or the other way round.
  const [lows, highs] = [Math.min, Math.max].map(end => ranges.map(range => end(...range)))
  const areInOrder =
    lows.every((low, i) => low >= (highs[i - 1] ?? Number.NEGATIVE_INFINITY)) ||
    highs.every((high, i) => high <= (lows[i - 1] ?? Number.POSITIVE_INFINITY))
  if (!isBare && !areScores && !areUp && !areInOrder) return
  // Behind minuses at the left edge of their cells, amounts of any length end below each other.
  const amounts = beside.flatMap(({ cells }) => inLine(figure, cells))
  const firsts = beside.flatMap(({ cells }) => cells.findLast(cell => rightOf(cell) < word.x) ?? [])
  const areAlike = (places: number[]) =>
    places.every(place => Math.abs(place - places[0]) < SPACE * word.look.size)
  const beginAlike = (cells: Stretch[]) => areAlike(cells.map(({ x }) => x))
  const endAlike = (cells: Stretch[]) => areAlike(cells.map(rightOf))
  const gap = (word.x - end) / word.look.size
  // Only figures that end below each other show where their column does.
  const isFar = isBare
    ? gap <= 0 || gap >= EDGE
    : gap > FAR && endAlike(firsts) && !beginAlike(firsts)
  const areCells = isFar || (areUp && areInOrder) || (areScores && beginAlike(amounts))
  return areCells || !endAlike(amounts) ? 'apart' : 'doubtful'
}

const rangesIn = (words: Word[], cells: TextCell[]) =>
  words
    .filter((word, i) => isStroke(word) && mayLead(word, words[i + 1]))
    .map(({ x }) => {
      const at = cells.findIndex(cell => cell.x > x)
      const ends = [cells[at - 1], cells[at]].map(digitsOf)
      const [a, b] = ends.map(text => text.split('.')[1]?.length)
      return ends.map(text => (a === b ? Number.parseFloat(text) : Number.NaN))
    })

function digitsOf(cell?: TextCell): string {
  if (!cell || DATE.test(cell.text) || /\p{L}/u.test(cell.text)) return ''
  return cell.text.replace(/[.,](?=\d{3})|[^\d.,]/g, '').replace(',', '.')
}

/** Whether the rows above and below have no figures and no other currencies at the sign's place, as a column of its own has. */
function isAtEdge(sign: Sign, lines: Row[]): boolean {
  const { word, figure } = sign
  const rows = tableAround(sign, lines).rows.filter(({ words }) => inLine(figure, words).length)
  // A longer amount reaches as far.
  const edges = rows.map(({ words }) =>
    inLine(word, words).filter(one => overlap(one, figure) <= 0)
  )
  const currencies = new Set(edges.flat().map(({ text }) => text.replace(/^[-−–(]+/, '')))
  currencies.delete('')
  const isFigure = ({ words }: Row, i: number) =>
    edges[i].some(one => !maySign(one) || endsFigure(one, words))
  return currencies.size < 2 && !rows.some(isFigure)
}

function asOne(signs: Word[], amount: Word): Word[] {
  const words: Word[] = [{ ...amount, typed: true }]
  for (const sign of signs.toReversed()) {
    const [next] = words
    // The page's own spaces tell how far its cells are from each other.
    const isFar = isApart(sign, next, WIDEST_SPACE)
    const x = isFar ? next.x - SPACE * amount.look.size - sign.w : sign.x
    words.unshift({ ...sign, x, tag: amount.tag })
  }
  return words
}
