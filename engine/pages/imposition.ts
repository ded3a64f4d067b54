// Imposition: new PDFs with several pages on a sheet, n-up, as a booklet or step and repeat.

import { joinPieces } from '../../common/pieces'
import { type RepeatSpec, repeatGrid } from '../../common/repeat-grid'
import { dictionary } from '../file/edited-file'
import { inheritance, pageCompleter } from '../file/page-tree'
import { decimal, toText } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { pacer } from '../pacing'
import { ObjectCopier } from './copying/object-copier'
import { withUsedResources } from './copying/used-resources'
import { openWithAppearances } from './missing-appearances'
import { emptyPdf, newPdf, writeNewPdf } from './new-pdf'
import { type PlacedXObject, pageToXObject, placedContent } from './page-xobjects'

/** The document's pages in reading order, columns times rows of them on each sheet. */
export function nUp(
  doc: OpenDocument,
  width: number,
  height: number,
  columns: number,
  rows: number,
  progress?: number
): Promise<Uint8Array<ArrayBuffer>> {
  const pages = doc.pages.map((_, page) => page)
  return layOut(doc, pages, { width, height, columns, rows }, progress)
}

/** Two pages a side, in the order in which printed sheets fold to a booklet. */
export function booklet(
  doc: OpenDocument,
  width: number,
  height: number,
  rightToLeft: boolean,
  progress?: number
): Promise<Uint8Array<ArrayBuffer>> {
  const order = bookletOrder(doc.pages.length, rightToLeft)
  return layOut(doc, order, { width, height, columns: 2, rows: 1 }, progress)
}

/** Which page goes where, two a side; numbers from `count` on stand for blank pages. */
function bookletOrder(count: number, rightToLeft: boolean): number[] {
  const slots = Math.ceil(count / 4) * 4
  return Array.from({ length: slots / 4 }, (_, sheet) => {
    const [outer, inner] = [slots - 1 - 2 * sheet, 2 * sheet]
    return rightToLeft ? [inner, outer, outer - 1, inner + 1] : [outer, inner, inner + 1, outer - 1]
  }).flat()
}

interface Sheet {
  width: number
  height: number
  columns: number
  rows: number
}

/** Fills sheets with pages in this order; each is scaled to fit its cell, and centred. */
async function layOut(
  doc: OpenDocument,
  order: number[],
  { width, height, columns, rows }: Sheet,
  progress?: number
): Promise<Uint8Array<ArrayBuffer>> {
  const pace = pacer(doc, progress)
  const isCount = (count: number) => Number.isInteger(count) && count > 0
  if (!(width > 0 && height > 0 && isCount(columns) && isCount(rows)))
    throw new Error('Vellumora could not lay out the pages.')
  const { file, pages } = openWithAppearances(doc)
  const { geometries: geo } = doc
  const [cellW, cellH] = [width / columns, height / rows]
  const to = emptyPdf(doc.engine, file)
  const copier = new ObjectCopier(file, to)
  const inherited = inheritance(file)
  const complete = pageCompleter(to)
  const sheets = []
  for (let first = 0; first < order.length; first += columns * rows) {
    await pace(first, order.length)
    const placed = order
      .slice(first, first + columns * rows)
      .flatMap((page, cell): PlacedXObject[] => {
        if (page >= pages.length) return []
        const { w, h } = geo[page]
        const scale = Math.min(cellW / w, cellH / h)
        const x = (cell % columns) * cellW + (cellW - w * scale) / 2
        const y = height - (Math.floor(cell / columns) + 1) * cellH + (cellH - h * scale) / 2
        const xobject = pageToXObject(copier, file.dict(pages[page]), inherited, geo[page])
        return [{ xobject, matrix: [scale, 0, 0, scale, x, y] }]
      })
    const { content, resources } = placedContent(placed)
    const Contents = to.add(dictionary({ Length: String(content.length) }), content)
    const MediaBox = ['0', '0', decimal(width), decimal(height)]
    sheets.push(to.add(complete(dictionary({ MediaBox, Resources: resources, Contents }))))
  }
  copier.finish()
  return joinPieces(writeNewPdf(to, sheets))
}

/** One sheet with as many copies of a page as fit. */
export function stepRepeat(doc: OpenDocument, spec: RepeatSpec): Uint8Array<ArrayBuffer> {
  const geo = doc.geo(spec.page)
  const grid = repeatGrid(geo.w, geo.h, spec)
  if (!grid.cells.length)
    throw new Error(
      'The page is larger than the sheet. Choose a bigger sheet, smaller gaps or a smaller size.'
    )
  const { file, pages } = openWithAppearances(doc)
  return newPdf(doc.engine, file, to => {
    const copier = new ObjectCopier(file, to)
    const inherited = inheritance(file)
    const own = file.dict(pages[spec.page])
    const page = withUsedResources(file, new Map([...inherited(own), ...own]))
    const xobject = pageToXObject(copier, page, inherited, geo)
    copier.finish()
    const { content, resources } = placedContent(
      grid.cells.map(({ x, y }) => ({ xobject, matrix: [spec.scale, 0, 0, spec.scale, x, y] }))
    )
    const Contents = to.addCompressed(
      new Map(),
      toText(content) + (spec.marks ? cutMarks(grid) : '')
    )
    const MediaBox = [0, 0, ...spec.sheet].map(decimal)
    return [to.add(pageCompleter(to)(dictionary({ MediaBox, Resources: resources, Contents })))]
  })
}

/** A cut mark runs between these distances from the block of copies. */
const [MARK_FROM, MARK_TO] = [3, 12]

/** The operators that stroke a mark at both ends of every edge of the copies. */
function cutMarks({ cells, w, h }: ReturnType<typeof repeatGrid>): string {
  const edges = (all: number[]) =>
    [...new Set(all.map(edge => Math.round(edge * 100) / 100))].sort((a, b) => a - b)
  const xs = edges(cells.flatMap(({ x }) => [x, x + w]))
  const ys = edges(cells.flatMap(({ y }) => [y, y + h]))
  const beyond = (all: number[]) => [
    [all[0] - MARK_FROM, all[0] - MARK_TO],
    [all[all.length - 1] + MARK_FROM, all[all.length - 1] + MARK_TO]
  ]
  const lines = [
    ...xs.flatMap(x => beyond(ys).map(([from, to]) => [x, from, x, to])),
    ...ys.flatMap(y => beyond(xs).map(([from, to]) => [from, y, to, y]))
  ].map(line => line.map(decimal))
  const path = lines.map(([x1, y1, x2, y2]) => `${x1} ${y1} m ${x2} ${y2} l`)
  return `\nq 0 G 0.4 w ${path.join(' ')} S Q`
}
