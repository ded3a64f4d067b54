/*
 * Checks the command table from end to end: how presses get their names, which command a key or a
 * search finds, and when a command runs, stays silent or is refused. The tests work on the real
 * rows in CMDS and on the one shared app object, so open documents, toasts and shortcuts carry
 * over from test to test. Before each test the sample document is opened again and the user's
 * shortcuts are cleared. Rows registered as "probe" stay in the table, so the tests that go over
 * all rows stand before them.
 */
import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import { startPage } from '../../tests/page'
import '../window/features'
import { app } from './app'
import { COMMAND_KEYWORDS, COMMAND_TIPS } from './command-words'
import {
  bindKeys,
  builtInKeys,
  CMDS,
  can,
  cmd,
  commandForKey,
  def,
  enrichCommands,
  handleKey,
  keyName,
  on,
  resetKeys,
  run,
  searchCommands,
  setKeys
} from './commands'
import type { Doc } from './document/doc'

const host = startPage()
enrichCommands()
// The first call copies every row's keys into builtInKeys and later calls keep that copy, so the
// rows must be registered by now.
bindKeys()

const view = { zoom: 1, fit: null, mode: 'continuous', cover: false, rot: 0, page: 0 }
const someDoc = {
  view,
  count: 3,
  pages: [],
  undoStack: [],
  touch() {},
  goTo() {}
} as unknown as Doc

/**
 * Without arguments active becomes -1, and commands that need a document can't run.
 */
function openDocs(...docs: Doc[]) {
  app.docs = docs
  app.active = docs.length - 1
}

beforeEach(async () => {
  openDocs(someDoc)
  await resetKeys()
})

test('every tip and search word belongs to a command, and every command has a tip and an icon', () => {
  const named = [...Object.keys(COMMAND_TIPS), ...Object.keys(COMMAND_KEYWORDS)]
  assert.deepEqual(
    named.filter(id => !CMDS.has(id)),
    []
  )
  // enrichCommands has already filled in shared tips, so a tip may come from either place, but an
  // icon only from the row.
  const bare = [...CMDS.values()].filter(({ tip, icon }) => !tip || !icon)
  assert.deepEqual(
    bare.map(({ id }) => id),
    []
  )
})

/**
 * Meta counts as Ctrl, and a modifier pressed alone adds no second part: Shift with Ctrl held
 * gives "Ctrl+Shift".
 */
const NAMES: [press: Partial<KeyboardEvent>, name: string][] = [
  [{ key: 's', ctrlKey: true, shiftKey: true }, 'Ctrl+Shift+S'],
  [{ key: 'S', metaKey: true }, 'Ctrl+S'],
  [{ key: 'ArrowLeft', altKey: true }, 'Alt+ArrowLeft'],
  [{ key: '+', ctrlKey: true }, 'Ctrl+='],
  [{ key: '+', ctrlKey: true, shiftKey: true }, 'Ctrl+Shift+='],
  [{ key: '_', ctrlKey: true, shiftKey: true }, 'Ctrl+Shift+-'],
  [{ key: ' ' }, 'Space'],
  [{ key: 'Control', ctrlKey: true }, 'Ctrl'],
  [{ key: 'Shift', ctrlKey: true, shiftKey: true }, 'Ctrl+Shift']
]
for (const [press, name] of NAMES)
  test(`a press is named "${name}"`, () => assert.equal(keyName(press as KeyboardEvent), name))

const BOUND: [key: string, id: string | undefined][] = [
  ['Ctrl+S', 'save'],
  ['F12', 'save-as'],
  ['Ctrl+=', 'zoom-in'],
  ['Ctrl+Shift+N', 'tool-note'],
  ['Ctrl+Alt+S', undefined]
]
for (const [key, id] of BOUND)
  test(`${key} starts ${id ?? 'nothing'}`, () => assert.equal(commandForKey(key)?.id, id))

// bindKeys silently gives a shared key to the row registered later, so a clash would show up
// nowhere else.
test('no built-in key is listed for two commands', () => {
  const rows = [...CMDS.values()].flatMap(({ id, keys = '' }) =>
    keys.split(', ').flatMap(key => (key ? [[key, id]] : []))
  )
  const other = ([key, id]: string[]) => rows.find(row => row[0] === key && row[1] !== id)
  assert.deepEqual(rows.filter(other), [])
})

/**
 * Has the two members that isTextField reads. Its instanceof test passes because HTMLElement is
 * set to this class below.
 */
class Field {
  constructor(
    readonly tagName: string,
    readonly isContentEditable = false
  ) {}
}
globalThis.HTMLElement = Field as unknown as typeof HTMLElement

/**
 * In a text field only presses with Ctrl or Meta and the F keys reach commands, less the editing
 * keys such as Ctrl+A.
 */
const PRESSES: [key: string, target: Field, runs: boolean][] = [
  ['Ctrl+1', new Field('INPUT'), true],
  ['Ctrl+A', new Field('TEXTAREA'), false],
  ['V', new Field('INPUT'), false],
  ['V', new Field('DIV', true), false],
  ['V', new Field('DIV'), true],
  // There is no view to go back to.
  ['Alt+ArrowLeft', new Field('DIV'), false]
]
for (const [name, target, runs] of PRESSES)
  test(`${name} in ${target.tagName} ${runs ? 'runs' : 'does not run'} its command`, () => {
    const parts = name.split('+')
    let prevented = false
    const press = {
      key: parts.at(-1),
      ctrlKey: parts.includes('Ctrl'),
      altKey: parts.includes('Alt'),
      target,
      preventDefault: () => {
        prevented = true
      }
    }
    assert.equal(handleKey(press as unknown as KeyboardEvent), runs)
    // The browser's own action is held back exactly when a command takes the press.
    assert.equal(prevented, runs)
  })

