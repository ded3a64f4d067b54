/*
 * Draws small PDF pages from placed words, rules and pictures, reads them back and compares what
 * the layout code finds with what was drawn. Plain cases stand in tables of examples and go
 * through one path: the words are placed, the page is read into a source, the source becomes
 * blocks, and each block is summed up in a short string. Other tests change the words, looks or
 * tags of a source before the layout code sees it, or call one step of the layout directly.
 * Heights of text and rules count from the top of the page, while shapes and pictures drawn
 * through the PDF library count from the bottom, hence the many differences from 792.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { PDFDocument, rgb, StandardFonts } from '@cantoo/pdf-lib'
import { noteCompounds } from '../../page/convert/layout/compounds'
import { withWholeSentences } from '../../page/convert/layout/continued'
import { pageRows } from '../../page/convert/layout/page-rows'
import { richModel } from '../../page/convert/layout/running-lines'
import { unpack } from '../../page/convert/layout/unpack'
import { type Decorate, drawRule, type Placed, sourcesOf, stacked } from '../../tests/laid-out'
import { makePng } from '../../tests/picture-files'
import { rightOf } from '../rects'
import { narrowestJump } from './jumps'
import { flowsOf } from './line-flow'
import { bodySize, pageLines, textOfRuns } from './lines'
import type { PageBlock } from './model'
import { pageModel } from './page-model'
import { tableCell } from './table-cells'

/**
 * A line that leaves no room for more, so the text may go on in the next one. It has no full stop;
 * tests add one where a sentence has to end. Slices of it serve as shorter lines, and those from 6
 * on begin with a small letter.
 */
const FULL =
  'These words make a line that is long enough to reach across the whole of the page from its left margin'

/**
 * Turns a block into one line of text, so that a test can name what it expects in a few words.
 * Bounds, runs and row spans are left out, so a difference in these does not show here.
 */
function summary(block: PageBlock): string {
  // The width is rounded, then comes the side on which text flows round the picture, or else how
  // it floats, and then the labels that it took along. A picture without any of these ends in a
  // blank, which is trimmed.
  if (block.kind === 'img')
    return `img ${Math.round(block.bb.w)} ${block.inset?.side ?? block.float ?? ''}${block.labels}`.trim()
  if (block.kind !== 'table') return `${block.kind} ${block.text}`
  // Rows are parted by " / " and cells by "|". Each further column that a cell covers adds a "<":
  // "Fruit<<" reaches across three columns, and a row that begins with "|" has an empty first
  // cell.
  return block.rows
    .map(row => row.map(({ text, colSpan }) => text + '<'.repeat(colSpan - 1)).join('|'))
    .join(' / ')
}

/**
 * The path of all cases in `PAGES`: one page, read and turned into blocks, each as its summary.
 */
async function blocksOf(placed: Placed[], decorate?: Decorate): Promise<string[]> {
  const [source] = await sourcesOf([placed], decorate)
  // Has to come before the model is made from the source. Tests that call `pageModel` themselves
  // leave this step out.
  noteCompounds([source])
  return pageModel(source, 10).blocks.map(summary)
}

/**
 * Takes the place of the upper left corner, counted from the top like that of the texts. The PDF
 * wants the lower left corner from below, so a picture at 100 that is 50 high is drawn at 792 -
 * 100 - 50 = 642.
 */
const picture =
  (x: number, y: number, width: number, height: number): Decorate =>
  async (page, doc) =>
    page.drawImage(await doc.embedPng(makePng(4, 4, () => [200, 0, 0])), {
      x,
      y: 792 - y - height,
      width,
      height
    })

/**
 * The outer rules reach over the whole height, the inner ones start at `from`. With columns at 72,
 * 160, 255 and 355, rows at 100, 118 and 160 and a `from` of 118, the first row has no rules
 * inside, and its cell covers all three columns.
 */
const grid =
  (xs: number[], ys: number[], from = ys[0]): Decorate =>
  page => {
    for (const y of ys) drawRule(page, xs[0], y, xs.at(-1)!, y)
    for (const [i, x] of xs.entries())
      drawRule(page, x, i && i < xs.length - 1 ? from : ys[0], x, ys.at(-1)!)
  }

/**
 * With this, x is where a text ends and not where it begins.
 */
const RIGHT = { right: true }
/** Where a cell stands that has no others around it. */
const ALONE = {
  column: 0,
  colSpan: 1,
  rowSpan: 1,
  borders: { top: false, left: false, bottom: false, right: false }
}
/**
 * Placed and expected are the same here: the dots before a price stay in the text, while those
 * before a page number become a tab.
 */
const PRICES = [
  `Soup of the day ${'.'.repeat(80)} 4.50 €`,
  `Bread and butter ${'.'.repeat(79)} 1.20 €`
]
/**
 * Three columns: names from 80, figures that end at 250 and at 350. "Plums" has nothing in the
 * middle, so its row must show an empty cell there and not move "12" to the left. Several tests
 * build on these places and on the baselines 130, 142 and 154.
 */
const FIGURES: Placed[] = [
  ['Apples', 80, 130],
  ['1,200', 250, 130, RIGHT],
  ['7', 350, 130, RIGHT],
  ['Pears', 80, 142],
  ['5', 250, 142, RIGHT],
  ['88,000,000', 350, 142, RIGHT],
  ['Plums', 80, 154],
  ['12', 350, 154, RIGHT]
]

/**
 * Each entry holds a title, the placed words, the summaries of the blocks in reading order and,
 * where needed, what is drawn besides. A tab in a summary is a gap that was kept within one block;
 * "|" shows that a table was found instead.
 */
