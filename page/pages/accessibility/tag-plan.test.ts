/*
 * Lays out small documents with text at known places, reads them into page sources and checks what
 * tagPlan makes of them. The cases for order, decoration and pictures compare one line per page
 * with tags and rounded corners, so that kind, order and place are checked together. The table
 * cases count heading cells instead, and the sideways case looks at the shape of a single box.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type Placed, sourcesOf, stacked } from '../../../tests/laid-out'
import { makePng } from '../../../tests/picture-files'
import { tagPlan } from './tag-plan'

const LINE = 'Some words that fill a column up to here'
/**
 * Twelve lines that must come out as a single P for each column.
 */
const COLUMN = Array.from({ length: 12 }, () => LINE)

/** Each block's tag and place, decoration in brackets. */
const summary = (plan: ReturnType<typeof tagPlan>) =>
  plan.map(blocks =>
    blocks
      .map(({ tag, x, y, furniture }) => {
        const text = `${tag} ${Math.round(x)},${Math.round(y)}`
        return furniture ? `(${text})` : text
      })
      .join(' ')
  )

test('columns are read one after the other, below what stands over both', async () => {
  const sources = await sourcesOf([
    [
      ['A title over both columns', 72, 80, { size: 20 }],
      ...stacked(COLUMN, 72, 120),
      ...stacked(COLUMN, 320, 120)
    ]
  ])
  // The places are the tops of blocks: 8 above the y given for ordinary text, so 120 becomes 112,
  // and 16 above it for the title of size 20.
  assert.deepEqual(summary(tagPlan(sources)), ['H1 72,64 P 72,112 P 320,112'])
})

/**
 * The page numbers begin at 7 on the first page, so the number minus the page's index stays 7
 * throughout. The squares in the second line (49, 64, 81, 100) do not count along with the pages.
 */
const PAGES = [7, 8, 9, 10].map((number): Placed[] => [
  ['Report 2024', 72, 40],
  [`Part ${number * number}`, 72, 100],
  [`Page ${number}`, 300, 600]
])

test('repeated headers and counting page numbers are decoration, other numbers are not', async () => {
  const sources = await sourcesOf(PAGES)
  assert.deepEqual(summary(tagPlan(sources))[2], '(P 72,32) P 72,92 (P 300,592)')
  // Two pages are fewer than the three repeats that decoration needs, so the same blocks are now
  // content.
  assert.deepEqual(summary(tagPlan(sources.slice(0, 2)))[0], 'P 72,32 P 72,92 P 300,592')
})

const HEADINGS: [name: string, rows: string[][], headings: number][] = [
  [
    'words over figures',
    [
      ['Fruit', 'Stock'],
      ['Apples', '12']
    ],
    2
  ],
  [
    'two rows of figures',
    [
      ['1', '2'],
      ['3', '4']
    ],
    0
  ],
  [
    'three rows',
    [
      ['1', '2'],
      ['3', '4'],
      ['5', '6']
    ],
    2
  ]
]

for (const [name, rows, headings] of HEADINGS)
  test(`a table of ${name} has ${headings} heading cells`, async () => {
    // Columns are 150 apart and rows 14 apart, close enough for the lines to be taken as one
    // table.
    const placed = rows.flatMap((row, r) =>
      row.map((text, c): Placed => [text, 100 + 150 * c, 100 + 14 * r])
    )
    const [[table]] = tagPlan(await sourcesOf([placed]))
    assert.equal(table.tag, 'Table')
    assert.equal(table.rows?.flat().filter(({ heading }) => heading).length, headings)
  })

test('a picture stands in its place, and a page on its side gives places as it shows', async () => {
  const upright = await sourcesOf(
    [[...stacked([LINE], 72, 100), ...stacked([LINE], 72, 400)]],
    async (page, doc) => {
      const picture = await doc.embedPng(makePng(4, 4, () => [200, 0, 0]))
      // The picture is placed by its lower edge, measured from the bottom of the sheet: 492 up and
      // 100 high puts its top at 592, which is 200 from the top of a page 792 high.
      page.drawImage(picture, { x: 72, y: 792 - 300, width: 150, height: 100 })
    }
  )
  assert.deepEqual(summary(tagPlan(upright)), ['P 72,92 Figure 72,200 P 72,392'])
  const onSide = await sourcesOf([[[LINE, 100, 700, { turn: 90 }]]])
  const [[{ x, y, w, h }]] = tagPlan(onSide)
  // The turned line starts at 700 and runs upward, so its box is taller than wide and its lower
  // edge is at 700.
  assert.deepEqual([Math.round(x), h > w, Math.round(y + h)], [92, true, 700])
})
