/*
 * Opens a PDF of two equal pages, the second with a UserUnit of 2, and checks that sizes,
 * measurements, zoom and margins count in lengths on paper. The steps share one document, so each
 * starts from what the one before has left.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { PDFName, PDFNumber } from '@cantoo/pdf-lib'
import { startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import '../../window/features'
import { measurement } from '../../comments/measure/measurements'
import { addMargins } from '../../pages/geometry/geometry-ops'
import { insertBlankAt } from '../../pages/organize/page-ops'
import { setZoom, zoomOf } from '../../viewer/navigate'
import { app } from '../app'
import { sizeOf, unitOf } from '../util'

startPage()
await app.init()

test('lengths on a page with larger units are those on paper', async () => {
  const bytes = await makePdf([{ size: [306, 396] }, { size: [306, 396] }], doc =>
    doc.getPage(1).node.set(PDFName.of('UserUnit'), PDFNumber.of(2))
  )
  const doc = (await app.openBytes(bytes, 'plan.pdf'))!
  const sizes = () => doc.pages.map(sizeOf)
  await doc.readUnits()
  assert.deepEqual(sizes(), [
    { w: 306, h: 396 },
    { w: 612, h: 792 }
  ])
  // 36 units of this page times 2 are 72 points, an inch. An area takes the factor twice: 1296 × 4
  // = 72².
  assert.equal(measurement('distance', 36, unitOf(doc.pages[1])).contents, '1.00 in')
  assert.equal(measurement('area', 36 ** 2, unitOf(doc.pages[1])).contents, '1.00 sq in')

  doc.view.page = 1
  setZoom(doc, 1)
  assert.equal(doc.view.zoom, 2)
  assert.equal(zoomOf(doc), 1)

  // The margin is 72 points of paper on either page, so the second grows from 612 to 684, not to
  // 756.
  await addMargins(doc, [0, 1], { l: 72, t: 0, r: 0, b: 0 })
  assert.deepEqual(sizes(), [
    { w: 378, h: 396 },
    { w: 684, h: 792 }
  ])
  await insertBlankAt(doc, 2)
  await doc.refreshInfo()
  assert.deepEqual(sizes()[2], { w: 684, h: 792 })
  await doc.undo()
  assert.equal(doc.count, 2)
  assert.equal(unitOf(doc.pages[1]), 2)
})
