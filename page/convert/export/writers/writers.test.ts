/*
 * Runs the writers on small PDFs that are drawn for each test, and checks what a reader of the
 * result would find. Most tests place texts by their position in points from the top left, let
 * sourcesOf turn them into page sources, and pass these to one writer or more. Zipped results are
 * unpacked, and patterns pick out the few attributes or texts that matter, so the expected numbers
 * are in the units of each format, such as twentieths of a point in Word. Plain text and TIFF are
 * also checked on values made by hand. The report and the table below are shared, so a change to
 * them touches the expectations of several formats.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { grayscale, PDFString, setCharacterSpacing, setCharacterSqueeze } from '@cantoo/pdf-lib'
import { strFromU8, unzipSync } from 'fflate'
import { isText } from '../../../../common/layout/model'
import { pageModel } from '../../../../common/layout/page-model'
import {
  type Decorate,
  drawRule,
  type Placed,
  sourcesOf,
  stacked
} from '../../../../tests/laid-out'
import { makePng } from '../../../../tests/picture-files'
import { EXPORT_DEFAULTS, type WriterOptions } from '../kinds'
import { toDocx } from './docx'
import { fitOf } from './docx-blocks'
import { facesOf } from './fonts'
import { toHtml } from './html'
import { toMarkdown } from './markdown'
import { toPptx } from './pptx'
import { toRtf } from './rtf'
import { toCsv, toXlsx } from './spreadsheets'
import { linedUpText, toText } from './text'
import { tiff } from './tiff'

/**
 * The title has what the formats must escape or drop: an ampersand, a control character, braces,
 * and U+8000, the first character that is negative as a signed 16-bit number.
 */
const OPTIONS: WriterOptions = { ...EXPORT_DEFAULTS, title: 'A & \u0001{耀}', author: '', lang: '' }

const partOf = (zip: Uint8Array, path: string) => strFromU8(unzipSync(zip)[path])
/**
 * Returns the first group of every match, so a pattern needs the g flag, without which matchAll
 * throws, and one group to capture.
 */
const all = (text: string, pattern: RegExp) => [...text.matchAll(pattern)].map(match => match[1])

/**
 * Each cell is awkward for some format: a text like a formula, a percentage, the signs of Markdown
 * and HTML, and a comma that is a decimal sign here but a separator in CSV.
 */
const TABLE: Placed[] = [
  ['=1+1', 72, 300],
  ['12%', 200, 300],
  ['a|<b>', 72, 312],
  ['1,5', 200, 312]
]
const REPORT: Placed[] = [
  ['No. #1', 72, 100, { size: 20 }],
  ['naïve <text>', 72, 130],
  ['bold', 130, 130, { font: 'HelveticaBold' }],
  ['site', 72, 160],
  ['script', 72, 190],
  ...stacked(['• dot', '4. four', '5. five'], 72, 220),
  ...TABLE
]

const links: Decorate = (page, { context }) => {
  for (const [y, address] of [
    [160, 'https://example.org/a b?c&d'],
    [190, 'javascript:void 0']
  ] as const) {
    const action = { S: 'URI', URI: PDFString.of(address) }
    // PDF counts from the bottom of the page, which is 792 points high: the text at 160 has its
    // baseline at 632, within the link from 630 to 642.
    const link = context.obj({ Subtype: 'Link', Rect: [70, 790 - y, 120, 802 - y], A: action })
    page.node.addAnnot(context.register(link))
  }
}
const report = sourcesOf([REPORT], links)

