/*
 * Checks how new document properties get into an XMP packet, first on bare strings and then
 * through whole files. The string cases call changedXmp directly and compare its complete output.
 * The file cases build a PDF with a metadata stream, change its title through OPS, then save and
 * reopen it and read the packet back, so that they also cover compression and encryption.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { PDFName } from '@cantoo/pdf-lib'
import { makePdf } from '../../tests/pdf'
import { EditedFile } from '../file/edited-file'
import { toText } from '../file/pdf-syntax'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import type { DocMetadata } from '../types'
import { changedXmp } from './xmp'

/**
 * Each case has a packet, the new values and the packet expected. A null value removes its
 * property, while a key that is left out leaves it alone.
 */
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

for (const [packet, values, expected] of CHANGES)
  test(`${JSON.stringify(values)} changes ${packet.slice(0, 20)}`, () =>
    assert.equal(changedXmp(packet, values), expected))

const PACKET = '<rdf:RDF><r pdf:Producer="P" dc:title="Old"/></rdf:RDF>'

for (const isCompressed of [false, true])
  test(`a ${isCompressed ? 'compressed' : 'plain'} XMP stream is saved with its changes, also in a protected file`, async () => {
    const docs = await startDocuments()
    const file = await makePdf([{}], ({ context, catalog }) => {
      const entries = { Type: 'Metadata', Subtype: 'XML' }
      const stream = isCompressed
        ? context.flateStream(PACKET, entries)
        : context.stream(PACKET, entries)
      catalog.set(PDFName.of('Metadata'), context.register(stream))
    })
    // Saved without security, so that the stream can be decoded here without a password, whatever
    // protection the open document has.
    const packet = () => {
      const saved = new EditedFile(docs.engine, docs.get('a').save({ removeSecurity: true }))
      return toText(saved.decoded(saved.stream(saved.catalog.get('Metadata'))!))
    }
    docs.open('a', file)
    // Saving and reopening without a change must not touch the packet.
    docs.open('a', docs.get('a').save())
    assert.equal(packet(), PACKET)
    OPS.encrypt(docs, 'a', '', 'own', -1)
    OPS.setMetadata(docs, 'a', { title: 'New' })
    // The user password is empty, so the protected file opens without one; below it is opened with
    // the owner's.
    docs.open('a', docs.get('a').save())
    assert.equal(packet(), PACKET.replace('Old', 'New'))
    docs.open('a', docs.get('a').save(), 'own')
    assert.equal(packet(), PACKET.replace('Old', 'New'))
  })
