/*
 * Drags over a page whose text has not been read yet and checks that the selection is made once
 * the text arrives.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { drag } from '../../../tests/gestures'
import { startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import { app } from '../../core/app'
import './select-tool'

startPage()
after(() => {
  for (const doc of app.docs) doc.dispose()
})

test('a drag that is faster than the reading of its page selects text all the same', async () => {
  const doc = (await app.openBytes(await makePdf([{ text: ['Some words'] }]), 'a.pdf'))!
  // Without this the drag could take the ordinary path, with the text at hand.
  assert.equal(doc.cachedText(0), null)
  const { h } = doc.pages[0]!
  await drag(doc, [
    [0, 0],
    [500, h - 1]
  ])
  // 'Some words' has 10 characters.
  assert.deepEqual(doc.sel, { kind: 'text', page: 0, start: 0, end: 10 })
})
