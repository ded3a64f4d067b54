/*
 * Drives the whole way of a redaction, from searching a document through marking and applying to
 * cleaning up what still mentions the words. Most tests open a small PDF built in memory, turn
 * finds into marks, apply them, save, and let qpdf or pdftotext read the result, so that the
 * program does not judge its own work. Marks are only annotations until they are applied, which is
 * why marking, applying and saving come in that order. The toasts, the settings and the files of
 * the pretended host are shared, so tests that change them in a way that would disturb others put
 * them back. Prompts get their replies from `answering`, in the order in which they are asked.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { degrees, PDFHexString, PDFName, PDFString } from '@cantoo/pdf-lib'
import { REDACTION } from '../../../common/annot-subtypes'
import { type WordOptions, wordsPattern } from '../../../common/words-pattern'
import { judge, needs } from '../../../tests/judges'
import { LocalWorker } from '../../../tests/page'
import { makePdf, type TestPage } from '../../../tests/pdf'
import { makePng } from '../../../tests/picture-files'
import { fileOf, stream } from '../../../tests/raw-pdf'
import { openAttachment } from '../../comments/attachments/attached-files'
import { addMarkup } from '../../comments/tools/markup'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { unreadNotes } from '../../core/document/unread-pages'
import { emailDoc } from '../../core/files/mail'
import { saveRecoveryCopy } from '../../core/files/recovery'
import { fromE } from '../../core/util'
import { runSearch, searchNotes } from '../../viewer/search/search'
import { placesOfMentions, redactedIn, reportCleaning, sanitize } from '../sanitizing/sanitize'
import { answering, host, lastNotice, openFile, recoveryCopy, savedFile } from '../testing'
import { applyChosen, applyRedactions, redactionMarks } from './applying'
import { findForRedaction } from './finding'
import { markedWords } from './marked-words'
import {
  highlightSearchResults,
  markFound,
  markWholePages,
  redactSearchResults,
  redactSelection,
  repeatMark
} from './marking'
import { type RedactList, searchOf } from './patterns'

/**
 * Long tasks take a job to report progress and to be cancelled. This one is never aborted and
 * ignores each step, so one object serves all tests.
 */
const job = { signal: new AbortController().signal, step() {} }
const USUAL: WordOptions = { wholeWords: true, matchCase: false }

/**
 * Takes what `makePdf` takes: the pages and, if wanted, a callback that draws on them with pdf-lib
 * before the file is opened.
 */
const opened = async (...args: Parameters<typeof makePdf>) =>
  (await openFile(await makePdf(...args)))!

/**
 * Fills in the empty parts of a list, so that a test names just what it looks for. `searchOf`
 * gives null for an empty or invalid search, so callers must pass at least one usable entry.
 * Options given here win over the usual ones.
 */
function find(doc: Doc, list: Partial<RedactList>, options: Partial<WordOptions> = {}) {
  const all = { words: '', pats: [], custom: '', ...list }
  return findForRedaction(doc, searchOf(all, { ...USUAL, ...options })!, job)
}

/**
 * Resolves to what `markFound` returns, the number of marks made. The words are still in the
 * document afterwards; `applyChosen` or `applyRedactions` has to follow to remove them.
 */
const markWords = async (doc: Doc, words: string) =>
  markFound(doc, (await find(doc, { words })).found, job)

/**
 * A mark keeps the text it covers in its contents, or "Whole page" when it was made for a page.
 * Highlights are not redaction marks and do not show up here.
 */
const marked = async (doc: Doc) => (await redactionMarks(doc)).map(({ annot }) => annot.contents)

/**
 * Each row is the lines of one page, what is searched there, and the samples expected in order. A
 * line break inside a match shows as \n, but a word split by a hyphen is joined: "confi-" and
 * "dential" give "confidential", while "Smith-" and "Jones" keep their hyphen, since the search
 * has it. With whole words, "Ann" finds "Ann" and "ann"; with parts of words and matching case, it
 * finds "Ann" and the start of "Anna".
 */
const SEARCHES: [lines: string[], Partial<RedactList>, found: string[], Partial<WordOptions>?][] = [
  [['Ann, Anna and ann'], { words: 'Ann' }, ['Ann', 'ann']],
  [['Ann, Anna and ann'], { words: 'Ann' }, ['Ann', 'Ann'], { wholeWords: false, matchCase: true }],
  [['DTP office'], { words: 'ＤＴＰ oﬃce' }, ['DTP office']],
  [['to Ann', 'Lee today'], { words: 'Ann\nAnn Lee' }, ['Ann\nLee']],
  [['is confi-', 'dential here'], { words: 'confidential' }, ['confidential']],
  [['Mr Smith-', 'Jones left'], { words: 'Smith-Jones' }, ['Smith-Jones']],
  [['Mr Smith-', 'Jones left'], { words: 'Jones' }, ['Jones']],
  [
    ['(555) 123-4567, +1 555.123.4567, 555-123-', '4567, 12-34'],
    { pats: ['phone'] },
    ['(555) 123-4567', '+1 555.123.4567', '555-123-4567']
  ],
  [
    ['Tel. 0221 555 0147, +49 221 555', '0147. In columns: 612        345        678'],
    { pats: ['phone'] },
    ['0221 555 0147', '+49 221 555\n0147']
  ],
  [
    ['josé.núñez@example.com. And ann@', 'example.org'],
    { pats: ['email'] },
    ['josé.núñez@example.com', 'ann@\nexample.org']
  ],
  [
    ['ann.lee@accounts.example.de.', 'Born in Ulm', '', 'Yours'],
    { pats: ['email'] },
    ['ann.lee@accounts.example.de']
  ],
  [['078-05-1120 or 1078-05-1120'], { pats: ['ssn'] }, ['078-05-1120']],
  [['card 4111 1111', '1111 1111 is 4111 1111'], { pats: ['card'] }, ['4111 1111\n1111 1111']],
  [['3/4/21 and Sept. 3,', '2021 and May 5'], { pats: ['date'] }, ['3/4/21', 'Sept. 3,\n2021']],
  [
    ['90210-1234 123456 $ 1,200.50 www.a.example/b c'],
    { pats: ['zip', 'url', 'money'] },
    ['90210-1234', '$ 1,200.50', 'www.a.example/b']
  ],
  [
    ['At https:', '//a.example/b/', 'c#', 'D of https://doi.example/10.1/1.', '4042912 Then'],
    { pats: ['url'] },
    ['https:\n//a.example/b/\nc#\nD', 'https://doi.example/10.1/1.\n4042912']
  ],
  [['Z A N Z I B A R is here'], { words: 'Zanzibar' }, ['Z A N Z I B A R']],
  [['M A Y E R - L E E is here'], { words: 'Mayer-Lee' }, ['M A Y E R - L E E']],
  [['9     0     2     1     0 or 9 0 2 1 0'], { pats: ['zip'] }, ['9 0 2 1 0']],
  [['INV-12 inv'], { custom: 'inv\\-\\d+|x*' }, ['INV-12']]
]
// All rows share one document, the row's index being its page. A list may well match text of other
// rows, so only the result for its own page is compared; if there is none, undefined fails the
// comparison.
test('what a search finds, also where lines break', async () => {
  const doc = await opened(SEARCHES.map(([text]): TestPage => ({ text })))
  for (const [page, [, list, samples, options]] of SEARCHES.entries()) {
    const { found } = await find(doc, list, options)
    assert.deepEqual(found.find(result => result.page === page)?.samples, samples)
  }
})

// At 11.5 degrees the baseline climbs about 20 units in 100, so the end of this line lies more
// than a letter's height above its start. Grouping letters by height alone would tear the address
// apart or mix it with its neighbours.
test('an address in a slanted line takes along no word beside it', async () => {
  const doc = await opened([{}], pdf => {
    const rotate = degrees(11.5)
    pdf.getPage(0).drawText('to ada@mail.example or call', { x: 80, y: 400, size: 12, rotate })
  })
  assert.deepEqual((await find(doc, { pats: ['email'] })).found[0]?.samples, ['ada@mail.example'])
})

