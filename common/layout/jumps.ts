// Where the pen jumps from one cell to the next. Programs that write the spaces between words into the file write
// none between two cells, so that a gap without one parts them, however narrow it is.
import { CURRENCY } from '../currencies'
import { rightOf } from '../rects'
import { closeCells } from './close-cells'
import { behindDots } from './contents'
import { cellOf, isOneNumber, textOfWords } from './lines'
import type { TextLine } from './model'
import type { Phrase, Word } from './source-types'

/** In ems: a narrower gap is one between letters. */
const TOUCH = 0.15
/** By how much a jump is wider than nearly all spaces of the page, which justified text stretches. */
const WIDER = 1.1
const NEARLY_ALL = 0.95

/**
 * In ems, how far the pen jumps at least, and how wide a written space is, behind which it may go on to the next cell.
 * None where the file has no spaces, so that any gap may be one. `starts` and `ends`: where cells begin below each other,
 * and where figures end. Those may be closer by than the next word, as a name is behind a number that fills its cell.
 */
export type Jump =
  | {
      least: number
      typed?: number
      starts?: ReadonlySet<number>
      ends?: ReadonlySet<number>
      /** Where two figures stand beside each other that are no parts of one number. */
      borders?: ReadonlySet<string>
      /** How far the pen jumps between two words, where the file has only some of its spaces. */
      blank?: number
      /** On a scan: the words that begin a cell, however close it is to the one before, and those that begin none. */
      firsts?: ReadonlySet<Word>
      others?: ReadonlySet<Word>
    }
  | undefined

/** The share of a page's spaces that are equal where none is stretched, and by how much they may differ. */
const [MOST_ARE, EQUAL] = [0.4, 0.12]
/** So much wider than the page's spaces is a gap that isn't one, wherever it is. */
const NO_SPACE = 3.6
/** In ems: jumps that differ less from the page's spaces stand for some. */
const SAME = 0.005
/** In ems: by how much a scan's spaces differ with the letters beside them, whose ink alone shows. */
const BEARINGS = 0.1

const gapBetween = (last: Word, word: Word) => {
  // Right-to-left text goes on at its left.
  const gap = Math.max(word.x - rightOf(last), last.x - rightOf(word))
  return gap / Math.max(last.look.size, word.look.size)
}

/** In points: some programs round the places of what stands below each other. */
const ROUNDED = 0.25
/** So many lines have a cell at one place. */
const LEAST_LINES = 3

/** In points, the places that so many lines have in common. */
function sharedPlaces(places: number[]): Set<number> {
  const counts = new Map<number, number>()
  for (const place of places.map(Math.round)) counts.set(place, (counts.get(place) ?? 0) + 1)
  return new Set([...counts.keys()].filter(place => counts.get(place)! >= LEAST_LINES))
}

/** In points, where a figure ends, and where the one behind it begins or ends. */
const bordersOf = ([last, word]: Word[]): string[] =>
  [word!.x, rightOf(word!)].map(place => `${Math.round(rightOf(last!))} ${Math.round(place)}`)

/** "12 504.86" is a count and its price where "7 9.71" stands in the same columns. */
function bordersAmong(figures: Phrase[]): Set<string> {
  const words = figures.flatMap(({ words }) => words).sort((a, b) => a.base - b.base || a.x - b.x)
  const pairs = words.slice(1).map((word, i): [Word, Word] => [words[i]!, word])
  const areTwo = ([a, b]: [Word, Word]) => a.base === b.base && !isOneNumber(a, b)
  return new Set(pairs.filter(areTwo).flatMap(bordersOf))
}

