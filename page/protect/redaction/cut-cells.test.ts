// Spreadsheets print a text that is too long for its cell as a whole, and cut it off at the cell's edge by a clipping
// path. The hidden rest lies under the next cell.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { fileOf, stream } from '../../../tests/raw-pdf'
import { textOf } from '../../core/document/text-geometry'
import { openFile } from '../testing'
import { applyChosen, redactionMarks } from './applying'
import { findForRedaction } from './finding'
import { markFound } from './marking'
import { type RedactList, searchOf } from './patterns'

/**
 * Name, e-mail and phone of three people; `CASES` picks the last two by their place in the row. At
 * size 10 the long names and the addresses are wider than their cells, while "Ng" fits.
 */
const ROWS = [
  ['Bergmann-Hargreaves', 'ines.bergmann@northern-office.example', '(212) 555-0147'],
  ['Ng', 'al.ng@harbour.example', '(212) 555-0139'],
  ['Castellanos-Whitfield', 'castellanos@northern-office.example', '(212) 555-0121']
]
/**
 * The columns follow each other without a gap, so whatever runs over a width of 60 lies under the
 * next cell.
 */
const [LEFT, WIDTH, HEIGHT] = [50, 60, 14]

/** `isTurned`: the sheet lies across its page, as broad ones do. */
function sheetOf(rows: string[][], isTurned: boolean): Uint8Array {
  // Each cell has its own q and Q. Without them the clipping paths would add up, and nothing after
  // the first cell would show.
  const cells = rows.flatMap((row, i) =>
    row.map((text, k) => {
      // The second row's phone cell, with k = 2 and i = 1, starts at x = 170 and y = 486.
      const [x, y] = [LEFT + WIDTH * k, 500 - HEIGHT * i]
      // Round brackets delimit a PDF string, so those of "(212)" are escaped.
      const shown = `(${text.replace(/[()]/g, '\\$&')}) Tj`
      // A turned cell swaps its sides: the first one, at 50 and 500, becomes a box at 100 and 50
      // that is 14 wide and 60 high. The text matrix makes the letters run up the page, with the
      // baseline at 110, and /Rotate 90 sets them upright again for the reader.
      return isTurned
        ? `q ${600 - y} ${x} ${HEIGHT} ${WIDTH} re W* n BT /F 10 Tf 0 1 -1 0 ${610 - y} ${x + 2} Tm ${shown} ET Q`
        : `q ${x} ${y} ${WIDTH} ${HEIGHT} re W* n BT /F 10 Tf ${x + 2} ${y + 4} Td ${shown} ET Q`
    })
  )
  return pageOf(cells, isTurned ? '/Rotate 90' : '')
}

/**
 * The objects refer to each other by number, so their order counts: the page is 3, its content 4
 * and the font 5.
 */
const pageOf = (content: string[], entries = '') =>
  fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    `<</Type/Page/Parent 2 0 R/MediaBox[0 0 600 600]/Contents 4 0 R${entries}/Resources<</Font<</F 5 0 R>>>>>>`,
    stream(content.join('\n')),
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>'
  ])

const job = { signal: new AbortController().signal, step() {} }

/**
 * What is searched for, and the texts of `ROWS` that have to go with it.
 */
const CASES: [list: Partial<RedactList>, gone: string[]][] = [
  [{ pats: ['email'] }, ROWS.map(row => row[1]!)],
  [{ pats: ['phone'] }, ROWS.map(row => row[2]!)],
  [{ words: 'Castellanos-Whitfield' }, ['Castellanos-Whitfield']]
]

for (const isTurned of [false, true])
  for (const [list, gone] of CASES)
    test(`cut off cells: ${gone[0]}${isTurned ? ' across the page' : ''}`, async () => {
      const doc = (await openFile(sheetOf(ROWS, isTurned)))!
      const all = { words: '', pats: [], custom: '', ...list }
      const search = searchOf(all, { wholeWords: true, matchCase: false })!
      const { found } = await findForRedaction(doc, search, job)
      // One range for each secret, although its end is hidden: three for the addresses, one for
      // the typed name.
      assert.equal(found[0]!.ranges.length, gone.length)
      await markFound(doc, found, job)
      // The marks are read back from the document, so this has to come after `markFound`.
      await applyChosen(doc, await redactionMarks(doc), [], null, job)
      // PDFium reads what is hidden, too.
      const left = (await doc.engine.call('extractText', doc.id, [0]))[0]!
      // Of a removed text the last six characters are looked for, as the hidden end is the part
      // that is easily left behind: "reaves" of "Bergmann-Hargreaves". A text that stays may lose
      // its hidden end to a neighbour's mark, so only its first twelve count.
      for (const text of ROWS.flat())
        if (gone.includes(text)) assert.ok(!left.includes(text.slice(-6)), `${text} in ${left}`)
        // Of the others, what can be seen.
        else assert.ok(left.includes(text.slice(0, 12)), `${text} not in ${left}`)
    })

