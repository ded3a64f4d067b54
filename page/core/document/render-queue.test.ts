/*
 * Checks the order in which the queue starts its jobs, and when it holds them back. Jobs only note
 * their names, and time is simulated where it matters, so no test depends on how fast the machine
 * is.
 */
import assert from 'node:assert/strict'
import { mock, test } from 'node:test'
import { RenderQueue } from './render-queue'

test('the queue draws the nearest pages first, each once', async () => {
  const queue = new RenderQueue(1)
  const drawn: string[] = []
  const add = (key: string, prio: number, name = key) =>
    queue.add({ key, prio, run: async () => drawn.push(name) })
  // Starts at once despite its high number, as nothing else is running yet.
  add('now', 9)
  add('far', 5)
  add('a', 1)
  add('b', 1)
  // The key is queued already: its priority drops from 5 to 0, but the first job's `run` stays.
  add('far', 0, 'not this one')
  add('gone', 3)
  queue.cancel(key => key === 'gone')
  await new Promise(setImmediate)
  assert.deepEqual(drawn, ['now', 'far', 'a', 'b'])
})

test('pictures let a quick change go first, and go on during a long one', async t => {
  mock.timers.enable({ apis: ['setTimeout'] })
  t.after(() => mock.timers.reset())
  const queue = new RenderQueue()
  const drawn: string[] = []
  const add = (key: string) => queue.add({ key, prio: 1, run: async () => drawn.push(key) })
  const release = queue.hold()
  add('a')
  assert.deepEqual(drawn, [])
  release()
  assert.deepEqual(drawn, ['a'])
  await new Promise(setImmediate)
  // Never released by hand, so only the 500 ms limit lets "b" through.
  queue.hold()
  add('b')
  mock.timers.tick(500)
  assert.deepEqual(drawn, ['a', 'b'])
})

test('after a slow picture the next is not asked for before it has come', async t => {
  let now = 0
  t.mock.method(performance, 'now', () => now)
  const queue = new RenderQueue(2)
  const begun: string[] = []
  const ends = new Map<string, () => void>()
  const add = (key: string) =>
    queue.add({
      key,
      prio: 1,
      run: () => {
        begun.push(key)
        return new Promise<void>(end => ends.set(key, end))
      }
    })
  const end = async (key: string) => {
    ends.get(key)!()
    await new Promise(setImmediate)
  }
  for (const key of ['a', 'b', 'c', 'd']) add(key)
  assert.deepEqual(begun, ['a'])
  // 60 ms is above the limit of 50, so "b" goes alone; it then takes no time, and "c" and "d"
  // start together.
  now += 60
  await end('a')
  assert.deepEqual(begun, ['a', 'b'])
  await end('b')
  assert.deepEqual(begun, ['a', 'b', 'c', 'd'])
})
