/*
 * Runs joinTexts on lists of children and then checks the same array, since the function changes
 * its argument and returns nothing. The test's name shows the list as it was before joining.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { joinTexts } from './whole-texts'

const icon = { type: 'svg' }
const CASES: [children: unknown[], joined: unknown[]][] = [
  [
    ['Page ', 3, ' of ', 10],
    ['Page 3 of 10', null, null, null]
  ],
  [
    ['Done', false, ', 2 failed', icon, ' ', 0],
    ['Done, 2 failed', false, null, icon, ' 0', null]
  ],
  [
    [icon, 'Fill'],
    [icon, 'Fill']
  ],
  [
    [null, 'a', ['b'], 'c'],
    [null, 'a', ['b'], 'c']
  ]
]
for (const [children, joined] of CASES)
  test(`${JSON.stringify(children)} has whole texts`, () => {
    joinTexts(children)
    assert.deepEqual(children, joined)
  })