/** Each cell shows the last of its lines, as rows of a set height do; a word that fills its line goes on in the next one. */
const LOW_ROWS = [
  [
    ['Ines ', 'Bergmann'],
    ['ines.bergm', 'ann@office', '.example'],
    ['(212) ', '555-0147']
  ],
  [
    ['Al ', 'Ng'],
    ['al.ng@har', 'bour.exam', 'ple'],
    ['(212) ', '555-0139']
  ]
]

test('lines that a low row hides are found with the one that shows', async () => {
  const lines = LOW_ROWS.flatMap((row, i) =>
    row.flatMap((cell, k) => {
      // The cells are 54 wide and start 55 apart, which leaves a gap of 1 between them.
      const [x, y] = [LEFT + 55 * k, 500 - HEIGHT * i]
      const shown = cell.map((line, n) => {
        // The last line stands 4 above the bottom of the cell and each earlier one 12 higher.
        // Three lines get 28, 16 and 4, and with a clip that is 14 high only the last one shows.
        const up = 4 + 12 * (cell.length - 1 - n)
        return `BT /F 10 Tf ${x + 1} ${y + up} Td (${line.replace(/[()]/g, '\\$&')}) Tj ET`
      })
      return `q ${x} ${y} 54 ${HEIGHT} re W* n ${shown.join(' ')} Q`
    })
  )
  const doc = (await openFile(pageOf(lines)))!
  const list = { words: 'Ines Bergmann', pats: ['email', 'phone'], custom: '' }
  const search = searchOf(list, { wholeWords: true, matchCase: false })!
  const { found } = await findForRedaction(doc, search, job)
  await markFound(doc, found, job)
  await applyChosen(doc, await redactionMarks(doc), [], null, job)
  const left = (await doc.engine.call('extractText', doc.id, [0]))[0]!
  // "Al" has to be gone too, although nobody searched for it. Its baseline is at 502, hidden among
  // the first row's visible text at 504, which is redacted.
  assert.equal(left.trim(), 'Ng')
})

test('what a cell leaves of a secret is found', async () => {
  // Calc writes no more than can be seen.
  const seen = [
    ['Bergmann-Har', 'ines.bergmann@n', '(212) 555-012'],
    ['Ng', 'Call Ines early', '12 May 2019']
  ]
  const doc = (await openFile(sheetOf(seen, false)))!
  // The name is typed in full, but the page has only "Bergmann-Har", and the phone number lacks
  // its last digit. The second row holds ordinary texts, which must not be taken for the rest of a
  // secret.
  const list = { words: 'Bergmann-Hargreaves', pats: ['email', 'phone'], custom: '' }
  const search = searchOf(list, { wholeWords: true, matchCase: false })!
  const { found } = await findForRedaction(doc, search, job)
  const text = await doc.engine.call('pageText', doc.id, 0)
  assert.deepEqual(
    found[0]!.ranges.map(range => textOf(text, ...range)),
    seen[0]
  )
})

test('lines that are clipped to their own ink are whole', async () => {
  // The first two paths start about one unit to the right of their text, so they shave its first
  // letter without hiding any word. The date runs from one of these lines into the other.
  const doc = (await openFile(
    pageOf([
      'q 50.8 495 400 15 re W n BT /F 10 Tf 50 500 Td (Passed by Congress, and ratified December 6,) Tj ET Q',
      'q 51.05 483 23 15 re W n BT /F 10 Tf 50 488 Td (1865.) Tj ET Q',
      // Of a word that is drawn twice, one path hides all letters.
      'q 50 450 20 15 re W n BT /F 10 Tf 50 455 Td (th) Tj 30 0 Td (A) Tj 7 0 Td (m) Tj 9 0 Td (e) Tj ET Q'
    ])
  ))!
  const search = searchOf(
    { words: '', pats: ['date'], custom: '' },
    { wholeWords: true, matchCase: false }
  )!
  const { found } = await findForRedaction(doc, search, job)
  const text = await doc.engine.call('pageText', doc.id, 0)
  assert.deepEqual(
    found.flatMap(({ ranges }) => ranges.map(range => textOf(text, ...range).replace(/\s+/g, ' '))),
    ['December 6, 1865']
  )
  // The third path ends at x = 70, while "A", "m" and "e" are drawn from 80 on and are wholly
  // hidden. They must still be read as one word, without the tab that would part two cells.
  assert.doesNotMatch(text.chars.join(''), /A\tm/)
})