const PAGES: [name: string, placed: Placed[], blocks: string[], decorate?: Decorate][] = [
  ['no text', [], []],
  [
    'no text, but a drawing as large as the page',
    [],
    ['img 612'],
    page => page.drawEllipse({ x: 306, y: 396, xScale: 306, yScale: 396, color: rgb(1, 0, 0) })
  ],
  [
    'a broken word is made whole',
    stacked([`${FULL} infor-`, 'mation'], 72, 100),
    [`p ${FULL} information`]
  ],
  [
    'the figures of a ruler beside a text',
    [
      ...[1, 2, 3, 4, 5, 6].map((n): Placed => [String(n), 10, 60 + 48 * n]),
      ...stacked([FULL, `and ${FULL}`, `or ${FULL}`, `as ${FULL}`, 'end.'], 72, 108, { pitch: 24 })
    ],
    [`p ${FULL} and ${FULL} or ${FULL} as ${FULL} end.`, 'p 1', 'p 2', 'p 3', 'p 4', 'p 5', 'p 6']
  ],
  [
    'the numbers of the lines before a running text',
    [
      ...[12, 13, 14, 15].map((n, i): Placed => [String(n), 72, 100 + 12 * i]),
      ...stacked(
        [
          'we have taken all of the',
          'parts that you had sent to',
          'us and put them into the',
          'store'
        ],
        110,
        100
      )
    ],
    [
      'p 12\twe have taken all of the',
      'p 13\tparts that you had sent to',
      'p 14\tus and put them into the',
      'p 15\tstore'
    ]
  ],
  [
    'the axis of a chart, whose grid begins beside its figures',
    [
      ...[300, 200, 100].map((n, i): Placed => [String(n), 72, 100 + 20 * i]),
      ...['Support', 'Oppose', 'None'].map((text, i): Placed => [text, 400, 100 + 20 * i])
    ],
    ['p 300\tSupport', 'p 200\tOppose', 'p 100\tNone'],
    page => {
      // The lines of the grid run from 92, just behind the figures, to 390, just before the
      // labels, and 2 above each baseline. They look like rules between rows, yet the lines must
      // stay paragraphs.
      for (const y of [98, 118, 138]) drawRule(page, 92, y, 390, y)
    }
  ],
  [
    'loose text goes on after a first line that ends with its sentence',
    stacked([`${FULL}.`, FULL, 'end.'], 72, 100, { pitch: 17.5 }),
    [`p ${FULL}. ${FULL} end.`]
  ],
  [
    "an address doesn't go on with the facts at the margin beside it",
    [
      ['Marlowe & Sons', 72, 100],
      ['Invoice 2026-1001', 540, 103, RIGHT],
      ...stacked(['Attn. Ida Roth', 'Mill Lane 22', 'Fairhaven'], 72, 113)
    ],
    ['p Marlowe & Sons\tInvoice 2026-1001', 'p Attn. Ida Roth', 'p Mill Lane 22', 'p Fairhaven']
  ],
  [
    'a title without room above it begins after a full line',
    [
      [`${FULL}.`, 72, 100],
      ['Decision', 72, 112, { font: 'HelveticaBold' }],
      ['It was put off.', 72, 124]
    ],
    [`p ${FULL}.`, 'p Decision', 'p It was put off.']
  ],
  [
    'each indented line of a conversation is a paragraph',
    [
      [`${FULL}.`, 84, 100],
      [FULL, 84, 112],
      ['until it ended.', 72, 124]
    ],
    [`p ${FULL}.`, `p ${FULL} until it ended.`]
  ],
  [
    'a compound keeps its hyphen: beside a capital, and where it has one elsewhere',
    stacked(
      [
        `${FULL} FAA-`,
        `approved ${FULL} non-`,
        `European ${FULL} non-`,
        'normal, a non-normal one'
      ],
      72,
      100
    ),
    [`p ${FULL} FAA-approved ${FULL} non-European ${FULL} non-normal, a non-normal one`]
  ],
  [
    'short lines were ended on purpose',
    stacked(['Jane Doe', 'Main Street'], 72, 100),
    ['p Jane Doe', 'p Main Street']
  ],
  [
    'right-aligned lines of one width are two',
    [
      ['Subtotal 100.00', 540, 100, RIGHT],
      ['Subtotal 200.00', 540, 112, RIGHT],
      [FULL, 72, 200]
    ],
    ['p Subtotal 100.00', 'p Subtotal 200.00', `p ${FULL}`]
  ],
  [
    'loose text stays in paragraphs beside a tight quotation and a tighter note',
    [
      ...stacked([FULL, FULL, 'end.'], 72, 100, { pitch: 20 }),
      ...stacked([`“${FULL.slice(6, 76)}`, FULL.slice(6, 76), 'of it.”'], 110, 165),
      ...stacked([FULL, 'end.'], 72, 214, { pitch: 20 }),
      ...stacked([FULL + FULL.slice(0, 20), 'of a note.'], 72, 270, { size: 8, pitch: 9 })
    ],
    [
      `p ${FULL} ${FULL} end.`,
      `p “${FULL.slice(6, 76)} ${FULL.slice(6, 76)} of it.”`,
      `p ${FULL} end.`,
      `p ${FULL + FULL.slice(0, 20)} of a note.`
    ]
  ],
  [
    'a poem keeps its lines, whatever they begin with',
    [
      [FULL, 72, 80],
      ...stacked(
        [
          'The tide comes in and then the tide goes out,',
          'and nobody can say',
          'what all the gulls are on about',
          'when ships have gone away'
        ],
        72,
        110
      )
    ],
    [
      `p ${FULL}`,
      'p The tide comes in and then the tide goes out,',
      'p and nobody can say',
      'p what all the gulls are on about',
      'p when ships have gone away'
    ]
  ],
  [
    'an indent begins a paragraph',
    [...stacked([FULL, FULL], 72, 100), [FULL, 90, 124], ['end.', 72, 136]],
    [`p ${FULL} ${FULL}`, `p ${FULL} end.`]
  ],
  [
    'headings go by their size',
    [
      ['One', 72, 100, { size: 18 }],
      ['Two', 72, 130, { size: 14 }],
      ['Three', 72, 160, { size: 12 }],
      [FULL, 20, 190, { size: 12 }]
    ],
    ['h1 One', 'h2 Two', 'h3 Three', `p ${FULL}`]
  ],
  [
    'list markers far from their text make no table',
    [
      ['•', 72, 100],
      ['first', 110, 100],
      ['•', 72, 112],
      ['second', 110, 112],
      ['3)', 72, 124],
      ['third', 110, 124]
    ],
    ['li •\tfirst', 'li •\tsecond', 'ol 3)\tthird']
  ],
  [
    'a bullet that is drawn is one, and the dot between two words is none',
    [...stacked(['first', 'second'], 90, 100), ['left', 72, 140], ['right', 100, 140]],
    ['li • first', 'li • second', 'p left right'],
    page => {
      // The first two dots stand 10 left of where their lines begin and become bullets. The third
      // lies between two words on the same line, so those words stay together and the dot leaves
      // no trace.
      for (const [x, y] of [
        [80, 97],
        [80, 109],
        [94, 137]
      ] as const)
        page.drawCircle({ x, y: 792 - y, size: 1.5 })
    }
  ],
  ['dots lead to a page number', [[`Preface ${'. '.repeat(30)}12`, 72, 100]], ['p Preface\t12']],
  [
    'a line that leads to a price has ended',
    stacked(PRICES, 72, 100),
    PRICES.map(line => `p ${line}`)
  ],
  [
    'entries that count with letters stay apart, however long they are',
    stacked(['e. More of them', 'f. More of them', 'g. More of them'], 72, 100),
    ['p e. More of them', 'p f. More of them', 'p g. More of them']
  ],
  [
    'a listing keeps its lines',
    stacked(['if (a) {     // one', '}            // two'], 72, 100, { font: 'Courier' }),
    ['p if (a) {\t// one', 'p }\t// two']
  ],
  [
    'numbered contents are no table',
    [100, 112].flatMap((y): Placed[] => [
      ['1.1', 72, y],
      [`Part ${'.'.repeat(30)}1-2`, 120, y]
    ]),
    ['p 1.1\tPart\t1-2', 'p 1.1\tPart\t1-2']
  ],
  [
    'contents without dots are no table',
    ['1 Options', '2 Data', '3 Tables', '4 Index'].flatMap((part, i): Placed[] => [
      [part, 72, 100 + 20 * i],
      [`${3 + 4 * i}`, 540, 100 + 20 * i, RIGHT]
    ]),
    ['p 1 Options\t3', 'p 2 Data\t7', 'p 3 Tables\t11', 'p 4 Index\t15']
  ],
  ['figures stay in their column', FIGURES, ['Apples|1,200|7 / Pears|5|88,000,000 / Plums||12']],
  [
    'a row without wide gaps stays in its table',
    [
      ...['Pears', 'Strawberries', 'Plums'].map((label, i): Placed => [label, 72, 100 + 12 * i]),
      ...['12', '88,000,000', '5'].map((sum, i): Placed => [sum, 134, 100 + 12 * i]),
      ...['new', 'old', 'old'].map((state, i): Placed => [state, 190, 100 + 12 * i])
    ],
    ['Pears|12|new / Strawberries|88,000,000|old / Plums|5|old']
  ],
  [
    'a grid with a title across it and no rules between its rows',
    [['Fruit', 200, 112], ...FIGURES],
    ['Fruit<< / Apples|1,200|7 / Pears|5|88,000,000 / Plums||12'],
    grid([72, 160, 255, 355], [100, 118, 160], 118)
  ],
  [
    'wrapped text stays in its cell',
    [['a', 80, 112], ...stacked(['wrapped', 'text'], 165, 112), ['b', 80, 145], ['c', 165, 145]],
    ['a|wrapped text / b|c'],
    grid([72, 160, 210], [100, 130, 160])
  ],
  [
    'lines of unlike length across a grid stay in one cell',
    [
      ...stacked(
        ['A notice that runs across all the columns of the form', 'and then ends in the second'],
        75,
        112
      ),
      ['a', 80, 145],
      ['b', 165, 145],
      ['c', 260, 145]
    ],
    ['A notice that runs across all the columns of the form and then ends in the second<< / a|b|c'],
    page => {
      // The rules between the columns start at 130, below the notice. Its second line is much
      // shorter than the first, but the cell reaches across all three columns, so both lines
      // belong to it.
      for (const y of [100, 130, 160]) drawRule(page, 72, y, 330, y)
      for (const x of [72, 330]) drawRule(page, x, 100, x, 160)
      for (const x of [160, 255]) drawRule(page, x, 130, x, 160)
    }
  ],
  [
    'accounts with leader dots are a table',
    ['Sales', 'Costs'].flatMap((label, i): Placed[] => [
      [`${label} ${'.'.repeat(30)}`, 72, 100 + 12 * i],
      ['1,200', 250, 100 + 12 * i, RIGHT],
      ['7', 350, 100 + 12 * i, RIGHT]
    ]),
    ['Sales|1,200|7 / Costs|1,200|7']
  ],
  [
    'a page on its side is turned',
    [
      ['second', 112, 700, { turn: 90 }],
      ['first', 100, 700, { turn: 90 }]
    ],
    ['p first', 'p second']
  ],
  [
    'a turned note follows the text',
    [
      ['note', 40, 90, { turn: 90, size: 14 }],
      [FULL, 72, 300]
    ],
    [`p ${FULL}`, 'p note']
  ],
  [
    'a picture has its place',
    [
      ['above', 72, 90],
      ['below', 72, 200]
    ],
    ['p above', 'img 50', 'p below'],
    picture(72, 100, 50, 50)
  ],
  [
    'a picture beside text floats',
    [['text', 72, 120]],
    ['img 50 beside', 'p text'],
    picture(300, 100, 50, 50)
  ],
  [
    'a paragraph goes on beside a picture and below it, and its caption stays with the picture',
    [
      ...stacked([FULL.slice(6, 60), FULL.slice(6, 54), FULL.slice(6, 60)], 72, 100),
      [FULL.slice(6, 57), 72, 136],
      ['Figure 1: A ship', 340, 136],
      [FULL, 72, 148],
      ['end.', 72, 160]
    ],
    [
      'img 200 right',
      'p Figure 1: A ship',
      `p ${[60, 54, 60, 57].map(end => FULL.slice(6, end).trim()).join(' ')} ${FULL} end.`
    ],
    picture(340, 90, 200, 35)
  ],
  [
    'a paragraph goes on below a picture at its left',
    [
      ...stacked([FULL.slice(0, 59), FULL.slice(0, 59)], 290, 100),
      [FULL, 72, 124],
      ['end.', 72, 136]
    ],
    ['img 200 left', `p ${FULL.slice(0, 59)} ${FULL.slice(0, 59)} ${FULL} end.`],
    picture(72, 90, 200, 25)
  ],
  [
    'a paragraph whose bullet hangs towards a picture goes on below it',
    [
      ['•', 282, 100],
      ...stacked([FULL.slice(0, 59), FULL.slice(0, 59)], 296, 100),
      [FULL, 72, 124],
      ['end.', 72, 136]
    ],
    ['img 200 left', `li • ${FULL.slice(0, 59)} ${FULL.slice(0, 59)} ${FULL} end.`],
    picture(72, 90, 200, 25)
  ],
  [
    'an address keeps its lines in order beside a large title',
    [
      ...stacked(['Blue Harbour', '12 Quay Street', 'Cork', 'office@example.org'], 72, 80, {
        size: 9,
        pitch: 11
      }),
      ['INVOICE', 540, 106, { size: 36, right: true }],
      [FULL, 72, 200]
    ],
    [
      'h1 INVOICE',
      'p Blue Harbour',
      'p 12 Quay Street',
      'p Cork',
      'p office@example.org',
      `p ${FULL}`
    ]
  ],
  [
    'an address at the right follows the name that it stands beside',
    [
      ['Jane Doe', 72, 100, { size: 28 }],
      ...stacked(['12 Quay Street, Cork', '021 555 0100', 'jane@example.org'], 440, 84),
      [FULL, 72, 200]
    ],
    ['h1 Jane Doe', 'p 12 Quay Street, Cork', 'p 021 555 0100', 'p jane@example.org', `p ${FULL}`]
  ],
  [
    'the centred lines of a title page stay apart',
    [
      ['Heat loss in old houses', 200, 300, { size: 20 }],
      ...[
        ['Anna Maria Berger-Lindqvist', 245],
        ['Faculty of Engineering', 259],
        ['12 March 2026', 277]
      ].map(([text, x], i): Placed => [`${text}`, Number(x), 330 + 20 * i])
    ],
    [
      'h1 Heat loss in old houses',
      'p Anna Maria Berger-Lindqvist',
      'p Faculty of Engineering',
      'p 12 March 2026'
    ]
  ],
  [
    'the last line beside a picture belongs to its paragraph, though the picture ends above it',
    [
      ...stacked(
        [
          'Our new opening times apply from the beginning of next month.',
          'Anyone who cannot attend should tell the office before Friday.',
          'The lift will be out of order for two days while the cables are',
          'replaced, and a plan is enclosed.'
        ],
        240,
        100
      ),
      [`${FULL}.`, 72, 180]
    ],
    [
      'img 150 left',
      'p Our new opening times apply from the beginning of next month. Anyone who cannot attend should tell the office before Friday. The lift will be out of order for two days while the cables are replaced, and a plan is enclosed.',
      `p ${FULL}.`
    ],
    picture(72, 92, 150, 32)
  ],
  [
    'a date below a long line stays apart from it, as far as the other centred lines',
    [
      ['The tenants of the house', 244.4, 100],
      ['Community centre', 259.2, 120],
      [`${FULL}.`, 72, 140],
      ['12 March 2026', 266.4, 160]
    ],
    ['p The tenants of the house', 'p Community centre', `p ${FULL}.`, 'p 12 March 2026']
  ],
  [
    'also where all lines are close',
    [
      ['Community centre', 259.2, 100],
      [`${FULL}.`, 72, 114],
      ['12 March 2026', 266.4, 128]
    ],
    ['p Community centre', `p ${FULL}.`, 'p 12 March 2026']
  ],
  [
    "the small lines of a letter's side column stay out of its sentences",
    [
      ...stacked(Array(12).fill(FULL.slice(0, 80)), 72, 200, { pitch: 14 }),
      ...stacked(
        ['Tools Ltd', 'Harbour Lane 5', 'Cork', 'Phone 12', 'Fax 13', 'Bank 14', 'a@b.ie', 'b.ie'],
        480,
        205,
        { size: 6, pitch: 8 }
      )
    ],
    [
      `p ${Array(12).fill(FULL.slice(0, 80)).join(' ')}`,
      ...[
        'Tools Ltd',
        'Harbour Lane 5',
        'Cork',
        'Phone 12',
        'Fax 13',
        'Bank 14',
        'a@b.ie',
        'b.ie'
      ].map(line => `p ${line}`)
    ]
  ],
  [
    'the caption of a picture that only a scan has stays out of the sentence beside it',
    [
      [FULL, 72, 100],
      ...stacked([FULL.slice(6, 59), FULL.slice(6, 59), FULL.slice(6, 59)], 290, 112),
      ...stacked(['A large old ship in the', 'harbour of Cork'], 80, 126, { size: 7, pitch: 8 })
    ],
    [
      `p ${FULL}`,
      'p A large old ship in the harbour of Cork',
      `p ${[1, 2, 3].map(() => FULL.slice(6, 59)).join(' ')}`
    ]
  ],
  [
    'a quote in large type stays out of the sentence that flows round it',
    [
      [FULL, 72, 100],
      ...stacked([FULL.slice(6, 59), FULL.slice(6, 59), FULL.slice(6, 59)], 72, 112),
      ...stacked(['“Words make a long line', 'of their own”'], 330, 118, { size: 13, pitch: 15 }),
      [FULL.slice(6), 72, 148]
    ],
    [
      'h3 “Words make a long line of their own”',
      `p ${[FULL, ...[1, 2, 3].map(() => FULL.slice(6, 59)), FULL.slice(6)].join(' ')}`
    ]
  ],
  [
    'so does a box in a column, whose lines would else seem to be two',
    [
      ...stacked(['The ferry is small.', 'Ask for a seat.'], 190, 126, { size: 8, pitch: 10 }),
      ...stacked(
        [
          'These words make a line that is long enough',
          'to fill a column from its left to its',
          'right, and they go on',
          'beside the box, where',
          'they have less room,',
          'until they are below it and may be as long as',
          'those at the top of the column again.'
        ],
        72,
        100
      ),
      ...stacked(
        [
          'Another text stands in the next column. It',
          'has lines of the same length, which begin at',
          'the same heights as those of the first one,',
          'and nothing is set into them, so that all of',
          'them are as long as the column is wide, from',
          'the first line at the top of the page to the',
          'last one at its end.'
        ],
        320,
        100
      )
    ],
    [
      'p The ferry is small.',
      'p Ask for a seat.',
      'p These words make a line that is long enough to fill a column from its left to its right, and they go on beside the box, where they have less room, until they are below it and may be as long as those at the top of the column again.',
      'p Another text stands in the next column. It has lines of the same length, which begin at the same heights as those of the first one, and nothing is set into them, so that all of them are as long as the column is wide, from the first line at the top of the page to the last one at its end.'
    ]
  ],
  [
    'a sentence goes on below a sign that it leaves room for',
    [
      ...stacked([FULL.slice(6, 90), FULL.slice(6, 90), FULL.slice(6, 90)], 122, 112),
      ['!', 90, 127, { size: 17 }],
      ['CAUTION', 76, 134, { size: 5 }],
      [FULL, 72, 148],
      ['end.', 72, 160]
    ],
    [
      'p !',
      'p CAUTION',
      `p ${[1, 2, 3].map(() => FULL.slice(6, 90).trim()).join(' ')} ${FULL} end.`
    ]
  ],
  [
    'the small cells of a table are no notes beside the others',
    ['book', 'ship', 'tree'].flatMap((word, i): Placed[] => [
      [`the ${word}`, 80, 300 + 12 * i, { size: 7 }],
      [`An old ${word} in the harbour`, 200, 300 + 12 * i]
    ]),
    [['book', 'ship', 'tree'].map(word => `the ${word}|An old ${word} in the harbour`).join(' / ')]
  ],
  [
    'a subtitle right below a large title is a line of its own',
    [
      ['Invoice 4711', 200, 100, { size: 26 }],
      ['of 3 March 2026', 230, 113],
      [FULL, 72, 200]
    ],
    ['h1 Invoice 4711', 'p of 3 March 2026', `p ${FULL}`]
  ],
  ['a tiny picture is left out', [], [], picture(72, 100, 23, 50)],
  [
    'a scan under much text is left out',
    stacked(['a', 'b', 'c', 'd'], 72, 100),
    ['p a', 'p b', 'p c', 'p d'],
    picture(0, 0, 612, 792)
  ],
  [
    'a photo under little text stays',
    [['a', 72, 100]],
    ['img 612 behind', 'p a'],
    picture(0, 0, 612, 792)
  ],
  [
    'a drawing takes its labels along',
    [
      ['r', 200, 200],
      ['caption', 72, 400]
    ],
    ['img 102 r', 'p caption'],
    page => page.drawCircle({ x: 200, y: 592, size: 50, opacity: 0.5 })
  ],
  [
    'clauses hang on their numbers, and are no table',
    [
      ['1.1', 72, 100],
      ...stacked([FULL, 'and ends here.'], 99, 100),
      ['a)', 99, 140],
      ['The first point;', 120, 140],
      ['b)', 99, 154],
      ['the second one.', 120, 154],
      ['(2)', 99, 180],
      [FULL.slice(10), 124, 180],
      ['and on at the margin.', 72, 192]
    ],
    [
      `p 1.1\t${FULL} and ends here.`,
      'p a)\tThe first point;',
      'p b)\tthe second one.',
      `p (2)\t${FULL.slice(10)} and on at the margin.`
    ]
  ],
  [
    'footnotes stay apart',
    [
      ...stacked(['1', '2', '3'], 72, 600),
      ...stacked(['See the first book.', 'See another one.', 'See both.'], 89, 600)
    ],
    ['p 1\tSee the first book.', 'p 2\tSee another one.', 'p 3\tSee both.']
  ],
  [
    'lines that stand at the right margin stay apart',
    [
      [FULL, 72, 100],
      ['Invoice no. 2024-0815', 540, 140, RIGHT],
      ['Date: 3 May', 540, 152, RIGHT],
      ['Customer: 99812', 540, 164, RIGHT]
    ],
    [`p ${FULL}`, 'p Invoice no. 2024-0815', 'p Date: 3 May', 'p Customer: 99812']
  ],
  [
    'a heading over two columns leaves both',
    [
      ['Pos', 72, 100],
      ['Description', 101, 100],
      ['Qty', 400, 100, RIGHT],
      ['1', 72, 114],
      ['A longer name than the heading', 101, 114],
      ['4', 400, 114, RIGHT],
      ['2', 72, 128],
      ['Another long name of a thing', 101, 128],
      ['12', 400, 128, RIGHT]
    ],
    ['Pos|Description|Qty / 1|A longer name than the heading|4 / 2|Another long name of a thing|12']
  ],
  [
    'three rules hold a narrow table, with a heading over two columns and text beside it',
    [
      ['Men', 168, 112],
      ['Item', 74, 126],
      ['n', 163, 126, RIGHT],
      ['Mean', 198, 126, RIGHT],
      ['Blood pressure', 74, 142],
      ['30', 163, 142, RIGHT],
      ['8.16', 198, 142, RIGHT],
      ['Age', 74, 156],
      ['7', 163, 156, RIGHT],
      ['14.97', 198, 156, RIGHT],
      ...stacked(['Words beside the table', 'are no part of it.'], 260, 131)
    ],
    [
      '|Men< / Item|n|Mean / Blood pressure|30|8.16 / Age|7|14.97',
      'p Words beside the table are no part of it.'
    ],
    page => {
      // Three rules over the whole width hold the table, and there are no vertical ones. The text
      // at the right begins at 260, beyond their end at 200.
      for (const y of [100, 131, 162]) drawRule(page, 72, y, 200, y)
      // A short rule below "Men" and above "n" and "Mean", from 150 to 200. It shows which columns
      // the heading covers, so "Men" gets a span of two and the place above "Item" stays empty.
      drawRule(page, 150, 116, 200, 116)
    }
  ],
  [
    'a grid whose rule has a gap in the middle of a cell',
    [
      ...stacked(['Item', 'Lamp', 'Bolt'], 80, 119, { pitch: 20 }),
      ...stacked(['Pieces', '4', '9'], 190, 119, { pitch: 20 })
    ],
    ['Item|Pieces / Lamp|4 / Bolt|9'],
    page => {
      for (const y of [105, 145, 165]) drawRule(page, 72, y, 280, y)
      // This rule and the next are one with a gap from 226 to 234, inside the second column, which
      // runs from 180 to 280. If the gap counted as an opening, "Pieces" and "4" would share a
      // cell.
      drawRule(page, 72, 125, 226, 125)
      drawRule(page, 234, 125, 280, 125)
      for (const x of [72, 180, 280]) drawRule(page, x, 105, x, 165)
    }
  ],
  [
    'a rule below each row, with the column names above the first',
    [
      ['Pos', 74, 97],
      ['Description', 100, 97],
      ['Unit price', 280, 97, RIGHT],
      ['Total', 380, 97, RIGHT],
      ['1', 74, 117],
      ['Advice', 100, 117],
      ['95.00', 280, 117, RIGHT],
      ['190.00', 380, 117, RIGHT],
      ['2', 74, 137],
      ['Cable', 100, 137],
      ['0.49', 280, 137, RIGHT],
      ['490.00', 380, 137, RIGHT],
      ['3', 74, 157],
      ['Credit', 100, 157],
      ['-25.00', 280, 157, RIGHT],
      ['-25.00', 380, 157, RIGHT]
    ],
    [
      'Pos|Description|Unit price|Total / 1|Advice|95.00|190.00 / 2|Cable|0.49|490.00 / 3|Credit|-25.00|-25.00'
    ],
    page => {
      // Each rule stands 15 below the baseline of its row, and there is none above the heading.
      // The names of the columns are thus outside the first pair of rules but still belong to the
      // table.
      for (const y of [112, 132, 152, 172]) drawRule(page, 72, y, 380, y)
    }
  ],
  [
    'rules between rows whose cells have several lines',
    [
      ['No.', 74, 97],
      ['Risk', 94, 97],
      ['Owner', 300, 97],
      ['1', 80, 112],
      ['The roof leaks in the', 94, 112],
      ['north of the hall', 94, 124],
      ['Smith', 300, 112],
      ['2', 80, 142],
      ['Paint peels', 94, 142],
      ['Jones and', 300, 142],
      ['the council', 300, 154],
      ['10', 74.4, 172],
      ['Frost', 94, 172],
      ['IT', 300, 172]
    ],
    [
      'No.|Risk|Owner / 1|The roof leaks in the north of the hall|Smith / 2|Paint peels|Jones and the council / 10|Frost|IT'
    ],
    page => {
      // A band behind the heading from 86 to 100, counted from the top. There is no rule between
      // the heading and the first row, so the lower edge of the band is all that is drawn between
      // them.
      page.drawRectangle({ x: 72, y: 692, width: 328, height: 14, color: rgb(0.8, 0.9, 0.8) })
      // One for each cell.
      for (const y of [130, 160, 180])
        for (const [from, to] of [
          [72, 290],
          [290, 400]
        ])
          drawRule(page, from, y, to, y)
    }
  ]
]

