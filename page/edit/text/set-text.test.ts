// Changing blocks of page text, from the page through to the real engine.

import assert from 'node:assert/strict'
import { test } from 'node:test'
import { PDFDocument, PDFName, StandardFonts } from '@cantoo/pdf-lib'
import { rightOf } from '../../../common/rects'
import { PageStream } from '../../../engine/content/page-stream'
import type { BlockChange } from '../../../engine/editing/editing-types'
import { EditedFile } from '../../../engine/file/edited-file'
import type { Ref } from '../../../engine/file/pdf-syntax'
import { startDocuments, untagged } from '../../../engine/testing'
import { drawnPdf } from '../../../tests/drawn-page'
import { startPage } from '../../../tests/page'
import { app } from '../../core/app'
import { Doc } from '../../core/document/doc'
import { pageBlocks } from '../blocks/blocks'
import '../fonts/prepare'
import { missingLooks } from './missing-looks'
import { overrunOf, pageOverrun } from './overrun'
import { runText } from './rich-runs'
import { blockRuns, changeBlock, changeBlocks } from './set-text'
import { roomsFor } from './text-edit'

const { bridge } = startPage()
bridge.fonts = async () => []
bridge.fontsCovering = async () => []

const doc = new Doc()
async function open(bytes: Uint8Array): Promise<void> {
  await doc.open(bytes)
  doc.invalidate('all')
}
const draw = async (content: string, rotate = 0) => open(await drawnPdf({ content, rotate }))
const text = (operators: string) => `BT /F1 10 Tf 12 TL 20 250 Td ${operators} ET`
const blocks = async () => (await pageBlocks(doc, 0)).blocks
const objects = async () => (await pageBlocks(doc, 0)).objs
const read = async () => runText(await blockRuns(doc, 0, (await blocks())[0]))
const lines = async () => (await blocks())[0].lines.map(line => line.text)

/** Changes the first block, saves the document and opens it again. */
async function change(wanted: BlockChange, family?: string): Promise<string[]> {
  const substituted = await changeBlock(doc, 0, (await blocks())[0], wanted, family)
  await open(await doc.saveBytes())
  return substituted
}
const replace = async (from: string, to: string) =>
  change({ runs: [{ text: (await read()).replace(from, to) }] })

const docs = await startDocuments()
async function contentStream(): Promise<string> {
  const file = new EditedFile(docs.engine, await doc.saveBytes())
  const [page] = file.list(file.dict(file.catalog.get('Pages')).get('Kids'))
  return new PageStream(file, page as Ref).content.text
}

const FIRST = '[(A) 80 (very first line of some words)] TJ'
const PARAGRAPH = text(
  `${FIRST} (and a second line that is long)' (and then a third line follows it)' (to the end)'`
)

const REFLOWED: [from: string, to: string, string[]][] = [
  [
    'second',
    'much longer second',
    [
      'Avery first line of some words',
      'and a much longer second',
      'line that is long and then a',
      'third line follows it to the end'
    ]
  ],
  [
    ' a second line that is',
    '',
    ['Avery first line of some words', 'and long and then a third line', 'follows it to the end']
  ],
  [
    'the end',
    'the\nend',
    [
      'Avery first line of some words',
      'and a second line that is long',
      'and then a third line follows it',
      'to the',
      'end'
    ]
  ]
]

for (const [from, to, expected] of REFLOWED)
  test(`lines flow on when "${from}" becomes ${JSON.stringify(to)}`, async () => {
    await draw(PARAGRAPH)
    await replace(from, to)
    assert.deepEqual(await lines(), expected)
  })

test('a word that has become short moves up to the line that had no room for it', async () => {
  await draw(text("(one two three) Tj (internationally known words)' (and the end of them all)'"))
  await replace('internationally', 'inter')
  assert.match((await lines())[0]!, /^one two three inter/)
})

test('words that an insertion has pushed to the next line come back when it is deleted', async () => {
  // Each line has the words that fit in 170 points.
  const ragged = [
    'one two three four five six seven',
    'eight nine ten eleven twelve',
    'thirteen and'
  ]
  const stretched = ragged.map((line, i) => `${i < 2 ? 0.2 + i : 0} Tw (${line})'`)
  for (const written of [ragged.map(line => `(${line})'`), stretched]) {
    await draw(text(written.join(' ')))
    const before = await lines()
    await replace('three', 'three long and longer')
    assert.notDeepEqual(await lines(), before)
    await replace(' long and longer', '')
    assert.deepEqual(await lines(), before)
    await replace('seven', 'somewhat seven')
    assert.notDeepEqual(await lines(), before)
    await replace('somewhat ', '')
    assert.deepEqual(await lines(), before)
  }
})

test('a heading in a side bar wraps there, also when the text beside it stands half a line lower', async () => {
  const beside = "BT /F1 10 Tf 12 TL 130 256 Td (beside the bar)' (more of it)' ET"
  for (const others of ['', beside]) {
    await draw(`0.8 g 10 100 100 190 re f 0 g ${text('(Heading) Tj')} ${others}`)
    await replace('Heading', 'Heading with many more words')
    const [{ box, lines }] = await blocks()
    assert.equal(lines.length, 2)
    assert.ok(box.x + box.w < 110)
  }
})

test('a heading wraps before the column beside it, of which no line is level with it', async () => {
  const column = "110 264 Td (a line of the other column) Tj (and one more of them)'"
  await draw(`${text('(Heading) Tj')} BT /F1 10 Tf 28 TL ${column} ET`)
  const find = async () => (await blocks()).find(({ text }) => text.startsWith('Heading'))!
  await changeBlock(doc, 0, await find(), { runs: [{ text: 'Heading with many more words' }] })
  doc.invalidate('all')
  const heading = await find()
  assert.ok(heading.box.x + heading.box.w < 110)
})

test('a label wraps before the box that is to be filled in, and before a side bar', async () => {
  for (const box of ['110 240 150 20 re S', '0.8 g 110 10 150 250 re f 0 g']) {
    await draw(`${box} ${text('(Street) Tj')}`)
    await replace('Street', 'Street and number of the house')
    const [{ box: label, lines }] = await blocks()
    assert.equal(lines.length, 2)
    assert.ok(label.x + label.w < 110)
  }
})

test('a justified paragraph keeps its edges and indent, and a hyphen goes when its word is whole', async () => {
  const justified = [
    '10 0 Td [(nnnn) -300 (nnnn) -300 (nnnn) -300 (hyphen-)] TJ',
    '-10 -12 Td [(ated) -818 (nnnn) -818 (nnnn) -818 (nnnnnn)] TJ',
    '0 -12 Td [(nnnn) -300 (end)] TJ'
  ]
  await draw(text(justified.join(' ')))
  const [before] = await blocks()
  assert.match(await read(), /hyphen\u00adated/)
  await replace('nnnn ', 'nnnn nnnn ')
  const [now] = await blocks()
  assert.match(now.lines[1].text, /^hyphenated /)
  for (const i of [0, 1]) {
    assert.ok(
      Math.abs(rightOf(now.lines[i]) - rightOf(before.lines[1])) < 1,
      `right edge of line ${i}`
    )
    assert.equal(now.lines[i].start, before.lines[i].start)
  }
})

