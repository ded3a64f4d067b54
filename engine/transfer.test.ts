/*
 * Runs `collectTransferables` over a table of results and checks how many items each one would
 * move.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { collectTransferables } from './transfer'

const whole = new Uint8Array(4)
/**
 * Covers 4 of its buffer's 8 bytes.
 */
const part = new Uint8Array(new ArrayBuffer(8), 0, 4)
/**
 * The buffer is at index 2000, just past the last item looked at.
 */
const late = Array(2001).fill(0).with(2000, whole)

const RESULTS: [string, unknown, number][] = [
  ['nothing', undefined, 0],
  ['a buffer', whole.buffer, 1],
  ['the same buffer twice', { a: whole, b: [whole.buffer] }, 1],
  ['a window on a buffer', part, 0],
  ['three levels down', { a: { b: { c: whole } } }, 1],
  ['four levels down', { a: { b: { c: { d: whole } } } }, 0],
  ['behind 2,000 items', late, 0]
]
for (const [name, result, moved] of RESULTS)
  test(`${name}: ${moved} moved`, () => assert.equal(collectTransferables(result).length, moved))
