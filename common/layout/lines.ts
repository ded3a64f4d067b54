// Phrases to lines with their cells, and lines to styled runs.

import { hasRightToLeft } from '../bidi'
import { hyphenBetween } from '../hyphens'
import { leaderOf } from '../leaders'
import { isMarker } from '../list-markers'
import { asRaisedLetter, asSubscript, asSuperscript, SMALL } from '../raised-digits'
import { rightOf, unionRects } from '../rects'
import { isCjk } from '../scripts'
import type { StyledRun, TextBlock, TextCell, TextLine } from './model'
import type { PageSource, Phrase, Word } from './source-types'

/** In ems: a wider gap parts two cells. */
const CELL_GAP = 1.6
/** In ems: a number alone is no further from the text that it counts. */
const NUMBER_GAP = 1.6

/** The page's lines from the top, across all its columns; text at an angle comes last. */
export function pageLines({ phrases }: PageSource): TextLine[] {
  const asides = phrases.filter(({ angle }) => angle)
  return [...linesOf(phrases.filter(({ angle }) => !angle)), ...asides.map(one => lineOf([one]))]
}

/** Joins the phrases that share a baseline, with their superscripts and subscripts. */
export const linesOf = (phrases: Phrase[]): TextLine[] =>
  phrasesByLine(phrases).map(all => lineOf(all))

/** The phrases of each line from top to bottom, whose texts take longer to put together. */
export function phrasesByLine(phrases: Phrase[]): Phrase[][] {
  const rows: { main: Phrase; all: Phrase[] }[] = []
  for (const phrase of phrases.toSorted((a, b) => a.base - b.base)) {
    const row = rows.at(-1)
    const isNew =
      !row || !sharesLine(row.main, phrase) || row.all.some(other => isUnder(other, phrase))
    if (isNew) rows.push({ main: phrase, all: [phrase] })
    else {
      row.all.push(phrase)
      if (phrase.w > row.main.w) row.main = phrase
    }
  }
  return rows.map(({ all }) => all)
}

function sharesLine(a: Phrase, b: Phrase): boolean {
  const [small, large] = a.size < b.size ? [a, b] : [b, a]
  return Math.abs(a.base - b.base) < Math.min(0.55 * large.size, 0.8 * small.size)
}

/** In ems: no index, and no word that a scan has a little crooked, lies below so much of another text. */
const UNDER = 3

/** Whether a small text stands right below a large one, as a subtitle does. */
function isUnder(above: Phrase, phrase: Phrase): boolean {
  const size = Math.min(above.size, phrase.size)
  const shared = Math.min(rightOf(above), rightOf(phrase)) - Math.max(above.x, phrase.x)
  return shared > UNDER * size && Math.abs(phrase.base - above.base) > size / 2
}

const isAnswer = ({ words }: Phrase) => words[0].look.answer === true

/** `cuts`: where columns part that stand close to each other. */
export function lineOf(phrases: Phrase[], cuts: number[] = []): TextLine {
  // Most lines are one phrase.
  if (phrases.length === 1) {
    const [{ x, y, w, h, size, base, words }] = phrases
    const text = textOfWords(words)
    return { x, y, w, h, text, size, base, cells: [{ text, x, w, words }], phrases }
  }
  const { size, base } = phrases.reduce((a, b) => (b.w > a.w ? b : a))
  const groups: Phrase[][] = []
  let right = Number.NEGATIVE_INFINITY
  for (const phrase of phrases.toSorted((a, b) => a.x - b.x)) {
    const last = groups.at(-1)?.at(-1)
    // The answers in neighbouring fields are two things, however close they are.
    const isNextAnswer = last && isAnswer(last) && isAnswer(phrase)
    const isCut = cuts.some(cut => cut > right && cut < phrase.x)
    // "6" and "232,92" would read as one number, and ticks of two columns are no text.
    const between = `${last?.words.at(-1)?.text} ${phrase.words[0].text}`
    const widest = /\d \d|^([x✓✔✗✘●•]) \1$/.test(between) ? MONO_DIGIT_GAP : CELL_GAP
    const isApart = phrase.x - right > widest * size && !phrase.words[0].isStretched
    if (!last || isNextAnswer || isCut || isApart) groups.push([])
    groups.at(-1)!.push(phrase)
    right = Math.max(right, rightOf(phrase))
  }
  const [[first, ...rest]] = groups
  if (groups.length === 1 && isSetApart(first, rest[0])) groups.splice(0, 1, [first], rest)
  const cells = groups.map(cellOf)
  const text = cells.map(({ text }) => text).join('    ')
  return { ...unionRects(phrases), text, size, base, cells, phrases }
}

