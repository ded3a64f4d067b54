// The page commands with the real engine and files in memory; the tests answer the dialogs.
import '../../window/file-hooks'
import '../commands'
import assert from 'node:assert/strict'
import { afterEach, test } from 'node:test'
import { ALL_PERMS, PERM } from '../../../common/permissions'
import { startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import { app } from '../../core/app'
import { run } from '../../core/commands'
import type { Doc } from '../../core/document/doc'
import { withEngine } from '../../core/document/engine-client'
import { setPageSelection } from '../../core/document/page-selection'
import { combineAndOpen } from '../combine/combine'
import { stepRepeat } from '../geometry/geometry-ops'
import { insertFile } from './page-transfer'
import { partsBySize, type SplitRule, splitDocument } from './splitting'

const host = startPage()
await app.init()

afterEach(async () => {
  for (const doc of app.docs) await app.closeDoc(doc, false)
  app.toasts = []
  host.files.clear()
})

/** A page for each letter. */
const lettered = (letters: string) => makePdf([...letters].map(letter => ({ text: [letter] })))

async function open(letters: string | Uint8Array, password?: string): Promise<Doc> {
  const bytes = typeof letters === 'string' ? await lettered(letters) : letters
  return (await app.openBytes(bytes, 'doc.pdf', null, password))!
}

async function lettersOf(doc: Doc): Promise<string> {
  const texts = await Promise.all(doc.pages.map((_, page) => doc.text(page)))
  return texts.map(({ chars }) => chars.join('').trim() || '_').join('')
}

async function locked(letters: string, password: string, permissions = ALL_PERMS) {
  return withEngine(async engine => {
    await engine.call('open', 'a', await lettered(letters))
    await engine.call('encrypt', 'a', password, 'owner', permissions)
    return engine.call('save', 'a')
  })
}

/** Answers the dialogs that come up, in order, and lists what they were given. */
function answer(...answers: unknown[]): Record<string, unknown>[] {
  const asked: Record<string, unknown>[] = []
  app.dialog = async (name, props) => {
    assert.ok(answers.length, `nobody expected the dialog "${name}"`)
    asked.push(props!)
    return answers.shift() as never
  }
  return asked
}

function choose(...paths: string[]): void {
  host.bridge.openDialog = async () => paths
}

const notices = () => app.toasts.map(({ text }) => text).join('\n')

const COMMANDS: [
  command: string,
  selected: number[],
  answers: unknown[],
  pages: string,
  step: string
][] = [
  ['pages-delete', [], [], 'BCDE', 'Delete page'],
  ['pages-delete', [1, 3], [true], 'ACE', 'Delete 2 pages'],
  ['pages-delete', [1, 3], [false], 'ABCDE', ''],
  ['pages-delete', [0, 1, 2, 3, 4], [], 'ABCDE', ''],
  ['pages-move', [1, 2], ['1'], 'BCADE', 'Move 2 pages'],
  ['pages-move', [0, 2], ['99'], 'BDEAC', 'Move 2 pages'],
  ['pages-move', [1, 2], ['4'], 'ABCDE', ''],
  ['pages-duplicate', [0, 4], [], 'AABCDEE', 'Duplicate 2 pages'],
  ['pages-reverse', [], [], 'EDCBA', 'Reverse page order'],
  ['pages-collate', [], [0], 'AEBDC', 'Collate pages'],
  ['pages-collate', [], [1], 'ADBEC', 'Collate pages'],
  ['pages-insert-blank', [], [{ at: 1, w: 99, h: 99, count: 2 }], 'A__BCDE', 'Insert blank pages'],
  ['pages-insert-file', [], [{ path: '/x.pdf', at: 5, pages: [1, 0] }], 'ABCDEYX', 'Insert x.pdf'],
  [
    'pages-replace',
    [],
    [{ path: '/x.pdf', pages: [4, 1], source: [0, 1] }],
    'AYCDX',
    'Replace 2 pages'
  ],
  ['pages-extract', [], [{ pages: [2, 2], remove: true }], 'ABDE', 'Delete page'],
  // No folder is chosen, so nothing may be deleted.
  ['pages-extract', [], [{ pages: [2], separate: true, remove: true }], 'ABCDE', '']
]

for (const [command, selected, answers, pages, step] of COMMANDS)
  test(`${command} on [${selected}] with ${JSON.stringify(answers)} gives ${pages}`, async () => {
    host.files.set('/x.pdf', await lettered('XY'))
    const doc = await open('ABCDE')
    setPageSelection(doc, selected)
    answer(...answers)
    choose()
    await run(command)
    assert.deepEqual([await lettersOf(doc), doc.undoLabel], [pages, step], notices())
    await doc.undo()
    assert.equal(await lettersOf(doc), 'ABCDE')
  })

test('pages can be reversed while others are still being added', async () => {
  const doc = await open('ABC')
  await Promise.all([run('pages-duplicate'), run('pages-reverse')])
  assert.equal(await lettersOf(doc), 'CBAA')
})

test('inserting a protected file asks until the password is right', async () => {
  host.files.set('/x.pdf', await locked('X', 'pear'))
  const doc = await open('A')
  const asked = answer('plum', 'pear')
  assert.equal(await insertFile(doc, '/x.pdf', 0), 1)
  assert.deepEqual([await lettersOf(doc), asked.map(({ wrong }) => wrong)], ['XA', [false, true]])
})

test('pages do not leave a file that forbids copying', async () => {
  const file = await locked('XY', '', PERM.print)
  host.files.set('/x.pdf', file)
  await assert.rejects(insertFile(await open('A'), '/x.pdf', 0), /x\.pdf do not allow copying/)
  await open(file)
  answer()
  for (const command of ['pages-extract', 'pages-split', 'pages-nup']) {
    app.toasts = []
    await run(command)
    assert.match(notices(), /do not allow copying/, command)
  }
})

const SPLITS: [SplitRule, Record<string, string>][] = [
  [
    { by: 'count', pages: 2 },
    { '01 doc - part 1': 'AB', '02 doc - part 2': 'CD', '03 doc - part 3': 'E' }
  ],
  [
    { by: 'ranges', text: '1-3, 2-3; 5,' },
    { '01 doc - part 1': 'ABC', '02 doc - part 2': 'BCE' }
  ],
  [{ by: 'bookmarks' }, { '01 Pages from 1': 'AB', '02 Up .. out': 'CDE' }]
]

for (const [rule, expected] of SPLITS)
  test(`splitting by ${rule.by}`, async () => {
    const doc = await open('ABCDE')
    const destination = { pageIndex: 2, zoom: { mode: 2 }, view: [] }
    await doc.engine.call('setBookmarks', doc.id, [
      { title: 'Up/../out', target: { type: 'destination', destination } }
    ])
    choose('/out')
    await splitDocument(doc, rule)
    const written: Record<string, string> = {}
    for (const [path, bytes] of host.files)
      written[path.slice(5, -4)] = await lettersOf(await open(bytes))
    assert.deepEqual(written, expected)
  })

const UNSPLIT: [SplitRule, reason: RegExp][] = [
  [{ by: 'count', pages: 5 }, /has only 2 pages/],
  [{ by: 'ranges', text: '1-2' }, /whole document/],
  [{ by: 'bookmarks' }, /no bookmarks/],
  [{ by: 'size', megabytes: 5 }, /fits into 5 MB/]
]
for (const [rule, reason] of UNSPLIT)
  test(`nothing to split by ${rule.by} is said, and writes no file`, async () => {
    const doc = await open('AB')
    choose('/out')
    await assert.rejects(splitDocument(doc, rule), reason)
    assert.deepEqual([...host.files.keys()], [])
  })

test('splitting by size fills each part without measuring after every page', async () => {
  const sizes = [...Array(700).fill(1), 999, 1, 1]
  let measured = 0
  const parts = await partsBySize(sizes.length, async (from, to) => {
    measured++
    return sizes.slice(from, to).reduce((sum, size) => sum + size) <= 300
  })
  assert.deepEqual(
    parts.map(({ pages }) => pages.length),
    [300, 300, 100, 1, 2]
  )
  assert.ok(measured < 70, `${measured}`)
})

const entry = (name: string, range = 'all') => ({ path: `/${name}`, name, range })
const PLAIN = { bookmarks: true, contents: false, sameSize: false }

test('combining says what it left out, and fits pages to the first', async () => {
  host.files.set('/a.pdf', await lettered('AB'))
  host.files.set('/b.pdf', await makePdf([{ text: ['C'], size: [300, 200] }]))
  host.files.set('/c.unknown', new Uint8Array(9))
  const entries = [entry('a.pdf', '2-1'), entry('c.unknown'), entry('b.pdf')]
  await combineAndOpen(entries, { ...PLAIN, sameSize: true })
  const doc = app.doc!
  assert.deepEqual([doc.name, await lettersOf(doc), doc.pages[2]!.w], ['Combined.pdf', 'BAC', 612])
  assert.match(notices(), /Left out of Combined\.pdf: c\.unknown/)
})

const REFUSED: [ReturnType<typeof entry>, RegExp][] = [
  [entry('a.pdf', '1-9'), /a\.pdf does not have the pages "1-9"/],
  [entry('torn.pdf'), /torn\.pdf is damaged/],
  [entry('gone.pdf'), /could not read gone\.pdf/]
]

for (const [bad, sentence] of REFUSED)
  test(`combining fails with ${sentence}`, async () => {
    host.files.set('/a.pdf', await lettered('AB'))
    host.files.set('/torn.pdf', new TextEncoder().encode('%PDF-1.7 and no more'))
    await assert.rejects(combineAndOpen([bad], PLAIN), sentence)
    assert.equal(app.docs.length, 0)
  })

test('cropping white margins leaves a blank page alone', async () => {
  const doc = await open('A ')
  setPageSelection(doc, [0, 1])
  await run('pages-crop-auto')
  assert.ok(doc.pages[0]!.w < 30, `${doc.pages[0]!.w}`)
  assert.deepEqual([await lettersOf(doc), doc.pages[1]!.w], ['A_', 612])
})

test('step and repeat fills a sheet from a protected file', async () => {
  const doc = await open(await locked('AB', 'pear'), 'pear')
  const spec = { page: 1, scale: 0.25, margin: 18, gapX: 9, gapY: 9, marks: true }
  assert.equal(await stepRepeat(doc, { ...spec, sheet: [612, 792] }), 9)
  assert.equal((await lettersOf(app.doc!)).replace(/\s/g, ''), 'BBBBBBBBB')
  assert.match(notices(), /not protected/)
})
