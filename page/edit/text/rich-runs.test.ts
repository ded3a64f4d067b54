/*
 * Checks the pure helpers for runs, colours, list markers and line starts on small literal inputs.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { listMarkerOf } from '../../../common/list-markers'
import { cssColorToHex, lineStartsIn, nextMarker, restyleRange } from './rich-runs'

test('colours are normalised', () => {
  // 300 is capped at 255 and gives ff. The -1 isn't matched as digits, so that text is only
  // trimmed.
  const given = ['#ABC', 'rgb(300 20 7)', ' rgba(300, -1, 7, 0.5) ', 'red', undefined]
  assert.deepEqual(given.map(cssColorToHex), [
    '#aabbcc',
    '#ff1407',
    'rgba(300, -1, 7, 0.5)',
    'red',
    ''
  ])
})

test('a restyled range cuts runs and joins those that look alike', () => {
  const look = { bold: false, italic: false, underline: false, strike: false, size: 10, script: 0 }
  const runs = [
    { ...look, text: 'abc', color: '#FF0000' },
    { ...look, text: 'def', color: '#ff0000', size: 12 }
  ]
  // Cuts "bc" from the first run and "de" from the second. Both get size 18 and join, as the case
  // of a colour doesn't count.
  const changed = restyleRange(runs, 1, 5, () => ({ size: 18 }))
  assert.deepEqual(
    changed.map(({ text, size }) => `${text} ${size}`),
    ['a 10', 'bcde 18', 'f 12']
  )
})

test('lists go on with the next marker', () => {
  const lines = ['9. x', '3) x', '• x', '1234. x', '3.x']
  assert.deepEqual(
    lines.map(listMarkerOf).map(marker => marker && nextMarker(marker)),
    ['10. ', '4) ', '• ', undefined, undefined]
  )
})

/**
 * The breaks in the text stand at 1 and 3. Ending at 2 leaves out the line that starts there,
 * while the empty range at 2 touches it.
 */
const TOUCHED: [start: number, end: number, number[]][] = [
  [0, 2, [0]],
  [2, 2, [2]],
  [1, 5, [0, 2, 4]]
]

for (const [start, end, starts] of TOUCHED)
  test(`the range ${start} to ${end} touches the lines at ${starts}`, () =>
    assert.deepEqual(lineStartsIn('a\nb\nc', start, end), starts))
