/*
 * Turns the text objects of small drawn pages into glyph outlines and checks that the page keeps
 * its look. Each case renders the page, converts its objects, saves and reopens the document, then
 * compares object types, first color and darkness with what was there before.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { drawnPdf } from '../../../tests/drawn-page'
import { OPS } from '../../ops'
import { startDocuments } from '../../testing'

const docs = await startDocuments()
after(() => docs.closeAll())

const text = (operators: string) => `BT /F1 40 Tf 20 100 Td ${operators} ET`

/** The object types after turning all into outlines: 1 text, 2 path. */
const CASES: [string, string, replaced: number, types: number[]][] = [
  ['glyphs', text('1 0.5 0 rg (Abc) Tj'), 1, [2]],
  ['hollow glyphs', text('1 Tr 0.5 w (HE) Tj'), 1, [2]],
  ['thickened glyphs', '0.1 0 0 0.1 0 0 cm BT /F1 400 Tf 200 900 Td 2 Tr 30 w (HE) Tj ET', 1, [2]],
  ['only spaces', text('(  ) Tj'), 0, []],
  ['glyphs without outlines', 'BT /T3 20 Tf 20 100 Td (a) Tj ET', 0, [1]],
  // PDFium tells of such text only once.
  ['the same glyphs on top of each other', `${text('(Abc) Tj')} ${text('(Abc) Tj')}`, 2, [2, 2]]
]

for (const [name, content, replaced, types] of CASES)
  test(`${name} look the same as outlines`, async () => {
    docs.open('doc', await drawnPdf({ content }))
    const dark = () => {
      const { data } = OPS.render(docs, 'doc', 0, { scale: 1 })
      let sum = 0
      for (let i = 2; i < data.length; i += 4) sum += 255 - data[i]
      return sum
    }
    const before = dark()
    const objects = OPS.objects(docs, 'doc', 0)
    const ks = objects.map(({ k }) => k)
    // No case has an object 9, so this index must be skipped without being counted.
    assert.equal(OPS.textToOutlines(docs, 'doc', 0, [...ks, 9]), replaced)
    docs.open('doc', docs.get('doc').save())
    const now = OPS.objects(docs, 'doc', 0)
    assert.deepEqual(
      now.map(({ type }) => type),
      types
    )
    // Text of spaces alone is removed without a path in its place, which leaves no first object to
    // have a color.
    assert.equal(now[0]?.color, types.length ? objects[0].color : undefined)
    // Outlines may render slightly differently: a sum of 30000 may shift by 2000, a sum of 0 not
    // at all.
    assert.ok(Math.abs(dark() - before) <= before / 15)
  })
