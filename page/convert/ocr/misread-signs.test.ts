/*
 * Sets the last figure of a small table below others and checks whether its point is kept, turned
 * into a comma or offered for review. Each case is laid out as words with boxes, since columns are
 * found by place, and only the very last word of the result is looked at.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { DOUBT_BELOW } from './doubts'
import { withSigns } from './misread-signs'
import type { OcrResult } from './ocr-result'

/**
 * Where the first column has decimals such as 4.75, it tells that the point is this page's decimal
 * sign. "11.473" below whole numbers then becomes "11,473".
 */
const TABLES: [about: string, read: string[], kept: string, isDoubted?: boolean][] = [
  [
    'whole numbers',
    ['4.75 855', '3.25 864', '2.00 18', '9.50 1,200', '19.50 11.473'],
    '11,473',
    true
  ],
  ['hours', ['3 4.75', '5 3.25', '7 2.00', '9 8'], '8'],
  ['amounts that have points', ['3 45.75', '5 93.25', '7 82.00', '9 2150'], '2150', true],
  [
    'amounts, one of which has lost a digit',
    ['3 45.75', '5 93.25', '7 82.00', '9 21.5'],
    '21.5',
    true
  ],
  [
    'whole numbers, with a speck',
    ['4.75 855', '3.25 86', '2.00 1980', '9.50 84.24'],
    '84.24',
    true
  ],
  ['shares', ['4.75 20%', '3.25 7%', '2.00 20%', '9.50 5.5%'], '5.5%'],
  ['weights', ['4.75 85.512', '3.25 864.120', '2.00 18.007', '9.50 11.473'], '11.473'],
  ['whole numbers of a page without decimals', ['1 855', '3 864', '2 18', '9 11.473'], '11.473'],
  [
    'thousands, when its comma has lost its tail',
    ['1 68,539', '3 85,794', '2 57', '9 11.473'],
    '11,473',
    true
  ],
  [
    'weights, one of which has got a comma',
    ['1 42.002', '3 76.934', '2 46,037', '9 11.473'],
    '11.473',
    true
  ],
  ['points that part thousands', ['4,75 855', '3,25 864', '2,00 18', '9,50 11.473'], '11.473']
]

for (const [about, rows, kept, isDoubted = false] of TABLES)
  test(`the last figure below ${about} is ${kept}`, () => {
    const lines = rows.map((text, y) => {
      const rect = { x: 0, y: 15 * y, w: 200, h: 10 }
      const words = text.split(' ').map((text, x) => {
        // The right edges lie at 100 and 200 whatever the length, as columns are matched by where
        // their figures end.
        const w = 6 * text.length
        return { ...rect, text, x: 100 * (x + 1) - w, w, conf: 90, angle: 0 }
      })
      const baseline = [rect, rect] as [typeof rect, typeof rect]
      return { ...rect, text, words, base: rect.y + 8, size: 10, baseline }
    })
    const result: OcrResult = {
      words: lines.flatMap(({ words }) => words),
      lines,
      text: '',
      unread: 0
    }
    const last = withSigns(result).words.at(-1)!
    // Words start with confidence 90; one offered for review comes back with 74, just below the
    // limit.
    assert.deepEqual([last.text, last.conf < DOUBT_BELOW], [kept, isDoubted])
  })
