// The content of one cell of a table.
import { listMarkerOf } from '../list-markers'
import { bottomOf, type Rect, rightOf, unionRects } from '../rects'
import { cellText, isBrokenIn, lineOf, linesOf, readsFromRight, runsOf } from './lines'
import type { Align, TableBlock, TableCell, TextLine } from './model'
import { fillBehind } from './paragraphs'
import type { PageSource, Phrase } from './source-types'
import { overlap, type Stretch } from './table-columns'

/** Word processors take no more columns. */
export const MOST_COLUMNS = 63

/** In points: rules this close are one. */
export const SNAP = 2.5

type Span = [from: number, to: number]
type Place = Pick<TableCell, 'column' | 'colSpan' | 'rowSpan' | 'borders'>

/** Labels and answers of a form stand far apart; a currency sign and its amount are one. */
const hasTabs = ({ cells, text }: TextLine) =>
  cells.length > 1 && /\p{L}/u.test(text) && !readsFromRight(text)

/** In ems: what a cell leaves free beside a line that another figure would overfill. */
const FREE = 3

/** "g", "mm" or "°C", beside which a letter alone is a unit as well. */
const isShort = ({ words }: Phrase) => words.length === 1 && /^\P{N}{1,3}$/u.test(words[0].text)

/** In ems: what the edges of a cell leave free round its text. */
const ROOM = 1

