// The recent list, the settings file and the update check, without a window.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { RecentEntry } from '../../host/contract'
import { startPage } from '../../tests/page'
import { app } from '../core/app'
import { commandForKey, def } from '../core/commands'
import { defaultSettings } from '../core/settings'
import { exportSettings, importSettings, readSettings, warnings } from './options/settings-file'
import { findRecent } from './recent-list'
import { checkUpdates, isNewer } from './updates'

const host = startPage()

test('the recent list finds names and folders in any case, the pinned ones first', () => {
  const entry = (name: string, folder: string, pinned = false) =>
    ({ path: `${folder}/${name}`, name, folder, opened: 0, pinned }) as RecentEntry
  const entries = [entry('a.pdf', '/Tax'), entry('tax.pdf', '/b'), entry('c.pdf', '/tax', true)]
  const names = (text: string, limit = 9) => findRecent(entries, text, limit).map(it => it.name)
  assert.deepEqual(names('TAX'), ['c.pdf', 'a.pdf', 'tax.pdf'])
  assert.deepEqual(names('/b'), ['tax.pdf'])
  assert.deepEqual(names('', 1), ['c.pdf'])
})

const settingsFile = (settings: unknown, mark: unknown = 1) =>
  JSON.stringify({ vellumoraSettings: mark, settings })

for (const text of [settingsFile({}, '1'), settingsFile(null), settingsFile([]), '[]', 'PK'])
  test(`${text} is no settings file`, () =>
    assert.throws(() => readSettings(text), /not a Vellumora settings file/))

test('settings of another kind, and those that belong to this computer, are left out', () => {
  const wanted = { theme: 'dark', units: 'mm', quickAccess: ['save'], keys: { save: 'Ctrl+S' } }
  const unwanted = {
    pageTheme: 'pink',
    gridStep: '9',
    tools: { print: 3 },
    ai: { ...defaultSettings.ai, base: 5 },
    measureScale: { paper: 0, real: 1, unit: 'in' },
    leftWidth: 9000,
    stamps: [{ id: 'a', name: 'a', data: 'http://somewhere/a.png', w: 1, h: 1 }],
    views: {},
    session: ['/a.pdf'],
    windowBounds: {}
  }
  assert.deepEqual(readSettings(settingsFile({ ...wanted, ...unwanted })), wanted)
})

test('stored settings that nobody could work with give way to the usual ones', async () => {
  host.settings = { theme: 'dark', quickAccess: null, tools: 4, units: 'yards', windowBounds: {} }
  await app.init()
  const { theme, quickAccess, tools, units } = app.settings
  assert.deepEqual([theme, tools, units], ['dark', {}, 'in'])
  assert.deepEqual(quickAccess, defaultSettings.quickAccess)
})

test('an import says whom the user would trust, and where text would go', () => {
  const ai = { ...defaultSettings.ai, base: 'https://ai.example', ask: false }
  const dontAsk = { 'delete-pages': true }
  const said = warnings({ trusted: ['aa', 'bb'], dontAsk, ai }).join('\n')
  assert.match(said, /1 more question/)
  assert.match(said, /2 more certificates/)
  assert.match(said, /https:\/\/ai\.example/)
  assert.match(said, /no longer ask/)
  assert.deepEqual(warnings({ trusted: [], ai: defaultSettings.ai }), [])
})

test('settings move from one computer to another, without answers that were typed', async () => {
  host.bridge.saveDialog = async () => '/settings.json'
  host.bridge.openDialog = async () => ['/settings.json']
  def({ id: 'save', label: 'Save', tab: 'File', run: () => {} })
  const keys = { save: 'Ctrl+Alt+S' }
  await app.saveSettings({ theme: 'dark', answers: { name: ['Ann'] }, views: {}, keys })
  await exportSettings()
  const text = new TextDecoder().decode(host.files.get('/settings.json'))
  assert.doesNotMatch(text, /Ann|"views"|"session"/)

  await app.saveSettings({ theme: 'light', keys: {} })
  app.confirm = async () => false
  await importSettings()
  assert.equal(app.settings.theme, 'light')
  app.confirm = async () => true
  await importSettings()
  assert.equal(app.settings.theme, 'dark')
  assert.equal(commandForKey('Ctrl+Alt+S')?.id, 'save')
  assert.deepEqual(app.settings.answers, { name: ['Ann'] })
})

const VERSIONS: [string, string, boolean][] = [
  ['1.2.10', '1.2.9', true],
  ['2.0', '1.9.9', true],
  ['1.2', '1.2.0', false],
  ['1.2.3.4', '1.2.3', false],
  ['v2.0.0', '1.0.0', false]
]
for (const [version, than, newer] of VERSIONS)
  test(`${version} is ${newer ? '' : 'not '}newer than ${than}`, () =>
    assert.equal(isNewer(version, than), newer))

test('a newer version opens only a secure download page', async () => {
  app.info = { version: '1.0.0', website: 'https://site.example' } as typeof app.info
  const opened: string[] = []
  host.bridge.openExternal = async address => !!opened.push(address)
  let asked = ''
  app.confirm = async (_, text) => !!(asked = text)
  const publish = (info: unknown) => {
    host.bridge.fetchUrl = async url => {
      assert.equal(url, 'https://site.example/version.json')
      return { data: new TextEncoder().encode(JSON.stringify(info)), name: '', type: '', url }
    }
    return checkUpdates()
  }
  await publish({ version: '1.1.0', notes: 'n'.repeat(1000), url: 'http://site.example/get' })
  assert.match(asked, /\bn{600}\b/)
  await publish({ version: '1.1.0', url: 'https://site.example/get' })
  await publish({ version: 2 })
  assert.deepEqual(opened, ['https://site.example', 'https://site.example/get'])
  assert.match(app.toasts.at(-1)!.text, /newest version/)
})