test('a divided word is whole again in another font, too', async () => {
  const justified =
    '[(nnnn) -300 (nnnn) -300 (hyphen-)] TJ 0 -12 Td [(ated) -300 (nnnn) -300 (nnn)] TJ'
  await draw(text(`${justified} 0 -12 Td (nnnn nnnn nnnnnn) Tj 0 -12 Td (end) Tj`))
  assert.match(await read(), /hyphen\u00adated/)
  await change({ runs: [{ text: `nnnn ${await read()}` }] }, 'Times')
  assert.match((await lines()).join(' '), /hyphenated/)
})

test('words in place of a divided one are painted in the order in which they read', async () => {
  const justified =
    '[(nnnn) -300 (nnnn) -300 (hyphen-)] TJ 0 -12 Td [(ated) -300 (nnnn) -300 (nnn)] TJ'
  await draw(text(`${justified} 0 -12 Td (nnnn nnnn nnnnnn) Tj 0 -12 Td (end) Tj`))
  await replace('hyphen\u00adated', 'started again')
  const [shown] = await doc.engine.call('extractText', doc.id, [0])
  assert.match(shown.replace(/\s+/g, ' '), /^nnnn nnnn started again nnnn nnn/)
})

test('the hyphen of a compound that the page has elsewhere stays when its line breaks anew', async () => {
  const ragged = '[(nnnn) -300 (nnnn) -300 (well-)] TJ 0 -12 Td [(known) -300 (nn) -300 (nn)] TJ'
  await draw(`${text(ragged)} BT /F1 10 Tf 20 100 Td (Well-known) Tj ET`)
  await replace('nnnn nnnn ', '')
  assert.match((await lines())[0], /^well-known/)
})

test('a hyphen that only divides a word goes when its line breaks anew', async () => {
  for (const [head, tail, whole] of [
    ['ver', 'hindert', 'verhindert'],
    ['rendez', 'vous', 'rendez-vous'],
    ['jusque', 'l\\340', 'jusque-là'],
    ['voi', 'l\\340', 'voilà']
  ]) {
    await draw(text(`(nnnn nnnn ${head}-) Tj 0 -12 Td (${tail} nn nn) Tj`))
    await replace('nnnn nnnn ', '')
    assert.ok((await lines())[0]!.startsWith(whole!), whole)
  }
})

test('new letters, also from another font, keep the tag, order, opacity and ink of their word', async () => {
  const tagged = '/P <</MCID 4>> BDC /Half gs /Spot cs 1 scn (one two) Tj EMC'
  await draw(`${text(`${tagged} /P <</MCID 5>> BDC 0 g ( three) Tj EMC`)} 200 0 50 50 re f`)
  assert.deepEqual(await replace('two', 'żółty'), ['żółty'])
  const all = await objects()
  // By marked-content sequence: its MCID for each text and path in it.
  const mcids = (await contentStream()).split(/\bEMC\b/).flatMap(part => {
    const mcid = Number(/\/MCID (\d+)/.exec(part)?.[1] ?? -1)
    return Array.from(part.matchAll(/\bT[jJ]\b|\bf\b/g), () => mcid)
  })
  assert.equal(await read(), 'one żółty three')
  assert.deepEqual(mcids, [...all.slice(2).map(() => 4), 5, -1])
  for (const { color, opacity } of all.slice(0, -2))
    assert.deepEqual([color, opacity], ['#ff8000', 128 / 255])
  assert.deepEqual(
    [...new Set(all.slice(0, -1).map(({ font }) => untagged(font)))],
    ['Helvetica', 'Arimo-Regular']
  )
})

test('a word of which one letter is missing is set in one font', async () => {
  await draw(text('(one two three) Tj'))
  assert.deepEqual(await replace('two', 'twoż'), ['twoż'])
  assert.deepEqual(
    (await objects()).map(({ text, font }) => [text?.trim(), untagged(font)]),
    [
      ['one', 'Helvetica'],
      ['twoż', 'Arimo-Regular'],
      ['three', 'Helvetica']
    ]
  )
})

test('however much a ragged line grows, its words stay apart', async () => {
  const others = "(where another line)' (is as long as the first)'"
  for (let letters = 1; letters < 20; letters++) {
    await draw(text(`(This line is the longest) Tj ${others}`))
    await replace('another', `${'i'.repeat(letters)} another`)
    const { chars, boxes } = await doc.text(0)
    const gaps = chars.flatMap((char, i) => {
      const [x, y, w] = boxes.slice(4 * (i - 1), 4 * i)
      const [next, nextY] = boxes.slice(4 * (i + 1))
      return char === ' ' && Math.abs(nextY! - y!) < 5 ? next! - x! - w! : []
    })
    assert.ok(Math.min(...gaps) > 1.65, `${letters} letters: ${gaps}`)
  }
})

test('the first space of a typewritten line is as wide as its letters', async () => {
  const pdf = await PDFDocument.create()
  const font = await pdf.embedFont(StandardFonts.Courier)
  pdf.addPage().drawText('WARDEN, ', { x: 20, y: 250, size: 10, font })
  await open(await pdf.save())
  await replace('WARDEN,', 'WARDEN, et al')
  const [{ box }] = await blocks()
  // Less the white beside the first and the last letter.
  assert.ok(Math.abs(box.w - 6 * 'WARDEN, et al'.length) < 2, String(box.w))
})

const BELOW: [gap: number, name: string, moves: boolean][] = [
  [50, 'takes the free space below', false],
  [20, 'moves the next one down', true]
]

for (const [gap, name, moves] of BELOW)
  test(`a paragraph that grows by a line ${name}`, async () => {
    await draw(`${PARAGRAPH} BT /F1 10 Tf 20 ${214 - gap} Td (Another paragraph) Tj ET`)
    await replace('a second', 'a second and then a very much longer')
    const [{ lines: now }, next] = await blocks()
    assert.deepEqual(
      now.map(line => Math.round(300 - line.base)),
      [250, 238, 226, 214, 202]
    )
    assert.equal(Math.round(300 - next.lines[0].base), 214 - gap - (moves ? 12 : 0))
  })

test('a single line that wraps takes the line spacing of the text around it', async () => {
  const others =
    '(This line is as long as the next one and) Tj 0 -17 Td (that is why it flows on) Tj'
  await draw(`BT /F1 10 Tf 20 280 Td (Another paragraph) Tj ET ${text(others)}`)
  await replace('Another', `Another ${'and again another '.repeat(6)}`)
  const [{ lines }] = await blocks()
  assert.equal(Math.round(lines[1]!.base - lines[0]!.base), 17)
})

const at = (x: number, y: number, words: string) => `BT /F1 10 Tf ${x} ${y} Td (${words}) Tj ET `
const ROW = at(20, 250, 'Name') + at(80, 250, 'Price')
const HEADING = at(20, 250, 'Heading')

