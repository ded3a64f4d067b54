// Plans how a page makes room for a paragraph that has grown, and closes up again when one has shrunk: what
// stands below moves, up to the first free space that takes the difference. Here y grows downwards.
import type { Push } from '../../common/line-marks'
import { columnsBeside, inOtherColumns, isNextLine, linesOf } from './columns-beside'

export interface Area {
  left: number
  top: number
  right: number
  bottom: number
}

/** Something on the page. Text has a baseline. */
export interface Thing extends Area {
  kind: 'text' | 'path' | 'picture' | 'mark'
  baseline?: number
  size?: number
  text?: string
  /** Whether it is a form field. */
  isField?: boolean
  /** The line that it is part of, and the text to which that belongs, as far as the editor knows them. */
  line?: number
  flow?: number
  /** Whether the file calls it a running header or footer. */
  isRunning?: boolean
  /** Whether it can't be moved, as the words of a scan, which belong to a picture. */
  isStuck?: boolean
}

export interface Paragraph {
  old: Area
  now: Area
  /** Those that it had. */
  baselines: number[]
  size: number
  /** From baseline to baseline. */
  lead: number
  /** What it has pushed down so far. */
  pushed: Push[]
  /** Those in one of which it stands, where the page's text is set in columns. */
  columns?: Area[]
  /** All tables of the page. */
  tables?: Area[]
  /** How far down its cell reaches, which may have several rows beside it. */
  cellEnd?: number
  /** Whether its lines are rows of a table, each of which may have a box of its own. */
  areRows?: boolean
}

interface Room {
  moves: Map<Thing, number>
  /** The frames and rules around the paragraph of which only what lies below `cut` moves. */
  stretches: Map<Thing, number>
  cut: number
  pushed: Push[]
}

// In sizes of the text, or in lines where it says so. The counts are from a page each of 240 documents, with 4,338
// paragraphs that have something below them.
/** 4 next lines reach further up beside the last one of a paragraph; texts in its row do by a whole size. */
const LINE_SLACK = 0.3
/** Of 508 rules close below a paragraph, 7 begin further up. */
const EDGE_SLACK = 0.06
/** Of 13,112 gaps between texts in a row, 71 % are narrower. The 8 % up to 0.7 may be spaces or columns. */
const WORD_GAP = 0.5
/** In lines: wider gaps than this are free space and no part of the layout. 13 % are, and no clear step divides them. */
const WIDEST_GAP = 2.6
/** In lines: a shorter paragraph draws up what follows within this distance. 6 % of what is below is further away. */
const FOLLOWS = 6
/** 29 % of the gaps below paragraphs are narrower, in lines, so what is left of one doesn't look crowded. */
const LEAST_REST = 0.5
/** The cells of a row stand on one baseline. */
const SAME_ROW = 0.05
/** In points. 139 of 10,415 neighbouring baselines are closer, by rounding, and only 24 up to twice as far apart. */
const STILL = 0.05
/** In points: the rules between the columns of a table are thinner than this. */
const MAX_RULE = 3
/** In points: printers leave so much of a page white. */
const UNPRINTED = 18

interface Band extends Area {
  things: Thing[]
}

interface Way {
  areTexts?: true
  isTight?: true
  isFull?: true
}

/**
 * How the room is looked for until nothing is torn. Paragraphs of neighbouring columns may begin at the same heights, as
 * the cells of a table do; and a gap may take the text that becomes narrower than others. On a full page several gaps
 * share in it, and lines with nothing but blanks are gaps.
 */
const WAYS: Way[] = [{}, { areTexts: true }, { isTight: true }, { isFull: true }]
const FULL = WAYS.length - 1