export function cellOf(phrases: Phrase[]): TextCell {
  const { x, w } = unionRects(phrases)
  if (phrases.length === 1)
    return { text: textOfWords(phrases[0].words), x, w, words: phrases[0].words }
  const isRtl = phrases.some(({ words }) => words.some(({ text }) => hasRightToLeft(text)))
  const asRead = isRtl ? phrases.toSorted((a, b) => a.words[0].order - b.words[0].order) : phrases
  const words = asRead.flatMap(({ words }, i) =>
    i && touches(asRead[i - 1], asRead[i])
      ? [{ ...words[0], spaced: false }, ...words.slice(1)]
      : words
  )
  return { text: textOfWords(words), x, w, words }
}

/** Some writers draw a line in several goes, and so in the middle of a word. */
export function touches(a: Phrase, b: Phrase): boolean {
  const [left, right] = a.x < b.x ? [a, b] : [b, a]
  return Math.abs(right.x - rightOf(left)) < 0.15 * b.size && !isAnswer(a) && !isAnswer(b)
}

/** Whether a marker, or a footnote's number, has more room behind it than the words of its text have between them. */
function isSetApart({ words, x, w }: Phrase, next: Phrase): boolean {
  const [{ text }] = words
  const isCounted = /[\p{L}\d]/u.test(text) && (isMarker(text) || isNumber(text))
  if (words.length > 1 || !isCounted) return false
  const gaps = next.words.slice(1).map((word, i) => word.x - rightOf(next.words[i]))
  return next.x - x - w > 2 * Math.max(0, ...gaps)
}

const isNumber = (text: string) => /^\d{1,3}$/.test(text)

/** Whether a line is one text that hangs on its marker, or on a number close before it. */
export function hasMarker({ cells, size }: TextLine): boolean {
  if (cells.length !== 2 || !/\p{L}{2}/u.test(cells[1].text)) return false
  const [{ text }, next] = cells
  return isMarker(text) || (isNumber(text) && next.x - rightOf(cells[0]) < NUMBER_GAP * size)
}

/** In ems: the widest space within a number, and that of type in which all characters are as wide. */
const DIGIT_GAP = 0.45
const MONO_DIGIT_GAP = 0.9

/** Whether two neighbours are one number, whose thousands a space parts. */
export const isOneNumber = (a: Word, b: Word): boolean =>
  /^\D{0,4}\d{1,3}$/.test(a.text) &&
  /^\d{3}(?!\d)/.test(b.text) &&
  b.x - rightOf(a) < (b.look.generic === 'mono' ? MONO_DIGIT_GAP : DIGIT_GAP) * b.look.size

export const textOfWords = (words: Word[]): string =>
  words.reduce((all, { text, spaced }) => (all && spaced ? `${all} ${text}` : all + text), '')

/** A line's words from left to right, as nearly all lines have them. */
export function wordsAcross({ phrases }: Pick<TextLine, 'phrases'>): Word[] {
  const words = phrases.length === 1 ? phrases[0].words : phrases.flatMap(phrase => phrase.words)
  const isInOrder = words.every(({ x }, i) => !i || words[i - 1].x <= x)
  return isInOrder ? words : words.toSorted((a, b) => a.x - b.x)
}

export const textOfRuns = (runs: StyledRun[]): string => runs.map(({ text }) => text).join('')

/** The marks of footnotes, and powers: exponents may be more than a number, and a date may be in small print. */
const MARKS = /^[\s(*†‡]*\d{1,3}(?:[,;*†‡]\s?\d{1,3})*[\s).,;*†‡]*$/

