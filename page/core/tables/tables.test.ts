/*
 * Checks CSV in both directions and the sheet inside a written workbook, mostly by pairs of input
 * and expected result that each become a test.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { strFromU8, unzipSync } from 'fflate'
import { parseCsv, toCsv } from './csv'
import { columnName, writeXlsx } from './xlsx-writer'

/**
 * An apostrophe disarms what a spreadsheet would take for a formula, even behind a semicolon,
 * which may separate cells too. Negative amounts stay without one.
 */
const CELLS: [string, string][] = [
  ['plain', 'plain'],
  ['a, "b"\nc', '"a, ""b""\nc"'],
  ['=HYPERLINK("x")', `"'=HYPERLINK(""x"")"`],
  [" -2+3+cmd|' /C calc'!A0", "' -2+3+cmd|' /C calc'!A0"],
  ['@SUM(A1)', "'@SUM(A1)"],
  ['see;=1+1', "see;'=1+1"],
  ['-12.5', '-12.5'],
  ['-980,50 €', '"-980,50 €"'],
  ['-5 EUR', '-5 EUR'],
  ['-A1 EUR', "'-A1 EUR"]
]

for (const [cell, written] of CELLS)
  test(`${JSON.stringify(cell)} in CSV`, () =>
    assert.equal(toCsv([['x', cell]]), `\ufeffx,${written}\r\n`))

test('a workbook keeps numbers as numbers, and what only looks like one as text', () => {
  // As numbers, "00123" and "3.10" would lose zeros, and sixteen digits are more than Excel keeps.
  // XML allows no \x01, so it is dropped.
  const row = ['-1.5', '00123', '3.10', '1234567890123456', '=1<2\x01']
  const sheet = strFromU8(unzipSync(writeXlsx([['7'], row]))['xl/worksheets/sheet1.xml']!)
  const all = (pattern: RegExp) => [...sheet.matchAll(pattern)].map(match => match[1])
  assert.deepEqual(all(/<v>(.*?)</g), ['-1.5'])
  assert.deepEqual(all(/preserve">(.*?)</g), ['7', '00123', '3.10', '1234567890123456', '=1&lt;2'])
  assert.deepEqual([25, 26, 701, 702].map(columnName), ['Z', 'AA', 'ZZ', 'AAA'])
})

/**
 * "/" parts the expected rows and "|" their cells, so no case may contain either. Rows of blanks
 * vanish.
 */
const READ: [text: string, rowsAndCells: string][] = [
  ['\ufeffa,b\r\n1,\r\n,\r\n\r\n', 'a|b/1|'],
  ['a;b,c;d\r1,5;2;3', 'a|b,c|d/1,5|2|3'],
  ['a,b\tc', 'a|b\tc'],
  ['"Name, first, last";Age\nx;1', 'Name, first, last|Age/x|1'],
  ['"say ""hi""\nthere"!,5" nail,""', 'say "hi"\nthere!|5" nail|'],
  ['a,"never closed\nb,c', 'a|never closed\nb,c']
]

for (const [text, rows] of READ)
  test(`reading ${JSON.stringify(text)}`, () =>
    assert.deepEqual(
      parseCsv(text),
      rows.split('/').map(row => row.split('|'))
    ))
