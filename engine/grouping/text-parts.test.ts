/*
 * Builds small PDFs in memory, opens them under the id "a" and compares the text parts, columns or
 * table rows found on page 0 with the expected ones. Two builders write raw PDF objects with a
 * structure tree, so that a test can choose what the tags say; the other tests draw texts at given
 * places with placedPdf. partsOf and rowsOf turn the results into plain strings and arrays that
 * can be compared. The tests share one set of documents, so a file has to be opened right before
 * the OPS calls that ask about it.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { degrees, rgb } from '@cantoo/pdf-lib'
import { pageRows } from '../../page/convert/layout/page-rows'
import { unpack } from '../../page/convert/layout/unpack'
import { type Decorate, type Placed, placedPdf, stacked } from '../../tests/laid-out'
import { fileOf, stream } from '../../tests/raw-pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()

/** Each text with its MCID, at a place from the top left. */
type Shown = [text: string, mcid: number | null, x: number, y: number]

/**
 * A heading, a paragraph, and a table of three rows whose second one lacks a cell, as browsers write it. Its
 * columns stand so close that places alone tell little.
 */
const SHOWN: Shown[] = [
  ['Stock', 0, 20, 20],
  ['Checked on 12', 1, 20, 40],
  ['May by two.', 1, 20, 52],
  ['Item', 2, 20, 80],
  ['No.', 3, 62, 80],
  ['Price', 4, 84, 80],
  ['Oak shelf', 5, 20, 100],
  ['and bolts', 5, 20, 111],
  ['7.50', 6, 84, 100],
  ['Bolt', 7, 20, 130],
  ['12', 8, 66, 130],
  ['500.20', 9, 78, 130]
]
/**
 * The MCIDs of the table's cells. 0 and 1 are the heading and the paragraph, which have elements
 * of their own outside the table.
 */
const TABLE = [2, 3, 4, 5, 6, 7, 8, 9]

/** `rowOf`: which row the tags put each cell into. */
function tagged(shown: Shown[], rowOf: (mcid: number) => number): Uint8Array {
  // PDF counts y from the bottom, so a text 20 from the top of this page of 200 is written at 180.
  // Tm sets the place outright, so no text depends on the one before it. A text without an MCID
  // gets no marked content at all, and thus no tag.
  const marked = shown.map(([text, mcid, x, y]) => {
    const drawn = `1 0 0 1 ${x} ${200 - y} Tm (${text}) Tj`
    return mcid === null ? drawn : `/X <</MCID ${mcid}>> BDC ${drawn} EMC`
  })
  // Object numbers follow from the place in the array below, counted from 1: the table is object
  // 11, its rows 12 to 14, its cells 15 to 22. Another object put in before them would shift these
  // numbers and the references written out in the strings.
  const [table, rows, cells] = [11, 12, 15]
  // The cells start at MCID 2, so MCID 5 is object 15 + 5 - 2 = 18. The same sum stands in the
  // ParentTree, whose array is looked up by MCID and must therefore keep their order.
  const kids = (row: number) =>
    TABLE.filter(mcid => rowOf(mcid) === row).map(mcid => `${cells + mcid - 2} 0 R`)
  // The cells have the type Cell, which the RoleMap turns into TD, so this also covers the lookup
  // of roles. The rows' K and the cells' P both come from rowOf and so agree with each other, even
  // where they disagree with the page.
  return fileOf([
    '<</Type/Catalog/Pages 2 0 R/StructTreeRoot 6 0 R/MarkInfo<</Marked true>>>>',
    '<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 200 200]>>',
    '<</Type/Page/Parent 2 0 R/StructParents 0/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>>>',
    stream(`BT /F 10 Tf ${marked.join(' ')} ET`),
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>',
    '<</Type/StructTreeRoot/K 8 0 R/ParentTree 7 0 R/RoleMap<</Cell/TD>>>>',
    `<</Nums[0[9 0 R 10 0 R ${TABLE.map(mcid => `${cells + mcid - 2} 0 R`).join(' ')}]]>>`,
    '<</S/Document/P 6 0 R/K[9 0 R 10 0 R 11 0 R]>>',
    '<</S/H1/P 8 0 R/K 0>>',
    '<</S/P/P 8 0 R/K 1>>',
    '<</S/Table/P 8 0 R/K[12 0 R 13 0 R 14 0 R]>>',
    ...[0, 1, 2].map(row => `<</S/TR/P ${table} 0 R/K[${kids(row).join(' ')}]>>`),
    ...TABLE.map(mcid => `<</S/Cell/P ${rows + rowOf(mcid)} 0 R/K ${mcid}>>`)
  ])
}

