// Tables without a grid, whose columns show only in how their cells line up.
import { leaderOf } from '../leaders'
import type { Rect } from '../rects'
import { bottomOf, holdsCentre, padRect, rightOf, unionRects } from '../rects'
import { isMidSentence } from '../text-lines'
import { hasMarker, isListing, isOneNumber } from './lines'
import type { Align, TableBlock, TableCell, TextLine } from './model'
import { withNarrowColumns } from './narrow-columns'
import type { PageSource, Phrase, Word } from './source-types'
import { MOST_COLUMNS, tableCell } from './table-cells'

export interface Stretch {
  x: number
  w: number
}

/** The stretch that a column's cells cover, and the lines that have one of them. */
interface Column extends Stretch {
  lines: Set<TextLine>
}

const overlap = (a: Stretch, b: Stretch) => Math.min(rightOf(a), rightOf(b)) - Math.max(a.x, b.x)

function widen(column: Stretch, by: Stretch): void {
  const right = Math.max(rightOf(column), rightOf(by))
  column.x = Math.min(column.x, by.x)
  column.w = right - column.x
}

/**
 * Cells that overlap from above are one column, however they are aligned. The rows with most cells come
 * first, and their narrow ones, so that a heading over several columns doesn't melt them into one.
 */
export function findColumns(lines: TextLine[]): Column[] {
  const cells = lines.flatMap(line => line.cells.map(({ x, w }) => ({ x, w, line })))
  let columns: Column[] = []
  const shareLine = (a: Column, b: Column) => [...a.lines].some(line => b.lines.has(line))
  const absorb = (into: Column, other: Column) => {
    widen(into, other)
    for (const line of other.lines) into.lines.add(line)
    columns = columns.filter(column => column !== other)
  }
  cells.sort((a, b) => b.line.cells.length - a.line.cells.length || a.w - b.w)
  for (const { x, w, line } of cells) {
    const own = { x, w, lines: new Set([line]) }
    const met = columns.filter(column => overlap(column, own) > 0)
    if (!met.length) columns.push(own)
    else if (!met.some((a, i) => met.slice(i + 1).some(b => shareLine(a, b))))
      for (const other of [own, ...met.slice(1)]) absorb(met[0], other)
  }
  columns.sort((a, b) => a.x - b.x)
  // A heading at the left of its column may miss the figures at the right.
  const isHeading = ({ lines: [line] }: Column, { lines: below }: Column) =>
    line === lines[0] || (line.cells.length > 2 && [...below].every(({ base }) => base > line.base))
  for (let i = 0; i + 1 < columns.length; i++) {
    const [heading, next] = columns.slice(i)
    const isAlone = heading.lines.size === 1 && isHeading(heading, next)
    if (isAlone && !shareLine(heading, next)) absorb(heading, next)
  }
  return columns
}

/** The column that a piece of text overlaps most, or lies nearest to. */
export function columnAt(columns: Stretch[], piece: Stretch): number {
  const overlaps = columns.map(column => overlap(column, piece))
  return overlaps.indexOf(Math.max(...overlaps))
}

const isRow = (line: TextLine) =>
  line.cells.length > 1 &&
  !isListing(line) &&
  // Dots lead to one page number in a table of contents, and to several figures in accounts.
  !(leaderOf(line.text)?.isToPage && !/\d {4}\S*\d$/.test(line.text)) &&
  !hasMarker(line)

/** Lines from top to bottom, of which those that form tables are replaced by them. */
export function withAlignedTables(
  source: PageSource,
  lines: TextLine[]
): (TextLine | TableBlock)[] {
  const found: (TextLine | TableBlock)[] = []
  const isClose = (i: number) =>
    i < lines.length && lines[i].y - bottomOf(lines[i - 1]) < 1.8 * lines[i].size
  for (let from = 0, to = 1; from < lines.length; from = to++) {
    if (!isRow(lines[from])) {
      found.push(lines[from])
      continue
    }
    const rows = [[lines[from]]]
    for (; to < lines.length && isClose(to); to++) {
      const line = lines[to]
      const open = rows.at(-1)!
      const phrases = atColumns(rows, line)
      const isWrapped =
        isTight(lines[to - 1], line) &&
        open[0].cells.slice(1).some(({ x }) => Math.abs(x - line.x) < 1)
      const isRest = isRestOfName(rows, line, isClose(to + 1) ? lines[to + 1] : undefined)
      if ((isWrapped && line.cells.length === 1) || isRest) open.push(line)
      else if (isRow(line) || fitsColumns(rows, phrases)) rows.push([{ ...line, phrases }])
      else break
    }
    const above = found.at(-1)
    const header = above && 'cells' in above && isClose(from) ? atColumns(rows, above) : []
    const hasHeader = fitsColumns(rows, header)
    const table = tableOf(
      source,
      hasHeader ? [[{ ...(above as TextLine), phrases: header }], ...rows] : rows
    )
    if (table && hasHeader) found.pop()
    found.push(...(table ? [table] : lines.slice(from, to)))
  }
  return found
}

/** In ems: by how much the lines of one cell are closer to each other than rows. */
const CLOSER = 0.04

