/*
 * Checks which snapshots stay once the budget is exceeded.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { FileVersion } from './file-version'
import { originOf } from './origin'
import { Snapshots } from './snapshots'

test('old snapshots make room, but two always stay', () => {
  const left = (...sizes: number[]) => {
    const snapshots = new Snapshots()
    const added = [...sizes, 1].map(size => {
      const file = FileVersion.of(new Uint8Array(size))
      return snapshots.add({ file, password: '', origin: originOf(file) })
    })
    return added.filter(snap => snapshots.has(snap))
  }
  // At the fourth, the others take 750 MB of the 600 allowed; without 1 they take 500.
  assert.deepEqual(left(250e6, 250e6, 250e6), [2, 3, 4])
  // Here 900 MB remain, still too much, but two are never reduced.
  assert.deepEqual(left(900e6, 900e6), [2, 3])
})