/** A table as TeX writes it: the gaps between its columns are only numbers. */
const TABLE = text(
  [
    ['May', 3111, '31', '5:40'],
    ['June', 2832, '24', '5:02'],
    ['July', 3222, '19', '4:55']
  ]
    .map(([month, gap, day, time]) => `[(${month}) -${gap} (${day}) -1888 (${time})] TJ T*`)
    .join(' ')
)

// biome-ignore format: one case a row
const CELLS: [from: string, to: string, place: Record<string, [x: number, y: number]>][] = [
  ['June', 'June and July', { 'June and': [20, 238], 24: [70, 238], '5:02': [100, 238], July: [20, 226], 19: [70, 214] }],
  ['June\u200324', 'June 25', { June: [20, 238], 25: [70, 238], '5:02': [100, 238] }],
  ['24', 'all 24', { June: [20, 238], 19: [70, 226] }],
  ['5:02', '5:02 or so', { 24: [70, 238], '5:02 or': [88, 238], 19: [70, 214] }],
  ['24', 'Wednesday', { June: [20, 238], Wednesday: [44.7, 238], '5:02': [100, 238] }],
  ['24', '1240', { June: [20, 238], 1240: [59, 238], '5:02': [100, 238] }]
]

for (const [from, to, places] of CELLS)
  test(`the cells of a table without lines stay in their columns when "${from}" becomes "${to}"`, async () => {
    await draw(TABLE)
    const before = await objects()
    await replace(from, to)
    const { chars, boxes } = await doc.text(0)
    const all = chars.join('')
    for (const [words, [x, y]] of Object.entries(places)) {
      const found = [...all.matchAll(new RegExp(words, 'g'))].some(({ index }) => {
        const [left, top, , h] = boxes.slice(4 * index, 4 * index + 4)
        return Math.abs(left! - x) < 1.5 && Math.abs(300 - top! - h! - y) < 3
      })
      assert.ok(found, `${words} isn't at ${x}, ${y}`)
    }
    assert.equal(overrunOf(before, await objects(), doc.pages[0]), undefined)
  })

test('rows stay whole when a name in one of them wraps, though their objects reach over several cells', async () => {
  // As TeX writes them that have a sign from another font.
  const row = (name: string, y: number, value: string, unit: string) =>
    `${at(20, y, name)} BT /F1 10 Tf 100 ${y} Td [(${value}) -${1000 * (4 - 0.556 * value.length)} (${unit})] TJ ET `
  const rows: [string, string, string][] = [
    ['Creatinine', '131', 'mg'],
    ['Calcium', '236', 'mmol'],
    ['Albumin', '42', 'g'],
    ['Sodium', '139', 'mmol']
  ]
  await draw(
    rows.map(([name, ...cells], i) => row(name, 250 - 12 * i, cells[0]!, cells[1]!)).join('')
  )
  await replace('Creatinine', 'Creatinine in serum')
  const text = await objects()
  const levelOf = (word: string) => text.find(one => one.text!.includes(word))!.base![1]
  assert.ok(Math.abs(levelOf('serum') - levelOf('131') - 12) < 0.1)
  for (const [name, value] of rows) assert.equal(levelOf(name), levelOf(value), name)
})

test('the dates of a CV stay beside their jobs when one of them needs more lines than its job has', async () => {
  const jobs = [
    [
      '2019 to 2025',
      'Manager',
      'Bridge over the river with fourteen people and',
      'two million in all'
    ],
    [
      '2015 to 2019',
      'Engineer',
      'Halls and houses, and whatever else there was to',
      'be built there'
    ],
    ['2012 to 2015', 'Student', 'A thesis on flat slabs, which was read by many', 'people']
  ]
  const drawn = jobs.flatMap(([date, ...words], i) => [
    at(20, 280 - 48 * i, date!),
    ...words.map((line, row) => at(110, 280 - 48 * i - 12 * row, line))
  ])
  await draw(drawn.join(''))
  const block = (await blocks()).find(({ text }) => text.startsWith('2019'))!
  const runs = [{ text: '2019 to 2025, with some breaks for the children and for a long journey' }]
  await changeBlock(doc, 0, block, { runs })
  await open(await doc.saveBytes())
  const now = await objects()
  const levelOf = (words: string) => now.find(({ text }) => text?.startsWith(words))!.base![1]
  assert.ok(levelOf('Engineer') > 69, 'the next job has made way')
  for (const [date, title] of jobs)
    assert.ok(Math.abs(levelOf(date!) - levelOf(title!)) < 0.1, `${title} has lost its date`)
})

test('words that are added before spaced dots are as far apart as the others', async () => {
  await draw(text(`[(Butter rolls with seeds) -300 ${'(.) -170 '.repeat(30)} (5)] TJ`))
  await replace('rolls', 'rolls and buns')
  const { chars, boxes } = await doc.text(0)
  const buns = chars.join('').indexOf('buns')
  const d = chars.lastIndexOf('d', buns)
  assert.ok(boxes[4 * buns]! - boxes[4 * d]! - boxes[4 * d + 2]! > 2.4)
})

test('the longer head of a column ends where its figures do', async () => {
  // Each row ends at 120.
  const rows = [
    ['Article', 4944, 'Price'],
    ['Paint', 5219, '12.50'],
    ['Glue', 5942, '7.50']
  ].map(([name, gap, figure]) => `[(${name}) -${gap} (${figure})] TJ`)
  await draw(text(`${rows[0]} 0 -30 Td ${rows[1]} T* ${rows[2]}`))
  await replace('Price', 'Price in euros')
  const { chars, boxes } = await doc.text(0)
  const end = chars.join('').indexOf('euros') + 4
  assert.ok(Math.abs(boxes[4 * end]! + boxes[4 * end + 2]! - 120) < 1)
})

test('a cell that has wrapped opens again with its words, and closes up when they go', async () => {
  await draw(TABLE)
  await replace('June', 'June and July')
  const cell = (await blocks()).find(({ text }) => text.startsWith('June'))!
  assert.equal(runText(await blockRuns(doc, 0, cell)), 'June and July')
  await changeBlock(doc, 0, cell, { runs: [{ text: 'June' }] })
  await open(await doc.saveBytes())
  const rows = (await blocks()).flatMap(({ lines }) => lines.map(({ base }) => Math.round(base)))
  assert.deepEqual([...new Set(rows)], [50, 62, 74])
})

const PARAGRAPH_TEXT =
  'Avery first line of some words and a second line that is long and then a third line follows it to the end'

// biome-ignore format: one case a row
const REOPENED: [name: string, content: string, from: string, to: string, others: string[]][] = [
  ['the cell of a table that reaches the next one', ROW, 'Name', 'Name and surname', ['Price']],
  ['a line with a break in it', HEADING, 'Heading', 'Heading one that is long\nand two', []],
  ['a word that breaks at the edge', PARAGRAPH, PARAGRAPH_TEXT, `See ${'abcdefghij'.repeat(5)} there`, []],
  ['Hebrew with an English sentence', HEADING, 'Heading', 'שלום These are more words than before עולם', []],
  ['one of two cells with the same tag', `/TR <</MCID 0>> BDC ${ROW} EMC`, 'Name', 'Name and surname', ['Price']],
  ['a paragraph with a tagged link in it', `/P <</MCID 0>> BDC ${HEADING} EMC /Link /Tag BDC ${at(61, 250, 'here')} EMC`, 'Heading here', 'Heading one that is long\nand two here', []]
]

