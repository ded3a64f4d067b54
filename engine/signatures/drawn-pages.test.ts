// The pages of two revisions, drawn side by side.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { fileOf, stream } from '../../tests/raw-pdf'
import { EditedFile } from '../file/edited-file'
import { NO_SECURITY } from '../file/file-writer'
import { toBytes } from '../file/pdf-syntax'
import { openDocument } from '../open-document'
import { withTempDoc } from '../temp-doc'
import { startDocuments } from '../testing'
import type { Difference } from './changes'
import { looksAsSigned, WrittenRevision } from './drawn-pages'

/**
 * One engine serves all the cases.
 */
const { engine } = await startDocuments()

const square = (colour: string) =>
  stream(`${colour} rg 0 0 9 9 re f`, '/Subtype/Form/BBox[0 0 9 9]')
/**
 * Its rectangle ends at 30, clear of the page's own square, which starts at 50, so neither hides
 * the other.
 */
const stamp = (look: number) => `<</Subtype/Stamp/F 4/Rect[0 0 30 30]/AP<</N ${look} 0 R>>>>`
/**
 * Objects are numbered from 1 in this order. Both pages share content 5, but just the first has an
 * annotation, stamp 6 with the look in 7. Stamp 8, with the look in 9, is on no page until a case
 * puts it there.
 */
const signed = fileOf([
  '<</Type/Catalog/Pages 2 0 R>>',
  '<</Type/Pages/Count 2/Kids[3 0 R 4 0 R]/MediaBox[0 0 90 90]>>',
  '<</Type/Page/Parent 2 0 R/Contents 5 0 R/Annots[6 0 R]>>',
  '<</Type/Page/Parent 2 0 R/Contents 5 0 R>>',
  stream('1 0 0 rg 50 50 20 20 re f'),
  stamp(7),
  square('0 0 1'),
  stamp(9),
  square('0 1 0')
])
/**
 * Takes the bytes as the engine writes them out again, so both revisions are compared in the same
 * form.
 */
const revision = (bytes: Uint8Array) =>
  withTempDoc(engine, bytes, '', docPtr => {
    const written = engine.write(docPtr, NO_SECURITY)
    return new WrittenRevision(new EditedFile(engine, written), written)
  })

/**
 * Names the second stamp by its object number, as a difference that is already known.
 */
const NOTED: Difference[] = [{ change: 'comments', annot: 8 }]
const twoStamps = '<</Type/Page/Parent 2 0 R/Contents 5 0 R/Annots[6 0 R 8 0 R]>>'
/** `drawn`: whether pages had to be drawn to find out. */
const CASES: [
  string,
  [num: number, value: string],
  Difference[],
  isSame: boolean,
  drawn: boolean
][] = [
  ['the same content', [5, stream('1 0 0 rg 50 50 20 20 re f')], [], true, false],
  ['the same content in other words', [5, stream('1 0 0 rg 50 50 20 20 re  f')], [], true, true],
  ['other content', [5, stream('1 0 0 rg 50 50 20 21 re f')], [], false, true],
  ['a reference to the content', [5, '9 0 R'], [], false, true],
  ['a reference to a signed stamp', [6, '8 0 R'], [], false, true],
  ['a stamp that is listed', [3, twoStamps], NOTED, true, false],
  ['a stamp that is not listed', [3, twoStamps], [], false, true],
  [
    'a stamp that is listed, and less of the page',
    [3, twoStamps.replace('/Contents 5 0 R', '')],
    NOTED,
    false,
    true
  ],
  [
    'a private entry',
    [3, '<</Type/Page/Parent 2 0 R/Contents 5 0 R/Annots[6 0 R]/PieceInfo<<>>>>'],
    [],
    true,
    false
  ]
]
for (const [name, [num, value], differences, isSame, drawn] of CASES)
  test(`${name}: ${isSame ? 'as signed' : 'not as signed'}`, () => {
    const file = new EditedFile(engine, signed)
    // Latin-1 gives one character for each byte, so the text's length is also a byte offset.
    const text = Buffer.from(file.finish()).toString('latin1')
    const { startxref } = /startxref\s+(?<startxref>\d+)\s+%%EOF\s*$/.exec(text)!.groups!
    const body = `${num} 0 obj\n${value}\nendobj\n`
    // A cross-reference entry has exactly 20 bytes. The new object starts where the signed text
    // ends: after 1200 bytes, the entry begins with 0000001200.
    const row = `${String(text.length).padStart(10, '0')} 00000 n \n`
    // Appends a revision that replaces a single object and leads back to the signed table through
    // Prev. With 1200 bytes of text and a body of 80, the new table starts at 1280.
    const now = toBytes(
      `${text}${body}xref\n${num} 1\n${row}trailer<</Size 10/Root 1 0 R/Prev ${startxref}>>\nstartxref\n${text.length + body.length}\n%%EOF\n`
    )
    const opened = [signed, now].map((bytes, i) => openDocument(engine, `${name} ${i}`, bytes))
    let isDrawn = false
    try {
      // The callback runs when the pages have to be drawn, so the flag shows whether the answer
      // was found without that.
      const found = looksAsSigned(revision(signed), revision(now), differences, () => {
        isDrawn = true
        return [opened[0], opened[1]]
      })
      assert.deepEqual([found, isDrawn], [isSame, drawn])
    } finally {
      // Both are closed even if the assertion fails, as the engine goes on to the next case.
      for (const doc of opened) doc.close()
    }
  })
