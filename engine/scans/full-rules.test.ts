/*
 * Draws small gray pages in memory and checks what `findRules` makes of them at two pixels a
 * point. The first page hides pale rules in grain and asks for nearly their whole length. The
 * second shifts its rules by a pixel on the way and puts a letter between them, which must not
 * come back as a rule.
 */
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
  // Grain runs from 225 to 249, so a rule pixel of 249 - 34 = 215 may be just 10 darker than its
  // paper. Crossings lose 68 and still stay at 157 or more, so no byte wraps.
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

test('a rule that is not quite level is found up to its ends, and a letter is none', () => {
  const page = new Uint8Array(WIDTH * HEIGHT).fill(250)
  const dark = (x: number, y: number, tone: number) => {
    page[Math.round(y) * WIDTH + x] = tone
  }
  // It goes on in the next line of pixels shortly before its ends.
  for (const row of [40, 90])
    for (let x = 50; x < 550; x++) dark(x, row + (x < 80 ? 0 : x < 520 ? 1 : 2), 150)
  for (const x of [50, 549]) for (let y = 40; y < 92; y++) dark(x, y, 150)
  // An "l" between them, with pale edges.
  for (let y = 50; y < 84; y++)
    for (const [i, tone] of [200, 20, 20, 200].entries()) dark(300 + i, y, tone)
  const rules = findRules(page, WIDTH, 2)
  const near = (a: number, b: number) => Math.abs(a - b) < 8
  const across = rules.filter(({ isUpright }) => !isUpright)
  for (const row of [41, 91])
    assert.ok(
      across.some(({ x, y, w }) => near(y, row) && near(x, 50) && near(x + w, 550)),
      `${row}`
    )
  // The letter is 34 pixels high, more than the 28 an upright run needs, so its length alone
  // doesn't exclude it.
  assert.ok(!rules.some(({ x, isUpright }) => isUpright && near(x, 300)))
})
