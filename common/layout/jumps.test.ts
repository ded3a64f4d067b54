// Tables by writers that put none of the spaces between words into the file, or only some.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { pageRows } from '../../page/convert/layout/page-rows'
import { type Placed, sourcesOf } from '../../tests/laid-out'

/** Two words that a space's room parts, the second of which begins at this place. */
async function apart(first: string, second: string, x: number, y: number): Promise<Placed[]> {
  const [measured] = await sourcesOf([[[`${first} ${second}`, 20, 60]]])
  const { words } = measured!.phrases[0]!
  return [
    [first, x - (words[1]!.x - words[0]!.x), y],
    [second, x, y]
  ]
}

test('columns of text that stand close are told from words without spaces', async () => {
  const rows = [
    ['Anna Berg', 'Oak shelf', '030 140 2491'],
    ['Bernd Holt', 'Glass fibre', '030 140 8581'],
    ['Petra Klein', 'Desk lamp', '030 140 1499'],
    ['Ute Wagner', 'Door lock', '030 140 6515'],
    ['Clara Ott', 'Wall hook', '030 140 5931']
  ]
  const placed: Placed[] = []
  for (const [r, [name, thing, phone]] of rows.entries())
    for (const [text, x] of [
      [name, 100],
      [thing, 172]
    ] as const) {
      const [first, second] = text!.split(' ') as [string, string]
      placed.push(...(await apart(first, second, x, 100 + 14 * r)))
      if (text === thing) placed.push([phone!, 240, 100 + 14 * r])
    }
  assert.deepEqual(pageRows((await sourcesOf([placed]))[0]!), rows)
})

test('a gap as wide as the spaces of the file is one of them, also where columns end', async () => {
  const names = ['Queen’s Gate', 'Pinewood', 'North Gate', 'Long Marsh', 'Old Gate', 'Elm Park']
  const placed: Placed[] = []
  for (const [r, name] of names.entries()) {
    const y = 100 + 14 * r
    const [first, second] = name.split(' ') as [string, string]
    placed.push([`1${r}:15`, 76, y], [`${r}:2`, 240, y], ['St Anne’s Hill', 270, y])
    if (second === 'Gate') placed.push(...(await apart(first, second, 200, y)))
    else placed.push([name, 221, y, { right: true }])
  }
  const rows = names.map((name, r) => [`1${r}:15`, name, `${r}:2`, 'St Anne’s Hill'])
  assert.deepEqual(pageRows((await sourcesOf([placed]))[0]!), rows)
})

test('a short word close behind an amount is no unit where longer texts stand below it', async () => {
  const rows = [
    ['Oak shelf', '1,200.50', 'open order'],
    ['Elm desk', '80.25', 'ok'],
    ['Ash door', '310.00', 'paid in cash'],
    ['Yew lamp', '7.75', 'in stock'],
    ['Fir chair', '45.90', 'sent back']
  ]
  const placed = rows.flatMap(([name, amount, remark], r): Placed[] => [
    [name!, 72, 100 + 14 * r],
    [amount!, 200, 100 + 14 * r, { right: true }],
    [remark!, 202.5, 100 + 14 * r]
  ])
  assert.deepEqual(pageRows((await sourcesOf([placed]))[0]!), rows)
})

const CLOSE: [about: string, rows: string[]][] = [
  [
    'notes close behind amounts with their currency are cells',
    ['63 EUR|open', '1.983 EUR|see appendix', '107.982 EUR|see appendix', '88 EUR|as agreed']
  ],
  [
    'so are they where most amounts are alike',
    ['0 EUR|open', '0 EUR|see appendix', '0 EUR|as agreed', '1.983 EUR|see appendix', '20 EUR|open']
  ],
  [
    'days and places close behind amounts, or behind none, are cells',
    ['8,93|06.11.2026', '-|Hall 1', '353.696,02|21.10.2026', '-|Yard', '4.081,37 EUR|15.09.2026']
  ],
  ['names close behind their numbers are cells', ['1|Rent', '2|Wages', '3|Taxes', '10|Travel']]
]

for (const [about, rows] of CLOSE)
  for (const blank of ['', ' '])
    test(`${about}, ${blank ? 'also behind a written space' : 'without a space'}`, async () => {
      const placed = rows.flatMap((row, r): Placed[] => {
        const [first, second] = row.split('|') as [string, string]
        const y = 100 + 14 * r
        return [
          ['Oak shelf', 72, y],
          [first + blank, 200, y, { right: true }],
          [second, 202.5, y]
        ]
      })
      const [source] = await sourcesOf([placed])
      assert.deepEqual(
        pageRows(source!),
        rows.map(row => ['Oak shelf', ...row.split('|')])
      )
    })

test('cells that stand below each other may be off by a little', async () => {
  const rows = ['12,40|open', '1.983,00|see appendix', '88,15|agreed', '7,90|open']
  const placed = rows.flatMap((row, r): Placed[] => {
    const [amount, note] = row.split('|') as [string, string]
    const y = 100 + 14 * r
    return [
      ['Oak shelf', 72, y],
      [amount, 200, y, { right: true }],
      [note, r ? 202.45 : 202.55, y]
    ]
  })
  const [source] = await sourcesOf([placed])
  assert.deepEqual(
    pageRows(source!),
    rows.map(row => ['Oak shelf', ...row.split('|')])
  )
})

test('where all words stand alone, names close behind their numbers are cells, too', async () => {
  const rows = ['1|Rent|867.64', '2|Wages|614.73', '3|Taxes|28.08', '4|Travel|69.47']
  const placed = rows.flatMap((row, r): Placed[] => {
    const [number, name, amount] = row.split('|') as [string, string, string]
    const y = 100 + 14 * r
    return [
      [number, 100, y, { right: true }],
      [name, 102, y],
      [`${amount} `, 240, y, { right: true }]
    ]
  })
  const [source] = await sourcesOf([placed])
  assert.deepEqual(
    pageRows(source!),
    rows.map(row => row.split('|'))
  )
})

