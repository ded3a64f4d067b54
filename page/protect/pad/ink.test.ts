/*
 * Checks on small pixel arrays, without a canvas, which alpha removePaper leaves to paper and
 * strokes and where inkBox draws its edges.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { inkBox, removePaper } from './ink'

type Grey = [level: number, alpha: number]
const pixels = (greys: Grey[]) =>
  Uint8ClampedArray.from(greys.flatMap(([level, alpha]) => [level, level, level, alpha]))

/**
 * On light grey paper, level 182 gives (215 - 182) / 65 of 255, rounded to 129.
 */
const PICTURES: [name: string, paper: Grey, strokes: number[], alphas: number[]][] = [
  ['a scan on light grey paper', [220, 255], [182, 149], [129, 255]],
  ['a photo taken in dim light', [170, 255], [160, 40], [0, 255]],
  ['ink on a transparent ground', [0, 0], [182, 0], [129, 255]]
]

for (const [name, paper, strokes, alphas] of PICTURES)
  test(`${name} keeps only its strokes`, () => {
    const rgba = pixels([paper, paper, paper, ...strokes.map((level): Grey => [level, 255])])
    removePaper(rgba)
    assert.deepEqual([...rgba.filter((_, at) => at % 4 === 3)], [0, 0, 0, ...alphas])
  })

test('the ink gets a margin within the picture, and what is too faint is no ink', () => {
  const picture = { width: 40, height: 20, data: new Uint8ClampedArray(40 * 20 * 4).fill(8) }
  assert.equal(inkBox(picture), null)
  for (const at of [2 * 40 + 10, 5 * 40 + 37]) picture.data[4 * at + 3] = 9
  // The ink spans x 10 to 37 and y 2 to 5; the margin of 6 is cut off at the top and right edges.
  assert.deepEqual(inkBox(picture), { x: 4, y: 0, w: 36, h: 12 })
})
