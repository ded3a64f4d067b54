// Tables made by chance, each cell known: with and without rules, wide and narrow, with names of one and two lines.
// Examples hold what somebody has met; these hold the others.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { rgb } from '@cantoo/pdf-lib'
import { pageRows } from '../../page/convert/layout/page-rows'
import { type Decorate, drawRule, type Placed, sourcesOf } from '../../tests/laid-out'
import type { TableBlock } from './model'
import { pageModel } from './page-model'
import type { PageSource, Word } from './source-types'

/**
 * Seeds run from 1 to 48, and each of them gives one page and one test. A table depends on nothing
 * but its seed, so a higher count adds tables at the end and leaves the earlier ones as they are.
 */
const PAPERS = 48

/** The same numbers for the same seed (mulberry32). */
function chance(seed: number) {
  // The state lives in this closure, so each paper has its own sequence and no test can shift the
  // numbers of another.
  let state = seed
  // Gives a whole number from 0 to n - 1 and moves the state on. Which number a caller gets
  // therefore depends on how many calls came before it.
  const below = (n: number) => {
    state = (state + 0x6d2b79f5) | 0
    let t = Math.imul(state ^ (state >>> 15), 1 | state)
    t = (t + Math.imul(t ^ (t >>> 7), 61 | t)) ^ t
    // The last shift makes the value unsigned. Without it a negative number would give a negative
    // remainder, and `of` would look for an item in front of its list.
    return ((t ^ (t >>> 14)) >>> 0) % n
  }
  // An empty list has no item to give: the remainder is NaN then, and the result is undefined in
  // spite of the type. The lists that are passed here all have items.
  return { below, of: <Item>(list: Item[]) => list[below(list.length)]! }
}

/**
 * "|" parts the lines of a name. A paper takes names in turn, starting at its seed, so a table of
 * ten rows repeats the first two of these eight.
 */
const NAMES = [
  'Desk lamp',
  'Wood glue',
  'Hex bolt M6',
  'Oak shelf, 80 cm',
  'Cleaning',
  'Extension cable|with four sockets',
  'Service visit|on 12 May',
  'Paint, white,|5 l'
]
const AMOUNTS = ['7.50', '12.00', '1,204.99', '88.10', '310.00', '15,730.25']
const COUNTS = ['1', '12', '4', '305', '1,200']

/** In ems, of Helvetica: hardly any text is wider. */
const widthOf = (text: string) => 0.56 * text.length

/**
 * Holds both sides of a test: `placed` and `decorate` are what is drawn, `rows` is what has to be
 * read back, with the lines of each name joined by a space.
 */
interface Paper {
  about: string
  rows: string[][]
  placed: Placed[]
  decorate: Decorate
}

/**
 * Makes one table from a seed: it picks a style, fills the cells, works out where the columns end
 * and then sets row below row. The calls of `r` must keep their order, since one more or one fewer
 * near the top changes every later choice, and with it the tables that the tests are named after.
 */
