/*
 * Builds a one-page PDF in memory for each row of two tables and compares the text read from it
 * with the row's last entry. A row holds a label, text operators and the expected text, so a new
 * case needs no other code. The tests share one set of documents, which is closed after the last
 * of them.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { fileOf, stream } from '../../tests/raw-pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()
after(() => docs.closeAll())

/** Each word begins 1.6 points behind the one before it. */
const WORDS =
  '(it) Tj 6.6 0 Td (is) Tj 8.82 0 Td (an) Tj 12.72 0 Td (old) Tj 14.94 0 Td (new) Tj 19.94 0 Td'

/** Character spacing, or adjustments, part what stands in one text object. */
const LINES: [what: string, content: string, text: string][] = [
  ['cells with one figure each', '21 Tc (201) Tj', '2 0 1'],
  ['cells that are not equally wide', '21 Tc [(57) -500 (9)] TJ', '5 7 9'],
  ['marks in cells', '30 Tc (xxxx) Tj', 'x x x x'],
  ['short words', '(Staff) Tj 2.78 Tc 20.6 0 Td (aam) Tj 0 Tc 19.6 0 Td (uro) Tj', 'Staffa a muro'],
  ['lone figures in a line', '(days ) Tj 2.78 Tc (123) Tj', 'days 1 2 3'],
  ['a name that is drawn behind its figure', '100 0 Td [(12,50) 9000 (Cup)] TJ', '12,50 Cup'],
  ['a word that is set wide', '9 Tc (AGENDA) Tj', 'AGENDA'],
  ['a year that is set wide', '4 Tc (2026) Tj', '2026'],
  ['a word that is set wide within a line', '(It is ) Tj 3 Tc (vital,) Tj', 'It is vital,'],
  ['a blank that takes no room', '-2.7 Tw (Bar i) Tj', 'Bari'],
  ['an index', '(CO) Tj 14.5 -2 Td /F 7 Tf (2) Tj', 'CO2'],
  ['a blank before a capital', '-2.7 Tw (Bar I) Tj', 'Bar I']
]
/** Text objects beside each other, in level lines. */
const OBJECTS: typeof LINES = [
  ['narrow blanks, of which PDFium sees the last', `${WORDS} (mark) Tj`, 'it is an old new mark'],
  ['letters of two sizes', '/F 5 Tf (H) Tj 4.2 0 Td /F 10 Tf (ungary) Tj', 'Hungary'],
  ['a word that is set as wide', `${WORDS} 1.6 Tc (mark) Tj`, 'it is an old new mark'],
  [
    'a word of one letter an object behind a turned one',
    '0 1 -1 0 100 20 Tm (EC) Tj 1 0 0 1 98 30 Tm (A) Tj (d) Tj (E) Tj (S) Tj',
    'EC\nAdES'
  ]
]
// Rows of LINES run level and turned by a quarter, those of OBJECTS only level: 12 × 2 + 4 = 28
// tests. Rows are told apart by label, so one in LINES that took a label from OBJECTS would lose
// its turned run.
for (const [what, content, text] of [...LINES, ...OBJECTS])
  for (const turn of ['1 0 0 1 50 100', '0 1 -1 0 100 20'])
    if (turn[0] === '1' || !OBJECTS.some(([object]) => object === what))
      test(`${what}, ${turn[0] === '1' ? 'level' : 'on its side'}`, () => {
        // No widths are given, so the moves in the rows count on Helvetica's own: at 10 points
        // "it" takes 2.22 + 2.78 = 5, and a move of 6.6 leaves 1.6.
        const font = '/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>'
        const file = fileOf([
          '<</Type/Catalog/Pages 2 0 R>>',
          '<</Type/Pages/Count 1/Kids[3 0 R]>>',
          `<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 200]/Contents 4 0 R${font}>>`,
          stream(`BT /F 10 Tf ${turn} Tm ${content} ET`)
        ])
        docs.open('doc', file)
        assert.equal(OPS.pageText(docs, 'doc', 0).chars.join(''), text)
      })
