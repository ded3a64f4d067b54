import assert from 'node:assert/strict'
import { test } from 'node:test'
import { readWords } from './signed-words'

const VALUES: [text: string, isAmbiguous: boolean, named: number[]][] = [
  ['<</X 1 0 R/X 2 0 R>>', true, [1, 2]],
  ['<</X 1 0 R/X 1 0 R >>', false, [1]],
  ['<</X 1 0 R/#58[2 0 R]>>', true, [1, 2]],
  ['<</X/Y/Y/X/Z<</X 1>>/A[/X/X]>>', false, []],
  ['<</A<</X]/X 1 0 R/X 2 0 R>>>>', true, [1, 2]],
  ['[1 0 R 2 %\n0 R (3 0 R)] endobj 4 0 R', false, [1, 2]],
  ['[1 0R]', true, [Number.NaN]],
  ['[1 )0 R]', true, [Number.NaN]],
  ['[4294967297 0 R]', true, [4294967297]],
  ['<<endobj/X 1 0 R>>', true, []]
]

for (const [text, isAmbiguous, named] of VALUES)
  test(`what ${JSON.stringify(text)} says`, () =>
    assert.deepEqual(readWords(text), { isAmbiguous, named: new Set(named) }))
