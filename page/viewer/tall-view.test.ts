/*
 * Checks, for one height below `TALLEST` and two above it, that `barAt` keeps positions in order
 * and ends at the bar's last position, and that `topAt` undoes it.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { barAt, ENDS, TALLEST, topAt } from './tall-view'

const VIEW = 700
for (const height of [3_000_000, 4_100_000, 160_000_000])
  test(`the scroll bar of ${height} pixels`, () => {
    const last = height - VIEW
    const tops = [0, 1, ENDS, ENDS + 1, last / 3, last / 2, last - ENDS, last]
    const bars = tops.map(top => barAt(top, height, VIEW))
    assert.deepEqual(
      bars,
      bars.toSorted((a, b) => a - b)
    )
    assert.equal(bars.at(-1), Math.min(height, TALLEST) - VIEW)
    bars.forEach((bar, i) => {
      assert.ok(Math.abs(topAt(bar, height, VIEW) - tops[i]!) < 0.001)
    })
  })
