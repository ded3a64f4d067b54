import assert from 'node:assert/strict'
import { test } from 'node:test'
import { bookmarksToText, flatBookmarks, textToBookmarks } from './bookmark-text'

const read = (text: string) => textToBookmarks(text, 20, () => ({ x: 0, y: 792 })).list

/** Text as typed, and as it is written again. */
const TEXTS = [
  ['Chapter 1..........12', 'Chapter 1\t12\n'],
  ['Chapter 1 . . . 12\r\n\r\n1999', 'Chapter 1\t12\n1999\t12\n'],
  ['Version 1.2', 'Version 1.2\t1\n'],
  ['First 0\nLast 99\n... 4', 'First\t1\nLast\t20\n'],
  ['Start,1\r\n"Smith, John",7\r\n,"A ""no""",8', 'Start\t1\nSmith, John\t7\n\tA "no"\t8\n'],
  ['Start;1\rEnd;20\r', 'Start\t1\nEnd\t20\n'],
  ['Smith, John\t5\n"Alas\t6\nEnd\t7', 'Smith, John\t5\n"Alas\t6\nEnd\t7\n'],
  ['A 1\n  B 2\n\t\t\tC 3\n\tD 4\n E 5', 'A\t1\n\tB\t2\n\t\tC\t3\n\tD\t4\nE\t5\n']
]

for (const [typed, written] of TEXTS)
  test(`bookmarks from ${JSON.stringify(typed)}`, () =>
    assert.equal(bookmarksToText(read(typed!)), written))

test('flattening stops at the levels asked for, and knows bookmarks without a page', () => {
  const tree = [...read('A 1\n\tB 2\n\t\tC 3'), { title: ' Web\n site\0' }]
  assert.deepEqual(flatBookmarks(tree, 2), [
    { title: 'A', page: 0, level: 0 },
    { title: 'B', page: 1, level: 1 },
    { title: 'Web site', page: null, level: 0 }
  ])
})
