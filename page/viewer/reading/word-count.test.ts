import assert from 'node:assert/strict'
import { test } from 'node:test'
import { countText } from './word-count'
import { timeText } from './word-count-dialog'

/** words, characters, those without spaces, lines */
const COUNTS: [pages: string[], counts: [number, number, number, number]][] = [
  [[], [0, 0, 0, 0]],
  [['Don’t count\r\na well-known word twice.\r\n\r\n'], [6, 35, 31, 2]],
  [
    ['One page', '2 more'],
    [4, 14, 12, 2]
  ],
  [['Grüße 𝒜 日本'], [3, 10, 8, 1]],
  // A word that a line end hyphenates.
  [['hyphen\ufffe\r\nated'], [1, 11, 11, 2]],
  [['… — !'], [0, 5, 3, 1]]
]
for (const [pages, expected] of COUNTS)
  test(`${JSON.stringify(pages)} has ${expected[0]} words`, () => {
    const { words, chars, charsNoSpaces, lines } = countText(pages)
    assert.deepEqual([words, chars, charsNoSpaces, lines], expected)
  })

const TIMES: [words: number, text: string][] = [
  [0, 'about 0 minutes'],
  [3, 'about 1 minute'],
  [690, 'about 3 minutes'],
  [230 * 125, 'about 2 h 5 min']
]
for (const [words, text] of TIMES)
  test(`${words} words take ${text}`, () =>
    assert.equal(timeText(countText(['a '.repeat(words)]).minutes), text))
