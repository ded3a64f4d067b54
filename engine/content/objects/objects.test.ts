import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { drawnPdf } from '../../../tests/drawn-page'
import { fileOf, stream } from '../../../tests/raw-pdf'
import { OPS } from '../../ops'
import { startDocuments } from '../../testing'
import type { PageObject } from '../content-types'

const docs = await startDocuments()
after(() => docs.closeAll())

const open = async (content: string, rotate = 0) =>
  docs.open('doc', await drawnPdf({ content, rotate }))
const objects = () => OPS.objects(docs, 'doc', 0)
const text = (operators: string) => `BT /F1 10 Tf ${operators} ET`

const LISTED: [string, string, Partial<PageObject>][] = [
  ['ends its text with its last letter', text('(ab  ) Tj'), { text: 'ab', font: 'Helvetica' }],
  ['tells stretched text', text('2 0 0 1 30 40 Tm (a) Tj'), { size: 10, sx: 2, base: [30, 260] }],
  ['tells text that runs upwards', text('0 1 -1 0 30 40 Tm (a) Tj'), { size: 10, angle: -90 }],
  ['tells invisible text', text('3 Tr (a) Tj'), { mode: 3 }],
  [
    'tells how opaque text is',
    `/Half gs ${text('1 0 0 rg (a) Tj')}`,
    { color: '#ff0000', opacity: 128 / 255 }
  ],
  [
    'tells how a path is painted',
    '1 0 0 RG 3 w 0 0 9 9 re S',
    { stroke: '#ff0000', strokeW: 3, filled: false, stroked: true }
  ],
  ['tells the size of an image', '9 0 0 9 0 0 cm /Photo Do', { type: 3, px: [1, 1] }]
]

test('the shadow of a letter says the same as the letter, unless both are drawn, and edited, as one', async () => {
  const shadow = text('30.5 39.5 Td (a) Tj')
  const letter = text('30 40 Td (a) Tj')
  const next = text('60 40 Td (b) Tj')
  const textsOf = async (...drawn: string[]) => {
    await open(drawn.join(' '))
    return objects().map(object => object.text)
  }
  assert.deepEqual(await textsOf(shadow, next, letter), ['a', 'b', 'a'])
  assert.deepEqual(await textsOf(shadow, letter, next), ['a', '', 'b'])
  assert.deepEqual(await textsOf(shadow, '30 38 5 1 re f', letter), ['a', undefined, ''])
})

for (const [name, content, facts] of LISTED)
  test(`listing ${name}`, async () => {
    await open(content)
    const [object] = objects()
    for (const [key, value] of Object.entries(facts))
      assert.deepEqual(object[key as keyof PageObject], value, key)
  })

const WEIGHTS: [name: string, stem: number, bold: boolean][] = [
  ['TimesNewRomanPSMT', 141, false],
  ['AAAAAA+Helvetica-Light', 141, false],
  ['AAAAAA+Liberation-Serif', 141, false],
  ['Helvetica-Bold', 80, true],
  ['AAAAAA+F1', 141, true]
]

// Ghostscript, for one, guesses the stems of many a regular font too wide.
for (const [name, stem, bold] of WEIGHTS)
  test(`${name} with stems of ${stem} is ${bold ? 'bold' : 'not bold'}`, async () => {
    const file = fileOf([
      '<</Type/Catalog/Pages 2 0 R>>',
      '<</Type/Pages/Kids[3 0 R]/Count 1>>',
      '<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Contents 4 0 R/Resources<</Font<</F1 5 0 R>>>>>>',
      stream(text('(a) Tj')),
      `<</Type/Font/Subtype/TrueType/BaseFont/${name}/FontDescriptor 6 0 R>>`,
      `<</Type/FontDescriptor/FontName/${name}/Flags 32/StemV ${stem}>>`
    ])
    await docs.open('doc', file)
    assert.equal(objects()[0].bold, bold)
  })

test('text of a turned page has its direction as displayed', async () => {
  await open(text('10 20 Td (a) Tj'), 90)
  assert.deepEqual([objects()[0].angle, objects()[0].base], [90, [20, 10]])
})

test('marks tell what the program knows of them', async () => {
  const entries = '/Subtype /Header /TCVellumora (Head) /TCSpec (settings)'.replace(
    '/Header',
    '(Header)'
  )
  await open(
    `/Artifact <<${entries}>> BDC 0 0 9 9 re f EMC /Span <<${entries}>> BDC 0 0 9 9 re f EMC 0 0 9 9 re f`
  )
  assert.deepEqual(
    objects().map(({ marks }) => marks),
    [
      [{ name: 'Artifact', sub: 'Header', tc: 'Head', spec: 'settings' }],
      [{ name: 'Span', sub: 'Header', tc: 'Head' }],
      undefined
    ]
  )
})

test('a page that is not there lists nothing', async () => {
  await open('')
  assert.deepEqual([objects(), OPS.objects(docs, 'doc', 5)], [[], []])
  assert.throws(() => OPS.objects(docs, 'none', 0), { message: 'This document is not open.' })
})
