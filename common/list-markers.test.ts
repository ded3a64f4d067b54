import assert from 'node:assert/strict'
import { test } from 'node:test'
import { leaderOf } from './leaders'
import { countsOn, isMarker, listMarkerOf, markerOf } from './list-markers'

const BEGINNINGS: [text: string, marker: string | undefined, list: boolean][] = [
  ['• Apples', '•', true],
  ['12. Apples', '12.', true],
  ['A. Smith', 'A.', false],
  ['12. März 2026', '12.', false],
  ['(xviii) the owner', '(xviii)', false],
  ['ill. Later', undefined, false],
  ['2.1 million', undefined, false],
  ['-5 degrees', undefined, false],
  ['3)', '3)', false]
]

for (const [text, marker, isList] of BEGINNINGS)
  test(`"${text}" ${marker ? `begins with the marker "${marker}"` : 'has no marker'}`, () => {
    assert.equal(markerOf(text)?.text, marker)
    assert.equal(!!listMarkerOf(text), isList)
  })

test('a text that stands apart may be a marker that others take for a figure or a sign', () => {
  const texts = ['2.1', '➔', 'XIV.', '12', 'of', 'mix.']
  assert.deepEqual(texts.filter(isMarker), ['2.1', '➔', 'XIV.'])
})

test('letters and Roman numerals count on', () => {
  const pairs = [
    'a) one|b) two',
    'iii. one|iv. two',
    '(h) one|(i) two',
    'a. one|c. two',
    'a. one|be two'
  ]
  const next = pairs.filter(pair => countsOn(...(pair.split('|') as [string, string])))
  assert.deepEqual(next, pairs.slice(0, 3))
})

const LEADERS: [text: string, target: string | undefined, isToPage?: boolean][] = [
  ['Introduction . . . . . . 12', '12', true],
  ['recursion..........12, 140–142', '12, 140–142', true],
  ['Preface ······ xiv', 'xiv', true],
  ['Apples ......... $1.20', '$1.20', false],
  ['Tables ........ A-3', 'A-3', true],
  ['Soup .......... 4.50 €', '4.50 €', false],
  ['Dorn, Uwe .......... 611 C2.08', '611 C2.08', false],
  ['Name ..........', '', false],
  ['And so on... 12', undefined],
  ['He ........ went home after that', undefined]
]

for (const [text, target, isToPage] of LEADERS)
  test(`"${text}" ${target === undefined ? 'has no leader' : `leads to "${target}"`}`, () => {
    const leader = leaderOf(text)
    assert.equal(leader?.target, target)
    assert.equal(leader?.isToPage, isToPage)
  })