// The footer "Page 1 of 3" stands between the two halves of each match and has to be skipped.
// "Montgomery" on the first page does not follow "Persephone" and must not be found there. The
// last page begins with a number, which must not be taken for more digits of the phone number
// before it.
test('what goes on from one page to the next is found on both', async () => {
  const numbered = (text: string[], page: number) => ({ text: [...text, `Page ${page} of 3`] })
  const doc = await opened([
    numbered(['Hello.', 'Montgomery today.', 'Please write to Persephone'], 1),
    numbered(['Montgomery today.', 'Her account is DE89 3704 0044'], 2),
    numbered(['0532 0130 00. Call 0221 555 0147'], 3),
    { text: ['2024 was the year.'] }
  ])
  const list = { words: 'Persephone Montgomery', pats: ['iban', 'phone'] }
  const { found } = await find(doc, list)
  // Each page reports its own half, as a mark can cover text of one page only. The IBAN thus
  // appears as "DE89 3704 0044" on page index 1 and as "0532 0130 00" on index 2.
  assert.deepEqual(
    found.map(({ page, samples }) => [page, ...samples]),
    [
      [0, 'Persephone'],
      [1, 'Montgomery', 'DE89 3704 0044'],
      [2, '0532 0130 00', '0221 555 0147']
    ]
  )
})

/**
 * Word boundaries have to know letters beyond ASCII: for a plain \b the "é" of "José" is no
 * letter, and "Jos" would count as a whole word. Chinese is written without blanks, so
 * neighbouring characters do not make a name part of a longer word. Composed and decomposed
 * accents, curly apostrophes, doubled blanks and a stray blank inside "Griffi n" make no
 * difference either.
 */
const WORDS: [words: string, text: string, found: boolean][] = [
  ['Griffin', 'Griffi n', true],
  ['Jos', 'José', false],
  ['José', 'Jose\u0301 said', true],
  ['Иван', 'Иванов', false],
  ['иван', '«Иван»', true],
  ['李明', '请李明先生', true],
  ['Ann', '请Ann先生', true],
  ["O'Neil (Jr.)", 'O’Neil  (Jr.)²', true]
]
// These cases test the pattern by itself on plain strings, without a PDF, so a failure here points
// at `wordsPattern` and not at reading the page.
for (const [words, text, found] of WORDS)
  test(`the whole word "${words}" in "${text}"`, () =>
    assert.equal(wordsPattern(words, USUAL).test(text), found))

// Null means that there is nothing to search with. One invalid custom pattern refuses the whole
// list, even though "Ann" could be searched, so that nobody takes half a search for a complete
// one.
test('an empty search and an invalid pattern are refused', () => {
  assert.equal(searchOf({ words: ' \n', pats: [], custom: '' }, USUAL), null)
  assert.equal(searchOf({ words: 'Ann', pats: [], custom: '(' }, USUAL), null)
})

test(
  'answers and captions are found, and pages without text are named',
  needs('qpdf'),
  async () => {
    // The first page has text only in a field and on a button, the second has a drawing but no
    // text, and the third is empty. Only the second is to be named as being without text.
    const doc = await opened([{}, {}, {}], pdf => {
      const field = pdf.getForm().createTextField('name')
      field.setText('Ann Lee')
      field.addToPage(pdf.getPage(0))
      pdf.getForm().createButton('call').addToPage('Call Lee', pdf.getPage(0), { y: 300 })
      pdf.getPage(1).drawRectangle({ width: 9, height: 9 })
    })
    const { found, unread } = await find(doc, { words: 'Lee' })
    assert.deepEqual(unread, { failed: [], withoutText: [1], unclear: [], withPictures: [] })
    // One mark for the answer and one for the caption.
    assert.equal(await markFound(doc, found, job), 2)
    await applyChosen(doc, await redactionMarks(doc), [], null, job)
    const file = await savedFile(doc)
    // PDF strings may be written as text or as hexadecimal digits, in one or two bytes per
    // character. The pattern has "Lee" in all three spellings: plain, 4c6565 and 004c00650065.
    assert.doesNotMatch(judge('qpdf', '--qdf', file, '-'), /Lee|4c6565|004c00650065/i)
  }
)

test('pages whose pictures have words are named to whoever finds nothing', async () => {
  const doc = await opened([{ text: ['Dear Ann'] }, { text: ['Dear Ann'] }], async pdf => {
    // Twenty letters that look like an H.
    const isInk = (x: number, y: number) =>
      y > 19 &&
      y < 32 &&
      x > 9 &&
      x < 230 &&
      (x % 11 < 2 || (x % 11 < 8 && (x % 11 > 5 || y === 26)))
    // A letter takes 11 pixels: stems in columns 0, 1, 6 and 7, and a bar in row 26 that joins
    // them. Letters begin at x = 11, 22 and so on up to 220, which makes twenty, in rows 20 to 31.
    const png = makePng(240, 60, (x, y) => (isInk(x, y) ? [20, 20, 20] : [240, 240, 240]))
    const picture = await pdf.embedPng(png)
    pdf.getPage(1).drawImage(picture, { x: 72, y: 300, width: 120, height: 30 })
  })
  // Page indexes count from 0 and notes from 1. The first page has the same text but no picture,
  // and is not named.
  const note = 'Page 2 has pictures, which were not searched.'
  assert.deepEqual(unreadNotes((await find(doc, { words: 'Lee' })).unread), [note])
  // The ordinary search has to give the same warning as the search for redaction, since its
  // results can be turned into marks, too.
  await runSearch(doc, 'Lee')
  assert.deepEqual(searchNotes(doc), [note])
})

/**
 * Rows of a table, each cell a list of the lines into which its narrow column breaks it. Nothing
 * marks the breaks: "jo.petersen@northern" and "office.com" are one address, and no hyphen says
 * so.
 */
const STAFF = [
  [['Petersen'], ['jo.petersen@northern', 'office.com'], ['+4917012345', '67'], ['04/11/1975']],
  [['Wolfeschleg', 'elstein'], ['ann@example.org'], ['212-555-7788'], ['12/03/1980']],
  [['Smith'], ['https://example.org/ab', 'out/smith'], ['DE893704004', '40532013000'], ['1/2/1999']]
]
/**
 * Figures that stand under each other without belonging together. Joined downwards, the first
 * column would read 41111111 and the last 90219021.
 */
const FIGURES = ['4111 5555 9021', '1111 4444 9021']
/** Programs write a table cell by cell, or line by line. */
for (const byLine of [false, true])
  test(
    `what a narrow table cell breaks goes as a whole, written ${byLine ? 'line' : 'cell'} by ${byLine ? 'line' : 'cell'}`,
    needs('pdftotext'),
    async () => {
      const doc = await opened([{ text: ['Ann can', 'not come to', 'gether'] }], pdf => {
        // Columns begin 0, 60, 180 and 260 units from the left edge of the table, rows are 32
        // apart and the lines of a cell 11. So "office.com", the second line in the first row's
        // second column, is drawn at x = 132 and y = 589.
        const lines = STAFF.flatMap((row, r) =>
          row.flatMap((cell, column) =>
            cell.map((line, i) => ({
              line,
              x: 72 + [0, 60, 180, 260][column],
              y: 600 - r * 32 - i * 11
            }))
          )
        )
        // Sorted from top to bottom and then from left to right, the pieces of a cell no longer
        // follow each other in the file: "jo.petersen@northern" is now followed by "+4917012345".
        // Only their positions still tell that "office.com" belongs to the address.
        if (byLine) lines.sort((a, b) => b.y - a.y || a.x - b.x)
        const page = pdf.getPage(0)
        for (const { line, x, y } of lines) page.drawText(line, { x, y, size: 9 })
        FIGURES.forEach((row, r) => {
          row.split(' ').forEach((figure, column) => {
            page.drawText(figure, { x: 72 + 60 * column, y: 400 - 11 * r, size: 9 })
          })
        })
      })
      // The counterpart to joining cells: "can" and "not" at a break in running text are two
      // words, and figures in neighbouring rows stay apart. If this finds anything, the joining
      // goes too far and would redact text nobody asked for.
      const nothing = await find(doc, { words: 'cannot\ntogether\n41111111\n90219021' })
      assert.deepEqual(nothing.found, [])
      const list = { words: 'Wolfeschlegelstein', pats: ['email', 'phone', 'iban', 'url'] }
      await markFound(doc, (await find(doc, list)).found, job)
      await applyChosen(doc, await redactionMarks(doc), [], null, job)
      const left = judge('pdftotext', '-raw', await savedFile(doc), '-')
        .split(/\s+/)
        .filter(Boolean)
      // Both sides are sorted, because the order of the raw text follows the order of drawing,
      // which differs between the two variants. "Petersen" and "Smith" stay as names: only the
      // address and the link that contain them were searched for.
      assert.deepEqual(
        left.sort(),
        ['Ann can not come to gether Petersen Smith 04/11/1975 12/03/1980 1/2/1999', ...FIGURES]
          .join(' ')
          .split(' ')
          .sort()
      )
    }
  )

