// Moves what stands below edited text, so that the page has room for it. Page objects keep their operators, and
// the comments, links and fields on them come along.
import type { Push } from '../../common/line-marks'
import { apply, invert, type Matrix } from '../../common/matrix'
import type { ObjectChange } from '../content/content-rewriting'
import { type PdfValue, Ref } from '../file/pdf-syntax'
import { movedGeometry } from '../pages/transformed-annots'
import type { Rect } from '../types'
import type { BlockChange, BlockSource } from './editing-types'
import { type Area, makeRoom, type Paragraph, type Thing } from './making-room'
import { markerLength, type OldLine, type OldText } from './old-text'
import type { PageGlyphs } from './page-glyphs'
import { ASCENT, DESCENT, type PageThing, PageThings } from './page-things'
import { type PathShift, shiftedPath } from './path-shifts'
import type { NewLine } from './reflow'

/** A block with the lines that it is to have. */
export interface Edit {
  source: BlockSource
  old: OldText
  lines: NewLine[]
  change?: Pick<BlockChange, 'texts' | 'columns' | 'tables' | 'cellEnd'>
}

/** One of the parts of a block that make room one after the other. */
interface Part extends Edit {
  /** Of which edit it is a part. */
  of: number
  /** How much further down the next part begins than it did. */
  growth?: number
}

interface PageRoom {
  /** The lines of each edit, which another one above may have moved, and what it has pushed down. */
  edits: { lines: NewLine[]; pushed: Push[] }[]
  /** Of the objects that move. */
  changes: Map<number, ObjectChange>
  /** How far they move up. */
  shifts: Map<number, number>
  /** Moves the annotations. */
  moveAnnots(): void
}

/** A drawing with more objects than this is no text to make room in. */
const MOST_OBJECTS = 30_000
const STILL = 0.05
/** In sizes of the text. */
const SAME_ROW = 0.05

/**
 * Makes room for edits of text that runs along the page as it shows, for which `upright` turns PDF space. The
 * objects from `first` on aren't the page's own.
 */
export function roomFor(page: PageGlyphs, upright: Matrix, edits: Edit[], first: number): PageRoom {
  const room: PageRoom = {
    edits: edits.map(({ lines, source }) => ({ lines, pushed: source.pushed ?? [] })),
    changes: new Map(),
    shifts: new Map(),
    moveAnnots: () => {}
  }
  const changesHeight = ({ old, lines }: Edit) =>
    Math.abs(lines.at(-1)!.baseline - old.lines.at(-1)!.baseline) > STILL
  if (!edits.some(changesHeight) || first > MOST_OBJECTS) return room
  const reader = new PageThings(page, upright, edits[0]!.change?.texts)
  const parts = edits.flatMap(partsOf)
  const { steps, placed } = pushAll(page, reader, parts, first)
  room.edits = edits.map((_, i) => {
    const own = placed.filter((_, k) => parts[k]!.of === i)
    return {
      lines: own.flatMap(({ lines }) => lines),
      pushed: own.flatMap(({ pushed }) => pushed)
    }
  })
  const back = invert(upright)
  const annots = new Map<number, Matrix>()
  for (const [{ ks = [], annot }, shifts] of steps) {
    const by = shifts.reduce((sum, shift) => sum + shift.by, 0)
    const matrix: Matrix = [1, 0, 0, 1, ...apply(back, 0, -by)]
    const isBent = shifts.some(({ cut }) => cut !== undefined)
    if (!isBent && Math.abs(by) < 0.001) continue
    if (annot !== undefined) annots.set(annot, matrix)
    for (const k of ks) {
      room.shifts.set(k, -by)
      room.changes.set(
        k,
        isBent
          ? {
              operators: shiftedPath(page, reader.frame, k, shifts),
              unclipped: reader.isCutWhenStretched(k, matrix)
            }
          : { matrix, movesClips: reader.isCutBy(k, matrix) }
      )
    }
  }
  room.moveAnnots = () => moveAnnots(page, annots)
  return room
}

/** The rows of a table, parted where one has grown, so that the rules between the others move with them. */
function partsOf(edit: Edit, of: number): Part[] {
  const { source, old, lines } = edit
  if (!source.lines.some(({ isRow }) => isRow)) return [{ ...edit, of }]
  const parts: Part[] = []
  let [from, start, shift] = [0, 0, 0]
  const endPart = (to: number, end: number, growth?: number) =>
    parts.push({
      of,
      growth,
      source: {
        ...source,
        lines: source.lines.slice(from, to),
        pushed: parts.length ? [] : source.pushed
      },
      old: { ...old, lines: old.lines.slice(from, to) },
      lines: lines.slice(start, end).map(line => ({ ...line, baseline: line.baseline + shift })),
      change: edit.change
    })
  for (const [i, { repeats, soft, baseline }] of lines.entries()) {
    const at = repeats && !soft ? old.lines.indexOf(repeats) : -1
    const by = (repeats?.baseline ?? 0) - baseline
    if (at <= from || Math.abs(by - shift) < STILL) continue
    endPart(at, i, by - shift)
    ;[from, start, shift] = [at, i, by]
  }
  endPart(old.lines.length, lines.length)
  return parts
}

