// Tables that have rules between their rows only: invoices, statements, order confirmations.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { rgb } from '@cantoo/pdf-lib'
import { pageRows } from '../../page/convert/layout/page-rows'
import { type Decorate, drawRule, type Placed, sourcesOf, stacked } from '../../tests/laid-out'
import { pageModel } from './page-model'

const ENDS = [220, 300, 400]

/** Rows 20 points apart, whose figures end below each other. */
const rowsFrom = (y: number, rows: string[], pitch = 20): Placed[] =>
  rows.flatMap((row, r) =>
    row
      .split('|')
      .flatMap((text, c): Placed[] =>
        text ? [[text, c ? ENDS[c - 1]! : 74, y + pitch * r, c ? { right: true } : {}]] : []
      )
  )

const rules =
  (...ys: number[]): Decorate =>
  page => {
    for (const y of ys) drawRule(page, 72, y, 402, y)
  }

const GOODS = ['Item|Count|Price|Sum', 'Lamp|2|35.50|71.00', 'Chair|4|89.00|356.00']
const BACK = ['Item|Count|Fee|Sum', 'Lamp|2|3.00|6.00', 'Chair|4|9.00|36.00']

const CASES: [name: string, placed: Placed[], blocks: string[], decorate: Decorate][] = [
  [
    "the page's white, and a coloured band across it, make no second table",
    [['Harbour Lane', 74, 40], ...rowsFrom(97, GOODS)],
    ['Harbour Lane', GOODS.join(' / ')],
    page => {
      page.drawRectangle({ x: 0, y: 0, width: 612, height: 792, color: rgb(1, 1, 1) })
      page.drawRectangle({ x: 0, y: 742, width: 612, height: 50, color: rgb(0.7, 0.8, 0.9) })
      rules(83, 103, 123, 143)(page, undefined as never)
    }
  ],
  [
    'with rules between all rows, what has none above it is the rest of a number',
    [
      ...rowsFrom(97, ['ISBN|Count|Price|Sum', '9782-07-036-822-8-0|2|35.50|71.00']),
      ['368-8', 74, 127],
      ...rowsFrom(147, ['9782-25-300-422-7-0|4|89.00|356.00']),
      ['004-2', 74, 157]
    ],
    [
      'ISBN|Count|Price|Sum / 9782-07-036-822-8-0368-8|2|35.50|71.00 / 9782-25-300-422-7-0004-2|4|89.00|356.00'
    ],
    rules(83, 103, 133, 163)
  ],
  [
    'a framed total is the last row of its table',
    rowsFrom(97, [...GOODS, 'Total|6||427.00']),
    [[...GOODS, 'Total|6||427.00'].join(' / ')],
    page => {
      for (const y of [153, 168]) drawRule(page, 72, y, 402, y)
      for (const x of [72, 160, 240, 320, 402]) drawRule(page, x, 153, x, 168)
    }
  ],
  [
    'rules beside a cell that spans rows are shorter than the others of their table',
    rowsFrom(97, [
      'Place|Item|Count|Sum',
      'Leeds|Lamp|2|71.00',
      '|Chair|4|356.00',
      '|Shelf|1|420.00',
      'York|Desk|1|90.00',
      '|Glue|3|12.00',
      '|Paint|2|31.00'
    ]),
    [
      'Place|Item|Count|Sum / Leeds|Lamp|2|71.00 / |Chair|4|356.00 / |Shelf|1|420.00 / York|Desk|1|90.00 / |Glue|3|12.00 / |Paint|2|31.00'
    ],
    page => {
      rules(83, 103, 163, 223)(page, undefined as never)
      for (const y of [123, 143, 183, 203]) drawRule(page, 150, y, 402, y)
    }
  ],
  [
    'rules that were found a little apart are those of one table',
    rowsFrom(97, [...GOODS, 'Shelf|1|420.00|420.00', 'Desk|1|90.00|90.00']),
    [[...GOODS, 'Shelf|1|420.00|420.00', 'Desk|1|90.00|90.00'].join(' / ')],
    page => {
      for (const [i, y] of [83, 103, 123, 143, 163, 183].entries())
        drawRule(page, 72 + (i % 2) * 2.5, y, 402 - (i % 3), y)
    }
  ],
  [
    'a heading parts two tables, whose last rows have no rule below them',
    [
      ...rowsFrom(97, [...GOODS, 'Shelf|1|420.00|420.00']),
      ['Returns', 74, 190],
      ['They go back within thirty days.', 74, 215],
      ...rowsFrom(247, BACK)
    ],
    [
      [...GOODS, 'Shelf|1|420.00|420.00'].join(' / '),
      'Returns',
      'They go back within thirty days.',
      BACK.join(' / ')
    ],
    rules(83, 103, 123, 143, 233, 253, 273)
  ],
  [
    'the rule under the letterhead belongs to no table',
    [['Harbour Lane', 74, 40], ['Invoice 17', 74, 66, { size: 14 }], ...rowsFrom(97, GOODS)],
    ['Harbour Lane', 'Invoice 17', GOODS.join(' / ')],
    rules(46, 83, 103, 123, 143)
  ],
  [
    'a row that begins like a caption',
    rowsFrom(97, [...GOODS, 'Table 60 x 40|1|20.00|20.00', 'Desk|1|90.00|90.00']),
    [[...GOODS, 'Table 60 x 40|1|20.00|20.00', 'Desk|1|90.00|90.00'].join(' / ')],
    rules(83, 103, 123, 143, 163, 183)
  ],
  [
    'a thousand that a wide space parts is one number',
    // Two spaces are as wide as one on many scans.
    rowsFrom(97, [
      'Item|Count|Price|Sum',
      'Lamp|12|35,50|426,00',
      'Desk|2|90,00|1  180,00',
      'Chair|20|475,00|9  500,00'
    ]),
    [
      'Item|Count|Price|Sum / Lamp|12|35,50|426,00 / Desk|2|90,00|1 180,00 / Chair|20|475,00|9 500,00'
    ],
    rules(83, 103, 123, 143, 163)
  ],
  [
    'column names of two lines, shaded rows beside their rules, and a total below the last one',
    [
      ...rowsFrom(85, ['Item|Count|Price|Sum']),
      ['in all', 220, 97, { right: true }],
      ...rowsFrom(117, [...GOODS.slice(1), 'Total|||427.00'])
    ],
    [['Item|Count in all|Price|Sum', ...GOODS.slice(1), 'Total|||427.00'].join(' / ')],
    page => {
      page.drawRectangle({ x: 72, y: 792 - 121, width: 330, height: 14, color: rgb(0.9, 0.9, 1) })
      rules(103, 123, 143)(page, undefined as never)
    }
  ],
  [
    'names of two lines without any rules',
    [
      ...rowsFrom(97, ['Item|Count|Price|Sum', 'Toner for the|2|35.50|71.00'], 14),
      ['Printer', 74, 122.5],
      ...rowsFrom(136.5, ['Chair|4|89.00|356.00'])
    ],
    ['Item|Count|Price|Sum / Toner for the Printer|2|35.50|71.00 / Chair|4|89.00|356.00'],
    () => {}
  ],
  [
    'cells of one line in the middle beside those of two, and a total between the last rule and a text',
    [
      ['Oak bench', 74, 97],
      ['oiled, with steel feet', 74, 112, { size: 8.5 }],
      ...rowsFrom(104, ['|2|35.50|71.00']),
      ...rowsFrom(137, ['Chair|4|89.00|356.00', 'Shelf|1|420.00|420.00', 'Total|||847.00']),
      ...stacked(
        [
          'The goods are sent within thirty days of this letter, unless we hear from you.',
          'Please tell us then whom our driver should ask for.'
        ],
        74,
        220
      )
    ],
    [
      'Oak bench oiled, with steel feet|2|35.50|71.00 / Chair|4|89.00|356.00 / Shelf|1|420.00|420.00 / Total|||847.00',
      'The goods are sent within thirty days of this letter, unless we hear from you.',
      'Please tell us then whom our driver should ask for.'
    ],
    rules(83, 123, 143, 163)
  ],
  [
    'a name close to a text that is nearly as wide as the table',
    [
      ...rowsFrom(97, ['Who', 'Marlowe', '', 'Roth']),
      ['What', 119, 97],
      ['Ask three firms for an offer for the new roof, and send it', 119, 117],
      ['round before the next meeting', 119, 129],
      ['Close the accounts', 119, 157]
    ],
    [
      'Who|What / Marlowe|Ask three firms for an offer for the new roof, and send it round before the next meeting / Roth|Close the accounts'
    ],
    rules(83, 103, 143, 163)
  ],
  [
    'notes close behind the amounts are a column of their own',
    [
      ...rowsFrom(97, [...GOODS, 'Shelf|1|420.00|420.00', 'Desk|1|90.00|90.00']),
      ['to Kim', 406, 117],
      ['at the door', 406, 137],
      ['to Lee', 406, 177]
    ],
    [
      'Item|Count|Price|Sum| / Lamp|2|35.50|71.00|to Kim / Chair|4|89.00|356.00|at the door / Shelf|1|420.00|420.00| / Desk|1|90.00|90.00|to Lee'
    ],
    () => {}
  ]
]