/**
 * MCIDs 2 to 4 are row 0, 5 and 6 row 1, and 7 to 9 row 2, just as the texts stand on the page.
 */
const asPrinted = (mcid: number) => (mcid < 5 ? 0 : mcid < 7 ? 1 : 2)

async function rowsOf(file: Uint8Array) {
  docs.open('a', file)
  return pageRows(unpack(await OPS.pageSource(docs, 'a', 0)))
}

/** The text of each part, with "|" between its lines. */
function partsOf(file: Uint8Array): string[] {
  docs.open('a', file)
  const { chars } = OPS.pageText(docs, 'a', 0)
  // A range is the start and end of a slice of chars, with the end left out. Ranges of one line
  // are joined with "+", so a gap that splits a line shows in the expected text.
  return OPS.textParts(docs, 'a', 0).map(({ lines }) =>
    lines
      .map(({ ranges }) => ranges.map(range => chars.slice(...range).join('')).join('+'))
      .join('|')
  )
}

test('tags tell the cells of a table, and what is one cell or paragraph', async () => {
  const file = tagged(SHOWN, asPrinted)
  // The heading and the paragraph come before the table, hence the last three rows. The empty
  // string is the cell that the second row lacks: 7.50 has to stay below Price and not move to No.
  assert.deepEqual((await rowsOf(file)).slice(-3), [
    ['Item', 'No.', 'Price'],
    ['Oak shelf and bolts', '', '7.50'],
    ['Bolt', '12', '500.20']
  ])
  // In Helvetica of 10 points "12" is about 11 wide, so it ends near 77, and 500.20 starts at 78.
  // That gap is narrower than a blank, yet the two must be parts of their own.
  const parts = partsOf(file)
  for (const part of ['Checked on 12|May by two.', 'Oak shelf|and bolts', '12', '500.20'])
    assert.ok(parts.includes(part), `${part} is in ${parts.join(', ')}`)
})

/** Each element of a page's structure with the one that it stands in, and the texts that each has. */
function structured(elements: [type: string, parent?: number][], texts: Shown[]): Uint8Array {
  // Here the MCID is the index of the text, and the second item of a Shown names its element
  // instead. The ParentTree below links the two, so several texts can share one element.
  const marked = texts.map(
    ([text, , x, y], mcid) => `/X <</MCID ${mcid}>> BDC 1 0 0 1 ${x} ${400 - y} Tm (${text}) Tj EMC`
  )
  // The elements start at object 9, and a parent is given by its index: ['Formula', 2] stands in
  // object 11. An element without a parent hangs on the Document, object 8.
  const [root, first] = [8, 9]
  return fileOf([
    '<</Type/Catalog/Pages 2 0 R/StructTreeRoot 6 0 R/MarkInfo<</Marked true>>>>',
    '<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 400 400]>>',
    '<</Type/Page/Parent 2 0 R/StructParents 0/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>>>',
    stream(`BT /F 10 Tf ${marked.join(' ')} ET`),
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>',
    `<</Type/StructTreeRoot/K ${root} 0 R/ParentTree 7 0 R>>`,
    `<</Nums[0[${texts.map(([, element]) => `${first + element!} 0 R`).join(' ')}]]>>`,
    '<</S/Document/P 6 0 R>>',
    ...elements.map(
      ([type, parent]) => `<</S/${type}/P ${parent === undefined ? root : first + parent} 0 R>>`
    )
  ])
}

/**
 * Both lines break off within a sentence, so a third one has to follow for the paragraph to end.
 */
const PROSE = [
  'The umbrella was common in most countries when he died, and',
  'the ribs of steel made it much lighter. It is now very easy to'
]

test('a formula belongs to the sentence that it stands in, and else to none', () => {
  const texts: Shown[] = [
    ['The area is', 0, 20, 40],
    ['A = 3r', 1, 76, 40],
    ['for each of them.', 0, 110, 40],
    ['B = 4r', 3, 60, 70],
    ['C = 5r', 4, 60, 100]
  ]
  // The first formula has a P as its parent and takes over that block, so the line stays whole.
  // The other two stand in a Sect, which is no text, and each becomes a block by itself.
  const file = structured([['P'], ['Formula', 0], ['Sect'], ['Formula', 2], ['Formula', 2]], texts)
  assert.deepEqual(partsOf(file), ['The area is A = 3r for each of them.', 'B = 4r', 'C = 5r'])
})