/** Without looks, where such a mark must not become a digit of the figure before it. */
export function plainText(runs: StyledRun[]): string {
  const parts = joinAlike(runs, ({ script = '' }) => script)
  return parts
    .map(({ text, script }, i) => {
      if (!script || !MARKS.test(text)) return text
      if (script === 'superscript') return asSuperscript(text)
      // "H2O" is read without a sign, but 1,234 with the note 1 would be another figure.
      return /\d$/.test(parts[i - 1]?.text ?? '') ? asSubscript(text) : text
    })
    .join('')
}

/** For a cell of a spreadsheet. */
export function cellText(runs: StyledRun[]): string {
  const last = runs.at(-1)
  // "Sn" with the note "a" is no "Sna".
  const isNote = last?.script === 'superscript' && /^[a-z](?:, ?[a-z])*$/.test(last.text)
  const note = isNote && { ...last, text: last.text.replace(/[a-z]/g, asRaisedLetter) }
  const text = plainText(note ? [...runs.slice(0, -1), note] : runs).replaceAll('\t', ' ')
  // Dots that lead to the next cell are no part of a label.
  const leader = leaderOf(text)
  return leader?.from && !leader.target ? text.slice(0, leader.from).trimEnd() : text
}

/** Whether most letters are of a right-to-left script. */
export function readsFromRight(text: string): boolean {
  if (!hasRightToLeft(text)) return false
  const letters = text.match(/\p{L}/gu) ?? []
  return 2 * letters.filter(hasRightToLeft).length > letters.length
}

/** The text of lines that follow each other, with tabs between cells and broken words made whole. */
export function runsOf(lines: TextLine[]): StyledRun[] {
  const runs: StyledRun[] = []
  let before: Word | undefined
  for (const line of lines) {
    const cells = readsFromRight(line.text) ? line.cells.toReversed() : line.cells
    for (const [c, { words }] of cells.entries())
      for (const [i, word] of words.entries()) {
        const last = runs.at(-1)
        let space = word.spaced ? ' ' : ''
        if (!i) space = c ? '\t' : last ? lineJoint(last, word, before) : ''
        before = word
        const { text, look, href, underlined } = word
        const run: StyledRun = {
          text,
          look,
          href,
          underlined,
          script: scriptOf(word, line, words[i - 1])
        }
        const isAlike =
          last?.look === look &&
          last.href === href &&
          last.underlined === underlined &&
          last.script === run.script
        // The space between two looks is neither underlined, nor raised, nor a fixed-pitch one.
        const takesSpace =
          last && !last.href && !last.underlined && !last.script && last.look.generic !== 'mono'
        if (isAlike) last.text += space + text
        else {
          if (takesSpace) last.text += space
          else if (space && (href || underlined)) runs.push({ text: space, look })
          else run.text = space + text
          runs.push(run)
        }
      }
  }
  return runs
}

/** The runs with neighbours of one format as one: two looks may differ in what a format doesn't have. Those without one stay apart. */
export function joinAlike<Run extends { text: string }>(
  runs: Run[],
  formatOf: (run: Run) => string | undefined
): Run[] {
  const joined: Run[] = []
  let format: string | undefined
  for (const run of runs) {
    const last = joined.at(-1)
    const nextFormat = formatOf(run)
    if (last && nextFormat !== undefined && nextFormat === format)
      joined[joined.length - 1] = { ...last, text: last.text + run.text }
    else joined.push(run)
    format = nextFormat
  }
  return joined
}

/** The runs of a paragraph together with those of the block in which it goes on. */
export function continuedRuns(open: TextBlock, next: TextBlock): StyledRun[] {
  const last = { ...open.runs.at(-1)! }
  const before = open.lines.at(-1)!.cells.at(-1)!.words.at(-1)
  const joint = lineJoint(last, next.lines[0].cells[0].words[0], before)
  last.text += joint
  return [...open.runs.slice(0, -1), last, ...next.runs]
}

/** Whether the end of a line divides a word, which has no hyphen of its own there. */
export const isDivided = (before: Word, next: Word): boolean =>
  /\p{L}-$/u.test(before.text) &&
  /^\p{L}/u.test(next.text) &&
  !hyphenBetween(before.text.slice(0, -1), next.text, before.compounds)

