// Rows that a page's end divides.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type Placed, sourcesOf, stacked } from '../../../tests/laid-out'
import { withWholeRows } from './broken-rows'
import { pageRows } from './page-rows'

// Covers the path by tags: row 3 is the lowest on the first page, so phrases of row 3 on the
// second page move up and join the cell with their own number.
test('a row that goes on on the next page stands once, where it begins', async () => {
  const sources = await sourcesOf([
    [
      ['Date', 60, 700],
      ['Work', 140, 700],
      ['18/05/2026', 60, 720],
      ['Cleaning of', 140, 720],
      ['the Riverside', 140, 734],
      ['19/05/202', 60, 750],
      ['Oak shelves and re-', 140, 750]
    ],
    [
      ['6', 60, 60],
      ['pairs', 140, 60],
      ['20/05/2026', 60, 80],
      ['Painting', 140, 80]
    ]
  ])
  // By page and line: the row and the cell of each phrase.
  const cells = [
    [11, 12, 21, 22, 22, 31, 32],
    [31, 32, 41, 42]
  ]
  for (const [i, { phrases }] of sources.entries())
    for (const [k, { words }] of phrases.entries()) {
      // The lists follow the order of the phrases, so a text added to a page above needs its
      // number here too.
      const cell = cells[i]![k]!
      // The tens digit is the row: both lines of cell 22 fall in row 2, and cells 31 and 32 on
      // either page in row 3.
      const tag = { block: cell, type: 'P', cell, row: Math.floor(cell / 10), table: 1 }
      for (const word of words) word.tag = { ...tag, isHead: cell < 20 }
    }
  // The two joins differ: "19/05/202" and "6" meet without a space, while "re-" also loses its
  // hyphen before "pairs".
  assert.deepEqual(
    withWholeRows(sources).map(source => pageRows(source)),
    [
      [
        ['Date', 'Work'],
        ['18/05/2026', 'Cleaning of the Riverside'],
        ['19/05/2026', 'Oak shelves and repairs']
      ],
      [['20/05/2026', 'Painting']]
    ]
  )
})

// Without row tags the work falls to openCell. The column names match in text and x on both pages,
// so they are set aside, and the first line left on the second page is a lone phrase at 220, where
// the comments begin.
test('where no tags say so, the rest of a row is told by its text', async () => {
  const head = (y: number): Placed[] => [
    ['Subject', 60, y],
    ['Mark', 160, y],
    ['Comment', 220, y]
  ]
  // The two lines of the rest are 14 points apart and Physics follows 30 points lower. Its line
  // also has three phrases, which no line of a rest may have.
  const sources = await sourcesOf([
    [
      ...head(640),
      ['History', 60, 670],
      ['B', 160, 670],
      ['Has made good progress since the autumn.', 220, 670],
      ['English', 60, 700],
      ['A', 160, 700],
      ['Works hard in all lessons. Should revise', 220, 700]
    ],
    [
      ...head(60),
      ['more often before tests. A pleasure', 220, 90],
      ['to teach.', 220, 104],
      ['Physics', 60, 134],
      ['C+', 160, 134],
      ['Homework was late three times.', 220, 134]
    ]
  ])
  assert.deepEqual(
    withWholeRows(sources).map(source => pageRows(source)),
    [
      [
        ['Subject', 'Mark', 'Comment'],
        ['History', 'B', 'Has made good progress since the autumn.'],
        [
          'English',
          'A',
          'Works hard in all lessons. Should revise more often before tests. A pleasure to teach.'
        ]
      ],
      [
        ['Subject', 'Mark', 'Comment'],
        ['Physics', 'C+', 'Homework was late three times.']
      ]
    ]
  )
})

test('a name that had no room beside its row stands on the next page as a whole', async () => {
  // The numbers must differ between the pages: a line of several phrases with the same text and x
  // on both would count as a repeated header.
  const rows = (from: number, count: number, y: number): Placed[] =>
    Array.from({ length: count }, (_, i): Placed[] => [
      [`0110${from + i}`, 60, y + 17 * i],
      [`Ada Abernathy ${i}`, 150, y + 17 * i],
      [`4${i}.50`, 300, y + 17 * i]
    ]).flat()
  // The last line has nothing at 150, so there is no phrase to extend: the two lines of the name
  // are joined and set at that line's baseline as a new phrase.
  const sources = await sourcesOf([
    [...rows(10, 5, 680), ['011015', 60, 765], ['45.50', 300, 765]],
    [['Karim', 150, 60], ['Papadakis', 150, 74], ...rows(16, 4, 91)]
  ])
  const [above, below] = withWholeRows(sources).map(source => pageRows(source))
  assert.deepEqual(above!.at(-1), ['011015', 'Karim Papadakis', '45.50'])
  assert.deepEqual(below![0], ['011016', 'Ada Abernathy 0', '40.50'])
})

test('the rest of a first cell goes back to its row, and the next row keeps its own first line', async () => {
  // The middle column holds the length of the first line, 13 for "Service visit". Lines of a cell
  // are 12 points apart, but rows begin 16 below the last line before them.
  const row = (y: number, lines: string[], price: string): Placed[] => [
    ...lines.map((text, i): Placed => [text, 60, y + 12 * i]),
    [`${lines[0]!.length}`, 180, y],
    [price, 240, y]
  ]
  // The phrase to extend is "on 12 May", only the end of its cell, which is why isInRow compares
  // endings.
  const sources = await sourcesOf([
    [
      ...row(640, ['Wall bracket'], '73.80'),
      ...row(656, ['Extension cable', 'with four sockets'], '687.79'),
      ...row(684, ['Service visit', 'on 12 May'], '44.10')
    ],
    [
      ['(second part)', 60, 60],
      ...row(76, ['Assembly', 'by two'], '95.00'),
      ...row(104, ['Cleaning'], '12.00')
    ]
  ])
  assert.deepEqual(
    withWholeRows(sources).map(source => pageRows(source)),
    [
      [
        ['Wall bracket', '12', '73.80'],
        ['Extension cable with four sockets', '15', '687.79'],
        ['Service visit on 12 May (second part)', '13', '44.10']
      ],
      [
        ['Assembly by two', '8', '95.00'],
        ['Cleaning', '8', '12.00']
      ]
    ]
  )
})

// The heading stands alone on its line and begins at 60 like the left column, so its place alone
// would pass for the rest of a cell.
test('a heading at the top of a page is no rest of the column above', async () => {
  const columns = (y: number, left: string[], right: string[]) => [
    ...stacked(left, 60, y),
    ...stacked(right, 320, y)
  ]
  const sources = await sourcesOf([
    columns(
      600,
      [
        'No Title of Nobility shall be granted by the',
        'Congress or by any other Person of whatever kind'
      ],
      [
        'And no Person holding any Office under them',
        'shall accept of any Present from any foreign State.'
      ]
    ),
    [
      ['Article II', 60, 60, { size: 16 }],
      ...columns(84, ['The executive Power'], ['In case of the Removal'])
    ]
  ])
  // The result is a new array even when nothing moves, so the contents are compared.
  assert.deepEqual(withWholeRows(sources), sources)
})
