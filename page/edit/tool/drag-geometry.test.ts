/*
 * Checks the drag geometry on one small box with plain numbers: dragging a corner in three ways,
 * then a move that snaps on one axis.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { resizedBox, snapMove } from './drag-geometry'

const BOX = { x: 100, y: 100, w: 40, h: 20 }

const RESIZED: [string, corner: number, x: number, y: number, keepsShape: boolean, number[]][] = [
  ['freely', 2, 120, 160, false, [100, 100, 20, 60]],
  ['in proportion', 0, 130, 80, true, [60, 80, 80, 40]],
  ['past the opposite corner without flipping', 2, 70, 100, false, [100, 100, 30, 1]]
]

for (const [name, corner, x, y, keepsShape, [left, top, w, h]] of RESIZED)
  test(`a corner is dragged ${name}`, () =>
    assert.deepEqual(resizedBox(BOX, corner, { x, y }, keepsShape), { x: left, y: top, w, h }))

test('a move snaps to the nearest line within reach, on each axis by itself', () => {
  const lines = { x: [114, 148], y: [135] }
  // The right edge would land on 150 and 148 is 2 away, nearer than 114 is to the left edge at
  // 110, so dx drops to 8. The bottom edge would land on 130, and 135 lies 5 away, beyond the
  // reach of 4.5.
  assert.deepEqual(snapMove(BOX, { x: 10, y: 10 }, lines, 4.5), {
    dx: 8,
    dy: 10,
    guides: [{ x: 148 }]
  })
})
