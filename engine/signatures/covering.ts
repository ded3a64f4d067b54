// Drawing a page as it was signed and as it is now, to find what its objects alone don't tell: whether
// annotations hide what was signed, and whether new resources change it.
import { equal } from '../../common/crypto/bytes'
import { numberOf } from '../fields/field-tree'
import type { EditedFile } from '../file/edited-file'
import type { PdfDict, PdfValue } from '../file/pdf-syntax'
import type { EngineHost } from '../host'
import { type Bounds, boundsOf } from '../polygons'
import type { PagePixels } from '../types'
import { altersNumber } from './altered-numbers'
import { type Layer, type PixelBox, withPictures } from './revision-pictures'

/** PDFium's documents of the two revisions. */
export type RevisionPair = Record<'signed' | 'whole', number>

/** An annotation that was added, changed or removed, as it lies in one revision. */
export interface Overlay {
  /** In its page's /Annots. */
  index: number
  /** In PDF user space. */
  box: Bounds
  /** The small symbol of a note, which people put anywhere, on text too. */
  isIcon: boolean
  /** The type of the field that it belongs to: '/Tx' for text. */
  field: PdfValue | undefined
}

export type PageOverlays = Record<'before' | 'after', Overlay[]>

const NO_ROTATE = 16
const ICONS = ['/Text', '/FileAttachment', '/Sound', '/Caret']
/** In points. */
const LARGEST_ICON = 36

const cornersOf = ({ left, bottom, right, top }: Bounds): [number, number][] => [
  [left, bottom],
  [right, top]
]

/** Those of a page's annotations that are among `changed`. */
export function overlaysOf(file: EditedFile, page: PdfDict, changed: Set<PdfDict>): Overlay[] {
  const isTurned = numberOf(file, file.inherited(page, 'Rotate')) % 360 !== 0
  return file.list(page.get('Annots')).flatMap((ref, index) => {
    const annot = file.dict(ref)
    if (!changed.has(annot)) return []
    const rect = file.box(annot.get('Rect'))
    const size = Math.max(rect.right - rect.left, rect.top - rect.bottom)
    const points = cornersOf(rect)
    // Readers draw a text markup at its quadrilaterals, wherever its rectangle may be.
    const quads = file.numbers(annot.get('QuadPoints'))
    for (let i = 1; i < quads.length; i += 2) points.push([quads[i - 1], quads[i]])
    // It stays upright by swinging round its top left corner (ISO 32000-1, 12.5.3).
    if (isTurned && numberOf(file, annot.get('F')) & NO_ROTATE)
      points.push([rect.left - size, rect.top - size], [rect.left + size, rect.top + size])
    const subtype = String(file.resolve(annot.get('Subtype')))
    const isSymbol = ICONS.includes(subtype)
    const isIcon = isSymbol && size <= LARGEST_ICON && !quads.length
    const field = subtype === '/Widget' ? file.resolve(file.inherited(annot, 'FT')) : undefined
    return [{ index, box: boundsOf(points), isIcon, field }]
  })
}

const indicesOf = (overlays: Overlay[] = []) => overlays.map(({ index }) => index)

/** Apart from the overlays. */
export function looksTheSame(
  host: EngineHost,
  { signed, whole }: RevisionPair,
  page: number,
  overlays?: PageOverlays
): boolean {
  const draw = (docPtr: number, left?: Overlay[]) =>
    withPictures(host, docPtr, page, undefined, ({ without }) => without(indicesOf(left)).data)
  return equal(draw(signed, overlays?.before), draw(whole, overlays?.after))
}

/** Checks the overlays of all signatures of one file, from the first signature to the last. */
export class CoverCheck {
  /** By page: an annotation of the whole file that hides something all by itself. */
  private readonly covers = new Map<number, number>()

  constructor(private readonly host: EngineHost) {}

  isCovered(revisions: RevisionPair, page: number, { before, after }: PageOverlays): boolean {
    const isKnown = !before.length && after.some(({ index }) => index === this.covers.get(page))
    if (isKnown) return true
    const found = findCover(this.host, revisions, page, { before, after })
    if (
      found &&
      !before.length &&
      findCover(this.host, revisions, page, { before, after: [found] })
    )
      this.covers.set(page, found.index)
    return !!found
  }
}

/**
 * Where the overlays hide something that showed when the page was signed, or the other way round: its
 * content, or an answer, a comment or a signature on it. Highlights and pen strokes hide nothing, but new
 * digits among the signed ones make another number.
 */