// Titles come from the table, so a case that fails is named by what it shows. Entries without a
// drawing pass undefined.
for (const [name, placed, blocks, decorate] of PAGES)
  test(name, async () => assert.deepEqual(await blocksOf(placed, decorate), blocks))

test('the room beside the figures of a Chinese text parts no cells', async () => {
  const [source] = await sourcesOf([stacked(['In 1961 it moved', 'In 1966 it ended'], 72, 100)])
  // Words with a digit stay, the others become as many Chinese characters as they had letters.
  // This happens after reading, so the gaps are still those between the Latin words.
  const han = (text: string) => (/\d/.test(text) ? text : '年'.repeat(text.length))
  for (const phrase of source.phrases)
    phrase.words = phrase.words.map(word => ({ ...word, text: han(word.text), typed: false }))
  // The wider room beside the figures is in both lines at much the same place, as between columns.
  // Undefined means that no distance is taken for a jump from one cell to the next.
  assert.equal(narrowestJump(source.phrases), undefined)
})

test('where a file tags each line as a paragraph, its tags part none', async () => {
  const placed = stacked(
    [`1) ${FULL} of the`, `Board, ${FULL}`, `and ${FULL}`, 'until it ended.'],
    72,
    100
  )
  const [source] = await sourcesOf([placed])
  // Each line gets a block number of its own, as if it were a paragraph. The lines are full and
  // their sentence goes on, and that has to outweigh the tags.
  for (const [block, { words }] of source.phrases.entries())
    for (const word of words) word.tag = { block, type: 'P' }
  assert.equal(pageModel(source, 10).blocks.length, 1)
})