for (const [name, content, from, to, others] of REOPENED)
  test(`edited text opens again as the same block: ${name}`, async () => {
    await draw(content)
    await replace(from, to)
    assert.equal(await read(), to)
    // Also after the next change, which leaves no marks of the one before.
    await replace(to, `${to}!`)
    assert.equal(await read(), `${to}!`)
    assert.deepEqual(
      (await blocks()).slice(1).map(block => block.text),
      others
    )
    const marks = (await contentStream()).match(/line \w+/g)
    assert.equal(new Set(marks).size, 1)
  })

test('a line that is edited by itself stays in its paragraph', async () => {
  await draw(PARAGRAPH)
  await replace('second', 'secund')
  app.settings.editByLine = true
  const third = (await blocks())[2]
  await changeBlock(doc, 0, third, { runs: [{ text: 'and then a 3rd line follows it' }] })
  app.settings.editByLine = false
  await open(await doc.saveBytes())
  assert.deepEqual(
    (await blocks()).map(block => block.text),
    [PARAGRAPH_TEXT.replace('second', 'secund').replace('third', '3rd')]
  )
})

test('both of two cells with the same tag stay the blocks that they became', async () => {
  await draw(`/TR <</MCID 0>> BDC ${ROW} EMC`)
  await replace('Name', 'Name and surname')
  const price = (await blocks())[1]
  await changeBlock(doc, 0, price, { runs: [{ text: 'Price\nor none' }] })
  await open(await doc.saveBytes())
  const texts = (await blocks()).map(block => blockRuns(doc, 0, block).then(runText))
  assert.deepEqual(await Promise.all(texts), ['Name and surname', 'Price\nor none'])
})

test('a copy of edited text is a block of its own', async () => {
  await draw(HEADING)
  await replace('Heading', 'One\nTwo')
  const [{ ks }] = await blocks()
  await doc.engine.call('duplicateObjects', doc.id, 0, ks, 0, 0, 60)
  await open(await doc.saveBytes())
  assert.deepEqual(
    (await blocks()).map(block => block.text),
    ['One\nTwo', 'One\nTwo']
  )
})

test('a longer number in a column keeps its right edge', async () => {
  await draw(at(33.34, 250, '85') + at(22.22, 230, '1285') + at(22.22, 210, '9685'))
  const [{ box }] = await blocks()
  await replace('85', '12385')
  const now = (await blocks()).find(block => block.text === '12385')!.box
  assert.ok(Math.abs(now.x + now.w - box.x - box.w) < 0.5)
})

test('lines at the right edge grow to the left', async () => {
  await draw(at(300, 250, 'Date: 1 May') + at(322.2, 238, 'No. 77'))
  const [{ box }] = await blocks()
  await replace('1 May', 'the twenty-first of September')
  const [{ box: now, lines: rows }] = await blocks()
  assert.equal(rows.length, 2)
  assert.ok(Math.abs(now.x + now.w - box.x - box.w) < 0.5)
})

test('no line of Chinese text is left short when the one before it grows', async () => {
  await draw(PARAGRAPH)
  const chinese = '感谢您三月十四日的来信并将于星期二到达'.repeat(3)
  await change({ runs: [{ text: chinese }], align: 0 })
  await replace('感谢您', 'Now 感谢您')
  const rights = (await blocks())[0].lines.slice(0, -1).map(rightOf)
  assert.ok(rights.length > 2)
  assert.ok(Math.max(...rights) - Math.min(...rights) < 15, String(rights))
})

test('one word gets its own look, and the others keep theirs', async () => {
  await draw(text('(one two ) Tj 1 0 0 rg (three) Tj'))
  const substituted = await change({
    runs: [
      { text: 'one ' },
      { text: 'two', bold: true, size: 12 },
      { text: ' three' },
      { text: '2', script: 1 }
    ]
  })
  assert.deepEqual(substituted, [])
  const runs = await blockRuns(doc, 0, (await blocks())[0])
  assert.deepEqual(
    runs.map(({ text, bold, size, color, script }) => [text.trim(), bold, size, color, script]),
    [
      ['one', false, 10, '#000000', 0],
      ['two', true, 12, '#000000', 0],
      ['', false, 10, '#000000', 0],
      ['three', false, 10, '#ff0000', 0],
      ['2', false, 10, '#ff0000', 1]
    ]
  )
})

test('the blanks around a bold word look like the others, as do words that are added there', async () => {
  await draw(text('(one two three) Tj'))
  await change({ runs: [{ text: 'one ' }, { text: 'two', bold: true }, { text: ' three' }] })
  const runs = await blockRuns(doc, 0, (await blocks())[0])
  assert.deepEqual(
    runs.map(({ text, bold }) => (bold ? [text] : text)),
    ['one ', ['two'], ' three']
  )
})

const BOLDED: [name: string, words: string, missing: string[]][] = [
  ['Latin words', 'one two', []],
  ['Chinese words, for which no font here has bold glyphs,', '星期二 two', ['bold']]
]

for (const [name, words, missing] of BOLDED)
  test(`${name} ${missing.length ? 'are told of' : 'become bold'}`, async () => {
    await draw(HEADING)
    await replace('Heading', words)
    const had = await blockRuns(doc, 0, (await blocks())[0])
    const wanted = had.map(run => ({ ...run, bold: true }))
    await change({ runs: wanted })
    assert.deepEqual(missingLooks(wanted, had, await objects()), missing)
  })

test('a list keeps its tab stop in a new item and in another font', async () => {
  await draw(text(`[(1.) -1166 (one two )] TJ T* [(2.) -1166 (three )] TJ`))
  await change({ runs: [{ text: `${await read()}\n3. four` }] }, 'Times')
  assert.equal(await read(), '1. one two\n2. three\n3. four')
  for (const word of ['one', 'three', 'four']) {
    const [{ rects }] = await doc.engine.call('search', doc.id, 0, word, 0)
    assert.ok(Math.abs(rects[0].x - 40) < 0.6, `${word} at ${rects[0].x}`)
  }
})

test('an underline moves with its word', async () => {
  await draw(`${text('(one two) Tj')} 39.5 248.5 15.5 0.5 re f`)
  await replace('one', 'number one')
  const runs = await blockRuns(doc, 0, (await blocks())[0])
  assert.deepEqual(
    runs.map(run => [run.text, run.underline]),
    [
      ['number one ', false],
      ['two', true]
    ]
  )
  assert.equal((await objects()).filter(({ type }) => type === 2).length, 1)
})

