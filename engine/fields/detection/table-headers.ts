// The cells of a page's tables with their text, and the headers of the empty ones.
import { hasRightToLeft, isMostlyRightToLeft } from '../../../common/bidi'
import type { Phrase } from '../../../common/layout/source-types'
import { bottomOf, holdsCentre, overlaps, padRect, rightOf } from '../../../common/rects'
import type { Rect } from '../../types'
import { type Caption, type Captions, captionBeside, captionsOver, wholeCaption } from './captions'
import { type Char, charsInside, type Drawing } from './drawing'
import { cleanCellLabel, cleanLabel, isTelling, textOf } from './labels'
import { type Frame, holds, SLACK } from './rules'
import type { Spot } from './spots'

export interface Cell extends Frame {
  chars: Char[]
  label: string
  /** The length of all its text. */
  length: number
  /** Whether there is something to tick in it. */
  ticked: boolean
  /** How many texts stand side by side in it. */
  columns: number
  /** Whether the page's tables read from the right. */
  rtl: boolean
}

/** A header reaches over its own column only; a title stands over several. */
const WIDEST_HEADER = 1.6
const FARTHEST_LEFT = 10
export const WIDEST_TICK = 22
/** A cell to tick or to number has no room for words. */
const NARROW = 40
const MOST_STEPS = 60
/** Between the words of a row and the cells of its table there may be a leader. */
export const BEFORE_TABLE = { reach: 400, overRules: 240 }
const OVER_TABLE = 30
/** In points. */
const ROW = 20

const isLevel = (a: Phrase, b: Phrase) => Math.abs(a.base - b.base) < a.size / 2

export function readCells(
  cells: Frame[],
  { chars }: Drawing,
  phrases: Phrase[],
  marks: Spot[]
): Cell[] {
  if (!cells.length) return []
  const texts = new Map(phrases.map(phrase => [phrase, textOf(phrase)]))
  const text = [...texts.values()].join(' ')
  const rtl = hasRightToLeft(text) && isMostlyRightToLeft(text)
  const charsIn = byHeight(chars)
  const phrasesIn = byHeight(phrases)
  return cells.map(cell => {
    const inside = charsInside(charsIn(cell), cell)
    const own = inside.length ? phrasesIn(cell).filter(phrase => holdsCentre(cell, phrase)) : []
    const said = own.map(phrase => texts.get(phrase)).join(' ')
    const words = own.filter(phrase => isTelling(texts.get(phrase)!))
    const columns = Math.max(0, ...words.map(one => words.filter(two => isLevel(one, two)).length))
    return {
      ...cell,
      chars: inside,
      label: cleanCellLabel(said),
      length: said.length,
      ticked:
        marks.some(({ rect }) => holdsCentre(cell, rect)) ||
        cells.some(box => box.w <= WIDEST_TICK && holds(cell, box)),
      columns,
      rtl
    }
  })
}

/** Finds what may lie in a cell without looking at the whole page. */
function byHeight<Item extends Rect>(items: Item[]): (cell: Rect) => Item[] {
  const rows = new Map<number, Item[]>()
  const rowOf = (y: number) => Math.floor(y / ROW)
  for (const item of items) {
    const row = rowOf(item.y + item.h / 2)
    const others = rows.get(row)
    if (others) others.push(item)
    else rows.set(row, [item])
  }
  return ({ y, h }) => {
    const found: Item[] = []
    for (let row = rowOf(y); row <= rowOf(y + h); row++) found.push(...(rows.get(row) ?? []))
    return found
  }
}

/** How much of `a` lies beside `b`, from 0 to 1. */
const shared = (a: Rect, b: Rect, [from, size]: ['x', 'w'] | ['y', 'h']) =>
  (Math.min(a[from] + a[size], b[from] + b[size]) - Math.max(a[from], b[from])) / a[size]

export const isAbove = (cell: Rect, box: Rect): boolean =>
  Math.abs(bottomOf(cell) - box.y) <= 2 * SLACK && shared(box, cell, ['x', 'w']) >= 0.5
export const isBefore = (cell: Cell, box: Rect): boolean =>
  Math.abs(cell.rtl ? cell.x - rightOf(box) : rightOf(cell) - box.x) <= 2 * SLACK &&
  shared(box, cell, ['y', 'h']) >= 0.5

interface Header {
  text: string
  /** What stands over several columns. */
  title: string
  /** A number or a letter, as lines of tax forms have, where no words were found. */
  mark: string
  /** The last empty cell before the header, or before the table's end. */
  last: Rect
}

/** A column goes on after a heading between its rows. */
const WIDEST_BREAK = 60