test('a count and the price close behind it are two numbers', async () => {
  const rows = [
    ['6', '232,92'],
    ['24', '268,11'],
    ['1', '721,50']
  ]
  const placed = rows.flatMap(([count, price], r): Placed[] => [
    [count!, 100, 100 + 14 * r, { right: true }],
    [price!, 173.5, 100 + 14 * r, { right: true }]
  ])
  assert.deepEqual(pageRows((await sourcesOf([placed]))[0]!), rows)
})

test('a count is no part of the price close behind it, though both could be one number', async () => {
  const rows = [
    ['Oak shelf', '12', '504.86'],
    ['Desk lamp', '7', '9.71'],
    ['Door lock', '15', '232.69'],
    ['Wall hook', '3', '89.00']
  ]
  const placed = rows.flatMap(([name, count, price], r): Placed[] => [
    [name!, 60, 100 + 14 * r],
    [count!, 140, 100 + 14 * r, { right: true }],
    [price!, 173.5, 100 + 14 * r, { right: true }]
  ])
  assert.deepEqual(pageRows((await sourcesOf([placed]))[0]!), rows)
})

test('the numbers of things with one name are no column', async () => {
  const rows = ['4', '85', '310', '9'].map((count, r) => [`Bolt ${r + 2}`, count])
  const placed = await Promise.all(
    rows.map(async ([name, count], r): Promise<Placed[]> => {
      const [bolt, number] = name!.split(' ') as [string, string]
      return [...(await apart(bolt, number, 100, 100 + 14 * r)), [count!, 200, 100 + 14 * r]]
    })
  )
  // Its spaces are others than those of the table.
  const title: Placed = ['Stock of the small shop', 72, 70, { font: 'Courier' }]
  assert.deepEqual(pageRows((await sourcesOf([[title, ...placed.flat()]]))[0]!).slice(1), rows)
})

test('numbers stay with their words where a page has no other spaces', async () => {
  const numbered = (word: string, places: number[], y: number) =>
    Promise.all(places.map((x, i) => apart(word, `${i + 1}`, x, y)))
  const placed: Placed[] = (await numbered('Line', [160, 220, 280], 88)).flat()
  for (const [r, stop] of ['Hull', 'York', 'Leeds'].entries())
    placed.push(
      [stop, 76, 100 + 12 * r],
      ...[1, 2, 3].map((c): Placed => [`${c + 5}:${r}5`, 80 + 60 * c, 100 + 12 * r])
    )
  placed.push(...(await apart('York', '2', 98, 136)), ['7:55', 140, 136])
  assert.deepEqual(pageRows((await sourcesOf([placed]))[0]!), [
    ['', 'Line 1', 'Line 2', 'Line 3'],
    ['Hull', '6:05', '7:05', '8:05'],
    ['York', '6:15', '7:15', '8:15'],
    ['Leeds', '6:25', '7:25', '8:25'],
    ['York 2', '7:55']
  ])
})

test('a number whose parts are drawn before and behind other texts stays one', async () => {
  const rows = [
    'Wood glue|119,08',
    'Desk lamp|310,75',
    'Oak shelf|420,10',
    'Red door lock|8 204,50'
  ]
  const placed = rows.flatMap((row, r): Placed[] => {
    const [name, amount] = row.split('|') as [string, string]
    const [figure, thousands] = amount.split(' ').toReversed() as [string, string?]
    const y = 100 + 14 * r
    const first: Placed[] = thousands ? [[thousands, 266.9, y, { right: true }]] : []
    return [...first, [name, 76, y], [figure, 300, y, { right: true }]]
  })
  const [source] = await sourcesOf([placed])
  assert.deepEqual(
    pageRows(source!).map(row => row.join('|')),
    rows
  )
})

test('the narrow spaces within numbers tell nothing of those between words', async () => {
  const rows = ['Beta 1', 'Beta 2', 'Beta 3'].map(name => [name, '9 204,50', '2 713,88'])
  const placed = rows.flatMap((row, r) =>
    row.map((text, c): Placed => [text, 100 + 90 * c, 100 + 14 * r])
  )
  const [source] = await sourcesOf([placed])
  for (const { words } of source!.phrases)
    if (/^\d/.test(words[0]!.text)) words[1]!.x -= (words[1]!.x - words[0]!.x - words[0]!.w) / 2
  assert.deepEqual(pageRows(source!), rows)
})

test('two spaces before the number of a heading part no cells, unlike those before a column', async () => {
  const heads = ['Day  1', 'Day  14', 'Day  28']
  const rows = [
    ['1  Oak shelf', '100', '90', '78'],
    ['2  Elm desk', '98', '110', '67'],
    ['3  Ash door', '101', '99', '61']
  ]
  const placed: Placed[] = [
    ...heads.map((head, c): Placed => [head, 200 + 60 * c, 100]),
    ...rows.flatMap(([name, ...figures], r): Placed[] => [
      [name!, 76, 120 + 14 * r],
      ...figures.map((text, c): Placed => [text, 214 + 60 * c, 120 + 14 * r, { right: true }])
    ]),
    ['All of this was counted in the week before the others', 76, 200]
  ]
  const [source] = await sourcesOf([placed])
  assert.deepEqual(pageRows(source!).slice(0, 4), [
    ['', '', 'Day 1', 'Day 14', 'Day 28'],
    ...rows.map(([name, ...figures]) => [...name!.split('  '), ...figures])
  ])
})