test('a longer title in a table of contents takes the place of dots', async () => {
  await draw(text("(one..............................7) Tj (two..............................8)'"))
  const numberAt = async () => (await doc.engine.call('search', doc.id, 0, '7', 0))[0].rects[0].x
  const before = await numberAt()
  await replace('one', 'number one')
  assert.match((await lines())[0], /^number one ?\.{10,25}7$/)
  assert.ok(Math.abs((await numberAt()) - before) < 0.1)
})

test('lines that are indented with spaces stay where they are, and read without them', async () => {
  await draw(text("(    one two three four five) Tj (    six seven eight nine)' (    and ten)'"))
  const left = async () => (await blocks()).map(({ lines }) => lines.map(({ x }) => x))
  const before = await left()
  assert.match(await read(), /five six .* nine and ten$/)
  await replace('seven', 'sevun')
  assert.deepEqual(await left(), before)
})

for (const words of [
  'שלום (עולם), מה 12 נשמע?',
  'مرحبا بالعالم، PDF هنا',
  'see שלום עולם here',
  'see שלום (עולם) here',
  'see (שלום) here'
])
  test(`"${words}" is edited again as it was typed`, async () => {
    await draw(text('(old words) Tj'))
    await replace('old words', words)
    assert.equal(await read(), words)
    const [, second] = words.split(' ')
    await replace(second, 'אבג')
    assert.equal(await read(), words.replace(second, 'אבג'))
  })

test('a turned line that the file draws in pieces is one text, and its end moves on', async () => {
  for (const rotate of [90, 180, 270]) {
    await draw(text('(W) Tj (ater Board) Tj (, 12 May) Tj'), rotate)
    const [block, ...others] = await blocks()
    assert.deepEqual([block!.text, others.length], ['Water Board, 12 May', 0])
    const before = block!.box
    await replace('Board', 'Boards and others')
    const now = (await blocks())[0]!
    assert.equal(now.text, 'Water Boards and others, 12 May')
    assert.ok(now.box.w + now.box.h > before.w + before.h + 40)
  }
})

test('a paragraph wraps at its right edge, whichever way the page is turned', async () => {
  const written = [
    [0, '1 0 0 1 20 250'],
    [90, '0 1 -1 0 50 20'],
    [180, '-1 0 0 -1 380 50'],
    [270, '0 -1 1 0 350 280']
  ] as const
  for (const [rotate, matrix] of written) {
    const words =
      '(The board thanked all of its) Tj T* (members for a good year, and) Tj T* (then it went home.) Tj'
    await draw(`BT /F1 10 Tf 12 TL ${matrix} Tm ${words} ET`, rotate)
    await replace('thanked', 'has warmly thanked')
    assert.deepEqual(await lines(), [
      'The board has warmly thanked',
      'all of its members for a good',
      'year, and then it went home.'
    ])
  }
})

test('turned text keeps its direction and start', async () => {
  await draw(text('(turned) Tj'), 90)
  const [{ base, angle }] = await objects()
  await replace('turned', 'ż turned')
  assert.deepEqual(
    [(await objects())[0].base, ...(await objects()).map(one => one.angle)],
    [base, angle, angle]
  )
})

const LAID_OUT: [
  Omit<BlockChange, 'runs'>,
  string,
  (lefts: number[], baselines: number[]) => unknown,
  unknown
][] = [
  [{ lead: 1.5 }, 'line spacing', (_, ys) => ys, [50, 65, 80, 95]],
  [{ indent: -18 }, 'a hanging indent', xs => xs.slice(0, 3), [20, 38, 38]],
  [{ width: 300 }, 'a width', (_, ys) => ys, [50, 62]],
  [{ align: 2 }, 'an alignment', xs => xs[3] > 100, true]
]

for (const [layout, name, fact, expected] of LAID_OUT)
  test(`a paragraph takes ${name}`, async () => {
    await draw(PARAGRAPH)
    await change({ ...layout, runs: [{ text: await read() }] })
    const bases = (await blocks()).flatMap(block =>
      block.lines.map(line => [line.start, line.base].map(Math.round))
    )
    assert.deepEqual(
      fact(
        bases.map(([x]) => x),
        bases.map(([, y]) => y)
      ),
      expected
    )
  })

test('several blocks change together although the first one shifts the keys of the second', async () => {
  await draw(`${text('(one) Tj')} BT /F1 10 Tf 20 100 Td (two) Tj ET`)
  const all = await blocks()
  await changeBlocks(
    doc,
    0,
    all.map(block => [block, { runs: [{ text: `${block.text} ż ok` }] }])
  )
  doc.invalidate('all')
  assert.deepEqual(
    (await blocks()).map(block => block.text),
    ['one ż ok', 'two ż ok']
  )
})

test('a block that has made way is found again, although a new entry has got its number', async () => {
  const entry = (y: number, number: string, words: string) =>
    `BT /F1 10 Tf 1 0 0 rg 20 ${y} Td (${number}) Tj 0 g 15 0 Td (${words}) Tj ET`
  await draw(`${entry(250, '1.', 'one')} ${entry(226, '2.', 'two')}`)
  const [first, second] = await blocks()
  await changeBlocks(doc, 0, [
    [first!, { runs: [{ text: '1. one\n' }, { text: '2.', color: '#ff0000' }, { text: ' new' }] }],
    [second!, { runs: [{ text: '3. two ż' }] }]
  ])
  doc.invalidate('all')
  assert.deepEqual(
    (await blocks()).flatMap(({ lines }) => lines.map(line => line.text)),
    ['1. one', '2. new', '3. two ż']
  )
})

test('what cannot be set faithfully says so', async () => {
  await draw(text('7 Tr (cut out) Tj'))
  await assert.rejects(read(), /cannot be changed: its letters are cut out/)
  await draw(text('(one) Tj'))
  await assert.rejects(replace('one', 'one \u{10ff00}'), { code: 'no-glyph' })
  assert.equal(await read(), 'one')
})

const OVERRUNS: [string, string, string | undefined][] = [
  ['one gyp', 'fits', undefined],
  ['one\ngyp', 'moves the next down', undefined],
  [`one${'\ntwo'.repeat(18)}`, 'runs into the next, for which the page has no room', 'text'],
  [`one${'\n'.repeat(25)}two`, 'runs off the page', 'edge']
]

for (const [words, name, expected] of OVERRUNS)
  test(`text that ${name} is ${expected ? '' : 'not '}reported`, async () => {
    await draw(`${text('(one) Tj')} BT /F1 13 Tf 20 226 Td (Heading) Tj ET`)
    const before = await objects()
    await replace('one', words)
    assert.equal(overrunOf(before, await objects(), doc.pages[0]), expected)
  })

test('a number that now touches the one beside it is reported', async () => {
  await draw(at(109, 250, '823') + at(70, 250, '456'))
  const before = await objects()
  await replace('456', '456789')
  assert.equal(overrunOf(before, await objects(), doc.pages[0]), undefined)
  await replace('456789', '4567890')
  assert.equal(overrunOf(before, await objects(), doc.pages[0]), 'text')
})

