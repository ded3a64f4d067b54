import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { PageInfo } from '../../engine/types'
import type { ViewState } from '../core/document/view-state'
import { PX } from '../core/util'
import {
  computeLayout,
  fromShown,
  type LaidOut,
  nearestBox,
  PAGE_GAP,
  PAGE_MARGIN,
  pageBox,
  pagesBetween,
  rowCount,
  toShown,
  type ViewLayout
} from './layout'

const page = (w: number, h: number): PageInfo => ({ w, h, rot: 0, label: '', objectNumber: 0 })
const VIEW: ViewState = { zoom: 1, fit: null, mode: 'continuous', cover: false, rot: 0, page: 0 }

function docOf(sizes: [number, number][], view: Partial<ViewState> = {}): LaidOut {
  return { pages: sizes.map(([w, h]) => page(w, h)), view: { ...VIEW, ...view } }
}
const five: [number, number][] = Array(5).fill([600, 800])

const rowsIn = (layout: ViewLayout) =>
  Array.from({ length: rowCount(layout) }, (_, row) => layout.boxesIn(row))
const boxesIn = (layout: ViewLayout) => rowsIn(layout).flat()

/** Rows as text: pages from left to right, "_" for an empty half. */
function rowsOf(layout: ViewLayout): string {
  const middle = layout.W / 2
  return rowsIn(layout)
    .map(row => {
      if (row.length > 1) return row.map(box => box.i).join(' ')
      const { i, x, w } = row[0]!
      return x >= middle ? `_ ${i}` : x + w <= middle ? `${i} _` : `${i}`
    })
    .join(' | ')
}

const ROWS: [view: Partial<ViewState>, rows: string][] = [
  [{}, '0 | 1 | 2 | 3 | 4'],
  [{ mode: 'single', page: 3 }, '3'],
  [{ mode: 'single', page: 9 }, '0'],
  [{ mode: 'two-continuous' }, '0 1 | 2 3 | 4 _'],
  [{ mode: 'two-continuous', rtl: true }, '1 0 | 3 2 | _ 4'],
  [{ mode: 'two-continuous', cover: true }, '_ 0 | 1 2 | 3 4'],
  [{ mode: 'two', cover: true }, '_ 0'],
  [{ mode: 'two', cover: true, rtl: true }, '0 _'],
  [{ mode: 'two', page: 3 }, '2 3'],
  [{ mode: 'two', page: 3, cover: true }, '3 4']
]
for (const [view, rows] of ROWS)
  test(`rows of ${JSON.stringify(view)}`, () =>
    assert.equal(rowsOf(computeLayout(docOf(five, view), 1000, 700)), rows))

const room = (size: number) => size - 2 * PAGE_MARGIN
const ZOOMS: [name: string, doc: LaidOut, ppp: number][] = [
  ['a fixed zoom', docOf(five, { zoom: 2 }), 2 * PX],
  ['a fixed zoom below the limit', docOf(five, { zoom: 0.01 }), 0.08 * PX],
  [
    'the widest page',
    docOf(
      [
        [600, 800],
        [1200, 800]
      ],
      { fit: 'width' }
    ),
    (room(1000) - 2) / 1200
  ],
  ['a turned page', docOf(five, { fit: 'width', rot: 1 }), (room(1000) - 2) / 800],
  [
    'an empty half, as wide as its neighbour',
    docOf([[600, 800]], { fit: 'width', mode: 'two', cover: true }),
    (room(1000) - 2) / 1210.5
  ],
  ['a whole page', docOf(five, { fit: 'page' }), room(700) / 800],
  ['a wide page', docOf([[2000, 500]], { fit: 'page' }), (room(1000) - 2) / 2000],
  [
    'the current page among others',
    docOf(
      [
        [600, 800],
        [600, 400]
      ],
      { fit: 'height', page: 1 }
    ),
    room(700) / 400
  ],
  ['a tiny page', docOf([[1, 1]], { fit: 'width' }), 64 * PX],
  ['a huge page', docOf([[99999, 99999]], { fit: 'page' }), 0.08 * PX]
]
for (const [name, doc, ppp] of ZOOMS)
  test(`the zoom for ${name}`, () => {
    const layout = computeLayout(doc, 1000, 700)
    assert.ok(Math.abs(layout.ppp - ppp) < 1e-9, `${layout.ppp} is not ${ppp}`)
    assert.ok(Math.abs(doc.view.zoom * PX - ppp) < 1e-9)
  })