/** What tells cells from words on a page. */
export function narrowestJump(phrases: Phrase[]): Jump {
  const [spaces, guessed, inText]: [number[], number[], number[]] = [[], [], []]
  let scanned = 0
  for (const { words } of phrases)
    for (let i = 1; i < words.length; i++) {
      const word = words[i]!
      const last = words[i - 1]!
      const gap = gapBetween(last, word)
      const isSigned = /^[-–−+±]$/.test(last.text)
      // Figures may be cells beside each other.
      const areWords = !isSigned && !/^\d/.test(word.text) && !/[\d\p{Sc}]$/u.test(last.text)
      if (word.typed && areWords) inText.push(gap)
      // Within a number, a space may be narrow, and so may one behind its sign.
      if (word.typed && !isOneNumber(last, word) && !isSigned) spaces.push(gap)
      else if (word.spaced && areWords) {
        guessed.push(gap)
        if (word.look.invisible) scanned++
      }
    }
  // Where all words stand alone, those before cells show whether the file has its spaces.
  const areAlone = !guessed.length && !spaces.length && phrases.some(({ words }) => words[0].typed)
  if (guessed.length >= spaces.length && !areAlone)
    return 2 * scanned > guessed.length ? scannedJump(guessed, phrases) : undefined
  spaces.sort((a, b) => a - b)
  const widest = spaces[Math.floor(NEARLY_ALL * spaces.length)] ?? Number.POSITIVE_INFINITY
  // Beside a figure, a written space may also end its cell.
  const plain = inText.length ? inText.sort((a, b) => a - b) : spaces
  const usual = plain[Math.floor(plain.length / 4)] ?? 0
  const even = plain.filter(space => Math.abs(space - usual) < EQUAL * usual).length
  const typed = even > MOST_ARE * plain.length ? usual : Number.POSITIVE_INFINITY
  /** Where words begin behind others. "Vis 2" and "Vis 3" are no columns, though their numbers stand below each other. */
  const bare = new Map<string, number>()
  for (const { words } of phrases)
    for (const [i, word] of words.entries()) {
      const last = words[i - 1]
      // Behind a figure and no written space stands the next cell, though most rows may have a 1 or "19%".
      const end = last && !word.typed && isFigure(last) && !isFigure(word) ? i + 1 : i
      const isBare = last && word.spaced && !word.look.invisible && !isUnit(word)
      if (isBare && gapBetween(last, word) > TOUCH + (word.typed ? typed : 0))
        bare.set(`${textOfWords(words.slice(0, end))} ${Math.round(word.x)}`, word.x)
    }
  const figures = phrases.filter(({ words }) => words.every(isFigure))
  return {
    blank: usual,
    starts: sharedPlaces([...bare.values(), ...phrases.map(({ x }) => x)]),
    ends: sharedPlaces(figures.map(rightOf)),
    borders: bordersAmong(figures),
    least: Math.max(TOUCH, WIDER * widest),
    typed
  }
}

/** On a scan, recognized words stand as their ink does, and only wider gaps than its spaces can tell cells. */
function scannedJump(gaps: number[], phrases: Phrase[]): Jump {
  gaps.sort((a, b) => a - b)
  const [low, middle, high, most] = [0.25, 0.5, 0.75, NEARLY_ALL].map(
    share => gaps[Math.floor(share * (gaps.length - 1))]!
  )
  const isJustified = high! - low! > BEARINGS
  const least = isJustified ? WIDER * most! : middle! + BEARINGS
  return { least, ...closeCells(phrases, middle!, TOUCH) }
}

/** What an amount may end with, and the stroke that stands for none. */
const AMOUNT_END = new RegExp(`^(?:${CURRENCY}|%|[-−–—])$`, 'u')
const UNIT = /^(\p{Sc}|%|\p{L}{1,3})$/u