test('words of a row that lie on each other after it was written anew are reported', async () => {
  await draw(at(80, 250, 'Prix') + at(131, 250, 'Montant'))
  const before = await objects()
  await draw(at(80, 250, 'Nettoyage') + at(131.5, 250, 'Montant'))
  assert.equal(overrunOf(before, await objects(), doc.pages[0]), undefined)
  await draw(at(80, 250, 'Nettoyage') + at(111.5, 250, 'Montant'))
  assert.equal(overrunOf(before, await objects(), doc.pages[0]), 'text')
})

test('a word lies on its shadow', async () => {
  await draw(at(80, 250, 'Summer') + at(80, 200, 'Winter'))
  const [before, word] = await objects()
  const shadow = { ...word!, k: 2, box: { ...word!.box, x: word!.box.x + 1 } }
  assert.equal(overrunOf([before!], [word!, shadow], doc.pages[0]), undefined)
})

test('signs of another font stay in the gaps of their line, also where the same text stands below', async () => {
  const signed = (y: number) =>
    `BT /F1 10 Tf 20 ${y} Td [(one) -600 (two)] TJ ET BT /F1 9.9 Tf 36 ${y} Td [(,) -2000 (.)] TJ ET `
  await draw(signed(250) + signed(230))
  const before = await objects()
  await replace('.', '.\nnew')
  assert.equal(overrunOf(before, await objects(), doc.pages[0]), undefined)
})

test('rows that a longer cell pushes onto other text are reported', async () => {
  // The page is full, so nothing can make way.
  const below = Array.from({ length: 16 }, (_, i) => at(20, 210 - 12 * i, 'more'))
  await draw(`${TABLE} ${below.join('')}`)
  const before = await objects()
  await replace('June', 'June and July and May')
  assert.equal(overrunOf(before, await objects(), doc.pages[0]), 'text')
})

test('a word that now lies exactly on its like is reported', async () => {
  await draw(at(80, 250, '$') + at(20, 250, '$'))
  const before = await objects()
  await draw(at(80, 250, '$') + at(80, 250, '$'))
  assert.equal(overrunOf(before, await objects(), doc.pages[0]), 'text')
})

const TURNED: [string, string, string, string | undefined][] = [
  ['upside down', '-1 0 0 -1 150 200', '', undefined],
  ['upside down off the page', '-1 0 0 -1 50 200', '', 'edge'],
  ['up the page off its top', '0 1 -1 0 200 250', '', 'edge'],
  ['up the page into other text', '0 1 -1 0 200 100', '0 1 -1 0 200 160', 'text']
]

for (const [name, matrix, other, expected] of TURNED)
  test(`text that runs ${name} is ${expected ? '' : 'not '}reported`, async () => {
    const next = other && `BT /F1 10 Tf ${other} Tm (Next) Tj ET`
    await draw(`BT /F1 10 Tf ${matrix} Tm (one) Tj ET ${next}`)
    const before = await objects()
    await replace('one', 'one and two and three')
    assert.equal(await pageOverrun(doc, 0, before), expected)
  })

const CROSSED: [string, string, string | undefined][] = [
  ['1 g 110 240 50 30 re f 0 g', 'a white box', undefined],
  ['0.1 0.2 0.3 rg 110 240 50 30 re f 0 g', 'a dark box', 'dark'],
  ['q 20 0 0 20 110 245 cm /Photo Do Q', 'a picture', 'graphic'],
  ['110 200 1 100 re f', 'the rule of a table', 'graphic'],
  ['110 248 50 0.5 re f', 'the underline of other text', undefined],
  ['BT /F1 10 Tf 0.98 0.17 -0.17 0.98 110 245 Tm (note) Tj ET', 'a slanted note', 'text'],
  ['BT /F1 60 Tf 0.7 0.7 -0.7 0.7 40 200 Tm (DRAFT) Tj ET', 'a watermark', undefined]
]

for (const [drawing, name, expected] of CROSSED)
  test(`text that runs over ${name} is ${expected ? '' : 'not '}reported`, async () => {
    await draw(`${drawing} ${text('(one) Tj')}`)
    const before = await objects()
    await replace('one', 'oneandtwoandthreeandfour12')
    assert.equal(overrunOf(before, await objects(), doc.pages[0]), expected)
  })

test('text that runs over a word that is still part of a scan is reported', async () => {
  const scanned = text('3 Tr 60 0 Td (scanned) Tj')
  await draw(`q 300 0 0 300 0 0 cm /Photo Do Q ${text('(one) Tj')} ${scanned}`)
  const before = await objects()
  await replace('one', 'one two')
  assert.equal(overrunOf(before, await objects(), doc.pages[0]), undefined)
  await replace('one two', 'one two three four')
  assert.equal(overrunOf(before, await objects(), doc.pages[0]), 'scan')
})

test('text that comes onto something in the picture of a scan is reported', async () => {
  const paper = 'q 400 0 0 300 0 0 cm /Photo Do Q 1 g 0 0 400 300 re f 0 g'
  await draw(`${paper} q 1 0 0 1 60 242 cm /Form Do Q ${text('(one) Tj')}`)
  const before = await objects()
  await replace('one', 'one two')
  assert.equal(await pageOverrun(doc, 0, before), undefined)
  await replace('one two', 'one two three')
  assert.equal(await pageOverrun(doc, 0, before), 'scan')
})

test('the words of a cell wrap before the next cell, a rule or a frame', async () => {
  const others = [at(110, 250, 'Next'), '110 200 0.5 80 re f', '10 200 100 80 re S']
  for (const other of others) {
    await draw(`${text('(one) Tj')} ${other}`)
    await replace('one', 'one and two and three and four')
    assert.deepEqual(await lines(), ['one and two and', 'three and four'], other)
  }
})

test('white text that runs off its dark box is reported', async () => {
  await draw(`0 g 15 245 60 15 re f 1 g ${text('(one) Tj')}`)
  const before = await objects()
  await replace('one', 'one two')
  assert.equal(overrunOf(before, await objects(), doc.pages[0]), undefined)
  await replace('one two', 'one two three four')
  assert.equal(overrunOf(before, await objects(), doc.pages[0]), 'light')
})

test('text that runs behind a form field is reported', async () => {
  await draw(text('(one) Tj'))
  const before = await objects()
  await replace('one', 'one and two and three and four')
  const field = { x: 110, y: 40, w: 50, h: 14 }
  assert.equal(overrunOf(before, await objects(), doc.pages[0], [field]), 'field')
})

test('a new entry gets a dot of its own, and those below keep theirs', async () => {
  // Browsers clip the pictures that they use as bullets.
  const dot = (y: number) => `q 13 ${y - 1} 6 6 re W n 14 ${y} 4 4 re f Q`
  await draw(`${dot(251)} ${dot(239)} ${dot(227)} ${text("(one) Tj (two) ' (three) '")}`)
  const rows = async () => {
    const [{ lines }] = await blocks()
    const all = await objects()
    const picture = await doc.engine.call('render', doc.id, 0, { scale: 1 })
    return lines.map(({ text, bullet }) => {
      const { x, y } = all[bullet![0]!]!.box
      assert.ok(picture.data[4 * (Math.round(y + 2) * picture.w + Math.round(x + 2))]! < 99, text)
      return [text, Math.round(y)]
    })
  }
  const [first] = await rows()
  await replace('two', 'two\nnew')
  const top = Number(first[1])
  assert.deepEqual(await rows(), [
    ['one', top],
    ['two', top + 12],
    ['new', top + 24],
    ['three', top + 36]
  ])
  await replace('one\n', '')
  assert.deepEqual(await rows(), [
    ['two', top],
    ['new', top + 12],
    ['three', top + 24]
  ])
  assert.equal((await objects()).filter(({ text }) => !text).length, 3)
})