test('a page that cannot be read is named, and the others are marked all the same', async t => {
  const doc = await opened([{ text: ['Ann Lee'] }, { text: ['Ann Lee'] }, { text: ['Ann Lee'] }])
  const unread = 'The text of page 2 could not be read. Look at it yourself.'
  // The set of failing operations belongs to the class, not to this test, so it is emptied even if
  // an assertion throws. Otherwise page index 1 would go on failing in the tests after this one.
  t.after(() => LocalWorker.failingOn.clear())
  for (const op of ['pageText', 'search']) LocalWorker.failingOn.add(`${op} 1`)

  const findings = await find(doc, { words: 'Lee' })
  assert.deepEqual(unreadNotes(findings.unread), [unread])
  // Its character codes can still be read.
  assert.deepEqual(
    findings.found.map(({ page }) => page),
    [0, 1, 2]
  )
  // Both commands work from the results of the ordinary search, so it is run anew for each. Their
  // notices differ in one verb, which is levelled out so that one comparison serves both; the
  // warning has to come right before the final notice.
  for (const mark of [redactSearchResults, highlightSearchResults]) {
    await runSearch(doc, 'Lee', 0, false)
    await mark(doc)
    assert.deepEqual(
      app.toasts.slice(-2).map(({ text }) => text.replace('Highlighted', 'Marked')),
      [unread, lastNotice()!.replace('Highlighted', 'Marked')]
    )
  }
  // Two marks, for the pages that could be read; the highlights made in the second round are not
  // counted. The selection below runs across the unreadable page and adds one mark on either side
  // of it, which makes four.
  assert.equal((await marked(doc)).length, 2)
  doc.sel = { kind: 'text', page: 0, start: 0, end: 3, page2: 2, end2: 3 }
  await redactSelection(doc)
  assert.equal((await marked(doc)).length, 4)
})

test('a comment in the content stream does not repeat the word', needs('qpdf'), async () => {
  // A percent sign begins a comment in a content stream, but not within a string. The word has to
  // go from the comment as well as from the text, and "(100%)" must come through unharmed.
  const file = fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Count 1/Kids[3 0 R]>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]/Contents 4 0 R>>',
    stream('% Zanzibar\nBT /F 12 Tf 9 99 Td (Zanzibar) Tj 0 -50 Td (100%) Tj ET')
  ])
  const doc = (await openFile(file))!
  await markWords(doc, 'Zanzibar')
  await applyChosen(doc, await redactionMarks(doc), [], null, job)
  const plain = judge('qpdf', '--qdf', await savedFile(doc), '-')
  assert.doesNotMatch(plain, /Zanzibar/)
  assert.match(plain, /100%/)
})

test('a selection backwards over pages, search hits and whole pages become marks', async () => {
  const doc = await opened([{ text: ['one two'] }, { text: ['three'] }, { text: ['four two'] }])
  // The selection starts on the last page and ends on the first. Put in order it runs from offset
  // 4 of "one two" to offset 4 of "four two", hence "two", "three" and "four".
  doc.sel = { kind: 'text', page: 2, start: 4, end: 4, page2: 0, end2: 4 }
  await redactSelection(doc)
  assert.deepEqual(await marked(doc), ['two', 'three', 'four'])
  // One undo takes back the marks of all three pages, as they were made by one command.
  await doc.undo()
  await runSearch(doc, 'two', 0, false)
  await redactSearchResults(doc)
  assert.equal(lastNotice(), 'Marked 2 places for redaction.')
  // Replies to the two prompts that follow: page 2 exists, page 9 does not and must be refused
  // with an error instead of being skipped.
  answering('2', '9')
  await markWholePages(doc)
  await assert.rejects(markWholePages(doc), /not pages in this document/)
  assert.deepEqual(await marked(doc), ['two', 'Whole page', 'two'])
})

test('a repeated mark is moved to end inside a narrower page', async () => {
  const doc = await opened([{ text: ['Account'] }, { size: [100, 792] }])
  await markWords(doc, 'Account')
  const [{ annot }] = await redactionMarks(doc)
  // The page of the mark itself is among the pages given, yet only one copy is made: repeating a
  // mark must not put a second one on top of it.
  assert.equal(await repeatMark(doc, 0, annot, [0, 1], job), 1)
  const [from, copy] = (await redactionMarks(doc)).map(mark => fromE(mark.annot.rect))
  // The second page is 100 units wide. The copy keeps the height above the bottom and the width,
  // and moves left until its right edge is at 100. Values are rounded, as the rectangles pass
  // through floating point numbers.
  assert.deepEqual(
    [copy.x + copy.w, copy.y, copy.w].map(Math.round),
    [100, from.y, from.w].map(Math.round)
  )
})

test(
  'a signed file asks first, and then neither it nor its recovery copy has the word',
  needs('pdftotext'),
  async () => {
    const doc = await opened([{ text: ['Dear Zanzibar friend'] }], pdf => {
      // Just enough of a signature for the file to count as signed: a field whose value has a byte
      // range and contents. No certificate is needed, since nothing here verifies it.
      const V = { Type: 'Sig', ByteRange: [0, 1, 2, 3], Contents: PDFHexString.of('00') }
      const field = pdf.context.register(pdf.context.obj({ FT: 'Sig', T: PDFString.of('s'), V }))
      pdf.catalog.set(PDFName.of('AcroForm'), pdf.context.obj({ Fields: [field] }))
    })
    await markWords(doc, 'Zanzibar')
    // Saved while the word is still in the document, so that there is an old recovery copy that
    // has to be replaced when the redaction is applied.
    await saveRecoveryCopy(doc)
    answering(false)
    await applyRedactions(doc)
    // Whoever declines to break the signatures keeps everything as it was: changes are still to be
    // appended to the signed file, and the mark waits to be applied.
    assert.deepEqual([doc.protection.incremental, await marked(doc)], [true, ['Zanzibar']])
    const asked = answering(true, true, false)
    await applyRedactions(doc)
    assert.deepEqual(asked, [
      'Break signatures?',
      'Apply redactions?',
      'Also clean hidden information?'
    ])
    // An appended save would leave the earlier bytes, and with them the word, at the front of the
    // file. A single %%EOF shows that each file was written anew as a whole.
    for (const file of [recoveryCopy(doc), await savedFile(doc)]) {
      assert.match(judge('pdftotext', file, '-'), /^Dear\s+friend\s*$/)
      assert.equal(Buffer.from(file).toString('latin1').match(/%%EOF/g)!.length, 1)
    }
  }
)

test('the pages that the search could not read are named again once the marks are applied', async () => {
  // The second page has a drawing but no text, so the search has nothing to read there although
  // something can be seen.
  const doc = await opened([{ text: ['Dear Zanzibar friend'] }, {}], pdf =>
    pdf.getPage(1).drawRectangle({ x: 50, y: 50, width: 100, height: 100 })
  )
  await markWords(doc, 'Zanzibar')
  // Yes to applying, no to cleaning up. The warning about page 2 has to come in either case,
  // because no search could say what that page shows.
  answering(true, false)
  await applyRedactions(doc)
  const said = app.toasts.map(({ text }) => text)
  assert.ok(
    said.some(text => text.startsWith('Page 2 has no text')),
    said.join()
  )
})