const continues = (cell: Rect, box: Rect) => {
  const gap = box.y - bottomOf(cell)
  const isAligned = Math.abs(cell.x - box.x) <= 3 && Math.abs(cell.w - box.w) <= 3
  return isAligned && gap > 0 && gap <= WIDEST_BREAK
}

/** Goes from cell to cell until one says something. */
function walk(
  box: Rect,
  nextTo: (box: Rect) => Cell | undefined,
  isTitle = (_: Cell) => false
): Header {
  let [last, mark] = [box, '']
  for (let step = 0; step < MOST_STEPS; step++) {
    const next = nextTo(last)
    if (!next) break
    // "Yes [ ] No [ ]" is another answer.
    if (isTelling(next.label) && !next.ticked) {
      const [text, title] = isTitle(next) ? ['', next.label] : [next.label, '']
      return { last, mark, text, title }
    }
    if (/[\p{L}\p{N}]/u.test(next.label)) mark ||= next.label
    last = next
  }
  return { last, mark, text: '', title: '' }
}

/** The columns of a table pass by the same cells again and again. */
function remembering(find: (cells: Cell[], box: Rect) => Cell | undefined) {
  const known = new WeakMap<Rect, Cell | undefined>()
  return (cells: Cell[]) => (box: Rect) => {
    if (!known.has(box)) known.set(box, find(cells, box))
    return known.get(box)
  }
}

const cellAbove = remembering(
  (cells, box) =>
    cells.find(cell => isAbove(cell, box)) ?? cells.findLast(cell => continues(cell, box))
)
const cellBefore = remembering((cells, box) => cells.find(cell => isBefore(cell, box)))

export const columnHeader = (cells: Cell[], box: Rect): Header =>
  walk(box, cellAbove(cells), ({ x, w }) => w > WIDEST_HEADER * box.w || x < box.x - FARTHEST_LEFT)

export const rowHeader = (cells: Cell[], box: Rect): Header => walk(box, cellBefore(cells))

/** The words behind a narrow cell at the start of a row: what is chosen by ticking it. */
export function chosenWith(frame: Rect, cells: Cell[]): Cell | undefined {
  if (frame.w > NARROW || cells.some(cell => isBefore(cell, frame))) return undefined
  return cells.find(
    cell =>
      isTelling(cell.label) &&
      cell.w > 2 * frame.w &&
      isLevelCell(cell, frame) &&
      Math.abs(cell.rtl ? rightOf(cell) - frame.x : cell.x - rightOf(frame)) <= 2 * SLACK
  )
}

/** Whether another cell touches it. */
export function isInTable(frame: Rect, cells: Cell[]): boolean {
  const [outer, inner] = [padRect(frame, 3), padRect(frame, -1)]
  return cells.some(cell => overlaps(cell, outer) && !overlaps(cell, inner))
}

/** The cells that it lies in, from the smallest. */
export const around = ({ rect }: Spot, cells: Cell[]): Cell[] =>
  cells.filter(cell => holds(cell, rect)).sort((a, b) => a.w * a.h - b.w * b.h)

/** What heads a cell's row and its column, in the table or at its edge. */
export function headersOf(
  frame: Rect,
  captions: Captions,
  cells: Cell[]
): [row: string, column: string] {
  const [row, column] = [rowHeader(cells, frame), columnHeader(cells, frame)]
  const wordsOf = (caption?: Caption) =>
    caption ? cleanLabel(wholeCaption(captions, caption)) : ''
  const before = () =>
    captionBeside(captions, row.last, cells[0].rtl ? 'right' : 'left', BEFORE_TABLE)?.caption
  const chosen = row.text ? '' : chosenWith(frame, cells)?.label
  const rowText = row.text || chosen || wordsOf(before()) || row.mark
  const isAlone = !cells.some(cell => cell !== frame && isOnRow(cell, frame))
  const columnText = column.text || column.mark
  if (columnText || (rowText && isAlone)) return [rowText, columnText]
  const isInCell = (caption: Rect) =>
    cells.some(cell => cell.columns < 2 && holdsCentre(cell, caption) && !holdsCentre(cell, frame))
  const over = captionsOver(captions, column.last, OVER_TABLE).filter(
    ({ caption }) => !caption.spot && !isInCell(caption)
  )
  return [rowText, wordsOf(over.sort((a, b) => a.cost - b.cost)[0]?.caption)]
}

const isLevelCell = (a: Rect, b: Rect) =>
  Math.abs(a.y - b.y) <= SLACK && Math.abs(a.h - b.h) <= SLACK

const isOnRow = (a: Rect, b: Rect) => isLevelCell(a, b) && Math.abs(a.w - b.w) <= b.w / 2