test('a justified line has even gaps after an edit, wherever its program has put the room', async () => {
  const line = (words: string, ...added: number[]) =>
    `[${words
      .split(' ')
      .map((word, i) => `(${i ? ' ' : ''}${word}) ${-added[i] || 0}`)
      .join('')}] TJ`
  const rows = [
    line('some words are here for it', 500, 100, 200, 300, 0),
    line('some words are here for it', 100, 500, 0, 200, 300),
    line('some words are here for it', 300, 0, 500, 100, 200),
    '(and an end) Tj'
  ]
  await draw(text(rows.join(' T* ')))
  assert.equal((await blocks())[0].align, 3)
  await replace('for it some', 'for it same')
  const { chars, boxes } = await doc.engine.call('pageText', doc.id, 0)
  const start = chars.join('').indexOf('same')
  const gaps = [...chars.keys()]
    .filter(i => i > start && i < start + 25 && chars[i] === ' ')
    .map(i => boxes[4 * (i + 1)] - boxes[4 * (i - 1)] - boxes[4 * (i - 1) + 2])
  assert.equal(gaps.length, 5)
  assert.ok(Math.max(...gaps) - Math.min(...gaps) < 0.05, gaps.join())
})

test('a paragraph that runs off the page wraps there once it is changed', async () => {
  const address =
    'archive.example/minutes/of/all/meetings/of/the/council/and/its/many/members/since/1974'
  await draw(text(`(All notes are at ${address})' (and on paper.)'`))
  await replace('notes', 'of the notes that somebody has taken')
  const [{ lines: now }] = await blocks()
  assert.ok(now.length > 2)
  for (const line of now) assert.ok(rightOf(line) < 400, line.text)
})

test('the rows of a printed log stay as long as they are, though they run off the page', async () => {
  const work =
    'the hedge along the street was cut, and all that was cut has been taken away for cash'
  const rows = ['1 May', '2 May', '3 May', '4 May'].map(day => `${day} ${work}`)
  await draw(text(rows.map(row => `(${row})'`).join(' ')))
  await replace('2 May', '5 May')
  const now = (await objects()).map(object => object.text)
  assert.deepEqual(now, rows.with(1, `5 May ${work}`))
})

const PRINTED_TWICE: [string, string][] = [
  ['to look bold', '0 g'],
  ['for a shadow', '0.8 g'],
  ['for an underlined shadow', '20 248 50 0.5 re f 0.8 g']
]
for (const [name, under] of PRINTED_TWICE)
  test(`a line that is printed twice ${name} stays so when a word of it changes, and reads once`, async () => {
    await draw(text('(Hello hello) Tj'))
    const [{ box }] = await objects()
    await draw(
      `${under} BT /F1 10 Tf 20.4 249.6 Td (Hello world) Tj ET 0 g 20 248.4 50 0.5 re f ${text('(Hello world) Tj')}`
    )
    await replace('world', 'hello')
    assert.equal(await read(), 'Hello hello')
    const layers = (await objects()).filter(({ size }) => size)
    assert.equal(layers.length, 2)
    for (const layer of layers) assert.ok(Math.abs(layer.box.w - box.w) < 0.1)
    assert.equal(layers[1]!.color, '#000000')
    const { chars } = await doc.engine.call('pageText', doc.id, 0)
    assert.equal(chars.join(''), 'Hello hello')
  })

test('words behind one that is printed twice have usual spaces', async () => {
  const widths: number[] = []
  for (const shadow of ['', 'BT /F1 10 Tf 0.8 g 20.4 249.6 Td (Hello) Tj ET 0 g']) {
    await draw(`${shadow} ${text('(Hello) Tj')} BT /F1 10 Tf 20 100 Td (a b) Tj ET`)
    await change({ runs: [{ text: 'Hello my old friend' }] })
    widths.push((await objects())[0]!.box.w)
  }
  assert.ok(Math.abs(widths[0]! - widths[1]!) < 0.1)
})

test('a line that is printed twice stays so where its font lacks a letter', async () => {
  await draw(
    ['20.4 249.6', '20 250'].map(at => `BT /F1 10 Tf ${at} Td (Hello world) Tj ET`).join(' ')
  )
  await replace('world', 'Łódź')
  const drawn = (await objects()).filter(({ size }) => size)
  const [shadow, letters] = [drawn.slice(0, 2), drawn.slice(2)]
  assert.equal(letters.length, 2)
  for (const [i, { box }] of letters.entries()) {
    assert.ok(Math.abs(box.w - shadow[i]!.box.w) < 0.1)
    assert.ok(Math.abs(box.x + 0.4 - shadow[i]!.box.x) < 0.1)
  }
  const { chars } = await doc.engine.call('pageText', doc.id, 0)
  assert.equal(chars.join(''), 'Hello Łódź')
})

for (const [prints, kept] of [
  [4, 5],
  [6, 1]
])
  test(`new letters have ${kept! > 1 ? 'an' : 'no'} outline that is made of ${prints} prints`, async () => {
    const print = (at: string) => `BT /F1 10 Tf ${at} Td (Hello world) Tj ET`
    const ring = Array.from({ length: prints! }, (_, i) =>
      print(`${20 + Math.cos(i) / 2} ${250 + Math.sin(i) / 2}`)
    )
    await draw(`1 g ${ring.join(' ')} 0 g ${print('20 250')}`)
    await replace('world', 'hello')
    const whole = (await objects()).filter(({ box }) => box.w > 40)
    assert.equal(whole.length, kept)
    assert.equal(whole.at(-1)!.color, '#000000')
  })

test('a paragraph stays justified of which one line ends a little early, as some programs set formulas', async () => {
  const rows = [1, 1, 1.4, 1, 1].map((early, i) => {
    const words = [
      'here are some words',
      'that go on and on',
      'with a formula in',
      'them which ends so',
      'and not elsewhere'
    ][i]!
    return { words, early }
  })
  const font = await (await PDFDocument.create()).embedFont(StandardFonts.Helvetica)
  const lines = rows.map(({ words, early }) => {
    const room = 103 - 3 * early - font.widthOfTextAtSize(words, 10)
    return `${room / (words.split(' ').length - 1)} Tw (${words}) Tj T*`
  })
  await draw(text(`${lines.join(' ')} 0 Tw (at its end) Tj`))
  const right = rightOf((await blocks())[0]!.box)
  await replace('and not', 'but not')
  const line = (await blocks())[0]!.lines.find(({ text }) => text.startsWith('but'))!
  assert.ok(Math.abs(rightOf(line) - right) < 0.5)
})

