// The parts of a page by its text objects, which is what the editor moves and changes.

import { groupBy } from '../../common/group-by'
import { bottomOf, type Rect, rightOf, unionRects } from '../../common/rects'
import type { TextPart } from '../../common/text-parts'
import { objectsOf } from '../content/loaded-page'
import { withPage } from '../content/page-edit'
import { textSource } from '../layout/page-source'
import type { OpenDocument } from '../open-document'
import { readingOrder } from '../reading/reading-order'
import { partsOf, taggedParts } from './text-parts'

/** The indices of text objects. Those that reach into several parts are in none. */
export interface ObjectParts {
  /**
   * `isNamed`: a cell, or what only the file's tags call one paragraph. Nothing else belongs to it. The cells that stand
   * below each other in a table share their `column`, and the lines of a cell may be as long as its `room` and go down
   * to its `end`.
   */
  parts: { ks: number[]; isNamed: boolean; column?: string; room?: number; end?: number }[]
  /** The lines that flow on from each other, by their looks: a tagged paragraph may have line breaks. */
  flows: number[][]
  /** The rows of tables in which some object reaches over several cells, as TeX draws them. */
  rows: number[][]
  /** Each part of the page whose text is set in columns, as their areas from left to right. */
  columns: Rect[][]
  /** The areas of the page's tables. */
  tables: Rect[]
}

export function objectParts(doc: OpenDocument, page: number): ObjectParts {
  const { engine } = doc
  return withPage(doc, page, loaded => {
    const source = textSource(doc, page, { isQuick: true })
    const texts = partsOf(source)
    const parts = taggedParts(texts)
    const order = readingOrder(engine, loaded, doc.geo(page).rot)
    const textPage = loaded.getTextPage()
    const places = new Map(objectsOf(engine, loaded).map((object, k) => [object, k]))
    const objectAt = (char: number) => {
      const index = order ? order[char]!.index : char
      return places.get(engine.m.FPDFText_GetTextObject(textPage, index))
    }
    const objectsIn = ({ lines }: TextPart) => {
      const ks = new Set<number>()
      for (const [start, end] of lines.flatMap(({ ranges }) => ranges))
        for (let char = start; char < end; char++) ks.add(objectAt(char) ?? -1)
      ks.delete(-1)
      return [...ks]
    }
    const shown = parts.map(objectsIn)
    const alone = inOne(shown)
    return {
      parts: parts.map((part, i) => {
        const column = part.cell && `${part.cell.table} ${part.cell.column}`
        return {
          ks: alone[i]!,
          isNamed: !!part.cell || !!part.isTagged,
          column,
          room: part.cell && roomIn(part),
          end: part.cell && bottomOf(part)
        }
      }),
      flows: parts.length < texts.length ? inOne(texts.map(objectsIn)) : alone,
      rows: rowsAcross(parts, shown, alone),
      columns: columnsAmong(texts),
      tables: tablesAmong(parts)
    }
  })
}

/** Of the objects that each part shows, those that are in no other one. */
function inOne(shown: number[][]): number[][] {
  const counts = new Map<number, number>()
  for (const k of shown.flat()) counts.set(k, (counts.get(k) ?? 0) + 1)
  return shown.map(ks => ks.filter(k => counts.get(k) === 1))
}

function tablesAmong(parts: TextPart[]): Rect[] {
  const tables = groupBy(parts, ({ cell }) => cell?.table)
  tables.delete(undefined)
  return Array.from(tables.values(), unionRects)
}

/** Columns that go on below a gap are the same, unless something lies across between them. */
function columnsAmong(parts: TextPart[]): Rect[][] {
  const bands: Rect[][] = []
  const across = parts.filter(({ cols }) => !cols)
  for (const [, band] of groupBy(
    parts.filter(({ cols }) => cols),
    ({ cols }) => cols!.band
  )) {
    if (hasLabels(band)) continue
    const { y, h } = unionRects(band)
    // A few lines may reach into the gutter.
    const columns = Array.from(
      groupBy(band, ({ cols }) => cols!.left),
      ([x, column]) => {
        const right = Math.max(column[0]!.cols!.right, ...column.map(rightOf))
        return { x, y, w: right - x, h }
      }
    )
    columns.sort((a, b) => a.x - b.x)
    const last = bands.at(-1)
    const goesOn =
      last?.length === columns.length &&
      last.every(({ x }, i) => x === columns[i]!.x) &&
      !across.some(part => part.y > bottomOf(last[0]!) && bottomOf(part) < y)
    if (goesOn)
      for (const [i, column] of last.entries()) {
        column.h = y + h - column.y
        column.w = Math.max(column.w, columns[i]!.w)
      }
    else bands.push(columns)
  }
  return bands.filter(({ length }) => length > 1)
}

/** A narrow column of labels, such as the dates of a CV, is less than half as wide as the text beside it. */
const LABELS = 0.5
/** So many labels may begin level with a text by chance. */
const FEWEST_LABELS = 2

/** Whether the texts at the left only name those beside them, with which they move. */
function hasLabels(band: TextPart[]): boolean {
  const left = Math.min(...band.map(({ cols }) => cols!.left))
  const [labels, texts] = [true, false].map(isLeft =>
    band.filter(({ cols }) => (cols!.left === left) === isLeft)
  )
  const widthOf = ({ cols }: TextPart) => cols!.right - cols!.left
  if (!texts!.every(text => widthOf(labels![0]!) < LABELS * widthOf(text))) return false
  const middleOf = ({ lines: [{ y, h }] }: TextPart) => y + h / 2
  const isIn = ({ y, h }: Rect, level: number) => y < level && y + h > level
  const beside = labels!.filter(label => texts!.some(text => isIn(text, middleOf(label))))
  const isNamed = (label: TextPart) => texts!.some(({ lines }) => isIn(lines[0]!, middleOf(label)))
  return beside.length >= FEWEST_LABELS && beside.every(isNamed)
}

/** Between the paddings of a cell, which are alike at both sides. */
function roomIn(cell: TextPart): number {
  const whites = cell.lines.flatMap(line => [line.x - cell.x, rightOf(cell) - rightOf(line)])
  return cell.w - 2 * Math.max(0, Math.min(...whites))
}

/** The objects of each row of which one reaches into several parts. */
function rowsAcross(parts: TextPart[], shown: number[][], alone: number[][]): number[][] {
  const known = new Set(alone.flat())
  const rows = groupBy([...parts.keys()], i => {
    const { cell } = parts[i]!
    return cell && `${cell.table} ${cell.row}`
  })
  rows.delete(undefined)
  const all = Array.from(rows.values(), cells => [...new Set(cells.flatMap(i => shown[i]!))])
  return all.filter(ks => ks.some(k => !known.has(k)))
}