for (const [name, placed, expected, decorate] of CASES)
  test(name, async () => {
    const [source] = await sourcesOf([placed], decorate)
    const blocks = pageModel(source!, 10).blocks.map(block => {
      if (block.kind !== 'table') return 'text' in block ? block.text : ''
      return block.rows.map(row => row.map(({ text }) => text).join('|')).join(' / ')
    })
    assert.deepEqual(blocks, expected)
    assert.deepEqual(
      pageRows(source!).map(row => row.join('|')),
      expected.flatMap(text => text.split(' / ').map(row => row.replace(/\|+$/, '')))
    )
  })

test('a program in a frame is no table', async () => {
  const lines = ['if  (count   > 9)  {', '    print   (  "ten")', '}   else    {', '    stop    ()']
  const [source] = await sourcesOf([stacked(lines, 74, 97, { font: 'Courier' })], page => {
    for (const y of [85, 97, 109, 121])
      page.drawRectangle({
        x: 72,
        y: 792 - y - 12,
        width: 330,
        height: 12,
        color: rgb(0.9, 0.9, 1)
      })
  })
  assert.ok(pageModel(source!, 10).blocks.every(({ kind }) => kind !== 'table'))
})

test('totals between the columns of the table above them keep their amounts in cells', async () => {
  const rows = [
    ['1', 'Desk with two drawers', '2', '71.00'],
    ['2', 'Whiteboard for a wall', '4', '356.00']
  ].flatMap(([count, name, ...figures], r): Placed[] => [
    [count!, 74, 97 + 20 * r],
    [name!, 90, 97 + 20 * r],
    ...figures.map((text, c): Placed => [text, 250 + 80 * c, 97 + 20 * r, { right: true }])
  ])
  const totals: Placed[] = [
    ['Subtotal', 74, 150],
    ['CHF 427.00', 184, 150, { right: true }],
    ['Total', 74, 170],
    ['CHF 512.40', 184, 170, { right: true }]
  ]
  const [source] = await sourcesOf([[...rows, ...totals]])
  assert.deepEqual(pageRows(source!).slice(2), [
    ['Subtotal', 'CHF 427.00'],
    ['Total', 'CHF 512.40']
  ])
})

