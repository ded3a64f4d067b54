// The watched folder, with a clock that the tests turn.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { makePdf } from '../../../tests/pdf'
import { app } from '../../core/app'
import { Doc } from '../../core/document/doc'
import { host, lastNotice } from '../../protect/testing'
import { startWatching, stopWatching, watchState } from './watching'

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

const put = (name: string, bytes: Uint8Array) => host.files.set(`/in/${name}`, bytes)
const names = () => [...host.files.keys()].map(path => path.slice(4))

host.bridge.findFiles = async folder =>
  [...host.files.keys()].filter(path => path.startsWith(`${folder}/`) && path.endsWith('.pdf'))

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
  stopWatching()
})
