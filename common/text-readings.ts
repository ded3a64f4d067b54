// The ways in which a page's text can be read where lines end. A hyphen there may break a word
// ("confi-dential") or belong to it ("Smith-Jones"), and only searching both ways misses neither.

import { linesOfParts, type ReadLine } from './broken-words'
import { closeWords } from './close-words'
import { withCutEnds } from './cut-texts'
import { dropCapsOf } from './drop-caps'
import { groupBy } from './group-by'
import { lineNumbersOf } from './line-numbers'
import { machineReadableFields } from './machine-readable'
import { isPhoneLabel } from './phone-numbers'
import { withRaisedDigits } from './raised-digits'
import { HYPHEN } from './text-flags'
import { JOINING_WORDS } from './text-lines'
import type { PartLine, Range, TextPart } from './text-parts'
import { blanksInWords } from './wide-words'
import { PRESENTATION_FORMS, plainForm, UNSPACED } from './words-pattern'

/** The characters of a page as they are read. */
interface PageText {
  chars: string[]
  /** x, y, w, h of each. */
  boxes: Float32Array
  /** The bits of text-flags.ts. */
  flags: Uint8Array
  angles?: Float32Array
  heights?: Float32Array
}

export interface Reading {
  text: string
  /** For each UTF-16 unit of the text, the index of the page's character that it comes from. */
  origins: number[]
}

/** The origins of characters that the page's text doesn't have. */
const LINE_BREAK = -1
const CELL_END = -2
const BLANK = -3
const ADDED = new Map([
  [LINE_BREAK, '\n'],
  // No blank: nothing goes on in another part.
  [CELL_END, '\0'],
  [BLANK, ' ']
])

const isLineEndHyphen = ({ flags }: PageText, i: number) => (flags[i]! & HYPHEN) !== 0

/** The whole of a line's end: blanks and the pair of line-break characters. */
const LINE_END = '[ \\t]*[\\r\\n][\\r\\n \\t]*'

/** Stands for a hyphen that the engine found at a line's end; no line break need follow it. */
const SOFT_HYPHEN = '\u00ad'

/** Programs that rewrite a file may leave a blank in place of the soft hyphen before the one that shows. */
const HYPHENATION = new RegExp(`${SOFT_HYPHEN}(?:${LINE_END})?|(?<=\\S)(?:-| ?‐)${LINE_END}`, 'gu')

const MAILBOX = '[\\w.%+-]{1,64}@'
/**
 * A point at a line's end, before an address, may end a sentence, or "Acme Inc.". Here it is the address's own: behind a
 * part that is no word, before figures, and where the sentence goes on behind the address.
 */
const BREAK_IN_MAILBOX = [
  `(?<=(?:\\w[._+]|[<({"]|(?:mail|:) |(?:^|[\\n\\t\\0])(?=[a-z]))\\w{1,40}\\.)${LINE_END}(?=${MAILBOX})`,
  `(?<=[a-z]\\.)${LINE_END}(?=\\d+@)`,
  `(?<=\\w\\.)${LINE_END}(?=${MAILBOX}(?:\\s|\\S*(?:\\s+[a-z]+\\s|(?<=\\.)\\s)))`,
  `(?<=\\w\\+)${LINE_END}(?=${MAILBOX})`
]

/** Lines break without a blank inside addresses, and anywhere in Chinese. */
const BREAK_IN_WORD = new RegExp(
  [
    `(?<=${UNSPACED})${LINE_END}(?=${UNSPACED})`,
    // A web address may end with a slash.
    `(?<=\\S[@/_])${LINE_END}(?!(?:${JOINING_WORDS})\\s)`,
    `${LINE_END}(?=[@.]\\w)`,
    `(?<=\\w\\.)${LINE_END}(?=[a-z])(?!${MAILBOX})`,
    ...BREAK_IN_MAILBOX,
    // A domain has a point, and more than one letter behind it.
    `(?=[ \\t]*[\\r\\n])(?<=\\w@[\\w-]{1,40})${LINE_END}(?=[\\w-]+\\.[a-z]{2})`,
    `(?=[ \\t]*[\\r\\n])(?<=\\w@(?:[\\w-]{1,40}\\.){1,4}\\w)${LINE_END}(?=[a-z])`,
    // Web addresses may break at any sign, and behind their first part anywhere.
    `(?<=https?:)${LINE_END}(?=//)`,
    `(?<=[\\w/][#?=&~])${LINE_END}(?=\\w)`,
    `(?=[ \\t]*[\\r\\n])(?<=/\\S{1,99}\\.)${LINE_END}(?=\\d{4}|[\\w-]+[./_=]\\w)`,
    `(?=[ \\t]*[\\r\\n])(?<=//\\S{1,99}\\w)${LINE_END}(?=/?[\\w-]+/\\w)`
  ].join('|'),
  'gu'
)

