// Papers as offices print them, in several sizes and as several programs write them. What is searched for is found on
// each of them, and nothing else.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { PDFDocument, type PDFPage, StandardFonts } from '@cantoo/pdf-lib'
import { drawRule, type Placed, placedPdf } from '../../../tests/laid-out'
import { textOf } from '../../core/document/text-geometry'
import { openFile } from '../testing'
import { findForRedaction } from './finding'
import { type RedactList, searchOf } from './patterns'

/**
 * Used only to measure text, so the document it belongs to is never saved.
 */
const font = (await PDFDocument.create()).embedStandardFont(StandardFonts.Helvetica)

interface Column {
  /** In sizes of the text. */
  width: number
  /**
   * The text then ends at the right edge of the column, as amounts do.
   */
  isRight?: boolean
}

interface Look {
  /**
   * Font size in points. Column widths, gaps and line heights grow with it, so the same table is
   * laid out alike at 8 and at 12.
   */
  size: number
  /** Programs write a table cell by cell, or line by line. */
  byLine: boolean
  /** Short cells stand in the middle of their rows. */
  isCentred?: boolean
}

/** The lines of a cell, which break at blanks and hyphens, and inside a word only where it has no room by itself. */
function wrapped(text: string, width: number, size: number): string[] {
  // Finished lines; the one being filled is in `line` and joins them at the end.
  const lines: string[] = []
  let line = ''
  // Blanks at the end take no room, so a word is not pushed to the next line by the blank behind
  // it.
  const fits = (text: string) => font.widthOfTextAtSize(text.trimEnd(), size) <= width
  // Each piece keeps the hyphen or blank that ends it: "Head of sales" gives "Head ", "of " and
  // "sales". The text needs at least one character that is not a blank, as the match would be null
  // otherwise.
  for (const word of text.match(/[^\s-]+-?\s?|-/g)!) {
    // An empty line is not closed here, or a word that is too long for the cell would leave a
    // blank line above it.
    if (line && !fits(line + word)) {
      lines.push(line)
      line = ''
    }
    // A word that fits goes through without a break. One that is wider than the cell fills the
    // line and goes on in the next, as a long address does.
    for (const char of word) {
      if (!fits(line + char)) {
        lines.push(line)
        line = ''
      }
      line += char
    }
  }
  // Trimmed only now, since the blanks between words are needed while a line is being filled.
  return [...lines, line].map(line => line.trim())
}

/**
 * Lays the rows out from the top, with `y` growing downwards, and gives each line of each cell its
 * own place.
 */
function table(columns: Column[], rows: string[][], { size, byLine, isCentred }: Look): Placed[] {
  const gap = 0.8 * size
  const pitch = 1.2 * size
  const placed: Placed[] = []
  let y = 100
  for (const row of rows) {
    let x = 50
    const cells = row.map((text, i) => wrapped(text, columns[i]!.width * size, size))
    // Counted in lines. The cell with the most of them sets the height of the whole row.
    const height = Math.max(...cells.map(lines => lines.length))
    for (const [i, lines] of cells.entries()) {
      const { width, isRight = false } = columns[i]!
      // In a row of three lines at size 10, a cell with one line is moved down by (3 - 1) * 12 / 2
      // = 12, which puts it beside the middle line.
      const top = y + (isCentred ? ((height - lines.length) * pitch) / 2 : 0)
      // For a right-aligned column this is the right edge of the text, not its start.
      const left = isRight ? x + width * size : x
      for (const [n, line] of lines.entries())
        placed.push([line, left, top + n * pitch, { size, right: isRight }])
      x += width * size + gap
    }
    y += height * pitch + 0.5 * size
  }
  // By line means from top to bottom and, at the same height, from left to right. The parts of a
  // broken word are then separated by the texts of the other cells.
  return byLine ? placed.sort(([, a, b], [, x, y]) => b - y || a - x) : placed
}

interface Paper {
  list: Partial<RedactList>
  columns: Column[]
  /** What must be found stands in brackets. */
  rows: string[][]
  /**
   * Holds only for the looks that are written cell by cell; the test drops it for the others.
   */
  isCentred?: boolean
  /** Its cells break words. Where they are written line by line, only the layout analysis can tell such cells. */
  breaksWords?: boolean
}

const right = (width: number): Column => ({ width, isRight: true })

