// Laying pages out on sheets: one on each, several on each, as a booklet or as a poster's tiles.
// Lengths are in inches from the sheet's top left corner, unless they are a page's.
import type { PrintContent, PrintPlace, Sheet } from '../../../engine/printing/sheet-types'
import type { PageInfo, Rect } from '../../../engine/types'
import type { PrinterPapers } from '../../../host/contract'
import type { Engine } from '../../core/document/engine-client'
import { clamp, fmtDate, PAPER } from '../../core/util'
import type { PrintLayout } from './options'
import { ANY_PAPER, type FedSheet, fedSheet, type Size, turned } from './papers'

/** A document that may be printed. */
export interface PrintSource {
  engine: Engine
  id: string
  pages: PageInfo[]
  name: string
  /** Points per unit of the pages' lengths, for the pages on which that isn't 1. */
  units?: Map<number, number>
  /** The highest resolution that its permissions allow, if they set one. */
  mostDpi?: number
  /** Goes before the run's own choice. */
  what?: PrintContent
}

export interface PrintSheet extends Sheet, FedSheet {
  src: PrintSource
  /** Its scale was asked for, so it must not shrink on other paper. */
  exact?: boolean
  /** How large its page is printed, where there is one only. */
  scale?: number
}

type Layout = (
  src: PrintSource,
  pages: number[],
  layout: PrintLayout,
  printer: PrinterPapers
) => PrintSheet[]

const MARGIN = 0.25
const MARKS_MARGIN = 0.75
/** On smaller sheets, such as labels, a margin that the printer doesn't need would take too much. */
const SMALL_SHEET = 4
const CELL_GAP = 0.12
const GUTTER = 0.125
/** The margins of a smaller sheet would leave no room. */
const SMALLEST_SIDE = 1
const GRIDS = { 2: [2, 1], 4: [2, 2], 6: [3, 2], 9: [3, 3], 16: [4, 4] }

const inches = ({ w, h }: Size): Size => ({ w: w / 72, h: h / 72 })

const unitOf = ({ units }: PrintSource, page: number) => units?.get(page) ?? 1

/** The page, or a part of it, in points. */
function sizeOf(src: PrintSource, page: number, part: Size = src.pages[page]): Size {
  const unit = unitOf(src, page)
  return { w: part.w * unit, h: part.h * unit }
}

const followsPages = ({ paper }: PrintLayout) => !Object.hasOwn(PAPER, paper)

/** What stays blank on the left and right, and at the top and bottom. */
function marginOf({ w, h, hardMargin }: FedSheet, least = MARGIN): Size {
  if (!hardMargin) return { w: least, h: least }
  if (least === MARGIN && Math.min(w, h) < SMALL_SHEET) return hardMargin
  return { w: Math.max(least, hardMargin.w), h: Math.max(least, hardMargin.h) }
}

/** The chosen paper, turned as chosen; or a sheet of the content's own size, which is in points. */
function sheetSize(layout: PrintLayout, content: Size): Size {
  if (followsPages(layout)) {
    const { w, h } = inches(content)
    return { w: Math.max(SMALLEST_SIDE, w), h: Math.max(SMALLEST_SIDE, h) }
  }
  const [w, h] = PAPER[layout.paper as keyof typeof PAPER]
  return turned(inches({ w, h }), isLandscape(layout, content.w > content.h))
}

const isLandscape = ({ orient }: PrintLayout, suits: boolean) =>
  orient === 'auto' ? suits : orient === 'landscape'

function infoLine({ name, pages }: PrintSource, page: number, last: string): string {
  return [name, `page ${pages[page].label || page + 1}`, last].join('  ·  ')
}

/** A page as large as it fits into a box, in its middle. */
function fitted(src: PrintSource, page: number, box: Rect, isTurned: boolean): PrintPlace {
  const info = src.pages[page]
  const [across, down] = isTurned ? [info.h, info.w] : [info.w, info.h]
  const scale = Math.min(box.w / across, box.h / down)
  const [w, h] = [across * scale, down * scale]
  const [x, y] = [box.x + (box.w - w) / 2, box.y + (box.h - h) / 2]
  return { page, x, y, w, h, rot: isTurned ? 90 : 0 }
}

