// A second look at pages before they are deleted as blank or as copies. Their statistics come from a
// thumbnail, in which one line of writing, or another sum on the same form, gets lost.
import type { OpenDocument } from '../open-document'
import { render } from '../reading/rendering'
import type { PagePixels, Rect } from '../types'
import { darkerThan, histogramOf, type Mark, quantile, takeMarks } from './marks'
import { hasImages, hasUndecodableImage } from './page-makeup'
import { MM_PER_INCH, removeHoles } from './paper-edges'

const PPI = 100
/** Posters and plans get fewer pixels an inch. */
const LONGEST_PX = 4000

/** The page with its annotations and fields, without this share of it at each edge. */
function renderClose(doc: OpenDocument, page: number, edge = 0) {
  const { w, h } = doc.geo(page)
  const scale = Math.min(PPI / 72, LONGEST_PX / Math.max(w, h))
  const rect = { x: edge * w, y: edge * h, w: (1 - 2 * edge) * w, h: (1 - 2 * edge) * h }
  return { image: render(doc, page, { scale, rect, annots: true }), ppi: 72 * scale }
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
export function hasWriting(doc: OpenDocument, page: number): boolean {
  // Only a scanner makes specks and shadows: whatever a program drew is meant, however small or pale.
  if (!hasImages(doc, page)) return !isPlain(renderClose(doc, page).image)
  const { image, ppi } = renderClose(doc, page, EDGE)
  const mm = ppi / MM_PER_INCH
  if (isPlain(image)) return hasUndecodableImage(doc, page)
  removeHoles(image, ppi)
  const tones = darkestChannel(image)
  const paper = quantile(histogramOf(tones), 0.5)
  const marks = takeMarks(darkerThan(tones, paper - INK_CONTRAST), image.w).filter(
    mark => sizeOf(mark) >= LETTER_MM * mm && !isShadow(mark, image)
  )
  if (marks.length > MOST_SPECKS || marks.some(mark => sizeOf(mark) > SPECK_MM * mm)) return true
  // A mark in a row has a neighbour on either side, whichever way the page is turned.
  const isNear = (a: Mark, b: Mark) => a !== b && gapBetween(a, b) <= GAP_MM * mm
  return marks.some(mark => marks.filter(other => isNear(mark, other)).length >= 2)
}

/** Whether it is all of one colour, but for its outermost pixels, which a background may half cover. */
function isPlain({ w, h, data }: PagePixels): boolean {
  const pixels = new Uint32Array(data.buffer, data.byteOffset, w * h)
  for (let y = 1; y < h - 1; y++)
    for (let x = 1; x < w - 1; x++) if (pixels[y * w + x] !== pixels[w + 1]) return false
  return true
}

/** By its luma, yellow or orange ink would pass for paper. */
function darkestChannel({ w, h, data }: PagePixels): Uint8Array {
  const tones = new Uint8Array(w * h)
  for (let i = 0, at = 0; i < tones.length; i++, at += 4)
    tones[i] = Math.min(data[at], data[at + 1], data[at + 2])
  return tones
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

/** The mean red, green and blue of every small area of the page, row by row. */
export function fineTones(doc: OpenDocument, page: number): Uint8Array {
  const { w, h, data } = renderClose(doc, page).image
  const [columns, rows] = [w, h].map(side => Math.ceil(side / AREA_PX))
  const sums = new Uint16Array(3 * columns * rows)
  for (let y = 0, at = 0; y < h; y++) {
    const row = Math.floor(y / AREA_PX) * columns
    for (let x = 0; x < w; x++, at += 4) {
      const area = 3 * (row + Math.floor(x / AREA_PX))
      for (let channel = 0; channel < 3; channel++) sums[area + channel] += data[at + channel]
    }
  }
  return new Uint8Array(sums.map(sum => sum / AREA_PX ** 2))
}