test('a tag alone parts no sentence, nor does a line without one', async () => {
  const lines = [
    'The club has printed its new rules, which are longer than last year, and',
    'which all members find in the hall. Those who have questions ask the',
    'board, whose members answer every letter within a week of its date, and',
    'Thomas Miller answers those that have to do with money and its use here.'
  ]
  const [source] = await sourcesOf([stacked(lines, 72, 100)])
  // The tags change between "ask the" and "board", in the middle of a sentence, and the last line
  // has none. That line begins with a name, so its capital is no sign of a new paragraph either.
  for (const [i, block] of [1, 1, 2, undefined].entries())
    for (const word of source!.phrases[i]!.words)
      word.tag = block ? { block, type: 'P' } : undefined
  assert.equal(pageModel(source!, 10).blocks.length, 1)
})

test('an amount below indented sentences is no end of the last one', async () => {
  const sentences = [
    'The rules of the house have changed for all of its members.',
    'They now hold for all guests who come to the house as well.',
    'They are short and all the members know them as they should.'
  ]
  // "Total" follows right below the last sentence but stands at 72, left of the sentences at 90.
  // It might be read as the second line of a paragraph whose first line is indented.
  const [source] = await sourcesOf([
    [...stacked(sentences, 90, 100), ['Total', 72, 136], ['25.00', 300, 136]]
  ])
  // Anything but a paragraph gives false, so the comparison also fails if the line with the amount
  // is taken for a table.
  const texts = pageModel(source!, 10).blocks.map(block => block.kind === 'p' && block.text)
  assert.equal(texts.at(-1), 'Total\t25.00')
})