test('tags that name more or less than a paragraph are none', () => {
  // The baselines are at 40, 52, 64 and 88: the last line stands apart by twice the usual pitch.
  // taggedParts joins pieces with the same tag only where the gap is smaller than the height of a
  // line.
  const shown = (elementOf: (line: number) => number): Uint8Array =>
    structured(
      [['P'], ['P'], ['P'], ['P']],
      [...PROSE, 'carry.', 'Description of terms'].map((text, i) => [
        text,
        elementOf(i),
        20,
        40 + 12 * i + (i === 3 ? 12 : 0)
      ])
    )
  const parts = [[...PROSE, 'carry.'].join('|'), 'Description of terms']
  // All of the page is one, or each line is.
  for (const elementOf of [() => 0, (i: number) => i])
    assert.deepEqual(partsOf(shown(elementOf)), parts)
})

test('the numbers that count the lines of a paper stand between no two of them', () => {
  const texts = ['The witness gave the name of Ann', 'Smith, and left.', '', '', 'Next day']
  const shown = Array.from({ length: 12 }, (_, i): Shown[] => [
    [String(i + 1), null, 10, 16 + 14 * i],
    ...(texts[i] ? [[texts[i], null, 30, 16 + 14 * i] as Shown] : [])
  ])
  // None of these texts has an MCID, so the tags of the table say nothing about them, and
  // asPrinted merely fills a parameter.
  const parts = partsOf(tagged(shown.flat(), asPrinted))
  assert.ok(parts.includes('The witness gave the name of Ann|Smith, and left.'), parts.join(', '))
})

test('a short line below a picture that most lines leave room for ends its paragraph', async () => {
  const line = 'Most lines of this paragraph have to leave some room for a picture'
  const last = [
    'The lines below it start at the left margin, as all of them did before',
    'it came.'
  ]
  // Nine long lines put the usual left margin at 250, so "it came." at 72 looks like a note beside
  // the text. What keeps it in is that nothing stands on its own line and a long line runs right
  // above it.
  const shown: Placed[] = [
    ...stacked(Array<string>(9).fill(line), 250, 100),
    ...stacked(last, 72, 220)
  ]
  const parts = partsOf(await placedPdf([shown]))
  assert.ok(parts.includes(last.join('|')), parts.join(', '))
})

test('the lines of a slide’s box belong together, whatever stands in the boxes beside it', async () => {
  const text = ['The costs are shared', 'equally, as long as both', 'sides agree.']
  // "Repairs" and "Keys" are level with the second line of the text, at 120, and would come
  // between its lines if the page were read straight across.
  const shown: Placed[] = [
    ...stacked(text, 60, 100, { pitch: 20 }),
    ['Repairs', 250, 120],
    ['Keys', 420, 120]
  ]
  const drawBoxes: Decorate = page => {
    // Rectangles are placed by their lower edge, from the bottom of a page 792 high. These reach
    // from 85 to 150 below the top, around all three lines.
    for (const x of [50, 220, 390])
      page.drawRectangle({ x, y: 792 - 150, width: 150, height: 65, color: rgb(1, 0.8, 0.6) })
  }
  const parts = partsOf(await placedPdf([shown], drawBoxes))
  assert.ok(parts.includes(text.join('|')), parts.join(', '))
})

test('so do those that are centred, in each of the boxes', async () => {
  const texts: [x: number, text: string][][] = [
    [
      [57.4, 'Anyone who cannot come tells'],
      [89.3, 'the office before'],
      [110.5, 'Friday.']
    ],
    [
      [242.4, 'The lift will stand still for'],
      [253.8, 'two days while it is'],
      [275.3, 'repaired.']
    ]
  ]
  // Both boxes have their lines at 100, 112 and 124, so height alone cannot tell them apart. The
  // heading stands outside, which leaves some text for the rest of the page.
  const shown = texts.flatMap(lines => lines.map(([x, text], i): Placed => [text, x, 100 + 12 * i]))
  const drawBoxes: Decorate = page => {
    for (const x of [50, 220])
      page.drawRectangle({ x, y: 792 - 140, width: 150, height: 55, color: rgb(1, 0.8, 0.6) })
  }
  const parts = partsOf(await placedPdf([[['House rules', 72, 50], ...shown]], drawBoxes))
  for (const lines of texts) {
    const text = lines.map(([, line]) => line).join('|')
    assert.ok(parts.includes(text), parts.join(', '))
  }
})