/** Lets each edit push what is below it, from the top down, and answers how everything else has moved. */
function pushAll(
  page: PageGlyphs,
  reader: PageThings,
  edits: Part[],
  first: number
): { steps: Map<PageThing, PathShift[]>; placed: PageRoom['edits'] } {
  const all: PageRoom['edits'] = []
  const editOf = new Map<number, number>()
  for (const [i, { source }] of edits.entries())
    for (const { ks, bars, bullet } of source.lines)
      for (const k of [...ks, ...bars, ...(bullet ?? [])]) editOf.set(k, i)
  let things = [...reader.annots(), ...reader.things(first)]
  const shifts = new Map<PageThing, PathShift[]>()
  const shift = (thing: PageThing, step: PathShift) => {
    shifts.set(thing, [...(shifts.get(thing) ?? []), step])
    if (step.cut === undefined) thing.top += step.by
    thing.bottom += step.by
    if (thing.baseline !== undefined) thing.baseline += step.by
  }
  const canStretch = (thing: Thing, cut: number) => {
    const [k] = (thing as PageThing).ks ?? []
    const steps = [...(shifts.get(thing) ?? []), { cut, by: 0 }]
    return k !== undefined && !!shiftedPath(page, reader.frame, k, steps)
  }
  const order = [...edits.keys()].sort(
    (a, b) => edits[b].old.lines[0].baseline - edits[a].old.lines[0].baseline
  )
  for (const i of order) {
    const { old, lines, source, change, growth, of } = edits[i]
    const own = things.filter(({ ks = [] }) => ks.some(k => editOf.get(k) === i))
    const by = (shifts.get(own[0]!) ?? []).reduce((sum, step) => sum + step.by, 0)
    for (const thing of own) shifts.delete(thing)
    things = things.filter(thing => !own.includes(thing))
    const placed = lines.map(line => ({ ...line, baseline: line.baseline - by }))
    const now = lineThings(placed, reader.frame)
    // The lines at its end that only move, as the rows of a table do with what stands in them.
    const isCell = (change?.cellEnd ?? 0) > -old.lines.at(-1)!.baseline - reader.frame[5]
    const count =
      isCell || growth !== undefined ? 0 : rowsAfter(old, placed, things, by, reader.frame)
    const head = { ...old, lines: old.lines.slice(0, old.lines.length - count) }
    const upper = now.slice(0, now.length - count)
    // An emptied row has no text, but keeps its room.
    if (!upper.length) upper.push(...oldThings(head.lines, by, reader.frame))
    const paragraph = paragraphOf(head, upper, by, reader.frame, source.pushed ?? [])
    const rows = oldThings(old.lines.slice(head.lines.length), by, reader.frame)
    if (growth !== undefined) paragraph.now.bottom = paragraph.old.bottom + growth
    paragraph.columns = columnsAround(paragraph.old, change?.columns)
    paragraph.tables = change?.tables?.map(areaOf)
    paragraph.cellEnd = change?.cellEnd
    paragraph.areRows = source.lines.some(({ isRow }) => isRow)
    const made = makeRoom(paragraph, [...things, ...rows], reader.page, canStretch)
    const { moves, stretches, cut, pushed } = made
    for (const [i, row] of rows.entries()) {
      const at = placed.length - count + i
      const baseline = old.lines[head.lines.length + i]!.baseline - by - (moves.get(row) ?? 0)
      placed[at] = { ...placed[at]!, baseline }
      moves.delete(row)
    }
    // On a full page the next rows stand below their rules, rather than under the new letters.
    const next = things.filter(({ ks = [] }) => edits[editOf.get(ks[0]!) ?? -1]?.of === of)
    const { bottom } = paragraph.now
    if (growth && !moves.size && next.some(({ top }) => top < bottom))
      for (const thing of next) moves.set(thing, growth)
    for (const [thing, by] of moves) shift(thing, { by })
    for (const [thing, by] of stretches) shift(thing, { by, cut })
    all[i] = { lines: placed, pushed }
    things.push(...lineThings(placed, reader.frame))
  }
  return { steps: shifts, placed: all }
}

