// Figures that recognition has misread by one digit, told by the sums that they are a part of.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { doubtfulFigures } from './sums'

/** Words in columns that are aligned right. */
const table = (rows: string[]) =>
  rows.flatMap((row, y) =>
    row.split(' ').flatMap((text, x) => {
      // Column x ends at 100 * (x + 1): "1,204.50" is 48 wide and runs from 52 to 100. So the
      // figures of a column overlap, and those of the next stay clear of them.
      const w = 6 * text.length
      return text === '·' ? [] : [{ text, x: 100 * (x + 1) - w, y: 15 * y, w, h: 10, angle: 0 }]
    })
  )

/**
 * Either 318.25 for 378.25 or 17.10 for 77.10 gives the total 1,599.85, so both are doubtful. 3 +
 * 4 + 2 misses 8 by one digit, but totals of fewer than five digits aren't judged. 4 times 7.05 is
 * 28.20: 23.20 is doubtful where the other four rows multiply out, not where none does.
 */
const TABLES: [string, string[], string[]][] = [
  ['a column with its total', ['1,204.50', '318.25', '77.10', '1,599.85'], []],
  ['a misread entry, or two', ['1,204.50', '378.25', '77.10', '1,599.85'], ['378.25', '77.10']],
  ['a misread total', ['1,204.50', '222.22', '444.44', '1,877.16'], ['1,877.16']],
  ['an entry without its minus', ['1,204.50', '318.25', '2,000.00', '-477.25'], ['2,000.00']],
  ['a column without a total', ['1,204.50', '318.25', '77.10', '812.40'], []],
  [
    'a total below which the tax stands',
    ['900.00', '100.50', '1,000.50', '200.10', '1,200.60'],
    []
  ],
  ['costs that are taken off', ['1,204.50', '318.25', '886.25'], []],
  ['dates', ['01.05.2026', '03.05.2026', '02.05.2026', '01.05.2026'], []],
  ['small numbers', ['3', '4', '2', '8'], []],
  [
    'a misread amount',
    ['2 4.50 9.00', '3 1.20 3.60', '10 2.25 22.50', '4 7.05 23.20', '5 3.00 15.00'],
    ['23.20']
  ],
  [
    'other amounts than products',
    ['2 4.50 19.00', '3 1.20 33.60', '10 2.25 20.50', '4 7.05 23.20'],
    []
  ]
]

// The expected words stand in the order in which they are found; `wanted` isn't compared.
for (const [what, rows, doubtful] of TABLES)
  test(`${what}: ${doubtful.join() || 'nothing'} is doubtful`, () =>
    assert.deepEqual(
      doubtfulFigures(table(rows)).map(({ word }) => word.text),
      doubtful
    ))
