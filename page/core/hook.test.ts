/*
 * Checks that a hook passes its call to whatever answers it and fails by name before that, and
 * that a signal calls its listeners in turn.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { hook, signal } from './hook'

test('a hook that nothing answers says which one it is', () => {
  const double = hook<(n: number) => number>('double')
  assert.throws(() => double(2), /"double"/)
  double.answer(n => 2 * n)
  assert.equal(double(2), 4)
})

test('a signal reaches its listeners in order, until they stop listening', () => {
  const heard: string[] = []
  const said = signal<[word: string]>()
  const stop = said.listen(word => heard.push(`first ${word}`))
  said.listen(word => heard.push(`second ${word}`))
  said('one')
  // Ends only the first listener; the second still hears "two".
  stop()
  said('two')
  assert.deepEqual(heard, ['first one', 'second one', 'second two'])
})
