// Tells the columns beside a paragraph, which go on by themselves, from the cells in its rows, which don't. Where the
// page's text is set in columns, its layout says so. Side bars and captions are told by their places.
import { median } from '../../common/median'
import type { Area, Paragraph, Thing } from './making-room'

// In sizes of the text.
const GUTTER = 0.6
const FRAMES_GUTTER = 0.25
const WORD_GAP = 1
const SAME_ROW = 0.2
const LINE_GAP = 0.6
const CAPTION_GAP = 1.2
const LEVEL = 0.3
const NEAR = 0.3
const [RUNNING_WIDTH, NARROW_WIDTH] = [11, 8]
/** In points: the lines of a frame are thinner than this. */
const MAX_RULE = 3
/** Comparing more texts than this takes time, and no page to read has them. */
const MOST = 20_000

interface Line extends Area {
  baseline: number
  line?: number
}

/** What stands in other columns than the paragraph. `areTexts`: whose rows only seem to be those of a table. */
export function columnsBeside(whole: Paragraph, all: Thing[], areTexts = false): Set<Thing> {
  const isInRows = inTableOf(whole)
  return new Set([...besideText(whole, all, areTexts)].filter(thing => !isInRows(thing)))
}

const isWithin = (thing: Area, { left, right, top, bottom }: Area) => {
  const [x, y] = [(thing.left + thing.right) / 2, (thing.top + thing.bottom) / 2]
  return x > left && x < right && y > top && y < bottom
}

/** Whether something stands in the table of which the paragraph is a cell: the rows below move as wholes. */
function inTableOf({ old, tables = [] }: Paragraph): (thing: Thing) => boolean {
  const own = tables.find(table => isWithin(old, table))
  return thing => !!own && isWithin(thing, own)
}

function besideText(whole: Paragraph, all: Thing[], areTexts: boolean): Set<Thing> {
  const others = new Set([...inOtherColumns(whole, all), ...inTablesBeside(whole, all)])
  const things = all.filter(thing => !others.has(thing))
  const texts = things.filter(({ kind }) => kind === 'text')
  if (texts.length > MOST) return others
  // The gaps between columns go by their text, however large a heading is.
  const usual = median(texts.flatMap(({ size }) => size ?? [])) ?? whole.size
  const paragraph = { ...whole, size: Math.min(whole.size, usual) }
  const toLeft = mirrored(paragraph, things)
  return new Set([
    ...others,
    ...staying(paragraph, columnBeside(paragraph, things, areTexts)),
    ...Array.from(
      staying(toLeft.paragraph, columnBeside(toLeft.paragraph, toLeft.things, areTexts)),
      thing => toLeft.of.get(thing)!
    )
  ])
}

/** What stands in the other columns of the page's text, with the pictures below their last lines. */
export function inOtherColumns({ old, columns = [] }: Paragraph, things: Thing[]): Set<Thing> {
  const at = columns.findIndex(({ left, right }) => left < old.right && right > old.left)
  if (at < 0) return new Set()
  const { left, right, top, bottom } = columns[at]!
  // A rule may stand in the middle of a gutter, and ink reach into it.
  const from = left - Math.max(0, left - (columns[at - 1]?.right ?? Number.NEGATIVE_INFINITY)) / 3
  const to = right + Math.max(0, (columns[at + 1]?.left ?? Number.POSITIVE_INFINITY) - right) / 3
  const isUnder = ({ kind, baseline }: Thing) => kind === 'text' && baseline! > bottom
  const end = Math.min(...things.filter(isUnder).map(thing => thing.top))
  return new Set(
    things.filter(
      thing => (thing.right < from || thing.left > to) && thing.bottom > top && thing.top < end
    )
  )
}

