/*
 * Sends XMP metadata through a PDFium save and back, and checks that an engine whose literal
 * differs doesn't start.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { test } from 'node:test'
import { PDFName } from '@cantoo/pdf-lib'
import { makePdf } from '../../tests/pdf'
import { OPS } from '../ops'
import { PdfEngine } from '../pdf-engine'
import { startDocuments, WASM } from '../testing'

const PACKET = '<rdf:RDF><r dc:title="Old"/></rdf:RDF>'

// Of the four cases, only a plain stream in an open file is saved with the literal unaltered.
for (const isCompressed of [false, true])
  for (const isProtected of [false, true])
    test(`PDFium keeps ${isCompressed ? 'compressed' : 'plain'} XMP metadata in a${isProtected ? ' protected' : 'n open'} file`, async () => {
      const docs = await startDocuments()
      const file = await makePdf([{}], ({ context, catalog }) => {
        const entries = { Type: 'Metadata', Subtype: 'XML' }
        const stream = isCompressed
          ? context.flateStream(PACKET, entries)
          : context.stream(PACKET, entries)
        catalog.set(PDFName.of('Metadata'), context.register(stream))
      })
      docs.open('a', file)
      if (isProtected) OPS.encrypt(docs, 'a', '', 'own', -1)
      // Written and opened again, so that the packet read below has been through a save.
      docs.open('a', docs.engine.write(docs.get('a').docPtr))
      assert.equal(OPS.extras(docs, 'a').xmp, PACKET)
      docs.closeAll()
    })

test('another build of PDFium is refused', async () => {
  const wasm = readFileSync(WASM)
  // The match begins at the zero byte, so one further is the X, which becomes Y. The module still
  // compiles, and the check of the literal rejects it.
  wasm[wasm.indexOf('\0XML\0') + 1]++
  await assert.rejects(
    PdfEngine.create(new WebAssembly.Module(wasm), () => null),
    /not the build/
  )
})
