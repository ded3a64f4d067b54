// Joins lines into paragraphs, and tells which lines flow on and how they are aligned.
import { markerOf } from '../../../common/list-markers'
import { median } from '../../../common/median'
import { rightOf } from '../../../common/rects'
import { addressIn, endsSentence, isMidSentence, isNextEntry } from '../../../common/text-lines'
import type { Rect } from '../../../engine/types'
import type { KnownLayout } from './edited-blocks'
import {
  countedLines,
  fitsAfter,
  flowingLines,
  MAX_STACK_WORDS,
  startsItem,
  wordsOf
} from './line-breaks'
import { asFromLeft, type BlockLine, type TextPart } from './lines'
import { areProse, flowsOn, knownParagraphs, takesUpText } from './parts'

export const ALIGN = { left: 0, center: 1, right: 2, justify: 3 } as const

/** In ems: a line begins with the others, whatever white its first letter has at its left. */
const FLUSH = 0.3

/** In ems: the first line of a paragraph begins no further in. */
const INDENT = 2.5

/** In ems: so far some letters stand out into the margin. */
const PROTRUSION = 0.1

/** In ems: so far below a larger line stands the text that it heads. */
const HEADING_STEP = 1.6

const spread = (values: number[]) => Math.max(...values) - Math.min(...values)
const tolerance = (size: number) => Math.max(1.5, 0.25 * size)
const mainFont = ({ fonts }: BlockLine) => [...fonts].reduce((a, b) => (b[1] > a[1] ? b : a))[0]

/** `lines` come from the top down. No paragraph crosses one of the `rules` of a table, or a gap between `columns`. */
export function groupParagraphs(
  lines: BlockLine[],
  rules: Rect[],
  columns: Rect[] = []
): BlockLine[][] {
  const { known, rest } = knownParagraphs(lines)
  const stacks: BlockLine[][] = []
  for (const line of rest) {
    const stack = stacks.find(above => continues(above, line, rules))
    if (stack) stack.push(line)
    else stacks.push([line])
  }
  const parted = stacks.flatMap(stack => splitAtGaps(stack, lines)).flatMap(splitAtIndents)
  const places = new Map(lines.map((line, i) => [line, i]))
  const found = [...known, ...parted].sort((a, b) => places.get(a[0]!)! - places.get(b[0]!)!)
  return withRests(found, columns)
}

/** The paragraphs whose last lines stand below a picture, further left than those beside it, in one piece each. */
function withRests(paragraphs: BlockLine[][], columns: Rect[]): BlockLine[][] {
  const found: BlockLine[][] = []
  for (const lines of paragraphs) {
    const above = isInTable(lines[0]!)
      ? undefined
      : found.findLast(other => isRestOf(lines[0]!, other.at(-1)!, columns))
    if (above) above.push(...lines)
    else found.push(lines)
  }
  return found
}

const isInTable = ({ part, inRow }: BlockLine) => !!part?.column || inRow

function isRestOf(line: BlockLine, last: BlockLine, columns: Rect[]): boolean {
  const step = (line.base - last.base) / line.size
  const isBelow = step > 0.8 && step < HEADING_STEP && line.x < last.x - 2.5 * line.size
  const isAlike = Math.abs(line.size - last.size) < 0.03 * line.size
  if (!isBelow || !isAlike || isInTable(last) || !isMidSentence(last.text, line.text)) return false
  const isBetween = ({ x, y, h }: Rect) =>
    x > line.x + line.size && x < last.x + last.size && y < line.base && y + h > last.y
  return !columns.some(isBetween)
}