/** A table that begins beside the paragraph stays, unless it holds the answers to what stands before it. */
function inTablesBeside({ old, size, tables = [] }: Paragraph, things: Thing[]): Thing[] {
  return tables.flatMap(table => {
    const isBeside = table.left > old.right || table.right < old.left
    if (!isBeside || !reachesBeside(table, old)) return []
    const around = {
      left: table.left - size,
      top: table.top - size,
      right: table.right + size,
      bottom: table.bottom + size
    }
    const own = things.filter(
      thing =>
        isWithin(thing, table) &&
        thing.left > around.left &&
        thing.right < around.right &&
        thing.top > around.top &&
        thing.bottom < around.bottom
    )
    const before = things.filter(
      ({ left, right }) => right < table.left && right > old.left && left < old.right
    )
    const [lines, rows] = [before, own].map(some => linesOf(some, size, WORD_GAP))
    return sharesRows(lines!, rows!, size) ? [] : own
  })
}

/** A column that begins below a heading makes way when the heading grows over it. */
function staying({ old, now }: Paragraph, column: Thing[]): Thing[] {
  const isBelow = column.every(({ top }) => top >= old.bottom)
  return isBelow && column.some(({ left }) => left < now.right) ? [] : column
}

function mirrored(paragraph: Paragraph, things: Thing[]) {
  const turn = <T extends Area>(area: T): T => ({ ...area, left: -area.right, right: -area.left })
  const of = new Map(things.map(thing => [turn(thing), thing]))
  const { old, now } = paragraph
  return { paragraph: { ...paragraph, old: turn(old), now: turn(now) }, things: [...of.keys()], of }
}

/** The column at the right. */
function columnBeside(paragraph: Paragraph, things: Thing[], areTexts: boolean): Thing[] {
  const { old, size } = paragraph
  const isBehind = ({ kind, left, top, bottom }: Thing) =>
    kind !== 'text' && left < old.right && top < old.top && bottom > old.bottom
  const frame = new Set(sidesOfFrame(old, things))
  const drawn = things.filter(
    thing =>
      (thing.kind === 'path' || thing.kind === 'picture') && !isBehind(thing) && !frame.has(thing)
  )
  // A single letter at the start of a line may look like the edge of a column.
  const others: Area[] = [...drawn, ...linesOf(things, size, GUTTER)]
  const rules = drawn.filter(
    thing =>
      thing.left >= old.right && thing.right - thing.left < MAX_RULE && reachesBeside(thing, old)
  )
  // A rule may belong to the paragraph, as that beside the entries of a list, and the column begins behind it.
  const gutters = [old, ...rules]
    .map(({ right }) => gutterFrom(right, old, others, size))
    .filter(gutter => gutter !== undefined)
  if (!gutters.length) return []
  const beside = new Set<Thing>()
  let gutter: Gutter | undefined = gutters.reduce((a, b) => (b.end > a.end ? b : a))
  while (gutter) {
    for (const thing of columnBehind(gutter, paragraph, things, frame, areTexts)) beside.add(thing)
    // The amounts of a table below a heading stand where its column hasn't ended yet.
    const { left, crossing }: Gutter = gutter
    if (!crossing || crossing.left > old.right || crossing.right <= left) break
    gutter = gutterFrom(crossing.right, old, others, size)
  }
  return [...beside]
}

