// Splitting by content, repairing and slimming of open documents, and which way a page stands.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { judge, needs } from '../../../tests/judges'
import { startPage } from '../../../tests/page'
import { makePdf, type TestPage } from '../../../tests/pdf'
import { app } from '../../core/app'
import '../../window/features'
import { run } from '../../core/commands'
import { splitPoints } from './content-splitting'
import { turnsOf } from './upright'

const host = startPage()
await app.init()
app.info.documents = '/documents'

const pages = (...texts: string[]) =>
  makePdf(texts.map((text): TestPage => ({ text: text ? text.split('\n') : [] })))
const open = async (file: Promise<Uint8Array>) => (await app.openBytes(await file, 'Post.pdf'))!
const notice = () => app.toasts.at(-1)?.text

/** Gives the dialogs that come up these answers, in turn. */
function answer(...answers: unknown[]): void {
  app.dialog = async <Result>() => answers.shift() as Result
}

const PLANS: [texts: string[], words: string | null, parts: number[][]][] = [
  [['a', '', '', 'b', 'c', ''], null, [[0], [3, 4]]],
  [['a', 'b', ''], null, [[0, 1]]],
  [['Invoice 1', 'more', 'Your INVOICE\n2', 'Invoice 3'], ' invoice ', [[0, 1], [2], [3]]],
  [['a', 'Total\nsum', 'Total'], 'total sum', [[0], [1, 2]]],
  [['Invoice', 'b'], 'Invoice', [[0, 1]]],
  [['a', 'b'], '  ', []]
]
for (const [texts, words, parts] of PLANS)
  test(`${JSON.stringify(texts)} at ${words ?? 'blank pages'}`, async () => {
    const doc = await open(pages(...texts))
    const plan = await splitPoints(doc, words === null ? 'blank' : 'text', words ?? '')
    assert.deepEqual(plan.parts, parts)
  })

test('parts never replace a file, and nothing is written for a single part', async () => {
  await open(pages('a', 'Invoice', 'Invoice'))
  host.bridge.openDialog = async () => ['/out']
  answer(1, 'Invoice')
  await run('split-content')
  assert.equal(notice(), 'Saved 3 files in out.')
  const written = () => [...host.files.keys()].filter(path => path.startsWith('/out/'))
  assert.deepEqual(
    written(),
    [1, 2, 3].map(part => `/out/Post part ${part}.pdf`)
  )
  answer(1, 'Bill')
  await run('split-content')
  assert.equal(notice(), 'No other page contains “Bill”.')
  answer(0)
  await run('split-content')
  assert.deepEqual([notice(), written().length], ['No blank pages to split at.', 3])
})

test('a repaired copy leaves the document as it is', needs('qpdf'), async () => {
  const doc = await open(pages('a'))
  host.bridge.saveDialog = async ({ defaultPath }) => defaultPath ?? null
  await run('repair')
  assert.equal(notice(), 'Saved Post (repaired).pdf.')
  const [path] = [...host.files.keys()].filter(path => path.includes('repaired'))
  judge('qpdf', '--check', host.files.get(path!)!)
  assert.deepEqual([doc.dirty, doc.path], [false, null])
})

const word = (text: string, angle: number, conf = 90) => ({ text, angle, conf })
const STANDING: [words: ReturnType<typeof word>[], turns: number][] = [
  [Array(9).fill(word('upright', 0)), 0],
  [[...Array(9).fill(word('sideways', 90)), word('stamp', 0)], 1],
  [Array(9).fill(word('Привет', 180)), 2],
  // Too few, too short, or nearly as many the right way up.
  [Array(3).fill(word('few', 180)), 0],
  [Array(20).fill(word('No', 270)), 0],
  [[...Array(9).fill(word('table', 90)), ...Array(7).fill(word('title', 0))], 0]
]
for (const [words, turns] of STANDING)
  test(`${words.length} words like "${words[0]!.text}" ask for ${turns} turns`, () =>
    assert.equal(turnsOf(words), turns))