function paper(seed: number): Paper {
  const r = chance(seed)
  const lines = r.of(['none', 'rows', 'head', 'stripes', 'grid'])
  const [size, gap, room] = [r.of([8, 9, 10, 12]), r.of([5, 8, 14, 30]), r.of([1, 3, 8])]
  // Matters for names of two lines: their figures stand either level with the first line or
  // halfway between the two.
  const inMiddle = r.below(2) > 0
  // One list of values for each column of figures. The headings go by position and not by kind, so
  // a table with a single column of amounts still has "Quantity" above it.
  const kinds = r.of([[COUNTS, AMOUNTS], [AMOUNTS], [COUNTS, AMOUNTS, AMOUNTS], [AMOUNTS, AMOUNTS]])
  const heads = ['Article', ...['Quantity', 'Price', 'Amount'].slice(0, kinds.length)]
  // Three to ten rows below the heading. Names come from the seed in turn and not by chance, so
  // rows next to each other have different names; the figures are picked by chance.
  const body = Array.from({ length: 3 + r.below(8) }, (_, i) => [
    NAMES[(seed + i) % NAMES.length]!,
    ...kinds.map(kind => r.of(kind))
  ])
  const all = [heads, ...body]
  // Holds the right edge of each column. It is filled from left to right below, because each edge
  // builds on the one before it.
  const ends = heads.map(() => 0)
  for (const column of heads.keys()) {
    // The heading counts too, and a name of two lines counts by its longer line, as the lines
    // stand below each other.
    const widest = Math.max(...all.flatMap(row => row[column]!.split('|').map(widthOf)))
    // The first column has none before it and starts at 76 without a gap. With 10 pt, a gap of 14
    // and "with four sockets" (17 characters) as the widest name, it ends at 76 + 95.2 = 171.2; a
    // column below "Quantity" (8 characters) then ends at 171.2 + 14 + 44.8 = 230.
    ends[column] = (ends[column - 1] ?? 76) + (column ? gap : 0) + size * widest
  }
  const leading = 1.15 * size
  // A sentence above the table and one below it are part of the page, so the table has to be told
  // apart from text. The test takes the first and the last row away again.
  const placed: Placed[] = [
    ['These are the goods that we have sent to you today.', 76, 80, { size }]
  ]
  // Has one entry more than there are rows: `tops[i]` is the top of row i and at the same time the
  // bottom of the row before it, and the last entry is the bottom of the table.
  const tops: number[] = [100]
  for (const row of all) {
    const top = tops.at(-1)!
    const names = row[0]!.split('|')
    // `room` is added above and below the lines, so rows with a name of two lines are higher by
    // one leading.
    const height = names.length * leading + 2 * room
    for (const [i, name] of names.entries())
      placed.push([name, 76, top + room + size + i * leading, { size }])
    // Half of what the extra lines of the name take up. With 10 pt the leading is 11.5, so the
    // figures beside two lines stand 5.75 lower, and those beside one line don't move.
    const lower = inMiddle ? ((names.length - 1) * leading) / 2 : 0
    // Figures are set by their right edge. The index is one higher in `ends`, since its first
    // entry belongs to the names.
    for (const [i, figure] of row.slice(1).entries())
      placed.push([figure, ends[i + 1]!, top + room + size + lower, { size, right: true }])
    tops.push(top + height)
  }
  placed.push([
    'Please pay within thirty days to the account below.',
    76,
    tops.at(-1)! + 40,
    { size }
  ])
  // The frame is 2 pt wider than the text on both sides, as the names start at 76.
  const [left, right] = [74, ends.at(-1)! + 2]
  const decorate: Decorate = page => {
    // The heights of the horizontal rules for each style. "head" has one below the heading, "rows"
    // has one below each row but none above the heading, and "grid" has that one as well. Stripes
    // get no rules here, as they are filled further down.
    const levels = { none: [], stripes: [], head: [tops[1]!], rows: tops.slice(1), grid: tops }[
      lines
    ]!
    for (const y of levels) drawRule(page, left, y, right, y)
    // An inner rule stands 2 pt behind the end of its column. With the smallest gap of 5 that
    // leaves about 3 pt before the widest figure of the next one.
    const sides = [left, ...ends.slice(0, -1).map(end => end + 2), right]
    if (lines === 'grid') for (const x of sides) drawRule(page, x, tops[0]!, x, tops.at(-1)!)
    if (lines === 'stripes')
      for (const [i, top] of tops.slice(0, -1).entries())
        if (i % 2) {
          const height = tops[i + 1]! - top
          const color = rgb(0.9, 0.9, 0.95)
          // The tops count from the upper edge of the page, while a PDF counts from the lower one
          // and wants the lower edge of the rectangle. Hence the height of the page, 792, less the
          // top and the height of the row. Rows with an odd index are filled, so the heading stays
          // white.
          page.drawRectangle({ x: left, y: 792 - top - height, width: right - left, height, color })
        }
  }
  // Replacing the first "|" is enough, as no name has more than two lines.
  const rows = all.map(([name, ...figures]) => [name!.replace('|', ' '), ...figures])
  const about = `${lines}, ${size} pt, gaps of ${gap}, room of ${room}, ${inMiddle ? 'middle' : 'top'}`
  return { about, rows, placed, decorate }
}

/**
 * Made before any test is declared, since the titles of the tests need `about`.
 */
const papers = Array.from({ length: PAPERS }, (_, seed) => paper(seed + 1))
/**
 * All tables go into one document, a page for each. The decorator is told the page but not its
 * number, so it looks the page up in the document to find the paper that belongs to it.
 */
const sources = sourcesOf(
  papers.map(({ placed }) => placed),
  async (page, doc) => papers[doc.getPages().indexOf(page)]!.decorate(page, doc)
)

