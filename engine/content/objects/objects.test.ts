import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { drawnPdf } from '../../../tests/drawn-page'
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

for (const [name, content, facts] of LISTED)
  test(`listing ${name}`, async () => {
    await open(content)
    const [object] = objects()
    for (const [key, value] of Object.entries(facts))
      assert.deepEqual(object[key as keyof PageObject], value, key)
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