function continues(above: BlockLine[], line: BlockLine, rules: Rect[]): boolean {
  const last = above[above.length - 1]
  const { size, base, x: left, w: width } = line
  const right = rightOf(line)
  const step = (base - last.base) / size
  const ratio = size / last.size
  if (step <= 0.8 || step >= 1.9 || ratio <= 0.85 || ratio >= 1.18) return false
  const overlap = Math.min(right, rightOf(last)) - Math.max(left, last.x)
  const isBelow = Math.abs(left - last.x) < 2.5 * size || overlap > 0.6 * Math.min(width, last.w)
  const divides = ({ x, y, w }: Rect) =>
    y > last.base && y < base - 0.6 * size && x < left + 1 && x + w > right - 1
  // A heading, in fonts whose names don't tell them apart.
  const isHeading = step > HEADING_STEP && size < SMALLER * last.size
  if (!isBelow || isHeading || rules.some(divides)) return false
  if (mainFont(last) === mainFont(line) || runsOn(above, line)) return true
  // A long quotation in italics doesn't end a paragraph; a heading in another font is no part of one.
  const sharesFont = [...line.fonts.keys()].some(font => last.fonts.has(font))
  return sharesFont && rightOf(last) > Math.max(right, rightOf(above[0])) - 3 * size
}

/** Whether a sentence goes on in a line that is wholly in another font, or comes back from one. */
function runsOn(above: BlockLine[], line: BlockLine): boolean {
  const last = above[above.length - 1]
  const right = Math.max(rightOf(line), ...above.map(rightOf))
  const isProse = wordsOf(last) >= MAX_STACK_WORDS
  const isInLine = Math.abs(line.x - last.x) < 2.5 * line.size
  const isSameSize = Math.abs(line.size - last.size) < 0.03 * line.size
  if (!isProse || !isInLine || !isSameSize || fitsAfter(last, line, right)) return false
  const comesBack = above.some(one => mainFont(one) === mainFont(line))
  // Code and addresses are in fonts of their own and begin with a small letter, too.
  const isUnfinished =
    !endsSentence(last.text) &&
    (/^[\p{Ll}-]+\p{P}?(?:\s|$)/u.test(line.text) || /,\s*$/.test(last.text))
  return comesBack || isUnfinished
}

function splitBefore(lines: BlockLine[], starts: (index: number) => boolean): BlockLine[][] {
  const groups: BlockLine[][] = []
  lines.forEach((line, i) => {
    if (!i || starts(i)) groups.push([line])
    else groups[groups.length - 1].push(line)
  })
  return groups
}

/** The lines as they are spaced. Each belongs to the neighbour that is nearer, which may be among `all` others. */
function splitAtGaps(lines: BlockLine[], all: BlockLine[]): BlockLine[][] {
  const steps = lines.slice(1).map((line, i) => line.base - lines[i].base)
  const leading = Math.min(...steps, stepBelow(lines.at(-1)!, all))
  const right = Math.max(...lines.map(rightOf))
  return splitBefore(lines, i => {
    const [before, line] = [lines[i - 1], lines[i]]
    const isProse = wordsOf(before) >= MAX_STACK_WORDS && !endsSentence(before.text)
    const flowsOn = isProse && !fitsAfter(before, line, right)
    const isRaised = (before.hasScript || line.hasScript) && flowsOn
    return steps[i - 1] > leading + (isRaised ? 0.4 : 0.15) * line.size
  })
}

/** How far below a line the next one of its size stands. */
function stepBelow({ x, w, base, size }: BlockLine, lines: BlockLine[]): number {
  const below = lines.find(
    line => line.base > base + 0.8 * size && line.x < x + w && rightOf(line) > x
  )
  const isAlike = !!below && Math.abs(below.size - size) < 0.03 * size
  return isAlike ? below.base - base : Number.POSITIVE_INFINITY
}

function splitAtIndents(lines: BlockLine[]): BlockLine[][] {
  const read = asFromLeft(lines)
  const right = Math.max(...read.map(rightOf))
  const align = alignmentOf(read)
  if (align === ALIGN.center || align === ALIGN.right) return [lines]
  return splitBefore(lines, i => {
    const [before, line, after] = [read[i - 1], read[i], read[i + 1]]
    const isIndented = (other?: BlockLine) => !!other && line.x > other.x + 0.6 * line.size
    // The second line of a list item is indented too, but its first line is full.
    const hasEnded = fitsAfter(before, line, right)
    if (isIndented(before))
      return (
        hasEnded ||
        (isIndented(after) && endsSentence(before.text) && !fitsAfter(line, after, right))
      )
    return hasEnded && isIndented(after) && !fitsAfter(line, after, right)
  })
}

