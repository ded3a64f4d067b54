/*
 * Checks the reading of the outline alone, on PDFs built by hand: one with a bookmark inside
 * another, one with no outline at all. Writing isn't involved, so a failure here points to the
 * reader.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { PDFHexString, PDFName, PDFNumber } from '@cantoo/pdf-lib'
import { makePdf } from '../../tests/pdf'
import { startDocuments } from '../testing'
import { bookmarks } from './bookmarks'

test('bookmarks keep their tree and lead to their pages', async () => {
  const file = await makePdf([{}, {}], ({ context, catalog }) => {
    const [outlines, outer, inner] = [context.nextRef(), context.nextRef(), context.nextRef()]
    const pages = catalog.Pages().Kids()
    // The destination is an explicit array: page, fit type, left 0, top 700, and null for a zoom
    // that stays as it is.
    const entry = (title: string, page: number, links: object) =>
      context.obj({
        Title: PDFHexString.fromText(title),
        Dest: [pages.get(page), PDFName.of('XYZ'), PDFNumber.of(0), PDFNumber.of(700), null],
        ...links
      })
    // Both bookmarks count, as the outer one is open.
    context.assign(outlines, context.obj({ First: outer, Last: outer, Count: 2 }))
    context.assign(outer, entry('Außen', 0, { Parent: outlines, First: inner, Last: inner }))
    context.assign(inner, entry('Inner', 1, { Parent: outer }))
    catalog.set(PDFName.of('Outlines'), outlines)
  })
  const docs = await startDocuments()
  docs.open('a', file)
  const [first] = bookmarks(docs.get('a'))
  assert.equal(first?.title, 'Außen')
  const inner = first?.children?.[0]
  assert.equal(inner?.title, 'Inner')
  assert.equal(inner?.target?.type, 'destination')
  // The second page has index 1. The check of the type also narrows it for TypeScript.
  assert.equal(inner?.target?.type === 'destination' && inner.target.destination.pageIndex, 1)
})

test('a document without bookmarks has none', async () => {
  const docs = await startDocuments()
  docs.open('a', await makePdf([{}]))
  assert.deepEqual(bookmarks(docs.get('a')), [])
})
