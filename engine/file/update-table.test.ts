/*
 * Saves a change behind a file with a packed table, then finds it again from the new end.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { PDFDocument } from '@cantoo/pdf-lib'
import { makePdf } from '../../tests/pdf'
import { OPS } from '../ops'
import { openHost } from '../testing'
import { toText } from './pdf-syntax'
import { SavedFile } from './saved-file'

test('changes at the end of a file with a packed table can be found by others', async () => {
  const host = await openHost()
  const packed = await (await PDFDocument.load(await makePdf([{}]))).save({
    useObjectStreams: true
  })
  host.open('a', packed)
  OPS.setMetadata(host, 'a', { title: 'Changed' })
  const saved = host.save('a', { incremental: true })
  // An incremental save may only append.
  assert.deepEqual(saved.subarray(0, packed.length), packed)
  // The added table must be packed too, and closed before startxref, or other programs take the
  // file for damaged.
  assert.match(toText(saved.subarray(packed.length)), /\/XRef[\s\S]+endstream\s+endobj\s+startxref/)
  // Read without PDFium, so the table itself must lead to the new title.
  const file = new SavedFile(saved)
  const info = file.resolve(file.trailer.get('Info'))
  assert.ok(info instanceof Map && String(info.get('Title')).includes('Changed'))
})