const isUnit = ({ text }: Word) => /^\p{Ll}{1,2}$/u.test(text)
const isFigure = ({ text }: Word) => /^\W*\d[\d\s.,:’']*\W*$/.test(text)

/** In ems: the ink of a full stop or a comma has more room round it than letters have, and so has that of a 1. */
const roomBetween = (last: Word, { text }: Word) =>
  /[.,:;]$/.test(last.text) ? BEARINGS : isFigure(last) && UNIT.test(text) ? BEARINGS / 2 : 0

function isJump(last: Word, word: Word, jump: NonNullable<Jump>): boolean {
  const { least, typed = Number.POSITIVE_INFINITY, starts, ends, borders, blank } = jump
  if (jump.firsts?.has(word)) return true
  if (word.isStretched || jump.others?.has(word)) return false
  const gap = gapBetween(last, word)
  // A written space takes its own room.
  if (word.typed && gap < typed + TOUCH) return false
  const endsCell = (figure: Word) => isFigure(figure) && ends?.has(Math.round(rightOf(figure)))
  const isAtStart = [-ROUNDED, ROUNDED].some(off => starts?.has(Math.round(word.x + off)))
  const isAtEdge = isAtStart || endsCell(word) || endsCell(last)
  // Some writers put two spaces behind a sentence, and before the number in "Day 14".
  if (word.typed) {
    const endsAmount = isFigure(last) || AMOUNT_END.test(last.text)
    const isAtFigure = !/[.:;!?]$/.test(last.text) && (isFigure(word) || endsAmount)
    return (isAtFigure && isAtEdge) || gap > NO_SPACE * typed
  }
  if (blank && Math.abs(gap - blank) < SAME) return false
  const room = word.look.invisible ? roomBetween(last, word) : 0
  // "123 m", "70 × 11" and "01 99 00 28" may stand below others that begin there, but no "m" below longer words.
  const isOne =
    [last, word].some(({ text }) => text === '×') ||
    (isUnit(word) && !isAtStart) ||
    (isOneNumber(last, word) && !bordersOf([last, word]).some(place => borders?.has(place))) ||
    [last, word].every(({ text }) => /^\d{1,3}$/.test(text))
  return word.spaced && gap > (isAtEdge && !isOne ? TOUCH : least + room)
}

/** The phrase in parts. `isFirst`: whether a word begins one, behind another word. */
export function partedBefore(phrase: Phrase, isFirst: (word: Word, last: Word) => boolean) {
  const { words } = phrase
  const starts = [...words.keys()].filter(i => !i || isFirst(words[i]!, words[i - 1]!))
  if (starts.length < 2) return [phrase]
  return starts.map((from, i) => withWords(phrase, words.slice(from, starts[i + 1])))
}

/** A part of a phrase. */
export function withWords(phrase: Phrase, words: Word[]): Phrase {
  const x = Math.min(...words.map(word => word.x))
  return { ...phrase, words, x, w: Math.max(...words.map(rightOf)) - x }
}

/** The first word from the left, or from the right. */
const wordAt = ({ words }: Phrase, side: -1 | 1) =>
  words.reduce((a, b) => (side * (b.x - a.x) > 0 ? b : a))

/** The line with a cell for each place that the pen jumps to. */
function inCells(line: TextLine, jump: NonNullable<Jump>): TextLine {
  const led = behindDots(line)
  const isFirst = (word: Word, last: Word) => led.includes(word) || isJump(last, word, jump)
  const pieces = line.phrases.flatMap(phrase => partedBefore(phrase, isFirst))
  const cellAt = (piece: Phrase) =>
    line.cells.findIndex(({ x, w }) => piece.x + piece.w / 2 <= x + w)
  const isOne = (last: Phrase, piece: Phrase) =>
    cellAt(last) === cellAt(piece) &&
    !led.includes(piece.words[0]!) &&
    (!isJump(wordAt(last, 1), wordAt(piece, -1), jump) ||
      piece.x - rightOf(last) < TOUCH * piece.size)
  return withCells(line, pieces, isOne)
}

/** In ems: the space between two words, and the narrowest gap between the cells of a table whose rows show its columns. */
const SPACE = 0.3
export const NARROWEST_GAP = 0.4

/** Tells the cells of lines whose file has no spaces, so that any gap may be one. */
const narrowJump = (lines: TextLine[]): NonNullable<Jump> => ({
  least: Number.POSITIVE_INFINITY,
  ...closeCells(
    lines.flatMap(({ phrases }) => phrases),
    SPACE,
    NARROWEST_GAP
  )
})

/** The lines from top to bottom with all their cells, which their columns tell where no jump does. */
export const withAllCells = (lines: TextLine[], jump: Jump = narrowJump(lines)): TextLine[] =>
  lines.map(line => inCells(line, jump))

/** The line with these pieces. `isOne`: whether neighbours are one cell. */
export function withCells(
  line: TextLine,
  pieces: Phrase[],
  isOne: (last: Phrase, piece: Phrase) => boolean
): TextLine {
  const phrases = pieces.toSorted((a, b) => a.x - b.x)
  const groups: Phrase[][] = []
  for (const [i, piece] of phrases.entries())
    if (i && isOne(phrases[i - 1]!, piece)) groups.at(-1)!.push(piece)
    else groups.push([piece])
  if (groups.length <= line.cells.length) return line
  const cells = groups.map(cellOf)
  return { ...line, text: cells.map(({ text }) => text).join('    '), cells, phrases }
}
