/*
 * Checks the counting of words, characters and lines on plain strings, the reading time as the
 * dialog words it, and what happens when pages of a document can't be read. The first two run
 * through tables, with a test for each row. The last one opens a real PDF with a worker that is
 * told which calls fail.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { LocalWorker, startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import { Doc } from '../../core/document/doc'
import { noneUnread } from '../../core/document/unread-pages'
import { countText, countWords } from './word-count'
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

/**
 * 3 words round to 0 minutes and are raised to 1, while no words stay at 0. 690 / 230 is 3, and
 * 230 * 125 words take 125 minutes.
 */
const TIMES: [words: number, text: string][] = [
  [0, 'about 0 minutes'],
  [3, 'about 1 minute'],
  [690, 'about 3 minutes'],
  [230 * 125, 'about 2 h 5 min']
]
for (const [words, text] of TIMES)
  test(`${words} words take ${text}`, () =>
    assert.equal(timeText(countText(['a '.repeat(words)]).minutes), text))

test('pages that cannot be read are noted, and the others are counted', async t => {
  startPage()
  t.after(() => LocalWorker.failingOn.clear())
  // The batch of all three fails, so each page is read alone, and then only the index 1 fails.
  // "one" and "three four" make 3 words, and the failed page still counts among the 3 pages.
  for (const pages of ['0,1,2', '1']) LocalWorker.failingOn.add(`extractText ${pages}`)
  const doc = new Doc()
  await doc.open(await makePdf([{ text: ['one'] }, { text: ['two'] }, { text: ['three four'] }]))
  const unread = noneUnread()
  const { pages, words } = await countWords(doc, [0, 1, 2], unread)
  assert.deepEqual([pages, words, unread.failed], [3, 3, [1]])
  doc.dispose()
})
