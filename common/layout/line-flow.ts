// Which lines flow on, as those of a paragraph do. Only the lines around them tell: the same page may have
// loose text and tight footnotes, and margins of several kinds.
import { leaderOf } from '../leaders'
import { countsOn, isMarker, listMarkerOf } from '../list-markers'
import { rightOf } from '../rects'
import { isCjk } from '../scripts'
import { addressIn, endsSentence, hasSentence, isMidSentence, isNextEntry } from '../text-lines'
import { hasMarker, isFixedPitch, isNumberedCode, readsFromRight } from './lines'
import type { TextCell, TextLine } from './model'

/** What the lines around them are set in. */
export interface Margins {
  left: number
  right: number
  /** Fixed pitch marks listings, unless the whole page is typed. */
  typed: boolean
}

/** The lines of a paragraph, and the right margin that it keeps. */
interface Flow {
  lines: TextLine[]
  right: number
}

// Distances are in ems.
/** The distances between the lines of a paragraph differ by no more than this, */
const EVEN = 0.2
/** unless a formula or a raised number pushes the lines of a sentence apart. */
const PUSHED = 0.8
/** Two lines alone are no further apart: typescripts have double spacing. */
const WIDEST = { sentences: 1.7, words: 2.1, sentence: 2.6 }
/** Lines closer than this stand beside each other. */
const LEAST_STEP = 0.8
/** Lines that begin at one edge differ by no more than this. */
export const SAME_START = 0.3
/** Hardly any line of a poem or an address is longer. */
const LONG = 25
/** Running text has this many words on a line, and more. */
const FEW_WORDS = 5
/** More than this many full lines are running text, however few words they have. */
const NARROW_LINES = 3
/** A first line is indented by less than a quotation. */
const WIDEST_INDENT = 2
/** Lines that end at one edge differ by no more than this. */
const SAME_END = 0.05
const SAME_END_SCANNED = 0.2
/** The least space between two words. */
const SPACE = 0.2
/** The lines of one text are no further apart, from baseline to baseline. */
export const WIDEST_PITCH = 2.3

/** Lines from top to bottom as paragraphs. */
export function flowsOf(lines: TextLine[], margins: Margins): Flow[] {
  const areTagged = hasParagraphTags(lines)
  return blocksOf(lines)
    .flatMap(atNewMargins)
    .flatMap(block => {
      // What stands beside some of the lines isn't where they end.
      const alone = block.filter(line => line.cells.length === 1 || hasMarker(line))
      const ends = endsOf(alone.length ? alone : block, margins)
      const flows: Flow[] = []
      const address = addressIn(block.map(({ text }) => text))
      for (const [i, line] of block.entries()) {
        const last = flows.at(-1)
        const isNamed = areTagged && !!last && areNamedApart(last.lines.at(-1)!, line)
        const open = isNamed || i >= address ? undefined : last
        const goesOn = (above: TextLine[]) => flowsOn(above, line, margins, ends)
        if (open && goesOn(open.lines)) open.lines.push(line)
        else if (open && areFirstLines(open.lines, line) && goesOn(open.lines.slice(-1))) {
          const heads = open.lines.splice(1)
          flows.push(...heads.map(head => ({ lines: [head], right: ends.right })))
          flows.at(-1)!.lines.push(line)
        } else flows.push({ lines: [line], right: ends.right })
      }
      return flows.flatMap(flow => (areApart(flow, flows) ? inLines(flow) : flow))
    })
}

/** Whether two lines are too far apart to be one text, which the even lines of an address or a title don't change. */
function areApart({ lines: [above, line, ...others] }: Flow, flows: Flow[]): boolean {
  if (!line || others.length || flows.some(({ lines }) => lines[0] !== above && lines.length > 1))
    return false
  return (line.base - above.base) / above.size > WIDEST[linkOf(above, line)]
}

const inLines = ({ lines, right }: Flow): Flow[] => lines.map(line => ({ lines: [line], right }))

/** Whether the file's tags name paragraphs. Some programs tag every line as one, also within a sentence. */
function hasParagraphTags(lines: TextLine[]): boolean {
  if (!lines.some(({ cells }) => cells[0].words[0].tag)) return false
  const rests = [...lines.keys()].filter(i => i && isMidSentence(lines[i - 1].text, lines[i].text))
  return 2 * rests.filter(i => areInTwoBlocks(lines[i - 1], lines[i])).length <= rests.length
}