for (const [i, { about, rows }] of papers.entries())
  test(`table ${i + 1}: ${about}`, async () => {
    // Every test awaits the same promise, so the document is made and read once. If that fails,
    // all of these tests fail together.
    const source = (await sources)[i]!
    // The same page is checked in two ways: first as plain rows, without the sentences around the
    // table, and then as blocks.
    assert.deepEqual(pageRows(source).slice(1, -1), rows)
    const tables = pageModel(source, 10).blocks.filter(
      (block): block is TableBlock => block.kind === 'table'
    )
    const texts = tables.map(table => table.rows.map(row => row.map(({ text }) => text)))
    // Comparing with a list that holds one table also rules out a table that falls into two, or a
    // sentence that is taken for a table.
    assert.deepEqual(texts, [rows])
  })

/** Rows with a cell at each of these places; "|" parts the lines of one. Behind "<" a figure ends there. */
const cellsAt =
  (places: number[], size: number, pitch: number, step: number, inMiddle = false) =>
  (rows: string[][]): Placed[] => {
    // The baseline of the first row. It starts again with each call, so one placing function can
    // serve for several lists of rows.
    let y = 100
    return rows.flatMap(row => {
      const top = y
      const lines = row.map(text => text.split('|'))
      const most = Math.max(...lines.map(({ length }) => length))
      // A row is as high as its cell with the most lines. With a pitch of 11.65 and a step of
      // 12.2, a cell of three lines moves the next row down by 12.2 + 23.3 = 35.5.
      y += step + pitch * (most - 1)
      return lines.flatMap((texts, c) =>
        texts.flatMap((text, i): Placed[] => {
          // Looked for in each line and not once for the cell, so every line of a cell that is set
          // from the right needs its own "<".
          const right = text.startsWith('<')
          // In the middle, a cell of one line beside one of three stands a whole pitch lower, and
          // beside one of two lines half a pitch.
          const at = top + (i + (inMiddle ? (most - texts.length) / 2 : 0)) * pitch
          // An empty text puts nothing on the page but keeps its column, so the cells behind it
          // stay in their places.
          return text ? [[text.replace('<', ''), places[c]!, at, { size, right }]] : []
        })
      )
    })
  }

/** A lone letter is the end of a word. */
const plain = (text: string) =>
  text
    .replaceAll('<', '')
    .replace(/\|(?=\p{Ll}$)/u, '')
    .replaceAll('|', ' ')

/**
 * The rows serve twice: with their marks they say what to draw, and passed through `plain` they
 * are what must be read.
 */