/**
 * Cells without brackets are as much a part of the test: ages, room numbers and dates stand next
 * to what is searched for and must stay. In the list of typed addresses, the last two are left
 * alone because nobody typed them.
 */
const PAPERS: Record<string, Paper> = {
  'a pay list': {
    list: { pats: ['money'] },
    columns: [{ width: 8 }, right(2), right(5.5), right(4)],
    rows: [
      ['Name', 'Age', 'Salary', 'Bonus'],
      ['Ada Ivanova', '44', '[$39,380]', '[$2,338]'],
      ['Bruno Meyer', '23', '[$1,087]', '[$770]'],
      ['Clara Smith', '62', '[$86,645.50]', '[$5,059]']
    ]
  },
  'a price list in euros': {
    list: { pats: ['money'] },
    columns: [{ width: 9 }, right(2), right(5), right(5)],
    rows: [
      ['Desk lamp', '12', '[500,00 €]', '[6.000,00 €]'],
      ['Oak shelf', '3', '[1.250,50 €]', '[3.751,50 €]'],
      ['Wood glue', '40', '[7,20 €]', '[288,00 €]']
    ]
  },
  'a staff list with narrow cells': {
    list: { pats: ['email'] },
    columns: [{ width: 7 }, { width: 7 }, { width: 10 }],
    rows: [
      ['Name', 'Department', 'E-mail'],
      ['Ada Hargreaves', 'Accounts', '[ada.hargreaves@accounts.example.com]'],
      ['Bruno Lindqvist', 'Head of sales', '[bruno.lindqvist@lindqvist-partners.example]'],
      ['Clara Quesada', 'Legal', '[clara.quesada@long-company-name.example]'],
      ['Dario Meyer', 'Purchasing', '[dario@meyer.example]']
    ],
    isCentred: true,
    breaksWords: true
  },
  'addresses that are typed in full': {
    list: {
      words: 'ada.hargreaves@accounts.example.com\nbruno.lindqvist@lindqvist-partners.example'
    },
    columns: [{ width: 7 }, { width: 7 }, { width: 10 }],
    rows: [
      ['Ada Hargreaves', 'Accounts', '[ada.hargreaves@accounts.example.com]'],
      ['Bruno Lindqvist', 'Head of sales', '[bruno.lindqvist@lindqvist-partners.example]'],
      ['Clara Quesada', 'Legal', 'clara.quesada@long-company-name.example'],
      ['Dario Meyer', 'Purchasing', 'dario@meyer.example']
    ],
    breaksWords: true
  },
  'a list of phone numbers': {
    list: { pats: ['phone'] },
    columns: [{ width: 8 }, { width: 6 }, { width: 9 }, right(3)],
    rows: [
      ['Name', 'Department', 'Phone', 'Room'],
      ['Ada Ivanova', 'Accounts', '[0161 496 0009]', '212'],
      ['Bruno Meyer', 'Legal', '[+44 20 7946 0669]', '14'],
      ['Clara Smith', 'Orders', '[(01572) 496 697]', '301']
    ]
  },
  'a spreadsheet': {
    list: { pats: ['money'] },
    columns: [{ width: 6 }, right(1.5), right(2.5), right(2), right(3.5), right(1.5), right(2.5)],
    rows: [
      ['Ivanova', '96', '9/5', '762', '[$5,700]', '43', '[$629]'],
      ['Meyer', '25', '1/5', '909', '[$886]', '26', '[$710]'],
      ['Smith', '17', '20/5', '249', '[$2,141]', '30', '[$430]']
    ]
  }
}

/**
 * Six looks: each of the three sizes, once cell by cell and once line by line.
 */
const LOOKS = [8, 10, 12].flatMap(size => [false, true].map((byLine): Look => ({ size, byLine })))

/**
 * Hyphens and blanks are where a cell breaks its text, so they are left out of the comparison.
 */
const bare = (text: string) => text.replace(/[\s-]/g, '')

