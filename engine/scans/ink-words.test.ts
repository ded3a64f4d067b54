/*
 * Paints digits and points as plain rectangles on a small bitmap, then checks how inkWords groups
 * them, so that sizes and distances alone decide.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { inkWords } from './ink-words'

const [W, H, DIGIT] = [200, 60, 16]

/** Digits, and points of three pixels, by where they begin. */
function inkOf(digits: number[], points: number[], width = 9) {
  const dark = new Uint8Array(W * H)
  const fill = (x: number, y: number, w: number, h: number) => {
    for (let row = y; row < y + h; row++) dark.fill(1, row * W + x, row * W + x + w)
  }
  for (const x of digits) fill(x, 20, width, DIGIT)
  for (const x of points) fill(x, 20 + DIGIT - 3, 3, 3)
  return { dark, w: W }
}

/**
 * In the first case centres are 14 apart: the gaps of 8 around the point exceed 0.33 × 16 = 5.28,
 * but not 0.85 × 14 = 11.9.
 */
const CASES: [what: string, digits: number[], points: number[], marks: number[]][] = [
  ['in type of equal width a point keeps its figure together', [10, 24, 52, 66], [41], [5]],
  ['however narrow its digits are', [10, 26, 58, 74], [45], [5]],
  ['and a blank parts them', [10, 26, 58, 74, 106, 122], [45], [5, 2]],
  ['a full stop parts figures', [10, 24, 52, 66], [36], [3, 2]],
  ['a gap parts figures', [10, 24, 52, 66], [], [2, 2]]
]
for (const [what, digits, points, marks] of CASES)
  test(what, () => {
    // The cast suffices because inkWords reads only `dark` and `w`.
    const words = inkWords({ ...inkOf(digits, points) } as Parameters<typeof inkWords>[0], DIGIT)
    assert.deepEqual(
      words.sort((a, b) => a.x - b.x).map(word => word.marks.length),
      marks
    )
  })

test('behind a 1, which is narrow, the next digit is farther away', () => {
  const wordsOf = (width: number) => {
    const ink = inkOf([10, 10 + width + 6], [], width)
    return inkWords(ink as Parameters<typeof inkWords>[0], DIGIT).length
  }
  // The gap is 6 both times: below 0.44 × 16 = 7.04 behind a mark 5 wide, above 5.28 behind one 9
  // wide.
  assert.deepEqual([5, 9].map(wordsOf), [1, 2])
})