const EVERYDAY: [about: string, placed: ReturnType<typeof cellsAt>, rows: string[][]][] = [
  [
    'names close behind numbers that fill their cells',
    cellsAt([90, 92, 300], 11, 13, 13),
    [
      ['<1', 'Oak shelf', '<951'],
      ['<2', 'Desk lamp', '<522'],
      ['<3', 'Door handle', '<219'],
      ['<4', 'Wood glue', '<1,448']
    ]
  ],
  [
    'cells of several lines in rows that have hardly more room between them',
    cellsAt([60, 130, 300, 370], 10, 11.65, 12.2),
    [
      ['2026-05-01', 'Opening balance', '', '<3,753.20'],
      ['2026-05-01', 'Card payment|Greengrocer', '<-417.76', '<3,335.44'],
      ['2026-05-02', 'Cash machine', '<-37.93', '<3,297.51'],
      ['2026-05-02', 'Transfer from|Ada Ray|Thanks for the tickets', '<-55.88', '<3,241.63'],
      ['2026-05-03', 'Interest', '<-2.10', '<3,239.53']
    ]
  ],
  [
    'cells of several lines in rows that have no more room between them',
    cellsAt([60, 130, 300, 370], 9, 10.8, 10.8),
    [
      ['2026-05-01', 'Opening balance', '', '<749.66'],
      ['2026-05-01', 'Standing order|Rent for May|Whitcombe Estates', '<-762.91', '<-13.25'],
      ['2026-05-02', 'Transfer from|Ada Ray', '<654.30', '<641.05'],
      ['2026-05-28', 'Closing balance', '', '<641.05']
    ]
  ],
  [
    "a currency's sign at the left edge of its cells",
    cellsAt([60, 200, 290, 310, 400], 10, 13, 13),
    [
      ['Goods', '$', '<4,501.32', '$', '<298,536.22'],
      ['Services', '$', '<3,482.57', '$', '<360,185.50'],
      ['Rent', '$', '<640.00', '$', '<1,250.00']
    ]
  ],
  [
    'marks beside the middle of long comments',
    cellsAt([60, 160, 220], 10, 11.7, 27, true),
    [
      ['Mathematics', 'A-', 'Works hard and takes part in|all lessons.'],
      ['German', 'A', 'Has made good progress since the|autumn. Homework was late three|times.'],
      ['History', 'B', 'Should revise more often before|tests. A pleasure to teach.'],
      ['Geography', 'A-', 'Homework was late three times.'],
      ['Physics', 'C+', 'Presents results clearly and helps|others with theirs.']
    ]
  ],
  [
    'working hours, and days without any',
    cellsAt([60, 190, 250, 310, 330], 9, 15.7, 30, true),
    [
      ['Thu 4 May', '<8:15', '<13:15', '<4:30', 'Stocktaking'],
      ['Fri 5 May', '<7:15', '<18:00', '<9:45', 'Meeting with the|tenants'],
      ['Sat 6 May'],
      ['Sun 7 May'],
      ['Mon 8 May', '<7:30', '<14:30', '<6:30', 'Meeting with the|tenants'],
      ['Tue 9 May', '<8:15', '<13:30', '<4:30']
    ]
  ],
  [
    'figures that rise from row to row here and there',
    cellsAt([58, 76, 197, 306, 345], 10, 12, 15),
    [
      ['No.', 'Name', 'Team', '<Time', '<Points'],
      ['1', 'Ada Lindqvist', 'GER', '<1:05:47', '<39'],
      ['2', 'Ben Moss', 'SUI', '<1:05:40', '<6'],
      ['3', 'Cleo Ray', 'SUI', '<1:05:35', '<9'],
      ['4', 'Dan Okafor', 'FRA', '<1:00:53', '<16'],
      ['5', 'Eva Berg', 'FRA', '<1:04:54', '<23'],
      ['6', 'Finn Moss', 'GBR', '<1:05:07', '<44'],
      ['7', 'Greta Ray', 'GER', '<1:03:17', '<12']
    ]
  ],
  [
    'amounts beside the middle of names of one to three lines, in rows that have no more room between them',
    cellsAt([60, 250, 330], 10, 11.5, 11.5, true),
    [
      ['Article', '<Quantity', '<Price'],
      ['Hex bolt M6', '<12', '<4.50'],
      ['Extension cable with|four sockets|Ref. 529-B', '<81', '<759.33'],
      ['Wood glue|Ref. 301-C', '<6', '<726.09'],
      ['Wall bracket', '<15', '<849.07'],
      ['Extension cable with|four sockets (2)', '<9', '<577.10'],
      ['Desk lamp', '<40', '<61.20']
    ]
  ],
  [
    'the rest of a name stands below its figures, as far from them as the next row',
    cellsAt([60, 250, 330], 10, 11.5, 11.5),
    [
      ['Oak shelf', '<4', '<976.52'],
      ['Wall bracket', '<12', '<73.80'],
      ['Extension cable with four|sockets', '<1', '<687.79'],
      ['Paint, white, 5 l', '<7', '<930.82'],
      ['Wood glue', '<31', '<748.56']
    ]
  ],
  [
    'words that are too long for their cells',
    cellsAt([60, 128, 260], 12, 14, 24),
    [
      ['Mathematic|s', 'Room 12', '<1,204'],
      ['English', 'Library', '<871'],
      ['Geograph|y', 'Room 4', '<2,310']
    ]
  ]
]

for (const [about, placed, rows] of EVERYDAY)
  test(about, async () => {
    const [source] = await sourcesOf([placed(rows)])
    // A currency's sign is placed as a cell of its own but expected together with its amount:
    // "Goods | $ | 4,501.32" becomes "Goods | $ 4,501.32". Joining the cells makes that a simple
    // replacement, and an empty cell in the middle still shows as two separators.
    const wanted = rows.map(row => row.map(plain).join(' | ').replaceAll('$ | ', '$ '))
    assert.deepEqual(
      pageRows(source!).map(row => row.join(' | ')),
      wanted
    )
  })

