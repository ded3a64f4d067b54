import assert from 'node:assert/strict'
import { test } from 'node:test'
import { HAS_BOX } from '../../../common/text-flags'
import type { PageText } from '../../../engine/types'
import type { TextRange } from '../../core/document/text-geometry'
import { misreadFigures } from './misread-figures'

const [LINE, LETTER] = [14, 5]

/** Words that all end at the same edge, one below the other. */
function column(words: string[]): { text: PageText; ranges: TextRange[] } {
  const chars: string[] = []
  const boxes: number[] = []
  const ranges = words.map((word, row): TextRange => {
    const start = chars.length
    for (const [i, char] of [...word].entries()) {
      chars.push(char)
      boxes.push(300 - LETTER * (word.length - i), LINE * row, LETTER, 10)
    }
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
      misreadFigures(text, at),
      misread.map(row => ranges[row]!)
    )
  })