function areInTwoBlocks(above: TextLine, line: TextLine): boolean {
  const last = above.cells.at(-1)!.words.at(-1)!.tag
  const next = line.cells[0].words[0].tag
  return !!last && !!next && last.block !== next.block
}

/** Whether the tags put two lines into different paragraphs. */
const areNamedApart = (above: TextLine, line: TextLine): boolean =>
  areInTwoBlocks(above, line) &&
  // The page number of an entry in a table of contents may be tagged apart.
  /\p{L}/u.test(line.text) &&
  !isMidSentence(above.text, line.text)

/** Whether each of some indented lines begins a paragraph, as those of a conversation do: the next one is further out. */
function areFirstLines(open: TextLine[], line: TextLine): boolean {
  const last = open.at(-1)!
  const isFirst = (first: TextLine) =>
    Math.abs(first.x - last.x) < SAME_START * last.size &&
    (first === last || endsSentence(first.text))
  const inset = last.x - line.x
  const isIndented = inset > SAME_START * last.size && inset < WIDEST_INDENT * last.size
  return open.length > 1 && isIndented && open.every(isFirst)
}

const isSameSize = (a: TextLine, b: TextLine) => Math.abs(a.size - b.size) < 0.12 * a.size
const isClause = ({ cells: [{ words }] }: TextLine) =>
  words.length > 1 && /\)$/.test(words[0].text) && isMarker(words[0].text)
const hasIndex = ({ cells, base, size }: TextLine) =>
  cells.some(({ words }) => words.some(word => Math.abs(word.base - base) > 0.1 * size))
const isBold = ({ cells }: TextLine) =>
  cells.every(({ words }) => words.every(({ look }) => look.b))

/** The lines in groups of one size and evenly spaced: each line belongs to the neighbour that is nearer. */
export function blocksOf(lines: TextLine[]): TextLine[][] {
  const steps = lines.slice(1).map((line, i) => {
    const above = lines[i]
    return isSameSize(above, line)
      ? (line.base - above.base) / above.size
      : Number.POSITIVE_INFINITY
  })
  const isJoined = steps.map(() => false)
  const belongs = (i: number): boolean => {
    const link = () => linkOf(lines[i], lines[i + 1])
    const around = [i - 1, i + 1].filter(k => isJoined[k] && steps[k] > LEAST_STEP)
    if (!around.length) return steps[i] < WIDEST.sentence && steps[i] < WIDEST[link()]
    const leading = Math.min(...around.map(k => steps[k]))
    // An index below a line needs room also where a sentence ends.
    const even = hasIndex(lines[i]) || hasIndex(lines[i + 1]) ? 2 * EVEN : EVEN
    return steps[i] < leading + even || (steps[i] < leading + PUSHED && link() === 'sentence')
  }
  let open = [...steps.keys()].sort((a, b) => steps[a] - steps[b])
  // Lines that join show how far apart those around them may be.
  for (let count = 0; count !== open.length; ) {
    count = open.length
    open = open.filter(i => {
      isJoined[i] = belongs(i)
      return !isJoined[i]
    })
  }
  const starts = [...lines.keys()].filter(i => !isJoined[i - 1])
  return starts.map((from, k) => lines.slice(from, starts[k + 1]))
}

/** A block in parts that each keep a left margin of their own, such as a quotation without room around it. */
function atNewMargins(block: TextLine[]): TextLine[][] {
  const isShared = (a: number, b: number) =>
    !!block[a] && !!block[b] && Math.abs(block[a].x - block[b].x) < SAME_START * block[a].size
  const widest = Math.max(...block.map(rightOf))
  const parts: TextLine[][] = []
  for (const [i, line] of block.entries()) {
    // The first line of a paragraph may be indented.
    const next = isShared(i, i + 1) ? i : i + 1
    const isNew = isShared(i - 2, i - 1) && !isShared(i - 1, i) && isShared(next, next + 1)
    // An item of a list goes on further in than it began.
    const hasEnded =
      i > 0 && fitsAfter(block[i - 1], line, widest) && !isMidSentence(block[i - 1].text, line.text)
    if (!i || (isNew && hasEnded && !isShared(i - 1, next))) parts.push([line])
    else parts.at(-1)!.push(line)
  }
  return parts
}