export function makeRoom(
  paragraph: Paragraph,
  things: Thing[],
  page: Area,
  canStretch: (thing: Thing, cut: number) => boolean,
  way = 0
): Room {
  const { old, now, pushed } = paragraph
  const nothing: Room = { moves: new Map(), stretches: new Map(), cut: 0, pushed }
  if (Math.abs(now.bottom - old.bottom) < STILL) return nothing
  const below = whatIsBelow(paragraph, things, page, WAYS[way]!)
  const { bands, growth } = below
  if (!bands.length || Math.abs(growth) < STILL) return nothing
  // What it has taken without moving anything it gives back in the same way.
  const taken = { ...nothing, pushed: [...pushed, { by: growth, end: 0, rest: 0 }] }
  if (growth > 0 && now.bottom < (paragraph.cellEnd ?? 0)) return taken
  // On a slide nothing may stand under it, but only further down at its side.
  const [left, right] = [Math.min(old.left, now.left), Math.max(old.right, now.right)]
  const isUnder = (thing: Thing) => thing.left < right && thing.right > left
  const isFree = !bands.some(band => band.things.some(isUnder))
  if (isFree && growth > 0) return taken
  const findSteps = growth < 0 ? stepsUp : way === FULL ? stepsInAll : stepDown
  const steps = findSteps(paragraph, below)
  if (!steps) return way < FULL ? makeRoom(paragraph, things, page, canStretch, FULL) : taken
  const hasMoved = pushed.some(({ end }) => end)
  if (!steps.moves.length || (isFree && !hasMoved))
    return growth > 0 ? taken : { ...nothing, pushed: steps.pushed }
  const room = roomBy(steps, paragraph, below, canStretch)
  if (room && !tears(room, paragraph, things, below.neighbours)) return room
  if (way + 1 < FULL) return makeRoom(paragraph, things, page, canStretch, way + 1)
  return growth > 0 ? taken : nothing
}

type Below = ReturnType<typeof whatIsBelow>

function whatIsBelow(
  paragraph: Paragraph,
  things: Thing[],
  page: Area,
  { areTexts, isTight, isFull }: Way
) {
  const { old, now, size, lead } = paragraph
  const otherColumns = columnsBeside(paragraph, things, areTexts)
  const isMark = ({ kind, left, right }: Thing) =>
    kind === 'mark' || (!!isFull && kind === 'text' && right <= left)
  const flow = things.filter(thing => !otherColumns.has(thing) && !thing.isRunning)
  const column = flow.filter(thing => !isMark(thing))
  const isTall = ({ kind, top, bottom }: Thing) =>
    kind !== 'text' && bottom - top > 0.6 * (page.bottom - page.top)
  const running = things.filter(thing => thing.isRunning && thing.top > old.bottom)
  const level = column.filter(thing => !isTall(thing))
  const { floor, foot, footer } = floorOf(level, running, paragraph, page)
  const isBelow = ({ kind, top }: Thing) =>
    top >= old.bottom - (kind === 'text' ? LINE_SLACK : EDGE_SLACK) * size
  const below = column.filter(thing => isBelow(thing) && !footer.has(thing))
  const beside = matesOf(paragraph, column, below)
  const isPageFrame = (thing: Thing) => isTall(thing) && thing.bottom > floor - size
  const around = column.filter(
    thing =>
      !isBelow(thing) && !beside.has(thing) && !isPageFrame(thing) && isAround(thing, paragraph)
  )
  const edges = new Map(around.map(thing => [{ ...thing, top: thing.bottom }, thing]))
  const bands = bandsOf([...below.filter(thing => !beside.has(thing)), ...edges.keys()])
  // Larger text beside it may reach down to where the next line begins, and leaves that no room.
  const ends = Array.from(beside, ({ bottom }) => bottom).filter(
    end => !bands[0] || end <= bands[0].top
  )
  const [from, to] = [old.bottom, now.bottom].map(end => Math.max(end, ...ends)) as [number, number]
  const gaps = [...bands, { top: floor }].map(({ top }, i) => top - (bands[i - 1]?.bottom ?? from))
  const apart = inOtherColumns(paragraph, things)
  return {
    /** What stands below the paragraph in its column. */
    bands,
    /** Above each band, and below the last one. */
    gaps,
    /** The largest gap that is part of the page's layout. */
    usual: isTight ? LEAST_REST * lead : usualGap(column, paragraph),
    /** The lower edges of what goes on from beside the paragraph, which are in the bands, and what they belong to. */
    edges,
    /** Where the first gap begins, and by how much the paragraph narrows it. */
    from,
    growth: to - from,
    /** The top of the footer, or else the page's lower edge. */
    foot,
    /** How far down the last band may go. */
    lowest: Math.min(foot - STILL, page.bottom - UNPRINTED),
    /** What moves with the things around it. */
    marks: flow.filter(isMark),
    /** All things whose lines may be torn. */
    neighbours: [...otherColumns, ...column].filter(
      thing => !beside.has(thing) && !apart.has(thing)
    )
  }
}

