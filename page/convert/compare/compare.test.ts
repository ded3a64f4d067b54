import assert from 'node:assert/strict'
import { test } from 'node:test'
import { diff } from '../../../common/diff'
import { compareWords } from './word-diff'

const EDITS: [string, string, string[]][] = [
  ['', '', []],
  ['abc', 'abc', []],
  ['abc', 'axc', ['replace,1,2,1,2']],
  ['ab', 'abcd', ['insert,2,2,2,4']],
  ['abcd', 'xbyzd', ['replace,0,1,0,1', 'replace,2,3,2,4']],
  ['abcd', 'bcde', ['delete,0,1,0,0', 'insert,4,4,3,4']]
]

for (const [a, b, edits] of EDITS)
  test(`"${a}" to "${b}"`, () => assert.deepEqual(diff([...a], [...b])?.map(String), edits))

test('the script is the shortest, and is refused beyond the limit', () => {
  const [a, b] = [[...'abcabba'], [...'cbabac']]
  assert.equal(diff(a, b, 4), null)
  const changed = [...a]
  for (const [, a0, a1, b0, b1] of diff(a, b, 5)!.reverse())
    changed.splice(a0, a1 - a0, ...b.slice(b0, b1))
  assert.deepEqual(changed, b)
})

test('documents that differ too much are compared page by page', () => {
  const words = (page: number, stem: string, length: number) =>
    Array.from({ length }, (_, i) => ({ w: stem + i, page, rects: [] }))
  const older = [...words(0, 'a', 1100), ...words(1, 'b', 1100)]
  const newer = [...words(0, 'c', 1100), ...words(1, 'd', 1100), ...words(3, 'e', 2)]
  assert.deepEqual(
    compareWords(older, newer).map(it => [it.kind, it.oldPage, it.newPage, it.newWords.length]),
    [
      ['replace', 0, 0, 1100],
      ['replace', 1, 1, 1100],
      ['insert', 1, 3, 2]
    ]
  )
})
