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
  const firsts = Array.from(closeCells(lines, 0.3, 0.15).firsts, ({ text }) => text)
  assert.deepEqual(
    firsts.filter(text => text === '€'),
    []
  )
})

test('a wide gap inside a text begins no cell where other rows have words', () => {
  const texts: [text: string, x: number, w: number][][] = [
    [
      ['Visit', 20, 22],
      ['on', 45, 12],
      ['12', 62, 10],
      ['May', 79, 16]
    ],
    [
      ['Assembly', 20, 48],
      ['by', 71, 12],
      ['two', 86, 16]
    ],
    [['Extension', 20, 50]],
    [['Wallpaper,', 20, 55]]
  ]
  const lines = linesOf(texts.map((words, i) => [...words, [`${i + 3}.50`, 200, 20]]))
  const { firsts, others } = closeCells(lines, 0.3, 0.15)
  assert.ok([...firsts].every(({ text }) => text.endsWith('.50')))
  assert.ok([...others].some(({ text }) => text === '12'))
})

test('a heading of two words that ends where the figures below it do is one cell', () => {
  const figures = ['83.11', '47.39', '0.04', '17.15', '18.21']
  const lines = linesOf([
    [
      ['No.', 20, 15],
      ['Length', 60, 30],
      ['(mm)', 94, 26]
    ],
    ...figures.map((text, i): [string, number, number][] => [
      [`${i + 1}`, 30, 5],
      [text, 120 - 4 * text.length, 4 * text.length]
    ])
  ])
  const firsts = Array.from(closeCells(lines, 0.3, 0.3).firsts, ({ text }) => text)
  assert.deepEqual(firsts, ['Length', ...figures])
})