for (const [fill, ink] of [
  ['#ffffff', '#000000'],
  ['#000000', '#ffffff']
])
  test(`a review drops unticked marks and writes the reason where it fits on ${fill}`, async () => {
    const doc = await opened([{ text: ['Zanzibarian', 'it', 'stays'] }])
    await markWords(doc, 'Zanzibarian\nit\nstays')
    const marks = await redactionMarks(doc)
    // The third argument has the marks that were unticked: their text stays, but the marks
    // themselves go, which the next line checks by finding none left.
    await applyChosen(doc, marks.slice(0, 2), marks.slice(2), { reason: '(b)(6)', fill }, job)
    assert.deepEqual(await marked(doc), [])
    const words = (await doc.text(0)).chars.join('').split(/\s+/).filter(Boolean)
    // Two places were redacted, but the reason is written once: the box of "Zanzibarian" has room
    // for it, that of "it" is too narrow.
    assert.deepEqual(words.sort(), ['(b)(6)', 'stays'])
    const objects = await doc.engine.call('objects', doc.id, 0)
    // The ink is chosen to contrast with the box: black on white and white on black. The text is
    // painted last, after the fill, or the box would cover it.
    assert.deepEqual(
      objects.slice(-2).map(object => object.color),
      [fill, ink]
    )
  })

test('once it is saved, no undo step, backup, mail copy or remembered answer has the word', async t => {
  // Remembered answers are kept in the settings and outlive the document, so a redacted word has
  // to be taken out there as well.
  await app.saveSettings({ backupOnSave: true, answers: { name: ['Mr Zanzibar', 'Ann'] } })
  t.after(() => app.saveSettings({ backupOnSave: false }))
  Object.assign(host.bridge, { tempPath: async () => '/temp', email: async () => ({ via: '' }) })
  const doc = await opened([{ text: ['Dear Zanzibar'] }])
  // The files present before the mail copy and the backup are written. Comparing with this list at
  // the end shows that both are gone.
  const others = [...host.files.keys()]
  await markWords(doc, 'Zanzibar')
  await emailDoc(doc)
  await applyChosen(doc, await redactionMarks(doc), [], null, job)
  // Undone before it is saved, the redaction has not reached the file. The save must therefore
  // keep the steps for redoing it; purging them is right only once a redaction is really in the
  // saved file.
  await doc.undo()
  await savedFile(doc)
  assert.equal(doc.canRedo, true, 'a redaction that was undone is not final')
  await doc.undo()
  await markWords(doc, 'Zanzibar')
  await applyChosen(doc, await redactionMarks(doc), [], null, job)
  const asked = answering(true)
  await savedFile(doc)
  // An undo step would hold the document as it was with the word in it, so the save that makes the
  // redaction final drops the history.
  assert.equal(doc.canUndo, false)
  assert.deepEqual([...host.files.keys()], others)
  assert.deepEqual(app.settings.answers, { name: ['Ann'] })
  await savedFile(doc)
  // One question for two saves: the backup is dealt with by the first, and the second has nothing
  // left to ask.
  assert.deepEqual(asked, ['Delete the backup copy?'])
})

test('an attached file that was changed in its own program outlives a redaction', async () => {
  Object.assign(host.bridge, {
    tempPath: async () => '/temp',
    openPath: async () => ''
  })
  const doc = await opened([{ text: ['Dear Zanzibar'] }])
  for (const name of ['read.txt', 'changed.txt'])
    await doc.engine.call('addAttachment', doc.id, name, new Uint8Array(9), '', 'text/plain')
  // Opening an attachment writes it to the temporary folder for another program. Such copies may
  // contain redacted text and are normally deleted when a redaction is applied.
  for (const file of await doc.engine.call('attachments', doc.id)) {
    answering(true)
    await openAttachment(doc, file)
  }
  // Twenty bytes instead of nine stand for work that somebody saved in the other program. Deleting
  // that copy would lose it, so it is kept and a notice tells of it, while the unchanged one goes.
  host.files.set('/temp/changed.txt', new Uint8Array(20))
  await markWords(doc, 'Zanzibar')
  await applyChosen(doc, await redactionMarks(doc), [], null, job)
  const temporary = [...host.files.keys()].filter(path => path.startsWith('/temp/'))
  assert.deepEqual(temporary, ['/temp/changed.txt'])
  assert.match(lastNotice()!, /^changed\.txt was changed in another program/)
  // The pretended host is shared by the tests, and this copy is kept on purpose by the code under
  // test, so it has to be removed by hand.
  host.files.delete('/temp/changed.txt')
})

test('whoever does not clean up hears where the word still is', async () => {
  const doc = await opened([{ text: ['Dear Zanzibar'] }], pdf => pdf.setTitle('To Zanzibar'))
  await markWords(doc, 'Zanzibar')
  answering(true, false)
  await applyRedactions(doc)
  const isShown = (start: string) => app.toasts.some(({ text }) => text.startsWith(start))
  const warning = 'The redacted text is still in the file: the document properties.'
  assert.deepEqual([isShown('Redacted. Save'), isShown(warning)], [true, true])
  assert.equal(app.toasts.find(({ text }) => text === warning)!.action?.label, 'Clean up…')
  await savedFile(doc)
  // The reminder to save has done its duty once the file is saved. The warning stays, since saving
  // does not take the word out of the document properties.
  assert.deepEqual([isShown('Redacted. Save'), isShown(warning)], [false, true])
  // The words are still known after saving, without regard to case, so that a later clean-up can
  // look for them.
  assert.match('ZANZIBAR', redactedIn(doc)!)
})

test('a box drawn over a name tells where else the name is', async () => {
  const doc = await opened([{ text: ['Dear Zanzibar'] }], pdf => pdf.setTitle('To Zanzibar'))
  const [{ rects }] = await doc.engine.call('search', doc.id, 0, 'Zanzibar')
  // This mark comes from rectangles alone, as if drawn by hand, and not from a search for a word.
  // The text has to be read from the page beneath it, or the mention in the title would go
  // unnoticed.
  await addMarkup(doc, 0, 'redact', REDACTION, rects)
  answering(true, false)
  await applyRedactions(doc)
  assert.equal(lastNotice(), 'The redacted text is still in the file: the document properties.')
})

test('cleaning up later still knows all that was redacted, but for what was undone', async () => {
  const doc = await opened([{ text: ['Dear Zanzibar and Pemba'] }])
  for (const word of ['Zanzibar', 'Pemba']) {
    await markWords(doc, word)
    await applyChosen(doc, await redactionMarks(doc), [], null, job)
  }
  // "Mafia" was not redacted and serves as a check that the pattern does not match just anything.
  // The pattern finds every match, so the result lists the known words in the order of this
  // string.
  const known = () => 'Mafia, Pemba, Zanzibar'.match(redactedIn(doc)!)
  assert.deepEqual(known(), ['Pemba', 'Zanzibar'])
  // Undoing takes back the last redaction, so "Pemba" is in the document again and must no longer
  // count as a word to remove. "Zanzibar" was redacted before it and stays known.
  await doc.undo()
  assert.deepEqual(known(), ['Zanzibar'])
})

