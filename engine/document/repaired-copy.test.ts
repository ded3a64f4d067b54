// Repaired copies, judged by a program that reports every flaw.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { zlibSync } from 'fflate'
import { judge, needs } from '../../tests/judges'
import { fileOf, stream } from '../../tests/raw-pdf'
import { toBytes, toText } from '../file/pdf-syntax'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()

function pdfWith(contents: string): Uint8Array {
  return fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Count 1/Kids[3 0 R]>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>>>',
    contents,
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>'
  ])
}

/**
 * The number is the height of the baseline, counted from the bottom of the page.
 */
const line = (words: string, at: number) => `BT /F 12 Tf 20 ${at} Td (${words}) Tj ET\n`
const CONTENT = line('First', 150) + line('Second', 100)
/**
 * Level 0 stores the text as it is behind 7 bytes of headers, so a cut falls at a known place. The
 * first 60 characters hold 53 of the text: the whole first line, which has 36, and the second up
 * to its height, before any of its words.
 */
const packed = toText(zlibSync(toBytes(CONTENT), { level: 0 }))
const whole = toText(pdfWith(stream(CONTENT)))
/**
 * Takes data that is packed already: the filter entry only tells a reader how to unpack it.
 */
const deflated = (data: string) => stream(data, '/Filter/FlateDecode')

/** Each file's own damage, and what is still to be read. */
const DAMAGED: [damage: string, file: Uint8Array, words: string][] = [
  ['a wrong checksum', pdfWith(deflated(`${packed.slice(0, -4)}abcd`)), 'First Second'],
  ['data that breaks off', pdfWith(deflated(packed.slice(0, 60))), 'First'],
  [
    'stray delimiters and an open string',
    pdfWith(
      stream(`${line('First', 150)}) ] q >> 5 (x) Tj [ (a) ) ] TJ Q ${line('Second', 100)}(end`)
    ),
    'First Second'
  ],
  [
    'wrong offsets and lengths',
    toBytes(
      toText(pdfWith(stream(CONTENT)))
        .replace(/\/Length \d+/, '/Length 7')
        .replace('%PDF-1.7\n', '%PDF-1.7\n%%\n')
    ),
    'First Second'
  ],
  ['no trailer', toBytes(whole.slice(0, whole.indexOf('xref'))), 'First Second'],
  [
    'a page tree that goes in circles',
    toBytes(whole.replace('/Count 1/Kids[3 0 R]', '/Count 9/Kids[3 0 R 2 0 R]')),
    'First Second'
  ]
]
for (const [damage, file, words] of DAMAGED)
  test(`${damage}: the copy is sound and says "${words}"`, needs('qpdf', 'pdftotext'), async () => {
    docs.open('a', file)
    const copy = await OPS.repairedCopy(docs, 'a')
    assert.match(judge('qpdf', '--check', copy), /No syntax or stream encoding errors/)
    assert.equal(judge('pdftotext', copy, '-').trim().replace(/\s+/g, ' '), words)
    // Making the copy must leave the open document alone: as nothing in it was changed, it is
    // still saved byte for byte as it came, damage included.
    assert.deepEqual(docs.get('a').save(), file)
  })

test('a protected document keeps its password', needs('qpdf'), async () => {
  docs.open('a', pdfWith(stream(CONTENT)))
  OPS.encrypt(docs, 'a', 'user', 'owner', 0)
  const copy = await OPS.repairedCopy(docs, 'a')
  // The user password has to open the copy, and qpdf prints the revision of the encryption only
  // for a file that is still encrypted.
  assert.match(judge('qpdf', '--password=user', '--check', copy), /R = 6/)
})
