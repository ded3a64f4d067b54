/*
 * Checks page ranges, display texts, paths, addresses, rectangles and array copying against fixed
 * examples. Two tables hold most cases, and a loop makes each row a test of its own, so a new case
 * is just a new row. The calls in the second table run while the module loads, before the tests
 * do, so one that throws there stops the whole file.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { typedAddress, wholeAddress } from './addresses'
import {
  basename,
  copyBytes,
  dirname,
  fmtBytes,
  fmtLen,
  inRect,
  joinPath,
  mimeOf,
  overlaps,
  paperName,
  parseRanges,
  rangesText,
  stripExt
} from './util'

/**
 * People count pages from 1, the result from 0. Direction and repeats are kept as typed, and one
 * part outside the 5 pages makes the whole text null.
 */
const RANGES: [text: string, pages: number[] | null][] = [
  ['', [0, 1, 2, 3, 4]],
  ['ALL', [0, 1, 2, 3, 4]],
  ['odd', [0, 2, 4]],
  ['even', [1, 3]],
  ['2-4', [1, 2, 3]],
  ['4-2', [3, 2, 1]],
  ['-3', [0, 1, 2]],
  ['3-', [2, 3, 4]],
  ['-', [0, 1, 2, 3, 4]],
  ['1 to 3', [0, 1, 2]],
  ['1–3', [0, 1, 2]],
  ['1, 3; 5', [0, 2, 4]],
  ['2,2', [1, 1]],
  ['0', null],
  ['6', null],
  ['1-6', null],
  ['1-2-3', null],
  ['a', null]
]
for (const [text, pages] of RANGES)
  test(`"${text}" of 5 pages`, () => assert.deepEqual(parseRanges(text, 5), pages))

test('a document without pages has no range but the empty one', () => {
  assert.deepEqual(parseRanges('', 0), [])
  assert.equal(parseRanges('1', 0), null)
  // The open end becomes the page count, so "-" reads as 1 to 0, and 0 is below the first page.
  assert.equal(parseRanges('-', 0), null)
})

/**
 * Many rows sit on a boundary: 10239 bytes still get a decimal, 10240 don't. "a.constructor" makes
 * sure that the lookup finds no inherited property.
 */
const TEXTS: [made: string | null, expected: string | null][] = [
  [rangesText([4, 0, 1, 2, 2]), '1-3, 5'],
  [fmtBytes(1023), '1023 bytes'],
  [fmtBytes(10239), '10.0 KB'],
  [fmtBytes(10240), '10 KB'],
  [fmtBytes(1048576), '1.0 MB'],
  [fmtBytes(1073741824), '1.00 GB'],
  [paperName(792, 612), 'Letter (landscape)'],
  [paperName(595, 842), 'A4'],
  [paperName(600, 800), ''],
  [fmtLen(612, 'in'), '8.50 in'],
  [fmtLen(612, 'pt'), '612 pt'],
  [basename('C:\\docs\\a.pdf'), 'a.pdf'],
  [basename('/docs/'), '/docs/'],
  [dirname('/docs/a.pdf'), '/docs'],
  [dirname('/a.pdf'), '/a.pdf'],
  [stripExt('v1.2/read.me.pdf'), 'v1.2/read.me'],
  [stripExt('name.'), 'name.'],
  [joinPath('C:\\docs\\', 'a.pdf'), 'C:\\docs\\a.pdf'],
  [joinPath('/docs', 'a.pdf'), '/docs/a.pdf'],
  [typedAddress('https://http://a.org'), 'http://a.org'],
  [wholeAddress('www.example.com'), 'https://www.example.com'],
  [wholeAddress('https://jo@example.com'), 'mailto:jo@example.com'],
  [wholeAddress(' http://example.com/a?b '), 'http://example.com/a?b'],
  [wholeAddress('example'), null],
  [wholeAddress('https://'), null],
  [mimeOf('photo.JPG'), 'image/jpeg'],
  [mimeOf('a.constructor'), 'application/octet-stream']
]
for (const [made, expected] of TEXTS)
  test(`gives "${expected}"`, () => assert.equal(made, expected))

test('touching rectangles share no area, and an edge belongs to its rectangle', () => {
  const rect = { x: 0, y: 0, w: 10, h: 10 }
  assert.equal(overlaps(rect, { x: 10, y: 0, w: 5, h: 5 }), false)
  assert.equal(overlaps(rect, { x: 9, y: 9, w: 5, h: 5 }), true)
  assert.equal(inRect(rect, 10, 10), true)
  // 12 lies beyond the edge at 10 even with a margin of 1.
  assert.equal(inRect(rect, 12, 10, 1), false)
})

test('a large array is copied whole', async () => {
  // 251 is no power of two, so bytes displaced by one would not match.
  const bytes = Uint8Array.from({ length: 2 ** 23 + 5 }, (_, i) => i % 251)
  assert.equal(Buffer.compare(await copyBytes(bytes), bytes), 0)
})