/** What a hyphen at a line's end may stand for. */
const JOINTS = ['-', '']

/**
 * The same for a text in which these words are looked for. With hyphens of their own they may go on past two line ends:
 * "Wolf-/gang Smith-/Jones". What matches words takes this sign for either.
 */
export const jointsFor = (words: string[]): string[] =>
  words.some(word => /[-‐‑]/.test(word)) ? [...JOINTS, '\ufffe'] : JOINTS

function replaced(
  reading: Reading,
  pattern: RegExp,
  by: (found: string, at: number) => string
): Reading {
  // Most pages have little to replace, and every reading takes a place for each character.
  if (reading.text.search(pattern) < 0) return reading
  const origins: number[] = []
  let copied = 0
  const copyTo = (end: number) => {
    while (copied < end) origins.push(reading.origins[copied++]!)
  }
  const text = reading.text.replace(pattern, (found, at: number) => {
    const replacement = by(found, at)
    copyTo(at)
    for (let i = 0; i < replacement.length; i++) origins.push(reading.origins[at]!)
    copied += found.length
    return replacement
  })
  copyTo(reading.text.length)
  return { text, origins }
}

/**
 * The indices of the characters of the lines that run down the screen, last line first. PDFium sorts such
 * lines from left to right, which on a page that is turned clockwise is against the way they are read.
 */
function turnedOrder(page: PageText): number[] {
  const lines: number[][] = [[]]
  for (const [i, char] of page.chars.entries()) {
    if (char !== '\n') lines.at(-1)!.push(i)
    if (char === '\n' || isLineEndHyphen(page, i)) lines.push([])
  }
  const runsDown = (line: number[]) => {
    const [x = 0, y = 0, , h = 0] = page.boxes.subarray(4 * line[0]!)
    const [lastX = 0, lastY = 0] = page.boxes.subarray(4 * line.at(-1)!)
    return lastY - y > Math.abs(lastX - x) + h / 2
  }
  const turned = lines.filter(line => line.length && runsDown(line)).reverse()
  return turned.length > 1 ? turned.flatMap(line => [...line, LINE_BREAK]) : []
}

/** Whether a part reads in the page's order as by itself. Apart from the rest, half a number may look like another. */
const readsOn = ({ chars }: PageText, lines: ReadLine[]) => {
  const ranges = lines.flatMap(({ ranges }) => ranges)
  return (
    !lines.some(({ isBroken }) => isBroken) &&
    ranges.every(
      ([start], i) =>
        !i ||
        (start >= ranges[i - 1]![1] &&
          !chars.slice(ranges[i - 1]![1], start).some(char => char.trim()))
    )
  )
}

/** Each part without what stands beside it. A word may go on after a full line. */
function partOrder(parts: ReadLine[][], joinsWords: boolean): number[] {
  return parts.flatMap(lines => [
    ...lines.flatMap(({ ranges, isBroken }, i) => [
      ...(i && !(joinsWords && isBroken) ? [LINE_BREAK] : []),
      ...ranges.flatMap(([start, end], n) => [
        ...(n && start !== ranges[n - 1]![1] ? [BLANK] : []),
        ...Array.from({ length: end - start }, (_, k) => start + k)
      ])
    ]),
    CELL_END
  ])
}

/** All characters without the blanks inside words, as in "Z A N Z I B A R". Tabs between columns stay. */
function closedUpOrder(page: PageText, chars: string[]): number[] {
  const blanks = blanksInWords(page)
  return blanks.size ? [...chars.keys()].filter(i => !blanks.has(i) || chars[i] === '\t') : []
}

/** All characters with the blanks that a reader sees. */
function spacedOrder(page: PageText): number[] {
  const starts = closeWords(page)
  return starts.size ? [...page.chars.keys()].flatMap(i => (starts.has(i) ? [BLANK, i] : [i])) : []
}

/** All characters with the fields of a passport's machine-readable lines apart. */
function fieldOrder({ chars }: PageText): number[] {
  const { starts, fillers } = machineReadableFields(oneUnitEach(chars))
  const inField = (i: number) => (fillers.has(i) ? BLANK : i)
  return fillers.size
    ? [...chars.keys()].flatMap(i => (starts.has(i) ? [BLANK, inField(i)] : inField(i)))
    : []
}

/** All characters without the numbers of the lines. */
function unnumberedOrder(page: PageText, chars: string[], numbers: Set<number>): number[] {
  if (!numbers.size) return []
  // A match past a number is marked on both of its sides alone.
  const isLineEnd = (i: number) =>
    chars[i] === '\n' || (numbers.has(i) && isLineEndHyphen(page, i - 1))
  return [...chars.keys()].flatMap(i => (isLineEnd(i) ? LINE_BREAK : numbers.has(i) ? [] : i))
}

