/*
 * Drives an `Engine` against a worker that runs in process, to check how answers are matched, how
 * stuck or aborted work ends, and how spare-time work steps aside. Requests travel from
 * `engine.call` into `worker.requests`, where the test answers or fails them by id. `engine`,
 * `worker` and `stops` are renewed before each test, while the operation facts live in the
 * client's module and are shared by its engines. Tests of time limits tick a mocked `setInterval`,
 * which has to be in place before the request that starts the watch.
 */
import assert from 'node:assert/strict'
import { beforeEach, mock, test } from 'node:test'
import type { EngineRequest } from '../../../engine/types'
import { Engine, type EngineError, type EngineWorker, withEngine } from './engine-client'

/**
 * "endsSoon" gives an operation the short limit and a place in `refused`. "draws" makes both
 * drawing operations share one key, such as "draw 3", and "early" lets one go ahead while a file
 * still arrives. Operations without a row here get 300 seconds.
 */
const FACTS = {
  bitmap: ['endsSoon', 'draws'],
  encodePage: ['endsSoon', 'draws'],
  pageText: ['endsSoon', 'early']
}

/** Keeps the requests until the test answers them. */
class Worker implements EngineWorker {
  onmessage: EngineWorker['onmessage'] = null
  onerror: EngineWorker['onerror'] = null
  requests: EngineRequest[] = []
  ended = false
  postMessage(request: EngineRequest): void {
    if (request.op === 'init') this.answer(request.id, FACTS)
    else this.requests.push(request)
  }
  terminate(): void {
    this.ended = true
  }
  answer(id: number, r: unknown): void {
    // The client posts a request before it enters it in `pending`, so an answer to "init" from
    // within `postMessage` would find nobody waiting and `ready` would never resolve.
    queueMicrotask(() => this.onmessage?.({ data: { id, ok: true, r } }))
  }
  fail(id: number, error: string): void {
    this.onmessage?.({ data: { id, ok: false, error } })
  }
}

const EMPTY_WASM = new Uint8Array([0, 0x61, 0x73, 0x6d, 1, 0, 0, 0])

let worker: Worker
Engine.loadModule = async () => new WebAssembly.Module(EMPTY_WASM)
// `worker` is the one started last: a test that makes a second engine loses its hold on the first
// one's worker.
Engine.startWorker = () => {
  worker = new Worker()
  return worker
}

let engine: Engine
let stops: string[]
beforeEach(async () => {
  stops = []
  engine = new Engine()
  engine.onCrash = reason => stops.push(reason)
  // Until "init" is answered the facts may be empty, and page work would have neither its short
  // limit nor its key.
  await engine.ready
})

const failure = (request: Promise<unknown>) =>
  request.then(
    () => assert.fail('should have failed'),
    ({ message, code }: EngineError) => ({ message, code })
  )

test('answers find their requests in any order', async () => {
  const answers = Promise.all([engine.call('info', 'a'), engine.call('info', 'b')])
  const [a, b] = worker.requests
  worker.answer(b!.id, 'second')
  worker.answer(a!.id, 'first')
  assert.deepEqual(await answers, ['first', 'second'])
})

test('an abort fails everything in flight and is told once', async () => {
  const first = failure(engine.call('info', 'a'))
  const second = failure(engine.call('info', 'b'))
  const text = 'RuntimeError: memory access out of bounds'
  worker.fail(worker.requests[0]!.id, text)
  // The first failure has already emptied `pending`, so this one finds no request and `onCrash`
  // isn't called again.
  worker.fail(worker.requests[1]!.id, text)
  assert.deepEqual(await first, { message: text, code: undefined })
  assert.equal((await second).code, 'crash')
  assert.deepEqual(stops, [text])
  assert.match((await failure(engine.call('info', 'a'))).message, /Close it and open it again/)
})

test('an ended engine closes its requests without a word', async () => {
  const request = failure(engine.call('info', 'a'))
  engine.terminate()
  assert.deepEqual(await request, { message: 'Closed', code: 'closed' })
  assert.ok(worker.ended)
  assert.deepEqual(stops, [])
})

test('progress reaches its request only', async () => {
  const seen: number[][] = []
  const request = engine.withProgress('info', (...report) => seen.push(report), 'a')
  const { id, args } = worker.requests[0]!
  // With "init" as 1, `seq` gives 2 to the progress id, 1000002, and 3 to the request.
  const progress = args!.at(-1) as number
  assert.ok(progress > 1_000_000)
  worker.onmessage?.({ data: { progress, done: 1, total: 2 } })
  worker.answer(id, null)
  await request
  worker.onmessage?.({ data: { progress, done: 2, total: 2 } })
  assert.deepEqual(seen, [[1, 2]])
})

test('a borrowed engine ends with its job, also with a failed one', async () => {
  const job = withEngine(async () => {
    throw new Error('no')
  })
  await assert.rejects(job, /no/)
  assert.ok(worker.ended)
})