/** Lines of nearly one width are flush at both edges. Those of sums are exactly so at the right only. */
function areSums(lines: BlockLine[]): boolean {
  const isExact = (edges: number[]) => spread(edges) < 0.05 * lines[0].size
  return (
    lines.every(line => wordsOf(line) <= MAX_STACK_WORDS && /\p{N}\P{L}*$/u.test(line.text)) &&
    isExact(lines.map(rightOf)) &&
    !isExact(lines.map(({ x }) => x)) &&
    !isExact(lines.map(({ start }) => start))
  )
}

function alignmentOf(lines: BlockLine[]): number {
  // The page numbers of a table of contents are flush right, but its entries start at the left.
  if (lines.some(line => line.leads || line.isRow)) return ALIGN.left
  const limit = tolerance(lines[0].size)
  const isFlush = (edges: number[]) => spread(edges) <= limit
  const rights = lines.map(rightOf)
  const lefts = lines.map(({ x }) => x)
  const middles = lines.map(({ x, w }) => x + w / 2)
  // Lines that begin together are no centred ones, whatever white their first letters have at the left.
  const starts = lines.map(({ start }) => start)
  const isCentred =
    isFlush(middles) &&
    spread(starts) > PROTRUSION * lines[0].size &&
    spread(middles) < 0.5 * Math.min(spread(rights), spread(starts))
  if (lines.length < 2 || (isFlush(lefts) && !isCentred))
    return areSums(lines) ? ALIGN.right : ALIGN.left
  // The later lines of a list item start under its text.
  if (lines[1]!.x > lines[0]!.x && markerOf(lines[0]!.text)) return ALIGN.left
  // A first-line indent doesn't make justified text flush right, nor does a picture beside its first lines.
  const isNarrow = (x: number) => x > lefts[0]! - limit
  const below = lefts.findIndex(x => !isNarrow(x))
  const isInset = below > 1 && wordsOf(lines[0]!) > MAX_STACK_WORDS && isFlush(lefts.slice(below))
  const isIndented = lefts[0]! > lefts[1]! && lefts[0]! - lefts[1]! < INDENT * lines[0].size
  const isText = lines.length > 2 || (isIndented && wordsOf(lines[1]!) > MAX_STACK_WORDS)
  if (isText && !isCentred && (isFlush(lefts.slice(1)) || isInset)) return ALIGN.left
  if (isFlush(rights) && !isCentred) return ALIGN.right
  return isFlush(middles) ? ALIGN.center : ALIGN.left
}

/** In ems: ink ends a little before the next letter would begin. */
const SAME_END = 0.15

/** For each line whether it flows on, when all reach from edge to edge but those that end a paragraph. */
function flowingToEdge(lines: BlockLine[]): boolean[] | undefined {
  const [left, right] = [Math.min(...lines.map(({ x }) => x)), Math.max(...lines.map(rightOf))]
  const isAtEnd = (line: BlockLine) => right - rightOf(line) < SAME_END * line.size
  const full = lines.slice(0, -1).filter(line => isAtEnd(line) && line.x - left < FLUSH * line.size)
  // Dates and amounts are as wide as others with as many figures.
  const kinds = new Set(full.map(({ text }) => text.replace(/\d/g, '')))
  const isSet = (line: BlockLine) => isAtEnd(line) || wordsOf(line) === 1 || endsSentence(line.text)
  if (kinds.size < 2 || !lines.slice(0, -1).every(isSet)) return undefined
  const isNext = countedLines(lines)
  return lines.map((line, i) => {
    const before = lines[i - 1]
    if (!before || before.leads || isNext[i] || startsItem(line)) return false
    // Ragged lines may end together by chance, while the page shows that they are one text.
    const isOneText = !!line.part && line.part.flow === before.part?.flow
    // There is nothing to stretch in a single word.
    const hasOneWord = wordsOf(before) === 1
    return isAtEnd(before) || ((hasOneWord || isOneText) && !fitsAfter(before, line, right))
  })
}

const SMALLER = 0.95