const normal: Layout = (src, pages, layout, printer) => {
  const now = fmtDate(new Date())
  const { view, marks, fit } = layout
  const exact = fit === 'actual' || fit === 'custom'
  return pages.map(page => {
    const clip = view?.page === page ? view.rect : undefined
    const size = sizeOf(src, page, clip)
    const content = inches(size)
    const wanted =
      marks && followsPages(layout)
        ? { w: content.w + 2 * MARKS_MARGIN, h: content.h + 2 * MARKS_MARGIN }
        : sheetSize(layout, size)
    const kept = fit === 'custom' ? layout.scale / 100 : 1
    const border = marks ? 2 * MARKS_MARGIN : 0
    const fixed = { w: content.w * kept + border, h: content.h * kept + border }
    const sheet = fedSheet(wanted, printer, exact ? fixed : undefined)
    const margin = marginOf(sheet, marks ? MARKS_MARGIN : MARGIN)
    const room = Math.min(
      (sheet.w - 2 * margin.w) / content.w,
      (sheet.h - 2 * margin.h) / content.h
    )
    // "Same as each page" doesn't ask for a label that fills a whole sheet.
    const fits = sheet.wanted && followsPages(layout) ? Math.min(1, room) : room
    const scales = { fit: fits, shrink: Math.min(1, fits), custom: kept, actual: kept }
    const [w, h] = [content.w * scales[fit], content.h * scales[fit]]
    return {
      ...sheet,
      src,
      exact,
      scale: scales[fit],
      places: [{ page, x: (sheet.w - w) / 2, y: (sheet.h - h) / 2, w, h, rot: 0, clip }],
      marks: marks ? { crop: true, reg: true, info: infoLine(src, page, now) } : undefined
    }
  })
}

const multi: Layout = (src, pages, layout, printer) => {
  const { perSheet, order, border } = layout
  const first = sizeOf(src, pages[0])
  const [more, fewer] = GRIDS[perSheet]
  // A square grid keeps the page's direction; the others turn it.
  const suits = (more === fewer) === first.w > first.h
  const wanted = turned(sheetSize(layout, first), isLandscape(layout, suits))
  const sheet = fedSheet(wanted, printer)
  const [columns, rows] = sheet.w < sheet.h ? [fewer, more] : [more, fewer]
  const margin = marginOf(sheet)
  const w = (sheet.w - 2 * margin.w - CELL_GAP * (columns - 1)) / columns
  const h = (sheet.h - 2 * margin.h - CELL_GAP * (rows - 1)) / rows
  const place = (page: number, n: number): PrintPlace => {
    const [column, row] =
      order === 'across' ? [n % columns, Math.floor(n / columns)] : [Math.floor(n / rows), n % rows]
    const [x, y] = [margin.w + column * (w + CELL_GAP), margin.h + row * (h + CELL_GAP)]
    const cell = { x, y, w, h }
    const info = src.pages[page]
    const isTurned = info.w > info.h !== w > h && Math.abs(info.w - info.h) > 1
    return { ...fitted(src, page, cell, isTurned), frame: border }
  }
  return Array.from({ length: Math.ceil(pages.length / perSheet) }, (_, i) => ({
    ...sheet,
    src,
    places: pages.slice(i * perSheet, (i + 1) * perSheet).map(place)
  }))
}

/** Saddle-stitched: the sheets lie inside each other, so the outermost has the first and last pages. */
const booklet: Layout = (src, pages, layout, printer) => {
  const wanted = turned(sheetSize(layout, sizeOf(src, pages[0])), true)
  const sheet = fedSheet(wanted, printer)
  const margin = marginOf(sheet)
  const [w, h] = [sheet.w / 2 - margin.w - GUTTER, sheet.h - 2 * margin.h]
  const half = { x: 0, y: margin.h, w, h }
  const place = (position: number, isRight: number): PrintPlace[] => {
    const page = pages[position]
    if (page === undefined) return []
    const box = fitted(src, page, half, src.pages[page].w > src.pages[page].h && half.h > half.w)
    return [{ ...box, x: isRight ? sheet.w / 2 + GUTTER : sheet.w / 2 - GUTTER - box.w }]
  }
  const count = 4 * Math.ceil(pages.length / 4)
  const sides: number[][] = []
  for (let outer = 0; outer < count / 2; outer += 2) {
    if (layout.bookSides !== 'back') sides.push([count - 1 - outer, outer])
    if (layout.bookSides !== 'front') sides.push([outer + 1, count - 2 - outer])
  }
  return sides.map(pair => ({
    ...sheet,
    src,
    places: (layout.binding === 'right' ? pair.toReversed() : pair).flatMap(place)
  }))
}

