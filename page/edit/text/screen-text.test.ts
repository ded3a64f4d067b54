// The fonts in which the open editor shows a block's text, from the page through to the real engine.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { findFont } from '../../../engine/testing'
import { Face } from '../../../engine/text/opentype/face'
import { drawnPdf } from '../../../tests/drawn-page'
import { startPage } from '../../../tests/page'
import '../../core/app'
import { Doc } from '../../core/document/doc'
import { pageBlocks } from '../blocks/blocks'
import '../fonts/prepare'
import { setBlockText, sourceOf } from './set-text'

const { bridge } = startPage()
bridge.fonts = async () => []
bridge.fontsCovering = async () => []

async function screenText(content: string, words?: string) {
  const doc = new Doc()
  await doc.open(await drawnPdf({ content }))
  const firstBlock = async () => (await pageBlocks(doc, 0)).blocks[0]
  if (words) {
    const block = await firstBlock()
    await doc.change('Edit text', () => setBlockText(doc, 0, block, words), [0])
    await doc.open(await doc.saveBytes())
    doc.invalidate('all')
  }
  const source = await sourceOf(doc, 0, await firstBlock())
  return doc.engine.call('screenText', doc.id, 0, source)
}

const CASES: [name: string, words: string | undefined, letters: string][] = [
  ['a standard font', undefined, 'WAg'],
  ['an embedded subset', 'Łódź', 'Łódź']
]

for (const [name, words, letters] of CASES)
  test(`${name} has its own outlines and widths on the screen`, async () => {
    const { fonts } = await screenText('BT /F1 10 Tf 20 250 Td (WAg) Tj ET', words)
    const shown = new Face(findFont, fonts[0].data)
    const real = new Face(findFont, findFont('LiberationSans-Regular.ttf')!)
    const measuresOf = (face: Face, char: string) => {
      const glyph = face.glyphOf(char)
      assert.notEqual(glyph, 0, char)
      const { left, right } = face.inkOf(glyph)
      return [face.advanceOf(glyph), left, right].map(n => n / face.unitsPerEm)
    }
    for (const char of letters) {
      const [own, other] = [shown, real].map(face => measuresOf(face, char))
      for (const [i, value] of own.entries())
        assert.ok(Math.abs(value - other[i]) < 0.03, `${char}: ${own} for ${other}`)
    }
  })

test('letters that join come from a font of the computer, which has all their forms', async () => {
  const { fonts } = await screenText('BT /F1 10 Tf 20 250 Td (WAg) Tj ET', 'سلام 12')
  const glyphs = fonts.map(({ data }) => new Face(findFont, data).glyphOf('س'))
  assert.deepEqual(new Set(glyphs), new Set([0]))
})

test('spaced letters and narrow spaces keep their widths', async () => {
  const { fonts, tracking } = await screenText('BT /F1 10 Tf 1 Tc -1 Tw 20 250 Td (to be or) Tj ET')
  assert.ok(Math.abs(tracking - 0.1) < 0.005, `${tracking}`)
  const face = new Face(findFont, fonts[0].data)
  assert.equal(Math.round(face.advanceOf(face.glyphOf(' ')) / 10), 18)
})
