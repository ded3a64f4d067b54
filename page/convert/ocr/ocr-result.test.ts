import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Color } from '../../../engine/scans/painting-out'
import { runsOf } from './editable'
import { mapResult, resultOf, type TesseractLine } from './ocr-result'

/** Words of 40 by 10 pixels, given by their text, left edge and confidence. */
function line(top: number, words: [string, number, number?][], rowHeight = 10): TesseractLine {
  return {
    words: words.map(([text, x0, confidence = 90]) => ({
      text,
      confidence,
      bbox: { x0, y0: top, x1: x0 + 40, y1: top + 10 }
    })),
    baseline: { x0: 0, y0: top + 8, x1: 400, y1: top + 8 },
    rowAttributes: { rowHeight }
  }
}
const read = (...lines: TesseractLine[]) => resultOf([{ paragraphs: [{ lines }] }], '')

test('words under 25% are left out, and so are lines that have no others', () => {
  const first = line(10, [
    ['noise', 0, 24],
    [' kept ', 50, 25],
    [' ', 100]
  ])
  const { words, lines, unread } = read(first, line(30, [['speck', 0, 3]]))
  assert.deepEqual(words, [{ text: 'kept', x: 50, y: 10, w: 40, h: 10, conf: 25, angle: 0 }])
  assert.deepEqual(
    lines.map(({ text, x, w }) => [text, x, w]),
    [['kept', 50, 40]]
  )
  assert.equal(unread.length, 2)
})

for (const baseline of [
  undefined,
  { x0: 0, y0: 0, x1: 9, y1: 5 },
  { x0: 0, y0: 5, x1: 9, y1: 5, has_baseline: false }
])
  test(`the baseline ${JSON.stringify(baseline)} is guessed from the line's box`, () => {
    const [{ base, size }] = read({ words: line(100, [['a', 0]]).words, baseline }).lines
    assert.deepEqual([base, size], [107.8, 11])
  })

test('words that were read upside down come back with their box and angle', () => {
  const { words } = mapResult(read(line(10, [['a', 0]])), [-1, 0, 0, -1, 400, 300])
  assert.deepEqual(words, [{ text: 'a', x: 360, y: 280, w: 40, h: 10, conf: 90, angle: 180 }])
})

function runs(...given: TesseractLine[]) {
  const { words, lines } = read(...given)
  const inks = words.map(word => [word, word.conf < 75 ? null : ([0, 0, 200] as Color)] as const)
  return runsOf(lines, new Map(inks))
}

const RUNS: [string, [string, number, number?][], string[]][] = [
  [
    'a doubtful word stays',
    [
      ['a', 0],
      ['b', 45],
      ['c', 90, 50],
      ['d', 135]
    ],
    ['a b', '(c)', 'd']
  ],
  [
    'cells stay apart',
    [
      ['a', 0],
      ['b', 45],
      ['c', 200]
    ],
    ['a b', 'c']
  ],
  [
    'right to left',
    [
      ['אב', 90],
      ['גד', 45],
      ['הו', 0]
    ],
    ['אב גד הו']
  ],
  [
    'no spaces in Japanese',
    [
      ['日本', 0],
      ['の', 41],
      ['PDF', 85]
    ],
    ['日本の PDF']
  ]
]
for (const [name, words, expected] of RUNS)
  test(`typed runs: ${name}`, () =>
    assert.deepEqual(
      runs(line(10, words)).map(run => ('width' in run ? run.text : `(${run.text})`)),
      expected
    ))

test('lines take the size of the body, but a heading and close-set lines keep their own', () => {
  const rows = [
    [0, 20],
    [40, 10],
    [60, 10],
    [80, 12],
    [100, 10],
    [200, 9],
    [208, 9]
  ]
  const made = runs(...rows.map(([top, size]) => line(top, [['a', 0]], size)))
  assert.deepEqual(
    made.map(run => 'size' in run && run.size),
    [20, 10, 10, 10, 10, 8, 8]
  )
})
