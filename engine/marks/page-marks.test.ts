/*
 * Builds a one-page PDF for each kind of broken content stream, puts a black rectangle on it
 * through the operation table, and checks the saved file in the readers. The page must show both
 * the new mark and the words drawn before the damage. The tests share one set of documents and
 * open theirs under the same id, and that set is closed after the last test.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { fileOf, stream } from '../../tests/raw-pdf'
import { inReaders, READERS } from '../../tests/readers'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()
after(() => docs.closeAll())

const WORDS = 'BT /F1 20 Tf 50 250 Td (Words) Tj ET\n'

/** Where a page's content stream breaks off, or what is wrong in it. */
const DAMAGE: Record<string, string> = {
  'a string': 'BT /F1 20 Tf 50 200 Td (Cut (off',
  'an array': 'BT /F1 20 Tf 50 200 Td [(Cut) 20 (off',
  'a dictionary': '/Span <</MCID 3 ',
  'a text object of a hidden layer': '/OC /Hidden BDC BT /F1 20 Tf 50 200 Td (Cut) Tj',
  'an inline image': 'q 50 0 0 50 50 150 cm BI /W 10 /H 10 /CS /G /BPC 8 ID abcdef',
  'an inline image without data': 'q 50 0 0 50 50 150 cm BI /W 10 /H 10 /CS',
  'operators that nobody knows': '1 Tj6TD 7 graphhis '.repeat(100)
}
for (const [what, damage] of Object.entries(DAMAGE))
  test(`a mark shows on a page that ends in ${what}`, READERS, async () => {
    const file = fileOf([
      '<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[6 0 R]/D<</OFF[6 0 R]>>>>>>',
      '<</Type/Pages/Count 1/Kids[3 0 R]>>',
      '<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 300]/Contents 4 0 R/Resources<</Font<</F1 5 0 R>>/Properties<</Hidden 6 0 R>>>>>>',
      stream(WORDS + damage),
      '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>',
      '<</Type/OCG/Name(Hidden)>>'
    ])
    docs.open('doc', file)
    const items = [{ mark: { sub: 'Footer' }, rect: { x: 200, y: 280, w: 50, h: 10 } }]
    const marks = { pages: new Map([[0, items]]), font: '', color: '#000000' }
    await OPS.addPageMarks(docs, 'doc', marks)
    for (const [page] of inReaders(docs.get('doc').save(), true)) {
      const [left, top, right, bottom] = page.box
      // Measured from the top left, the 50 by 10 rectangle at (200, 280) ends at 250 and 290. The
      // words' baseline at y 250 on the 300 high page lies 50 below the top edge.
      assert.deepEqual([right, bottom], [250, 290])
      // The page's own words are still there.
      assert.ok(left < 60 && top < 50, String(page.box))
    }
  })