/**
 * Whether a line is closer to the row above it than rows are to each other, and so goes on with its words.
 * `pitch`: how far the rows are apart, where none follows.
 */
export function isCloser(above: TextLine, line: TextLine, next?: TextLine, pitch = 0): boolean {
  const room = next ? next.base - line.base : pitch
  return Number.isFinite(room) && line.base - above.base < room - CLOSER * line.size
}

const FIGURE = /^[^\p{L}]*(?:\p{L}{1,3}\.?[^\p{L}]*)?\d[^\p{L}]*(?:\p{L}{1,3}\.?)?$/u

/** Whether a line goes on with the name of the last row, whose other cells have figures. */
export function isRestOfName(rows: TextLine[][], line: TextLine, next?: TextLine): boolean {
  const open = rows.at(-1)!
  const above = open.at(-1)!
  const [name, ...figures] = open[0].cells
  if (line.cells.length > 1 || !isTight(above, line) || Math.abs(line.x - name.x) > 1) return false
  if (!figures.some(({ text }) => FIGURE.test(text))) return false
  // Numbered lines count on, and have no names.
  if (![name, line].every(({ text }) => /\p{L}/u.test(text))) return false
  const others = rows.flat().flatMap(({ cells }) => cells.slice(1).map(({ x }) => x))
  if (rightOf(line) > Math.min(...others)) return false
  const pitches = rows.slice(1).map(([{ base }], i) => base - rows[i].at(-1)!.base)
  return (
    isMidSentence(above.cells[0].text, line.text) ||
    isCloser(above, line, next && isRow(next) ? next : undefined, Math.min(...pitches))
  )
}

const isTight = (above: TextLine, line: TextLine) => line.base - above.base < 1.4 * line.size

/** In ems: the least gap between the cells of a table whose other rows show its columns. */
const NARROWEST_GAP = 0.4

/** The line's phrases, divided where a column begins although the gap before it is narrow. */
function atColumns(rows: TextLine[][], { phrases, size }: TextLine): Phrase[] {
  const hasGap = ({ words }: Phrase) =>
    words.some((word, i) => i && word.x - rightOf(words[i - 1]) > NARROWEST_GAP * size)
  if (!phrases.some(hasGap)) return phrases
  const columns = findColumns(rows.flat().filter(isRow))
  return phrases.flatMap(phrase => {
    const parts: Word[][] = []
    let [last, right] = [-1, 0]
    for (const [i, word] of phrase.words.entries()) {
      const column = columnAt(columns, word)
      const isInside = i > 0 && isOneNumber(phrase.words[i - 1], word)
      const isNew = column !== last && !isInside && word.x - right > NARROWEST_GAP * size
      if (!parts.length || isNew) parts.push([])
      parts.at(-1)!.push(word)
      last = column
      right = rightOf(word)
    }
    if (phrase.angle || parts.length < 2) return phrase
    return parts.map(words => {
      const [{ x }] = words
      return { ...phrase, words, x, w: rightOf(words.at(-1)!) - x }
    })
  })
}

/** Whether a line without wide gaps still has a phrase in each column. */
function fitsColumns(rows: TextLine[][], phrases: Phrase[]): boolean {
  if (phrases.length < 2) return false
  const columns = findColumns(rows.flat().filter(isRow))
  const isInOne = (phrase: Phrase) =>
    columns.filter(column => overlap(column, phrase) > 0).length === 1
  return (
    phrases.every(isInOne) &&
    new Set(phrases.map(one => columnAt(columns, one))).size === columns.length
  )
}

/** Whether what was parted are figures and what stands beside them, not a number and what it counts. */
const isAtFigures = ({ cells }: TextLine, parts: TextLine): boolean =>
  parts.cells.length > cells.length &&
  parts.cells.every(({ x, text }, i) => {
    if (cells.some(cell => cell.x === x)) return true
    const before = parts.cells[i - 1].text
    return (i > 1 && FIGURE.test(before)) || (/\p{L}{2}/u.test(before) && /^\W*\d/.test(text))
  })

function tableOf(source: PageSource, found: TextLine[][]): TableBlock | null {
  const parted = withNarrowColumns(found.flat())
  const rows = found.map(lines =>
    lines.map(line => {
      const parts = parted.shift()!
      return isAtFigures(line, parts) ? parts : line
    })
  )
  const columns = findColumns(rows.flat().filter(isRow))
  const shared = columns.filter(({ lines }) => lines.size > 1 || rows.length === 2).length
  const isTable =
    rows.length > 1 && shared > 1 && 2 * shared > columns.length && columns.length <= MOST_COLUMNS
  return isTable ? alignedTable(source, rows, columns) : null
}