test('a Word document has styles, a table, and only links that are safe', async () => {
  const docx = toDocx(await report, OPTIONS)
  const xml = partOf(docx, 'word/document.xml')
  // Bullets and numbers are missing here because Word's numbering supplies them. The space before
  // 'bold' belongs to the run in front of it.
  assert.deepEqual(all(xml, /<w:t [^>]*>([^<]*)/g), [
    'No. #1',
    'naïve &lt;text&gt; ',
    'bold',
    'site',
    'script',
    'dot',
    'four',
    'five',
    '=1+1',
    '12%',
    'a|&lt;b&gt;',
    '1,5'
  ])
  assert.deepEqual(all(xml, /pStyle w:val="(\w+)/g), ['Heading1'])
  assert.deepEqual(all(xml, /<w:b w:val="1"\/>.*?<w:t [^>]*>([^<]*)/g), ['bold'])
  assert.equal(all(xml, /<(w:tc)>/g).length, 4)
  // Of the two links, only the web address may become a target, with its space encoded and its
  // ampersand escaped.
  assert.deepEqual(
    all(partOf(docx, 'word/_rels/document.xml.rels'), /Target="([^"]*)" TargetMode/g),
    ['https://example.org/a%20b?c&amp;d']
  )
  // The control character is gone from the title, since XML 1.0 can't hold it, and the empty
  // author gives way to a fixed name.
  assert.match(
    partOf(docx, 'docProps/core.xml'),
    /<dc:title>A &amp; \{耀\}<.*<dc:creator>Vellumora</
  )
})

test('every list in Word shows the numbers that it had', async () => {
  const numbers = [1, 2, 1, 2, 3, 7, 8]
  const docx = toDocx(
    await sourcesOf([
      stacked(
        numbers.map(n => `${n}. item`),
        72,
        100
      )
    ]),
    OPTIONS
  )
  const next = all(partOf(docx, 'word/numbering.xml'), /startOverride w:val="(\d+)/g).map(Number)
  const ids = all(partOf(docx, 'word/document.xml'), /numId w:val="(\d+)/g)
  // Replays Word's counting: each paragraph takes the next number of its list and raises it. With
  // starts of 1, 1 and 7, the ids 1 1 2 2 2 3 3 give back the numbers above.
  assert.deepEqual(
    ids.map(id => next[Number(id) - 1]++),
    numbers
  )
})

test('text flows round the table beside it in Word, too', async () => {
  const text = [
    'Thank you for your letter of Monday. We have',
    'looked at the matter and would like to tell you',
    'where the delay came from, so that it does not',
    'happen again. The goods had left our depot on',
    'time, but much snow had fallen in the hills, and so the lorry could not get to you before the evening.'
  ]
  const cells = ['a', 'b', 'c', 'd'].map(
    (cell, i): Placed => [cell, i % 2 ? 405 : 325, i < 2 ? 105 : 125]
  )
  const sources = await sourcesOf([[...stacked(text, 72, 100), ...cells]], page => {
    // Three rules each way make a grid of two by two cells, from 320 to 480 across.
    for (const y of [92, 112, 132]) drawRule(page, 320, y, 480, y)
    for (const x of [320, 400, 480]) drawRule(page, x, 92, x, 132)
  })
  const xml = partOf(toDocx(sources, OPTIONS), 'word/document.xml')
  // The left edge at 320 points is 6400 twips. The table also has to come before the text that
  // flows round it.
  assert.match(xml, /<w:tblpPr [^>]*w:tblpX="6400".*Thank you.*before the evening/)
})

test('the footer counts pages from the number of the first, and page breaks are a choice', async () => {
  const sources = await sourcesOf(
    [7, 8, 9].map(n => [
      ['Body', 72, 200],
      [`Page ${n} of 10`, 280, 760]
    ])
  )
  const docx = toDocx(sources, OPTIONS)
  // Without the tags, what remains of the field is its instruction, PAGE, followed by the result
  // stored for it, 7.
  assert.equal(partOf(docx, 'word/footer.xml').replace(/<[^>]*>|\n/g, ''), 'Page PAGE7 of 10')
  const xml = partOf(docx, 'word/document.xml')
  assert.match(xml, /pgNumType w:start="7"/)
  // Three pages have two breaks, as the first needs none.
  assert.equal(all(xml, /(pageBreakBefore)/g).length, 2)
  assert.doesNotMatch(
    partOf(toDocx(sources, { ...OPTIONS, pageBreaks: false }), 'word/document.xml'),
    /pageBreakBefore/
  )
})

test('a picture that is put into a line makes room for itself in Word, also where lines stand close', async () => {
  const text = ['Thank you for your letter, which arrived on Monday, and for', 'the plan.']
  // A pitch of 14 points is 280 twips as a minimum. The closer one is relative instead: 219/240 is
  // about 0.91, so a line can still grow with a picture, which an exact height would cut off.
  for (const [pitch, height] of [
    [14, 'w:line="280" w:lineRule="atLeast"'],
    // A share of what the font needs, in 240ths.
    [10.5, 'w:line="219" w:lineRule="auto"']
  ] as const) {
    const sources = await sourcesOf([stacked(text, 72, 100, { pitch })])
    const xml = partOf(toDocx(sources, OPTIONS), 'word/document.xml')
    assert.equal(all(xml, /(w:line="\d+" w:lineRule="\w+")/g)[0], height)
  }
})

test('a column that begins lower than the next one leaves that in its place in Word', async () => {
  const line = 'These words fill one of the two columns'
  // The left column begins at 200 and the right one at 124, below a line across the page.
  const sources = await sourcesOf([
    [
      [`${line} and go on across the whole of the page as far as its margin`, 72, 100],
      ...stacked(Array(10).fill(line), 72, 200),
      ...stacked(Array(16).fill(line), 320, 124)
    ]
  ])
  // The line across is a section of its own, so the columns come after its end. The first
  // paragraph there has to be an empty one whose height, four digits in twips, stands for the
  // difference of about 76 points.
  const [, first] = partOf(toDocx(sources, OPTIONS), 'word/document.xml').split('</w:sectPr>')
  // Space before it would move both.
  assert.match(first, /w:before="0" w:line="\d{4}"[^T]*w:before="0"[^T]*These/)
})

test('texts that flow are not interrupted by headers and footers', async () => {
  const sources = await sourcesOf(
    [7, 8, 9].map(n => [
      ['Body', 72, 200],
      [`Page ${n} of 10`, 280, 760]
    ])
  )
  // 'Page 7 of 10' and its like are gone, and only the rules between pages remain.
  assert.equal(toMarkdown(sources).join(''), 'Body\n\n---\n\nBody\n\n---\n\nBody\n\n')
  assert.doesNotMatch(toHtml(sources, OPTIONS), /of 10/)
  // This one has a place for them.
  assert.deepEqual(all(toRtf(sources, OPTIONS), /(.*of 10)/g), [
    String.raw`{\footer \pard\fs20 Page {\chpgn} of 10`
  ])
})

test('a full page has room for a line that breaks earlier in Word', async () => {
  // 65 lines that begin at 12 points from the top fill the page almost to its lower edge.
  const lines = Array.from({ length: 65 }, (_, i) => `Entry ${i}`)
  const docx = toDocx(await sourcesOf([stacked(lines, 72, 12, { size: 11 })]), OPTIONS)
  const xml = partOf(docx, 'word/document.xml')
  const sum = (pattern: RegExp) => all(xml, pattern).reduce((sum, value) => sum + Number(value), 0)
  // Adds up the height of all lines and the spaces before them, in twips, to compare it with the
  // paper less its margins. The check below asks for one line more than the text has.
  const height = sum(/w:before="(\d+)/g) + sum(/w:line="(\d+)/g)
  const [line] = all(xml, /w:line="(\d+)/g)
  const room = 792 * 20 - sum(/pgMar w:top="(\d+)/g) - sum(/ w:bottom="(\d+)/g)
  assert.ok(height + Number(line) <= room, `${height} and ${line} in ${room}`)
})

test('words that the PDF divides take more lines in Word, for which there is room', async () => {
  const lines = [
    'the members of the interna-',
    'tional congress had recom-',
    'mended a general and inde-',
    'pendent and quiet investiga-',
    'tion of the misunderstand-',
    'ings between these countries'
  ]
  const [source] = await sourcesOf([stacked(lines, 72, 100)])
  const [block] = pageModel(source, 10).blocks
  assert.ok(isText(block))
  // Whole words no longer fill the lines as the divided ones did, so at a width of 130 points six
  // lines become seven.
  const { lineCount } = fitOf(block, { first: 130, others: 130 }, facesOf([source]))
  assert.deepEqual([block.lines.length, lineCount], [6, 7])
})

test('a word that fills its cell is not divided in Word', async () => {
  // The first column is 40 points wide, and 'Marlowe' begins one point inside it and nearly fills
  // it.
  const xs = [72, 112, 300]
  const sources = await sourcesOf(
    [
      [
        ['Marlowe', 73, 112],
        ['What', 116, 112],
        ['Roth', 74, 132],
        ['Accounts', 116, 132]
      ]
    ],
    page => {
      for (const y of [100, 120, 140]) drawRule(page, 72, y, 300, y)
      for (const x of xs) drawRule(page, x, 100, x, 140)
    }
  )
  const cells = partOf(toDocx(sources, OPTIONS), 'word/document.xml').split('<w:tc>').slice(1)
  // Cells come row by row. Only that of 'Marlowe' gives up its right margin to gain room; 'Roth'
  // in the same column keeps its own.
  assert.deepEqual(
    cells.map(cell => cell.includes('<w:right w:w="0"')),
    [true, false, false, false]
  )
})

test('tables beside each other stay there in Word', async () => {
  // The tables reach from 72 to 212 and from 300 to 440, with their rules at the same heights,
  // which is the condition for joining them.
  const lefts = [72, 300]
  const cells = lefts.flatMap((x): Placed[] => [
    ...stacked(['a', 'b'], x + 8, 120),
    [`c${x}`, x + 100, 120],
    ['d', x + 8, 150]
  ])
  const sources = await sourcesOf([cells], page => {
    for (const x of lefts) {
      for (const y of [100, 135, 160]) drawRule(page, x, y, x + 140, y)
      for (const edge of [x, x + 90, x + 140]) drawRule(page, edge, 100, edge, 160)
    }
  })
  const xml = partOf(toDocx(sources, OPTIONS), 'word/document.xml')
  const rows = all(xml, /<w:tr>(.*?)<\/w:tr>/g).map(row =>
    all(row, /<w:t [^>]*>([^<]*)/g).join(' ')
  )
  // Two rows in all, not four: a row of the result holds the cells of both tables, the left one
  // first.
  assert.deepEqual(rows, ['a b c72 a b c300', 'd d'])
})

test('pages with another header are a section of their own, and those of a book have two', async () => {
  // The last letter of each body line differs from page to page, so that only the headers repeat.
  // There are six such letters, enough for six pages.
  const pagesOf = (headers: string[]) =>
    sourcesOf(
      headers.map((text, i) => [
        ...stacked(text.split('\n'), 72, 40),
        ...stacked(
          [...'abcdefgh'].map(letter => `Body ${letter}${'uvwxyz'[i]}`),
          72,
          200
        )
      ])
    )
  // Gives the number of header and footer references in each section, in order.
  const sectionsOf = async (headers: string[]) =>
    all(
      partOf(toDocx(await pagesOf(headers), OPTIONS), 'word/document.xml'),
      /<w:sectPr>(.*?)<w:type/g
    ).map(references => all(references, /w:type="(\w+)" r:id="rId(\d+)/g).length)
  // The cover has nothing that repeats, and 'One' and 'Two' get a header each. The changing page
  // number doesn't split a section.
  assert.deepEqual(await sectionsOf(['Cover', 'One\n2', 'One\n3', 'Two\n4', 'Two\n5']), [0, 1, 1])
  // Left and right pages alternate, which makes one section with two references instead of six
  // sections.
  assert.deepEqual(
    await sectionsOf(['Book 1', '2 Left', 'Book 3', '4 Left', 'Book 5', '6 Left']),
    [2]
  )
})

test('type that is tighter or smaller than its font keeps its size and spacing in Word', async () => {
  const line = 'These words make a line that is long enough to show how far apart its letters are'
  const styleOf = async (size: number, spacing: number, stretch = 100) => {
    const sources = await sourcesOf([stacked([line, line], 72, 100, { size })], page => {
      page.pushOperators(setCharacterSpacing(spacing), setCharacterSqueeze(stretch))
    })
    const styles = partOf(toDocx(sources, OPTIONS), 'word/styles.xml')
    // Looks at the Normal style alone, since the format of the body text belongs there and not in
    // every run.
    const normal = /styleId="Normal">(.*?)<\/w:style>/.exec(styles)![1]
    return all(normal, /<w:((?:spacing|w|sz) w:val="[^"]*)/g).map(one =>
      one.replace(' w:val="', ' ')
    )
  }
  assert.deepEqual(await styleOf(10, 0), ['sz 20'])
  // Spacing is in twentieths of a point: -0.2 points are -4.
  assert.deepEqual(await styleOf(10, -0.2), ['spacing -4', 'sz 20'])
  assert.deepEqual(await styleOf(10, 0, 90), ['w 90', 'sz 20'])
  // Word takes half points only.
  assert.deepEqual(await styleOf(9.8, 0), ['spacing -2', 'sz 20'])
})

test('text at an angle keeps its place in Word, and takes no room from the page', async () => {
  const sources = await sourcesOf([
    [
      ['Draft', 200, 500, { size: 80, turn: 45 }],
      ['aside', 30, 500, { turn: 90 }],
      ...stacked(['Some lines', 'that are level', 'are the body'], 72, 100)
    ]
  ])
  const xml = partOf(toDocx(sources, OPTIONS), 'word/document.xml')
  // Text at 90 degrees becomes a vertical box. PDF turns counterclockwise and Word clockwise, so
  // 45 degrees become 315.
  assert.deepEqual(all(xml, /(rotation:\d+|string="[^"]*|vert="[^"]*)/g), [
    'vert="vert270',
    'rotation:315',
    'string="Draft'
  ])
  // The paragraphs that hold the two turned texts are 20 twips high, a single point, and so hardly
  // move the body.
  assert.equal(all(xml, /<w:p>.*?w:line="(\d+)"/g).filter(height => height === '20').length, 2)
})

test('text flows round a picture, which has its caption with it', async () => {
  const line = 'These words make a line of a paragraph that goes on'
  // The lower half of the page is drawn first, so the expected order below can't come from the
  // order of drawing.
  const page: Placed[] = [
    ...stacked([line, line, line], 72, 300),
    [`${line} below the pictures, as far as the right margin of the page`, 72, 336],
    ...stacked([line, line, line], 72, 100),
    ['Figure 1', 340, 124],
    [`${line} below the pictures, as far as the right margin of the page`, 72, 136]
  ]
  const sources = await sourcesOf([page], async (page, doc) => {
    const image = await doc.embedPng(makePng(4, 4, () => [200, 0, 0]))
    // The heights are those of the lower edges from the top: the pictures reach from 85 to 115 and
    // from 285 to 315, to the right of the short lines.
    for (const y of [115, 315])
      page.drawImage(image, { x: 340, y: 792 - y, width: 180, height: 30 })
  })
  const xml = partOf(toDocx(sources, OPTIONS), 'word/document.xml')
  // The one with a caption shares a frame with it.
  const framed = all(xml, /<w:framePr(?:(?!<\/w:p>).)*(<w:drawing>|Figure 1)/g)
  assert.deepEqual(framed, ['<w:drawing>', 'Figure 1'])
  // The picture without a caption needs no frame and is wrapped by itself, hence one match and not
  // two.
  assert.equal(all(xml, /(<wp:wrapSquare wrapText="left")/g).length, 1)
  const html = toHtml(sources, OPTIONS)
  assert.match(
    html,
    /<figure style="float: right[^>]*><img[^>]*><figcaption>Figure 1<\/figcaption>/
  )
  // The bytes of a picture are dropped here, which leaves empty brackets where the link would be.
  const markdown = toMarkdown(sources).map(piece => (typeof piece === 'string' ? piece : ''))
  assert.match(
    markdown.join(''),
    /^!\[Picture 1\]\(\)\n\nFigure 1\n\nThese.*\n\n!\[Picture 2\]\(\)\n\nThese/
  )
})

test('neighbours of one format are one run', async () => {
  // Sizes that differ by less than Word can tell, as those of a scan's words do.
  const page = ['One', 'and', 'two'].map(
    (text, i): Placed => [text, 72 + 24 * i, 100, { size: 10 + i / 10 }]
  )
  const sources = await sourcesOf([[...page, ['and bold', 144, 100, { font: 'HelveticaBold' }]]])
  const xml = partOf(toDocx(sources, OPTIONS), 'word/document.xml')
  // The sizes 10, 10.1 and 10.2 all round to 20 half points, so only the change to bold begins
  // another run.
  assert.deepEqual(all(xml, /<w:t [^>]*>([^<]*)/g), ['One and two ', 'and bold'])
})

test('grey text keeps its colour in Word, unless it is nearly black or would vanish', async () => {
  const page = [0.2, 0.4, 1].map((gray, i): Placed => ['text', 72, 100 + 30 * i, { gray }])
  const xml = partOf(toDocx(await sourcesOf([page]), OPTIONS), 'word/document.xml')
  // A grey of 0.2 would be 333333 and counts as black, 0.4 is 102 of 255 or 66 in hexadecimal, and
  // 1 is white on white.
  assert.deepEqual(all(xml, /<w:color w:val="(\w+)/g), ['666666'])
})

test('rich text is ASCII, with everything else escaped', async () => {
  // The report is given twice to get two pages, and so the single page break that is counted at
  // the end.
  const rtf = toRtf([...(await report), ...(await report)], OPTIONS)
  assert.match(rtf, /^[ -~\n]+$/)
  // The first piece comes from the title, the others from the heading, a paragraph and a row of
  // the table.
  for (const piece of ['\\{\\u-32768?\\}', '\\b\\fs36 No. #1\\par', 'na\\u239?ve', '=1+1\\tab 12%'])
    assert.ok(rtf.includes(piece), piece)
  assert.equal(all(rtf, /(\\page)\n/g).length, 1)
})

test('rich text has the paper of the PDF and counts its pages alike', async () => {
  const pages = ['iii', 'iv', 'v'].map((n): Placed[] => [
    ['Body', 72, 200],
    [n, 300, 760]
  ])
  // The paper is 612 by 792 points at 20 twips each. The margins stop at 72 points, or 1440, and
  // the roman iii makes the count start at 3.
  assert.ok(
    toRtf(await sourcesOf(pages), OPTIONS).includes(
      '\\paperw12240\\paperh15840\\margl1440\\margr1440\\margt1440\\margb1440\\pgnlcrm\\pgnstarts3\\pgnrestart'
    )
  )
})

test('a workbook has a sheet for each page, or one for all', async () => {
  const sources = await sourcesOf([TABLE, [], TABLE])
  const book = toXlsx(sources, OPTIONS)
  assert.deepEqual(all(partOf(book, 'xl/workbook.xml'), /name="([^"]*)/g), [
    'Page 1',
    'Page 2',
    'Page 3'
  ])
  // The text that looks like a formula stays a string, while the percentage becomes 0.12 and the
  // decimal comma is understood.
  assert.match(
    partOf(book, 'xl/worksheets/sheet1.xml'),
    /"A1" t="inlineStr".*"B1" s="2"><v>0.12<.*"B2" s="3"><v>1.5</
  )
  const one = partOf(toXlsx(sources, { ...OPTIONS, oneSheet: true }), 'xl/worksheets/sheet1.xml')
  // The empty page in the middle still gets its separating row, so rows 3 and 4 are both blank.
  assert.deepEqual(all(one, /<row r="(\d+)/g), ['1', '2', '5', '6'])
})

test('a number of pieces close before a price is no part of it', async () => {
  const prices = ['481.053 CHF', '448.686 CHF', '163.936 CHF', '924.981 CHF']
  // The flag makes the position the right edge, so the 14 ends shortly before the price begins.
  const rows = prices.flatMap((price, i): Placed[] => [
    [['Lampada', 'Colla', 'Viti', 'Mensola'][i], 72, 112 + 12 * i],
    ['14', 170, 112 + 12 * i, { right: true }],
    [price, 233, 112 + 12 * i, { right: true }]
  ])
  const heads: Placed[] = [
    ['Articolo', 72, 100],
    ['Pezzi', 170, 100, { right: true }],
    ['Prezzo', 233, 100, { right: true }]
  ]
  const sources = await sourcesOf([[...heads, ...rows]])
  const sheet = partOf(toXlsx(sources, { ...OPTIONS, lang: 'it' }), 'xl/worksheets/sheet1.xml')
  // In Italian the point groups thousands, so 481.053 is a whole number. Had the 14 been joined to
  // it, more digits would stand here.
  assert.deepEqual(all(sheet, /"C\d" s="\d+"><v>([^<]+)/g), [
    '481053',
    '448686',
    '163936',
    '924981'
  ])
})

test('CSV rows are equally long and run no formulas', async () => {
  // The widest row has two cells, so the separating row and the one with 'x' are filled up to two.
  // The apostrophe keeps spreadsheets from running the first cell, and the comma in '1,5' calls
  // for quotes.
  assert.equal(
    toCsv(await sourcesOf([TABLE, [], [['x', 72, 100]]])),
    `\ufeff'=1+1,12%\r\na|<b>,"1,5"\r\n,\r\nx,\r\n`
  )
  // Even a page without text gives one row, with a single empty cell.
  assert.equal(toCsv(await sourcesOf([[]])), '\ufeff\r\n')
})

test('a larger page is shrunk onto the slide with its text', async () => {
  const [page] = await sourcesOf([[['Hello', 100, 100, { size: 20 }]]])
  const jpeg = new Uint8Array(1)
  const pptx = toPptx(
    [
      { ...page, jpeg },
      { ...page, w: 1224, jpeg }
    ],
    OPTIONS
  )
  const slide = partOf(pptx, 'ppt/slides/slide2.xml')
  // The second page is twice as wide as the slide, so everything on it is halved: 100 points
  // become 50. The first offset is that of the picture.
  assert.deepEqual(all(slide, /<a:off x="(\d+)/g), ['0', String(50 * 12_700)])
  // Half of 1224 by 792 points is 612 by 396, here in EMU, and the size of 20 points is halved to
  // 10 as well.
  assert.match(slide, /cx="7772400" cy="5029200".*sz="1000".*<a:t>Hello</)
})

test('a web page', async () => {
  const html = toHtml(await report, OPTIONS)
  // The options name no language, so this is the fallback.
  assert.match(html, /<html lang="en">/)
  // Compares the lines between the body tag and the last four. The link to a script has become
  // plain text, and the list that starts at 4 carries its numbers as values.
  assert.deepEqual(html.split('\n').slice(html.split('\n').indexOf('<body>') + 1, -4), [
    '<section class="page" id="page-1">',
    '<h1>No. #1</h1>',
    '<p>naïve &lt;text&gt; <b>bold</b></p>',
    '<p><a href="https://example.org/a%20b?c&amp;d">site</a></p>',
    '<p>script</p>',
    '<ul><li>dot</li></ul>',
    '<ol><li value="4">four</li><li value="5">five</li></ol>',
    '<table><tr><td>=1+1</td><td>12%</td></tr><tr><td>a|&lt;b&gt;</td><td>1,5</td></tr></table>'
  ])
})

test('Markdown', async () => {
  // Splitting at empty lines gives one entry for each group. The last is empty because the text
  // ends with such a line.
  assert.deepEqual(
    toMarkdown(await report)
      .join('')
      .split('\n\n'),
    [
      '# No. \\#1',
      'naïve \\<text\\> bold',
      'site',
      'script',
      '- dot',
      '4. four\n5. five',
      '| =1+1 | 12% |\n| --- | --- |\n| a\\|\\<b> | 1,5 |',
      ''
    ]
  )
})

test('plain text, flowing and lined up', async () => {
  // The first page has CR LF already and must not get a second CR.
  assert.equal(toText(['a\r\nb', 'c']), '\ufeffa\r\nb\r\n\f\r\nc\r\n')
  const [source] = await sourcesOf([
    [
      ['a', 11, 100],
      ['b', 55, 100],
      ['c', 0, 150]
    ]
  ])
  // At 5.5 points to a character, 11 is column 2 and 55 is column 10. The 50 points down to 'c'
  // are more than 2.2 times its size, hence the empty line.
  assert.equal(linedUpText(source), '  a       b\n\nc\n')
})

test('the star of a note is no bullet, but those of a list are', async () => {
  const sources = await sourcesOf([
    [['* Three points deducted.', 72, 100]],
    stacked(['* Oats', '* Rye'], 72, 100)
  ])
  const markdown = toMarkdown(sources).join('')
  // A lone star is kept and escaped, or Markdown would make a list of it again; two in a row are
  // real items.
  assert.equal(markdown, '\\* Three points deducted.\n\n---\n\n- Oats\n- Rye\n\n')
  assert.match(toHtml(sources, OPTIONS), /<p>\* Three points deducted\.<\/p>/)
})

test('texts without looks have signs of their own for raised digits', async () => {
  const [source] = await sourcesOf([
    [
      ['The pump cost £318', 72, 100],
      ['12', 164.5, 96, { size: 7 }]
    ]
  ])
  // The 12 is smaller and stands 4 points higher. As plain text can't raise digits, it takes the
  // superscript characters.
  assert.equal(toMarkdown([source]).join(''), 'The pump cost £318¹²\n\n')
  assert.match(linedUpText(source), /The pump cost £318¹²\n/)
})

test('the directories of a TIFF file begin at even offsets and lead to their pixels', () => {
  // Nine pixels of four bytes; each byte is its own index, which shows below where it went.
  const image = { w: 3, h: 3, dpi: 300, data: Uint8Array.from({ length: 36 }, (_, i) => i) }
  const file = tiff([image, image])
  const word = (at: number) => new DataView(file.buffer).getUint32(at, true)
  // The first picture ends at 8 + 160 + 27 = 195, so the next begins at 196. The link to the next
  // directory follows the count and eleven entries, at 2 + 11 * 12 = 134; after it comes the
  // resolution as a fraction, 300/1.
  assert.deepEqual(
    [word(8 + 134), word(196 + 134), word(196 + 138), word(196 + 142)],
    [196, 0, 300, 1]
  )
  // The offset of the strip is the value of the sixth entry, 8 bytes into it.
  const strip = word(196 + 2 + 5 * 12 + 8)
  // Byte 3 is missing because the fourth of each pixel is not written.
  assert.deepEqual([...file.subarray(strip, strip + 6)], [0, 1, 2, 4, 5, 6])
  // 27 bytes and no padding, as nothing follows the last picture.
  assert.equal(file.length, strip + 27)
})

test('labels in a tall cell of a form keep their places', async () => {
  const labels: Placed[] = [
    ['From', 80, 112],
    ['To', 180, 112],
    ['Signed', 80, 190],
    ['a', 310, 150],
    ['b', 80, 215]
  ]
  const sources = await sourcesOf([labels], page => {
    for (const y of [100, 200, 220]) drawRule(page, 72, y, 400, y)
    for (const x of [72, 300, 400]) drawRule(page, x, 100, x, 220)
  })
  // Only the first cell, from 72 to 300 across and from 100 to 200 down, matters here. 'a' and 'b'
  // just fill others.
  const [cell] = all(partOf(toDocx(sources, OPTIONS), 'word/document.xml'), /<w:tc>(.*?)<\/w:tc>/g)
  // One tab stop brings 'To' to its place beside 'From'. The second space, 1310 twips or 65.5
  // points, keeps 'Signed' down in the cell.
  assert.deepEqual(all(cell, /w:pos="(\d+)"/g), ['2110'])
  assert.deepEqual(all(cell, /w:before="(\d+)"/g), ['30', '1310'])
})

test('a title that fills the line gets room beyond the margins', async () => {
  const sources = await sourcesOf([
    [
      ['A wide title', 405, 100, { size: 41, right: true }],
      ['a', 250, 200],
      ['few words of text', 250, 212]
    ]
  ])
  // Negative indents on both sides widen the line past the margins, and centring keeps the title
  // in the middle of it.
  assert.match(
    partOf(toDocx(sources, OPTIONS), 'word/document.xml'),
    /w:left="-\d+" w:right="-\d+"\/><w:jc w:val="center"/
  )
})

test('shading hides neither text nor a picture', async () => {
  const lines: Placed[] = [
    ['dark', 150, 100],
    ['light', 150, 200, { gray: 1 }],
    ['beside', 150, 300]
  ]
  const sources = await sourcesOf([lines], async (page, doc) => {
    // Measured from the bottom, with a height of 40: the boxes reach from 72 to 112, 172 to 212
    // and 272 to 312 from the top, so each lies behind one of the texts.
    for (const [y, gray] of [
      [680, 0],
      [580, 0],
      [480, 0.8]
    ])
      page.drawRectangle({ x: 72, y, width: 300, height: 40, color: grayscale(gray) })
    const image = await doc.embedPng(makePng(4, 4, () => [200, 0, 0]))
    page.drawImage(image, { x: 80, y: 485, width: 30, height: 30 })
  })
  const xml = partOf(toDocx(sources, OPTIONS), 'word/document.xml')
  // Only white text on black keeps its shading. Black on black would be hidden by it, and so would
  // the picture on the grey box.
  assert.deepEqual(all(xml, /<w:shd .*?<w:t [^>]*>([^<]*)/g), ['light'])
})
