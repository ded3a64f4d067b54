import assert from 'node:assert/strict'
import { test } from 'node:test'
import { PDFDocument } from '@cantoo/pdf-lib'
import { makePdf } from '../../tests/pdf'
import { OPS } from '../ops'
import { openHost } from '../testing'
import { toText } from './pdf-syntax'
import { SavedFile } from './saved-file'

test('an incremental update ends in a complete cross-reference stream', async () => {
  const host = await openHost()
  const original = await (await PDFDocument.load(await makePdf([{}]))).save({
    useObjectStreams: true
  })
  host.open('a', original)
  OPS.setMetadata(host, 'a', { title: 'Changed' })
  const saved = host.save('a', { incremental: true })
  assert.deepEqual(saved.subarray(0, original.length), original)
  assert.match(
    toText(saved.subarray(original.length)),
    /\/XRef[\s\S]+endstream\s+endobj\s+startxref/
  )
  const file = new SavedFile(saved)
  const info = file.resolve(file.trailer.get('Info'))
  assert.ok(info instanceof Map && String(info.get('Title')).includes('Changed'))
})