/** What two lines seem to be: parts of one sentence within the same margins, sentences, or any words. */
function linkOf(above: TextLine, line: TextLine): keyof typeof WIDEST {
  if (endsSentence(above.text)) return 'sentences'
  const isWithin = Math.abs(line.x - above.x) < WIDEST_INDENT * line.size
  return isWithin && isMidSentence(above.text, line.text) ? 'sentence' : 'words'
}

/** How the lines of a block end. */
interface Ends {
  /** Where its justified lines end, or else the text around it. */
  right: number
  /** How far its lines may go: a quotation has a margin of its own. */
  reach: number
  /** They were ended on purpose, as those of an address or a poem. */
  isStack: boolean
}

function endsOf(block: TextLine[], { left, right }: Margins): Ends {
  const flush = flushEnd(block, 0.5 * (right - left))
  if (flush) return { right: flush, reach: flush, isStack: false }
  const widest = Math.max(...block.map(rightOf))
  const later = [...block.keys()].filter(i => i && !endsSentence(block[i - 1].text))
  if (later.length < 2) return { right, reach: right, isStack: false }
  // Lines of running text take what they have room for, and mostly begin with a small letter.
  const early = later.filter(i => fitsAfter(block[i - 1], block[i], widest))
  const anew = later.filter(i => !/^["'“‘([]?[\p{Ll}\p{Lo}]/u.test(block[i].text))
  const short = later.filter(i => block[i - 1].text.split(' ').length < FEW_WORDS)
  // In a narrow column, all lines are short, and as long as they can be.
  const isNarrow = !early.length && later.length > NARROW_LINES
  const isStack =
    4 * early.length > later.length ||
    3 * anew.length > 2 * later.length ||
    (2 * short.length > later.length && !isNarrow)
  // An address or a list may be as wide as its column, which doesn't tell then where its lines had to end.
  const isOwnWidth = right - widest < SPACE * block[0].size
  const isList = isOwnWidth && early.length > 0 && short.length === later.length
  const reach = !isStack ? widest : isList ? Number.POSITIVE_INFINITY : right
  return { right, reach, isStack }
}

/** The end that justified lines share. Overfull ones don't move it. */
function flushEnd(lines: TextLine[], leastWidth: number): number | undefined {
  const ends = lines
    .filter(({ w }) => w > leastWidth)
    .map(rightOf)
    .sort((a, b) => b - a)
  const count = Math.max(3, Math.ceil(ends.length / 4))
  return ends.find((end, i) => i <= ends.length / 3 && end - ends[i + count - 1] < 1)
}

/** The right margin that long lines show, justified or ragged; none when too few end near it. */
export function commonEnd(lines: TextLine[], leastWidth: number): number | undefined {
  const long = lines.filter(({ w }) => w > leastWidth).sort((a, b) => rightOf(b) - rightOf(a))
  const [widest] = long
  const near = long.filter(line => rightOf(widest) - rightOf(line) < 0.1 * widest.w).length
  const isShared = near >= Math.max(3, 0.3 * lines.length)
  return flushEnd(long, leastWidth) ?? (isShared ? rightOf(widest) : undefined)
}

function flowsOn(open: TextLine[], line: TextLine, margins: Margins, ends: Ends): boolean {
  const last = open.at(-1)!
  const leader = leaderOf(last.text)
  const leadsToFigure = !!leader && (leader.isToPage || /\d/.test(leader.target))
  if (line.cells.length > 1 || leadsToFigure) return false
  const rtl = readsFromRight(last.text)
  const start = (piece: { x: number; w: number }) => (rtl ? -rightOf(piece) : piece.x)
  const shift = start(line) - start(last)
  const isCentred = Math.abs(line.x + line.w / 2 - last.x - last.w / 2) < 1 && Math.abs(shift) > 1
  if (last.cells.length > 1 && !hasMarker(last)) {
    const isUnder = (cell: TextCell) => Math.abs(start(cell) - start(line)) < last.size
    if (!last.cells.some(isUnder)) return false
    // An address doesn't go on with the facts beside it.
    const isProse =
      last.cells.some(({ text }) => hasSentence(text)) || isMidSentence(last.text, line.text)
    if (!isProse && !isUnder(last.cells.at(-1)!)) return false
  } else if (!isCentred && Math.abs(shift) > (open.length > 1 ? 0.6 : 8) * last.size) return false
  if (startsAnew(open, line, margins, ends)) return false
  const sameEnd = last.cells[0].words[0].look.invisible ? SAME_END_SCANNED : SAME_END
  // Justified lines beside a picture end where their neighbours do.
  const endsWith = (other?: TextLine) =>
    !!other && Math.abs(rightOf(other) - rightOf(last)) < sameEnd * last.size
  const isText =
    hasSentence(last.text) && !isFixedPitch(last) && /^["'“‘(]?[\p{L}\d]/u.test(line.text)
  const isJustified = isText && !isCentred && (endsWith(open.at(-2)) || endsWith(line))
  return isJustified || isFull(last, line, { shift, isCentred, rtl }, margins, ends)
}

/** Whether its marker or its font shows that a line begins a paragraph. */
function startsAnew(
  open: TextLine[],
  line: TextLine,
  { typed }: Margins,
  { reach }: Ends
): boolean {
  const last = open.at(-1)!
  const hasEnded = endsSentence(last.text) || fitsAfter(last, line, reach)
  // Within a sentence, a dash or a number at the start of a line is no marker.
  if (listMarkerOf(line.text) && (hasEnded || listMarkerOf(open[0].text))) return true
  if ((isClause(line) && hasEnded) || countsOn(open[0].text, line.text)) return true
  if (isNextEntry(last.text, line.text, open[0].text)) return true
  if (isNumberedCode(line) || isNumberedCode(last)) return true
  if (!typed && isFixedPitch(line) && hasEnded) return true
  if (!typed && isFixedPitch(last) && (open.length === 1 || isFixedPitch(line))) return true
  const isTitle = open.length === 1 && isBold(last) && !line.cells[0].words[0].look.b
  if (isTitle) return reach - rightOf(last) > last.size
  // A title without room above it begins after a sentence, and ends early.
  const isNext = isBold(line) && !last.cells.at(-1)!.words.at(-1)!.look.b
  return isNext && endsSentence(last.text) && reach - rightOf(line) > 2 * line.size
}

/** Whether a line has no room for the first word of the next, or was else ended on purpose. */
function isFull(
  last: TextLine,
  line: TextLine,
  { shift, isCentred, rtl }: { shift: number; isCentred: boolean; rtl: boolean },
  { left, right }: Margins,
  { reach, isStack }: Ends
): boolean {
  // Below a centred text stand a place and a date, or a name.
  const isOther = isCentred && line.w < last.w / 2 && endsSentence(last.text)
  if (isOther && !endsSentence(line.text)) return false
  const [before, after] = [last.x - left, reach - rightOf(last)]
  // Lines of one width may be justified as well, but then they are running text.
  const isRagged = Math.abs(shift) > 1 || !hasSentence(last.text)
  const isFlushRight = Math.abs(rightOf(line) - rightOf(last)) < 1 && isRagged && before > last.w
  const room = isCentred ? before + after : rtl || isFlushRight ? before : after
  if (room < firstWordWidth(line) + (isCentred ? 4 : 1) * last.size) return true
  // But ragged text often leaves more room than that.
  const isLong = last.w > LONG * last.size || (!isStack && last.w > 0.5 * (right - left))
  return (isLong || /\p{L}-$/u.test(last.text)) && isMidSentence(last.text, line.text)
}

/** Whether a line's first word would have had room at the end of the line above. */
export const fitsAfter = (above: TextLine, line: TextLine, right: number) =>
  right - rightOf(above) > firstWordWidth(line) + SPACE * line.size

function firstWordWidth({ cells, size }: TextLine): number {
  const { words } = cells[0]
  if (isCjk(words[0].text[0])) return size
  const end = words.findIndex(({ spaced }, i) => i && spaced)
  return words.slice(0, end < 0 ? undefined : end).reduce((sum, { w }) => sum + w, 0)
}
