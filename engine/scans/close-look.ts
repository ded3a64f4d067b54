// A second look at pages before they are deleted as blank or as copies. Their statistics come from a
// thumbnail, in which one line of writing, or another sum on the same form, gets lost.
import type { EngineHost } from '../host'
import { render } from '../reading/rendering'
import type { PagePixels, Rect } from '../types'
import { darkerThan, histogramOf, lumaOf, type Mark, quantile, takeMarks } from './marks'
import { MM_PER_INCH, removeHoles } from './paper-edges'

const PPI = 100
/** Posters and plans get fewer pixels an inch. */
const LONGEST_PX = 4000

/** The page with its annotations and fields, without this share of it at each edge. */
function renderClose(host: EngineHost, id: string, page: number, edge = 0) {
  const { w, h } = host.geo(id, page)
  const scale = Math.min(PPI / 72, LONGEST_PX / Math.max(w, h))
  const rect = { x: edge * w, y: edge * h, w: (1 - 2 * edge) * w, h: (1 - 2 * edge) * h }
  return { image: render(host, id, page, { scale, rect, annots: true }), ppi: 72 * scale }
}

/** Scans have shadows and dirt here. */
const EDGE = 0.04
/** How much darker than the paper ink is at least. */
const INK_CONTRAST = 50
/** In millimetres: the largest speck, the smallest letter, and the widest gap in a row of letters. */
const SPECK_MM = 2.5
const LETTER_MM = 0.7
const GAP_MM = 2
/** More than these are no "few specks". */
const MOST_SPECKS = 300

/** Whether the page shows more than small isolated specks, punch holes and shadows at its edges. */
export function hasWriting(host: EngineHost, id: string, page: number): boolean {
  const { image, ppi } = renderClose(host, id, page, EDGE)
  const mm = ppi / MM_PER_INCH
  removeHoles(image, ppi)
  const luma = lumaOf(image)
  const paper = quantile(histogramOf(luma), 0.5)
  const marks = takeMarks(darkerThan(luma, paper - INK_CONTRAST), image.w).filter(
    mark => sizeOf(mark) >= LETTER_MM * mm && !isShadow(mark, image)
  )
  if (marks.length > MOST_SPECKS || marks.some(mark => sizeOf(mark) > SPECK_MM * mm)) return true
  // A mark in a row has a neighbour on either side, whichever way the page is turned.
  const isNear = (a: Mark, b: Mark) => a !== b && gapBetween(a, b) <= GAP_MM * mm
  return marks.some(mark => marks.filter(other => isNear(mark, other)).length >= 2)
}

const sizeOf = ({ w, h }: Rect) => Math.max(w, h)

function gapBetween(a: Rect, b: Rect): number {
  return Math.max(a.x - b.x - b.w, b.x - a.x - a.w, a.y - b.y - b.h, b.y - a.y - a.h)
}

/** A narrow band along an edge. */
function isShadow({ x, y, w, h }: Mark, image: PagePixels): boolean {
  const isAlongSide = (x === 0 || x + w === image.w) && h > 5 * w
  const isAlongEnd = (y === 0 || y + h === image.h) && w > 20 * h
  return isAlongSide || isAlongEnd
}

/** Small enough that one other digit changes an area's tone, large enough to even out JPEG noise. */
const AREA_PX = 4

/** The mean luma of every small area of the page, row by row. */
export function fineTones(host: EngineHost, id: string, page: number): Uint8Array {
  const { image } = renderClose(host, id, page)
  const luma = lumaOf(image)
  const [columns, rows] = [image.w, image.h].map(side => Math.ceil(side / AREA_PX))
  const sums = new Uint16Array(columns * rows)
  for (let y = 0; y < image.h; y++) {
    const row = Math.floor(y / AREA_PX) * columns
    for (let x = 0; x < image.w; x++) sums[row + Math.floor(x / AREA_PX)] += luma[y * image.w + x]
  }
  return new Uint8Array(sums.map(sum => sum / AREA_PX ** 2))
}
