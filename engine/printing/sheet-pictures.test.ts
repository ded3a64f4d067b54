// What a sheet's picture shows of a page, and what it leaves out.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { inflateSync } from 'node:zlib'
import { readPng } from '../../common/png'
import { fileOf, stream } from '../../tests/raw-pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import type { PrintContent, Sheet } from './sheet-types'

const docs = await startDocuments()

/** Each fills one square inch of the page, from left to right. */
const CELLS = [
  'content',
  'print layer',
  'screen layer',
  'stamp',
  'screen stamp',
  'print stamp',
  'hidden stamp',
  'square',
  'field',
  'screen field'
]

/**
 * Every annotation takes object 5 as its appearance, a black unit square that is stretched to its
 * Rect. The place in CELLS sets the column: "stamp" is the fourth, so its Rect is [216 0 288 72].
 */
const annot = (cell: string, entries: string) => {
  const x = 72 * CELLS.indexOf(cell)
  return `<</Rect[${x} 0 ${x + 72} 72]/AP<</N 5 0 R>>${entries}>>`
}
const layer = (state: string) =>
  `<</Type/OCG/Name(${state})/Usage<</Print<</PrintState/${state}>>>>>>`
/**
 * Objects are numbered in list order, from 1. The default configuration turns layer 6 off and
 * leaves 7 on, the reverse of their print states, so following the screen's states would swap the
 * two cells. F 36 adds NoView to Print, and F 6 adds Hidden to it.
 */
const FILE = fileOf([
  '<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[8 0 R 9 0 R]>>/OCProperties<</OCGs[6 0 R 7 0 R]/D<</OFF[6 0 R]/AS[<</Event/Print/Category[/Print]/OCGs[6 0 R 7 0 R]>>]>>>>>>',
  '<</Type/Pages/Count 1/Kids[3 0 R]>>',
  `<</Type/Page/Parent 2 0 R/MediaBox[0 0 720 72]/Contents 4 0 R/Resources<</Properties<</P 6 0 R/S 7 0 R>>>>/Annots[8 0 R 9 0 R${[
    annot('stamp', '/Subtype/Stamp/F 4'),
    annot('screen stamp', '/Subtype/Stamp'),
    annot('print stamp', '/Subtype/Stamp/F 36'),
    annot('hidden stamp', '/Subtype/Stamp/F 6'),
    annot('square', '/Subtype/Square/F 4')
  ].join('')}]>>`,
  stream('1 0 0 rg 0 0 72 72 re f /OC/P BDC 72 0 72 72 re f EMC /OC/S BDC 144 0 72 72 re f EMC'),
  stream('0 0 1 1 re f', '/Subtype/Form/BBox[0 0 1 1]'),
  layer('ON'),
  layer('OFF'),
  annot('field', '/Subtype/Widget/FT/Tx/T(a)/F 4'),
  annot('screen field', '/Subtype/Widget/FT/Tx/T(b)/F 0')
])
docs.open('d', FILE)

const STRIP: Sheet = { w: 10, h: 1, places: [{ page: 0, x: 0, y: 0, w: 10, h: 1, rot: 0 }] }

// "all" comes last: the others must have left the document as it was.
const PRINTED: [PrintContent, string[]][] = [
  ['forms', ['field']],
  ['doc', ['content', 'print layer', 'field']],
  ['stamps', ['content', 'print layer', 'stamp', 'print stamp', 'field']],
  ['all', ['content', 'print layer', 'stamp', 'print stamp', 'square', 'field']]
]
for (const [what, cells] of PRINTED)
  test(`"${what}" prints ${cells.join(', ')}`, () => {
    const { data, w } = OPS.sheetPixels(docs, 'd', STRIP, { dpi: 10, what, color: true })
    // At 10 dpi a cell is 10 pixels wide, and this reads the green byte at its centre. Red and
    // black both have 0 there, white paper 255.
    const isInked = (cell: number) => data[4 * (5 * w + 10 * cell + 5) + 1] < 128
    assert.deepEqual(
      CELLS.filter((_, cell) => isInked(cell)),
      cells
    )
    // Drawing clears Print flags for a while; identical bytes show that they were put back.
    assert.deepEqual(docs.get('d').save(), FILE)
  })

test('a turned page in grey runs through all bands of a large sheet, inside its frame', async () => {
  // The sheet is 3600 pixels wide, so a band has 2500 rows, and the place, rows 300 to 3300,
  // crosses into the second.
  const place = { page: 0, x: 1, y: 1, w: 1, h: 10, rot: 90, frame: true } as const
  const look = { dpi: 300, what: 'all', color: false } as const
  const png = readPng(await OPS.sheetPng(docs, 'd', { w: 12, h: 12, places: [place] }, look))
  const rows = inflateSync(Buffer.concat(png.data))
  // A row is 3601 bytes, as its filter byte precedes the pixels.
  const gray = (x: number, y: number) => rows[Math.round(y * 300) * 3601 + 1 + Math.round(x * 300)]
  assert.deepEqual([png.w, png.components, rows.length], [3600, 1, 3601 * 3600])
  // Pure red has a luma of 54.
  assert.deepEqual(
    CELLS.map((_, cell) => gray(1.5, 1.5 + cell)),
    [54, 54, 255, 0, 255, 0, 255, 0, 0, 255]
  )
  // The last cell is blank, so the black at its left edge can only be the frame.
  assert.deepEqual([gray(1, 10.5), gray(1.5, 11), gray(0.9, 10.5)], [0, 0, 255])
})