/** In a mail's answer, these begin each line of what it answers to. */
const QUOTE_MARKS = /(?<=^|\n)(?:> ?)+/g

/** All characters without such signs, past which a name or a number goes on. */
function unquotedOrder({ chars }: PageText): number[] {
  const marks = [...oneUnitEach(chars).matchAll(QUOTE_MARKS)]
  const signs = new Set(
    marks.flatMap(({ 0: { length }, index }) => Array.from({ length }, (_, i) => index + i))
  )
  return marks.length > 1 ? [...chars.keys()].filter(i => !signs.has(i)) : []
}

/** Keeps the indices of the characters. */
const oneUnitEach = (chars: string[]) => chars.map(char => char[0] ?? ' ').join('')

/** In a form each character of a number may have a box of its own. And no column ends behind a bracket that is open. */
const SPREAD_NUMBER = /(?<!\S)(?:\S +){5,}\S(?!\S)|\(\+?\d[\d /-]*\d/g

interface Place {
  part: TextPart
  line: PartLine
  range: Range
}

/** Where each character stands. */
function placesIn(parts: TextPart[]): Map<number, Place> {
  const placeAt = new Map<number, Place>()
  for (const part of parts)
    for (const line of part.lines)
      for (const range of line.ranges)
        for (let i = range[0]; i < range[1]; i++) placeAt.set(i, { part, line, range })
  return placeAt
}

/**
 * The reading without the line ends inside words. Where the page's order leads into another column, or past a line of the
 * same text, no word goes on.
 */
function withWholeWords(reading: Reading, placeAt: () => Map<number, Place>): Reading {
  const { origins } = reading
  const goesOn = (before: Place | undefined, behind: Place | undefined) => {
    if (!before || !behind) return true
    const { lines, cols } = before.part
    const next = lines.indexOf(before.line) + 1
    if (before.part === behind.part) return [next - 1, next].includes(lines.indexOf(behind.line))
    const isNext = before.line === lines.at(-1) && behind.line === behind.part.lines[0]
    return isNext && cols?.col === behind.part.cols?.col
  }
  return replaced(reading, BREAK_IN_WORD, (found, at) => {
    const [before, behind] = [origins[at - 1]!, origins[at + found.length]!]
    return goesOn(placeAt().get(before), placeAt().get(behind)) ? '' : found
  })
}

/** The blanks between two parts, and those between the cells of a line. */
function blanksBetweenCells({ chars }: PageText, parts: TextPart[]): Set<number> {
  const placeAt = placesIn(parts)
  const found = new Set<number>()
  let last = -1
  for (const [i, char] of chars.entries()) {
    if (!char.trim()) continue
    const [a, b] = [placeAt.get(last), placeAt.get(i)]
    if (i > last + 1 && (a?.part !== b?.part || (a?.line === b?.line && a?.range !== b?.range)))
      for (let blank = last + 1; blank < i; blank++) found.add(blank)
    last = i
  }
  return found
}

/**
 * The cells under headings such as "Phone". A narrow cell breaks a number into so many lines that a scan's rows can't
 * always be told; but in such a column, each number ends where it has enough digits.
 */
function phoneColumnsIn({ chars }: PageText, parts: TextPart[]): ReadLine[][] {
  const cells = parts.filter(({ cell }) => cell)
  const columns = groupBy(cells, ({ cell }) => `${cell!.table} ${cell!.column}`)
  return [...columns.values()].flatMap(([heading, ...others]) => {
    const ranges = heading!.lines.flatMap(({ ranges }) => ranges)
    const words = ranges.map(range => chars.slice(...range).join('')).join('')
    const lines = others.flatMap(({ lines }) => lines)
    return lines.length > 1 && isPhoneLabel(words)
      ? [lines.map(({ ranges }) => ({ ranges, isBroken: false }))]
      : []
  })
}

/** The blanks between two columns, but for those inside such a number. */
function columnBlanks(page: PageText, parts: TextPart[]): Set<number> {
  const blanks = blanksBetweenCells(page, parts)
  const text = oneUnitEach(page.chars)
  for (const { 0: number, index } of text.matchAll(SPREAD_NUMBER))
    for (let i = index; i < index + number.length; i++) blanks.delete(i)
  return blanks
}

/**
 * The different readings of a page; just one where no line ends inside a word, and no word has a note's number.
 * `parts` are its cells and paragraphs, as far as they are known.
 */
export function readingsOf(
  page: PageText,
  parts: TextPart[],
  tabsBetweenColumns = false,
  joints = JOINTS
): Reading[] {
  const noted = withRaisedDigits(page)
  const parted = [
    ...[...linesOfParts(page, parts), ...dropCapsOf(page)].filter(lines => !readsOn(page, lines)),
    ...phoneColumnsIn(page, parts)
  ]
  return distinct(
    [page, ...(noted === page ? [] : [noted])].flatMap(text =>
      readingsAtLineEnds(text, parts, parted, tabsBetweenColumns, joints)
    )
  )
}

const distinct = (readings: Reading[]) => [
  ...new Map(readings.map(reading => [reading.text, reading])).values()
]

function readingsAtLineEnds(
  page: PageText,
  parts: TextPart[],
  parted: ReadLine[][],
  tabsBetweenColumns: boolean,
  joints: string[]
): Reading[] {
  const between = tabsBetweenColumns ? columnBlanks(page, parts) : null
  const numbers = lineNumbersOf(page)
  const chars = page.chars.map((char, i) => {
    if (isLineEndHyphen(page, i)) return SOFT_HYPHEN
    // A phone number that goes on in the next line doesn't take that line's number along.
    if (between && numbers.starts.has(i)) return `${ADDED.get(CELL_END)}${char}`
    return between?.has(i) && char !== '\n' ? '\t' : char
  })
  const cut = withCutEnds(page, chars)
  const inOrder = (order: number[]): Reading => {
    const origins: number[] = []
    // What goes on in its part isn't cut off.
    const shown = order.map((i, k) => (order[k + 1] === BLANK ? chars[i] : cut[i]) ?? ADDED.get(i)!)
    // No arrays here: this runs for every character of a document.
    for (let k = 0; k < order.length; k++)
      for (let unit = shown[k]!.length; unit > 0; unit--) origins.push(order[k]!)
    return { text: shown.join(''), origins }
  }
  const orders = [
    [...chars.keys()],
    turnedOrder(page),
    closedUpOrder(page, chars),
    tabsBetweenColumns ? [] : spacedOrder(page),
    tabsBetweenColumns ? [] : fieldOrder(page),
    unnumberedOrder(page, chars, numbers.all),
    unquotedOrder(page),
    partOrder(parted, true),
    partOrder(parted, false)
  ]
  let places: Map<number, Place> | undefined
  const placeAt = () => (places ??= placesIn(parts))
  const whole = distinct(orders.map(inOrder))
    .map(reading => replaced(reading, PRESENTATION_FORMS, plainForm))
    .flatMap(reading => joints.map(joint => replaced(reading, HYPHENATION, () => joint)))
  return distinct(whole)
    .flatMap(reading => [reading, withWholeWords(reading, placeAt)])
    .map(reading => replaced(reading, new RegExp(LINE_END, 'g'), () => '\n'))
}

/** What readings leave out inside of a word: blanks, the hyphens of broken lines, marks of letters. */
const LEFT_OUT = /[\s\p{Pd}\p{M}\p{C}]/u

/** One range for each stretch in which the indices rise and skip nothing else, such as a sign of another column. */
export function rangesOf(origins: number[], chars: string[]): Range[] {
  const ranges: Range[] = []
  const skips = (from: number, to: number) =>
    to > from && chars.slice(from, to).some(char => !LEFT_OUT.test(char))
  for (const origin of origins.filter(origin => origin >= 0)) {
    const last = ranges.at(-1)
    if (last && origin >= last[0] && !skips(last[1], origin)) last[1] = origin + 1
    else ranges.push([origin, origin + 1])
  }
  return ranges
}

/** The page's characters that the matches of each reading cover, in order, with overlaps joined. */
export function matchedRanges(readings: Reading[], matches: Range[][], chars: string[]): Range[] {
  return joinedRanges(
    readings.flatMap(({ origins }, i) =>
      matches[i]!.flatMap(match => rangesOf(origins.slice(...match), chars))
    )
  )
}

/** In order, with overlaps joined. */
export function joinedRanges(ranges: Range[]): Range[] {
  const joined: Range[] = []
  for (const range of ranges.toSorted((a, b) => a[0] - b[0])) {
    const last = joined.at(-1)
    if (last && range[0] < last[1]) last[1] = Math.max(last[1], range[1])
    else joined.push(range)
  }
  return joined
}

/** What the matches say, that of each place once. */
export function matchedTexts(readings: Reading[], matches: Range[][]): string[] {
  const texts = new Map<number, string>()
  for (const [i, { text, origins }] of readings.entries())
    for (const [start, end] of matches[i]!) texts.set(origins[start]!, text.slice(start, end))
  return [...texts.values()]
}