test('a long address goes on in its cell, however close the rows are', async () => {
  const rows = [
    ['Name', 'E-mail', 'Mobile'],
    ['Ada Lee', 'ada.lee@long-compa', '+49170123456'],
    ['', 'ny-name.example', '7'],
    ['Ben Ray', 'ben.ray@accounts.e', '2125557788'],
    ['', 'xample.com', ''],
    ['Cora Day', 'cora@post.example', '2125557789']
  ]
  // Empty cells draw nothing. The rest of an address thus stands 12 below its start, the same
  // distance as between two real rows, with no name to its left.
  const shown = rows.flatMap((row, i) =>
    row.flatMap((text, c): Placed[] => (text ? [[text, 60 + 100 * c, 100 + 12 * i]] : []))
  )
  const parts = partsOf(await placedPdf([shown]))
  for (const cell of [
    'ada.lee@long-compa|ny-name.example',
    '+49170123456|7',
    'ben.ray@accounts.e|xample.com'
  ])
    assert.ok(parts.includes(cell), parts.join(', '))
})

/** One line, with the words at these places. */
const LINES: Record<string, [string, Placed[]]> = {
  'figures that stand apart in a line of text are apart': [
    'In columns:+ 612+ 345',
    [
      ['In columns:', 60, 100],
      ['612', 140, 100],
      ['345', 190, 100]
    ]
  ],
  'the words of a stretched line are not': [
    'call +49 221 5550147 today',
    [
      ['call', 60, 100],
      ['+49', 98, 100],
      ['221', 138, 100],
      ['5550147', 177.7, 100],
      ['today', 239.6, 100]
    ]
  ]
}

// A blank before a figure belongs to the range that starts there, hence "+ 612". A gap splits a
// line where it is more than 1.5 times the narrowest one, which the nearly even gaps of the
// stretched line never are.
for (const [what, [part, words]] of Object.entries(LINES))
  test(what, async () => assert.deepEqual(partsOf(await placedPdf([words])), [part]))

test('the shorter of two columns is no note in the margin of the other', async () => {
  const short = Array<string>(6).fill('and lines on the left are a little shorter')
  const long = 'The lines of the right column are more, and they are longer, too'
  const shown: Placed[] = [
    ...stacked(short, 60, 100),
    ...stacked(Array<string>(9).fill(long), 300, 100)
  ]
  const parts = partsOf(await placedPdf([shown]))
  // Only the beginning is compared, because the last line has no full stop and the paragraph may
  // go on in the next column.
  assert.ok(
    parts.some(part => part.startsWith(short.join('|'))),
    parts.join(', ')
  )
})

test('the page numbers of a table of contents are no notes in its margin', async () => {
  const entries = Array.from({ length: 8 }, (_, i) =>
    `${i + 1}.1 Commands ${'. '.repeat(60)}`.trim()
  )
  // The page numbers run from 3 to 10. That is a row of eight, too few to be taken for line
  // numbers, so each stays with its entry.
  const shown = entries.flatMap((entry, i): Placed[] => [
    [entry, 60, 100 + 12 * i],
    [String(i + 3), 500, 100 + 12 * i]
  ])
  const parts = partsOf(await placedPdf([shown]))
  assert.equal(parts.length, entries.length, parts.join(', '))
})

test('the points of an exam stand between no two lines of a question', async () => {
  const question = [
    'Work out her average speed on the way to school and back, in kilometres per hour',
    'and in metres per second.'
  ]
  // The points stand level with the first line of their question, so in reading order they would
  // come before its second line. Three of them, right of all other text, are enough for
  // lineNumbers to set them aside.
  const shown = [100, 150, 200].flatMap((y, i): Placed[] => [
    ...stacked(question, 60, y),
    [`(${i + 2})`, 500, y]
  ])
  const parts = partsOf(await placedPdf([shown]))
  assert.deepEqual(parts.sort(), ['(2)', '(3)', '(4)', ...Array(3).fill(question.join('|'))])
})

test('a note in the margin is a text of its own, with its figures', async () => {
  const line = 'The lines of the text beside the note are as long as those of a letter mostly are'
  const note = ['Please call Ada', 'Lee at 555 0147', 'before noon.']
  // The letters in the note make notesOf lay it out as a text, which keeps 555 0147 within its
  // line. Without any letters each phrase would be a part by itself.
  const shown = [...stacked(Array<string>(9).fill(line), 60, 100), ...stacked(note, 450, 112)]
  const parts = partsOf(await placedPdf([shown]))
  assert.ok(parts.includes(note.join('|')), parts.join(', '))
})

test('hexadecimal numbers that count lines are parts of their own', async () => {
  // Number() reads "0x1" to "0xc" as 1 to 12, so they count up like decimal ones. notesOf has to
  // ask the same, or the letter x would make them a note of twelve lines.
  const numbers = Array.from({ length: 12 }, (_, i) => `0x${(i + 1).toString(16)}`)
  const parts = partsOf(await placedPdf([stacked(numbers, 60, 100)]))
  assert.deepEqual(parts, numbers)
})

