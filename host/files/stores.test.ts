import assert from 'node:assert/strict'
import { appendFileSync, existsSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { test } from 'node:test'
import { logHandlers, logLine } from '../log'
import type { FileBytes } from '../runtime/bytes'
import { testFolder } from '../testing'
import { userFolder, userPath } from '../this-run'
import { changeSettings, storeHandlers } from './stores'

const folder = testFolder()
const files = Array.from({ length: 62 }, (_, i) => join(folder, `${i}.pdf`))
for (const path of files) writeFileSync(path, '')
const names = async () =>
  (await storeHandlers.recent()).map(entry => Number.parseInt(entry.name, 10))

test('settings of several windows add up; a nested record is replaced whole', () => {
  changeSettings({ theme: 'light', tools: { ink: 1, text: 2 } })
  changeSettings({ theme: 'dark' })
  const merged = changeSettings({ tools: { ink: 3 } })
  assert.deepEqual(merged, { theme: 'dark', tools: { ink: 3 } })
  assert.deepEqual(storeHandlers.settings(), merged)
})

test('settings that an editor has saved with a byte-order mark are read', () => {
  for (const encoding of ['utf8', 'utf16le'] as const) {
    writeFileSync(userPath('settings.json'), '\ufeff{"author": "Zoë"}', encoding)
    assert.deepEqual(storeHandlers.settings(), { author: 'Zoë' })
  }
})

test('unreadable settings count as empty, and are kept', () => {
  const texts = ['{"theme": "da', 'null', '[]', '7']
  for (const text of texts) {
    writeFileSync(userPath('settings.json'), text)
    assert.deepEqual(storeHandlers.settings(), {})
    changeSettings({ theme: 'light' })
  }
  const kept = storeHandlers.unreadableStores()
  assert.deepEqual(
    kept.map(path => readFileSync(path, 'utf8')),
    texts
  )
  assert.deepEqual(storeHandlers.unreadableStores(), [])
})

test('an odd entry leaves the others in the recent list', async () => {
  const odd = [null, 7, {}, { path: 5 }, { path: files[0], name: {}, opened: 'x' }]
  writeFileSync(userPath('recent.json'), JSON.stringify(odd))
  const [entry, ...others] = await storeHandlers.recent()
  assert.deepEqual([entry.name, entry.opened, others], ['0.pdf', 0, []])
  rmSync(userPath('recent.json'))
})

test('recent files: newest first, facts kept, at most 60, gone ones hidden, pinned ones stay', async () => {
  for (const path of files.slice(0, 3)) storeHandlers.addRecent(path, { pages: 7 })
  storeHandlers.updateRecent(files[0], { pinned: true })
  storeHandlers.updateRecent(join(folder, 'unknown.pdf'), { pinned: true })
  storeHandlers.addRecent(files[0])
  const [first] = await storeHandlers.recent()
  assert.deepEqual([first.path, first.pages, first.pinned], [files[0], 7, true])
  assert.deepEqual(await names(), [0, 2, 1])

  rmSync(files[2])
  assert.deepEqual(await names(), [0, 1])
  writeFileSync(files[2], '')
  assert.deepEqual(await names(), [0, 2, 1])

  storeHandlers.removeRecent(files[1])
  storeHandlers.updateRecent(files[2], { pinned: true })
  for (const path of files.slice(3)) storeHandlers.addRecent(path)
  // 59 new ones leave room for one of the two old ones, pinned or not.
  assert.deepEqual((await names()).slice(-2), [3, 0])
  storeHandlers.clearRecent()
  assert.deepEqual(await names(), [0])
})

test('a long log keeps its last part from a whole line on, and takes entries of several lines', () => {
  const log = join(userFolder('logs'), 'vellumora.log')
  writeFileSync(log, `${'x'.repeat(99)}\n`.repeat(11_000))
  logLine('main', `one\r\ntwo\n${'y'.repeat(5000)}`)
  const text = readFileSync(log, 'utf8')
  const kept = text.slice(0, text.indexOf('2'))
  assert.equal(kept.length, 524_200)
  assert.match(text.slice(kept.length), /^\d{4}-\S+Z \[main\] one\n {4}two\n {4}y{3984}\n$/)
  appendFileSync(log, 'z'.repeat(60_000))
  assert.equal(logHandlers.logRead(), 'z'.repeat(60_000))
  logHandlers.logClear()
  assert.equal(logHandlers.logRead(), '')
})

test('a folder has one index, whatever the capitals of its path', async () => {
  await storeHandlers.folderIndex('write', 'C:\\Docs', Buffer.from('{}'))
  const { file, size } = (await storeHandlers.folderIndex('read', 'c:\\docs')) as FileBytes
  await file.close()
  assert.equal(size, 2)
  await storeHandlers.folderIndex('forget', 'c:\\docs')
  assert.equal(await storeHandlers.folderIndex('read', 'C:\\Docs'), null)
})

test('digital IDs stay in their folder, and nothing else is deleted there', () => {
  const path = storeHandlers.idsSave('../a?.PFX', Buffer.from('key'), { org: 'b' })
  assert.equal(basename(path), '.._a_.PFX')
  const listed = [{ name: '.._a_.PFX', path, meta: { org: 'b' } }]
  assert.deepEqual(storeHandlers.idsList(), listed)
  storeHandlers.idsDelete(files[0])
  storeHandlers.idsDelete(join(userFolder('digital-ids'), '..', 'settings.json'))
  assert.ok(existsSync(files[0]) && existsSync(userPath('settings.json')))
  storeHandlers.idsDelete(path)
  assert.deepEqual(storeHandlers.idsList(), [])
})

test('an ID never replaces another of its name, and only its owner can read it', () => {
  const save = (key: string, meta = {}) => storeHandlers.idsSave('李.pfx', Buffer.from(key), meta)
  const paths = [save('one', { name: '李' }), save('two'), save('one', { cert: 'PEM' })]
  assert.deepEqual(
    paths.map(path => basename(path)),
    ['李.pfx', '李 (2).pfx', '李.pfx']
  )
  const first = storeHandlers.idsList().find(({ path }) => path === paths[0])
  assert.deepEqual(first?.meta, { name: '李', cert: 'PEM' })
  if (process.platform !== 'win32') assert.equal(statSync(paths[1]).mode & 0o777, 0o600)
})
