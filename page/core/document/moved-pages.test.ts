/*
 * Checks where `pageNow` puts the reader after a change to the pages: both the index and whether
 * the page counts as gone.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { pageNow } from './moved-pages'

const pages = (text: string) => [...text].map(letter => ({ objectNumber: letter.charCodeAt(0) }))

// In the split, B to D give way to six pages from index 1 on: C, the second of three, lands on 1 +
// floor(1 * 6 / 3) = 3.
for (const [change, before, now, read, wanted, isGone] of [
  ['a page before it is deleted', 'ABCD', 'BCD', 'C', 1],
  ['pages are inserted before it', 'ABCD', 'AxyBCD', 'C', 4],
  ['the order is reversed', 'ABCD', 'DCBA', 'B', 2],
  ['it is deleted with its neighbours', 'ABCDE', 'AE', 'C', 1, true],
  ['it is deleted as the last one', 'ABC', 'AB', 'C', 1, true],
  ['it is split, as are its neighbours', 'ABCDE', 'AuvwxyzE', 'C', 3, true],
  ['each page is replaced by another', 'ABCD', 'wxyz', 'C', 2]
] as const)
  test(`the page that is read is found again when ${change}`, () => {
    const found = pageNow(pages(before), pages(now), before.indexOf(read))
    assert.deepEqual(found, { page: wanted, isGone: !!isGone })
  })