test('a sentence goes on in the next column, also where the file has line by line of both', async () => {
  const left = [
    ...Array<string>(9).fill('The witness told the court about a delivery on'),
    'Monday with Clara'
  ]
  const right = [
    'Montgomery at the gate',
    ...Array<string>(9).fill('at once, as the other witness had stated before')
  ]
  // The lines are written in turn, left and right, so the order in the file is of no help in
  // finding the columns.
  const shown = left.flatMap((text, i): Placed[] => [
    [text, 60, 100 + 12 * i],
    [right[i]!, 320, 100 + 12 * i]
  ])
  const parts = partsOf(await placedPdf([shown]))
  // Parts are joined with commas here and lines with "|", so this text can only be found if both
  // lines are in one part.
  assert.ok(parts.join().includes('Clara|Montgomery'), parts.join(', '))
})

test('on a page upside down or on its side, parts are what they are on the upright one', async () => {
  const shown: Placed[] = [
    ['Owner: Mrs Thandeka Moore', 60, 100],
    ['12 Mill Road', 380, 100],
    ...stacked(['A cat of seven years, who has', 'lost 300 g since April.'], 60, 160)
  ]
  const turned = (angle: number) =>
    placedPdf([shown], page => {
      // This changes how the page is shown and leaves the coordinates of the text as they were.
      page.setRotation(degrees(angle))
    })
  const upright = await partsOf(await turned(0))
  assert.equal(upright.length, 3)
  for (const angle of [90, 180, 270]) {
    const file = await turned(angle)
    // The order of the parts may change with the angle, so both sides are sorted. toSorted leaves
    // upright as it is for the next angle.
    assert.deepEqual((await partsOf(file)).sort(), upright.toSorted())
    docs.open('a', file)
    assert.equal(OPS.objectParts(docs, 'a', 0).parts.length, 3)
  }
})

test('the columns of a page are one area each, also below a gap', async () => {
  const lines = Array<string>(9).fill('Some lines of a column that goes on below')
  const shown: Placed[] = [72, 320].flatMap(x => [
    ...stacked(lines, x, 100),
    ...stacked(lines, x, 400)
  ])
  docs.open('a', await placedPdf([[['A title over both', 250, 60], ...shown]]))
  const { columns } = OPS.objectParts(docs, 'a', 0)
  // One band with two columns, at x 72 and 320. From the first line at 100 to the lower stack at
  // 400 are 300 points already, so a height that rounds to 4 shows that the column goes on across
  // the gap. Rounding keeps the exact bounds of the letters out of it.
  assert.deepEqual(
    columns.map(band => band.map(({ x, h }) => [Math.round(x / 10), Math.round(h / 100)])),
    [
      [
        [7, 4],
        [32, 4]
      ]
    ]
  )
})

test('the labels of a form are no column beside its answers', async () => {
  const labels = ['Name', 'Department', 'First day', 'Last day', 'Days', 'Kind']
  // Word processors write the fields last.
  const small = { size: 8 }
  // The labels are 27 apart, and few have an answer: the three kinds stand level with "Kind" at
  // 220, and "Yes" is one point below the line at 336.
  const shown: Placed[] = [
    ...stacked(labels, 57, 85, { pitch: 27 }),
    ...stacked(['Deputy', 'Remarks'], 57, 256, { pitch: 27 }),
    ['I have informed my team', 57, 336],
    ...['Paid', 'Unpaid', 'Special'].map((kind, i): Placed => [kind, 239 + 85 * i, 220, small]),
    ['leave', 418, 230, small],
    ['Yes', 239, 337, small]
  ]
  docs.open('a', await placedPdf([shown]))
  assert.deepEqual(OPS.objectParts(docs, 'a', 0).columns, [])
})

test('tags that disagree with the page are no table', async () => {
  // The first and the last row have changed places in the tags alone.
  const swapped = (mcid: number) => (mcid === 5 ? 2 : mcid === 9 ? 1 : asPrinted(mcid))
  // The tags now put "Oak shelf and bolts" into the last row, beside "Bolt", and 500.20 into the
  // second. Following them would merge two cells that stand on different lines.
  const rows = await rowsOf(tagged(SHOWN, swapped))
  assert.ok(!rows.some(([first]) => first?.includes('shelf') && first.includes('Bolt')))
  // Text that no tag knows stands in the table.
  const foreign: Shown[] = [...SHOWN, ['SOLD', null, 20, 120]]
  // SOLD is drawn at 120, between the second and the third row. It may end up in any cell, but it
  // must not get lost.
  assert.ok((await rowsOf(tagged(foreign, asPrinted))).flat().join(' ').includes('SOLD'))
})
