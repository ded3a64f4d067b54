import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Rect } from '../types'
import { withInkSigns } from './figure-signs'

/** Ink of digits that are 20 high, from the left: "8" for a digit, "." for a point and "W" for two that touch. */
function inkOf(marks: string): Rect[] {
  let x = 0
  return Array.from(marks, mark => {
    const [w, h] = mark === '.' ? [4, 4] : [mark === 'W' ? 28 : 13, 20]
    x += w + 2
    return { x: x - w, y: 20 - h, w, h }
  })
}

const CASES: [read: string, marks: string, meant: string][] = [
  ['74066', '888.88', '740.66'],
  ['(74066)', '8888.W8', '(740.66)'],
  ['74066', '888W', '74066'],
  // A digit that is broken leaves open where the point is.
  ['74066', '888.888', '74066']
]

for (const [read, marks, meant] of CASES)
  test(`"${read}" is "${meant}" by its ink ${marks}`, () =>
    assert.equal(withInkSigns(read, inkOf(marks), 20), meant))