/** A date, an amount or a word that is too long for its cell may go on in the next line, with fewer characters. */
function withWholeWords(lines: TextLine[], box: Rect, { phrases }: PageSource): TextLine[] {
  const isPart = ({ text }: TextLine) => /^\d[\d.,:/’'-]*$/.test(text)
  const [first, ...rest] = lines
  const last = rest.at(-1)
  const above = lines.at(-2)
  // A lone letter is the rest of a word that had no room for it. Else it is a unit: "Time" is measured in "s".
  const isRest = last && /^\p{Ll}$/u.test(last.text) && /^\p{L}{3,}$/u.test(above!.text)
  const isUnit = (unit: Phrase) => unit.base === last!.base && unit.x !== last!.x && isShort(unit)
  if (isRest && box.w - above!.w - last.w < ROOM * last.size && !phrases.some(isUnit))
    return [...lines.slice(0, -1), goingOn(last)]
  const isFull = ({ w, size }: TextLine) => box.w - w < FREE * size
  const isBroken = last && lines.every(isPart) && lines.slice(0, -1).every(isFull)
  if (!isBroken || last.text.length >= first.text.length) return lines
  return [first, ...rest.map(goingOn)]
}

function goingOn(line: TextLine): TextLine {
  const [cell] = line.cells
  const [word, ...others] = cell.words
  return { ...line, cells: [{ ...cell, words: [{ ...word, goesOn: true }, ...others] }] }
}

export function tableCell(
  source: PageSource,
  phrases: Phrase[],
  box: Rect,
  { column, colSpan, rowSpan, borders }: Place
): TableCell {
  const level = withWholeWords(linesOf(phrases.filter(({ angle }) => !angle)), box, source)
  const paragraphs: TextLine[][] = []
  for (const [i, line] of level.entries()) {
    const above = level[i - 1]
    const hasRoom = above && box.w - above.w > line.cells[0].words[0].w + 2 * line.size
    const isApart = above && (hasTabs(above) || hasTabs(line))
    if (
      !above ||
      (hasRoom && !isBrokenIn(above.text, line.text) && !/\p{Ll}-$/u.test(above.text)) ||
      isApart ||
      line.y - bottomOf(above) > 0.7 * line.size ||
      listMarkerOf(line.text)
    )
      paragraphs.push([line])
    else paragraphs.at(-1)!.push(line)
  }
  const turned = phrases.filter(({ angle }) => angle).map(phrase => lineOf([phrase]))
  const content = [...paragraphs, ...(turned.length ? [turned] : [])].map(runsOf)
  const stops = paragraphs.map(([line]) =>
    hasTabs(line) ? line.cells.map(({ x }) => x - box.x) : []
  )
  for (const [i, runs] of content.entries())
    if (!stops[i]?.length) for (const run of runs) run.text = run.text.replaceAll('\t', ' ')
  let widest = 0
  for (const { words } of phrases) for (const { w } of words) widest = Math.max(widest, w)
  const colourBehind = (area: Rect) => fillBehind(source, area)?.color
  return {
    text: content.map(cellText).join(' '),
    phrases,
    content,
    stops,
    widest,
    gaps: gapsIn(box, paragraphs),
    align: level.length ? alignIn(box, level) : 'left',
    // A box behind the text alone leaves gaps between the cells.
    shade: colourBehind(box) ?? (phrases.length ? colourBehind(unionRects(phrases)) : undefined),
    column,
    colSpan,
    rowSpan,
    borders
  }
}

/** The rows of a table between these edges, which `add` fills, and whether the sides of its slots are drawn, at most `near` off. */
export function gridOf(source: PageSource, xs: number[], ys: number[], near = SNAP) {
  const rows = ys.slice(1).map((): TableCell[] => [])
  const isNear = (place: number, edge: number) => Math.abs(place - edge) <= near
  const onRow = ys.map(edge => source.rules.filter(({ y, h }) => !h && isNear(y, edge)))
  const onColumn = xs.map(edge => source.rules.filter(({ x, w }) => !w && isNear(x, edge)))
  // The rules of a crooked scan come in pieces.
  const isRuled = (pieces: Stretch[], from: number, to: number) =>
    pieces.reduce((sum, piece) => sum + Math.max(0, overlap(piece, { x: from, w: to - from })), 0) >
    (to - from) / 2
  const hasTop = (r: number, c: number) => isRuled(onRow[r], xs[c], xs[c + 1])
  const hasLeft = (r: number, c: number) =>
    isRuled(
      onColumn[c].map(({ y, h }) => ({ x: y, w: h })),
      ys[r],
      ys[r + 1]
    )
  /** The cell between these rows and columns. */
  const add = (phrases: Phrase[], [r, low]: Span, [c, end]: Span) => {
    const area = { x: xs[c], y: ys[r], w: xs[end] - xs[c], h: ys[low] - ys[r] }
    const borders = {
      top: hasTop(r, c),
      left: hasLeft(r, c),
      bottom: hasTop(low, c),
      right: hasLeft(r, end)
    }
    const place = { column: c, colSpan: end - c, rowSpan: low - r, borders }
    const cell = tableCell(source, phrases, area, place)
    rows[r].push(cell)
    for (const row of rows.slice(r + 1, low))
      row.push({ ...cell, text: '', phrases: [], content: [], covered: true })
    return cell
  }
  const table = (): TableBlock => {
    for (const row of rows) row.sort((a, b) => a.column - b.column)
    const bb = { x: xs[0], y: ys[0], w: xs.at(-1)! - xs[0], h: ys.at(-1)! - ys[0] }
    return { kind: 'table', page: source.i, bb, xs, ys, rows }
  }
  return { rows, hasTop, hasLeft, add, table }
}

/** In a tall cell the paragraphs keep their places, beside the rows that they belong to. */
function gapsIn(box: Rect, paragraphs: TextLine[][]): number[] | undefined {
  if (!paragraphs.length) return undefined
  const { size } = paragraphs[0][0]
  const boxes = paragraphs.map(unionRects)
  const gaps = boxes.map(({ y }, i) => y - (i ? bottomOf(boxes[i - 1]) : box.y))
  const below = bottomOf(box) - bottomOf(boxes.at(-1)!)
  if (Math.abs(below - gaps[0]) < size && gaps.slice(1).every(gap => gap < size)) return undefined
  // A line is higher than its text.
  return gaps.map(gap => Math.max(0, gap - size / 4))
}

function alignIn(box: Rect, lines: TextLine[]): Align {
  const extent = unionRects(lines)
  const [before, after] = [extent.x - box.x, rightOf(box) - rightOf(extent)]
  const agree = (share: number) =>
    lines.every(({ x, w }) => Math.abs(x + share * w - extent.x - share * extent.w) < 2)
  // Lines of unlike length show their alignment themselves.
  const isRight = agree(1) || (!agree(0) && readsFromRight(lines[0].text))
  if (!agree(0) || !agree(1)) return agree(0.5) ? 'center' : isRight ? 'right' : 'left'
  if (Math.abs(before - after) < Math.max(1.5, 0.2 * (before + after))) return 'center'
  // Right-to-left text that stands further in is indented from the right.
  return after < before || readsFromRight(lines[0].text) ? 'right' : 'left'
}
