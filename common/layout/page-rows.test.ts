// What pages of many kinds give as the rows of a spreadsheet.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type Placed, sourcesOf } from '../../tests/laid-out'
import { pageRows } from './page-rows'

/** Lines from y = 100 on, whose cells begin at these places. */
const lined = (at: number[], rows: string[]): Placed[] =>
  rows.flatMap((row, r) =>
    row.split('|').flatMap((text, c): Placed[] => (text ? [[text, at[c]!, 100 + 12 * r]] : []))
  )

const PAGES: [about: string, placed: Placed[], rows: string[]][] = [
  [
    'entries that share one figure stay beside what belongs to them',
    lined(
      [72, 190, 230, 320],
      [
        'Application|350|A1-1,2,3|State code',
        '||A1-1,2,3|County code',
        '||A1-1|Plant',
        '',
        'Permit|351|A2-1|State code',
        '||A2-1|Permit number, if it',
        '|||has one already',
        '',
        'Action|352|A3-1|State code'
      ]
    ),
    [
      'Application|350|A1-1,2,3|State code',
      '||A1-1,2,3|County code',
      '||A1-1|Plant',
      'Permit|351|A2-1|State code',
      '||A2-1|Permit number, if it has one already',
      'Action|352|A3-1|State code'
    ]
  ]
]

for (const [about, placed, rows] of PAGES)
  test(about, async () => {
    const [source] = await sourcesOf([placed])
    assert.deepEqual(
      pageRows(source!).map(row => row.join('|')),
      rows
    )
  })
