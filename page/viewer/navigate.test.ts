import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { PageInfo } from '../../engine/types'
import { Doc } from '../core/document/doc'
import { newView } from '../core/document/doc-view'
import type { ViewState } from '../core/document/view-state'
import { controllers, ViewerCtl } from './controller'
import { canBack, canForward, rememberView, viewBack, viewForward } from './history'
import { computeLayout } from './layout'
import { goPage, nextZoom, setZoom } from './navigate'
import { placeOf, reachTarget } from './scroll-target'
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

/** A document of 100 pages in a view that is laid out, but drawn by nobody. */
function openView(change: Partial<ViewState> = {}) {
  const view: ViewState = { page: 0, zoom: 1, fit: null, mode: 'continuous', cover: false, rot: 0 }
  const half = newView(`${Math.random()}`, Object.assign(view, change))
  const pages = Array.from({ length: 100 }, () => ({ w: 612, h: 792, rot: 0 }) as PageInfo)
  const doc = Object.assign(half, { id: half.viewKey, frontView: half, pages, count: 100, touch })
  const vc = new ViewerCtl(doc as unknown as Doc, half)
  const el = {
    clientHeight: 600,
    scrollTop: 0,
    scrollLeft: 0,
    scrollTo,
    getBoundingClientRect: () => ({ left: 0, top: 0 }),
    firstElementChild: {
      getBoundingClientRect: () => ({ left: -el.scrollLeft, top: -el.scrollTop })
    }
  }
  function scrollTo({ top, left }: { top: number; left: number }) {
    Object.assign(el, { scrollTop: top, scrollLeft: left })
  }
  function touch() {
    const lay = computeLayout(doc, 800, 600)
    if (lay !== vc.lay) half.scrollTo ??= placeOf(vc)
    vc.lay = lay
    reachTarget(vc)
  }
  Object.assign(vc, { el, vw: 800, vh: 600 })
  Object.assign(doc, { goTo: Doc.prototype.goTo })
  controllers.set(half.viewKey, vc)
  touch()
  return { doc: vc.doc, vc }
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
  const { doc, vc } = openView()
  vc.scrollTo(345)
  goPage(doc, 50)
  const there = vc.top
  viewBack(doc)
  assert.deepEqual([doc.view.page, Math.round(vc.top)], [0, 345])
  assert.deepEqual([canBack(doc), canForward(doc)], [false, true])
  viewForward(doc)
  assert.deepEqual([doc.view.page, Math.round(vc.top)], [50, Math.round(there)])
  viewBack(doc)
  goPage(doc, 7)
  assert.equal(canForward(doc), false)
})

test('after a zoom, going back shows the top of the page at the new zoom', () => {
  const { doc, vc } = openView()
  goPage(doc, 2)
  vc.scrollTo(vc.top + 345)
  goPage(doc, 50)
  setZoom(doc, 2)
  viewBack(doc)
  assert.deepEqual([doc.view.page, doc.view.zoom], [2, 2])
  assert.equal(Math.round(vc.top), Math.round(vc.box(2)!.y - 10))
})

test('the same place is recorded once, and the oldest of many views goes', () => {
  const { doc, vc } = openView()
  rememberView(doc)
  vc.scrollTo(30)
  rememberView(doc)
  viewBack(doc)
  assert.equal(canBack(doc), false)
  for (let view = 0; view < 100; view++) {
    vc.scrollTo(view * 100)
    rememberView(doc)
  }
  let steps = 0
  for (; canBack(doc); steps++) viewBack(doc)
  assert.equal(steps, 80)
})

test('a page shows from its top, also in a view that is turned upside down', () => {
  const { doc, vc } = openView({ rot: 2 })
  doc.goTo({ page: 4 })
  assert.equal(Math.round(vc.top), Math.round(vc.box(4)!.y - 10))
})

for (const rot of [0, 1])
  test(`an area comes into the middle of a view turned by ${rot * 90} degrees`, () => {
    const { doc, vc } = openView({ rot, fit: 'width' })
    zoomToRect(doc, 0, { x: 250, y: 300, w: 100, h: 40 }, { margin: 0 })
    const { x, y, w, h } = vc.visibleRect(0)!
    assert.ok(Math.abs(x + w / 2 - 300) < 1 && Math.abs(y + h / 2 - 320) < 1)
    // The longer side has 24 pixels beside it.
    const [room, length] = rot ? [600, 100] : [800, 100]
    assert.ok(Math.abs(vc.lay.ppp - (room - 48) / length) < 0.01)
  })

test('what is under the pointer stays there through many steps of a zoom', () => {
  const { doc, vc } = openView()
  doc.goTo({ page: 7, y: 300 })
  const { scrollTo } = vc.el!
  // As browsers do.
  vc.el!.scrollTo = (({ top, left }: { top: number; left: number }) =>
    scrollTo({ top: Math.round(top), left: Math.round(left) })) as typeof scrollTo
  const [before, after] = [1.37, 1 / 1.37].map(factor => {
    const { x, y } = vc.hit(311, 207)!
    for (let step = 0; step < 20; step++) vc.zoomBy(factor ** 0.5, 311, 207)
    return { x, y }
  })
  const end = vc.hit(311, 207)!
  for (const { x, y } of [before!, after!])
    assert.ok(Math.hypot(x - end.x, y - end.y) * vc.lay.ppp < 2)
})

test('a wish to go somewhere beats keeping the place, and the later of two holds', () => {
  const { doc, vc } = openView()
  const { touch } = doc
  doc.touch = () => {}
  doc.goTo({ page: 30 })
  doc.goTo({ page: 60 })
  setZoom(doc, 2)
  doc.touch = touch
  doc.touch()
  assert.equal(Math.round(vc.top), Math.round(vc.box(60)!.y - 10))
})