for (const [name, { list, columns, rows, isCentred, breaksWords }] of Object.entries(PAPERS))
  test(`what is to go from ${name} is found, and nothing else`, async () => {
    // The brackets are notes for the test and must not be drawn.
    const plain = rows.map(row => row.map(text => text.replace(/[[\]]/g, '')))
    // A paper that breaks words keeps three of the six looks, those written cell by cell.
    const looks = LOOKS.filter(({ byLine }) => !(byLine && breaksWords))
    // Each look gets a page of its own in one document, so the number of a page is also the place
    // of its look in `looks`.
    const pages = looks.map(look =>
      table(columns, plain, { ...look, isCentred: isCentred && !look.byLine })
    )
    const doc = (await openFile(await placedPdf(pages)))!
    const search = searchOf(
      { words: '', pats: [], custom: '', ...list },
      { wholeWords: true, matchCase: false }
    )!
    const job = { signal: new AbortController().signal, step() {} }
    const { found } = await findForRedaction(doc, search, job)
    // Takes what is inside the brackets, "$39,380" from "[$39,380]". A cell without them gives an
    // empty list, which `flatMap` drops.
    const wanted = rows.flat().flatMap(text => /\[(.*)\]/.exec(text)?.[1] ?? [])
    for (const [page, look] of looks.entries()) {
      const text = await doc.engine.call('pageText', doc.id, page)
      // A page without a match may have no entry. The empty defaults let the comparison below fail
      // with its message instead of throwing.
      const { ranges = [] } = found.find(one => one.page === page) ?? {}
      // The letters are sorted before they are compared, because a broken address comes back as
      // several ranges, in an order that depends on the layout. A letter too many or too few still
      // fails the test.
      const letters = ranges.map(range => bare(textOf(text, ...range)))
      // What a cell breaks is marked line by line.
      assert.deepEqual(
        [...letters.join('')].sort().join(''),
        [...wanted.map(bare).join('')].sort().join(''),
        `${JSON.stringify(look)}: ${letters.join(' | ')}`
      )
    }
  })

test('a name that breaks in the only row of a table is found', async () => {
  const row: Placed[] = [
    ['Name', 72, 100],
    ['Schwarzenb', 152, 100],
    ['erger', 152, 112],
    ['Berlin', 232, 100]
  ]
  // The rules enclose both lines of text from 88 to 118, with none between them. That makes
  // "Schwarzenb" and "erger" two lines of one cell rather than two rows.
  const drawGrid = (page: PDFPage) => {
    for (const x of [68, 148, 208, 288]) drawRule(page, x, 88, x, 118)
    for (const y of [88, 118]) drawRule(page, 68, y, 288, y)
  }
  const doc = (await openFile(await placedPdf([row], drawGrid)))!
  const list = { words: 'Schwarzenberger', pats: [], custom: '' }
  const search = searchOf(list, { wholeWords: true, matchCase: false })!
  const job = { signal: new AbortController().signal, step() {} }
  const { found } = await findForRedaction(doc, search, job)
  // One sample with the line break inside: the two parts count as one match, and the other cells
  // add none.
  assert.deepEqual(found[0]?.samples, ['Schwarzenb\nerger'])
})

/** Its lines are numbered in the margin, and each is long enough to show where the text begins. */
const PLEADING = [
  'The witness stated that she had seen the delivery on the evening of 12 May, when Clara',
  'Montgomery opened the gate. See also the account that is given at the following address:',
  'https://records.example/cases/2026/witnesses/statements/of-the-first-hearing/of-may/montgo',
  'mery-clara.pdf which was read out. Nobody else remembers that the gate had been open on',
  'that evening. The driver left at once and did not speak to anybody before he had reached',
  'the yard of the company, where the goods were unloaded and counted by two other persons.',
  'The court has heard both of them, and the parties have had the occasion to ask questions.'
]

test('a name and an address that go on behind the number of the next line are found', async () => {
  // Number and text have the same height, so the "2" of the margin stands between "Clara" and
  // "Montgomery", and the "4" between the two parts of the address.
  const numbered = PLEADING.flatMap((text, i): Placed[] => [
    [String(i + 1), 50, 100 + 14 * i],
    [text, 80, 100 + 14 * i]
  ])
  const doc = (await openFile(await placedPdf([numbered])))!
  const list = { words: 'Clara Montgomery', pats: ['url'], custom: '' }
  const search = searchOf(list, { wholeWords: true, matchCase: false })!
  const job = { signal: new AbortController().signal, step() {} }
  const { found } = await findForRedaction(doc, search, job)
  // Each match is expected as two ranges, one on each line, so that the number in the margin
  // between them is not marked.
  const text = await doc.engine.call('pageText', doc.id, 0)
  assert.deepEqual(
    found[0]!.ranges.map(range => textOf(text, ...range)),
    ['Clara', 'Montgomery', PLEADING[2], 'mery-clara.pdf']
  )
})