test('dates and phone numbers that a column breaks at a hyphen are whole', async () => {
  const placed = cellsAt(
    [60, 130, 260],
    10,
    12,
    16
  )([
    ['2026-05-|04', '(870) 489-|8121', '<1,583.00'],
    ['2026-09-|08', '(269) 208-|8418', '<2,065.00'],
    ['2026-08-|24', '(804) 762-|2544', '<1,926.00']
  ])
  // The expected rows are written out, since `plain` would put a space at each break. Here the
  // hyphen stays and nothing comes behind it: "2026-05-" and "04" give "2026-05-04".
  assert.deepEqual(pageRows((await sourcesOf([placed]))[0]!), [
    ['2026-05-04', '(870) 489-8121', '1,583.00'],
    ['2026-09-08', '(269) 208-8418', '2,065.00'],
    ['2026-08-24', '(804) 762-2544', '1,926.00']
  ])
})

test('in a grid, lines of figures are rows unless cells of one line stand beside them', async () => {
  // The cells are placed 2 pt inside these edges: text from the left at 60 and 130, the amounts up
  // to 316.
  const edges = [58, 128, 218, 318]
  const placed = cellsAt(
    [60, 130, 316],
    10,
    12,
    18
  )([
    ['Fernández', '+44 986|6302702', '<49,802.52'],
    ['Kowalska', '+44 20 7303|9848', '<29,344.59'],
    ['Abernathy', '+49 221|555 0144', '<49,517.25']
  ])
  const decorate: Decorate = page => {
    // Each row has two lines and so is 18 + 12 = 30 high, as far as these rules are apart. The
    // second line of a phone number stands alone on its height, and without the rules it could be
    // a row of its own.
    for (const y of [88, 118, 148, 178]) drawRule(page, edges[0]!, y, edges.at(-1)!, y)
    for (const x of edges) drawRule(page, x, 88, x, 178)
  }
  assert.deepEqual(pageRows((await sourcesOf([placed], decorate))[0]!), [
    ['Fernández', '+44 986 6302702', '49,802.52'],
    ['Kowalska', '+44 20 7303 9848', '29,344.59'],
    ['Abernathy', '+49 221 555 0144', '49,517.25']
  ])
})

/** Where the rules between columns are, and which of them frame the table. */
const PARTLY_RULED: [about: string, places: number[], rules: number[], rows: string[][]][] = [
  [
    'the names and the figures',
    [60, 220, 270, 320],
    [150],
    [
      ['Item', '<2023', '<2024', '<2025'],
      ['Fees', '<412.50', '<398', '<17'],
      ['Boats', '<25.00', '<25', '<1,204'],
      ['Regatta', '<88,412.50', '<91', '<22']
    ]
  ],
  [
    'the two sides of accounts',
    [60, 200, 230, 370],
    [215],
    [
      ['Fixed assets', '<412,308.00', 'Capital', '<50,000.00'],
      ['Stock', '<88,412.50', 'Profit', '<181,204.77'],
      ['Cash', '<17,868.70', 'Loans', '<302,775.15']
    ]
  ],
  [
    'all columns, but not between the rows',
    [60, 160, 240],
    [55, 155, 235, 300],
    [
      ['Name', 'Role', 'City'],
      ['Ann Smith', 'Chair', 'New York'],
      ['Bob Lee', 'Treasurer', 'Rome'],
      ['Carla May Jones', 'Secretary', 'Paris']
    ]
  ]
]
for (const [about, places, rules, rows] of PARTLY_RULED)
  test(`a table has all of its columns and rows where rules part ${about}`, async () => {
    // The horizontal rules reach past the last column or to the last vertical rule, whichever is
    // further right: 320 + 5 = 325 for the first table, 300 for the third.
    const [left, right] = [55, Math.max(places.at(-1)! + 5, rules.at(-1)!)]
    const decorate: Decorate = page => {
      // One rule above the heading, one below it and one at the end of the table; nothing but the
      // text parts the other rows.
      for (const y of [90, 104, 90 + 14 * rows.length]) drawRule(page, left, y, right, y)
      // Each vertical rule is drawn in pieces as high as a row, which meet end to end and have to
      // count as one.
      for (const x of rules)
        for (const i of rows.keys()) drawRule(page, x, 90 + 14 * i, x, 104 + 14 * i)
    }
    const placed = cellsAt(places, 10, 12, 14)(rows)
    const wanted = rows.map(row => row.map(plain))
    assert.deepEqual(pageRows((await sourcesOf([placed], decorate))[0]!), wanted)
  })

