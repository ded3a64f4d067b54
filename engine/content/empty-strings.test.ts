import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { fileOf, stream } from '../../tests/raw-pdf'
import { lossOf } from '../file/saving'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()
after(() => docs.closeAll())

const pageOf = (gap: string, form = '') =>
  fileOf([
    `<</Type/Catalog/Pages 2 0 R${form}>>`,
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]/Contents 4 0 R/Resources<</Font<</A 5 0 R>>>>>>',
    stream(`BT /A 10 Tf 72 700 Td (one) Tj ${gap} TJ (two) Tj ET`),
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>'
  ])

/** Not every signer sets /SigFlags. */
const SIGNED = '/AcroForm<</Fields[<</FT/Sig/T(a)/V<</ByteRange[0 9 10 9]/Contents<30>>>>>]>>'

test('text behind an empty string stands where all programs show it', () => {
  const placeOf = (gap: string, form?: string) => {
    docs.open('doc', pageOf(gap, form))
    return OPS.search(docs, 'doc', 0, 'two')[0].rects[0].x.toFixed(2)
  }
  const place = placeOf('[-500 ( ) -2000]')
  assert.equal(placeOf('[<> -500 ( ) -2000]'), place)
  // What leads nowhere is no loss of a file that came without damage.
  docs.open('doc', pageOf('[<> -500 ( ) -2000]', '/Outlines 99 0 R'))
  assert.equal(lossOf(docs.get('doc')), null)
  // The file stays as it came, and a signature covers its bytes.
  const file = pageOf('[<> -500 ( ) -2000]')
  docs.open('doc', file)
  assert.deepEqual(docs.get('doc').save(), file)
  assert.notEqual(placeOf('[<> -500 ( ) -2000]', SIGNED), place)
})

test('where the next text has a place of its own, the file is opened as it is', () => {
  // Report generators write this in each line. Changing all pages would delay the first one.
  docs.open('doc', pageOf('[(a) -500 ()] TJ /A 9 Tf 1 0 0 1 200 700 Tm [(b)]'))
  assert.equal(docs.get('doc').origin.repair, undefined)
})
