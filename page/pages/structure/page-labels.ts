// Page labels as readers write them, and changing those of a document.

import { toLetters, toRoman } from '../../../common/roman'
import type { LabelRange, LabelStyle } from '../../../engine/pages/page-labels'
import type { Doc } from '../../core/document/doc'
import { changeInfo } from '../properties/extras'

export const LABEL_STYLES: [style: LabelStyle, label: string][] = [
  ['D', '1, 2, 3'],
  ['r', 'i, ii, iii'],
  ['R', 'I, II, III'],
  ['a', 'a, b, c'],
  ['A', 'A, B, C'],
  ['', 'None (prefix only)']
]

const NUMERALS: Record<LabelStyle, (number: number) => string> = {
  D: String,
  r: toRoman,
  R: number => toRoman(number).toUpperCase(),
  a: toLetters,
  A: number => toLetters(number).toUpperCase(),
  '': () => ''
}

/** The label of the page that lies so many pages behind the section's first. */
function labelFor({ style, prefix, first }: LabelRange, offset: number): string {
  return prefix + NUMERALS[style](first + offset)
}

/** The labels of the first `count` pages. */
export function labelsOf(ranges: LabelRange[], count: number): string[] {
  const inOrder = ranges.toSorted((a, b) => a.start - b.start)
  return Array.from({ length: count }, (_, page) => {
    const range = inOrder.findLast(({ start }) => start <= page)
    return range ? labelFor(range, page - range.start) : String(page + 1)
  })
}

/** A book's front matter and its text, for a document that has no labels yet. */
export function suggestedRanges(count: number): LabelRange[] {
  const front: LabelRange = { start: 0, style: 'r', prefix: '', first: 1 }
  const text: LabelRange = { start: Math.min(4, count - 1), style: 'D', prefix: '', first: 1 }
  return count > 1 ? [front, text] : [text]
}

/** Without any ranges, the pages are simply counted. */
export async function setPageLabels(doc: Doc, ranges: LabelRange[]): Promise<void> {
  const write = () => doc.engine.call('setPageLabels', doc.id, ranges)
  await changeInfo(doc, 'Change page numbering', write)
}
