import assert from 'node:assert/strict'
import { test } from 'node:test'
import { pageRows } from '../../page/convert/layout/page-rows'
import { type Placed, sourcesOf } from '../../tests/laid-out'

test('a heading below a total is a row of its own, also where other names go on in a second line', async () => {
  const bold = { font: 'HelveticaBold' } as const
  const rows: [name: string, figures: string[], isBold?: boolean][] = [
    ['Balance sheet', ['2024', '2023'], true],
    ['Goodwill', ['1,204', '88']],
    ['Property and plant', ['310', '1,577']],
    ['Total fixed assets', ['1,514', '1,665'], true],
    ['Current assets', [], true],
    ['Inventories', ['564', '183']],
    ['Trade and other', ['668', '584']],
    ['receivables', []],
    ['Cash', ['121', '917']]
  ]
  const [source] = await sourcesOf([
    rows.flatMap(([name, figures, isBold], i): Placed[] => {
      const [y, style] = [100 + 13 * i, isBold ? bold : {}]
      const right = (text: string, k: number): Placed => [
        text,
        230 + 50 * k,
        y,
        { ...style, right: true }
      ]
      return [[name, 76, y, style], ...figures.map(right)]
    })
  ])
  const names = pageRows(source!).map(([name]) => name)
  const expected = rows.map(([name]) => name).filter(name => name !== 'receivables')
  assert.deepEqual(names, expected.with(6, 'Trade and other receivables'))
})

test('prices that stand between the two lines of their names begin a table, too', async () => {
  const menu: [name: string, more: string, price: string][] = [
    ['Soup of the day', 'With bread from our own oven', '5.60'],
    ['Grilled trout', 'With almonds and new potatoes', '29.50'],
    ['Mushroom risotto', 'For two, with herbs from the garden', '36.90'],
    ['Apple cake', '', '4.20'],
    ['Cheese', '', '12.40']
  ]
  const placed = menu.flatMap(([name, more, price], i): Placed[] => {
    const y = 100 + 28 * i
    const amount: Placed = [price, 420, more ? y + 6 : y, { right: true }]
    return [[name, 76, y], amount, ...(more ? [[more, 76, y + 12] as Placed] : [])]
  })
  const [source] = await sourcesOf([placed])
  const expected = menu.map(([name, more, price]) => [
    [name, more].filter(Boolean).join(' '),
    price
  ])
  assert.deepEqual(pageRows(source!), expected)
})

test('a date close to its text is a cell of its own also on a page with two bookings', async () => {
  const rows = [
    ['Date', 'Booking text', 'Debit', 'Credit', 'Balance'],
    ['05.03.2026', 'Extension cable', '2,353.90', '', '-360.40'],
    ['', 'Sockets 6, office'],
    ['06.03.2026', 'Paint, white, office', '', '307.41', '-52.99'],
    ['', 'Closing balance', '', '', '-52.99']
  ]
  const [source] = await sourcesOf([
    rows.flatMap((row, r) =>
      row.flatMap((text, c): Placed[] =>
        text ? [[text, [76, 139, 300, 360, 430][c]!, 100 + 12 * r, { right: c > 1 }]] : []
      )
    )
  ])
  const [heads, cable, , ...others] = rows
  assert.deepEqual(pageRows(source!), [
    heads,
    cable!.with(1, 'Extension cable Sockets 6, office'),
    ...others
  ])
})

test('letters in place of all figures of a row are no units of those above', async () => {
  const rows = [
    ['43', 'Ethanol', '103.6', '102.9'],
    ['44', 'Diethyl ether', '97.7', '98.9'],
    ['45', 'Diisopropyl ether', 'nd', 'nd'],
    ['46', 'Ethyl benzene', '102.9', '102.7']
  ]
  const [source] = await sourcesOf([
    rows.flatMap((row, r) =>
      row.map((text, c): Placed => [text, [76, 100, 250, 320][c]!, 100 + 12 * r])
    )
  ])
  assert.deepEqual(pageRows(source!), rows)
})