/** What moves and what is stretched by these steps; undefined if a frame can't be. */
function roomBy(
  { moves: steps, pushed }: Steps,
  { size }: Paragraph,
  { bands, gaps, edges, marks, from }: Below,
  canStretch: (thing: Thing, cut: number) => boolean
): Room | undefined {
  const shiftOf = (band: number) =>
    steps.reduce((sum, { by, count }) => sum + (band < count ? by : 0), 0)
  const moves = new Map<Thing, number>()
  const stretches = new Map<Thing, number>()
  for (const [i, { things }] of bands.entries()) {
    const by = shiftOf(i)
    if (!by) break
    for (const thing of things) {
      const around = edges.get(thing)
      if (around) stretches.set(around, by)
      else moves.set(thing, by)
    }
  }
  const middle = Math.min(from + Math.max(0, gaps[0]!) / 2, bands[0]!.top - 0.001)
  for (const mark of marks) {
    const at = (mark.top + mark.bottom) / 2
    const band = bands.findIndex(({ bottom }) => bottom >= at)
    if (at > middle && band >= 0 && shiftOf(band)) moves.set(mark, shiftOf(band))
  }
  // The round corners of a frame may begin beside the last line.
  const cut = [middle, from, from - size].find(at =>
    [...stretches.keys()].every(thing => canStretch(thing, at))
  )
  return cut === undefined ? undefined : { moves, stretches, cut, pushed }
}

/** Whether something would be torn that belongs together. */
function tears(room: Room, paragraph: Paragraph, things: Thing[], neighbours: Thing[]): boolean {
  return (
    [...room.moves.keys()].some(({ isStuck }) => isStuck) ||
    [...room.stretches.keys()].some(({ kind }) => kind !== 'path') ||
    hitsOthers(room, things) ||
    tearsLine(room, things) ||
    tearsText(room, things) ||
    partsBoxes(room, things) ||
    partsLines(room, neighbours, paragraph)
  )
}

/** Whether a frame, a background or a rule goes on from beside the paragraph's lines to below them. */
function isAround(thing: Thing, { old, size, areRows, cellEnd = 0 }: Paragraph): boolean {
  const { kind, left, right, top, bottom } = thing
  // What is painted behind a single line of several belongs to that line. The rules of a table may have a part for
  // each line, of which the last one grows, and end with its letters.
  const isRule = right - left < MAX_RULE && bottom - top > MAX_RULE
  const slack = (isRule ? -EDGE_SLACK : EDGE_SLACK) * size
  if (kind === 'text' || bottom < old.bottom + slack) return false
  // Beside a cell of several rows, each may have a part of its own.
  const end = isRule ? Math.max(old.bottom, cellEnd) : old.bottom
  if (kind === 'path') return top < (isRule || areRows ? end - size : old.top) + LINE_SLACK * size
  return left < old.right && right > old.left
}

function bandsOf(things: Thing[]): Band[] {
  const bands: Band[] = []
  for (const thing of things.toSorted((a, b) => a.top - b.top)) {
    const last = bands.at(-1)
    if (last && thing.top < last.bottom + 0.01) {
      last.things.push(thing)
      last.bottom = Math.max(last.bottom, thing.bottom)
    } else bands.push({ ...thing, things: [thing] })
  }
  return bands
}

/** The largest gap that is part of the page's layout, such as that above a heading. */
function usualGap(things: Thing[], { old, lead }: Paragraph): number {
  const bands = bandsOf([...things.filter(isLevel(lead)), { ...old, kind: 'text' }])
  const gaps = bands.slice(1).map(({ top }, i) => top - bands[i].bottom)
  return Math.max(LEAST_REST * lead, ...gaps.filter(gap => gap < WIDEST_GAP * lead))
}

/** Backgrounds would hide the gaps between what stands on them. */
const isLevel =
  (lead: number) =>
  ({ kind, top, bottom }: Thing) =>
    kind !== 'path' || bottom - top < 2 * lead

