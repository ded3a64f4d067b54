// What the ribbon shows, folds and gives keys to, apart from drawing it.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { startPage } from '../../../tests/page'
import '../features'
import { CMDS } from '../../core/commands'
import { assignKeys, KEY_LETTERS, KEY_PAIRS } from './key-tips'
import { foldGroups } from './ribbon-folding'
import { FULL_RIBBON, type RibbonItem, SIMPLE_RIBBON } from './ribbon-layout'

startPage()

test('every button of the ribbon stands for a command', () => {
  // An item is a command's id, a column of items, an object with an id of its own, or a menu with
  // a list of ids. A '-' in such a list is no command and is left out.
  const idsOf = (item: RibbonItem | RibbonItem[]): string[] => {
    if (typeof item === 'string') return [item]
    if (Array.isArray(item)) return item.flatMap(idsOf)
    return 'id' in item ? [item.id] : item.ids.filter(id => id !== '-')
  }
  const groups = [FULL_RIBBON, SIMPLE_RIBBON].flatMap(layout => Object.values(layout).flat())
  const ids = groups.flatMap(({ items }) => items.flatMap(idsOf))
  // Comparing the unknown ids with an empty list makes a failure name them.
  assert.deepEqual(
    ids.filter(id => !CMDS.has(id)),
    []
  )
})

// Folded, "Zoom" takes 66 pixels and "Sign & protect" 112.4.
const FOLDS: [why: string, widths: number[], room: number, folded: number[]][] = [
  ['everything fits', [200, 300, 200], 700, []],
  ['the last group is enough', [200, 300, 200], 620, [2]],
  ['one more, and the last fits again', [200, 300, 200], 600, [1]],
  ['the first group stays open as long as it can', [900, 300, 200], 1079, [1, 2]],
  ['the first one folds last, and makes room for others', [900, 300, 200], 500, [0, 2]]
]
// With 620 pixels, folding the last group gives 200 + 300 + 112.4 = 612.4, which fits. With 600 it
// doesn't, so the middle one folds too; then 200 + 66 + 200 = 466 leaves room to open the last
// again. With 1079, 900 + 66 + 112.4 = 1078.4 just fits.
for (const [why, widths, room, folded] of FOLDS)
  test(`groups fold: ${why}`, () => {
    const labels = ['Tools', 'Zoom', 'Sign & protect']
    const groups = widths.map((width, at) => ({ label: labels[at]!, width }))
    assert.deepEqual([...foldGroups(groups, room)].sort(), folded)
  })

const names = (count: number) => Array.from({ length: count }, (_, at) => `button ${at}`)

test('few buttons get one letter each, many get two', () => {
  // The 29th button moves all of them to pairs, not just itself.
  assert.deepEqual(assignKeys(names(28), new Map()), KEY_LETTERS)
  assert.deepEqual(assignKeys(names(29), new Map()), KEY_PAIRS.slice(0, 29))
  assert.equal(assignKeys(names(362), new Map()).at(-1), '?')
})

test('a button keeps its key when others come and go', () => {
  const before = new Map([
    ['copy', 'A'],
    ['find', 'B'],
    ['hand', 'C']
  ])
  // "hand" and "copy" keep C and A. "paste" gets B, free since "find" left, and the second "copy"
  // can't share A, so it takes the next free letter, D.
  assert.deepEqual(assignKeys(['paste', 'hand', 'copy', 'copy'], before), ['B', 'C', 'A', 'D'])
})
