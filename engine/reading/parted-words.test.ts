/*
 * Builds small PDFs and checks which typed words a search finds when the page shows them in parts:
 * over the lines of a narrow cell, behind a large first letter, letter by letter, or beside the
 * number of a footnote. Beside the words that must be found stand joins that must not be, such as
 * the end of one cell with the start of another. The tests share one set of documents and open
 * their files under the same name, so each has to open its own before it searches. Where a search
 * gets the flag 2, it takes whole words only.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { rgb, StandardFonts } from '@cantoo/pdf-lib'
import { placedPdf } from '../../tests/laid-out'
import { makePdf } from '../../tests/pdf'
import { fileOf, stream } from '../../tests/raw-pdf'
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
    // No rules are drawn, so only distances show the cells: 11 points from line to line within
    // one, 17 from 489 down to the next row at 472.
    for (const [text, x, y] of CELLS) pdf.getPage(0).drawText(text, { x, y, size: 9 })
  })
  OPS.open(docs, 'doc', file)
  const count = (query: string, flags = 0) => OPS.search(docs, 'doc', 0, query, flags).length
  // Twice, because the second time the page's text is known.
  for (const _ of [1, 2]) {
    const [hit, another] = OPS.search(docs, 'doc', 0, 'Petersen@NorthernOffice.com')
    // One hit with a rectangle for each of the two lines. A second hit would mean that the joined
    // word is counted twice.
    assert.deepEqual([hit?.rects.length, another], [2, undefined])
    assert.equal(count('jo.petersen@northernoffice.com', 2), 1)
    assert.equal(count('jo.petersen@northernoffice', 2), 1)
    // A whole word may end before the dot of "office.com", but not within "office".
    assert.equal(count('jo.petersen@northernoff', 2), 0)
    // The first two would join lines of running text, "to" with "gether" and "in" with
    // "formation"; the others would join cells of different rows.
    for (const word of ['together', 'information', 'PetersenSmith', '1975ann'])
      assert.equal(count(word), 0, word)
  }
})

test('a column that breaks its lines anywhere is known by them', async () => {
  const column = [
    'Agnes Brz',
    'eczysz',
    'Tom Gudmu',
    'ndson',
    'Sean Suil',
    'leabhain',
    'Ann Peter',
    'sen'
  ]
  const file = await makePdf([{}], pdf => {
    // In Courier each character is 0.6 of the size wide. The upper lines have nine characters
    // each, so all end 48.6 points from the left edge, as lines of a full cell do.
    const font = pdf.embedStandardFont(StandardFonts.Courier)
    // Two lines make a cell: they stand 11 points apart, and the next cell begins 17 lower. For i
    // = 0, 1, 2, 3 this gives 500, 489, 472, 461.
    const yOf = (i: number) => 500 - 11 * i - 6 * Math.floor(i / 2)
    for (const [i, text] of column.entries())
      pdf.getPage(0).drawText(text, { x: 72, y: yOf(i), size: 9, font })
    // Only the upper line of each cell has a neighbour in the second column.
    for (const i of [0, 2, 4, 6])
      pdf.getPage(0).drawText(`0${i}/11`, { x: 172, y: yOf(i), size: 9 })
  })
  OPS.open(docs, 'doc', file)
  // A break within a name is bridged, but the blank between two names still counts, and the end of
  // one cell doesn't join the start of the next.
  for (const [word, count] of [
    ['Gudmundson', 1],
    ['Sean Suilleabhain', 1],
    ['SeanSuilleabhain', 0],
    ['eczyszTom', 0]
  ] as const)
    assert.equal(OPS.search(docs, 'doc', 0, word).length, count, word)
})

test('names in the narrow cells of a single row are found, whatever apostrophe they have', async () => {
  const rule = { borderWidth: 1, borderColor: rgb(0, 0, 0) }
  const cells = [
    ['O’Call', 'aghan', '-', 'Whitfie', 'ld'],
    ['Keep', 'me']
  ]
  const file = await makePdf([{}], async pdf => {
    const font = pdf.embedStandardFont(StandardFonts.Helvetica)
    for (const [column, lines] of cells.entries()) {
      const x = 72 + 38 * column
      pdf.getPage(0).drawRectangle({ x, y: 440, width: 38, height: 66, ...rule })
      for (const [i, text] of lines.entries())
        pdf.getPage(0).drawText(text, { x: x + 2, y: 494 - 12 * i, size: 11, font })
    }
  })
  OPS.open(docs, 'doc', file)
  // The page has a curly apostrophe and a plain hyphen. The first query differs in the apostrophe,
  // the second in its non-breaking hyphen, and both must match across all five lines.
  for (const word of ["O'Callaghan-Whitfield", 'O’Callaghan‑Whitfield'])
    assert.equal(OPS.search(docs, 'doc', 0, word).length, 1, word)
})

/**
 * Td counts from the start of the line before, so moves add up: in the first entry, lines begin at
 * (50, 100) and (50, 88), and the large N stands at (20, 76), reaching up beside them. Numbers in
 * TJ are thousandths of the font size, and positive ones go back: at 10 points, 263 takes back
 * 2.63 of a blank's 2.78, so "Fabr" and "ic" nearly touch, while -278 opens a gap as wide as a
 * blank without having one.
 */
