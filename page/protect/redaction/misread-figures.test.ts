/*
 * Checks which neighbours of found amounts, phone numbers and addresses are to go with them,
 * because recognition misread them or a narrow cell tore them apart, and which must stay. Most
 * cases build a small page with one word a row and name the rows by index as found, unsure or
 * expected. The ranges that come back are then compared with those of the expected rows. The
 * numbers of the layout matter, since the code under test measures distances in heights of a line.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { HAS_BOX } from '../../../common/text-flags'
import type { PageText } from '../../../engine/types'
import type { TextRange } from '../../core/document/text-geometry'
import {
  hasLeftPhones,
  isAnyInColumn,
  misreadAmounts,
  stackedPhones,
  tornParts
} from './misread-figures'
import { textWords } from './text-words'

/**
 * With letters 10 high, the next row is 1.4 heights down, within NEXT_LINE of 1.8. Rows up to 6
 * apart (84) are near each other, as NEAR allows less than 90.
 */
const [LINE, LETTER] = [14, 5]

/** Words that all end at the same edge, one below the other, or begin at one. */
function column(words: string[], isLeft = false): { text: PageText; ranges: TextRange[] } {
  const chars: string[] = []
  const boxes: number[] = []
  const ranges = words.map((word, row): TextRange => {
    const start = chars.length
    for (const [i, char] of [...word].entries()) {
      chars.push(char)
      // Four numbers for each character: x, y, width and height. Aligned right, "£8.10" begins at
      // 300 - 25 = 275 and ends at 300; aligned left, it begins at 300.
      boxes.push(300 + LETTER * (isLeft ? i : i - word.length), LINE * row, LETTER, 10)
    }
    // The line break takes an index and an empty box, so characters and boxes stay in step. It
    // belongs to no range: "£8.10" is [0, 5], and the next word starts at 6.
    chars.push('\n')
    boxes.push(0, 0, 0, 0)
    return [start, start + word.length]
  })
  const n = chars.length
  const text = {
    n,
    unreadable: 0,
    chars,
    boxes: Float32Array.from(boxes),
    sizes: new Float32Array(n)
  }
  return {
    text: { ...text, flags: Uint8Array.from(chars, char => (char.trim() ? HAS_BOX : 0)) },
    ranges
  }
}

/**
 * In the third case "12" has 6 other figures in its column, and the 3 found ones are fewer than
 * 0.6 * 6 = 3.6, so it stays. In the last, two found amounts are below the minimum of three.
 */
const COLUMNS: [name: string, words: string[], found: number[], misread: number[]][] = [
  [
    'below found amounts, one that has lost its currency',
    ['£8.10', '£7.25', '£9.40', 'e872.66'],
    [0, 1, 2],
    [3]
  ],
  ['words stay', ['£8.10', '£7.25', '£9.40', 'Total'], [0, 1, 2], []],
  ['most others stay as well', ['£8.10', '£7.25', '£9.40', '12', '14', '19', '23'], [0, 1, 2], []],
  ['two found amounts make no column', ['£8.10', '£7.25', '872.66'], [0, 1], []]
]

for (const [name, words, found, misread] of COLUMNS)
  test(`figures in a column that is to go: ${name}`, () => {
    const { text, ranges } = column(words)
    const at = found.map(row => ranges[row]!)
    assert.deepEqual(
      misreadAmounts(text, at),
      misread.map(row => ranges[row]!)
    )
  })

/** Cells of a narrow column, read as one word a line. `unsure` are those that recognition was unsure of. */
const TORN: [
  name: string,
  kind: 'phone' | 'email',
  words: string[],
  found: number[],
  unsure: number[],
  torn: number[]
][] = [
  [
    'the lines of a phone number, one of them misread',
    'phone',
    ['0161', '4960', '0774', '0161', '4960', '0719', 'Co', '7946', '0890'],
    [0, 1, 2, 3, 4, 5],
    [6],
    [6, 7, 8]
  ],
  ['words among phone numbers', 'phone', ['0161', '4960', '0774', 'Sales'], [0, 1, 2], [], []],
  [
    'the end of an address',
    'email',
    ['ann@post.exa', 'bob@post.exa', 'eve@post.exa', 'mple'],
    [0, 1, 2],
    [],
    []
  ]
]

