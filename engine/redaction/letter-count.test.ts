/*
 * Checks where `cutsOf` cuts a word, on ink spans made from widths alone, so no picture is needed.
 * Each case gives the range in which every returned cut must lie; a last test covers a word
 * without ink.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { cutsOf } from './letter-count'

/**
 * `cutsOf` reads these gaps only when there is no ink, so zeros do for all the cases.
 */
const at = { left: 0, right: 0 }

/** Spans of ink with gaps of two pixels between them. */
function ink(...widths: number[]) {
  let x = 0
  return widths.map(width => {
    const left = x
    x += width + 2
    return { left, right: left + width }
  })
}

const [DIGIT, SIGN, WIDE] = [12, 3, 20]

/**
 * In the first case the fourth digit spans 42 to 54 and the comma starts at 56, hence 54 to 56.
 */
const CASES: [
  what: string,
  word: string,
  at: number,
  widths: number[],
  from: number,
  to: number
][] = [
  ['before a comma', '1234,', 4, [DIGIT, DIGIT, DIGIT, DIGIT, SIGN], 54, 56],
  ['behind a sign', '(1234', 1, [SIGN, DIGIT, DIGIT, DIGIT, DIGIT], 3, 5],
  ['between letters of different widths', 'mill', 1, [WIDE, SIGN, SIGN, SIGN], 20, 22],
  ['within two digits that touch', '123456', 4, [DIGIT, DIGIT, DIGIT, 25, DIGIT], 52, 57],
  [
    'behind a letter that has fallen apart',
    '12345,',
    5,
    [DIGIT, 5, 5, DIGIT, DIGIT, DIGIT, SIGN],
    68,
    70
  ],
  ['before a sign that was seen where none is', '12345678?3', 8, Array(9).fill(DIGIT), 110, 112],
  ['at its end if only such a sign follows', '12345678?', 8, Array(8).fill(DIGIT), 110, 110]
]

for (const [what, word, cut, widths, from, to] of CASES)
  test(`a word is cut ${what}`, () => {
    const cuts = cutsOf(ink(...widths), { chars: [...word], at: cut, from: at, to: at })
    for (const x of cuts) assert.ok(x >= from && x <= to, `${x} is not from ${from} to ${to}`)
    // The loop above would pass on an empty list.
    assert.ok(cuts.length)
  })

test('a word without ink counts as a whole', () => {
  const [from, to] = ink(DIGIT, DIGIT)
  assert.deepEqual(cutsOf([], { chars: ['1', '2'], at: 1, from, to }), [from.left, to.right])
})