test('cleaning up finds the word where no page shows it', needs('qpdf'), async () => {
  // Here the word is in the outline, a named destination, the page labels, the tags, a link and a
  // form field. The outline refers to its destination by a name that contains the word, so the
  // name cannot simply be dropped.
  const doc = (await openFile(
    fileOf([
      '<</Type/Catalog/Pages 2 0 R/Outlines 5 0 R/Names<</Dests<</Names[(a)[3 0 R/Fit](zanzibar-1)<</D[3 0 R/FitB]>>]>>>>/PageLabels<</Nums[0<</P(ZANZIBAR-)>>]>>/StructTreeRoot<</K<</S/Figure/Alt 7 0 R/T(Zanzibar)>>>>>>',
      '<</Type/Pages/Count 1/Kids[3 0 R]>>',
      '<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]/Contents 4 0 R/Annots[8 0 R 9 0 R]>>',
      stream('BT /F 12 Tf 9 99 Td (Zanzibar) Tj ET'),
      '<</First 6 0 R/Last 6 0 R/Count 1>>',
      '<</Title(About Zanzibar today)/Parent 5 0 R/Dest(zanzibar-1)>>',
      '(A photo of Zanzibar)',
      '<</Subtype/Link/Rect[0 0 9 9]/A<</S/URI/URI(mailto:mr%20zanzibar@example.com)>>>>',
      '<</Subtype/Widget/FT/Tx/T(a)/TU(Ask Zanzibar)/V(Zanzibar)/Rect[0 0 0 0]>>'
    ])
  ))!
  await markWords(doc, 'Zanzibar')
  // Stands in for the dialogs: the one for cleaning up runs at once with the pattern it is handed,
  // and any other counts as confirmed.
  app.dialog = async <Result>(name: string, { redacted }: Record<string, unknown> = {}) => {
    if (name === 'sanitize') await sanitize(doc, { mentions: redacted as RegExp }, job)
    return true as Result
  }
  await applyRedactions(doc)
  const plain = judge('qpdf', '--qdf', await savedFile(doc), '-')
  assert.doesNotMatch(plain, /zanzibar/i)
  // The outline entry now has its destination written out in place of the name. /FitB belongs to
  // "zanzibar-1", whereas the other destination has /Fit, so this shows that the right one was
  // taken.
  assert.match(plain, /\/Dest \[\s+\d+ 0 R\s+\/FitB/)
  assert.match(plain, /About \[redacted\] today/)
})

/**
 * The resource dictionary is left open on purpose: users add further entries, such as patterns or
 * graphics states, and then close it with ">>". The first ">>" in it ends the font, which is where
 * tests insert a /ToUnicode entry.
 */
const HELVETICA = '/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>'
const showing = (operations: string, y = 99) => `BT /F 12 Tf 9 ${y} Td ${operations} ET`
/**
 * The word is spread over two operators and a kerned array, as "Zan", "zi" and "bar". Looking for
 * it in the bytes finds nothing; the strings have to be put together first. "Mr" and "left" must
 * survive.
 */
const SPLIT = showing('(Mr Zan) Tj [(zi) 5 (bar left)] TJ', 9)
const widget = (entries: string) => `/Annots[<</Subtype/Widget/Rect[0 0 50 20]${entries}>>]`

/**
 * The strings are pasted as they are into the file that the test builds, so they must be valid PDF
 * syntax. A case without `told` expects the word to be removed; with it, the word stays and the
 * notice has to name the place.
 */
interface Hiding {
  catalog?: string
  page?: string
  content?: string
  /** Number 5. */
  object?: string
  /** Where the notice says that the word remains. */
  told?: string
}

/**
 * Spellings vary on purpose. The certificate has a zero byte before each letter, as text in UTF-16
 * does, and in the role map #61 is the PDF way to write "a" in a name. Field names, tags and
 * signatures are reported and left alone instead of being rewritten.
 */
const HIDING_PLACES: Record<string, Hiding> = {
  'choice options': {
    page: widget('/FT/Ch/Ff 131072/T(a)/V(b)/Opt[(b)(Zanzibar)[(zanzibar)(c)]]')
  },
  'inline alternate text': { content: '/Span<</Alt(Zanzibar)/ActualText(a Zanzibar)>>BDC EMC' },
  'a template page': {
    catalog: `/Names<</Templates<</Names[(a)<</Type/Template/Contents 5 0 R${HELVETICA}>>>>]>>>>`,
    object: stream(SPLIT)
  },
  'a tiling pattern': {
    content: '/Pattern cs /P scn 0 0 200 50 re f',
    object: stream(
      SPLIT,
      `/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 99 20]/XStep 99/YStep 20${HELVETICA}>>`
    )
  },
  'the appearance of a hidden field': {
    page: widget('/FT/Tx/T(a)/F 2/V(Zanzibar)/AP<</N 5 0 R>>'),
    object: stream(SPLIT, `/Subtype/Form/BBox[0 0 99 20]${HELVETICA}>>`)
  },
  'text that was not marked': { content: SPLIT, told: 'page 1' },
  'a field name': { page: widget('/FT/Tx/T(zanzibar_1)'), told: 'the name of a form field' },
  'a certificate': {
    catalog: '/DSS<</Certs[5 0 R]>>',
    object: stream(`\x82\x1e\x10${'Zanzibar'.replace(/./g, '\0$&')}\x82`),
    told: 'a signature or its certificate'
  },
  'a role map': { catalog: '/StructTreeRoot<</RoleMap<</Z#61nzibar/P>>>>', told: 'the tags' }
}

for (const [name, hiding] of Object.entries(HIDING_PLACES))
  test(`cleaning up ${hiding.told ? 'tells of' : 'reaches'} ${name}`, needs('qpdf'), async () => {
    const { catalog = '', page = '', content = '', object = 'null', told } = hiding
    const doc = (await openFile(
      fileOf([
        `<</Type/Catalog/Pages 2 0 R${catalog}>>`,
        '<</Type/Pages/Count 1/Kids[3 0 R]>>',
        `<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]/Contents 4 0 R${HELVETICA}/Pattern<</P 5 0 R>>>>${page}>>`,
        stream(`${showing('(Zanzibar) Tj')}\n${content}`),
        object
      ])
    ))!
    // Marks the first eight characters directly. A search would mark the second occurrence as
    // well, and there would be nothing left for cleaning up to find.
    await markFound(doc, [{ page: 0, ranges: [[0, 8]], boxes: [], samples: [] }], job)
    const marks = await redactionMarks(doc)
    await applyChosen(doc, marks, [], null, job)
    // Taken from the marks fetched before applying, because applying removes them from the
    // document.
    const mentions = markedWords(marks)
    await reportCleaning(doc, await sanitize(doc, { mentions }, job), mentions)
    if (told) return assert.equal(lastNotice(), `The redacted text is still in the file: ${told}.`)
    assert.match(lastNotice()!, /^Removed \d other mention/)
    const plain = judge('qpdf', '--qdf', await savedFile(doc), '-')
    // 5a616e is "Zan" in hexadecimal digits, for strings that are written that way.
    assert.doesNotMatch(plain, /zan|5a616e/i)
    // Only the word may go from text in the extra object. "Mr " beside it has to be there still,
    // either as text or as 4d7220.
    if (hiding.object) assert.match(plain, /\(Mr \)|<4d7220>/)
  })

const UNMARKED: Record<string, [content: string, told: string[]]> = {
  'a pattern shows': ['/Pattern cs /P scn 0 0 200 50 re f', ['page 1']],
  'a picture is described with': ['/Figure<</Alt(of Zanzibar)>>BDC EMC', ['the tags']],
  'spells out an abbreviation': ['/Span << /E (of Zanzibar) >> BDC EMC', ['the tags']],
  'was left on the page': [SPLIT, []]
}
for (const [where, [content, told]] of Object.entries(UNMARKED))
  test(`a redacted word that ${where} is ${told.length ? '' : 'not '}told of`, async () => {
    const doc = (await openFile(
      fileOf([
        '<</Type/Catalog/Pages 2 0 R>>',
        '<</Type/Pages/Count 1/Kids[3 0 R]>>',
        `<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]/Contents 4 0 R${HELVETICA}/Pattern<</P 5 0 R>>>>>>`,
        stream(`${showing('(Zanzibar) Tj')}\n${content}`),
        stream(
          SPLIT,
          `/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 99 20]/XStep 99/YStep 20${HELVETICA}>>`
        )
      ])
    ))!
    await markFound(doc, [{ page: 0, ranges: [[0, 8]], boxes: [], samples: [] }], job)
    const marks = await redactionMarks(doc)
    await applyChosen(doc, marks, [], null, job)
    // With false as the last argument, the word left in the page's own text is not listed, as the
    // last case shows. What a pattern paints or a description says is still listed.
    const { places } = await placesOfMentions(doc, markedWords(marks)!, job, false)
    assert.deepEqual(places, told)
  })

/**
 * Each letter is drawn as a capital but declared as a small letter by its /ActualText. Behind a
 * large "O" this reads "Opark", though the strings in the stream are "O", "P", "A", "R" and "K".
 */
const SMALL_CAPS = ['P p', 'A a', 'R r', 'K k']
  .map(pair => `/Span<</ActualText(${pair[2]})>>BDC (${pair[0]}) Tj EMC`)
  .join(' ')
const IN_FORMS: Record<
  string,
  { content: string; form: string; words: string; left: RegExp | null }
> = {
  'small capitals in a form': {
    content: 'q .5 0 0 .5 0 0 cm /X Do Q',
    form: `BT /F 24 Tf 20 300 Td (O) Tj /F 17 Tf ${SMALL_CAPS} /F 24 Tf ( lives) Tj 0 -150 Td (below) Tj ET`,
    words: 'Opark',
    left: /^\s*lives\s+below\s*$/
  },
  'words in a soft mask': {
    content: 'q /G gs 0 0 200 200 re f Q BT /F 12 Tf 9 9 Td (below) Tj ET',
    form: 'BT 1 g /F 24 Tf 20 100 Td (Opark) Tj ET',
    words: 'Opark',
    left: null
  }
}
for (const [name, { content, form, words, left }] of Object.entries(IN_FORMS))
  test(`${name} are ${left ? 'removed' : 'told of'}`, needs('pdftotext'), async () => {
    // Object 5 serves both cases: as the form X that the page paints, and as the soft mask that
    // the graphics state G sets. The content of each case uses one of the two.
    const state = '/ExtGState<</G<</SMask<</S/Luminosity/G 5 0 R>>>>>>'
    const doc = (await openFile(
      fileOf([
        '<</Type/Catalog/Pages 2 0 R>>',
        '<</Type/Pages/Count 1/Kids[3 0 R]>>',
        `<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]/Contents 4 0 R${HELVETICA}/XObject<</X 5 0 R>>${state}>>>>`,
        stream(content),
        stream(
          form,
          `/Subtype/Form/BBox[0 0 400 400]/Group<</S/Transparency/CS/DeviceGray>>${HELVETICA}>>`
        )
      ])
    ))!
    const { found, unread } = await find(doc, { words })
    // Text in a form is found and can be marked. Text in a soft mask shapes what is painted
    // without being text of the page, so nothing is found, and the page is named as unclear
    // instead of passing for searched.
    assert.deepEqual([found.length, unread.unclear], left ? [1, []] : [0, [0]])
    if (!left) return
    await markFound(doc, found, job)
    await applyChosen(doc, await redactionMarks(doc), [], null, job)
    assert.match(judge('pdftotext', await savedFile(doc), '-'), left)
  })

test('a word that a single Type 3 glyph draws is told of', async () => {
  // Code 65, the letter "A", is mapped to a glyph whose drawing instructions show the whole word
  // in Helvetica. The page's text is just "A", so a search cannot find the word and has to say
  // that the page is unclear.
  const glyphs = '/CharProcs<</a 6 0 R>>/Encoding<</Differences[65/a]>>/FirstChar 65/LastChar 65'
  const doc = (await openFile(
    fileOf([
      '<</Type/Catalog/Pages 2 0 R>>',
      '<</Type/Pages/Count 1/Kids[3 0 R]>>',
      '<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]/Contents 4 0 R/Resources<</Font<</T 5 0 R>>>>>>',
      stream('BT /T 1 Tf 20 99 Td (A) Tj ET'),
      `<</Type/Font/Subtype/Type3/FontBBox[0 0 99 20]/FontMatrix[1 0 0 1 0 0]${glyphs}/Widths[99]${HELVETICA}>>>>`,
      stream(`99 0 d0 ${showing('(Zanzibar) Tj', 0)}`)
    ])
  ))!
  assert.deepEqual((await find(doc, { words: 'Zanzibar' })).unread.unclear, [0])
})

const BESIDE_CAP = 'ovak came,home at,night,or later'.split(',')

/** Where the capital begins, how large it is, and what is painted after it and before its text. */
const DROP_CAPS: Record<string, { at: string; size: number; between?: string }> = {
  'of three lines': { at: '20 76', size: 45 },
  'of two lines': { at: '31 88', size: 26 },
  // Browsers paint floats first.
  'painted before a heading': { at: '20 76', size: 45, between: '(Minutes) Tj' }
}

for (const [what, { at, size, between = '' }] of Object.entries(DROP_CAPS))
  test(
    `a drop cap ${what} goes with its word, and the lines beside it stay`,
    needs('pdftotext'),
    async () => {
      // Four lines, 12 units apart, with baselines at 100, 88, 76 and 64. A capital at 76
      // therefore stands on the third line and one at 88 on the second, but either belongs to
      // "ovak" on the first.
      const lines = BESIDE_CAP.map(line => `(${line}) Tj 0 -12 Td`).join(' ')
      const text = `1 0 0 1 20 150 Tm ${between} 1 0 0 1 54 100 Tm ${lines}`
      const doc = (await openFile(
        fileOf([
          '<</Type/Catalog/Pages 2 0 R>>',
          '<</Type/Pages/Count 1/Kids[3 0 R]>>',
          `<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]/Contents 4 0 R${HELVETICA}>>>>`,
          stream(`BT /F ${size} Tf ${at} Td (N) Tj /F 10 Tf ${text} ET`)
        ])
      ))!
      await markWords(doc, 'Novak')
      await applyChosen(doc, await redactionMarks(doc), [], null, job)
      const left = judge('pdftotext', await savedFile(doc), '-').replace('Minutes', '')
      // "N" and "ovak" are both gone. The large box of the capital reaches down beside the lower
      // lines, whose words must not be taken along.
      assert.deepEqual(left.trim().split(/\s+/), 'came home at night or later'.split(' '))
    }
  )

test('a comma that tucks in under a redacted word stays', needs('pdftotext'), async () => {
  const doc = (await openFile(
    fileOf([
      '<</Type/Catalog/Pages 2 0 R>>',
      '<</Type/Pages/Count 1/Kids[3 0 R]>>',
      `<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]/Contents 4 0 R${HELVETICA}>>>>`,
      stream(showing('[(Mayer) 150 (, who came)] TJ'))
    ])
  ))!
  await markWords(doc, 'Mayer')
  await applyChosen(doc, await redactionMarks(doc), [], null, job)
  assert.equal(judge('pdftotext', await savedFile(doc), '-').trim(), ', who came')
})

test('a phone number in a stretched line is one', async () => {
  const doc = (await openFile(
    fileOf([
      '<</Type/Catalog/Pages 2 0 R>>',
      '<</Type/Pages/Count 1/Kids[3 0 R]>>',
      `<</Type/Page/Parent 2 0 R/MediaBox[0 0 400 200]/Contents 4 0 R${HELVETICA}>>>>`,
      stream('BT /F 10 Tf 20 Tw 9 99 Td (call +49 221 5550147 today) Tj ET')
    ])
  ))!
  const { found } = await find(doc, { pats: ['phone'] })
  assert.deepEqual(found[0]?.samples, ['+49 221 5550147'])
})

test('an account number with a box for each character is one, also within a form', async () => {
  const iban = 'DE20055513987193996999'
  // Boxes are 13 units wide and each letter stands 3 units inside its own, so the first is drawn
  // at x = 23 and the last of the 22 at x = 296. Every character is a separate text object with
  // lines on both sides.
  const boxes = [...iban].map(
    (char, i) => `${20 + 13 * i} 90 13 15 re S BT /F 10 Tf ${23 + 13 * i} 94 Td (${char}) Tj ET`
  )
  // Labels and answers in two columns above the boxes, and later a frame round it all, make the
  // page look like a table. The characters still have to be read as one number and not as 22
  // cells.
  const answers = ['150 Td (Name) Tj 150 0 Td (Miller)', '130 Td (Town) Tj 150 0 Td (Leeds)'].map(
    line => `BT /F 10 Tf 20 ${line} Tj ET`
  )
  const doc = (await openFile(
    fileOf([
      '<</Type/Catalog/Pages 2 0 R>>',
      '<</Type/Pages/Count 1/Kids[3 0 R]>>',
      `<</Type/Page/Parent 2 0 R/MediaBox[0 0 400 200]/Contents 4 0 R${HELVETICA}>>>>`,
      stream(`${boxes.join(' ')} ${answers.join(' ')} 10 60 380 120 re S`)
    ])
  ))!
  const { found } = await find(doc, { pats: ['iban'] })
  assert.deepEqual(found[0]?.samples, [[...iban].join(' ')])
})

// Where the word can also be read, that must not stand for the one that can't.
for (const readable of [false, true])
  test(
    `a word that the engine misreads is found by its glyphs${readable ? ', also beside one that it reads' : ''}`,
    needs('pdftotext'),
    async () => {
      // The CMap has the low byte of each character first.
      const pairs = [...'Zanzibr '].map(char => Buffer.from(char).toString('hex'))
      // "Z" is mapped to 5a00 instead of 005a, and so on for the eight different characters of
      // "Zanzibar in". The engine therefore reads other characters than the page shows, and the
      // word can be found only by way of the glyphs or codes.
      const cmap = `8 beginbfchar ${pairs.map(hex => `<${hex}> <${hex}00>`).join(' ')} endbfchar`
      const doc = (await openFile(
        fileOf([
          '<</Type/Catalog/Pages 2 0 R>>',
          '<</Type/Pages/Count 1/Kids[3 0 R]>>',
          `<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]/Rotate 90/Contents 4 0 R${HELVETICA.replace('>>', '/ToUnicode 5 0 R>>/G<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>')}>>>>`,
          stream(
            showing('(Zanzibar in) Tj') + (readable ? ' BT /G 12 Tf 9 50 Td (Zanzibar) Tj ET' : '')
          ),
          stream(cmap)
        ])
      ))!
      await markWords(doc, 'Zanzibar')
      assert.deepEqual(await marked(doc), Array(readable ? 2 : 1).fill('Zanzibar'))
      await applyChosen(doc, await redactionMarks(doc), [], null, job)
      const left = judge('pdftotext', await savedFile(doc), '-')
      // What is left is "in", still with its bytes swapped: 69 and 6e are "i" and "n". Redacting
      // must not touch it or alter how the file maps it.
      assert.equal(left.replace(/\s/g, ''), '\u6900\u6e00')
    }
  )

test('a name is found whose accented letter the file tells otherwise, as others on its page', async () => {
  // The code of the accented letter is mapped to "Ä", and four others to characters for private
  // use, which tell a reader nothing. "Michał" has to be found nevertheless, and the sample shows
  // the letter as the file gives it.
  const cmap = '5 beginbfchar <23> <e001> <24> <e002> <25> <e003> <26> <e004> <7e> <00c4> endbfchar'
  const doc = (await openFile(
    fileOf([
      '<</Type/Catalog/Pages 2 0 R>>',
      '<</Type/Pages/Count 1/Kids[3 0 R]>>',
      `<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]/Contents 4 0 R${HELVETICA.replace('>>', '/ToUnicode 5 0 R>>')}>>>>`,
      stream(showing('(by Micha~ Novak, #$%&) Tj')),
      stream(cmap)
    ])
  ))!
  assert.deepEqual((await find(doc, { words: 'Michał Novak' })).found[0]?.samples, ['MichaÄ Novak'])
})

/**
 * Blanks, height and spacing all mislead here. A gap of 130 thousandths is less than half of
 * Helvetica's blank, which is 278, so "of" and "Novak" run together as text, and "Ts" lifts
 * letters off the baseline in the middle of a word.
 */
const WHOLE_WORDS = {
  "has a note's letter behind it": '(Novak) Tj 5 Ts /F 7 Tf (a) Tj',
  'stands behind a gap too narrow for a blank': '[(of) -130 (Novak)] TJ',
  'touches the words round it': '(seen) Tj (Novak) Tj (there) Tj',
  'stands higher from its third letter on': '(by No) Tj 8 Ts (vak) Tj',
  'is broken without a hyphen': '(by No) Tj 0 -14 Td (vak) Tj',
  'has its letters at uneven distances': '[(by N) -300 (o) -40 (va) -500 (k)] TJ'
}
for (const [what, operations] of Object.entries(WHOLE_WORDS))
  test(`a name that ${what} is a whole word`, async () => {
    const doc = (await openFile(
      fileOf([
        '<</Type/Catalog/Pages 2 0 R>>',
        '<</Type/Pages/Count 1/Kids[3 0 R]>>',
        `<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]/Contents 4 0 R${HELVETICA}>>>>`,
        stream(`${showing(operations)} ${showing('(Novakova) Tj', 50)}`)
      ])
    ))!
    await markWords(doc, 'Novak')
    // Exactly one mark: being generous with boundaries must not go so far that "Novakova" on the
    // line below counts as the name.
    assert.deepEqual(await marked(doc), ['Novak'])
  })

/**
 * Each variant makes the letters invisible in another way: a matrix without height, a horizontal
 * scale of 0, and a font size of 0. Their boxes have no area, so a test for overlap with a mark
 * could pass them by, though the text can still be copied.
 */
const SQUEEZED = {
  'in their height': '12 0 0 0 20 90 Tm (of Zanzibar) Tj',
  'in their width': '/F 12 Tf 0 Tz 20 90 Td (Zanzibar) Tj',
  'in their size': '/F 0 Tf 20 90 Td (Zanzibar) Tj'
}
for (const [how, operations] of Object.entries(SQUEEZED))
  test(`letters that are squeezed to nothing ${how} go, too`, needs('pdftotext'), async () => {
    const doc = (await openFile(
      fileOf([
        '<</Type/Catalog/Pages 2 0 R>>',
        '<</Type/Pages/Count 1/Kids[3 0 R]>>',
        `<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]/Contents 4 0 R${HELVETICA}>>>>`,
        stream(`BT /F 1 Tf ${operations} ET ${showing('(stays) Tj', 50)}`)
      ])
    ))!
    await markWords(doc, 'Zanzibar')
    await applyChosen(doc, await redactionMarks(doc), [], null, job)
    const left = judge('pdftotext', '-raw', await savedFile(doc), '-').replace(/\s/g, '')
    // "of" stands in the first variant only and may go or stay, as it is squeezed into the same
    // line. The visible word must stay in all three.
    assert.equal(left.replace(/^of/, ''), 'stays')
  })

test('a match inside a longer answer is looked for elsewhere by itself', async () => {
  const doc = (await openFile(
    fileOf([
      '<</Type/Catalog/Pages 2 0 R>>',
      '<</Type/Pages/Count 1/Kids[3 0 R]>>',
      `<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]${widget('/FT/Tx/T(a)/V(Signed by Alice)')}>>`
    ])
  ))!
  await markWords(doc, 'Alice')
  // The mark was made for a name inside a longer answer. If the pattern knew just the whole
  // answer, "Signed by Alice", an address with the name would not be recognized.
  assert.match('alice@example.com', markedWords(await redactionMarks(doc))!)
})

test('what only comments and links say is named, unless the page shows it as well', async () => {
  const rect = '/Rect[10 10 90 30]'
  const doc = (await openFile(
    fileOf([
      '<</Type/Catalog/Pages 2 0 R>>',
      '<</Type/Pages/Count 1/Kids[3 0 R]>>',
      `<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]/Contents 4 0 R${HELVETICA}>>/Annots[
        <</Subtype/Text${rect}/Contents(Ask ada@x.example or call 415-555-0179)>>
        <</Subtype/Link${rect}/A<</S/URI/URI(mailto:ben@x.example)>>>>
        <</Subtype/Link${rect}/A<</S/URI/URI(mailto:eva@x.example)>>>>]>>`,
      stream(showing('(Write to eva@x.example) Tj'))
    ])
  ))!
  const { found, unseen } = await find(doc, { pats: ['email'] })
  assert.deepEqual(found[0]?.samples, ['eva@x.example'])
  assert.deepEqual(unseen, ['ada@x.example', 'ben@x.example'])
})

test('a link that spells a redacted name with signs for its blanks is named', async () => {
  const doc = (await openFile(
    fileOf([
      '<</Type/Catalog/Pages 2 0 R>>',
      '<</Type/Pages/Count 1/Kids[3 0 R]>>',
      `<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]/Contents 4 0 R${HELVETICA}>>/Annots[
        <</Subtype/Link/Rect[10 10 90 30]/A<</S/URI/URI(https://a.example/ada%20lee?sure=100%)>>>>]>>`,
      stream(showing('(About Ben) Tj'))
    ])
  ))!
  const { unseen } = await find(doc, { words: 'Ada Lee' })
  assert.deepEqual(unseen, ['ada lee'])
  assert.deepEqual((await placesOfMentions(doc, /ada lee/gi, job)).places, ['a link'])
})

test('an address that a link leads to is found wherever its lines break or stretch', async () => {
  const doc = (await openFile(
    fileOf([
      '<</Type/Catalog/Pages 2 0 R>>',
      '<</Type/Pages/Count 1/Kids[3 0 R]>>',
      `<</Type/Page/Parent 2 0 R/MediaBox[0 0 400 200]/Contents 4 0 R${HELVETICA}>>/Annots[
        <</Subtype/Link/Rect[10 10 90 30]/A<</S/URI/URI(https://a.example/secret/)>>>>]>>`,
      stream(showing('(At https : / / a . example / sec) Tj 0 -20 Td (ret now) Tj'))
    ])
  ))!
  const { found } = await find(doc, { pats: ['url'] })
  // The page spreads the address with blanks and breaks it without a hyphen, so its text alone
  // does not tell where it ends. The target of the link does: "ret" still belongs to it and "now"
  // does not.
  assert.deepEqual(found[0]?.samples, ['https : / / a . example / sec\nret'])
})

test('a figure is found whole where TeX sets a narrow space behind its comma', async () => {
  const doc = (await openFile(
    fileOf([
      '<</Type/Catalog/Pages 2 0 R>>',
      '<</Type/Pages/Count 1/Kids[3 0 R]>>',
      `<</Type/Page/Parent 2 0 R/MediaBox[0 0 400 200]/Contents 4 0 R${HELVETICA}>>>>`,
      stream(showing('[(Pay $1,)-190(250, or 1,)-278(250)]TJ'))
    ])
  ))!
  // Joined samples must make up a single figure. The gap of 190 thousandths is narrower than
  // Helvetica's blank and is bridged; the second "1," is followed by 278, a full blank, and what
  // comes after it counts as a new number.
  for (const list of [{ words: '1,250' }, { pats: ['money'] }] as Partial<RedactList>[])
    assert.match((await find(doc, list)).found[0]!.samples.join(), /^\$?1, 250$/)
})

test('content at a wrong offset is searched and redacted', needs('pdftotext'), async () => {
  const sound = fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Count 1/Kids[3 0 R]>>',
    `<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]/Contents 4 0 R${HELVETICA}>>>>`,
    stream(showing('(Zanzibar stays) Tj'))
  ])
  const text = Buffer.from(sound).toString('latin1')
  const offset = text.indexOf('4 0 obj')
  // Offsets in the cross-reference table have ten digits, padded with zeros. Replacing one by
  // another of the same length moves nothing else, so object 4 is the only one whose entry is
  // wrong, by six bytes.
  const entry = (at: number) => String(at).padStart(10, '0')
  const damaged = Buffer.from(text.replace(entry(offset), entry(offset - 6)), 'latin1')
  const doc = (await openFile(new Uint8Array(damaged)))!
  await markWords(doc, 'Zanzibar')
  await applyChosen(doc, await redactionMarks(doc), [], null, job)
  assert.equal(judge('pdftotext', await savedFile(doc), '-').trim(), 'stays')
})

