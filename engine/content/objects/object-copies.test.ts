import assert from 'node:assert/strict'
import { test } from 'node:test'
import { fileOf, stream } from '../../../tests/raw-pdf'
import { OPS } from '../../ops'
import { openHost } from '../../testing'

test('a copy stays in the layer of its original, also on another page', async () => {
  const host = await openHost()
  const pdf = fileOf([
    '<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[6 0 R]/D<</OFF[6 0 R]>>>>>>',
    '<</Type/Pages/Count 2/Kids[3 0 R 4 0 R]/MediaBox[0 0 20 10]>>',
    '<</Type/Page/Parent 2 0 R/Contents 5 0 R/Resources<</Properties<</Off 6 0 R>>>>>>',
    '<</Type/Page/Parent 2 0 R>>',
    stream('/OC/Off BDC 0 0 10 10 re f EMC 10 0 10 10 re f'),
    '<</Type/OCG/Name(Answers)>>'
  ])
  OPS.open(host, 'doc', pdf)
  OPS.duplicateObjects(host, 'doc', 0, [0, 1], 1, 0, 0)
  const { data } = OPS.render(host, 'doc', 1, { scale: 1 })
  assert.deepEqual([data[105 * 4], data[115 * 4]], [255, 0])
})
