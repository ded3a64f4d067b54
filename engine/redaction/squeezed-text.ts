// Where letters stand that are squeezed to nothing. Nobody sees them, and they have no boxes, but other programs read
// and copy them.
import { pdfRectToPage } from '../geometry'
import type { OpenDocument } from '../open-document'
import { readInOrder } from '../reading/reading-order'
import { withText } from '../reading/text-reading'
import type { Rect } from '../types'

/** In points: what a mark covers around a letter's origin. */
const REACH = 0.5

/** One box for each run of these characters of a page's text that stand on one line. */
export function squeezedBoxes(doc: OpenDocument, page: number, chars: number[]): Rect[] {
  return withText(doc, page, (textPage, _, geo, loaded) => {
    const { order } = readInOrder(doc.engine, loaded, geo.rot)
    const { m, mem } = doc.engine
    const boxes: Rect[] = []
    for (const [n, char] of chars.entries()) {
      const index = order?.[char]?.index ?? char
      const at = mem.with(16, ptr =>
        m.FPDFText_GetCharOrigin(textPage, index, ptr, ptr + 8)
          ? [mem.f64(ptr), mem.f64(ptr, 1)]
          : []
      )
      const [x, y] = at
      if (x === undefined || y === undefined) continue
      const box = pdfRectToPage(geo, x - REACH, y - REACH, x + REACH, y + REACH)
      const last = boxes.at(-1)
      if (last && chars[n - 1] === char - 1 && last.y === box.y && box.x >= last.x)
        last.w = box.x + box.w - last.x
      else boxes.push(box)
    }
    return boxes
  })
}