test('what counts as a mention of the marked texts', () => {
  // "it" is too short to look for elsewhere and "Whole page" is a label, not text from the page,
  // so neither may become part of the pattern. A number counts only by itself: "123" is found,
  // "51234" is not.
  const texts = ['Ann', 'Ann Lee', 'Zanzibar', '李明', 'it', 'Whole page', '123']
  const words = markedWords(texts.map(contents => ({ annot: { contents } })))!
  const text = 'Ann Lee, ann, Anns, Annex, MrZanzibar, 请李明先生, it, whole page, ann1, 123, 51234'
  // "Ann Lee" goes as one match, not as "Ann" with "Lee" left over. "Anns" and "ann1" still count
  // as mentions of "Ann", but "Annex" is another word. The longer "Zanzibar" is found even when it
  // is stuck to "Mr".
  assert.equal(
    text.replace(words, '*'),
    '*, *, *, Annex, Mr*, 请*先生, it, whole page, *1, *, 51234'
  )
})

test('of texts that begin alike, the longest one is found whole', () => {
  // 6000 characters that two of the texts share, so they differ in their last three letters only.
  // A pattern that looked at the beginning alone, or cut long texts short, would confuse them.
  const letter = 'Dear customer, '.repeat(400)
  const texts = ['Tom Griff & Sons', 'Tom Griffin', 'Tom Griff', `${letter}Ann`, `${letter}Bob`]
  const words = markedWords(texts.map(contents => ({ annot: { contents } })))!
  assert.equal(`Tom Griffin, Tom Griff, ${letter}Bob`.replace(words, '*'), '*, *, *')
})

