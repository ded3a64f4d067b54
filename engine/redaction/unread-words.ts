// Scans that show words which their text layer lacks. No search finds these, so whoever looks for what must go is told.
import { HAS_BOX } from '../../common/text-flags'
import { pdfRectToPage } from '../geometry'
import type { OpenDocument } from '../open-document'
import { boundsOf, mapped, rectangle } from '../polygons'
import { render } from '../reading/rendering'
import { pageText } from '../reading/text-reading'
import { lumaOf } from '../scans/marks'
import { ROWS_SCALE, unreadRows } from '../scans/unread-rows'
import { hasTextLayer } from '../text/text-layer'
import type { Rect } from '../types'
import { shownWords } from './layer-words'

const MOST_PIXELS = 8_000_000
/** In its heights, a wider character stands where several letters are. */
const WIDEST = 1.6

/** False for a page without a text layer. */
export function hasUnreadWords(doc: OpenDocument, page: number): boolean {
  if (!hasTextLayer(doc, page)) return false
  const { w, h } = doc.geo(page)
  const scale = Math.min(ROWS_SCALE, Math.sqrt(MOST_PIXELS / (w * h)))
  const picture = render(doc, page, { scale, forms: false })
  const luma = lumaOf(picture)
  const isUnread = (read: Rect[]) => {
    const inPixels = ({ x, y, w, h }: Rect) =>
      ({ x: x * scale, y: y * scale, w: w * scale, h: h * scale }) satisfies Rect
    return unreadRows(luma, picture.w, picture.h, read.map(inPixels)).length > 0
  }
  const read = readChars(doc, page)
  // Other programs lay their text beside its ink.
  return isUnread(read) && isUnread([...read, ...displacedChars(doc, page)])
}

function readChars(doc: OpenDocument, page: number): Rect[] {
  const { chars, boxes, flags, angles } = pageText(doc, page)
  return chars.flatMap((char, i) => {
    const [x, y, w, h] = boxes.subarray(4 * i, 4 * i + 4)
    const isOne = angles?.[i] || w < WIDEST * h
    return isOne && flags[i] & HAS_BOX && char.trim() ? { x, y, w, h } : []
  })
}

function displacedChars(doc: OpenDocument, page: number): Rect[] {
  const geo = doc.geo(page)
  const whole = rectangle({ left: -1e5, bottom: -1e5, right: 1e5, top: 1e5 })
  return shownWords(doc, page, [whole]).flatMap(({ boxes, toInk }) =>
    boxes.flatMap(({ box }) => {
      if (!toInk) return []
      const { left, bottom, right, top } = boundsOf(mapped(rectangle(box), toInk))
      return pdfRectToPage(geo, left, bottom, right, top)
    })
  )
}
