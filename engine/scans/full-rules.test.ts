import assert from 'node:assert/strict'
import { test } from 'node:test'
import { findRules } from './full-rules'

const [WIDTH, HEIGHT] = [600, 240]

test('the pale rules of a grainy scan are found as long as they are', () => {
  const paper = new Uint8Array(WIDTH * HEIGHT)
  for (let i = 0, state = 1; i < paper.length; i++) {
    state = (state * 48271) % 2147483647
    paper[i] = 225 + (state % 25)
  }
  const rows = [40, 90, 140, 190]
  for (const y of rows) for (let x = 50; x < 550; x++) paper[y * WIDTH + x] -= 34
  for (const x of [50, 300, 549]) for (let y = 40; y < 190; y++) paper[y * WIDTH + x] -= 34
  const rules = findRules(paper, WIDTH, 2)
  const long = rules.filter(({ w, isUpright }) => !isUpright && w > 480)
  assert.deepEqual(
    long.map(({ y, h }) => Math.floor(y + h / 2)).sort((a, b) => a - b),
    rows
  )
  assert.equal(rules.filter(({ h, isUpright }) => isUpright && h > 140).length, 3)
})
