import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { makePdf } from '../../tests/pdf'
import type { AddTextSpec } from '../content/content-types'
import { OPS } from '../ops'
import { findFont, openHost } from '../testing'
import { readCmap } from './cmap-table'

const host = await openHost()
after(() => host.closeAll())
const NOTO = findFont('NotoSans-Regular.ttf')!
OPS.registerFont(host, 'Noto', NOTO)
OPS.registerFont(host, 'Hebrew', findFont('NotoSansHebrew-Regular.ttf')!)
OPS.registerFont(host, 'Broken', new Uint8Array(500))

const reopen = () => host.open('doc', host.save('doc'))
const objects = () => OPS.objects(host, 'doc', 0)

const FONTS: [string, string, Partial<AddTextSpec>, string][] = [
  ['a standard font', 'Times-Bold', {}, 'Times-Bold'],
  ['its registered face', 'Times-Bold', { stdFaces: { 'Times-Bold': 'Noto' } }, 'NotoSans-Regular'],
  ['itself when the face is missing', 'Courier', { stdFaces: { Courier: 'None' } }, 'Courier'],
  ['a registered font', 'Noto', {}, 'NotoSans-Regular']
]
for (const [name, font, spec, used] of FONTS)
  test(`a line is written in ${name}`, async () => {
    host.open('doc', await makePdf([{}]))
    const lines = [{ text: 'Text', x: 50, y: 100 }]
    assert.equal(OPS.addText(host, 'doc', 0, { font, size: 10, lines, ...spec }), 1)
    reopen()
    assert.deepEqual(
      objects().map(({ text, font, base }) => [text, font, base?.map(Math.round)]),
      [['Text', used, [50, 100]]]
    )
  })

test('lines have fonts and colours of their own, and lie in order under the page', async () => {
  host.open('doc', await makePdf([{ text: ['Old'] }]))
  const lines = [
    { text: 'Жук', x: 50, y: 100, color: '#0f0' },
    { text: '', x: 50, y: 120 },
    { text: 'Two', x: 50, y: 140, font: 'Courier' },
    { text: 'No font', x: 50, y: 160, font: 'Missing' }
  ]
  const look = { font: 'Helvetica', size: 10, color: '#ff0000', fallback: 'Noto' }
  assert.equal(OPS.addText(host, 'doc', 0, { ...look, lines, behind: true }), 2)
  reopen()
  assert.deepEqual(
    objects().map(({ text, font, color }) => [text, font, color]),
    [
      ['Жук', 'NotoSans-Regular', '#00ff00'],
      ['Two', 'Courier', '#ff0000'],
      ['Old', 'Helvetica', '#000000']
    ]
  )
})

test('a font that is none changes nothing', async () => {
  host.open('doc', await makePdf([{ text: ['Old'] }]))
  const lines = [{ text: 'New', x: 50, y: 100 }]
  const add = () => OPS.addText(host, 'doc', 0, { font: 'Broken', size: 10, lines })
  assert.throws(add, { message: 'Vellumora could not use the font Broken.' })
  assert.equal(objects().length, 1)
})

const SHAPED: [string, string][] = [
  ['xyz', 'abc'],
  ['ab c', 'x y'],
  // Set from the left, read from the right.
  ['שלום עולם', 'םלוע םולש']
]
for (const [text, drawn] of SHAPED)
  test(`glyphs drawn for "${text}" read as that, once`, async () => {
    host.open('doc', await makePdf([{}]))
    const font = /[a-z]/.test(text) ? 'Noto' : 'Hebrew'
    const characters = readCmap(host.fontData.get(font)!)!
    const glyphs = Array.from(drawn, char => characters.get(char.charCodeAt(0))!)
    let x = 50
    const xs = Array.from(drawn, char => {
      const start = x
      x += OPS.measureText(host, 'doc', font, 10, char) || 3
      return start
    })
    const run = { font, glyphs, xs, ys: glyphs.map(() => 100) }
    const missing = { ...run, font: 'Missing' }
    const spec = { runs: [missing, run], size: 10, text, mark: { sub: 'Header' } }
    assert.equal(OPS.placeGlyphs(host, 'doc', 0, spec), glyphs.length)
    reopen()
    assert.equal(OPS.extractText(host, 'doc', [0])[0].trim(), text)
    assert.deepEqual(
      objects().map(({ base }) => Math.round(base![0])),
      xs.map(Math.round)
    )
  })

test('widths are measured without leaving a trace', async () => {
  host.open('doc', await makePdf([{}]))
  const width = (font: string) => Math.round(OPS.measureText(host, 'doc', font, 100, 'HHHH'))
  assert.deepEqual([width('Courier'), width('Noto'), width('Missing')], [234, 277, 0])
  assert.throws(
    () => OPS.measureText(host, 'none', 'Courier', 10, 'H'),
    /This document is not open/
  )
})