test('columns are read one after the other, whatever order they are drawn in', async () => {
  const line = (name: string) => `and ${name} has words enough to fill up a column of`
  // The right line of each pair is placed before the left one, so the order of drawing contradicts
  // the order of reading.
  const rows = [0, 1, 2, 3, 4].flatMap((i): Placed[] => [
    [line(`R${i}`), 310, 140 + 12 * i],
    [line(`L${i}`), 72, 140 + 12 * i]
  ])
  const blocks = await blocksOf([
    ...rows,
    ['A title across the gutter', 200, 100, { size: 20 }],
    ['What follows', 72, 225, { size: 15 }],
    [FULL, 72, 250]
  ])
  // Keeps the marks of the lines, such as "L0", and drops the words between them. A block without
  // marks stays whole. "L0L1L2L3L4" as one entry shows that the column is in order and that it is
  // a single block.
  const order = blocks.map(text => text.match(/[LR]\d/g)?.join('') ?? text)
  assert.deepEqual(order, [
    'h1 A title across the gutter',
    'L0L1L2L3L4',
    'R0R1R2R3R4',
    'h2 What follows',
    `p ${FULL}`
  ])
})

/**
 * Nine short lines, each of them a paragraph. The tests below put them at the left of a text.
 */
const BAR =
  'Contact|Mill Lane 22|Fairhaven|+44 20 7946|Languages|English|German|Danish|Budgets'.split('|')

test('a side bar is read apart from a text whose lines stand level with its own', async () => {
  const text = [
    'Experience',
    'Led a team of nine people that renewed the quay walls',
    'and the cranes of the port.',
    'Planned its closures.',
    'Negotiated contracts.',
    'Designed foundations for turbines on clay and sand',
    'and looked after their inspection.',
    'Kept the books.',
    'Wrote reports.'
  ]
  // Both lists have nine lines and start at the same height, so each line of the bar has one of
  // the text beside it, like the rows of a table with two columns.
  const blocks = await blocksOf([...stacked(BAR, 72, 100), ...stacked(text, 240, 100)])
  // The first ten blocks are enough: the whole bar comes first, and the text begins behind it. How
  // the sentences of the text are joined is left open.
  assert.deepEqual(
    blocks.slice(0, 10),
    [...BAR, 'Experience'].map(line => `p ${line}`)
  )
})

test('a side bar is read apart from short lines, with half of which its own are level', async () => {
  const jobs = [
    'Northern Timber Ltd, Leeds, 2019 to 2025',
    'Ran the move of forty desks to a new building',
    'Cut the cost of supplies by a fifth',
    'Trained four apprentices',
    'City Museum, Bradford, 2014 to 2019',
    'Planned the tours of school classes',
    'Kept the petty cash',
    'Wrote the letters'
  ]
  // The first four lines of both sides are level, at 100 to 142. After that the bar goes on at 170
  // and the jobs at 163, so their lines stand 7 apart in height, half the pitch of 14.
  const blocks = await blocksOf([
    ...stacked(BAR.slice(0, 4), 72, 100, { pitch: 14 }),
    ...stacked(BAR.slice(4), 72, 170, { pitch: 14 }),
    ...stacked(jobs.slice(0, 4), 240, 100, { pitch: 14 }),
    ...stacked(jobs.slice(4), 240, 163, { pitch: 14 })
  ])
  assert.deepEqual(
    blocks,
    [...BAR, ...jobs].map(line => `p ${line}`)
  )
})