for (const [name, kind, words, found, unsure, torn] of TORN)
  test(`what narrow cells have torn: ${name}`, () => {
    // Aligned right, "mple" begins 40 to the right of the address above it, so it isn't taken for
    // its next line. Parts of phone numbers need no such neighbour: "0890" goes because 4 of the 6
    // words near it were found.
    const { text, ranges } = column(words)
    // tornParts compares only where the ranges start; the text and the confidence just complete
    // the record.
    const doubts = unsure.map(row => ({ range: ranges[row]!, text: words[row]!, conf: 30 }))
    assert.deepEqual(
      tornParts(
        text,
        found.map(row => ranges[row]!),
        doubts,
        kind
      ),
      torn.map(row => ranges[row]!)
    )
  })

/**
 * In the last case the first figure is in row 10, 140 below the heading and beyond the 90 that
 * count as near.
 */
const STACKED: [name: string, words: string[], stacked: number[]][] = [
  [
    'below its heading',
    ['Phone', '0161', '496', '0942', '(01572)', '496241', '+4420', '7946', '0681'],
    [1, 2, 3, 4, 5, 6, 7, 8]
  ],
  ['not figures of another kind', ['Stock', '0161', '496', '0942'], []],
  [
    'not what stands far below the heading',
    ['Phone', ...Array(9).fill('Ely'), '0161', '496', '0942'],
    []
  ]
]
for (const [name, words, stacked] of STACKED)
  test(`phone numbers whose lines were taken for rows: ${name}`, () => {
    // Nothing is passed as found, so only the heading can start a number. The lines must share
    // their left edge to be joined.
    const { text, ranges } = column(words, true)
    assert.deepEqual(
      stackedPhones(text, []),
      stacked.map(row => ranges[row]!)
    )
  })

test('figures among phone numbers may be a part of one', () => {
  const phones = ['01614960774', '01614960719', '01614960890']
  for (const [word, isLeft] of [
    ['5550103', true],
    ['Ely', false]
  ] as const) {
    // Three phones are just enough for a column. "5550103" shares their left edge and has three
    // digits in a row, while "Ely" has no digits.
    const { text, ranges } = column([...phones, word], true)
    assert.equal(hasLeftPhones(text, ranges.slice(0, 3)), isLeft)
  }
})

test('an address begins in the line above the one that was found', () => {
  const words = [
    'a@post.example',
    'b@post.example',
    'c@post.example',
    'ann.lee-',
    'ray@post.example'
  ]
  const { text, ranges } = column(words, true)
  const found = ranges.filter((_, row) => row !== 3)
  assert.deepEqual(tornParts(text, found, [], 'email'), [ranges[3]!])
})

test('a word ends where the text goes on in another cell', () => {
  const { text } = column([])
  const words = 'long-0161'
  const boxes = [...words].flatMap((_, i) => [
    i < 5 ? 300 + LETTER * i : 100 + LETTER * i,
    0,
    LETTER,
    10
  ])
  const joined = {
    ...text,
    chars: [...words],
    boxes: Float32Array.from(boxes),
    flags: Uint8Array.from(words, () => HAS_BOX)
  }
  assert.deepEqual(
    textWords(joined).map(({ text }) => text),
    ['long-', '0161']
  )
})

test('a word that is hardly read in a column of phone numbers may be one', () => {
  // Three of the four other words near "Aishaise" were found, the heading being the fourth: 0.75
  // is above the 0.6 needed. Without the first number only two are left, which is too few.
  const { text, ranges } = column(['Phone', '0161496077', '0161496071', 'Aishaise', '0161496089'])
  const found = [1, 2, 4].map(row => ranges[row]!)
  assert.equal(isAnyInColumn(text, found, [ranges[3]!]), true)
  assert.equal(isAnyInColumn(text, found.slice(1), [ranges[3]!]), false)
  assert.equal(isAnyInColumn(text, found, []), false)
})

test('a heading’s number above a column of phone numbers is none', () => {
  const { text, ranges } = column(['378351060', '01614960774', '01614960719', '01614960890'])
  // Doubles the height of the nine digits in the first row. 10 is not above 0.7 * 20 = 14, so the
  // heading isn't in the column; at equal height it would be taken for a part.
  for (let i = 0; i < 9; i++) text.boxes[4 * i + 3] = 20
  assert.deepEqual(tornParts(text, ranges.slice(1), [], 'phone'), [])
})
