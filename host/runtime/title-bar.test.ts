import assert from 'node:assert/strict'
import { test } from 'node:test'
import { fold } from './title-bar'

// Two changes of a database as the browser writes them: "app" becomes "old", then "new".
const LOG = Buffer.from(
  '8cd0ef191500010500000000000000010000000103617070036f6c64' +
    '25235dc01c000106000000000000000200000000056f746865720103617070036e6577',
  'hex'
)

test('the newest facts about the app are written again, with a folded title bar', () => {
  const addition = '8f1b81821800010800000000000000010000000103617070066e6577900201'
  assert.equal(fold(LOG, 'app')?.toString('hex'), addition)
})

test('nothing is written about an app that the database has removed or never known', () => {
  assert.equal(fold(LOG, 'other'), null)
  assert.equal(fold(LOG, 'none'), null)
})

test('records are split where the blocks of the log end', () => {
  let log = LOG
  for (let times = 0; times < 300; times++) log = Buffer.concat([log, fold(log, 'app') ?? LOG])
  assert.ok(log.length > 4 * 32_768)
  // Each time has added 3 bytes to the facts.
  const facts = `new${'\x90\x02\x01'.repeat(301)}`
  assert.ok(fold(log, 'app')?.toString('latin1').endsWith(facts))
})