test('a name whose line is stretched before a broken word is one cell', async () => {
  const rows = cellsAt(
    [60, 230, 420],
    11,
    13,
    14
  )([
    ['Name', 'Town', '<Gift'],
    ['Ingrid Kowalczyk', 'Dayton', '<1,517'],
    ['Persephone Weiss', 'Springfield', '<1,842'],
    ['Ingrid Thorne', 'Albany', '<983']
  ])
  // The four rows above end at a baseline of 142, so this one goes on in step at 156, and its
  // second line follows 13 lower. "Montgomery-Al-" is set by its right edge, which leaves a wide
  // gap behind "Persephone" within the same cell.
  const stretched: Placed[] = [
    ['Persephone', 60, 156, { size: 11 }],
    ['Montgomery-Al-', 212, 156, { size: 11, right: true }],
    ['Sacramento', 230, 156, { size: 11 }],
    ['1,078', 420, 156, { size: 11, right: true }],
    ['bright', 60, 169, { size: 11 }]
  ]
  const [source] = await sourcesOf([[...rows, ...stretched]])
  // Of the two hyphens the inner one stays, and the one at the break goes.
  assert.deepEqual(pageRows(source!).at(-1), [
    'Persephone Montgomery-Albright',
    'Sacramento',
    '1,078'
  ])
})

test('what its tags let reach across columns stands in the first of them', async () => {
  const [source] = await sourcesOf([
    [
      ['Time', 60, 100],
      ['Great hall', 120, 100],
      ['Room 2', 260, 100],
      ['Workshop', 400, 100],
      ['9:00', 60, 120],
      ['Welcome', 340, 120],
      ['10:15', 60, 140],
      ['Dams', 120, 140],
      ['Maps', 260, 140],
      ['Flow meters', 400, 140]
    ]
  ])
  // Relies on one phrase for each placed text, in the order of placing: the first four are the
  // heading, the next two the row of "Welcome", the rest the last row.
  for (const [i, { words }] of source!.phrases.entries()) {
    const row = i < 4 ? 1 : i < 6 ? 2 : 3
    // Just "Welcome" has a span. It is drawn at 340, between the second and the third room, so its
    // place alone would not put it into the first of the three columns that it covers.
    const tag = { block: i, type: 'P', cell: i, row, table: 1, ...(i === 5 && { colSpan: 3 }) }
    for (const word of words) word.tag = tag
  }
  assert.deepEqual(pageRows(source!)[1], ['9:00', 'Welcome'])
})

test('names that are tagged as a table of their own stay with their figures', async () => {
  const rows = ['Latvia 12 30', 'Malta 14 31', 'Czechia 5 102', 'Poland 7 1'].map(row =>
    row.split(' ')
  )
  const [source] = await sourcesOf([
    rows.flatMap((row, r) => row.map((text, c): Placed => [text, 72 + 80 * c, 100 + 14 * r]))
  ])
  for (const [i, word] of source!.phrases.flatMap(({ words }) => words).entries()) {
    const table = i % 3 ? 2 : 1
    // Names get table 1 and rows 10 to 13, figures get table 2 and rows 20 to 23, so no name
    // shares a tagged row with its figures. "31", the sixth word, is in row 21 while "Malta" is in
    // row 11; their common height has to bring them together.
    word.tag = { block: i, type: 'P', cell: i, row: 10 * table + Math.floor(i / 3), table }
  }
  assert.deepEqual(pageRows(source!), rows)
})

test('a minus that is drawn by itself stays with its amount', async () => {
  const placed = cellsAt(
    [60, 240, 300],
    10,
    12,
    14
  )([
    ['Water', '<9', '<69.28'],
    ['Caretaker', '<50', '<72.13'],
    ['Paid', '', '<1,249.95'],
    ['Heating', '<29', '<156.82']
  ])
  // The minus stands on the baseline of the third row, 100 + 2 × 14 = 128, between the end of the
  // counts at 240 and the amount. It must neither fill the empty count nor become a column.
  const [source] = await sourcesOf([[...placed, ['–', 251, 128, { size: 10 }]]])
  assert.deepEqual(pageRows(source!)[2], ['Paid', '', '– 1,249.95'])
})