test('shading shows where columns meet, and is no border', async () => {
  const [source] = await sourcesOf([rowsFrom(97, GOODS)], page => {
    for (const [y, color] of [
      [83, rgb(0.5, 0.6, 0.7)],
      [123, rgb(0.9, 0.9, 1)]
    ] as const)
      for (const [from, to] of [
        [72, 190],
        [190, 230],
        [230, 310],
        [310, 402]
      ] as const)
        page.drawRectangle({ x: from, y: 792 - y - 20, width: to - from, height: 20, color })
  })
  const [table] = pageModel(source!, 10).blocks
  assert.ok(table?.kind === 'table')
  assert.deepEqual(
    table.rows.map(row => row.filter(({ shade }) => shade).length),
    [4, 0, 4]
  )
  assert.ok(table.rows.flat().every(({ borders }) => !borders.top && !borders.bottom))
})

test('the further lines of an address list stay in their column', async () => {
  const [source] = await sourcesOf([
    [
      ['To:', 72, 100],
      ['Ada Ivanova <ada@ivanova.example>, Bruno Meyer', 130, 100],
      ['<bruno@meyer.example>', 130, 112],
      ['Subject: Keys', 72, 124],
      ['Dear both,', 72, 160]
    ]
  ])
  assert.deepEqual(pageRows(source!), [
    ['To:', 'Ada Ivanova <ada@ivanova.example>, Bruno Meyer'],
    ['', '<bruno@meyer.example>'],
    ['Subject: Keys'],
    ['Dear both,']
  ])
})

test('a running number is a cell of its own, also where a space is written behind it', async () => {
  const names = ['Chlorobenzene in water', 'Chloroethane', 'Chloroform', 'Dibromomethane and salts']
  const [source] = await sourcesOf([
    names.flatMap((name, i): Placed[] => [
      [`${17 + i} `, 72, 100 + 12 * i],
      [name, 89, 100 + 12 * i],
      [`10${i}.4`, 260, 100 + 12 * i]
    ])
  ])
  const rows = names.map((name, i) => [String(17 + i), name, `10${i}.4`])
  assert.deepEqual(pageRows(source!), rows)
})
