/*
 * Writes single lines with OPS.addText and checks the font, colour, place and order of the
 * resulting objects, then measures text without a page. The fonts registered at the top serve all
 * tests, while those that need a document open a new one under the id 'doc'.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { makePdf } from '../../tests/pdf'
import type { AddTextSpec } from '../content/content-types'
import { OPS } from '../ops'
import { findFont, startDocuments, untagged } from '../testing'

const docs = await startDocuments()
after(() => docs.closeAll())
const NOTO = findFont('NotoSans-Regular.ttf')!
OPS.registerFont(docs, 'Noto', NOTO)
// These 500 zero bytes are no font. Registering them must not throw, because the error is expected
// only when a line is set in them.
OPS.registerFont(docs, 'Broken', new Uint8Array(500))

const reopen = () => docs.open('doc', docs.get('doc').save())
const objects = () => OPS.objects(docs, 'doc', 0)

const FONTS: [string, string, Partial<AddTextSpec>, string][] = [
  ['a standard font', 'Times-Bold', {}, 'Times-Bold'],
  ['its embedded face', 'Times-Bold', { embed: true }, 'Tinos-Bold'],
  ['a registered font', 'Noto', {}, 'NotoSans-Regular']
]
for (const [name, font, spec, used] of FONTS)
  test(`a line is written in ${name}`, async () => {
    docs.open('doc', await makePdf([{}]))
    const lines = [{ text: 'Text', x: 50, y: 100 }]
    assert.equal(OPS.addText(docs, 'doc', 0, { font, size: 10, lines, ...spec }), 1)
    reopen()
    assert.deepEqual(
      objects().map(({ text, font, base }) => [text, untagged(font), base?.map(Math.round)]),
      [['Text', used, [50, 100]]]
    )
  })

test('lines have fonts and colours of their own, and lie in order under the page', async () => {
  docs.open('doc', await makePdf([{ text: ['Old'] }]))
  const lines = [
    { text: 'Жук', x: 50, y: 100, color: '#0f0' },
    { text: '', x: 50, y: 120 },
    { text: 'Two', x: 50, y: 140, font: 'Courier' },
    { text: 'No font', x: 50, y: 160, font: 'Missing' }
  ]
  const look = { font: 'Helvetica', size: 10, color: '#ff0000' }
  // Two of the four lines count: the empty one and the one in an unknown font lay out to no
  // stretches. The new objects go under "Old" but keep their own order, and the Cyrillic word gets
  // a face that has its letters.
  assert.equal(OPS.addText(docs, 'doc', 0, { ...look, lines, behind: true }), 2)
  reopen()
  assert.deepEqual(
    objects().map(({ text, font, color }) => [text, untagged(font), color]),
    [
      ['Жук', 'Arimo-Regular', '#00ff00'],
      ['Two', 'Courier', '#ff0000'],
      ['Old', 'Helvetica', '#000000']
    ]
  )
})

test('a font that is none changes nothing', async () => {
  docs.open('doc', await makePdf([{ text: ['Old'] }]))
  const lines = [{ text: 'New', x: 50, y: 100 }]
  const add = () => OPS.addText(docs, 'doc', 0, { font: 'Broken', size: 10, lines })
  assert.throws(add, { message: 'Vellumora could not use the font Broken.' })
  // The error must come before the page gains an object.
  assert.equal(objects().length, 1)
})

test('widths are measured without leaving a trace', async () => {
  docs.open('doc', await makePdf([{}]))
  const width = (font: string) => Math.round(OPS.measureText(docs, 'doc', font, 100, 'HHHH'))
  // Outlines are measured, not advances: four Courier glyphs advance 240 points at size 100, but
  // the blank at both ends doesn't count, which leaves 234. An unknown font yields no boxes and so
  // 0.
  assert.deepEqual([width('Courier'), width('Noto'), width('Missing')], [234, 277, 0])
  assert.throws(
    () => OPS.measureText(docs, 'none', 'Courier', 10, 'H'),
    /This document is not open/
  )
})