test('tables beside each other that have the same columns are rows below each other', async () => {
  const left = [
    ['Article', '<Quantity', '<Price'],
    ['Cleaning', '<6', '<978.60'],
    ['Training course', '<46', '<517.71'],
    ['Oak shelf, 80 cm', '<49', '<723.65'],
    ['Desk lamp', '<46', '<325.96'],
    ['Door handle, brass', '<14', '<802.24']
  ]
  const right = [
    ['Article', '<Quantity', '<Price'],
    ['Extension cable|with four sockets', '<55', '<319.04'],
    ['Paint, white, 5 l', '<51', '<264.03'],
    ['Hex bolt M6', '<10', '<39.06'],
    ['Wood glue', '<11', '<297.39'],
    ['Wall bracket', '<49', '<55.65']
  ]
  // The long name at the right takes two lines, so from there on the rows of the right table stand
  // 10.4 lower than those of the left one. Only their columns are alike, and the second heading
  // stays as a row.
  const placed = [
    ...cellsAt([60, 220, 270], 9, 10.4, 12.4)(left),
    ...cellsAt([310, 470, 520], 9, 10.4, 12.4)(right)
  ]
  const wanted = [...left, ...right].map(row => row.map(plain))
  assert.deepEqual(pageRows((await sourcesOf([placed]))[0]!), wanted)
})

test('cells that are centred beside each other are rows, also without rules', async () => {
  const rows = [
    ['Riesgo', 'Probabilidad', 'Impacto', 'Medidas', 'Responsable'],
    [
      'El proveedor de la|válvula principal|quiebra antes de la|entrega',
      '2',
      '5',
      'Segunda oferta de|Turín; reserva para|tres meses',
      'Babatunde Craig'
    ],
    [
      'La helada daña el|hormigón nuevo',
      '3',
      '3',
      'Cubrirlo y verter|antes de noviembre',
      'jefe de obra'
    ],
    ['Retraso de permisos', '4', '2', '', 'H. Ng']
  ]
  const placed: Placed[] = [['Riesgos', 51, 73, { size: 15 }]]
  let top = 105
  for (const [r, row] of rows.entries()) {
    const cells = row.map(cell => cell.split('|'))
    const most = Math.max(...cells.map(({ length }) => length))
    for (const [c, lines] of cells.entries())
      for (const [i, line] of lines.entries()) {
        // A heading and what is centred below it start at different places: "Probabilidad" at 185,
        // its figures at 240. Left edges alone would not show that they share a column.
        const x = [54, r ? 240 : 185, r ? 338 : 306, 350, 448][c]!
        // Shorter cells are moved down by half of the lines that they lack. Beside four lines, a
        // name of one line stands 1.5 × 14 = 21 below the top line.
        if (line) placed.push([line, x, top + 14 * ((most - lines.length) / 2 + i)])
      }
    top += 14 * most + 6
  }
  const wanted = rows.map(row => row.join().replaceAll('|', ' '))
  const found = pageRows((await sourcesOf([placed]))[0]!)
  assert.deepEqual(
    found.slice(1).map(row => row.join()),
    wanted
  )
})

test('text that flows round a table is no part of its rows', async () => {
  const goods = [
    ['Article', '<Price'],
    ['Hex bolts', '<6.36'],
    ['Washers', '<72.14'],
    ['Door handle', '<42.55'],
    ['Desk lamp', '<79.79'],
    ['Wood glue', '<21.89']
  ]
  const text = [
    'The figures beside this text were agreed',
    'with all parties at the meeting in May and',
    'they hold until the end of the year, unless',
    'one of them gives notice in writing. After',
    'that time all prices may rise by as much as',
    'the costs of the goods have risen by then.'
  ]
  // The text has a pitch of 13.5 and starts at 101, the table one of 15.8 and starts at 100. Their
  // first lines are nearly level, and then they drift apart.
  const placed = [
    ...text.map((line, i): Placed => [line, 60, 101 + 13.5 * i, { size: 11 }]),
    ...cellsAt([310, 500], 11, 13, 15.8)(goods)
  ]
  const rows = pageRows((await sourcesOf([placed]))[0]!)
  // Lines of the text are rows with a single cell, so what is left must be the table and nothing
  // else.
  assert.deepEqual(
    rows.filter(row => row.length > 1),
    goods.map(row => row.map(plain))
  )
})

test('a heading over some rows stands below the names of the columns, whose rule is the first', async () => {
  const placed = cellsAt(
    [60, 240, 320],
    11,
    13,
    21.7
  )([
    ['Article', '<Quantity', '<Amount'],
    ['Tools'],
    ['Hex bolt M6', '<10', '<172.70'],
    ['Wood glue', '<31', '<1,756.46'],
    ['Wood'],
    ['Oak shelf', '<15', '<112.50']
  ])
  const decorate: Decorate = page => {
    // A rule 7 below each of the six baselines and none above the names of the columns, so the
    // first rule does not mark the top of the table.
    for (let i = 0; i < 6; i++) drawRule(page, 52, 107 + 21.7 * i, 328, 107 + 21.7 * i)
  }
  assert.deepEqual(pageRows((await sourcesOf([placed], decorate))[0]!), [
    ['Article', 'Quantity', 'Amount'],
    ['Tools'],
    ['Hex bolt M6', '10', '172.70'],
    ['Wood glue', '31', '1,756.46'],
    ['Wood'],
    ['Oak shelf', '15', '112.50']
  ])
})