test('a phone number is found in a justified line that has few words', async () => {
  // LibreOffice draws each word by itself, without blanks.
  const column = (x: number): Placed[] => [
    ['The lift will stand still for two days, since', x, 100],
    ['its cables are renewed. Ask Nadia Nowak', x, 112],
    ['(0221', x, 124],
    ['555', x + 90, 124],
    ['0258,', x + 178, 124],
    ['from Monday to Friday) for all the details.', x, 136]
  ]
  // The second column repeats the first 240 further right at the same heights. The parts of the
  // number lie about 90 apart, so the wide blanks inside a column must not be taken for the space
  // between columns.
  const doc = (await openFile(await placedPdf([[...column(50), ...column(290)]])))!
  const list = { words: '', pats: ['phone'], custom: '' }
  const search = searchOf(list, { wholeWords: true, matchCase: false })!
  const { found } = await findForRedaction(doc, search, {
    signal: new AbortController().signal,
    step() {}
  })
  // Once for each column. The comma behind the number is not part of it, while the bracket in
  // front is, though it closes only on the next line.
  assert.deepEqual(found[0]?.samples, ['(0221 555 0258', '(0221 555 0258'])
})

test('a phone number is found where the lines around it are stretched as well', async () => {
  // Each line with several words is stretched to this width, so wide gaps are usual here and say
  // nothing about columns.
  const width = 230
  const lines = [
    'The office answers all questions about leases.',
    'Marek Montgomery',
    '(030/555 074,',
    'marek.montgomery@long-company-name.ex',
    'ample) can be called until the evening, and Ada',
    'Underwood (+49 89 555 00439,',
    'ada.underwood@accounts.example) at noon.'
  ]
  const placed = lines.flatMap((line, i): Placed[] => {
    const words = line.split(' ')
    const widths = words.map(word => font.widthOfTextAtSize(word, 10))
    // The room that the words leave is shared out evenly between them. A line with a single word
    // divides by 0, but its word is placed at 50 before the gap is added, so the result is never
    // used.
    const gap = (width - widths.reduce((sum, own) => sum + own, 0)) / (words.length - 1)
    let x = 50
    return words.map((word, n) => {
      // Held before `x` moves on to the start of the next word.
      const at = x
      x += widths[n]! + gap
      return [word, at, 100 + 12 * i]
    })
  })
  const doc = (await openFile(await placedPdf([placed])))!
  const list = { words: '', pats: ['phone'], custom: '' }
  const search = searchOf(list, { wholeWords: true, matchCase: false })!
  const job = { signal: new AbortController().signal, step() {} }
  const { found } = await findForRedaction(doc, search, job)
  // Both numbers follow an open bracket and end before a comma. The broken mail address between
  // them must not add a match.
  assert.deepEqual(found[0]?.samples, ['(030/555 074', '(+49 89 555 00439'])
})

test('a phone number goes on behind the number of the next line of a short text', async () => {
  const lines = [
    'Rosa Meyer stated that she',
    'had seen the gate, and that',
    'the driver left at noon. His',
    'number is (030/555',
    '0747), as far as she can',
    'recall it today. The court',
    'has heard both of them, and',
    'nobody else remembers what',
    'was said at the gate. They',
    'are free to go home again.'
  ]
  // The number 5 in the margin comes between "(030/555" and "0747". The lines are short and few,
  // so there is less to show where the margin ends than in the pleading above.
  const numbered = lines.flatMap((text, i): Placed[] => [
    [String(i + 1), 50, 100 + 16 * i],
    [text, 75, 100 + 16 * i]
  ])
  const doc = (await openFile(await placedPdf([numbered])))!
  const list = { words: '', pats: ['phone'], custom: '' }
  const search = searchOf(list, { wholeWords: true, matchCase: false })!
  const job = { signal: new AbortController().signal, step() {} }
  const { found } = await findForRedaction(doc, search, job)
  // Two samples for one phone number, since the 5 between its halves is not a part of it.
  assert.deepEqual(found[0]?.samples, ['(030/555', '0747'])
})
