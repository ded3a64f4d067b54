// Jobs that recognise text at the same time, with workers that read when the test says so.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { startPage } from '../../../tests/page'
import { cancelled } from '../../core/errors'
import type { OcrResult } from './ocr-result'
import { endSpareReaders, recognize } from './recognize'
import type { OcrReply, OcrRequest } from './worker'

const host = startPage()
host.bridge.exists = async () => true
host.bridge.stopRequest = async () => {}

/**
 * In the order they were started. Ended ones stay in the list, so a later test counts from the
 * length it finds.
 */
const workers: FakeWorker[] = []

class FakeWorker {
  onmessage?: (event: { data: OcrReply }) => void
  /**
   * The languages come first, so a length of 2 means that the first picture has arrived.
   */
  asked: OcrRequest[] = []
  ended = false
  constructor() {
    workers.push(this)
  }
  postMessage(request: OcrRequest) {
    this.asked.push(request)
  }
  terminate() {
    this.ended = true
  }
  reply(text: string) {
    this.onmessage?.({ data: { result: { text } as OcrResult } })
  }
}
Object.assign(globalThis, { Worker: FakeWorker })

/**
 * Tries again after each turn of the event loop, so that pending promises can move on in between,
 * until `find` gives something truthy.
 */
async function until<Found>(find: () => Found): Promise<Exclude<Found, false | undefined>> {
  for (;;) {
    const found = find()
    if (found) return found as Exclude<Found, false | undefined>
    await new Promise(resolve => setImmediate(resolve))
  }
}

test('jobs wait for each other, whatever their languages, and one that is cancelled ends alone', async () => {
  // One array can serve all the jobs because FakeWorker ignores the transfer list. A real worker
  // would take its buffer away with the first picture.
  const png = new Uint8Array()
  const control = new AbortController()
  const first = recognize(png, ['eng'])
  const second = recognize(png, ['eng'], { signal: control.signal })
  const third = recognize(png, ['fra'])
  await until(() => workers[0]?.asked.length === 2)
  // The second job still waits for its turn, so it only leaves the queue, and the worker reading
  // the first one goes on.
  control.abort(cancelled())
  await assert.rejects(second, { quiet: true })
  assert.deepEqual([workers.length, workers[0]!.ended], [1, false])

  workers[0]!.reply('one')
  assert.equal((await first).text, 'one')
  // The end of the first job lets the third begin. It needs French, so the idle English worker is
  // ended.
  await until(() => workers[1]?.asked.length === 2)
  assert.equal(workers[0]!.ended, true)
  workers[1]!.reply('three')
  assert.equal((await third).text, 'three')
})

test('with cores to spare, pictures are read side by side, and one worker stays', async () => {
  const before = workers.length
  // Gives two readers: the least of 4, half of 4 cores and half of 8 GiB. The number is worked out
  // anew at each call.
  Object.assign(navigator, { hardwareConcurrency: 4, deviceMemory: 8 })
  const png = new Uint8Array()
  const texts = ['one', 'two', 'three'].map(async () => (await recognize(png, ['eng'])).text)
  const [first, second] = await until(() => {
    const own = workers.slice(before)
    return own.length === 2 && own.every(({ asked }) => asked.length === 2) && own
  })
  // Only the second worker is free now, so the third picture must go to it and not to a new one.
  second.reply('two')
  await until(() => second.asked.length === 3)
  first.reply('one')
  second.reply('three')
  assert.deepEqual(await Promise.all(texts), ['one', 'two', 'three'])
  // Both are idle by now, and the one started first is kept.
  endSpareReaders()
  assert.deepEqual([first.ended, second.ended, workers.length], [false, true, before + 2])
})
