/*
 * Plays drags over single lines, many of mixed direction, and checks both the copied text and the
 * width of the highlight. Bidi levels give the order in which a line is shown, and each character
 * gets a cell at its place there while keeping its index in reading order. The two ends of a drag
 * become carets, then a range, from which text and rectangles are taken.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { bidiLevels, visualOrder } from '../../../common/bidi'
import { HAS_BOX } from '../../../common/text-flags'
import type { PageText } from '../../../engine/types'
import { between, endAt, selRects, textOf } from './text-geometry'

/** A line of characters that are 10 points wide, each where the page shows it. */
function lineOf(source: string, rtl: boolean): PageText {
  const chars = [...source]
  const levels = bidiLevels(source, rtl)
  const boxes = new Float32Array(chars.length * 4)
  const shown = visualOrder(chars.map((_, i) => ({ i, level: levels[i]! })))
  for (const [x, { i }] of shown.entries()) boxes.set([10 * x, 0, 10, 12], 4 * i)
  const flags = new Uint8Array(chars.length).fill(HAS_BOX)
  return {
    n: chars.length,
    chars,
    boxes,
    flags,
    sizes: new Float32Array(chars.length),
    unreadable: 0
  }
}

/** From where to where a drag goes, in characters from the left. */
const DRAGS: [line: string, rtl: boolean, from: number, to: number, copied: string][] = [
  ['١٤ إبريل ١٤٣٤', true, 99, -1, '١٤ إبريل ١٤٣٤'],
  ['١٤ إبريل ١٤٣٤', true, 12.9, 0.1, '١٤ إبريل ١٤٣٤'],
  ['١٤ إبريل ١٤٣٤', true, 12.9, 11.1, '١٤'],
  ['١٤ إبريل ١٤٣٤', true, 3.9, 2, '٣٤'],
  ['١٤ إبريل ١٤٣٤', true, 4.1, 2, '٣٤'],
  ['١٤ إبريل ١٤٣٤', true, 4.1, 0, '١٤٣٤'],
  ['١٤ إبريل ١٤٣٤', true, 13, 5, '١٤ إبريل'],
  ['۱۲ فروردین ۱۴۰۳', true, -1, 99, '۱۲ فروردین ۱۴۰۳'],
  ['المبلغ ١٬٢٣٤٫٥٠ ريال', true, 99, -1, 'المبلغ ١٬٢٣٤٫٥٠ ريال'],
  ['12/10/2024 שלום', true, 99, -1, '12/10/2024 שלום'],
  ['סכום 1,234.50', true, 99, -1, 'סכום 1,234.50'],
  ['סכום 1,234.50', true, 0, 8, '1,234.50'],
  ['שלום World', true, 99, -1, 'שלום World'],
  ['Hello שלום', false, -1, 99, 'Hello שלום'],
  ['Hello שלום', false, 10, 6, 'שלום'],
  ['Hello שלום', false, 10, 8, 'של'],
  ['a שלום b', false, 0, 4, 'a של'],
  ['14 April 2024', false, 0, 8, '14 April']
]
for (const [line, rtl, from, to, copied] of DRAGS)
  test(`"${line}" from ${from} to ${to}`, () => {
    const text = lineOf(line, rtl)
    const ends = [from, to].map(x => endAt(text, 10 * x, 6))
    // In the Arabic line, a drag from 4.1 to 2 begins in the space beside the year, at caret 9,
    // and ends within the year, at 11. `between` moves the 9 to the year's far side, 13, so its
    // last two digits are copied.
    const range = between(ends[0]!, ends[1]!)
    assert.equal(textOf(text, ...range), copied)
    const width = selRects(text, ...range).reduce((sum, { w }) => sum + w, 0)
    // The pieces may stand apart: "a של" has two of 20 points, which make 40 for four characters.
    assert.equal(width, 10 * copied.length)
  })
