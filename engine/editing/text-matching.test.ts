import assert from 'node:assert/strict'
import { test } from 'node:test'
import { matchText } from './text-matching'

/** The parts of the new text that weren't in the old one. */
const CASES: [before: string, after: string, added: string][] = [
  ['one two three', 'one two and three', 'and '],
  // How a stretch without spaces divides into words depends on all of it.
  ['และต้องชำระในวันที่หนึ่งของทุกเดือน', 'และต้องชำระจริงๆในวันที่หนึ่งของทุกเดือน', 'จริงๆ'],
  // Letters that join change with their neighbours.
  ['كتاب جديد', 'كتابي جديد', 'كتابي'],
  ['ค่าเช่ารายเดือน', 'ค่าห้องรายเดือน', 'ห้อง']
]

for (const [before, after, added] of CASES)
  test(`only "${added}" is new in "${after}"`, () => {
    const { from, words } = matchText(before, after)
    assert.equal(words.map(({ text }) => text).join(''), after)
    assert.equal(Array.from(from, (at, i) => (at < 0 ? after[i] : '')).join(''), added)
  })
