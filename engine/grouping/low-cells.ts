// The text of cells that are too low for it. A spreadsheet row of a set height shows one line of a wrapped text, and a
// clipping path hides the others, which everybody can still search and copy.
import type { Range, TextPart } from '../../common/text-parts'
import { clippedTexts } from '../content/clipped-text'
import { type LoadedPage, objectsOf } from '../content/loaded-page'
import { pdfRectToPage } from '../geometry'
import type { OpenDocument } from '../open-document'
import type { PdfEngine } from '../pdf-engine'
import { type Bounds, contains, include, meet } from '../polygons'
import { readingOrder } from '../reading/reading-order'
import { withText } from '../reading/text-reading'

/** What a text object draws. Its boxes are turned until its line runs level. */
interface Piece {
  /** Of characters of the page's text. */
  ranges: Range[]
  cell: Bounds
  /** The width of its first character. */
  first: number
  endsWithBlank: boolean
  isUpright: boolean
  /** The box of the clipping path that cuts something off. */
  clip?: Bounds
}

/** In heights of a line: the next line of a cell is no farther away, and the next word no farther along its line. */
const [NEXT_LINE, NEXT_WORD] = [2, 1.5]
/** The share of a line's height that must show to read it. */
const READABLE = 0.5
/** In points: what a cell leaves blank beside a full line. */
const PADDING = 3
const SPACE = 32

/** The cells of which a clipping path hides whole lines, each with all its text. */
export function lowCells(doc: OpenDocument, page: number): TextPart[] {
  const { engine } = doc
  return withText(doc, page, (_, count, geo, loaded) => {
    const clips = clippedTexts(engine, loaded)
    if (!clips.size) return []
    const order = readingOrder(engine, loaded, geo.rot)
    const indices = order?.map(({ index }) => index) ?? Array.from({ length: count }, (_, i) => i)
    const pieces = piecesOn(engine, loaded, indices, clips)
    const taken = new Set<Piece>()
    return pieces.flatMap((piece, i): TextPart[] => {
      if (taken.has(piece) || !isHidden(piece)) return []
      const clip = piece.clip!
      const cell = [piece]
      for (let at = i - 1; isNext(cell[0], pieces[at], clip); at--) cell.unshift(pieces[at])
      for (let at = i + 1; isNext(cell.at(-1)!, pieces[at], clip); at++) cell.push(pieces[at])
      for (const one of cell) taken.add(one)
      const { left, bottom, right, top } = piece.isUpright ? turned(clip) : clip
      const box = pdfRectToPage(geo, left, bottom, right, top)
      return [{ ...box, lines: linesOf(cell, clip).map(line => ({ ...box, ...line })) }]
    })
  })
}

const turned = ({ left, bottom, right, top }: Bounds): Bounds => ({
  left: bottom,
  bottom: left,
  right: top,
  top: right
})

/** The page's text objects in the order in which they are drawn. */
function piecesOn(
  engine: PdfEngine,
  page: LoadedPage,
  indices: number[],
  clips: Map<number, Bounds>
): Piece[] {
  const { m, mem } = engine
  const textPage = page.getTextPage()
  const pieces = new Map<number, Piece>()
  mem.with(16, ptr => {
    for (const [i, index] of indices.entries()) {
      const object = m.FPDFText_GetTextObject(textPage, index)
      if (!object || m.FPDFText_IsGenerated(textPage, index) === 1) continue
      if (!m.FPDFText_GetLooseCharBox(textPage, index, ptr)) continue
      const [left, top, right, bottom] = [0, 1, 2, 3].map(side => mem.f32(ptr, side))
      const known = pieces.get(object)
      const isUpright =
        known?.isUpright ?? Math.abs(Math.sin(m.FPDFText_GetCharAngle(textPage, index))) > 0.7
      const own = { left, bottom, right, top }
      const box = isUpright ? turned(own) : own
      const endsWithBlank = m.FPDFText_GetUnicode(textPage, index) === SPACE
      if (!known) {
        const clip = clips.get(object)
        pieces.set(object, {
          ranges: [[i, i + 1]],
          cell: box,
          first: box.right - box.left,
          endsWithBlank,
          isUpright,
          clip: clip && isUpright ? turned(clip) : clip
        })
        continue
      }
      const last = known.ranges.at(-1)!
      if (last[1] === i) last[1]++
      else known.ranges.push([i, i + 1])
      known.endsWithBlank = endsWithBlank
      if (endsWithBlank) continue
      include(known.cell, box.left, box.bottom)
      include(known.cell, box.right, box.top)
    }
  })
  return objectsOf(engine, page).flatMap(object => pieces.get(object) ?? [])
}

function isHidden({ cell, clip }: Piece): boolean {
  if (!clip) return false
  const shown = Math.min(cell.top, clip.top) - Math.max(cell.bottom, clip.bottom)
  return shown < READABLE * (cell.top - cell.bottom)
}

const middleOf = ({ cell }: Piece) => (cell.top + cell.bottom) / 2
const heightOf = ({ cell }: Piece) => cell.top - cell.bottom
const isWithin = (at: number, from: number, to: number) => at > from && at < to
const areInLine = (a: Piece, b: Piece) => Math.abs(middleOf(a) - middleOf(b)) < heightOf(a) / 2

/** Whether another text of the same cell is drawn right before or behind this one. */
function isNext(piece: Piece, other: Piece | undefined, clip: Bounds): boolean {
  if (!other || other.isUpright !== piece.isUpright) return false
  // PDFium forgets a clipping rectangle that leaves an object whole.
  const isIn = other.clip
    ? contains(clip, other.clip) && contains(other.clip, clip)
    : isWithin(middleOf(other), clip.bottom, clip.top) && meet(clip, other.cell)
  const [a, b] = [piece.cell, other.cell]
  const gap = Math.max(a.left - b.right, b.left - a.right)
  return (
    isIn &&
    (areInLine(piece, other)
      ? gap < NEXT_WORD * heightOf(piece)
      : gap < 0 && Math.abs(middleOf(piece) - middleOf(other)) < NEXT_LINE * heightOf(piece))
  )
}

function linesOf(cell: Piece[], clip: Bounds) {
  const lines: Piece[][] = []
  for (const piece of cell)
    if (lines.length && areInLine(lines.at(-1)![0], piece)) lines.at(-1)!.push(piece)
    else lines.push([piece])
  return lines.map((line, i) => {
    const above = lines[i - 1] ?? []
    const width =
      Math.max(...above.map(({ cell }) => cell.right)) -
      Math.min(...above.map(({ cell }) => cell.left))
    const isFull = width + line[0].first > clip.right - clip.left - PADDING
    const isBroken = isFull && above.at(-1)?.endsWithBlank === false
    return { ranges: line.flatMap(({ ranges }) => ranges), isBroken }
  })
}