interface Steps {
  /** How many of the bands move, and how far. */
  moves: { by: number; count: number }[]
  pushed: Push[]
}

/** Narrows the first gap that stays wide enough, or else the widest one. */
function stepDown(
  { lead, size, pushed }: Paragraph,
  { bands, gaps, usual, edges, foot, lowest, growth: by }: Below
): Steps | undefined {
  const isEdge = (i: number) => !!bands[i]?.things.every(thing => edges.has(thing))
  const leastAt = (i: number) => (!bands[i] ? 0 : isEdge(i) ? LEAST_REST * size : usual)
  let count = gaps.findIndex((gap, i) => gap - by >= leastAt(i) - STILL)
  if (count < 0) {
    const widest = gaps.indexOf(Math.max(...gaps.slice(0, -1)))
    const fits = gaps[widest] - by >= LEAST_REST * lead
    // Text in the margin is better than text over text.
    if (!fits && lowest - bands.at(-1)!.bottom < by) return undefined
    count = fits ? widest : bands.length
  }
  if (!count) return { moves: [], pushed }
  const push = { by, end: bands[count]?.top ?? foot, rest: gaps[count] - by }
  const last = pushed.at(-1)
  const isSame = last && Math.abs(last.end - push.end) < STILL
  const before = isSame ? pushed.slice(0, -1) : pushed
  if (isSame) push.by += last.by
  return { moves: [{ by, count }], pushed: [...before, push] }
}

/** Lets the widest gaps give what they can, and the one at the page's end what is left above its margin. */
function stepsInAll(
  { lead, pushed }: Paragraph,
  { bands, gaps, foot, lowest, growth }: Below
): Steps | undefined {
  const free = gaps.map((gap, i) =>
    i < bands.length ? gap - LEAST_REST * lead : lowest - bands.at(-1)!.bottom
  )
  const moves: Steps['moves'] = []
  let left = growth
  const inner = [...bands.keys()].slice(1).sort((a, b) => free[b]! - free[a]!)
  for (const count of [...inner, bands.length]) {
    const by = Math.min(left, free[count]!)
    if (by < STILL) continue
    moves.push({ by, count })
    left -= by
  }
  if (left > STILL) return undefined
  const pushes = moves.map(({ by, count }) => {
    const further = moves.reduce((sum, other) => sum + (other.count > count ? other.by : 0), 0)
    return { by, end: bands[count] ? bands[count].top + further : foot, rest: gaps[count]! - by }
  })
  return { moves, pushed: [...pushed, ...pushes] }
}

/** What was pushed down comes back first; the rest follows a paragraph that is shorter than it was. */
function stepsUp({ lead, pushed }: Paragraph, { bands, gaps, foot, growth }: Below): Steps {
  let by = -growth
  const left = [...pushed]
  const steps: Steps = { moves: [], pushed: left }
  const now = [...gaps]
  const ends = [...bands.map(({ top }) => top), foot]
  while (by > STILL) {
    const last = left.pop()
    const found = last ? countOf(last, now, ends) : undefined
    if (last && found === undefined) continue
    const wide = now.findIndex((gap, i) => i > 0 && gap > FOLLOWS * lead)
    const count = found ?? (wide < 0 ? bands.length : wide)
    const step = last && last.by < by + STILL ? last.by : by
    if (count) steps.moves.push({ by: -step, count })
    now[count] += step
    if (last && last.by > step + STILL)
      left.push({ ...last, by: last.by - step, rest: last.rest && last.rest + step })
    by -= step
  }
  return steps
}

/** How many bands a push has moved, as far as they are still there. */
function countOf({ end, rest }: Push, gaps: number[], ends: number[]): number | undefined {
  if (!end) return 0
  // Text that has come close to a footer hides that it is one.
  const same = ends.findIndex(top => Math.abs(top - end) < STILL)
  if (same > 0) return same
  const last = ends.length - 1
  const alike = [...gaps.keys()].filter(i => i > 0 && i < last && Math.abs(gaps[i] - rest) < 0.2)
  return alike.sort((a, b) => Math.abs(ends[a] - end) - Math.abs(ends[b] - end))[0]
}

/**
 * What stands beside the paragraph, above all that is below it: the other cells of its row, and the picture round which
 * it flows. They stay, also what of them is lower than the paragraph.
 */
