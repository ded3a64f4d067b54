// A page's text as words with their places.
import { bottomOf, type Rect, rightOf, unionRects } from '../../../common/rects'
import type { PageText } from '../../../engine/types'
import { box, hasBox, type TextRange } from '../../core/document/text-geometry'

interface TextWord {
  range: TextRange
  /** With its signs. */
  text: string
  place: Rect
}

/** Behind the hyphen at a cell's end, the text may go on with another cell. */
const isFar = (a: Rect, b: Rect) =>
  Math.max(b.x - rightOf(a), a.x - rightOf(b), b.y - bottomOf(a), a.y - bottomOf(b)) >
  Math.max(a.h, b.h)

export function textWords(text: PageText): TextWord[] {
  const { chars } = text
  const isInWord = (i: number) => !!chars[i]?.trim() && hasBox(text, i)
  const words: TextWord[] = []
  for (let start = 0; start < chars.length; start++) {
    if (!isInWord(start)) continue
    let end = start + 1
    while (isInWord(end) && !isFar(box(text, end - 1), box(text, end))) end++
    const place = unionRects(Array.from({ length: end - start }, (_, i) => box(text, start + i)))
    words.push({ range: [start, end], text: chars.slice(start, end).join(''), place })
    start = end - 1
  }
  return words
}