test('a shortcut moves from one command to another, and comes back', async () => {
  await setKeys('zoom-to', 'Ctrl+S, Ctrl+Alt+Z')
  assert.equal(commandForKey('Ctrl+S')?.id, 'zoom-to')
  assert.equal(cmd('save')?.keys, undefined)
  // The empty string matters: it overrides the built-in Ctrl+S, where a missing entry would bring
  // it back.
  assert.deepEqual(host.settings.keys, { 'zoom-to': 'Ctrl+S, Ctrl+Alt+Z', save: '' })

  await setKeys('save', null)
  assert.equal(cmd('save')?.keys, 'Ctrl+S')
  assert.equal(commandForKey('Ctrl+S')?.id, 'save')
  assert.equal(cmd('zoom-to')?.keys, 'Ctrl+Alt+Z')
  // A user's list replaces the built-in one whole, so a key that it leaves out no longer starts
  // the command.
  await setKeys('save-as', 'F12')
  assert.equal(commandForKey('Ctrl+Shift+S'), undefined)

  await resetKeys()
  for (const { id, keys } of CMDS.values()) assert.equal(keys ?? '', builtInKeys.get(id))
})

test('a stored "Ctrl++" answers to the press that is named "Ctrl+="', async () => {
  // commandForKey looks up "Ctrl+=" before it tries "Ctrl++", so zoom-in must give up its keys
  // first.
  await setKeys('zoom-in', '')
  await setKeys('zoom-to', 'Ctrl++')
  assert.equal(commandForKey('Ctrl+=')?.id, 'zoom-to')
})

/**
 * Only the first results are listed. For "zoom", three labels begin with the word and the shorter
 * goes first; "Marquee zoom" merely contains it and follows.
 */
const SEARCHES: [typed: string, first: string[]][] = [
  ['  ', []],
  ['zoom', ['Zoom in', 'Zoom out', 'Zoom to…', 'Marquee zoom']],
  // Both words occur, in the label and among the search words.
  ['size ACTUAL', ['Actual size']],
  ['merge pdf join', ['Combine files']],
  // Few texts say "sign the document" in full.
  ['sign the document', ['Sign']],
  ['rotate clockwise', ['Rotate right']],
  ['combine pdf', ['Combine files']],
  ['remove password', ['Remove security']],
  ['no such command', []]
]
for (const [typed, first] of SEARCHES)
  test(`searching for "${typed}" finds ${first[0] ?? 'nothing'}`, () => {
    const found = searchCommands(typed).map(({ label }) => label)
    // When nothing is expected, one result is still compared, since an empty slice would equal the
    // empty list whatever was found.
    assert.deepEqual(found.slice(0, first.length || 1), first)
  })

test('commands that can run now come before all others', () => {
  openDocs()
  const found = searchCommands('open').map(({ id }) => can(id))
  assert.deepEqual(
    found,
    found.toSorted((a, b) => Number(b) - Number(a))
  )
  // An empty list, or one where nothing can run, would pass the comparison above.
  assert.ok(found[0])
})

test('without a document, a command that needs one is neither enabled nor on', () => {
  def({
    id: 'probe',
    label: 'Probe',
    tab: 'Help',
    run() {},
    enabled: () => true,
    checked: () => true
  })
  assert.deepEqual([can('probe'), on('probe')], [true, true])
  openDocs()
  assert.deepEqual([can('probe'), on('probe')], [false, false])
})

test('a question that fails is a no, and a command that fails is shown once', async () => {
  const fail = () => {
    throw new Error('The disk fell out.')
  }
  def({ id: 'probe', label: 'Probe', tab: 'Help', run: fail, checked: fail })
  host.expectError(/The disk fell out/)
  assert.equal(on('probe'), false)
  app.toasts = []
  await run('probe')
  await run('probe')
  assert.deepEqual(
    app.toasts.map(({ text }) => text),
    ['The disk fell out.']
  )
  app.toasts = []
  // A failing enabled counts as no, so run returns before the command is called and no toast
  // appears.
  def({ id: 'probe', label: 'Probe', tab: 'Help', run: fail, enabled: fail })
  await run('probe')
  assert.equal(app.toasts.length, 0)
})

const FORM = { info: { formType: 2 } }
/**
 * BUILT has xfa.show true and SEEN false, while FORM has no xfa at all.
 */
const [BUILT, SEEN] = [true, false].map(show => ({ ...FORM, xfa: { show } }))
// Which uses of the file's pages go on: views, edits, exports, and what takes an ordinary form.
const PLACEHOLDERS: [what: string, doc: object, goOn: string[]][] = [
  ['an ordinary document', { info: { formType: 1 } }, ['view', 'edit', 'export', 'form']],
  ['a form that is not built yet', FORM, ['view', 'edit']],
  ['a form that shows its own pages', BUILT!, []],
  ['a form that shows the pages in the file', SEEN!, ['view', 'edit', 'export']]
]

for (const [what, doc, goOn] of PLACEHOLDERS)
  test(`commands on the file's pages of ${what}`, async () => {
    openDocs({ ...someDoc, ...doc } as Doc)
    const done: string[] = []
    for (const filePages of ['view', 'edit', 'export', 'form'] as const) {
      def({ id: 'on-pages', label: '', tab: 'Home', filePages, run: () => done.push(filePages) })
      app.toasts = []
      await run('on-pages')
      // A "view" command is turned away by can without a word; the other uses get as far as
      // mustHaveFilePages, whose error becomes a toast.
      const isRefused = !goOn.includes(filePages) && filePages !== 'view'
      assert.equal(app.toasts.length, isRefused ? 1 : 0, filePages)
    }
    CMDS.delete('on-pages')
    assert.deepEqual(done, goOn)
  })
