/*
 * Checks the geometry of comments without a window: which presses pick a comment, and what
 * dragging its handles makes of it. The cases start from one box, x 100 to 200 and y 100 to 160,
 * or from points on its edges, so the expected numbers can be worked out by hand. Two tables give
 * one test for each row.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Annot, Rect } from '../../../engine/types'
import { fromE, toE } from '../../core/util'
import { handleAt, movePoint, resizeAnnot } from './comment-handles'
import { hitAnnot } from './comment-picking'

const BOX: Rect = { x: 100, y: 100, w: 100, h: 60 }
const annot = (type: number, more: Partial<Annot> = {}, rect = BOX): Annot => ({
  id: 'a',
  type,
  pageIndex: 0,
  rect: toE(rect),
  ...more
})
const line = annot(4, { linePoints: { start: { x: 100, y: 100 }, end: { x: 200, y: 160 } } })
const triangle = [
  { x: 100, y: 160 },
  { x: 150, y: 100 },
  { x: 200, y: 160 }
]
const ink = (points: Annot['vertices'] & {}) => annot(15, { inkList: [{ points }] })

/**
 * The points are chosen close to the outlines. For the circle, 185, 109 is 35 of 50 and 21 of 30
 * from the centre, and 0.49 + 0.49 is just inside the rim. The marked lines cover y 100 to 110 and
 * 150 to 160, so 130 lies in the comment's rectangle but on neither line.
 */
const HITS: [what: string, annot: Annot, x: number, y: number, hit: boolean][] = [
  ['beside a stamp', annot(13), 98, 130, true],
  ['farther from a stamp', annot(13), 90, 130, false],
  ['inside an empty square', annot(5, { color: 'transparent' }), 150, 130, false],
  ['on its border', annot(5, { color: 'transparent' }), 103, 130, true],
  ['inside a filled square', annot(5, { color: '#ff0000' }), 150, 130, true],
  ['on an empty circle', annot(6), 185, 109, true],
  ['inside an empty circle', annot(6), 150, 130, false],
  ['on the edge of an empty triangle', annot(7, { vertices: triangle }), 125, 130, true],
  ['on the edge that closes it', annot(7, { vertices: triangle }), 150, 159, true],
  ['on a line', line, 150, 130, true],
  ['off a line', line, 150, 110, false],
  ['on an ink stroke', ink([triangle[0]!, triangle[1]!]), 125, 130, true],
  ['on an ink dot', ink([{ x: 150, y: 130 }]), 154, 130, true],
  [
    'between two marked lines',
    annot(9, { segmentRects: [toE({ ...BOX, h: 10 }), toE({ ...BOX, y: 150, h: 10 })] }),
    150,
    130,
    false
  ]
]
for (const [what, target, x, y, hit] of HITS)
  test(`a press ${what} ${hit ? 'picks' : 'misses'} it`, () =>
    assert.equal(hitAnnot(target, x, y, 4), hit))

/**
 * The side or corner opposite the handle stays put. Handle 1 ignores the pointer's x; handle 0
 * dragged past 200, 160 stops at a box of 4 by 4. In proportion, a width of 200 is twice the old
 * one, so the height becomes 120 and the top 160 - 120 = 40.
 */
const RESIZED: [what: string, k: number, to: [number, number], keep: boolean, rect: Rect][] = [
  ['a corner', 4, [250, 200], false, { x: 100, y: 100, w: 150, h: 100 }],
  ['a side', 1, [0, 130], false, { x: 100, y: 130, w: 100, h: 30 }],
  ['past the other side', 0, [500, 500], false, { x: 196, y: 156, w: 4, h: 4 }],
  ['a corner in proportion', 0, [0, 100], true, { x: 0, y: 40, w: 200, h: 120 }]
]
for (const [what, k, [x, y], keep, rect] of RESIZED)
  test(`dragging ${what}`, () =>
    assert.deepEqual(fromE(resizeAnnot(annot(13), k, { x, y }, keep).rect), rect))

test('the text of a box grows with it in proportion, and stays readable', () => {
  // Dragging to 300, 220 doubles both sides, hence 10 to 20; the tiny box shows the lower limit of
  // 4.
  const box = annot(3, { fontSize: 10 })
  assert.equal(resizeAnnot(box, 4, { x: 300, y: 220 }, true).fontSize, 20)
  assert.equal(resizeAnnot(box, 4, { x: 300, y: 220 }, false).fontSize, 10)
  assert.equal(resizeAnnot(box, 4, { x: 101, y: 101 }, true).fontSize, 4)
})

test('lines have handles at their ends, text marks have none', () => {
  assert.deepEqual(handleAt(line, 201, 161, 1), { kind: 'pt', k: 1 })
  assert.equal(handleAt(line, 200, 100, 1), null)
  assert.deepEqual(handleAt(annot(5), 200, 100, 1), { kind: 'box', k: 2 })
  assert.equal(handleAt(annot(9), 200, 100, 1), null)
  const moved = movePoint(line, 1, { x: 50, y: 300 })
  assert.deepEqual(moved.linePoints, { start: { x: 100, y: 100 }, end: { x: 50, y: 300 } })
  // The points span x 50 to 100 and y 100 to 300, and the rectangle leaves 3 points around them.
  assert.deepEqual(fromE(moved.rect), { x: 47, y: 97, w: 56, h: 206 })
})
