import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Doc } from '../core/document/doc'
import { controllers, ViewerCtl } from './controller'
import { canBack, canForward, rememberView, viewBack, viewForward } from './history'
import { computeLayout } from './layout'
import { goPage, nextZoom, setZoom } from './navigate'
import { zoomToRect } from './zooming'

const ZOOMS: [from: number, out: number, into: number][] = [
  [0.83, 0.75, 0.9],
  [0.905, 0.9, 1],
  [1, 0.9, 1.1],
  [64, 32, 64],
  [0.1, 0.1, 0.25]
]
for (const [from, out, into] of ZOOMS)
  test(`from ${from} the zoom steps to ${out} and ${into}`, () =>
    assert.deepEqual([nextZoom(from, -1), nextZoom(from, 1)], [out, into]))

/** A document of 100 pages, 1000 pixels each, in a view that scrolls without a layout. */
function openView() {
  const id = `${Math.random()}`
  const half = {
    viewKey: id,
    view: { page: 0, zoom: 1, fit: null, mode: 'continuous' },
    scrollTo: null
  }
  const doc = Object.assign(half, {
    id,
    frontView: half,
    pages: [],
    count: 100,
    touch() {}
  }) as unknown as Doc
  const vc = { el: {}, top: 0, scrollTo: (top: number) => scroll(top) }
  const scroll = (top: number) => {
    vc.top = top
  }
  Object.assign(vc, {
    setAnchor() {},
    scrollToPage: (page: number) => scroll(page * 1000)
  })
  controllers.set(doc.viewKey, vc as never)
  return { doc, vc, scroll }
}

test('only jumps of more than a page are remembered', () => {
  const { doc } = openView()
  goPage(doc, 1)
  assert.equal(canBack(doc), false)
  goPage(doc, 3)
  assert.equal(canBack(doc), true)
  goPage(doc, 500)
  assert.equal(doc.view.page, 99)
})

test('going back returns to the exact place, and forward again', () => {
  const { doc, vc, scroll } = openView()
  scroll(345)
  goPage(doc, 50)
  viewBack(doc)
  assert.deepEqual([doc.view.page, vc.top], [0, 345])
  assert.deepEqual([canBack(doc), canForward(doc)], [false, true])
  viewForward(doc)
  assert.deepEqual([doc.view.page, vc.top], [50, 50_000])
  viewBack(doc)
  goPage(doc, 7)
  assert.equal(canForward(doc), false)
})

test('after a zoom, going back shows the top of the page at the new zoom', () => {
  const { doc, vc, scroll } = openView()
  doc.view.page = 2
  scroll(2345)
  goPage(doc, 50)
  setZoom(doc, 2)
  viewBack(doc)
  assert.deepEqual([doc.view.page, doc.view.zoom, vc.top], [2, 2, 2000])
})

test('the same place is recorded once, and the oldest of many views goes', () => {
  const { doc, scroll } = openView()
  rememberView(doc)
  scroll(30)
  rememberView(doc)
  viewBack(doc)
  assert.equal(canBack(doc), false)
  for (let view = 0; view < 100; view++) {
    scroll(view * 100)
    rememberView(doc)
  }
  let steps = 0
  for (; canBack(doc); steps++) viewBack(doc)
  assert.equal(steps, 80)
})

test('a page shows from its top, also in a view that is turned upside down', () => {
  const pages = Array.from({ length: 9 }, () => ({ w: 612, h: 792, rot: 0, label: '' }))
  const view = { page: 0, zoom: 1, fit: null, mode: 'continuous', cover: false, rot: 2 }
  const doc = { pages, view, count: 9, touch() {} } as unknown as Doc
  const vc = new ViewerCtl(doc)
  let shown = 0
  vc.el = {
    clientHeight: 600,
    scrollTo: ({ top }: { top: number }) => {
      shown = top
    }
  } as unknown as HTMLElement
  vc.lay = computeLayout(doc, 800, 600)
  vc.scrollToPage(4)
  assert.equal(shown, vc.box(4)!.y - 10)
})

for (const rot of [0, 1])
  test(`an area comes into the middle of a view turned by ${rot * 90} degrees`, () => {
    const pages = [{ w: 612, h: 792, rot: 0, label: '' }]
    const view = { page: 0, zoom: 1, fit: 'width', mode: 'continuous', cover: false, rot }
    const id = `area ${rot}`
    const doc = { id, viewKey: id, pages, view, count: 1, touch() {} } as unknown as Doc
    const vc = new ViewerCtl(doc)
    const el = { scrollTop: 0, scrollLeft: 0, scrollTo }
    function scrollTo({ top, left }: { top: number; left: number }) {
      Object.assign(el, { scrollTop: top, scrollLeft: left })
    }
    Object.assign(vc, { el, vw: 800, vh: 600, lay: computeLayout(doc, 800, 600) })
    controllers.set(doc.viewKey, vc)

    zoomToRect(doc, 0, { x: 250, y: 300, w: 100, h: 40 }, { margin: 0 })
    vc.lay = computeLayout(doc, 800, 600)
    vc.scrollToAnchor(vc.anchor!)
    const { x, y, w, h } = vc.visibleRect(0)!
    assert.ok(Math.abs(x + w / 2 - 300) < 1 && Math.abs(y + h / 2 - 320) < 1)
    // The longer side has 24 pixels beside it.
    const [room, length] = rot ? [600, 100] : [800, 100]
    assert.ok(Math.abs(vc.lay.ppp - (room - 48) / length) < 0.01)
  })
