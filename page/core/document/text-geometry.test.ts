/*
 * Checks hit-testing, word and line finding, selection boxes and copied text on small made-up
 * pages. A source string becomes characters, boxes and flags on a fixed grid, so expected carets
 * and rectangles can be worked out by hand. Tables of cases turn into one named test a row. The
 * page that several tests share stays unchanged; tests that need other boxes or flags alter a page
 * of their own.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { RAISED } from '../../../common/text-flags'
import type { PageText } from '../../../engine/types'
import {
  caretAt,
  charUnder,
  lineAt,
  selRects,
  type TextRange,
  textOf,
  wordAt
} from './text-geometry'

/**
 * Lines of 10 by 12 point characters, 20 points apart. "|" is a hyphen at a line end, "¶" a line
 * break that the engine added.
 */
function textFrom(source: string): PageText & { lines: number[] } {
  const chars = [...source]
  const boxes = new Float32Array(chars.length * 4)
  const flags = new Uint8Array(chars.length)
  const lines = [0]
  let x = 0
  let y = 0
  chars.forEach((char, i) => {
    if (char === '¶') {
      chars[i] = '\n'
      flags[i] = 1
    }
    // Looks at the replaced character, so that "¶" ends a line as a plain newline does. A break
    // keeps an all-zero box without the box flag, and the geometry skips it.
    if (chars[i] === '\n') {
      x = 0
      y += 20
      lines.push(i + 1)
      return
    }
    boxes.set([x, y, 10, 12], i * 4)
    flags[i] = char === '|' ? 4 | 2 : 4
    if (char === '|') chars[i] = ' '
    x += 10
  })
  const sizes = new Float32Array(chars.length)
  return { n: chars.length, chars, boxes, flags, sizes, unreadable: 0, lines }
}

const two = textFrom('one two\nthree')

/**
 * The lines fill y 0 to 12 and 20 to 32, so y 15 is 3 from the first and 5 from the second, but y
 * 18 is 6 and 2. Past a line's end the caret stops before the break, at 7.
 */
const CARETS: [x: number, y: number, caret: number][] = [
  [1, 5, 0],
  [9, 5, 1],
  [500, 5, 7],
  [-50, 26, 8],
  [500, 500, 13],
  // Between the lines the nearer one wins.
  [1, 15, 0],
  [1, 18, 8]
]
for (const [x, y, caret] of CARETS)
  test(`the caret at ${x}, ${y}`, () => assert.equal(caretAt(two, x, y), caret))

test('a page without characters has its caret at the start', () =>
  assert.equal(caretAt(textFrom(''), 5, 5), 0))

test('no caret comes between a letter and its marks', () => {
  // The second and third characters are marks. From x 9 the caret passes both, to 3; from x 21, on
  // the second mark, it goes back to 0.
  const text = textFrom('กี่ข')
  assert.deepEqual([caretAt(text, 9, 5), caretAt(text, 21, 5), caretAt(text, 31, 5)], [3, 0, 3])
})

test('the character under a point, with some tolerance', () => {
  assert.equal(charUnder(two, 5, 5), 0)
  assert.equal(charUnder(two, 71.4, 5), 6)
  assert.equal(charUnder(two, 72, 5), null)
  assert.equal(charUnder(two, 72, 5, 3), 6)
})

test('where the cells of two lines overlap, the nearer line is meant', () => {
  const close = textFrom('one\ntwo')
  // As of a font with a high ascent.
  for (let i = 0; i < close.n; i++) close.boxes[i * 4 + 3] *= 2.5
  // Cells are now 30 high, so both lines hold y 26: it is 11 from the middle of the first and 9
  // from that of the second.
  assert.deepEqual([caretAt(close, 1, 14), caretAt(close, 1, 26)], [0, 4])
  assert.deepEqual([charUnder(close, 5, 14), charUnder(close, 5, 26)], [0, 4])
})

const WORDS: [text: string, at: number, word: string][] = [
  ['one two', 5, 'two'],
  ['one two', 3, ' '],
  ['the end.', 5, 'end'],
  ['well-known -', 2, 'well-known'],
  ["it's café", 1, "it's"],
  ["it's café", 8, 'café'],
  ['an exam|ple', 4, 'exam|ple'],
  ['-', 0, '-']
]
for (const [source, at, word] of WORDS)
  test(`the word at ${at} of "${source}"`, () =>
    assert.equal(source.slice(...wordAt(textFrom(source), at)), word))

test('lines end before their break', () => {
  assert.deepEqual(lineAt(two, 2), [0, 7])
  assert.deepEqual(lineAt(two, 9), [8, 13])
  assert.deepEqual(lineAt({ ...two, lines: undefined }, 2), [0, 13])
})

test('a range is covered by one rectangle a line', () => {
  assert.deepEqual(selRects(two, 10, 4), [
    { x: 40, y: 0, w: 30, h: 12 },
    { x: 0, y: 20, w: 20, h: 12 }
  ])
  assert.deepEqual(selRects(two, 7, 8), [])
})

test('text that runs to the left', () => {
  const text = textFrom('שלום')
  // The first letter stands on the right.
  for (let i = 0; i < 4; i++) text.boxes[i * 4] = 30 - 10 * i
  assert.deepEqual(selRects(text, 0, 4), [{ x: 0, y: 0, w: 40, h: 12 }])
  assert.equal(caretAt(text, 39, 5), 0)
  assert.equal(caretAt(text, 31, 5), 1)
  assert.equal(caretAt(text, 1, 5), 4)
})

test('a raised digit has a sign of its own in what is copied', () => {
  const text = textFrom('£3181')
  text.flags[4] |= RAISED
  assert.equal(textOf(text, 0, 5), '£318¹')
})

/**
 * "non-zero" keeps its hyphen though the compound stands outside the range, because compounds are
 * gathered from the whole page. Two generated breaks count as one, so four leave an empty line.
 */
const TEXTS: [source: string, range: TextRange, text: string][] = [
  ['one two', [7, 4], 'two'],
  ['one two', [-3, 99], 'one two'],
  ['exam|\nple', [0, 9], 'example'],
  ['exam|ple', [0, 8], 'example'],
  ['FAA|\nmade', [0, 9], 'FAA-made'],
  ['non|\nzero non-zero', [0, 9], 'non-zero'],
  ['exam|ple', [0, 5], 'exam-'],
  ['one¶¶two¶¶¶¶three', [0, 99], 'one\ntwo\n\nthree'],
  ['one  \ntwo', [0, 9], 'one\ntwo'],
  ['a\r\nb', [0, 4], 'a\nb'],
  ['555-¶¶12', [0, 99], '555-12']
]
for (const [source, range, text] of TEXTS)
  test(`the text of ${range} in ${JSON.stringify(source)}`, () =>
    assert.equal(textOf(textFrom(source), ...range), text))
