/*
 * Draws a paragraph and a small table into a PDF and searches it through OPS. A line break within
 * a table cell must not hide a word, while other line ends and cell borders must not join two
 * words.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { makePdf } from '../../tests/pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()

/** Two rows, cell by cell; the first has a cell with two lines. */
const CELLS: [text: string, x: number, y: number][] = [
  ['Petersen', 72, 500],
  ['jo.petersen@northern', 172, 500],
  ['office.com', 172, 489],
  ['04/11/1975', 272, 500],
  ['Smith', 72, 472],
  ['ann@example.org', 172, 472],
  ['12/03/1980', 272, 472]
]

test('a word that a narrow table cell breaks is found as it is typed', async () => {
  const text = ['Nobody came to', 'gether with the others in', 'formation']
  const file = await makePdf([{ text }], pdf => {
    for (const [text, x, y] of CELLS) pdf.getPage(0).drawText(text, { x, y, size: 9 })
  })
  OPS.open(docs, 'doc', file)
  const count = (query: string, flags = 0) => OPS.search(docs, 'doc', 0, query, flags).length
  // Twice, because the second time the page's text is known.
  for (const _ of [1, 2]) {
    // The typed capitals differ from the drawn text, and the one hit has a rectangle for each of
    // the cell's two lines.
    const [hit, another] = OPS.search(docs, 'doc', 0, 'Petersen@NorthernOffice.com')
    assert.deepEqual([hit?.rects.length, another], [2, undefined])
    assert.equal(count('jo.petersen@northernoffice.com', 2), 1)
    assert.equal(count('jo.petersen@northernoffice', 2), 1)
    assert.equal(count('jo.petersen@northernoff', 2), 0)
    // The parts of these meet only at the paragraph's line ends, between stacked cells or from one
    // row to the next.
    for (const word of ['together', 'information', 'PetersenSmith', '1975ann'])
      assert.equal(count(word), 0, word)
  }
})
