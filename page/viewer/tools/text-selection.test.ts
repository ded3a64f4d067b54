/*
 * Cuts two-ended selections down to single pages through a table of cases, with rangeOnPage told
 * in each that the page holds 99 characters.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { TextSelection } from '../../core/document/doc'
import type { TextRange } from '../../core/document/text-geometry'
import { rangeOnPage } from './text-selection'

/**
 * The start lies after the end, so the expected [4, 9] shows that the two are put in order.
 */
const within: TextSelection = { kind: 'text', page: 2, start: 9, end: 4 }
const forwards: TextSelection = { kind: 'text', page: 2, start: 40, end: 99, page2: 4, end2: 10 }
/**
 * The span of `forwards` with its ends swapped: both must cover page 2 from 40 and page 4 up to
 * 10.
 */
const backwards: TextSelection = { kind: 'text', page: 4, start: 10, end: 0, page2: 2, end2: 40 }

const RANGES: [name: string, sel: TextSelection, page: number, range: TextRange | null][] = [
  ['within a page', within, 2, [4, 9]],
  ['within another page', within, 3, null],
  ['forwards, first page', forwards, 2, [40, 99]],
  ['forwards, in between', forwards, 3, [0, 99]],
  ['forwards, last page', forwards, 4, [0, 10]],
  ['backwards, first page', backwards, 2, [40, 99]],
  ['backwards, last page', backwards, 4, [0, 10]],
  ['behind the selection', backwards, 5, null]
]
for (const [name, sel, page, range] of RANGES)
  test(`the selected characters ${name}`, () => assert.deepEqual(rangeOnPage(sel, page, 99), range))
