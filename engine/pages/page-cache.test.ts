/*
 * Runs PageCache against a fake PDFium module that logs loads and closes, so that the order of the
 * log can be checked.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { WrappedPdfiumModule } from '@embedpdf/pdfium'
import { PageCache } from './page-cache'

test('a page is loaded once for the operations that read it in a row, and goes with the next page', () => {
  const log: string[] = []
  const m = {
    FPDF_LoadPage: (_: number, index: number) => log.push(`load ${index}`) && index + 1,
    FPDF_ClosePage: (page: number) => log.push(`close ${page - 1}`)
  }
  const cache = new PageCache(m as unknown as WrappedPdfiumModule, 1)
  const shown = cache.acquire(7)
  // Page 7 is held by `shown`, so it isn't loaded again, and page 1 stays open until 0 is asked
  // for once more.
  for (const index of [0, 0, 1, 7, 0])
    cache.borrow(index, () => cache.borrow(index, ({ pageIdx }) => assert.equal(pageIdx, index)))
  assert.deepEqual(log, ['load 7', 'load 0', 'close 0', 'load 1', 'close 1', 'load 0'])
  // Whoever shows a page goes on with the one that was read.
  const next = cache.acquire(0)
  cache.borrow(1, () => {})
  assert.deepEqual(log.slice(6), ['load 1'])
  // Releasing starts timers, which closing the cache clears.
  for (const page of [shown, next]) page.release()
  cache.close()
})
