import assert from 'node:assert/strict'
import { test } from 'node:test'
import { withPackedPages, withUnpackedPages } from './page-records'

test('long lists of pages arrive as they were sent', () => {
  const box = { left: 0, top: 842.25, right: 595.5, bottom: 0 }
  const pages = Array.from({ length: 2000 }, (_, i) => {
    const page = { w: 595.5, h: 842.25, rot: i % 4, label: String(i + 1), objectNumber: 3 * i }
    if (i < 9) page.label = ['i', 'ii', 'iii', '', '1', 'A\0B', 'ü', '007', '9'][i]!
    if (i % 5 === 0) return page
    return { ...page, mediaBox: box, ...(i % 7 ? {} : { cropBox: { ...box, left: i } }) }
  })
  const info = { id: 'a', pageCount: 2000, pages }
  const sent = withPackedPages(info)
  assert.notEqual(sent, info)
  assert.deepEqual(withUnpackedPages(structuredClone(sent)), info)
  for (const other of [null, 7, { pages: 3 }, { pages: [] }, { pages: pages.slice(0, 3) }])
    assert.equal(withUnpackedPages(withPackedPages(other)), other)
})