/** What stands at the other side of a gutter and is no cell in a row of the paragraph's column. */
function columnBehind(
  { left, right, start, end }: Gutter,
  paragraph: Paragraph,
  things: Thing[],
  frame: Set<Thing>,
  areTexts: boolean
): Thing[] {
  const { old, size, baselines } = paragraph
  const between = things.filter(({ top, bottom }) => top >= start && bottom <= end + 0.01)
  const column = withoutCutText(
    between.filter(thing => thing.left >= right - 0.01 && !frame.has(thing)),
    things.filter(({ top }) => top >= end),
    size
  )
  const own = between.filter(thing => thing.right <= left + 0.01)
  const [lines, beside] = [own, column].map(some => linesOf(some, size, WORD_GAP))
  const [ascent, descent] = [Math.min(...baselines) - old.top, old.bottom - Math.max(...baselines)]
  for (const baseline of baselines)
    lines.push({ ...old, top: baseline - ascent, bottom: baseline + descent, baseline })
  const least = areTexts ? NARROW_WIDTH : RUNNING_WIDTH
  const areRunning = isRunning(lines, least * size) && isRunning(beside, least * size)
  if (areRunning && (areTexts || !startTogether(lines, beside, size))) return column
  // Dates at the end of the rows, for example, may stand between them and a side bar. That begins further up; what
  // begins below the paragraph is a row of boxes, or the next part of the page.
  const apart = columnsIn(column, size).filter(some => {
    const beside = linesOf(some, size, WORD_GAP)
    // The labels of a form may be longer than what stands in its rows.
    const areRows =
      sharesRows(lines, beside, size) ||
      (lines.length > 3 && sharesRows(beside, lines, size)) ||
      areLabels(lines, beside, size) ||
      nameBoxes(beside, lines, own, size)
    const [top, bottom] = [Math.min, Math.max].map(pick =>
      pick(...beside.map(line => line.baseline))
    )
    const isBar =
      some.some(({ top }) => top < old.bottom) || goesOnTo(paragraph, own, top!, bottom!)
    return isBar && beside.length > 2 && !areRows
  })
  return [...apart.flat(), ...captionsIn(column, paragraph)]
}

/** In lines: the next paragraph or entry of a text is no further away. */
const NEXT_PARAGRAPH = 1.5

/** Whether the text of which a paragraph is part runs on beside what stands between these heights. */
function goesOnTo(
  { old, baselines, size, lead }: Paragraph,
  things: Thing[],
  top: number,
  bottom: number
) {
  let last = Math.max(...baselines)
  const isInText = ({ kind, left }: Thing) =>
    kind === 'text' && Math.abs(left - old.left) < NEAR * size
  for (const { baseline } of things.filter(isInText).sort((a, b) => a.baseline! - b.baseline!)) {
    if (baseline! - last > NEXT_PARAGRAPH * lead) break
    if (baseline! > last) last = baseline!
  }
  return last > top && last < bottom + lead && last > Math.max(...baselines)
}

const reachesBeside = ({ top, bottom }: Area, old: Area) => top < old.bottom && bottom > old.top

/** A free strip, how far up and down the page it goes, and what ends it. */
interface Gutter {
  left: number
  right: number
  start: number
  end: number
  crossing?: Area
}

/** The one at the right of `from`. */
function gutterFrom(from: number, old: Area, others: Area[], size: number): Gutter | undefined {
  let gutter = { left: from, right: Number.POSITIVE_INFINITY }
  /** The same between the texts alone, beside which frames and shadows may come closer. */
  let white = gutter
  const narrowed = ({ left, right }: typeof gutter, thing: Area, isLeft: boolean) =>
    isLeft
      ? { left: Math.max(left, thing.right), right }
      : { left, right: Math.min(right, thing.left) }
  /** Narrows the gutter, unless that closes it. */
  const passes = (thing: Area & { kind?: string }) => {
    const room = Math.min(GUTTER * size, (gutter.right - gutter.left) / 2)
    const isLeft = thing.left < gutter.left + room
    const now = narrowed(gutter, thing, isLeft)
    const next = thing.kind === 'text' ? narrowed(white, thing, isLeft) : white
    if (now.right - now.left < FRAMES_GUTTER * size || next.right - next.left < GUTTER * size)
      return false
    ;[gutter, white] = [now, next]
    return true
  }
  if (!others.filter(other => reachesBeside(other, old)).every(passes)) return undefined
  const under = others.filter(({ top }) => top >= old.bottom).sort((a, b) => a.top - b.top)
  const crossing = under.find(thing => !passes(thing))
  const end = crossing?.top ?? Number.POSITIVE_INFINITY
  const over = others.filter(({ bottom }) => bottom <= old.top).sort((a, b) => b.bottom - a.bottom)
  const start = over.find(thing => !passes(thing))?.bottom ?? Number.NEGATIVE_INFINITY
  return { ...gutter, start, end, crossing }
}

