/*
 * Covers two routes to a sound cross-reference section: a real incremental save that is read back,
 * and a handwritten update passed straight to `withSoundXref`.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { PDFDocument } from '@cantoo/pdf-lib'
import { makePdf } from '../../tests/pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import { textString, toBytes, toText } from './pdf-syntax'
import { SavedFile } from './saved-file'
import { withSoundXref } from './xref-writer'

test('an incremental update ends in a complete cross-reference stream', async () => {
  const docs = await startDocuments()
  const original = await (await PDFDocument.load(await makePdf([{}]))).save({
    useObjectStreams: true
  })
  docs.open('a', original)
  OPS.setMetadata(docs, 'a', { title: 'Changed' })
  const saved = docs.get('a').save({ incremental: true })
  // The update may only append, so the original bytes must come back unchanged at the front.
  assert.deepEqual(saved.subarray(0, original.length), original)
  assert.match(
    toText(saved.subarray(original.length)),
    /\/XRef[\s\S]+endstream\s+endobj\s+startxref/
  )
  const file = new SavedFile(saved)
  assert.equal(file.dict(file.trailer.get('Info')).get('Title'), textString('Changed'))
})

test('offsets beyond 2 GB are no negative numbers', () => {
  const update = (line: string) =>
    `4 0 obj 1 endobj\nxref\n4 1\n${line} 00000 n\r\ntrailer<<>>\nstartxref\n`
  // `4 0 obj 1 endobj` and its line feed take 17 bytes, so `xref` stands at index 17 of an update
  // that begins at 2 ** 31.
  const start = 2 ** 31 + 17
  const written = `${update('-2147483648')}${start}\n%%EOF\n`
  // The entry becomes -2147483648 + 2 ** 32 = 2147483648.
  const sound = withSoundXref(toBytes(written), 2 ** 31)
  assert.equal(toText(sound), `${update('2147483648')}${start}\n%%EOF\n`)
})
