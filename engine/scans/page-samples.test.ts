// Which colours keep a page from being read in gray.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isAsGoodInGray } from './page-samples'

/**
 * Cream is too pale a colour to count as vivid, so the ink decides. Orange has a luma of 173 and
 * light blue 167, both above 140, while the vivid red has only 82.
 */
const INKS: [string, number[], boolean][] = [
  ['black', [20, 20, 24], true],
  ['dark blue', [32, 48, 128], true],
  ['a red stamp', [200, 30, 40], true],
  ['orange', [255, 165, 0], false],
  ['light blue', [90, 190, 250], false]
]
for (const [name, ink, isGood] of INKS)
  test(`${name} on cream paper ${isGood ? 'shows as well' : 'gets lost'} in gray`, () => {
    const data = Uint8Array.of(244, 236, 216, 255, ...ink, 255)
    assert.equal(isAsGoodInGray({ w: 2, h: 1, data }), isGood)
  })