/** Recognition puts a space between any two words of a line. */
const SCANNED: [about: string, placed: ReturnType<typeof cellsAt>, rows: string[][]][] = [
  [
    'cells that stand apart',
    cellsAt([76, 200, 239], 10, 12, 14),
    [
      ['Hex bolt', '564.94', '183.47'],
      ['Wood glue', '668.55', '584.53'],
      ['Cleaning', '121.10', '917.00']
    ]
  ],
  [
    'counts and units that stand as close as words',
    cellsAt([76, 200, 204, 300], 10, 12, 14),
    [
      ['Hex bolt M6', '<6', 'box', '<564.94'],
      ['Wood glue', '<8', 'pcs', '<1,668.55'],
      ['Visit on 12 May', '<37', 'kg', '<121.10'],
      ['Cleaning', '<1,250', 'm', '<917.00']
    ]
  ],
  [
    'counts that have their units in one cell',
    cellsAt([76, 200, 300], 10, 12, 14),
    [
      ['Hex bolt M6', '<6 box', '<564.94'],
      ['Hex bolt M8', '<8 pcs', '<1,668.55'],
      ['Hex nut M8', '<37 kg', '<121.10'],
      ['Cleaning', '<1,250 m', '<917.00']
    ]
  ]
]

/** The page as if recognition had read its words. */
function recognized(source: PageSource): PageSource {
  // Makes copies, so the source that was read keeps its own words and looks.
  const read = (word: Word): Word => ({
    ...word,
    typed: false,
    look: { ...word.look, invisible: true }
  })
  const phrases = source.phrases.map(phrase => ({ ...phrase, words: phrase.words.map(read) }))
  return { ...source, phrases }
}

const scans = sourcesOf(SCANNED.map(([, placed, rows]) => placed(rows)))

for (const [i, [about, , rows]] of SCANNED.entries())
  test(`on a scan: ${about}`, async () => {
    const source = (await scans)[i]!
    assert.deepEqual(
      pageRows(recognized(source)),
      rows.map(row => row.map(plain))
    )
  })

test('on a scan: a letter has gaps where words were blacked out, and is no table', async () => {
  const [source] = await sourcesOf([
    [
      ['thank you for your call. Please write to', 72, 100],
      ['before Friday', 400, 100, { right: true }],
      ['since our office in Porto is closed. The rent', 72, 112],
      ['goes to account', 400, 112, { right: true }]
    ]
  ])
  const { blocks } = pageModel(recognized(source!), 10)
  // The gaps in the two lines are nearly in one place and the ends at the right are level, much
  // like two columns.
  assert.ok(blocks.every(({ kind }) => kind === 'p'))
})

test('a heading in a table that is read from the right stands above the rows that it names', async () => {
  const [source] = await sourcesOf([
    ['Goods', 'Oak shelf', 'Desk lamp', 'Services', 'Cleaning', 'Painting'].flatMap(
      (name, i): Placed[] => {
        // Every third name has no figures and so is a heading. The names end at 300, to the right
        // of the figures, as they do in a table that is read from the right.
        const y = 100 + 14 * i
        const figures: Placed[] = [`${i}.4`, `${i}.7`].map((text, k) => [text, 76 + 60 * k, y])
        return [[name, 300, y, { right: true }], ...(i % 3 ? figures : [])]
      }
    )
  ])
  // Letters are exchanged after the page has been read, so the words keep the places and widths of
  // the Latin ones. Digits stay as they are.
  for (const phrase of source!.phrases)
    phrase.words = phrase.words.map(word => ({ ...word, text: word.text.replace(/[a-z]/gi, 'א') }))
  const rows = pageRows(source!)
  const cells = rows.map(row => row.filter(Boolean).length)
  // Each letter is the same now, so the test counts the filled cells of each row: one for a
  // heading, three for a name with its two figures.
  assert.deepEqual(cells, [1, 3, 3, 1, 3, 3])
})