const PARTED: [content: string, text: string, found: string[], not: string[]][] = [
  [
    '/F 10 Tf 50 100 Td (ovak came) Tj 0 -12 Td (home at) Tj /F 40 Tf -30 -12 Td (N) Tj /F 10 Tf 30 0 Td (night) Tj',
    'Novak came home at night',
    ['Novak', 'night'],
    ['atnight']
  ],
  [
    '/F 40 Tf 20 100 Td (N) Tj /F 10 Tf 30 20 Td (ovak came home) Tj 0 -12 Td (at night) Tj',
    'N ovak came home at night',
    ['Novak', 'home'],
    ['homeat']
  ],
  [
    '/F 10 Tf 50 100 Td (ovak came) Tj 0 -12 Td (home at) Tj -30 -12 Td (night) Tj /F 40 Tf 0 9 Td (N) Tj',
    'N ovak came home at night',
    ['Novak', 'night'],
    ['homeat']
  ],
  [
    `/F 10 Tf 20 100 Td ${[...'MEYER'].map(letter => `(${letter}) Tj 14 0 Td`).join(' ')}`,
    'M E Y E R',
    ['Meyer'],
    ['Mey']
  ],
  [
    '/F 10 Tf 1.3 Tc 20 100 Td (Petrosyants and others) Tj',
    'Petrosyants and others',
    ['Petrosyants', 'others'],
    ['petrosyantsand']
  ],
  [
    '/F 10 Tf 20 100 Td [(Fabr) ( ) 263 (ic quar) ( ) 238 (tz)] TJ',
    'Fabric quartz',
    ['Fabric', 'quartz'],
    ['fabricquartz']
  ],
  [
    '/F 10 Tf 3 Tw 20 100 Td (Ann Smith-) Tj 56 0 Td (Jones met the ) Tj 75 0 Td (well-) Tj 27 0 Td (known) Tj',
    'Ann Smith-Jones met the well- known',
    ['Smith-Jones'],
    []
  ],
  ['/F 10 Tf 20 100 Td [(Vor-) -278 (und)] TJ', 'Vor- und', ['und'], []],
  [
    '/F 10 Tf 20 100 Td (www.post.example/) Tj 84 0 Td (of-) Tj 14 0 Td (the-year) Tj',
    'www.post.example/of-the-year',
    ['of-the-year'],
    []
  ]
]
for (const [content, text, found, not] of PARTED)
  test(`words that are set apart are found: ${text}`, () => {
    const font = '/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>'
    const file = fileOf([
      '<</Type/Catalog/Pages 2 0 R>>',
      '<</Type/Pages/Count 1/Kids[3 0 R]>>',
      `<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 200]/Contents 4 0 R${font}>>`,
      stream(`BT ${content} ET`)
    ])
    OPS.open(docs, 'doc', file)
    // Line breaks and runs of blanks count as one blank here, so an entry fixes the order and the
    // parting of words, not their lines.
    assert.equal(OPS.pageText(docs, 'doc', 0).chars.join('').replace(/\s+/g, ' ').trim(), text)
    const count = (query: string) => OPS.search(docs, 'doc', 0, query).length
    for (const word of found) assert.equal(count(word), 1, word)
    for (const word of not) assert.equal(count(word), 0, word)
  })

