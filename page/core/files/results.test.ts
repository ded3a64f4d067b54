/*
 * Checks that names from outside come out as one harmless file name, and that writing under a
 * taken name adds a number and leaves the earlier files as they were.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { startPage } from '../../../tests/page'
import { safeName, writeNew } from './results'

const host = startPage()

/**
 * In the last pair "я" takes two bytes: 200 less 4 for ".txt" leaves 196, so 98 letters.
 */
const NAMES: [string, string][] = [
  ['Отчёт 2.pdf', 'Отчёт 2.pdf'],
  ['../../.bashrc', '_.._.bashrc'],
  ['C:\\Windows\\x.dll', 'C__Windows_x.dll'],
  ['x.exe. ', 'x.exe'],
  ['invoice\u202efdp.exe', 'invoicefdp.exe'],
  ['CON.txt', '_CON.txt'],
  ['..', 'file'],
  [`${'я'.repeat(300)}.txt`, `${'я'.repeat(98)}.txt`]
]
for (const [name, safe] of NAMES)
  test(`the name ${JSON.stringify(name.slice(0, 20))}`, () => assert.equal(safeName(name), safe))

test('a result never replaces a file', async () => {
  for (const text of ['one', 'two', 'three']) await writeNew('/out', 'a.txt', text)
  assert.deepEqual(
    [...host.files].map(([path, bytes]) => `${path}: ${new TextDecoder().decode(bytes)}`),
    ['/out/a.txt: one', '/out/a (2).txt: two', '/out/a (3).txt: three']
  )
})
