/*
 * Checks the text read from two PDFs whose fonts mislead: one calls a raised digit a plain one,
 * the other draws its letters upside down and relies on the text matrix to turn them back. Each
 * test starts its own documents, opens one page and compares its copied text, without pictures.
 */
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
  // The references count objects by their place in this list: 5 is the font, 6 its map to Unicode.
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
  // The second line is the counter-check: its last 1 stands on the baseline and must stay plain.
  assert.equal(texts, '51,928¹\n51,911')
})

test('bitmap letters that hang from the baseline read forwards, as their text is mirrored once more', async () => {
  const docs = await startDocuments()
  // Only these letters get a shape, so any letter used in the strings below must be among them.
  const letters = 'HeatloswndrTyi'
  // One width for each code from 32 to 122, which makes 91.
  const widths = Array.from({ length: 91 }, () => 60).join(' ')
  const codes = Array.from(letters, letter => letter.charCodeAt(0)).sort((a, b) => a - b)
  // Both text matrices mirror, and so does the font's own, so the letters read forwards. Each
  // advances 60 × 0.12 = 7.2 points: "Heat" takes 28.8 of the 35 before the next word and leaves a
  // gap of 6.2.
  const level = 'BT /F .12 Tf 1 0 0 -1 50 200 Tm (Heat) Tj 35 0 Td (loss) Tj 35 0 Td (in) Tj ET'
  const upwards = 'BT /F .12 Tf 0 1 1 0 250 50 Tm (Too) Tj 35 0 Td (dry) Tj ET'
  docs.open(
    'doc',
    fileOf([
      '<</Type/Catalog/Pages 2 0 R>>',
      '<</Type/Pages/Kids[3 0 R]/Count 1>>',
      '<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 300]/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>>>',
      stream(`${level} ${upwards}`),
      `<</Type/Font/Subtype/Type3/FontBBox[0 -20 60 70]/FontMatrix[1 0 0 -1 0 0]/FirstChar 32/LastChar 122/Widths[${widths}]/CharProcs<<${codes.map(code => `/a${code} 6 0 R`).join('')}>>/Encoding<</Differences[${codes.map(code => `${code}/a${code}`).join(' ')}]>>>>`,
      stream('60 0 4 0 56 70 d1 4 0 52 70 re f')
    ])
  )
  const { texts } = await OPS.pageSource(docs, 'doc', 0, { pictures: false })
  assert.deepEqual(texts.split('\n'), ['Heat', 'loss', 'in', 'Too', 'dry'])
})