test('an entry that is added to the list in a cell moves the others of it, whatever stands beside them', async () => {
  const cells = (y: number, rows: [string, string][]) =>
    rows.map(([left, right], i) => at(24, y - 12 * i, left) + at(204, y - 12 * i, right)).join(' ')
  const rules = [275, 258, 213, 180].map(y => `20 ${y} 360 0.5 re f`).join(' ')
  const sides = [20, 200, 380].map(x => `${x} 180 0.5 95.5 re f`).join(' ')
  const lists: [string, string][] = [
    ['* Free parking', '* No cafe on Sundays'],
    ['* Many volunteers', '* A leaking roof'],
    ['* A good name', '* Few visitors']
  ]
  await draw(
    `${rules} ${sides} ${cells(262, [['Strengths', 'Weaknesses']])} ${cells(246, lists)} ${cells(201, [['Chances', 'Risks']])}`
  )
  const [block] = (await blocks()).filter(({ text }) => text.includes('Free'))
  const runs = [{ text: block!.text.replace('parking', 'parking\n* One more') }]
  await changeBlock(doc, 0, block!, { runs })
  await open(await doc.saveBytes())
  const bases = new Map((await objects()).map(({ text, base }) => [text?.trim(), base?.[1]]))
  const places = [
    '* Free parking',
    '* One more',
    '* Many volunteers',
    '* A good name',
    'Chances'
  ].map(words => Math.round(bases.get(words) ?? 0))
  assert.deepEqual(places, [54, 66, 78, 90, 111])
})

test('the entries around one that is open show how far apart they are, also those of a list in it', async () => {
  for (const [shown, own] of [
    ['(1. One) Tj 0 -24 Td (2. Two) Tj 0 -24 Td (3. Three) Tj', '2. Two'],
    ['(1. One) Tj 10 -24 Td (a\\) Two) Tj -10 -24 Td (2. Three) Tj', '1. One']
  ] as const) {
    await draw(text(shown))
    const block = (await blocks()).find(one => one.text === own)!
    await doc.engine.call('setObjectsActive', doc.id, 0, block.ks, false)
    doc.invalidate([0])
    assert.equal((await roomsFor(doc, 0, block)).entryStep, 2.4)
  }
})

test('what stands beside the entries of a list goes with them when they are counted on', async () => {
  const entries = ['Describe the motion', 'Work out the speed', 'Say how far it rolls']
  const rows = entries.map((words, i) => {
    const y = 250 - 18 * i
    return at(20, y, `${i + 1}. ${words}`) + at(350, y, `(${i + 4})`)
  })
  await draw(rows.join(' '))
  const [block] = (await blocks()).filter(({ text }) => text.includes('Describe'))
  const words = [entries[0], 'A new one', ...entries.slice(1)]
  const runs = [{ text: words.map((entry, i) => `${i + 1}. ${entry}`).join('\n') }]
  await changeBlock(doc, 0, block!, { runs })
  await open(await doc.saveBytes())
  const all = await objects()
  const baseOf = (words: string) => all.find(({ text }) => text?.includes(words))!.base![1]
  for (const [i, entry] of entries.entries())
    assert.ok(Math.abs(baseOf(entry) - baseOf(`(${i + 4})`)) < 0.1, entry)
})

test('a line does not grow out of its column where the next one has ended', async () => {
  const words = [
    'The lift will be out of order',
    'for two days while the cables',
    'are replaced. Please leave the',
    'key with the neighbours if you'
  ]
  const column = (x: number, count: number) =>
    words
      .slice(0, count)
      .map((line, i) => at(x, 270 - 12 * i, line))
      .join(' ')
  await draw(`${column(20, 4)} ${column(210, 4)} ${at(20, 190, 'Ask the office.')}`)
  const [block] = (await blocks()).filter(({ text }) => text === 'Ask the office.')
  const { roomBeside } = await roomsFor(doc, 0, block!)
  assert.ok(roomBeside! < 180, `${roomBeside}`)
})

test('a figure that has no room stays whole', async () => {
  await draw(`${at(340, 250, '7.50')} ${at(20, 250, 'Apple pie')} ${at(340, 200, '5')}`)
  const [block] = (await blocks()).filter(({ text }) => text === '7.50')
  await changeBlock(doc, 0, block!, { runs: [{ text: '12,112.50' }] })
  await open(await doc.saveBytes())
  assert.ok((await blocks()).some(({ text }) => text === '12,112.50'))
})

test('a new entry is as far from the others as they are from each other', async () => {
  const item = (y: number, number: number) =>
    `${at(20, y, `${number}. An entry that fills its line with many words and`)} ${at(32, y - 12, 'goes on.')}`
  await draw(`${item(250, 1)} ${item(216, 2)} ${item(182, 3)}`)
  await replace('on.', 'on.\n2. New')
  const bases = (await blocks()).flatMap(({ lines }) => lines.map(({ base }) => Math.round(base)))
  assert.deepEqual(bases.slice(0, 5), [50, 62, 84, 106, 118])
})

test('the second line of a text begins where those of the paragraphs around it do', async () => {
  const long = at(20, 200, 'and goes on in another line that is quite as long as it')
  const paragraph = `${at(35, 212, 'An indented paragraph begins like this one for all to see,')} ${long}`
  await draw(`${at(35, 250, 'A short one.')} ${paragraph}`)
  await replace('one.', `one${' and more words'.repeat(6)}.`)
  const starts = (await blocks())[0]!.lines.map(({ start }) => Math.round(start))
  assert.deepEqual(starts, [35, 20])
})

test('the next entry of a list has the bullet of the last one, though no other text has its font', async () => {
  const bullet = '/F2 10 Tf (\\267) Tj'
  const item = (words: string) => `BT ${bullet} /F1 10 Tf 18 0 Td (${words}) Tj ET`
  const pdf = await PDFDocument.create()
  const [helvetica, symbol] = [StandardFonts.Helvetica, StandardFonts.Symbol].map(name =>
    pdf.embedStandardFont(name)
  )
  const page = pdf.addPage([300, 300])
  page.node.setFontDictionary(PDFName.of('F1'), helvetica.ref)
  page.node.setFontDictionary(PDFName.of('F2'), symbol.ref)
  const content = `1 0 0 1 20 250 cm ${item('First')}`
  page.node.set(PDFName.of('Contents'), pdf.context.register(pdf.context.stream(content)))
  await open(await pdf.save())
  const [mark] = await read()
  const look = { bold: false, italic: false, underline: false, strike: false, script: 0, size: 10 }
  await change({ runs: [{ ...look, text: `${await read()}\n${mark} Second` }] })
  const [first, next] = (await blocks())[0].lines
  assert.equal(next.text.replace(/\s+/, ' '), `${mark} Second`)
  assert.ok(Math.abs(first.start - next.start) < 0.1)
  const texts = (await objects()).filter(({ text }) => /First|Second/.test(text ?? ''))
  assert.ok(Math.abs(texts[0].box.x - texts[1].box.x) < 1, 'their words line up')
})
