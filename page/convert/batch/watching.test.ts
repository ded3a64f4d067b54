// The watched folder, with a clock that the tests turn.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { makePdf } from '../../../tests/pdf'
import { app } from '../../core/app'
import { Doc } from '../../core/document/doc'
import { factsOf, knownFiles } from '../../core/files/file-facts'
import { host, lastNotice } from '../../protect/testing'
import { startWatching, stopWatching, watchResults, watchState } from './watching'

const pdf = await makePdf([{ text: ['One'] }, { text: ['Two'] }])
const BATES = { name: 'Numbers', steps: [{ action: 'bates', o: {} }], pattern: '{name}-done' }

let now = 0
let nextLook: { look: () => void; delayMs: number } | undefined
Date.now = () => now
const { setTimeout } = globalThis
const fakeTimeout = (look: () => void, delayMs: number) => {
  if (![1500, 2000, 4000].includes(delayMs)) return setTimeout(look, delayMs)
  nextLook = { look, delayMs }
  return 0
}
globalThis.setTimeout = fakeTimeout as typeof setTimeout

/** Lets the time pass until the next look into the folder, and that to its end. */
async function look(): Promise<void> {
  const { look, delayMs } = nextLook!
  nextLook = undefined
  now += delayMs
  look()
  while (!nextLook) await new Promise(resolve => setImmediate(resolve))
}

function put(name: string, bytes: Uint8Array): void {
  host.files.set(`/in/${name}`, bytes)
  times.set(`/in/${name}`, now)
}
const looks = async (count: number) => {
  for (let i = 0; i < count; i++) await look()
}
const names = () => [...host.files.keys()].map(path => path.slice(4))

/** Files have the time at which they were last put. */
const times = new Map<string, number>()
host.bridge.stat = async path => {
  const bytes = host.files.get(path)
  return bytes ? { size: bytes.length, mtimeMs: times.get(path) ?? 0, dir: false } : null
}
const folders: Record<string, string> = { '/link': '/in' }
host.bridge.isSameFile = async (one, other) => (folders[one] ?? one) === (folders[other] ?? other)

test('a file that arrives slowly is handled once, when it is whole, and its result never', async () => {
  host.files.clear()
  put('old.pdf', pdf)
  await startWatching('/in', BATES, '/in')
  assert.deepEqual(watchState(), { folder: '/in', recipe: 'Numbers', outDir: '/in' })
  for (const share of [0.2, 0.5, 0.5, 0.5]) {
    put('new.pdf', pdf.subarray(0, share * pdf.length))
    await look()
  }
  assert.deepEqual(names(), ['old.pdf', 'new.pdf'])
  put('new.pdf', pdf)
  for (let i = 0; i < 5; i++) await look()
  assert.deepEqual(names(), ['old.pdf', 'new.pdf', 'new-done.pdf'])
  assert.equal(lastNotice(), 'Watched folder: new.pdf done (Numbers).')

  put('next.pdf', pdf)
  for (let i = 0; i < 2; i++) await look()
  const doc = new Doc()
  await doc.open(host.files.get('/in/next-done.pdf')!)
  assert.match((await doc.text(0)).chars.join(''), /ABC000003/)
  stopWatching()
  assert.equal(watchState(), null)
})

test('a file that stays incomplete is tried in the end, and a failure is told', async () => {
  host.files.clear()
  await startWatching('/in', BATES, '/out')
  put('half.pdf', new Uint8Array(100))
  app.toasts = []
  for (let i = 0; i < 25 && !app.toasts.length; i++) await look()
  assert.match(lastNotice()!, /^Watched folder: half\.pdf failed: .*damaged/)
  assert.deepEqual(
    watchResults().map(({ file, ok }) => [file, ok]),
    [['half.pdf', false]]
  )
  stopWatching()
})

test('results in the watched folder are no new files, by whatever path it was chosen', async () => {
  host.files.clear()
  await startWatching('/in', BATES, '/link')
  for (const name of ['a.pdf', 'old (backup).pdf', '.a.pdf']) put(name, pdf)
  await looks(8)
  for (const name of ['old (backup).pdf', '.a.pdf']) host.files.delete(`/in/${name}`)
  assert.deepEqual(names(), ['a.pdf', 'a-done.pdf'])

  const renamed = host.files.get('/in/a-done.pdf')!
  host.files.delete('/in/a-done.pdf')
  host.files.set('/in/final.pdf', renamed)
  await looks(4)
  assert.deepEqual(names(), ['a.pdf', 'final.pdf'])
  stopWatching()
})

test('a newer version of a file is handled too, but not one that was only away', async () => {
  host.files.clear()
  put('old.pdf', pdf)
  await startWatching('/in', BATES, '/out')
  put('a.pdf', pdf)
  await looks(4)
  const before = new Map(host.files)
  for (const path of ['/in/a.pdf', '/in/old.pdf']) host.files.delete(path)
  await looks(2)
  for (const [path, bytes] of before) host.files.set(path, bytes)
  await looks(4)
  const results = () => names().filter(name => name.includes('done'))
  assert.deepEqual(results(), ['/a-done.pdf'])
  put('a.pdf', pdf)
  await looks(4)
  assert.deepEqual(results(), ['/a-done.pdf', '/a-done (2).pdf'])

  // Saved in this window.
  const doc = new Doc()
  doc.path = '/in/a.pdf'
  app.docs.push(doc)
  put('a.pdf', pdf)
  knownFiles.set(doc, await factsOf(doc.path))
  await looks(4)
  assert.equal(results().length, 2)
  app.docs.pop()
  stopWatching()
})

test('a folder is watched by one window, and can be watched again after that', async () => {
  host.locks.add('watched folder /in')
  await assert.rejects(startWatching('/link', BATES, '/out'), /Another window watches link already/)
  host.locks.clear()
  await startWatching('/in', BATES, '/out')
  await startWatching('/in', BATES, '/out')
  stopWatching()
  assert.equal(watchState(), null)
})