test('an endless page is given up after 20 seconds of work, and not asked for again', async t => {
  mock.timers.enable({ apis: ['setInterval'] })
  t.after(() => mock.timers.reset())
  const page = failure(engine.call('bitmap', 'a', 3, { scale: 1 }))
  const behind = failure(engine.call('bitmap', 'a', 4, { scale: 1 }))
  // The first tick only notes which request is oldest, so 20 ticks count 19 silent seconds and the
  // next one reaches the limit of 20.
  for (let second = 0; second < 20; second++) mock.timers.tick(1000)
  assert.equal(engine.dead, false)
  mock.timers.tick(1000)
  assert.equal((await page).code, 'crash')
  assert.equal((await behind).code, 'crash')
  assert.ok(worker.ended)

  const next = new Engine()
  // Only page 3, the oldest request, is listed. Page 4 failed with it but may be tried again.
  next.refused = engine.refused
  assert.equal(
    (await failure(next.call('encodePage', 'a', 3, { scale: 1 }, 'png'))).code,
    'refused'
  )
  const drawn = next.call('bitmap', 'a', 4, { scale: 1 })
  worker.answer(worker.requests[0]!.id, 'drawn')
  assert.equal(await drawn, 'drawn')
})

test('what is unsaved is worth a longer wait than a page', t => {
  mock.timers.enable({ apis: ['setInterval'] })
  t.after(() => mock.timers.reset())
  engine.hasUnsaved = () => true
  failure(engine.call('bitmap', 'a', 3, { scale: 1 }))
  for (let second = 0; second < 60; second++) mock.timers.tick(1000)
  assert.equal(engine.dead, false)
  // The limit is read anew at each tick: 60 silent seconds are below 300 but far above 20.
  engine.hasUnsaved = () => false
  mock.timers.tick(1000)
  assert.deepEqual([engine.dead, engine.refused.get('draw 3')], [true, 'slow'])
})

test('a page whose file stopped arriving is drawn once it is there', async () => {
  engine.completeFile('a')
  const page = failure(engine.call('pageText', 'a', 3))
  worker.fail(worker.requests[0]!.id, 'unreachable')
  assert.equal((await page).message, 'unreachable')
  // While `arrival` is set, an abort ends the engine without blaming the page.
  assert.deepEqual([engine.dead, engine.refused.size], [true, 0])
})

test('a page that was drawn before may take longer on a busy computer', async t => {
  const first = engine.call('bitmap', 'a', 3, { scale: 1 })
  worker.answer(worker.requests[0]!.id, 'drawn')
  // The answer empties `pending`, which stops the real interval, so the next request starts a
  // mocked one.
  await first
  mock.timers.enable({ apis: ['setInterval'] })
  t.after(() => mock.timers.reset())
  const again = engine.call('encodePage', 'a', 3, { scale: 2 }, 'png')
  for (let second = 0; second < 100; second++) mock.timers.tick(1000)
  worker.answer(worker.requests[1]!.id, 'drawn again')
  assert.equal(await again, 'drawn again')
})

test('a change may take its time, but not for ever', () => {
  mock.timers.enable({ apis: ['setInterval'] })
  engine.call('save', 'a').catch(() => {})
  for (let second = 0; second < 300; second++) mock.timers.tick(1000)
  assert.equal(engine.dead, false)
  mock.timers.tick(1000)
  mock.timers.reset()
  assert.equal(engine.dead, true)
  engine.terminate()
})

test('work that says how far it is may go on', t => {
  mock.timers.enable({ apis: ['setInterval'] })
  t.after(() => mock.timers.reset())
  engine.withProgress('redact', () => {}, 'a', [0]).catch(() => {})
  const progress = worker.requests[0]!.args!.at(-1) as number
  for (let second = 0; second < 1000; second++) {
    mock.timers.tick(1000)
    // Reports come at 0, 200, 400, 600 and 800, so the silence stays below 300 though the work
    // lasts 1000 seconds.
    if (second % 200 === 0) worker.onmessage?.({ data: { progress, done: second, total: 1000 } })
  }
  assert.equal(engine.dead, false)
  engine.terminate()
})

test('work that can wait lets a search go first', async () => {
  let parts = 3
  const done = engine.inSpareTime(async () => {
    await engine.call('checkNextObjects', 'a')
    return --parts > 0
  })
  const ops: string[] = []
  const take = async () => {
    // The first check is sent only after a real rest of 100 ms or more, so this polls for it.
    while (!worker.requests.length) await new Promise(setImmediate)
    const { id, op } = worker.requests.shift()!
    ops.push(op)
    return () => worker.answer(id, true)
  }
  const search = async (page: number) => {
    const found = engine.call('search', 'a', page, 'word')
    ;(await take())()
    await found
  }
  await search(0)
  const answerCheck = await take()
  // Asked while the check is unanswered, this raises `seq` beyond the one request that
  // `inSpareTime` expects, which makes it rest again.
  const next = search(1)
  answerCheck()
  await next
  for (const page of [2, 3]) await search(page)
  // No rest lies between these two, as nothing else was asked after the first.
  for (let left = 2; left; left--) (await take())()
  await done
  const check = 'checkNextObjects'
  assert.deepEqual(ops, ['search', check, 'search', 'search', 'search', check, check])
})