/** A table of these rows. `bars`: the rules that run across it, where it has them. */
export function alignedTable(
  source: PageSource,
  rows: TextLine[][],
  columns: Stretch[],
  bars?: Rect[]
): TableBlock {
  const slots = rows.map(lines => {
    const row = columns.map((): Phrase[] => [])
    for (const phrase of lines.flatMap(line => line.phrases))
      row[columnAt(columns, phrase)].push(phrase)
    return row
  })
  const boxes = rows.map(unionRects)
  const text = unionRects(boxes)
  const { size } = rows[0][0]
  // Each column reaches as far as the text in it does, short of its neighbours.
  const extents = columns.map((column, c) => {
    const isOwn = (phrase: Phrase) =>
      columns.every(other => other === column || overlap(other, phrase) <= 0)
    return unionRects([{ ...column, y: 0, h: 0 }, ...slots.flatMap(row => row[c].filter(isOwn))])
  })
  const aligns = columns.map((_, c) =>
    columnAlign(slots.flatMap(row => (row[c].length ? unionRects(row[c]) : [])))
  )
  // Rules and shading show how far the table reaches beyond its text.
  const around = padRect(text, size)
  const isOfTable = (mark: Rect) =>
    mark.y >= around.y && bottomOf(mark) <= bottomOf(around) && overlap(mark, text) > 0
  const reach = unionRects([
    padRect(text, size / 2),
    ...[...source.rules, ...source.fills].filter(isOfTable)
  ])
  const edges = source.fills
    .filter(fill => fill.h > size && isOfTable(fill))
    .flatMap(fill => [fill.x, rightOf(fill)])
  const xs = [
    bars?.[0].x ?? text.x - size / 2,
    ...extents.slice(1).map(({ x }, c) => {
      const end = rightOf(extents[c])
      // Shaded cells show where their columns meet.
      const edge = edges.find(at => at > end && at < x)
      if (edge !== undefined) return edge
      return aligns[c + 1] === 'left' && aligns[c] === 'left'
        ? Math.max((x + end) / 2, x - size / 2)
        : (x + end) / 2
    }),
    bars
      ? rightOf(bars[0])
      : aligns.at(-1) === 'left'
        ? Math.max(rightOf(reach), rightOf(text) + 1.5 * size)
        : rightOf(text) + size / 2
  ]
  const ys = [
    text.y - size / 5,
    ...boxes.slice(1).map(({ y }, r) => (y + bottomOf(boxes[r])) / 2),
    bottomOf(text) + size / 5
  ]
  const bb = { x: xs[0], y: ys[0], w: xs.at(-1)! - xs[0], h: ys.at(-1)! - ys[0] }
  const drawn = source.rules.filter(rule => rule.w && holdsCentre(padRect(bb, size), rule))
  // A rule may be drawn in pieces, and the edges of shaded rows are none.
  const rules = bars
    ? bars.filter(bar => drawn.some(({ y }) => Math.abs(y - bar.y) < 1))
    : drawn.filter(({ w }) => w > bb.w / 2)
  // A heading over several columns has a rule of their width below it.
  const headed = (row: Phrase[], below: number) => {
    const own = unionRects(row)
    const rule = source.rules.find(
      one =>
        one.w &&
        one.w < bb.w - size &&
        Math.abs(one.y - below) < size / 2 &&
        holdsCentre({ ...one, y: own.y, h: own.h }, own)
    )
    return rule ? unionRects([own, rule]) : own
  }
  const isRuled = (y: number) => rules.some(rule => Math.abs(rule.y - y) < size / 2)
  const cells = slots.map((row, r) => {
    const borders = { top: isRuled(ys[r]), bottom: isRuled(ys[r + 1]), left: false, right: false }
    const made: TableCell[] = []
    for (let c = 0; c < row.length; c++) {
      if (!row[c].length) continue
      const extent = headed(row[c], ys[r + 1])
      const reaches = (k: number) => row[k]?.length === 0 && overlap(columns[k], extent) > 0
      const taken = made.length ? made.at(-1)!.column + made.at(-1)!.colSpan : 0
      let [from, to] = [c, c + 1]
      while (from > taken && reaches(from - 1)) from--
      while (reaches(to)) to++
      for (let k = taken; k < from; k++) made.push(cellOf([], k, k + 1))
      made.push(cellOf(row[c], from, to))
    }
    for (let k = made.reduce((sum, cell) => sum + cell.colSpan, 0); k < row.length; k++)
      made.push(cellOf([], k, k + 1))
    return made

    function cellOf(phrases: Phrase[], from: number, to: number): TableCell {
      const box = { x: xs[from], y: ys[r], w: xs[to] - xs[from], h: ys[r + 1] - ys[r] }
      const cell = {
        ...tableCell(source, phrases, box),
        column: from,
        colSpan: to - from,
        rowSpan: 1,
        borders
      }
      return to - from > 1 ? cell : { ...cell, align: aligns[from] }
    }
  })
  return { kind: 'table', page: source.i, bb, xs, ys, rows: cells }
}

/** The edge on which most cells of a column agree. */
function columnAlign(cells: Stretch[]): Align {
  const agreement = (share: number) => {
    const places = cells.map(({ x, w }) => x + share * w)
    return Math.max(
      0,
      ...places.map(place => places.filter(other => Math.abs(other - place) < 1).length)
    )
  }
  const scores = [agreement(0), agreement(1), agreement(0.5)]
  return (['left', 'right', 'center'] as const)[scores.indexOf(Math.max(...scores))]
}