function matesOf(
  { old, size, cellEnd = 0 }: Paragraph,
  things: Thing[],
  below: Thing[]
): Set<Thing> {
  const isUnder = ({ left, right }: Area) => left < old.right && right > old.left
  const isInset = ({ kind, left, right, top }: Thing) =>
    kind === 'picture' && top < old.bottom && (left > old.left + size || right < old.right - size)
  const next = Math.min(...below.filter(isUnder).map(({ top }) => top))
  const mates = new Set<Thing>()
  const candidates = things
    .filter(thing => (thing.kind === 'text' ? !isUnder(thing) : isInset(thing)))
    .filter(({ bottom }) => bottom > old.top)
    .filter(({ bottom }) => bottom < next + LINE_SLACK * size)
    .sort((a, b) => a.top - b.top)
  const isMate = (thing: Thing) => {
    const follows = (mate: Thing) =>
      thing.top - mate.bottom < 0.6 * size && thing.left < mate.right && thing.right > mate.left
    const isBeside = thing.bottom < cellEnd || thing.top < old.bottom - LINE_SLACK * size
    return isBeside || [...mates].some(follows)
  }
  for (const thing of candidates) {
    // The names in a table's rows move with the figures there, which may stand beside what is under a heading.
    const isApart = (other: Thing) =>
      Math.abs(other.baseline! - thing.baseline!) < SAME_ROW * size && !isMate(other)
    if (isMate(thing) && !candidates.some(isApart)) mates.add(thing)
  }
  return mates
}

/** How far down text may go, and the page number or footer that stays below. */
function floorOf(
  things: Thing[],
  running: Thing[],
  { old, now, lead, size, pushed }: Paragraph,
  page: Area
): { floor: number; foot: number; footer: Set<Thing> } {
  const bands = bandsOf(things.filter(isLevel(lead)))
  const lowest = Math.max(old.bottom, ...things.map(({ bottom }) => bottom))
  if (running.length) {
    const foot = Math.min(...running.map(thing => thing.top))
    return { floor: Math.max(lowest, foot - lead), foot, footer: new Set() }
  }
  // What has made room before is no footer, however low it stands now.
  const least = Math.max(
    old.bottom,
    (pushed.at(-1)?.end ?? 0) - STILL,
    page.bottom - LOWEST_PART * (page.bottom - page.top)
  )
  for (let first = bands.length - 1; first > 0 && bands[first]!.top > least; first--) {
    const above = bands[first - 1]!.bottom
    const foot = bands[first]!.top
    if (foot - above <= 0.8 * lead || !isFooter(bands.slice(first), page, size, lead)) continue
    const footer = new Set(bands.slice(first).flatMap(band => band.things))
    return { floor: Math.max(old.bottom, above, foot - 0.8 * lead), foot, footer }
  }
  const side = Math.min(...things.map(({ left }) => left), now.left) - page.left
  const top = Math.min(...things.map(thing => thing.top), old.top) - page.top
  const margin = Math.min(Math.max(Math.min(side, top), 28), 72)
  return { floor: Math.max(lowest, page.bottom - margin), foot: page.bottom, footer: new Set() }
}

/** Footers stand in this part of a page's height, and most of them in its margin. */
const LOWEST_PART = 0.2
const MARGIN_PART = 0.1
const PAGE_NUMBER = /^[^\p{L}]*\p{N}[^\p{L}]*$|\bpage\s*\d/iu

/** Whether the last bands of a page look like one. */
function isFooter(bands: Band[], page: Area, size: number, lead: number): boolean {
  const { bottom } = bands.at(-1)!
  if (bottom - bands[0]!.top >= 4 * lead) return false
  const texts = bands.flatMap(band => band.things).filter(({ kind }) => kind === 'text')
  const words = texts
    .sort((a, b) => a.baseline! - b.baseline! || a.left - b.left)
    .map(({ text }) => text)
    .join('')
  const isInMargin = bottom > page.bottom - MARGIN_PART * (page.bottom - page.top)
  return (
    texts.length > 0 &&
    (PAGE_NUMBER.test(words) ||
      (isInMargin && /\p{N}|[|·•©]|https?:|www\./u.test(words)) ||
      texts.every(text => text.size! < 0.92 * size))
  )
}