/** Where a column is too narrow for its dates, some programs break them. */
export const isBrokenDate = (start: string, end: string): boolean =>
  /^\d{1,2}([./-])\d{1,2}\1\d{0,3}$/.test(start) && /^\d\d?([./-])\d\d?\1\d{4}$/.test(start + end)

/**
 * An e-mail address goes on before its "@", and behind it until its domain has a point and two letters. Other names have
 * an "@", too.
 */
export const isBrokenAddress = (start: string, end: string): boolean =>
  /[\p{L}\d]$/u.test(start)
    ? /^@?[\p{L}\d-]+\.\p{L}/u.test(end) &&
      (end.startsWith('@') || /@(?:[^.\s]+|\S+\.\p{L})$/u.test(start))
    : /@([^\s]+-)?$/.test(start)

const LONGEST_ADDRESS = 80

/** Whether a line ends within a date, a number or an address, which has no space there. */
export const isBrokenIn = (start: string, end: string): boolean =>
  (/\d[-–/]$/.test(start) && /^\d/.test(end)) ||
  isBrokenDate(start, end) ||
  isBrokenAddress(start, end)

/** What stands for a line's end; takes the hyphen off a broken word. */
function lineJoint(last: StyledRun, next: Word, before?: Word): string {
  if (next.goesOn) return ''
  if (last.href && last.href === next.href && /\/\/\S*$/.test(last.text)) return ''
  if (isBrokenIn(last.text.slice(-LONGEST_ADDRESS), next.text)) return ''
  if (/[\p{L}\d]-$/u.test(last.text.slice(-3)) && /^[\p{L}\d]/u.test(next.text)) {
    const head = last.text.slice(0, -1)
    const hyphen = hyphenBetween(head, next.text, before?.compounds)
    last.text = head + hyphen.trim()
    return hyphen.slice(1)
  }
  const joint = last.text.slice(-1) + next.text[0]
  // Chinese and Japanese have no spaces; Korean does.
  return [...joint].every(isCjk) && !/\p{Script=Hangul}/u.test(joint) ? '' : ' '
}

/** Whether a digit is smaller than the one before it: it is no part of that figure then, at whatever height. */
const isSmallDigit = ({ text, look, spaced }: Word, before?: Word) =>
  !!before &&
  !spaced &&
  /^\d/.test(text) &&
  /\d$/.test(before.text) &&
  look.size < SMALL * before.look.size

function scriptOf(word: Word, line: TextLine, before?: Word): StyledRun['script'] {
  const { base, look, spaced } = word
  const rise = (line.base - base) / line.size
  if (isSmallDigit(word, before)) return rise < 0 ? 'subscript' : 'superscript'
  // A mark that touches its figure may be as large.
  const isLarge = look.size > 0.9 * line.size && (spaced || rise < 0.3)
  if (isLarge || look.answer) return undefined
  return rise > 0.2 ? 'superscript' : rise < -0.1 ? 'subscript' : undefined
}

const isMono = ({ look }: Word) => look.generic === 'mono'

export const isFixedPitch = ({ cells }: TextLine): boolean =>
  cells.every(({ words }) => words.every(isMono))

/** Whether a line is one of a program, with its number before it in another font. */
export function isNumberedCode({ cells }: TextLine): boolean {
  const [number, ...code] = cells.flatMap(({ words }) => words)
  return /^\d+$/.test(number.text) && !isMono(number) && code.length > 0 && code.every(isMono)
}

/** The most common size of text on the first pages. */
export function bodySize(sources: PageSource[]): number {
  const tally = new Map<number, number>()
  for (const { phrases } of sources.slice(0, 12))
    for (const { size, words } of phrases) {
      const length = words.reduce((sum, { text }) => sum + text.length, 0)
      const rounded = Math.max(1, Math.round(size))
      tally.set(rounded, (tally.get(rounded) ?? 0) + length)
    }
  return mostCounted(tally) ?? 11
}

/** The first one wins a tie. */
export function mostCounted<Key>(tally: Map<Key, number>): Key | undefined {
  return [...tally].sort((a, b) => b[1] - a[1])[0]?.[0]
}
