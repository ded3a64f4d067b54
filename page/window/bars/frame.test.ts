// What the strips of the window work out before they draw.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { PageInfo } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc, SearchState } from '../../core/document/doc'
import { findPage } from '../../viewer/navigate'
import { moveTab } from './doc-tabs'
import { countText } from './find-bar'
import { sliderToZoom, zoomItems, zoomToSlider } from './status-bar'
import { historyItems } from './title-bar'

// Node has no requestAnimationFrame. This one drops its callback, so nothing scheduled through it
// runs during the tests.
globalThis.requestAnimationFrame = (() => 0) as typeof requestAnimationFrame

/**
 * Labels win over page numbers: "1" is the label of the third page, so it gives index 2, not 0.
 * "3" is no label and counts as a number, which also gives 2. "999" gives 998 although there are
 * four pages, so findPage leaves the range to its caller.
 */
const PAGES: [typed: string, page: number | null][] = [
  ['i', 0],
  [' 1 ', 2],
  ['3', 2],
  ['999', 998],
  ['abc', null],
  ['', null]
]
for (const [typed, page] of PAGES)
  test(`"${typed}" typed as a page gives index ${page}`, () =>
    assert.equal(findPage(['i', 'ii', '1', '2'], typed), page))

test('the zoom slider has 100% in its middle and the widest range at its ends', () => {
  // Position 0 stands for 1/64, about 0.0156, which is rounded to 0.02.
  assert.deepEqual([0, 50, 100].map(sliderToZoom), [0.02, 1, 64])
  // 0.01 lies below the slider's range: the formula gives about -5, which is clamped to 0.
  assert.deepEqual([0.01, 1, 64].map(zoomToSlider), [0, 50, 100])
})

test('the zoom menu checks the zoom, but nothing while the pages fit the width', () => {
  const checked = (view: { zoom: number; fit: string | null }) =>
    zoomItems({ view, pages: [] as PageInfo[] } as Doc)
      .filter(item => item.checked)
      .map(item => item.label)
  // 0.999 is 99.9%, which rounds to the 100 of the menu row.
  assert.deepEqual(checked({ zoom: 0.999, fit: null }), ['100%'])
  assert.deepEqual(checked({ zoom: 1, fit: 'width' }), [])
})

const COUNTS: [state: Partial<SearchState>, text: string][] = [
  [{ total: 12, index: 2, running: true }, '3 of 12+'],
  [{ total: 12, index: 2, done: true }, '3 of 12'],
  [{ total: 0, running: true }, 'Searching…'],
  [{ total: 0, done: true }, 'No results']
]
for (const [state, text] of COUNTS)
  test(`the find bar says "${text}"`, () =>
    assert.equal(countText({ search: state as SearchState }, 'words'), text))

test('the undo list shows the latest 25 changes, and its third row undoes three one by one', async () => {
  const done: string[] = []
  let running = false
  const doc = {
    undoStack: Array.from({ length: 40 }, (_, at) => ({ label: at === 39 ? '' : `Step ${at}` })),
    async undo() {
      // Fails if takeSteps starts an undo without awaiting the one before; the timeout below
      // leaves each step open long enough for an overlap to show.
      assert.equal(running, false, 'the step before has ended')
      running = true
      await new Promise(resolve => setTimeout(resolve))
      running = false
      done.push('undo')
    }
  } as unknown as Doc
  const items = historyItems(doc, 'undo')
  assert.equal(items.length, 25)
  // The newest change, number 39, has no label and falls back to "Change". The third row is number
  // 37, which takes three undos.
  assert.deepEqual([items[0]?.label, items[2]?.label], ['Change', 'Step 37 (3 steps)'])
  await items[2]?.run?.()
  assert.equal(done.length, 3)
})

test('a dragged tab takes its new place, and the active document stays active', () => {
  const [a, b, c] = ['a', 'b', 'c'].map(name => ({ name }) as Doc)
  app.docs = [a!, b!, c!]
  app.active = 1
  // Moving c to the front pushes b from index 1 to 2. Left alone, the active index would now point
  // at a.
  moveTab(2, 0)
  assert.deepEqual(app.docs, [c, a, b])
  assert.equal(app.doc, b)
  moveTab(0, 2)
  assert.deepEqual(app.docs, [a, b, c])
  assert.equal(app.doc, b)
})
