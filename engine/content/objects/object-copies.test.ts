/*
 * Copies two squares to another page, one of them in a layer that is switched off, and checks by
 * pixels that only the other one shows there.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { fileOf, stream } from '../../../tests/raw-pdf'
import { OPS } from '../../ops'
import { startDocuments } from '../../testing'

test('a copy stays in the layer of its original, also on another page', async () => {
  const docs = await startDocuments()
  const pdf = fileOf([
    '<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[6 0 R]/D<</OFF[6 0 R]>>>>>>',
    '<</Type/Pages/Count 2/Kids[3 0 R 4 0 R]/MediaBox[0 0 20 10]>>',
    '<</Type/Page/Parent 2 0 R/Contents 5 0 R/Resources<</Properties<</Off 6 0 R>>>>>>',
    '<</Type/Page/Parent 2 0 R>>',
    stream('/OC/Off BDC 0 0 10 10 re f EMC 10 0 10 10 re f'),
    '<</Type/OCG/Name(Answers)>>'
  ])
  OPS.open(docs, 'doc', pdf)
  OPS.duplicateObjects(docs, 'doc', 0, [0, 1], 1, 0, 0)
  const { data } = OPS.render(docs, 'doc', 1, { scale: 1 })
  // Row 5 of a page 20 pixels wide starts at 100: pixel 105 is in the hidden copy, 115 in the
  // visible one.
  assert.deepEqual([data[105 * 4], data[115 * 4]], [255, 0])
})