function findCover(
  host: EngineHost,
  { signed, whole }: RevisionPair,
  page: number,
  { before, after }: PageOverlays
): Overlay | undefined {
  const all = [...before, ...after]
  const region = boundsOf(all.flatMap(({ box }) => cornersOf(box)))
  const now = after.length
    ? withPictures(host, whole, page, region, ({ layerOf }) => layerOf(indicesOf(after)))
    : undefined
  return withPictures(host, signed, page, region, ({ without, digits, layerOf, pixelsOf }) => {
    const under = without(indicesOf(before))
    const then = before.length ? layerOf(indicesOf(before)) : undefined
    const icons = loneIcons(all).map(box => pixelsOf(box, false))
    // The newest is new to the most signatures.
    const cover = all.findLast(({ box }) =>
      differsInHiding(under, [then, now], pixelsOf(box, true), icons)
    )
    if (cover || !now) return cover
    const numbers = digits(indicesOf(before))
    // A mark in a box isn't part of a number, and an answer may follow one.
    return after.findLast(
      ({ box, isIcon, field }) =>
        field !== '/Btn' &&
        altersNumber(numbers, under, now, pixelsOf(box, false), {
          isIcon,
          isOver: field === '/Tx' || field === '/Ch'
        })
    )
  })
}

/** Icons side by side make a cover. Replies lie exactly on their note. */
function loneIcons(overlays: Overlay[]): Bounds[] {
  const boxes = overlays.filter(({ isIcon }) => isIcon).map(({ box }) => box)
  const touch = (a: Bounds, b: Bounds) =>
    (a.left !== b.left || a.top !== b.top) &&
    Math.max(a.left, b.left) <= Math.min(a.right, b.right) &&
    Math.max(a.bottom, b.bottom) <= Math.min(a.top, b.top)
  return boxes.filter(box => !boxes.some(other => touch(box, other)))
}

/** Differences of a colour channel: what stands out from the paper, and what can't be told from it. */
const [INK, PAPER] = [64, 24]
/** An icon that is this close to the paper's colour doesn't look like one. */
const PALE = 56
/** Of 255: how much shows through a cover at most, and through what is no cover at least. */
const [OPAQUE, CLEAR] = [64, 128]
/** In pixels. A cover reaches this far around a point, and a pen stroke doesn't. */
const REACH = 4
/** Ink that is less high is a rule or a row of dots, on which answers and signatures are put. */
const LEAST_ROWS = 5
/** So much less of a glyph turns it into another: an 8 into a 3. */
const LEAST_GLYPH_ROWS = 2

/** Whether ink in the box shows through one of the two layers, and is hidden by the other. */
function differsInHiding(
  under: PagePixels,
  [then, now]: (Layer | undefined)[],
  box: PixelBox,
  icons: PixelBox[]
): boolean {
  const { w, h, data } = under
  const [left, top] = [Math.max(0, box.left), Math.max(0, box.top)]
  const [right, bottom] = [Math.min(w, box.right), Math.min(h, box.bottom)]
  const paper = commonestColor(under, { left, top, right, bottom })
  const contrast = (at: number, layer?: Layer) => {
    let most = 0
    for (let i = 0; i < 3; i++) {
      const [black, white] = [layer?.onBlack.data[at + i] ?? 0, layer?.onWhite.data[at + i] ?? 255]
      most = Math.max(most, Math.abs(black + (data[at + i] * (white - black)) / 255 - paper[i]))
    }
    return most
  }
  const isHidden = (x: number, y: number) => {
    const at = 4 * (y * w + x)
    if (contrast(at) <= INK) return false
    const [a, b] = [contrast(at, then), contrast(at, now)]
    const isInIcon = icons.some(it => x >= it.left && x < it.right && y >= it.top && y < it.bottom)
    if (Math.max(a, b) > INK && Math.min(a, b) < (isInIcon ? PALE : PAPER)) return true
    const differs = (reach: number) => {
      const [a, b] = [transmission(then, x, y, reach), transmission(now, x, y, reach)]
      return Math.min(a, b) < OPAQUE && Math.max(a, b) > CLEAR
    }
    return !isInIcon && differs(0) && differs(REACH)
  }
  const isInk = (x: number, y: number) =>
    x >= 0 && x < w && y >= 0 && y < h && contrast(4 * (y * w + x)) > INK
  for (let y = top, rows = 0, glyphRows = 0; y < bottom; y++) {
    let isRowHidden = false
    let isGlyphHidden = false
    for (let x = left; x < right; x++) {
      if (!isHidden(x, y)) continue
      isRowHidden = true
      if (!isInk(x - 1, y) && isSign(isInk, x, y)) return true
      isGlyphHidden ||= isInGlyph(isInk, x, y)
    }
    rows = isRowHidden ? rows + 1 : 0
    glyphRows = isGlyphHidden ? glyphRows + 1 : 0
    if (rows === LEAST_ROWS || glyphRows === LEAST_GLYPH_ROWS) return true
  }
  return false
}

