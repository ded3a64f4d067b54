// The fonts in which the open editor shows a block's text.
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { drawnPdf } from '../../tests/drawn-page'
import { OPS } from '../ops'
import { findFont, startDocuments } from '../testing'
import { Face } from '../text/opentype/face'

/**
 * The tests share these documents, and each opens its page under the one name 'doc', so none can
 * count on a page that another has opened.
 */
const docs = await startDocuments()
after(() => docs.closeAll())

/** Of the line that `content` draws, or of `words` that the program has set. */
async function screenText(content: string, words = '') {
  docs.open('doc', await drawnPdf({ content }))
  if (words) {
    const lines = [{ x: 20, y: 50, text: words }]
    OPS.addText(docs, 'doc', 0, { font: 'Helvetica', size: 10, lines })
  }
  // Whatever objects the page has go into one line, in page order, without bars.
  const ks = OPS.objects(docs, 'doc', 0).map(({ k }) => k)
  return OPS.screenText(docs, 'doc', 0, { lines: [{ ks, bars: [] }], align: 0 })
}

const CASES: [name: string, content: string, words: string, letters: string][] = [
  ['a standard font', 'BT /F1 10 Tf 20 250 Td (WAg) Tj ET', '', 'WAg'],
  ['an embedded subset', '', 'Łódź', 'Łódź']
]

for (const [name, content, words, letters] of CASES)
  test(`${name} has its own outlines and widths on the screen`, async () => {
    const { fonts } = await screenText(content, words)
    const shown = new Face(findFont, fonts[0].data)
    const real = new Face(findFont, findFont('LiberationSans-Regular.ttf')!)
    const measuresOf = (face: Face, char: string) => {
      const glyph = face.glyphOf(char)
      // Glyph 0 stands for a missing character. Two fonts that both lacked it could otherwise
      // agree on their measures.
      assert.notEqual(glyph, 0, char)
      const { left, right } = face.inkOf(glyph)
      // In ems, as the two fonts may divide the em differently.
      return [face.advanceOf(glyph), left, right].map(n => n / face.unitsPerEm)
    }
    for (const char of letters) {
      const [own, other] = [shown, real].map(face => measuresOf(face, char))
      for (const [i, value] of own.entries())
        assert.ok(Math.abs(value - other[i]) < 0.03, `${char}: ${own} for ${other}`)
    }
  })

test('the caret starts at the letter under the pointer, also in a stretched line', async () => {
  docs.open('doc', await drawnPdf({ content: 'BT /F1 10 Tf 30 Tw 20 250 Td (to be or) Tj ET' }))
  const [{ base }] = OPS.objects(docs, 'doc', 0)
  const source = { lines: [{ ks: [0], bars: [] }], align: 0 }
  // "be" begins behind "to", a space and the stretch.
  const places: [x: number, caret: number][] = [
    [0, 0],
    [20 + 8.3 + 32.8 + 1, 3],
    [20 + 8.3 + 32.8 + 6, 4],
    [400, 8]
  ]
  for (const [x, caret] of places) {
    const point = { x, y: base![1] - 3 }
    assert.equal(OPS.screenText(docs, 'doc', 0, source, point).caret, caret)
  }
})

test('letters that join come from a font of the computer, which has all their forms', async () => {
  const { fonts } = await screenText('', 'سلام 12')
  const glyphs = fonts.map(({ data }) => new Face(findFont, data).glyphOf('س'))
  // Glyph 0 in each font leaves the letter to the browser. The set also fails when there are no
  // fonts, for it would be empty; the digits give the page something to make one from.
  assert.deepEqual(new Set(glyphs), new Set([0]))
})

test('spaced letters and narrow spaces keep their widths', async () => {
  const { fonts, tracking } = await screenText('BT /F1 10 Tf 1 Tc -1 Tw 20 250 Td (to be or) Tj ET')
  // 1 Tc at size 10 is 0.1 em.
  assert.ok(Math.abs(tracking - 0.1) < 0.005, `${tracking}`)
  const face = new Face(findFont, fonts[0].data)
  // The space takes 2.78 + 1 - 1 = 2.78 on the page, or 0.278 em. Without the tracking, which the
  // browser adds again, 0.178 remains: 178 units, rounded to 18 tens.
  assert.equal(Math.round(face.advanceOf(face.glyphOf(' ')) / 10), 18)
})