/** Things in columns that nothing crosses, from left to right. */
function columnsIn(things: Thing[], size: number): Thing[][] {
  const columns: { things: Thing[]; right: number }[] = []
  for (const thing of things.toSorted((a, b) => a.left - b.left)) {
    const last = columns.at(-1)
    if (last && thing.left < last.right + GUTTER * size) {
      last.things.push(thing)
      last.right = Math.max(last.right, thing.right)
    } else columns.push({ things: [thing], right: thing.right })
  }
  return columns.map(({ things }) => things)
}

/** The lines at both sides of a frame around the paragraph, where its upper or lower line or its background ends. */
function sidesOfFrame(old: Area, things: Thing[]): Thing[] {
  const paths = things.filter(({ kind }) => kind === 'path')
  const upright = paths.filter(
    ({ left, right, top, bottom }) =>
      right - left < MAX_RULE && top < old.top + MAX_RULE && bottom > old.bottom - MAX_RULE
  )
  const across = paths.filter(({ left, right }) => left < old.left && right > old.right)
  const isNear = (a: number, b: number) => Math.abs(a - b) < MAX_RULE
  return upright.filter(side => {
    const touches = ({ top, bottom }: Thing) =>
      top < side.bottom + MAX_RULE && bottom > side.top - MAX_RULE
    return across.some(
      line => touches(line) && (isNear(line.left, side.left) || isNear(line.right, side.right))
    )
  })
}

/** Text that goes on below the end of a column doesn't belong to it. */
function withoutCutText(column: Thing[], below: Thing[], size: number): Thing[] {
  const cut = below.filter(({ kind }) => kind === 'text')
  const left: Thing[] = []
  for (const thing of column.toSorted((a, b) => b.bottom - a.bottom)) {
    const goesOn = thing.kind === 'text' && cut.some(next => isNextLine(thing, next, size))
    const to = goesOn ? cut : left
    to.push(thing)
  }
  return left
}

/** Whether these look like two lines of one text. */
export const isNextLine = (line: Area, next: Area, size: number): boolean =>
  next.top >= line.bottom - LINE_GAP * size &&
  next.top - line.bottom < LINE_GAP * size &&
  Math.abs(next.left - line.left) < 2 * size

/** Joins texts of one line. Where that isn't known, they are no further apart than `gap`, in sizes of the text. */
export function linesOf(things: Thing[], size: number, gap: number): Line[] {
  const texts = things.filter(({ kind }) => kind === 'text')
  const lines: Line[] = []
  let row = 0
  for (const text of texts.sort((a, b) => a.baseline! - b.baseline! || a.left - b.left)) {
    while (row < lines.length && text.baseline! - lines[row].baseline > SAME_ROW * size) row++
    const isNear = (other: Line) =>
      text.left - other.right < gap * size && other.left - text.right < gap * size
    const line = lines
      .slice(row)
      .find(other => (text.line !== undefined && text.line === other.line) || isNear(other))
    if (!line) lines.push({ ...text, baseline: text.baseline! })
    else {
      line.left = Math.min(line.left, text.left)
      line.right = Math.max(line.right, text.right)
    }
  }
  return lines
}

/** Whether these are the lines of text that runs on, and no cells. */
function isRunning(lines: Line[], least: number): boolean {
  const widths = lines.map(({ left, right }) => right - left)
  const widest = Math.max(...widths)
  const full = widths.filter(width => width > 0.75 * widest)
  return lines.length > 3 && median(widths)! > least && full.length > 0.55 * lines.length
}

/** Whether the paragraphs of both start at the same heights, as those in the rows of a table do. */
function startTogether(lines: Line[], beside: Line[], size: number): boolean {
  const sides = [lines, beside].map(some => some.map(({ baseline }) => baseline))
  const top = Math.max(...sides.map(side => Math.min(...side))) - SAME_ROW * size
  const bottom = Math.min(...sides.map(side => Math.max(...side))) + SAME_ROW * size
  const [starts, others] = sides.map(side =>
    startsOf(
      side.filter(y => y > top && y < bottom),
      size
    )
  )
  const isShared = (one: number) => starts.some(other => Math.abs(one - other) < SAME_ROW * size)
  return others.length > 1 && starts.length === others.length && others.every(isShared)
}