type IsInk = (x: number, y: number) => boolean

/** In pixels: a straight line of this length is a rule or a frame, and no stroke of a glyph. */
const RULE_LENGTH = 36

/** Whether the ink here is part of something as high as a glyph, but not of a line through it. */
function isInGlyph(isInk: IsInk, x: number, y: number): boolean {
  const reach = (stepX: number, stepY: number) => {
    let length = 0
    while (length < RULE_LENGTH && isInk(x + (length + 1) * stepX, y + (length + 1) * stepY))
      length++
    return length
  }
  if (Math.max(reach(1, 0) + reach(-1, 0), reach(0, 1) + reach(0, -1)) >= RULE_LENGTH) return false
  const met = new Map([[`${x} ${y}`, [x, y]]])
  let [top, bottom] = [y, y]
  for (const [column, row] of met.values()) {
    top = Math.min(top, row)
    bottom = Math.max(bottom, row)
    if (bottom - top + 1 >= LEAST_ROWS) return true
    for (const step of [-1, 1]) {
      if (isInk(column + step, row)) met.set(`${column + step} ${row}`, [column + step, row])
      if (isInk(column, row + step)) met.set(`${column} ${row + step}`, [column, row + step])
    }
  }
  return false
}

/** In pixels: the most that a sign measures, and how far off the digit after it may be. */
const [SIGN_WIDTH, SIGN_HEIGHT, SIGN_GAP] = [14, 6, 8]

/** Whether the ink here is a speck just before a tall glyph, as a decimal point or a minus sign is. */
function isSign(isInk: IsInk, x: number, y: number): boolean {
  const speck = new Map([[`${x} ${y}`, [x, y]]])
  let end = x
  for (const [column, row] of speck.values()) {
    if (Math.abs(column - x) >= SIGN_WIDTH || Math.abs(row - y) >= SIGN_HEIGHT) return false
    end = Math.max(end, column)
    for (const step of [-1, 1]) {
      if (isInk(column + step, row)) speck.set(`${column + step} ${row}`, [column + step, row])
      if (isInk(column, row + step)) speck.set(`${column} ${row + step}`, [column, row + step])
    }
  }
  const inkedRows = new Set<number>()
  for (let column = end + 1; column <= end + SIGN_GAP; column++)
    for (let row = y - 2 * SIGN_HEIGHT; row <= y + SIGN_HEIGHT; row++)
      if (isInk(column, row)) inkedRows.add(row)
  return inkedRows.size > SIGN_HEIGHT
}

/** How much shows through the layer around a pixel, in the colour channel that lets most through. */
function transmission(layer: Layer | undefined, x: number, y: number, reach: number): number {
  if (!layer) return 255
  const [{ w, h, data: white }, { data: black }] = [layer.onWhite, layer.onBlack]
  let [sum, count] = [0, 0]
  for (let row = Math.max(0, y - reach); row <= Math.min(h - 1, y + reach); row++)
    for (let column = Math.max(0, x - reach); column <= Math.min(w - 1, x + reach); column++) {
      const at = 4 * (row * w + column)
      const through = (i: number) => Math.abs(white[at + i] - black[at + i])
      sum += Math.max(through(0), through(1), through(2))
      count++
    }
  return sum / count
}

function commonestColor({ w, data }: PagePixels, { left, top, right, bottom }: PixelBox): number[] {
  const counts = new Map([[0xffffff, 0]])
  for (let y = top; y < bottom; y += 3)
    for (let x = left; x < right; x += 4) {
      const at = 4 * (y * w + x)
      const color = (data[at] << 16) | (data[at + 1] << 8) | data[at + 2]
      counts.set(color, (counts.get(color) ?? 0) + 1)
    }
  const [color] = [...counts].reduce((a, b) => (b[1] > a[1] ? b : a))
  return [color >> 16, (color >> 8) & 255, color & 255]
}
