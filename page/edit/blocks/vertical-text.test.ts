/*
 * Feeds small made-up pages to verticalText and checks which object indexes it returns; each index
 * is the object's place in the list.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { PageObject } from '../../../engine/content/content-types'
import { verticalText } from './vertical-text'

/** Text objects of size 10 at these places, each letter as wide as it is high. */
const objects = (drawn: [text: string, x: number, y: number, runsDown?: true][]) =>
  drawn.map(([text, x, y, runsDown], k) => {
    const length = 10 * text.length
    const box = { x, y, w: runsDown ? 10 : length, h: runsDown ? length : 10 }
    return { k, type: 1, text, box, size: 10, base: [x, y + 9], active: true, mode: 0 }
  }) as unknown as PageObject[]

test('letters and columns that stand below each other are vertical text', () => {
  const letters = objects([
    ['家', 100, 10],
    ['賃', 100, 21],
    ['は', 100, 32],
    ['月', 80, 10],
    ['額', 80, 21],
    ['12', 80, 32]
  ])
  // Three letters stand 1.1 em below the one before, against none beside it. Object 5 stays out,
  // being two characters in a wide box.
  assert.deepEqual([...verticalText(letters)], [0, 1, 2, 3, 4])
  assert.deepEqual([...verticalText(objects([['家賃は', 100, 10, true]]))], [0])
})

test('letters that are drawn one by one along a line are none', () => {
  const letters = objects([
    ['家', 10, 10],
    ['賃', 20, 10],
    ['は', 10, 25],
    ['月', 20, 25]
  ])
  // Two letters follow at the same height and none directly below, so the whole page gives an
  // empty set.
  assert.equal(verticalText(letters).size, 0)
})
