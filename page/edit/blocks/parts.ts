// Brings what the engine knows of the parts of a page to its lines: which of them are one cell or one paragraph.
import { groupBy } from '../../../common/group-by'
import { markerOf } from '../../../common/list-markers'
import { rightOf } from '../../../common/rects'
import { endsJoining, endsSentence, isMidSentence, startsAsLabel } from '../../../common/text-lines'
import type { ObjectParts } from '../../../engine/grouping/object-parts'
import type { Rect } from '../../../engine/types'
import { unionRects } from '../../core/util'
import { fitsAfter, MAX_STACK_WORDS, PROSE_WORDS, startsAnew, wordsOf } from './line-breaks'
import {
  type BlockLine,
  fromLeft,
  groupLines,
  hasInk,
  type LinePart,
  lineOf,
  slopeOf,
  type TextObject
} from './lines'

/** As `groupLines`, where no line reaches from one part of the page into another. */
export function linesInParts(
  objects: TextObject[],
  rules: Rect[],
  known: Set<number>,
  found?: ObjectParts
): BlockLine[] {
  // On a page that lies askew the ends of the lines look like columns.
  if (!found || slopeOf(objects.filter(hasInk))) return groupLines(objects, rules, known)
  const byKey = new Map(found.rows.length ? objects.map(object => [object.k, object]) : [])
  const rows = found.rows
    .filter(ks => !ks.some(k => known.has(k)))
    .map(ks => ks.flatMap(k => byKey.get(k) ?? []))
    .filter(row => !isItem(row))
  if (rows.length) {
    const inRows = new Set(rows.flat())
    const others = objects.filter(object => !inRows.has(object))
    return [
      ...rows.flatMap(linesOfRow),
      ...linesInParts(others, rules, known, { ...found, rows: [] })
    ]
  }
  const partOf = new Map<number, LinePart>()
  const flowOf = new Map(found.flows.flatMap((ks, flow) => ks.map(k => [k, flow] as const)))
  for (const [id, { ks, ...part }] of found.parts.entries())
    for (const k of ks) partOf.set(k, { id, ...part, flow: flowOf.get(k) })
  // The blank at the end of a line goes with what was drawn before it, and an accent with its letter.
  let last: LinePart | undefined
  for (const [i, object] of objects.entries()) {
    const neighbour = [objects[i + 1], objects[i - 1]].find(
      other => other && partOf.has(other.k) && touches(object, other)
    )
    const part = hasInk(object) ? neighbour && partOf.get(neighbour.k) : last
    if (!partOf.has(object.k) && part) partOf.set(object.k, part)
    last = partOf.get(object.k)
  }
  return Array.from(
    groupBy(objects, ({ k }) => partOf.get(k)?.id),
    ([id, own]) => {
      const lines = groupLines(own, rules, known)
      if (id === undefined) return lines
      return withWideSpaces(lines, own).map(line => {
        line.part = partOf.get(line.obj.k)
        return line
      })
    }
  ).flat()
}

/** In ems. */
const SAME_BASELINE = 0.35
const TOUCHING = 0.2
/** In sizes of the text beside it: how far a raised figure is off the baseline. */
const RAISED = 0.5

/** Whether the only row of a table is a numbered sentence, between whose words the space may be as wide as a gap. */
function isItem(objects: TextObject[]): boolean {
  const inked = objects.filter(hasInk).sort(fromLeft)
  const line = inked.length ? lineOf(inked) : undefined
  return (
    !!line &&
    !!markerOf(line.text) &&
    wordsOf(line) > PROSE_WORDS &&
    /\p{L}\p{P}*$/u.test(line.text)
  )
}

/** The row of a table whose objects reach over several cells: only as one line it stays whole. */
function linesOfRow(objects: TextObject[]): BlockLine[] {
  const lines: TextObject[][] = []
  for (const object of objects.filter(hasInk).sort((a, b) => b.size - a.size)) {
    const line = lines.find(
      ([main]) => Math.abs(main!.base[1] - object.base[1]) < RAISED * main!.size
    )
    if (line) line.push(object)
    else lines.push([object])
  }
  return lines.map(own => ({ ...lineOf(own.sort(fromLeft)), isRow: true }))
}

function touches({ box, base, size }: TextObject, other: TextObject): boolean {
  const gap = Math.max(box.x - rightOf(other.box), other.box.x - rightOf(box))
  return gap < TOUCHING * size && Math.abs(base[1] - other.base[1]) < SAME_BASELINE * size
}

/** In ems. */
const FLUSH = 0.3

/** The lines of one part, in which the spaces of a justified line may be as wide as the gap between columns. */
function withWideSpaces(lines: BlockLine[], objects: TextObject[]): BlockLine[] {
  const rows = [...groupBy(lines, ({ base }) => Math.round(base)).values()]
  const left = Math.min(...lines.map(({ x }) => x))
  const right = Math.max(...lines.map(rightOf))
  const isFull = (row: BlockLine[]) => {
    const { x, w, size } = { ...unionRects(row), size: row[0]!.size }
    return x - left < FLUSH * size && right - x - w < FLUSH * size
  }
  // It spans the part, so there are no columns in it.
  const isJustified = rows.some(row => row.length === 1 && isFull(row))
  if (!isJustified || rows.length === lines.length) return lines
  return rows.flatMap(row => {
    if (row.length < 2 || !isFull(row)) return row
    const ks = new Set(row.flatMap(line => line.ks))
    return lineOf(objects.filter(({ k }) => ks.has(k)).sort(fromLeft))
  })
}

