import assert from 'node:assert/strict'
import { test } from 'node:test'
import { blanksOfStretchedLines } from './stretched-lines'
import { HAS_BOX } from './text-flags'

const LINES: [what: string, words: string, gaps: number[], isStretched: boolean][] = [
  ['a phone number in a stretched line', 'Call +44 20 7946 0958 or', [2], true],
  ['cells of a table', 'Call +44 20 7946 0958 or', [2, 4, 3], false],
  ['years over equal columns', '2019 2020 2021 2022 2023', [2], false],
  ['a few cells', 'Rent 20 7946', [2], false]
]

for (const [what, words, gaps, isStretched] of LINES)
  test(`${what} ${isStretched ? 'are words' : 'stay apart'}`, () => {
    const boxes: number[] = []
    let [x, blank] = [0, 0]
    for (const char of words) {
      const w = char === ' ' ? gaps[blank++ % gaps.length]! : 1
      boxes.push(x, 0, w, 1)
      x += w
    }
    const chars = [...words]
    const flags = Uint8Array.from(chars, () => HAS_BOX)
    const blanks = blanksOfStretchedLines({ chars, boxes: Float32Array.from(boxes), flags })
    assert.equal(blanks.size, isStretched ? blank : 0)
  })