/** Whether a text beside the paragraph would be torn between two of its lines. Rows may move apart. */
function partsLines(
  { moves }: Room,
  things: Thing[],
  { old, baselines, size }: Paragraph
): boolean {
  const isText = ({ kind }: Thing) => kind === 'text'
  const near = things.filter(
    thing =>
      isText(thing) &&
      !moves.has(thing) &&
      thing.bottom > old.bottom - 2 * size &&
      !baselines.some(baseline => Math.abs(baseline - thing.baseline!) < LINE_SLACK * size)
  )
  const top = Math.max(...near.map(({ bottom }) => bottom)) + size
  const moved = [...moves.keys()].filter(thing => isText(thing) && thing.top < top)
  const [lines, next] = [near, moved].map(some => linesOf(some, size, WORD_GAP))
  return lines!.some(line => next!.some(other => isNextLine(line, other, size)))
}

/** Whether only some lines of a known text would move. */
function tearsText({ moves }: Room, things: Thing[]): boolean {
  const moved = new Set(Array.from(moves.keys(), ({ flow }) => flow))
  return things.some(
    thing => thing.flow !== undefined && moved.has(thing.flow) && !moves.has(thing)
  )
}

/** In points: boxes that were drawn in one row differ by less. */
const SAME_BOX = 0.5

/** Whether only some of the boxes in a row would move, such as cards with a figure each. */
function partsBoxes({ moves, stretches }: Room, things: Thing[]): boolean {
  const boxes = things.filter(
    thing =>
      thing.kind === 'path' &&
      Math.min(thing.right - thing.left, thing.bottom - thing.top) > 2 * MAX_RULE
  )
  const staying = boxes.filter(box => !moves.has(box) && !stretches.has(box))
  const isBeside = (a: Area, b: Area) => a.left > b.right || a.right < b.left
  const isSame = (a: number, b: number) => Math.abs(a - b) < SAME_BOX
  // Those that grow with their words may be as wide as each other, and stand about one middle.
  const isInRow = (a: Area, b: Area) =>
    isSame(a.top, b.top)
      ? isSame(a.bottom, b.bottom)
      : isSame(a.top + a.bottom, b.top + b.bottom) && isSame(a.right - a.left, b.right - b.left)
  return boxes.some(
    box => moves.has(box) && staying.some(other => isBeside(box, other) && isInRow(box, other))
  )
}

/** Whether words that follow each other on a line would move apart. */
function tearsLine({ moves }: Room, things: Thing[]): boolean {
  const rowOf = ({ baseline }: Thing) => Math.round(10 * baseline!)
  const texts = things
    .filter(({ kind }) => kind === 'text')
    .sort((a, b) => rowOf(a) - rowOf(b) || a.left - b.left)
  return texts.slice(1).some((text, i) => {
    const before = texts[i]!
    const isNear = text.left - before.right < WORD_GAP * text.size!
    return isNear && rowOf(text) === rowOf(before) && moves.get(text) !== moves.get(before)
  })
}

/** Whether something that moves lands on what stays. */
function hitsOthers({ moves, stretches }: Room, things: Thing[]): boolean {
  if (!moves.size) return false
  const isFirm = ({ kind }: Thing) => kind === 'text' || kind === 'picture'
  const moved = [...moves.keys()].filter(isFirm)
  const [top, bottom] = [
    Math.min(...moved.map(thing => thing.top + Math.min(0, moves.get(thing)!))),
    Math.max(...moved.map(thing => thing.bottom + Math.max(0, moves.get(thing)!)))
  ]
  const staying = things.filter(
    thing =>
      isFirm(thing) &&
      !moves.has(thing) &&
      !stretches.has(thing) &&
      thing.bottom > top &&
      thing.top < bottom
  )
  const meets = (a: Area, b: Area, by: number) =>
    Math.min(a.right, b.right) - Math.max(a.left, b.left) > 1 &&
    Math.min(a.bottom + by, b.bottom) - Math.max(a.top + by, b.top) > 1
  return staying.some(other =>
    moved.some(thing => meets(thing, other, moves.get(thing)!) && !meets(thing, other, 0))
  )
}