test('a document without pages lays out nothing', () => {
  for (const fit of [null, 'width', 'page', 'height'] as const)
    for (const mode of ['continuous', 'single', 'two', 'two-continuous'] as const)
      for (const cover of [false, true])
        assert.deepEqual(boxesIn(computeLayout(docOf([], { fit, mode, cover }), 800, 600)), [])
})

test('pages stand under each other, the shorter one of a spread in its middle', () => {
  const single = computeLayout(
    docOf([
      [600, 800],
      [300, 400]
    ]),
    1000,
    700
  )
  const [first, second] = boxesIn(single)
  assert.equal(second!.y, first!.y + first!.h + PAGE_GAP)
  assert.equal(second!.x + second!.w / 2, 500)
  assert.equal(single.H, second!.y + second!.h + PAGE_MARGIN)
  const sizes: [number, number][] = [
    [600, 800],
    [300, 400]
  ]
  const [left, right] = boxesIn(computeLayout(docOf(sizes, { mode: 'two' }), 1000, 700))
  assert.equal(right!.y + right!.h / 2, left!.y + left!.h / 2)
  assert.equal(right!.x - left!.x - left!.w, PAGE_GAP)
})

test('all of every page can be scrolled to, whatever lies beside it in its spread', () => {
  const sizes: [number, number][] = [
    [842, 595],
    [595, 842],
    [595, 842],
    [1684, 1191],
    [200, 300]
  ]
  for (const mode of ['two', 'two-continuous'] as const)
    for (const cover of [false, true])
      for (const rtl of [false, true])
        for (const rot of [0, 1])
          for (const zoom of [0.1, 0.6, 1, 6])
            for (const fit of [null, 'width', 'page'] as const)
              for (const page of sizes.keys()) {
                const view = { mode, cover, rtl, rot, zoom, fit, page }
                const layout = computeLayout(docOf(sizes, view), 1000, 700)
                for (const { x, w } of boxesIn(layout))
                  assert.ok(
                    x > PAGE_MARGIN / 2 && x + w < layout.W - PAGE_MARGIN / 2,
                    JSON.stringify(view)
                  )
              }
})

test('one page at a time fills the view at least', () => {
  assert.equal(computeLayout(docOf(five, { mode: 'single', zoom: 0.1 }), 1000, 700).H, 700)
})

test('an unchanged view keeps its layout while it scrolls, a changed one gets another', () => {
  const doc = docOf(five, { fit: 'width' })
  const layout = computeLayout(doc, 1000, 700)
  doc.view.page = 3
  assert.equal(computeLayout(doc, 1000, 700), layout)
  doc.view.rot = 1
  assert.notEqual(computeLayout(doc, 1000, 700), layout)
  doc.pages[0] = page(100, 100)
  const changed = computeLayout({ ...doc, pages: [...doc.pages] }, 1000, 700)
  assert.notEqual(changed.boxesIn(0)[0]!.pw, 600)
})

// Finding pages by halving must agree with looking at every page.
test('the pages in a band and the nearest page', () => {
  const sizes = Array.from({ length: 60 }, (_, i): [number, number] => [
    200 + ((i * 37) % 500),
    150 + ((i * 91) % 700)
  ])
  for (const mode of ['continuous', 'two-continuous'] as const) {
    const layout = computeLayout(docOf(sizes, { mode, cover: true }), 900, 600)
    const boxes = boxesIn(layout)
    for (const { i } of boxes) assert.equal(pageBox(layout, i)?.i, i)
    for (let y = -300; y < layout.H + 300; y += 61) {
      const reaches = boxes.filter(box => box.y <= y + 500 && box.y + box.h >= y)
      assert.deepEqual(
        pagesBetween(layout, y, y + 500),
        reaches.map(box => box.i)
      )
      for (const x of [null, -400, 450, 1300]) {
        const distances = boxes.map(box => {
          const dx = x === null ? 0 : Math.max(box.x - x, 0, x - box.x - box.w)
          return Math.hypot(dx, Math.max(box.y - y, 0, y - box.y - box.h))
        })
        const least = Math.min(...distances)
        assert.equal(nearestBox(layout, x, y)?.box, boxes[distances.indexOf(least)])
      }
    }
  }
})

test('points on a turned page', () => {
  const sheet = page(600, 800)
  assert.deepEqual(fromShown(sheet, 1, 0, 0), { x: 0, y: 800 })
  for (const rot of [0, 1, 2, 3]) {
    const shown = toShown(sheet, rot, 100, 250)
    assert.deepEqual(fromShown(sheet, rot, shown.x, shown.y), { x: 100, y: 250 })
  }
})
