/*
 * Checks page labels and the opening view on real documents made in memory. Each list of sections
 * is worked out twice, by `labelsOf` for the dialog's preview and by the engine for the document,
 * and both must read the same. The view test then makes sure that only a real difference can be
 * undone.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { LabelRange } from '../../../engine/pages/page-labels'
import { startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import '../../core/app'
import { Doc } from '../../core/document/doc'
import { setInitialView } from './opening-view'
import { labelsOf, setPageLabels } from './page-labels'

startPage()

const range = (start: number, style: LabelRange['style'], prefix = '', first = 1): LabelRange => {
  return { start, style, prefix, first }
}

/**
 * The first list is out of order on purpose. In the second, no section covers the first two pages,
 * so they are counted plainly; then 26 is Z, 27 AA and 28 BB.
 */
const RANGES: [LabelRange[], string][] = [
  [[range(4, 'D'), range(0, 'r')], 'i ii iii iv 1 2'],
  [[range(2, 'A', 'App. ', 26)], '1 2 App. Z App. AA App. BB App. CC'],
  [[range(0, '', 'Map'), range(1, 'R', '', 9)], 'Map IX X XI XII XIII']
]

for (const [ranges, expected] of RANGES)
  test(`the pages read ${expected}, in the dialog as in the document`, async () => {
    const doc = new Doc()
    await doc.open(await makePdf(Array.from({ length: 6 }, () => ({}))))
    assert.equal(labelsOf(ranges, 6).join(' '), expected)
    await setPageLabels(doc, ranges)
    assert.equal(doc.pages.map(({ label }) => label).join(' '), expected)
    assert.equal(doc.undoLabel, 'Change page numbering')
    await doc.undo()
    assert.equal(doc.pages[0]!.label, '1')
  })

test('an opening view that stays the same makes no undo step', async () => {
  const doc = new Doc()
  await doc.open(await makePdf([{}]))
  // Both values are those a new document already has.
  assert.equal(await setInitialView(doc, { pane: 'none', page: 0 }), false)
  assert.equal(doc.canUndo, false)
  assert.equal(await setInitialView(doc, { pane: 'bookmarks' }), true)
  assert.deepEqual([doc.undoStack.length, doc.info?.pageMode], [1, 1])
})