test('numbers that hang in the gutter belong to the column beside it', async () => {
  const words = 'words that fill up most of the column'
  // Twenty level pairs of lines. The words "left" and "right" show later which column a block
  // comes from.
  const rows = Array.from({ length: 20 }, (_, i): Placed[] => [
    [`left ${words}`, 72, 100 + 12 * i],
    [`right ${words}`, 330, 100 + 12 * i]
  ])
  // Both numbers stand at 300, before the right column at 330, and are level with its first and
  // its eleventh line.
  const clauses: Placed[] = [
    ['2.1', 300, 100],
    ['2.2', 300, 220]
  ]
  const [source] = await sourcesOf([[...rows.flat(), ...clauses]])
  const texts = pageModel(source, 10).blocks.map(summary)
  const from = texts.findIndex(text => text.includes('2.1'))
  // The index must be neither -1, for a number that got lost, nor 0, as the left column comes
  // first.
  assert.ok(from > 0)
  // Nothing of the right column comes before the first number, and the next check makes sure that
  // nothing of the left one follows it. Together they prove that the numbers went with the right
  // column.
  assert.ok(texts.slice(0, from).every(text => !text.includes('right')))
  assert.ok(texts.slice(from).every(text => !text.includes('left')))
})

test('many centred lines above two columns do not hide the gutter', async () => {
  const lines = (name: string, count: number) =>
    Array<string>(count).fill(`${name} has words enough to fill up a column of text`)
  // The five lines at the top start at 190 and run across the place where the two columns below
  // are parted, so the gutter is not free over the whole height of the page.
  const blocks = await blocksOf([
    ...stacked(lines('A', 5), 190, 60),
    ...stacked(lines('L', 20), 72, 140),
    ...stacked(lines('R', 20), 310, 140)
  ])
  // Only the capitals count, as every line has its letter once and the rest is small. How many
  // blocks there are is left open; just the order of the three parts matters.
  assert.match(blocks.join('').replace(/[^ALR]/g, ''), /^A+L+R+$/)
})

test('justified columns are told apart although some words are as far from each other', async () => {
  // Each entry has a whole line and a line of three words that are pulled apart to the full width.
  // "signed" ends 130 from the left of the column and the next column begins at 140, so the gutter
  // is just 10 wide.
  const column = (name: string, x: number) =>
    Array.from({ length: 5 }, (_, i): Placed[] => {
      const y = 100 + 24 * i
      return [
        [`${name} question about the contract`, x, y],
        [`${name}person`, x, y + 12],
        ['keeps', x + 55.55, y + 12],
        ['signed', x + 130, y + 12, RIGHT]
      ]
    }).flat()
  const blocks = await blocksOf([...column('A', 72), ...column('B', 212), ...column('K', 352)])
  // Each column has five entries with its letter in both lines, hence ten of each. A letter out of
  // turn shows that the reading jumped from one column to another.
  assert.match(blocks.join('').replace(/[^ABK]/g, ''), /^A{10}B{10}K{10}$/)
})

test('justified lines beside a picture are no table, although their words line up', async () => {
  // The same font is measured here to know how wide each word will be on the page, since the gaps
  // have to be worked out before anything is placed.
  const font = (await PDFDocument.create()).embedStandardFont(StandardFonts.Helvetica)
  const widthOf = (text: string) => font.widthOfTextAtSize(text, 10)
  const texts = ['The new road', 'was open on', '22 May 2025', 'as we planned.']
  const words = texts.flatMap((text, i): Placed[] => {
    // What the words leave of a width of 80, shared between two gaps. This holds for texts of
    // exactly three words, as all four are; with more or fewer, the line would not end at 152.
    const gap = (80 - widthOf(text.replaceAll(' ', ''))) / 2
    let x = 72
    return text.split(' ').map(word => {
      // The place must be fixed before x moves on behind the word and its gap.
      const placed: Placed = [word, x, 100 + 12 * i]
      x += widthOf(word) + gap
      return placed
    })
  })
  const [source] = await sourcesOf([words])
  assert.ok(pageModel(source, 10).blocks.every(({ kind }) => kind !== 'table'))
})

test('columns of a few words each are texts where their sentences go on', async () => {
  const text = 'The lift|will be out|of order while|its cables|are replaced.'.split('|')
  const column = (name: string, x: number, from: number) =>
    stacked([...text, ...text, ...text].slice(from, from + 9), x, 100, { pitch: 12 }).map(
      ([line, ...place]): Placed => [`${line} ${name}`, ...place]
    )
  const blocks = await blocksOf([
    ...column('1', 72, 0),
    ...column('2', 160, 2),
    ...column('3', 248, 3)
  ])
  // The number of the column stands at the end of each line, and all else is removed. Nine of each
  // in order show that the columns were read in turn; a heading would add the digit of its kind
  // and fail.
  assert.match(blocks.join('').replace(/\D/g, ''), /^1{9}2{9}3{9}$/)
})

test('a gap of more than 1.6 ems parts two cells', async () => {
  // "a" and "c" end at 100. "b" begins 20 behind, "d" 15 behind, and at 10 pt the limit of 1.6 ems
  // is 16, so the two lines lie on either side of it.
  const [source] = await sourcesOf([
    [
      ['a', 100, 100, RIGHT],
      ['b', 120, 100],
      ['c', 100, 120, RIGHT],
      ['d', 115, 120]
    ]
  ])
  // A gap between cells becomes four blanks in the text of a line, one between words a single
  // blank.
  assert.deepEqual(
    pageLines(source).map(({ text }) => text),
    ['a    b', 'c d']
  )
})

test('the body size is that of most characters', async () => {
  // Without any text there is nothing to count, and 11 is the answer.
  assert.equal(bodySize(await sourcesOf([[]])), 11)
  // Both sizes have one line. "Big" has 3 characters and the other about a hundred, so 9 wins;
  // counting lines would leave it open, and the largest size would be wrong.
  assert.equal(
    bodySize(
      await sourcesOf([
        [
          ['Big', 72, 90, { size: 20 }],
          [FULL, 72, 120, { size: 9 }]
        ]
      ])
    ),
    9
  )
})

test('rows keep their columns across a line between them, and a box narrows them', async () => {
  const [source] = await sourcesOf([
    [['Stock', 80, 100], ...FIGURES, ['Sum', 80, 200], ['99', 350, 200, RIGHT]]
  ])
  // "Stock" stands alone above the figures and "Sum" well below them. "99" ends at 350 like the
  // last column, so an empty cell has to stand before it.
  assert.deepEqual(pageRows(source), [
    ['Stock'],
    ['Apples', '1,200', '7'],
    ['Pears', '5', '88,000,000'],
    ['Plums', '', '12'],
    ['Sum', '', '99']
  ])
  // The box runs from 70 to 260 across and from 120 to 144 down. The column that ends at 350 is
  // outside, and so is the row of "Plums" at 154, while "Apples" and "Pears" stay with their first
  // two cells.
  assert.deepEqual(pageRows(source, { x: 70, y: 120, w: 190, h: 24 }), [
    ['Apples', '1,200'],
    ['Pears', '5']
  ])
})

test('figures stay under the heading at the left of their column', async () => {
  // The headings begin at 180 and 300, the figures end at 260 and 340. Neither edge is shared, so
  // a figure has to find its heading by the room that the column takes up.
  const [source] = await sourcesOf([
    [
      ['Account 7', 80, 80],
      ['Main branch', 290, 80],
      ['Date', 80, 100],
      ['Paid out', 180, 100],
      ['Balance', 300, 100],
      ['2 May', 80, 114],
      ['7.10', 260, 114, RIGHT],
      ['9.00', 340, 114, RIGHT],
      ['3 May', 80, 128],
      ['1.00', 260, 128, RIGHT],
      ['8.00', 340, 128, RIGHT]
    ]
  ])
  // The first row is left out of the check. Its second text begins at 290, where no column begins,
  // and must not add one to the rows below.
  assert.deepEqual(pageRows(source).slice(1), [
    ['Date', 'Paid out', 'Balance'],
    ['2 May', '7.10', '9.00'],
    ['3 May', '1.00', '8.00']
  ])
})