/** In ems: the lines of one part that are further apart stand in two columns, or a picture parts them. */
const MAX_STEP = 4
/** In ems: how far apart a line and the next one are at least and at most. */
const [LEAST_STEP, NEXT_STEP] = [0.8, 2]

/** The lines of each paragraph and each cell, and the `rest`: those that stand by themselves or aren't known. */
export function knownParagraphs(lines: BlockLine[]): { known: BlockLine[][]; rest: BlockLine[] } {
  const known: BlockLine[][] = []
  const rest: BlockLine[] = []
  for (const [id, own] of groupBy(lines, ({ part }) => part?.id)) {
    const isNamed = own[0]!.part?.isNamed
    if (id === undefined || (!isNamed && (own.length === 1 || areEntries(own)))) {
      rest.push(...own)
      continue
    }
    const stacks: BlockLine[][] = []
    for (const line of own) {
      const above = stacks.find(stack => isUnder(stack.at(-1)!, line))
      if (above) above.push(line)
      else stacks.push([line])
    }
    known.push(...stacks)
  }
  return { known, rest }
}

function isUnder(above: BlockLine, line: BlockLine): boolean {
  const step = (line.base - above.base) / Math.max(above.size, line.size)
  const overlap = Math.min(rightOf(line), rightOf(above)) - Math.max(line.x, above.x)
  if (overlap > 0) return step > 0.3 && step < MAX_STEP
  // Text that goes on below a picture at its left may have no line right above it.
  const goesOn = !endsSentence(above.text) && (line.x < above.x || !!line.part?.isNamed)
  return goesOn && step > LEAST_STEP && step < NEXT_STEP
}

/** With a small letter that is no abbreviation, as that of a street may be. */
const STARTS_SMALL = /^\p{Ll}(?!\p{Ll}{0,2}\.)/u

/** The dates, sums or names of a column only stand below each other, however even they are. */
function areEntries(lines: BlockLine[]): boolean {
  const isEntry = (line: BlockLine) => wordsOf(line) <= MAX_STACK_WORDS && startsAnew(line)
  if (!lines.every(isEntry)) return false
  for (const line of lines) line.part = undefined
  return true
}

/** The last letter of a line in whose middle a sentence stands. */
const STAYS_OPEN = /(?:[\p{Ll},]|\p{L}[-\u00ad\u2010]+)\s*$/u
/** Letters that have no capitals. */
const UNICASE = /\p{Lo}/u

/**
 * Whether lines that look like one text are one. Entries below each other look so, too: only that some line takes up
 * the sentence of the one before, or that they are long, tells for sure.
 */
export function areProse(lines: BlockLine[]): boolean {
  const right = Math.max(...lines.map(rightOf))
  const takesUp = (line: BlockLine, i: number) => {
    const before = lines[i - 1]
    if (!before || endsSentence(before.text) || !STAYS_OPEN.test(before.text)) return false
    return STARTS_SMALL.test(line.text) || !fitsAfter(before, line, right)
  }
  const words = lines.reduce((sum, line) => sum + wordsOf(line), 0)
  // Single words are labels, unless one goes on in the next line.
  const areLabels =
    words === lines.length && !lines.some(({ text }) => /[-\u00ad\u2010]\s*$/.test(text))
  return (
    words >= PROSE_WORDS * (lines.length - 0.5) ||
    lines.some(({ text }) => UNICASE.test(text)) ||
    (!areLabels && lines.some(takesUp))
  )
}

/** Whether a line goes on in the middle of a sentence, which entries and addresses never do. */
export const takesUpText = (before: BlockLine, { text }: BlockLine): boolean =>
  wordsOf(before) > 2 &&
  !endsSentence(before.text) &&
  (STARTS_SMALL.test(text) || endsJoining(before.text))

/**
 * Whether a line of a known part flows on from the one before. `isFull` says that it had no room there, as far as lines
 * like these tell, and `hasNoRoom` that the part is running text, in which this is no chance.
 */
export function flowsOn(
  before: BlockLine,
  line: BlockLine,
  { isFull, hasNoRoom }: { isFull: boolean; hasNoRoom: boolean }
): boolean {
  const { part } = line
  // The lines of a cell may be entries, too: "Sender" above a name and an address.
  const isFact = startsAsLabel(line.text) && !isMidSentence(before.text, line.text)
  const hasEnded = part?.room !== undefined && (isFact || fitsAfter(before, line, part.room, 0))
  if (part?.flow === before.part?.flow && !hasEnded) return true
  if (part?.isNamed && part.id === before.part?.id) {
    // Below the name of a dish stands what comes with it.
    const isName = hasEnded && before.w < part.room! / 2
    const isInCell = part.column !== undefined && STARTS_SMALL.test(line.text) && !isName
    if (isInCell || isMidSentence(before.text, line.text)) return true
    const isProse = wordsOf(before) >= PROSE_WORDS && !endsSentence(before.text)
    if ((hasNoRoom || (isFull && isProse)) && !startsAsLabel(line.text)) return true
  }
  return isFull && STARTS_SMALL.test(line.text)
}