/** Whether a line begins with a bold word, as the entries of a dictionary do. */
const hasHeadword = ({ obj, fonts, text }: BlockLine) =>
  !!obj.bold && 2 * (fonts.get(obj.font ?? '') ?? 0) < text.length

/** In ems: how far a typewriter goes on with each letter. */
const PITCH = 0.6

/** Whether blanks make columns in a short line of a fixed pitch. */
const hasTypedColumns = (line: BlockLine) =>
  !!line.obj.mono &&
  wordsOf(line) <= MAX_STACK_WORDS &&
  line.w > (line.text.replace(/\s+/g, ' ').length + 2) * PITCH * line.size

function flowingOn(lines: BlockLine[]): boolean[] {
  const address = addressIn(lines.map(({ text }) => text))
  const isApart = (line: BlockLine, before?: BlockLine) => {
    if (!before || before.isRow || line.isRow) return true
    // A name above its explanation.
    const isNote = line.size < SMALLER * before.size && wordsOf(before) <= MAX_STACK_WORDS
    const isEntry = endsSentence(before.text) && [lines[0]!, line].every(hasHeadword)
    const areRows = [before, line].every(hasTypedColumns)
    return isNote || isEntry || areRows || isNextEntry(before.text, line.text)
  }
  return flowingByLooks(lines).map(
    (flows, i) => flows && i < address && !isApart(lines[i]!, lines[i - 1])
  )
}

function flowingByLooks(lines: BlockLine[]): boolean[] {
  if (!areProse(lines)) return lines.map(() => false)
  const justified = flowingToEdge(lines)
  if (justified) return justified
  const align = alignmentOf(lines)
  const [isRagged, isCentred] = [align !== ALIGN.left, align === ALIGN.center]
  const flowing = flowingLines(lines, { isRagged, isCentred })
  if (!lines.every(({ part }) => part)) return flowing
  const isNext = countedLines(lines)
  // The parts of the page are told by its text alone, without bullets that are drawn.
  const isItem = (line: BlockLine, i: number) => isNext[i] || line.bullet !== undefined
  const right = Math.max(...lines.map(rightOf))
  const isText = lines.some((line, i) => i > 0 && takesUpText(lines[i - 1]!, line))
  return lines.map((line, i) => {
    const before = lines[i - 1]
    if (!before || isItem(line, i)) return false
    const hasNoRoom = isText && !fitsAfter(before, line, right)
    return flowsOn(before, line, { isFull: flowing[i]!, hasNoRoom })
  })
}

/** Of so many lines, one may reach out with a word that is too long for it, such as a web address. */
const FOR_ONE_OVERLONG = 4

function areFlush(ends: number[], limit: number): boolean {
  const edge = median(ends)! + limit
  const inside = ends.filter(end => end <= edge)
  const most = Math.floor(ends.length / FOR_ONE_OVERLONG)
  return spread(ends.length - inside.length > most ? ends : inside) <= limit
}

/** The text of a paragraph and its alignment, unless that is known. Notes on each line whether it flows on. */
export function finishParagraph(
  lines: BlockLine[],
  known?: KnownLayout
): { text: string; parts: TextPart[]; align: number; rtl?: boolean } {
  let align = known?.align ?? alignmentOf(lines)
  const read = asFromLeft(lines)
  const soft = known ? lines.map(line => !!line.soft) : flowingOn(read)
  const parts: TextPart[] = []
  let text = ''
  lines.forEach((line, i) => {
    if (i) {
      line.soft = soft[i]
      text += !line.soft ? '\n' : line.joined || /[-\u00ad\u2010]$/.test(text) ? '' : ' '
    }
    parts.push(...line.parts.map(part => ({ ...part, at: part.at + text.length })))
    text += line.text
  })
  if (known) return { text, parts, ...known }
  // A single word can't be stretched to the edge.
  const wrapped = read.filter((line, i) => lines[i + 1]?.soft && wordsOf(line) > 1).map(rightOf)
  const start = read === lines ? ALIGN.left : ALIGN.right
  if (align === start && wrapped.length >= 2 && areFlush(wrapped, tolerance(lines[0].size)))
    align = ALIGN.justify
  return { text, parts, align }
}