test('totals below the rules of an invoice stay in its last column', async () => {
  // Sets one row: the name from 74, then three figures that end at 220, 300 and 380. The totals
  // are placed by hand, since they have no figures in between.
  const item = (y: number, ...[name, count, price, sum]: string[]): Placed[] => [
    [name!, 74, y],
    [count!, 220, y, RIGHT],
    [price!, 300, y, RIGHT],
    [sum!, 380, y, RIGHT]
  ]
  const [source] = await sourcesOf(
    [
      [
        ...item(97, 'Item', 'Count', 'Price', 'Sum'),
        ...item(117, 'Advice', '2', '95.00', '190.00'),
        ...item(137, 'Cable', '10', '0.50', '5.00'),
        ...item(157, 'Credit', '1', '-25.00', '-25.00'),
        ['Net', 200, 177],
        ['170.00', 380, 177, RIGHT],
        ['To be paid', 200, 190],
        ['202.30', 380, 190, RIGHT],
        ['Thank you', 74, 230]
      ]
    ],
    page => {
      // The last rule is at 172, and the totals follow at 177 and 190, outside the rules but in
      // the columns of the table.
      for (const y of [112, 132, 152, 172]) drawRule(page, 72, y, 380, y)
    }
  )
  // The labels of the totals begin at 200, in the column of the counts, so that is where they are
  // expected, with an empty cell on either side. The closing words are a row of one cell.
  assert.deepEqual(pageRows(source), [
    ['Item', 'Count', 'Price', 'Sum'],
    ['Advice', '2', '95.00', '190.00'],
    ['Cable', '10', '0.50', '5.00'],
    ['Credit', '1', '-25.00', '-25.00'],
    ['', 'Net', '', '170.00'],
    ['', 'To be paid', '', '202.30'],
    ['Thank you']
  ])
})

test('a sentence goes on behind a coloured box', async () => {
  const sources = await sourcesOf(
    [
      [
        [FULL, 72, 100],
        ['and the sentence has not yet come to the end of', 72, 112]
      ],
      [['Did you know that boxes have words of their own', 72, 100]],
      [['what it says.', 72, 100]]
    ],
    (page, doc) => {
      // The decorator runs for each page, so the box is drawn on the second one alone. It reaches
      // from 82 to 112, counted from the top, and so lies behind the line at 100.
      if (page === doc.getPage(1))
        page.drawRectangle({ x: 60, y: 680, width: 400, height: 30, color: rgb(1, 0.9, 0.6) })
    }
  )
  // Needs the blocks of all pages at once, in order, as a sentence may skip a page.
  const pages = withWholeSentences(sources.map(source => pageModel(source, 10).blocks))
  // The end moves to the page where the sentence began. The box keeps its own text, and the last
  // page stays in the list without any block, so the pages keep their numbers.
  assert.deepEqual(
    pages.map(blocks => blocks.map(summary)),
    [
      [`p ${FULL} and the sentence has not yet come to the end of what it says.`],
      ['p Did you know that boxes have words of their own'],
      []
    ]
  )
})

/**
 * The last sentence of a page is complete in each case, so the grammar can't tell whether the
 * paragraph goes on. The layout does: a last line that fills its width, followed by a line without
 * the indent or number of a new paragraph, is continued. In the third case "and so on." leaves
 * room for more, so nothing is joined.
 */
const GOES_ON: [name: string, pages: Placed[][], blocks: string[][]][] = [
  [
    'an indented paragraph',
    [
      [
        [FULL, 90, 100],
        [`${FULL}.`, 72, 112]
      ],
      [
        ['Nobody had noticed it.', 72, 100],
        ['They went home.', 90, 112]
      ]
    ],
    [[`p ${FULL} ${FULL}. Nobody had noticed it.`], ['p They went home.']]
  ],
  [
    'an item of a list',
    [
      [
        ['1.', 72, 100],
        [FULL, 90, 100],
        [`${FULL}.`, 90, 112]
      ],
      [
        ['Nobody had noticed it.', 90, 100],
        ['2.', 72, 112],
        ['They went home.', 90, 112]
      ]
    ],
    [[`ol 1.\t${FULL} ${FULL}. Nobody had noticed it.`], ['ol 2.\tThey went home.']]
  ],
  [
    'no paragraph with room for more',
    [
      [
        [FULL, 90, 100],
        ['and so on.', 72, 112]
      ],
      [
        ['Nobody had noticed it.', 72, 100],
        ['They went home.', 90, 112]
      ]
    ],
    [[`p ${FULL} and so on.`], ['p Nobody had noticed it.', 'p They went home.']]
  ]
]

for (const [name, pages, expected] of GOES_ON)
  test(`after the end of a sentence, ${name} goes on on the next page`, async () => {
    const sources = await sourcesOf(pages)
    // Joining works on finished blocks, so each page is laid out by itself first.
    const found = withWholeSentences(sources.map(source => pageModel(source, 10).blocks))
    assert.deepEqual(
      found.map(blocks => blocks.map(summary)),
      expected
    )
  })

/**
 * The figure 7 has its baseline at 130. A mark 4 or even 1 above it is raised, one 2 below it is
 * lowered, and each is written as a small digit of its kind.
 */
const NOTES: [height: string, y: number, cell: string][] = [
  ['raised', 126, '7²'],
  ['hardly raised', 129, '7²'],
  ['lowered', 132, '7₂']
]

for (const [height, y, cell] of NOTES)
  test(`a footnote's mark is no digit of a figure: ${height}`, async () => {
    // The mark starts at 350, exactly where the 7 ends, so there is no gap to part them. What sets
    // it apart is its smaller size and its height; otherwise the cell would read "72".
    const [source] = await sourcesOf([[...FIGURES, ['2', 350, y, { size: 6 }]]])
    assert.deepEqual(pageRows(source)[0], ['Apples', '1,200', cell])
  })

test('an indented entry of a right-to-left table stays at the right', async () => {
  const [source] = await sourcesOf([[['Entry', 110, 110]]])
  // The letters are changed after reading, so the word keeps its place at 110. That is near the
  // left edge of a cell from 72 to 272, and by its place alone it would look like an indent from
  // the left.
  source.phrases[0].words[0].text = 'סעיף'
  const cell = { x: 72, y: 100, w: 200, h: 14 }
  assert.equal(tableCell(source, source.phrases, cell, ALONE).align, 'right')
})

/**
 * "#" stands for the part that is found to be the number of the page, and a line break parts the
 * lines of a footer. An empty list says that the lines are no footer at all.
 */
const FOOTERS: [name: string, lines: string[], footer: string[]][] = [
  ['a page number', ['Page 3 of 10', 'Page 4 of 10', 'Page 5 of 10'], ['Page # of 10']],
  ['a Roman page number', ['Mix, iii', 'Mix, iv', 'Mix, v'], ['Mix, #']],
  ['a year before the page number', ['2020: 1', '2020: 2', '2020: 3'], ['2020: #']],
  ["the chapter's number before the page's", ['A-1', 'A-2', 'A-3'], ['A-#']],
  ['two lines', ['Draft\n7', 'Draft\n8', 'Draft\n9'], ['Draft', '#']],
  ['numbers that belong to the text', ['Invoice 17', 'Invoice 52', 'Invoice 30'], []]
]

for (const [name, pages, expected] of FOOTERS)
  test(`a footer with ${name}`, async () => {
    const lines = pages.map(text => text.split('\n'))
    // All three pages go in together, because what repeats or counts up shows only in comparison.
    // "Page 3 of 10" changes in one number, while "Invoice 17", "Invoice 52" and "Invoice 30"
    // don't count.
    const { pages: found } = richModel(
      await sourcesOf(lines.map(footer => [['Body', 72, 200], ...stacked(footer, 280, 750)]))
    )
    // The second page is checked, the one with a neighbour on both sides.
    const [, page] = found
    // Puts "#" in place of the range that the model marks as the number. "Page 4 of 10" becomes
    // "Page # of 10", which also shows that the total was not taken for it.
    const texts = page.footer.map(({ block, number }) => {
      const text = textOfRuns(block.runs)
      return number ? `${text.slice(0, number.from)}#${text.slice(number.to)}` : text
    })
    assert.deepEqual(texts, expected)
    // Lines that are no footer must not vanish: they are expected as paragraphs behind the body.
    const own = expected.length ? [] : lines[1].map(text => `p ${text}`)
    assert.deepEqual(page.blocks.map(summary), ['p Body', ...own])
  })

