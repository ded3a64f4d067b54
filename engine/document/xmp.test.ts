import assert from 'node:assert/strict'
import { test } from 'node:test'
import { PDFName } from '@cantoo/pdf-lib'
import { makePdf } from '../../tests/pdf'
import { EditedFile } from '../file/edited-file'
import { toText } from '../file/pdf-syntax'
import { OPS } from '../ops'
import { openHost } from '../testing'
import type { DocMetadata } from '../types'
import { changedXmp } from './xmp'

const CHANGES: [string, Partial<DocMetadata>, string][] = [
  [
    '<dc:title>\n<rdf:Alt><rdf:li xml:lang="x-default">Old</rdf:li></rdf:Alt>\n</dc:title>',
    { title: 'A & B' },
    '<dc:title><rdf:Alt><rdf:li xml:lang="x-default">A &amp; B</rdf:li></rdf:Alt></dc:title>'
  ],
  [
    '<r pdf:Keywords="a, b" xap:CreatorTool=\'X\'/>',
    { keywords: 'c', creator: null },
    '<r pdf:Keywords="c"/>'
  ],
  ['<dc:subject><rdf:li>a</rdf:li></dc:subject><dc:format/>', { keywords: 'c' }, '<dc:format/>'],
  // What isn't there, or isn't changed, stays so.
  [
    '<pdf:Producer>P</pdf:Producer>',
    { title: 'New', author: 'Ann' },
    '<pdf:Producer>P</pdf:Producer>'
  ]
]

for (const [record, values, expected] of CHANGES)
  test(`${JSON.stringify(values)} changes ${record.slice(0, 20)}`, () =>
    assert.equal(changedXmp(record, values), expected))

const RECORD = '<rdf:RDF><r pdf:Producer="P" dc:title="Old"/></rdf:RDF>'

for (const isPacked of [false, true])
  test(`a ${isPacked ? 'packed' : 'plain'} record is saved with its changes, also in a protected file`, async () => {
    const host = await openHost()
    const file = await makePdf([{}], ({ context, catalog }) => {
      const entries = { Type: 'Metadata', Subtype: 'XML' }
      const stream = isPacked
        ? context.flateStream(RECORD, entries)
        : context.stream(RECORD, entries)
      catalog.set(PDFName.of('Metadata'), context.register(stream))
    })
    const record = () => {
      const saved = new EditedFile(host, host.save('a', { removeSecurity: true }))
      return toText(saved.decoded(saved.stream(saved.catalog.get('Metadata'))!))
    }
    host.open('a', file)
    host.open('a', host.save('a'))
    assert.equal(record(), RECORD)
    OPS.encrypt(host, 'a', '', 'own', -1)
    OPS.setMetadata(host, 'a', { title: 'New' })
    host.open('a', host.save('a'))
    assert.equal(record(), RECORD.replace('Old', 'New'))
    host.open('a', host.save('a'), 'own')
    assert.equal(record(), RECORD.replace('Old', 'New'))
  })