const poster: Layout = (src, pages, layout, printer) =>
  pages.flatMap(page => tiles(src, page, layout, printer))

function tiles(
  src: PrintSource,
  page: number,
  layout: PrintLayout,
  printer: PrinterPapers
): PrintSheet[] {
  const { cutMarks, labels } = layout
  const info = src.pages[page]
  const wanted = sheetSize(followsPages(layout) ? { ...layout, paper: 'Letter' } : layout, info)
  const sheet = fedSheet(wanted, printer)
  const margin = marginOf(sheet, cutMarks || labels ? 2 * MARGIN : MARGIN)
  const room = { w: sheet.w - 2 * margin.w, h: sheet.h - 2 * margin.h }
  const inchesPerUnit = ((layout.posterScale / 100) * unitOf(src, page)) / 72
  const overlap = clamp(layout.overlap, 0, Math.min(room.w, room.h) / 3)
  /** Where the tiles along one side of the enlarged page begin, and how long they are. */
  const spans = (side: 'w' | 'h') => {
    const [whole, step] = [info[side] * inchesPerUnit, room[side] - overlap]
    const count = Math.max(1, Math.ceil((whole - overlap) / step - 1e-6))
    return Array.from({ length: count }, (_, i) => [
      i * step,
      Math.min(room[side], whole - i * step)
    ]).filter(([, length]) => length > 0.01)
  }
  const [columns, rows] = [spans('w'), spans('h')]
  const units = (length: number) => length / inchesPerUnit
  return rows.flatMap(([y, h], row) =>
    columns.map(([x, w], column): PrintSheet => {
      const clip = { x: units(x), y: units(y), w: units(w), h: units(h) }
      const where = `row ${row + 1} of ${rows.length}, column ${column + 1} of ${columns.length}`
      return {
        ...sheet,
        src,
        exact: true,
        places: [{ page, x: margin.w, y: margin.h, w, h, rot: 0, clip }],
        marks: { crop: cutMarks, reg: false, info: labels ? infoLine(src, page, where) : '' }
      }
    })
  )
}

const LAYOUTS = { normal, multi, booklet, poster }

/** The sheets for these pages, which stand in the order of printing. */
export function layoutSheets(
  src: PrintSource,
  pages: number[],
  layout: PrintLayout,
  printer = ANY_PAPER
): PrintSheet[] {
  return pages.length ? LAYOUTS[layout.layout](src, pages, layout, printer) : []
}

/** How many sheets one page takes as a poster. */
export function posterSheets(
  src: PrintSource,
  page: number,
  layout: PrintLayout,
  printer = ANY_PAPER
): number {
  return tiles(src, page, layout, printer).length
}

const PAPER_NAMES: [name: string, short: number, long: number][] = [
  ['Letter', 8.5, 11],
  ['Legal', 8.5, 14],
  ['Tabloid', 11, 17],
  ['Statement', 5.5, 8.5],
  ['Executive', 7.25, 10.5],
  ['A3', 11.69, 16.54],
  ['A4', 8.27, 11.69],
  ['A5', 5.83, 8.27],
  ['B5', 6.93, 9.84],
  ['Envelope #10', 4.125, 9.5],
  ['Envelope DL', 4.33, 8.66]
]

/** The name of a sheet's paper, in whichever direction it lies. */
export function paperName(w: number, h: number): string {
  const { w: short, h: long } = turned({ w, h }, false)
  const near = (a: number, b: number) => Math.abs(a - b) < 0.08
  const known = PAPER_NAMES.find(([, across, down]) => near(across, short) && near(down, long))
  return known?.[0] ?? `${+short.toFixed(2)} × ${+long.toFixed(2)} in`
}
