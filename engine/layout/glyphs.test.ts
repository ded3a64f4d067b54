import assert from 'node:assert/strict'
import { test } from 'node:test'
import { fileOf, stream } from '../../tests/raw-pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

test("a font's own raised digits, which the file tells for plain ones, are no part of a figure", async () => {
  const docs = await startDocuments()
  // ISO 32000-1, 9.10.3: byte B9 is drawn as ¹, and called 1.
  const cmap =
    'begincmap 1 begincodespacerange <00> <FF> endcodespacerange 1 beginbfrange <20> <7E> <0020> endbfrange 1 beginbfchar <B9> <0031> endbfchar endcmap'
  const file = fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 300]/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>>>',
    stream('BT /F 12 Tf 50 200 Td (51,928\xb9) Tj 0 -30 Td (51,911) Tj ET'),
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding/ToUnicode 6 0 R>>',
    stream(cmap)
  ])
  docs.open('doc', file)
  const { texts } = await OPS.pageSource(docs, 'doc', 0, { pictures: false })
  assert.equal(texts, '51,928¹\n51,911')
})
