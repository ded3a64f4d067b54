/*
 * Checks the placing arithmetic with plain numbers: boxes go through aligned and boxOnto, and the
 * results are compared exactly.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { apply } from '../../../common/matrix'
import { type Alignment, aligned, boxOnto } from './placement'

/**
 * Together they span 120 by 60 from the origin. Their widths add up to 60, so "spread-h" leaves
 * two gaps of 30.
 */
const BOXES = [
  { x: 100, y: 40, w: 20, h: 20 },
  { x: 0, y: 0, w: 10, h: 10 },
  { x: 20, y: 10, w: 30, h: 6 }
]

const ALIGNED: [Alignment, xs: number[], ys: number[]][] = [
  ['right', [100, 110, 90], [40, 0, 10]],
  ['middle', [100, 0, 20], [20, 25, 27]],
  ['spread-h', [100, 0, 40], [40, 0, 10]],
  ['spread-v', [100, 0, 20], [40, 0, 22]],
  ['page-h', [140, 40, 60], [40, 0, 10]]
]

for (const [how, xs, ys] of ALIGNED)
  test(`aligning "${how}"`, () => {
    const boxes = aligned(BOXES, how, { w: 200, h: 300 })
    assert.deepEqual([boxes.map(({ x }) => x), boxes.map(({ y }) => y)], [xs, ys])
  })

test('a box is stretched first, then turned clockwise about its new centre', () => {
  // The corner lands on (100, 100), then turns about (120, 110) to (130, 90).
  const matrix = boxOnto(BOXES[1], { x: 100, y: 100, w: 40, h: 20 }, 90)
  assert.deepEqual(apply(matrix, 0, 0), [130, 90])
})

test('a line without height is moved, not blown up', () => {
  const line = { x: 0, y: 0, w: 10, h: 0 }
  assert.deepEqual(boxOnto(line, { ...line, y: 5, h: 7 }), [1, 0, 0, 1, 0, 5])
})
