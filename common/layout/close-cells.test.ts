import assert from 'node:assert/strict'
import { test } from 'node:test'
import { rightOf } from '../rects'
import { closeCells } from './close-cells'
import type { Phrase, Word } from './source-types'

/** Words of lines that are 14 points apart, set in 10 points. */
const linesOf = (lines: [text: string, x: number, w: number][][]): Phrase[] =>
  lines.map((line, i) => {
    const words = line.map(([text, x, w]) => ({ text, x, w }) as Word)
    const [x, y] = [words[0]!.x, 100 + 14 * i]
    const place = { x, y, w: rightOf(words.at(-1)!) - x, h: 10, base: y + 8 }
    return { words, ...place, size: 10, angle: 0 } as Phrase
  })

test("a currency's sign stays with its amount, although a share stands close behind it", () => {
  const lines = linesOf([
    [
      ['Truro', 20, 26],
      ['27.51', 132, 26],
      ['€', 161, 6],
      ['25.6%', 172, 28]
    ],
    [
      ['Leeds', 20, 28],
      ['897.60', 126, 32],
      ['€', 161, 6],
      ['52.5%', 172, 28]
    ],
    // Recognition has read these as one word.
    [
      ['York', 20, 22],
      ['1,526.82', 116, 42],
      ['€11.6%', 161, 39]
    ],
    [
      ['Hull', 20, 18],
      ['7.45', 138, 20],
      ['€', 161, 6],
      ['75.9%', 172, 28]
    ]
  ])
  const firsts = Array.from(closeCells(lines, 0.3), ({ text }) => text)
  assert.deepEqual(
    firsts.filter(text => text === '€'),
    []
  )
})
