// Whether marked words can still be read on a page after its redaction, wherever their letters were thought to stand.
import type { OpenDocument } from '../open-document'
import { coveredPart, type Polygon, rectangle } from '../polygons'
import { charBox } from '../reading/char-boxes'
import { readInOrder } from '../reading/reading-order'
import { charIndices } from '../reading/search'
import { withText } from '../reading/text-reading'

const HALF = 0.5

/** How often a global expression matches the text of a page. */
export const countWords = (doc: OpenDocument, page: number, words: RegExp): number =>
  withText(doc, page, (_, count, { rot }, loaded) =>
    count > 0 ? Array.from(readInOrder(doc.engine, loaded, rot).text.matchAll(words)).length : 0
  )

/** How many of the matches may stay, because these areas, in user space, don't cover them. */
export const countUnmarked = (
  doc: OpenDocument,
  page: number,
  words: RegExp,
  areas: Polygon[]
): number =>
  withText(doc, page, (textPage, count, { rot }, loaded) => {
    if (count <= 0) return 0
    const { engine } = doc
    const { text, order } = readInOrder(engine, loaded, rot)
    const matches = [...text.matchAll(words)]
    if (!matches.length) return 0
    const charAt = charIndices(engine, textPage, text, order)
    return matches.filter(({ 0: match, index }) => {
      const chars = new Set(Array.from({ length: match.length }, (_, i) => charAt(index + i)))
      const boxes = Array.from(chars).flatMap(
        char => charBox(engine, textPage, order ? order[char].index : char) ?? []
      )
      const isMarked = (box: (typeof boxes)[number]) => coveredPart(rectangle(box), areas) > HALF
      return boxes.filter(isMarked).length < boxes.length / 2
    }).length
  })
