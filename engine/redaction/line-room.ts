// How far a mark over a piece of a line may reach. The cells of tall fonts, such as DejaVu Sans, reach into the lines
// above and below, and that of a "T" over the comma behind it: these would go with the marked words.
import { HAS_BOX } from '../../common/text-flags'
import { shownPart } from '../content/clipped-text'
import { pdfRectToPage } from '../geometry'
import type { OpenDocument } from '../open-document'
import { charBox } from '../reading/char-boxes'
import { readInOrder } from '../reading/reading-order'
import { pageText, withText } from '../reading/text-reading'
import type { Rect } from '../types'

/** A piece of a line in page space; one that doesn't run level to the right also has its corners. */
interface LinePiece extends Rect {
  corners?: { x: number; y: number }[]
}

/** By how much the cells of a piece may stick out of it, in points. */
const ROUNDING = 0.05

interface Letter {
  /** Where text is marked and selected. */
  cell: Rect
  ink: Rect
}

/** The pieces, each as high as the ink of its own letters and the room up to the ink of the next lines. */
export function withinLines(doc: OpenDocument, page: number, pieces: LinePiece[]): LinePiece[] {
  const letters = lettersOn(doc, page)
  return pieces.map(piece => {
    const isTurned = piece.corners?.some(
      ({ x, y }) => !isSide(x, piece.x, piece.w) || !isSide(y, piece.y, piece.h)
    )
    // The upright boxes of slanted letters say nothing of the room between their lines.
    if (isTurned) return piece
    const [first, second] = piece.corners ?? []
    const runsDown = !!first && Math.abs(first.x - second.x) < Math.abs(first.y - second.y)
    const own = letters.filter(({ cell }) => holds(piece, cell))
    const others = letters.filter(({ cell }) => !holds(piece, cell))
    const [across, along] = runsDown ? [X, Y] : [Y, X]
    return drawnBack(drawnBack(piece, own, others, across), own, others, along)
  })
}

const X = ['x', 'w'] as const
const Y = ['y', 'h'] as const

/** The piece, without the ink of others at its two ends. */
function drawnBack(
  piece: LinePiece,
  own: Letter[],
  others: Letter[],
  [start, length]: typeof X | typeof Y
): LinePiece {
  if (!own.length) return piece
  const inkFrom = Math.min(...own.map(({ ink }) => ink[start]))
  const inkTo = Math.max(...own.map(({ ink }) => ink[start] + ink[length]))
  const middle = (inkFrom + inkTo) / 2
  let [from, to] = [piece[start], piece[start] + piece[length]]
  for (const { ink } of others) {
    if (!meets(piece, ink)) continue
    const [inkStart, inkEnd] = [ink[start], ink[start] + ink[length]]
    if (inkEnd < middle) from = Math.max(from, inkEnd)
    else if (inkStart > middle) to = Math.min(to, inkStart)
  }
  from = Math.min(from, inkFrom)
  to = Math.max(to, inkTo)
  const half = piece[start] + piece[length] / 2
  const corners = piece.corners?.map(corner => ({
    ...corner,
    [start]: corner[start] < half ? from : to
  }))
  return { ...piece, [start]: from, [length]: to - from, ...(corners && { corners }) }
}

const isSide = (at: number, start: number, length: number) =>
  Math.min(Math.abs(at - start), Math.abs(at - start - length)) < ROUNDING

const holds = ({ x, y, w, h }: Rect, cell: Rect) =>
  cell.x > x - ROUNDING &&
  cell.y > y - ROUNDING &&
  cell.x + cell.w < x + w + ROUNDING &&
  cell.y + cell.h < y + h + ROUNDING

const meets = (a: Rect, b: Rect) =>
  a.x < b.x + b.w && b.x < a.x + a.w && a.y < b.y + b.h && b.y < a.y + a.h

function lettersOn(doc: OpenDocument, page: number): Letter[] {
  const { n, boxes, flags } = pageText(doc, page)
  return withText(doc, page, (textPage, _, geo, loaded) => {
    const { order, clips } = readInOrder(doc.engine, loaded, geo.rot)
    return Array.from({ length: n }, (_, i): Letter[] => {
      if (!(flags[i] & HAS_BOX)) return []
      const [x, y, w, h] = boxes.subarray(4 * i, 4 * i + 4)
      const cell = { x, y, w, h }
      const { index, span, accents } = order?.[i] ?? { index: i }
      const box = charBox(doc.engine, textPage, index)
      // The cell holds the letter's accents, and all that an ActualText stands for.
      if (span || accents) return [{ cell, ink: cell }]
      if (!box) return []
      const clip = clips.size && clips.get(doc.engine.m.FPDFText_GetTextObject(textPage, index))
      const { left, bottom, right, top } = clip ? shownPart(box, clip) : box
      return [{ cell, ink: pdfRectToPage(geo, left, bottom, right, top) }]
    }).flat()
  })
}