test("a footnote's number is no part of a whole word", async () => {
  const note = { size: 6 }
  const file = await placedPdf([
    [
      ['Hargreaves', 72, 100],
      ['12', 122.3, 96, note],
      ['Ulm7, 1Novak and', 72, 130],
      ['3', 72, 146, note],
      ['Meyer', 76, 150]
    ]
  ])
  OPS.open(docs, 'doc', file)
  const count = (query: string) => OPS.search(docs, 'doc', 0, query, 2).length
  assert.match(
    OPS.pageText(docs, 'doc', 0).chars.join(''),
    /Hargreaves12\s+Ulm7, 1Novak and\s+3Meyer/
  )
  // The small raised figures may be left out or typed. The 7 and the 1 have the size of their
  // words and belong to them, so "Ulm" and "Novak" alone are no whole words.
  const found = ['Hargreaves', 'Hargreaves12', 'Meyer', 'Ulm', 'Novak', 'reaves'].map(count)
  assert.deepEqual(found, [1, 1, 1, 0, 0, 0])
  // A search of many files has the text alone.
  const [text] = OPS.searchTexts(docs, 'doc', [0]).texts
  assert.match(text!, /Hargreaves¹²\s+Ulm7, 1Novak and\s+³Meyer/)
})

test('names are whole words beside the letters of notes and behind narrow gaps', async () => {
  const font = '/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>'
  const file = fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Count 1/Kids[3 0 R]>>',
    `<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 200]/Contents 4 0 R${font}>>`,
    stream(
      'BT /F 10 Tf 20 100 Td (Hargreaves) Tj /F 6 Tf 2 Ts (a) Tj 0 Ts /F 10 Tf (, Novaka) Tj 0 -20 Td [(Anna) -120 (Meyer)] TJ ET'
    )
  ])
  OPS.open(docs, 'doc', file)
  const count = (query: string) => OPS.search(docs, 'doc', 0, query, 2).length
  assert.match(OPS.pageText(docs, 'doc', 0).chars.join(''), /Hargreavesa, Novaka\s+AnnaMeyer/)
  // The raised small "a" is a note, but the last letter of "Novaka" isn't. The gap of 1.2 points
  // gives no blank in the text, yet it ends a word.
  assert.deepEqual(['Hargreaves', 'Novak', 'Anna', 'Meyer', 'Ann'].map(count), [1, 0, 1, 1, 0])
})

test('texts that nearly touch are words of their own', async () => {
  // Without any padding, cells stand less than a point apart. Letters may be set apart, and drawn one by one.
  const file = await makePdf([{}], pdf => {
    const font = pdf.embedStandardFont(StandardFonts.Helvetica)
    const draw = (text: string, x: number, y: number) =>
      pdf.getPage(0).drawText(text, { x, y, size: 10, font })
    draw('Castellanos', 72, 500)
    draw('Legal', 72 + font.widthOfTextAtSize('Castellanos', 10) + 0.8, 500)
    // Helvetica's L, e and d are 5.56 points wide at this size, so gaps of 1.04 stand within this
    // word, wider than the 0.8 that parts the two names above.
    for (const [i, letter] of [...'Leeds'].entries()) draw(letter, 72 + 6.6 * i, 470)
    draw('4301 31', 72, 440)
    draw('4311', 72 + font.widthOfTextAtSize('4301 31', 10) + 0.8, 440)
  })
  OPS.open(docs, 'doc', file)
  const count = (query: string) => OPS.search(docs, 'doc', 0, query, 2).length
  // Unlike the names, figures 0.8 points apart go on as one: "31" and "4311" are found together.
  assert.deepEqual(['Castellanos', 'Legal', 'Leeds', '314311'].map(count), [1, 1, 1, 1])
})
