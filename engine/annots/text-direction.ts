// Text markup follows its text, which may run down or up the page as it shows.

import { TEXT_MARKUP } from '../../common/annot-subtypes'
import type { OpenDocument } from '../open-document'
import type { Annot, EngineRect } from '../types'
import { cornersOf, type Quad, storedPoint } from './stored-geometry'

/** How far from a piece's middle its text may be. */
const REACH = 12

/** The corners of the marked pieces along their text; undefined where `segmentRects` say it all. */
export function quadsOf(
  doc: OpenDocument,
  page: number,
  { type, segmentRects: rects = [], segmentCorners }: Annot
): Quad[] | undefined {
  if (segmentCorners)
    return segmentCorners.map(([upperLeft, upperRight, lowerRight, lowerLeft]) => [
      upperLeft,
      upperRight,
      lowerLeft,
      lowerRight
    ])
  if (!TEXT_MARKUP.has(type) || !rects.length) return undefined
  const isWide = rects.some(({ size }) => size.width > size.height)
  const turns = isWide && !doc.geo(page).rot ? 0 : textTurns(doc, page, rects[0])
  return rects.map(rect => turnedCorners(rect, turns))
}

/** By how many clockwise quarters the text there is turned on the page as it shows. */
function textTurns(doc: OpenDocument, page: number, { origin, size }: EngineRect): number {
  const { m } = doc.engine
  const geometry = doc.geo(page)
  const middle = { x: origin.x + size.width / 2, y: origin.y + size.height / 2 }
  const [x, y] = storedPoint(geometry, middle)
  return doc.forReading().pageCache.borrow(page, loaded => {
    const text = loaded.getTextPage()
    const char = m.FPDFText_GetCharIndexAtPos(text, x, y, REACH, REACH)
    if (char < 0) return 0
    const quarters = Math.round(m.FPDFText_GetCharAngle(text, char) / (Math.PI / 2))
    return (geometry.rot + quarters) % 4
  })
}

function turnedCorners(rect: EngineRect, turns: number): Quad {
  const [upperLeft, upperRight, lowerLeft, lowerRight] = cornersOf(rect)
  if (turns === 1) return [upperRight, lowerRight, upperLeft, lowerLeft]
  if (turns === 2) return [lowerRight, lowerLeft, upperRight, upperLeft]
  if (turns === 3) return [lowerLeft, upperLeft, lowerRight, upperRight]
  return [upperLeft, upperRight, lowerLeft, lowerRight]
}