test('after thousands of marks, other places of their texts are found in moments', () => {
  // The names are alike at the start, which is the hard case for trying one after the other.
  // Number 143 is "3z" in base 36 and leaves 3 when divided by 7, which gives the "Ann3z Le3"
  // looked for below.
  const names = Array.from({ length: 6000 }, (_, i) => `Ann${i.toString(36)} Le${i % 7}`)
  const words = markedWords([...names, 'Anna Lee'].map(contents => ({ annot: { contents } })))!
  const text = `${'Annual leave is approved by Lea. '.repeat(3000)}Ann3z Le3, ANNA LEE`
  const begun = performance.now()
  assert.deepEqual(text.match(words), ['Ann3z Le3', 'ANNA LEE'])
  // It took a minute when each name was compared with each place.
  assert.ok(performance.now() - begun < 10_000)
})

test('words that span lines are found however the page is turned', needs('pdftotext'), async () => {
  const text = ['to Ann', 'Lee of Zanzi-', 'bar today']
  // One page for each quarter turn, with one name broken at a blank and one at a hyphen. Lines
  // must be followed in the direction of the text, not in that of the page as shown.
  const doc = await opened([0, 90, 180, 270].map(rotate => ({ text, rotate })))
  await markWords(doc, 'Ann Lee\nZanzibar')
  await applyChosen(doc, await redactionMarks(doc), [], null, job)
  const left = judge('pdftotext', '-raw', await savedFile(doc), '-').match(/\w+/g)!
  assert.equal(left.join(' '), Array(4).fill('to of today').join(' '))
})

test('redacting a whole page removes what its crop box hides', needs('qpdf'), async () => {
  const page: TestPage = { text: ['Zanzibar'], crop: [20, 30, 400, 300], rotate: 90 }
  const doc = await opened([page])
  answering('1')
  await markWholePages(doc)
  await applyChosen(doc, await redactionMarks(doc), [], null, job)
  // The whole file is looked through, not just the visible part: text outside the crop box is not
  // shown but would still be there to copy. 5a616e7a is "Zanz" in hexadecimal digits.
  assert.doesNotMatch(judge('qpdf', '--qdf', await savedFile(doc), '-'), /Zanzibar|5a616e7a/i)
})

test('a form that builds its own pages is not reported as free of the word', async () => {
  const doc = await opened([{ text: ['Please wait'] }])
  doc.info!.formType = 2
  doc.xfa = { show: true } as Doc['xfa']
  // The pages in the file say just "Please wait"; what the reader sees is built from the form. An
  // empty result would sound as if the word did not occur, so the search has to fail and point to
  // a normal copy.
  await assert.rejects(find(doc, { words: 'Zanzibar' }), /normal copy/)
})
