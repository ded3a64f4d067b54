/*
 * Draws level lines of closely set words into one-page PDFs made in memory, and checks that the
 * page's text has a blank between each two words.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { fileOf, stream } from '../../tests/raw-pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()
after(() => docs.closeAll())

/** Each word begins 1.6 points behind the one before it. */
const WORDS =
  '(it) Tj 6.6 0 Td (is) Tj 8.82 0 Td (an) Tj 12.72 0 Td (old) Tj 14.94 0 Td (new) Tj 19.94 0 Td'

/**
 * With 1.6 Tc the letters of the last word stand as far apart as the words do, yet it must stay
 * whole.
 */
const LINES: [what: string, content: string, text: string][] = [
  ['narrow blanks, of which PDFium sees the last', `${WORDS} (mark) Tj`, 'it is an old new mark'],
  ['a word that is set as wide', `${WORDS} 1.6 Tc (mark) Tj`, 'it is an old new mark']
]
for (const [what, content, text] of LINES)
  test(what, () => {
    const font = '/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>'
    // The references count on this order: the page tree is object 2, the page 3, its content 4.
    const file = fileOf([
      '<</Type/Catalog/Pages 2 0 R>>',
      '<</Type/Pages/Count 1/Kids[3 0 R]>>',
      `<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 200]/Contents 4 0 R${font}>>`,
      stream(`BT /F 10 Tf 50 100 Td ${content} ET`)
    ])
    docs.open('doc', file)
    assert.equal(OPS.pageText(docs, 'doc', 0).chars.join(''), text)
  })