/** The baselines with more room above them than others, without the first one. */
function startsOf(lines: number[], size: number): number[] {
  const baselines = lines.toSorted((a, b) => a - b)
  const steps = baselines.slice(1).map((baseline, i) => baseline - baselines[i]!)
  const usual = Math.min(...steps.filter(step => step > 0.8 * size))
  return baselines.slice(1).filter((_, i) => steps[i]! > 1.2 * usual)
}

/** Whether all lines stand beside the beginnings of others, as the dates of a CV do. */
function areLabels(lines: Line[], beside: Line[], size: number): boolean {
  const baselines = beside.map(({ baseline }) => baseline)
  const starts = [Math.min(...baselines), ...startsOf(baselines, size)]
  const isLevel = ({ baseline }: Line) =>
    starts.some(start => Math.abs(start - baseline) < SAME_ROW * size)
  return lines.length > 1 && lines.every(isLevel)
}

/** Whether the lines beside name what stands in their rows, some of them a box or a rule to write on, as in a form. */
function nameBoxes(beside: Line[], lines: Line[], things: Thing[], size: number): boolean {
  const boxes = things.filter(({ kind }) => kind === 'path' || kind === 'picture')
  const isIn = ({ baseline }: Line, { top, bottom }: Thing) =>
    baseline > Math.min(top, bottom - size) && baseline - size / 2 < bottom
  const named = beside.filter(line =>
    boxes.some(box => beside.every(other => isIn(other, box) === (other === line)))
  )
  const isLevel = ({ baseline }: Line) =>
    lines.some(other => Math.abs(other.baseline - baseline) < LEVEL * size)
  const others = beside.filter(line => !named.includes(line) && isLevel(line))
  return named.length > 1 && named.length + others.length > 0.7 * beside.length
}

/** Whether most lines beside have one of the others on their baseline. */
function sharesRows(lines: Line[], beside: Line[], size: number): boolean {
  const [top, bottom] = [Math.min, Math.max].map(pick => pick(...lines.map(line => line.baseline)))
  const near = beside.filter(({ baseline }) => baseline > top - size && baseline < bottom + size)
  // The small numbers of a list may stand halfway up its lines.
  const isWithin = (one: Line, other: Line) => one.top >= other.top && one.bottom <= other.bottom
  const isLevel = (one: Line, other: Line) =>
    Math.abs(one.baseline - other.baseline) < SAME_ROW * size || isWithin(one, other)
  const level = near.filter(one => lines.some(other => isLevel(one, other)))
  return level.length > 0.7 * near.length
}

/**
 * A picture that reaches from beside the paragraph to below it stays there, with the lines under it. So does a text
 * that isn't level with the paragraph's lines, as those of a caption.
 */
function captionsIn(column: Thing[], { old, baselines, size, tables = [] }: Paragraph): Thing[] {
  const isLevel = ({ baseline }: Thing) =>
    baselines.some(own => Math.abs(own - baseline!) < LEVEL * size)
  const apart = column.filter(
    thing =>
      thing.top < old.bottom &&
      !thing.isField &&
      (thing.kind === 'picture'
        ? thing.bottom > old.bottom
        : thing.kind === 'text' && thing.bottom > old.top && !isLevel(thing))
  )
  for (const thing of column.toSorted((a, b) => a.top - b.top)) {
    const isUnder = (other: Thing) =>
      thing.top > other.top &&
      thing.top - other.bottom < (other.kind === 'text' ? LINE_GAP : CAPTION_GAP) * size &&
      thing.left > other.left - size &&
      thing.right < other.right + size
    // The first row of a table may begin right below the picture.
    const isCell = tables.some(table => isWithin(thing, table))
    if (!isCell && !apart.includes(thing) && apart.some(isUnder)) apart.push(thing)
  }
  return apart
}
