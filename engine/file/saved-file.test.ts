/*
 * Checks that `SavedFile` reads differently structured files, appends updates that can be opened
 * again, and rejects broken input. One document resaved in two ways and one assembled by hand go
 * through the same steps: a page object is found by its number, changed, written as an update and
 * reopened.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { PDFDocument } from '@cantoo/pdf-lib'
import { makePdf } from '../../tests/pdf'
import { startDocuments } from '../testing'
import { toBytes, toText } from './pdf-syntax'
import { SavedFile } from './saved-file'

const plain = await makePdf([{ text: ['First'] }, { text: ['Second'] }])
const resaved = async (options: Parameters<PDFDocument['save']>[0]) =>
  (await PDFDocument.load(plain)).save(options)

/** One page whose objects have generations, and a stream that states a wrong length. */
function handmade(): Uint8Array {
  // The stream holds 14 bytes but states 3, and the page tree has generation 3, which references
  // to it must repeat.
  const objects = [
    '1 0 obj\n<</Type/Catalog/Pages 2 3 R>>\nendobj\n',
    '2 3 obj\n<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 200 100]>>\nendobj\n',
    '3 0 obj\n<</Type/Page/Parent 2 3 R/Contents 4 0 R>>\nendobj\n',
    '4 0 obj\n<</Length 3>>\nstream\n0 0 50 50 re f\nendstream\nendobj\n'
  ]
  let file = '%PDF-1.4\n'
  const table = objects.map((object, i) => {
    // Taken before the object is added, so the first one is at 9, just after the header. The text
    // is all ASCII, so its length counts bytes.
    const at = String(file.length).padStart(10, '0')
    file += object
    return `${at} ${i === 1 ? '00003' : '00000'} n \n`
  })
  const start = file.length
  file += `xref\n0 5\n0000000000 65535 f \n${table.join('')}trailer\n<</Size 5/Root 1 0 R>>\n`
  return toBytes(`${file}startxref\n${start}\n%%EOF\n`)
}

const FILES: [string, Uint8Array][] = [
  ['with a cross-reference table', await resaved({ useObjectStreams: false })],
  ['with object streams', await resaved({ useObjectStreams: true })],
  ['with generations and a wrong length', handmade()]
]

for (const [name, bytes] of FILES)
  test(`changes a file ${name}`, async () => {
    const docs = await startDocuments()
    const { pageCount } = docs.open('doc', bytes)
    const file = new SavedFile(bytes)
    const num = docs.get('doc').page(0).objectNumber
    const page = file.object(num)!.value
    assert.ok(page instanceof Map)
    const turned = file
      .updatedWith(new Map([[num, { value: new Map(page).set('Rotate', '90') }]]))
      .whole()
    // The changed file can be changed in its turn.
    const { pages } = docs.open('doc', new SavedFile(turned).updatedWith(new Map()).whole())
    // The second update adds no objects, so the rotation is found only by following /Prev to the
    // first one.
    assert.deepEqual([pages.length, pages[0].rot], [pageCount, 1])
  })

test('reads all of a stream that states a wrong length', () => {
  assert.equal(toText(new SavedFile(handmade()).object(4)!.data!), '0 0 50 50 re f')
})

test('refuses what is no whole file', () => {
  assert.throws(() => new SavedFile(plain.subarray(0, plain.length - 30)))
  // Offset 12 lies inside the file, but neither a table nor a stream starts there.
  assert.throws(() => new SavedFile(toBytes('%PDF-1.4\nstartxref\n12\n%%EOF')))
})
