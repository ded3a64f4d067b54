import '../../window/file-hooks'
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import { app } from '../../core/app'
import { splitSpreads } from './spreads'

startPage()
await app.init()

test('pages that show wide are split, and nothing else', async () => {
  const bytes = await makePdf([{ size: [440, 400] }, { size: [500, 700], rotate: 90 }])
  const doc = (await app.openBytes(bytes, 'book.pdf'))!
  const [fold] = (await splitSpreads(doc))!
  assert.deepEqual(
    doc.pages.map(({ w }) => w),
    [440, fold, 700 - fold]
  )
  assert.equal(await splitSpreads(doc), null)
  await app.closeDoc(doc, false)
})