/**
 * How many lines at the end of a block have stayed as they were and have others in their rows, which must move with
 * them: the cells of a column that was edited further up.
 */
function rowsAfter(
  { lines: old }: OldText,
  lines: NewLine[],
  things: Thing[],
  by: number,
  [, , , , , y0]: Matrix
): number {
  let count = 0
  while (count < Math.min(old.length, lines.length) - 1) {
    const line = old.at(-1 - count)!
    const isSame = repeats(lines.at(-1 - count)!, line)
    const baseline = by - line.baseline - y0
    const hasOthers = things.some(
      ({ kind, baseline: other }) =>
        kind === 'text' && Math.abs(other! - baseline) < SAME_ROW * line.size
    )
    if (!isSame || line.soft || !hasOthers) break
    count++
  }
  return count
}

/** In letters: so much of an entry may change when its list counts on. */
const NUMBER = 4

/** Whether a line is an old one, perhaps with another number in front. */
function repeats({ placed, repeats }: NewLine, line: OldLine): boolean {
  if (repeats) return repeats === line
  const kept = placed.filter(({ piece }) => piece.kept && piece.owner.line === line)
  const most = Math.max(placed.length, line.clusters.length)
  return kept.length > NUMBER && kept.length >= most - NUMBER && !!markerLength(line.clusters)
}

/** The columns among which this stands in one. */
function columnsAround({ left, right, top, bottom }: Area, columns: Rect[][] = []): Area[] {
  const areas = columns.map(band => band.map(areaOf))
  const isIn = (column: Area) => left < column.right && right > column.left
  const band = areas.find(
    band => bottom > band[0]!.top && top < band[0]!.bottom && band.filter(isIn).length === 1
  )
  return band ?? []
}

const areaOf = ({ x, y, w, h }: Rect): Area => ({ left: x, top: y, right: x + w, bottom: y + h })

/** How the planner sees a block that stands `by` lower than it did. */
function paragraphOf(
  old: OldText,
  now: Thing[],
  by: number,
  [, , , , x0, y0]: Matrix,
  pushed: Push[]
): Paragraph {
  const baselines = old.lines.map(({ baseline }) => by - baseline - y0)
  const { size } = old.lines[0]
  const last = old.lines.at(-1)!
  const steps = now.slice(1).map(({ baseline }, i) => baseline! - now[i].baseline!)
  const top = baselines[0] - ASCENT * size
  return {
    old: {
      left: x0 + Math.min(...old.lines.map(({ left }) => left)),
      right: x0 + Math.max(...old.lines.map(({ right }) => right)),
      top,
      bottom: baselines.at(-1)! + DESCENT * last.size
    },
    now: {
      left: Math.min(...now.map(({ left }) => left)),
      right: Math.max(...now.map(({ right }) => right)),
      top,
      bottom: now.at(-1)!.bottom
    },
    baselines,
    size,
    lead: Math.max(size, steps.length ? Math.min(...steps) : 1.2 * size),
    pushed
  }
}

function oldThings(lines: OldLine[], by: number, [, , , , x0, y0]: Matrix): PageThing[] {
  return lines.map(({ left, right, baseline: up, size }) => {
    const baseline = by - up - y0
    return {
      kind: 'text',
      left: x0 + left,
      right: x0 + right,
      top: baseline - ASCENT * size,
      bottom: baseline + DESCENT * size,
      baseline,
      size,
      text: ''
    }
  })
}

/** Lines are placed in the upright frame, whose origin is no corner of the page. */
function lineThings(lines: NewLine[], [, , , , x0, y0]: Matrix): PageThing[] {
  return lines
    .filter(({ placed }) => placed.length)
    .map(({ placed, baseline: up }) => {
      const size = Math.max(...placed.map(({ piece }) => piece.look.size))
      const baseline = -up - y0
      return {
        kind: 'text',
        left: x0 + Math.min(...placed.map(({ x }) => x)),
        right: x0 + Math.max(...placed.map(({ x, w }) => x + w)),
        top: baseline - ASCENT * size,
        bottom: baseline + DESCENT * size,
        baseline,
        size,
        text: ''
      }
    })
}

function moveAnnots({ stream }: PageGlyphs, moves: Map<number, Matrix>): void {
  if (!moves.size) return
  const { file } = stream
  const annots = file.list(stream.entry('Annots')).map((annot, i): PdfValue => {
    const matrix = moves.get(i)
    if (!matrix) return annot
    const moved = movedGeometry(file, file.dict(annot), matrix)
    if (!(annot instanceof Ref)) return moved
    file.set(annot.num, moved)
    return annot
  })
  if (annots.some(annot => !(annot instanceof Ref))) stream.setEntry('Annots', annots)
}
