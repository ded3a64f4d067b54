/*
 * Feeds `parseXlsx` small packages zipped from handwritten XML, each with one filled row to
 * compare, and at last a table that `writeXlsx` has made.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { strToU8, zipSync } from 'fflate'
import { parseXlsx } from './xlsx-reader'
import { writeXlsx } from './xlsx-writer'

const FORMATS = ['dd\\.mm\\.yyyy;@', '00000', '0.00&quot; days&quot;;[Red]0']
/**
 * A cell's `s` is an index into this list, and ids from 164 on lead to `FORMATS`: s="6" is 165,
 * hence "00000", and 123 reads "00123".
 */
const STYLES = [0, 14, 164, 22, 20, 9, 165, 166]

function workbook(cells: string, properties = ''): Uint8Array {
  // The sheet listed first has the id "b", which leads to own.xml by an absolute path. The other
  // one has no file, so following the wrong id finds no cells.
  const parts = {
    'xl/workbook.xml': `<workbook><workbookPr ${properties}/><sheets><sheet r:id="b"/><sheet r:id="a"/></sheets></workbook>`,
    'xl/_rels/workbook.xml.rels':
      '<Relationships><Relationship Id="a" Target="worksheets/sheet1.xml"/><Relationship Target="/xl/own.xml" Id="b"/></Relationships>',
    'xl/sharedStrings.xml':
      '<sst><si><r><t>A &amp;lt; </t></r><r><t>B_x000A_</t></r><rPh><t>hint</t></rPh></si></sst>',
    'xl/styles.xml': `<styleSheet><numFmts>${FORMATS.map((code, i) => `<numFmt numFmtId="${164 + i}" formatCode="${code}"/>`).join('')}</numFmts><cellXfs>${STYLES.map(id => `<xf numFmtId="${id}"/>`).join('')}</cellXfs></styleSheet>`,
    'xl/own.xml': `<x:worksheet><x:sheetData><x:row/><x:row>${cells}</x:row></x:sheetData></x:worksheet>`
  }
  return zipSync(
    Object.fromEntries(Object.entries(parts).map(([path, xml]) => [path, strToU8(xml)]))
  )
}

/**
 * A cell without `r` follows the one before it, so "C2" leaves two blanks in front. Dates counted
 * from 1904 are 1462 days behind: 43894 there is 45356 here.
 */
const CELLS: [xml: string, row: string[], properties?: string][] = [
  ['<c t="s"><v>0</v></c>', ['A &lt; B\n']],
  ['<c r="C2"><f>1+1</f><v>2</v></c><c/><c><v>3</v></c>', ['', '', '2', '', '3']],
  ['<c><v>0.30000000000000004</v></c><c r="ZZZZZZZZZ2"><v>1</v></c>', ['0.3']],
  ['<c s="1"><v>45356</v></c><c s="2"><v>45356.9</v></c>', ['2024-03-05', '2024-03-05']],
  ['<c s="1"><v>43894</v></c>', ['2024-03-05'], 'date1904="1"'],
  ['<c s="3"><v>45356.6041666666</v></c><c s="4"><v>0.75</v></c>', ['2024-03-05 14:30', '18:00']],
  ['<c s="5"><v>0.07</v></c><c s="6"><v>123</v></c><c s="7"><v>4</v></c>', ['7%', '00123', '4']]
]

for (const [xml, row, properties] of CELLS)
  test(`the cells ${xml}`, () => assert.deepEqual(parseXlsx(workbook(xml, properties)), [row]))

test('a written workbook reads back', () => {
  // Outer blanks, angle brackets, an empty head and leading zeros must all survive the round trip.
  const table = [
    ['Name', '', 'Zip'],
    [' <Zoë> ', '-1.5', '00123']
  ]
  assert.deepEqual(parseXlsx(writeXlsx(table)), table)
})