test('a page number well above the edge of the page is a footer, and a footnote is none', async () => {
  // The footnote, too, is alike on each page and has a number that counts up with the pages. Yet
  // it belongs to the text, while the lone number below it at 690 is the footer.
  const sources = await sourcesOf(
    [1, 2, 3].map((n): Placed[] => [
      [FULL, 72, 200],
      [`${n}`, 72, 652, { size: 5 }],
      ['See the same book once more.', 75, 655, { size: 8 }],
      [`${n}`, 300, 690]
    ])
  )
  const [, { footer, blocks }] = richModel(sources).pages
  assert.deepEqual(
    footer.map(({ block }) => block.text),
    ['2']
  )
  // The small mark stands 3 above the line of its note and close before it, so both are one
  // paragraph without a blank between them.
  assert.deepEqual(blocks.map(summary), [`p ${FULL}`, 'p 2See the same book once more.'])
})

test('the columns of a table that goes on are no running header', async () => {
  // The two rows of headings are the same on each page and stand near its top, as a running header
  // would. The rules tie them to the rows below.
  const sources = await sourcesOf(
    [1, 2, 3].map((n): Placed[] => [
      ['Price', 240, 52],
      ['Shop', 210, 72],
      ['Trade', 310, 72],
      [`Item ${n}`, 80, 160],
      [`${n}.50`, 210, 160],
      [`${n}.20`, 310, 160]
    ]),
    page => {
      // The rule at 60 starts at 200, so the first column has no line between its two rows of
      // headings.
      for (const y of [40, 60, 80, 180]) drawRule(page, y === 60 ? 200 : 72, y, 400, y)
      // The rule at 300 starts at 60, below "Price", which therefore covers two columns, "Shop"
      // and "Trade".
      for (const x of [72, 200, 300, 400]) drawRule(page, x, x === 300 ? 60 : 40, x, 180)
    }
  )
  const [, { header, blocks }] = richModel(sources).pages
  assert.deepEqual(header, [])
  assert.deepEqual(blocks.map(summary), ['|Price< / |Shop|Trade / Item 2|2.50|2.20'])
})

test('a figure or word that is too long for its cell is one, and two figures below each other are two', async () => {
  // Reads lines as the content of one cell. The cell begins 4 left of the text and is high enough
  // for two lines at 100 and 111; its width decides how full a line looks.
  const cellOf = async (lines: string[], w = 58) => {
    const [source] = await sourcesOf([stacked(lines, 76, 100, { pitch: 11 })])
    return tableCell(source, source.phrases, { x: 72, y: 88, w, h: 30 }, ALONE).text
  }
  // A date that lacks its last digit goes on in the next line without a blank.
  assert.equal(await cellOf(['01/05/202', '6']), '01/05/2026')
  // Both lines are complete figures with decimals, so they stay apart although the first nearly
  // fills the cell as well.
  assert.equal(await cellOf(['12,500.25', '13,250.75']), '12,500.25 13,250.75')
  // A cell may have more room than its program gave the text.
  assert.equal(await cellOf(['All invest-', 'ments'], 120), 'All investments')
})

test("a symbol font's bullet is a plain one", async () => {
  // The first character is from the private area of Unicode, where each font has its own signs.
  // What it shows depends on the font, here named in the look.
  const texts = '\uf095\nItem'
  // A flat list that is read by position: a first group of nine numbers, then ten for each of the
  // two texts. A number more or less in one group would shift all that follow.
  const numbers = new Float64Array([
    ...[72, 90, 60, 10, 10, 100, 0, 0, 2],
    ...[72, 5, 5, 100, 0, 0, 0, 0, 0, 0],
    ...[90, 30, 30, 100, 1, 0, 0, 1, 0, 0]
  ])
  // An empty page lends the fields that the test doesn't care about; the text, numbers and looks
  // are then put in their place.
  const [source] = await sourcesOf([[]])
  const look = {
    font: 'OpenSymbol',
    generic: 'sans',
    size: 10,
    b: false,
    i: false,
    color: ''
  } as const
  const packed = { ...source, texts, numbers, looks: [look], hrefs: [], tags: [] }
  const [block] = pageModel(unpack(packed), 10).blocks
  // The sign has to come out as an ordinary bullet and also make the line an item of a list.
  assert.equal(summary(block), 'li • Item')
})

test('columns that stand close together are parted, and running text is not', async () => {
  const rows = [
    ['12', 'Bolt', '1.50'],
    ['13', 'Nut', '0.25'],
    ['14', 'Gear', '9.75']
  ]
  // At 10 pt two digits are about 11 wide, so less than 6 pt lie between the first two columns.
  // That is far below the gap that parts two cells in a single line; the rows have to be seen
  // together.
  const at = [100, 117, 145]
  const [source] = await sourcesOf([
    [
      ...rows.flatMap((row, i) =>
        row.map((text, column): Placed => [text, at[column]!, 100 + 14 * i, { size: 10 }])
      ),
      ...stacked(['Then the bolt is set', 'Then the gear is set', 'Then the gate is set'], 100, 300)
    ]
  ])
  // The three sentences below also begin alike, so their words line up in part. They must still
  // come out with one cell each.
  assert.deepEqual(pageRows(source).slice(0, 3), rows)
  assert.deepEqual(pageRows(source).at(-1), ['Then the gate is set'])
})

test('an index below a line parts no sentences, and full lines join no address', async () => {
  const lines = [...Array<string>(3).fill(`${FULL}.`), 'These end.']
  // The lines after the first are 3 lower, so there is a gap of 15 below the first line and of 12
  // between the others.
  const shown = lines.map((line, i): Placed => [line, 76, 100 + 12 * i + (i ? 3 : 0)])
  // The small index stands in that wider gap and left of the text. Neither it nor the room may end
  // the paragraph, so one block is expected.
  const index: Placed = ['1', 72, 103, { size: 6 }]
  assert.equal((await blocksOf([...shown, index])).length, 1)
  // The opposite case: three lines of much the same width that are not to be joined, as they are
  // short for the page.
  const address = ['Swantje Lohnefinke', 'Turmgasse 5 im Hof', '72525 Munsingen']
  assert.equal((await blocksOf(stacked(address, 72, 100))).length, 3)
})

test('the lines of an address that is as wide as its column stay apart', async () => {
  const [source] = await sourcesOf([
    [
      ['Mrs', 72, 100],
      ['Swantje Brandt', 72, 112],
      ['Tower Lane 5', 72, 124],
      ['72525 Lowick', 72, 136]
    ]
  ])
  const lines = pageLines(source)
  // The right edge is that of the widest line and not the margin of the page. The address fills
  // its column then, so the lines can't be known as short by the room behind them.
  const right = Math.max(...lines.map(rightOf))
  const flows = flowsOf(lines, { left: 72, right, typed: false })
  // Four flows with one line each, so nothing was joined.
  assert.deepEqual(
    flows.map(flow => flow.lines.length),
    [1, 1, 1, 1]
  )
})

test('the blanks behind minus signs tell nothing of those between words', async () => {
  // Two lines begin with a minus that has a blank behind it, and one has two ordinary words.
  const lines = ['- 204.50', '- 31.10', 'Other costs']
  const [source] = await sourcesOf([stacked(lines, 72, 100)])
  // Changes a single word, so the blanks behind the minus signs differ from the one before
  // "costs". Taken as a measure for words, they would make that one look like a jump between
  // columns.
  for (const { words } of source.phrases)
    for (const word of words) if (word.text === 'costs') word.typed = false
  assert.equal(narrowestJump(source.phrases), undefined)
})
