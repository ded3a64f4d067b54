/*
 * Ends a document's engine on purpose, by a drawing or by the request for its state, and checks
 * what the next engine brings back. `stopOn` returns once another engine has taken over, and
 * `state` sums the document up for comparison. The tests share one app and one path, so each opens
 * a new file and closes its document.
 */
import '../../window/file-hooks'
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type LocalWorker, startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import { app } from '../app'
import { saveDoc } from '../files/saving'
import type { Doc } from './doc'

const host = startPage()
host.expectError(/stopped on a\.pdf/)
await app.init()

const square = { type: 5, rect: { origin: { x: 50, y: 50 }, size: { width: 99, height: 99 } } }
const add = (doc: Doc) => doc.addAnnot(0, { ...square, strokeColor: '#c00000', strokeWidth: 5 })

async function open(): Promise<Doc> {
  host.files.set('/docs/a.pdf', await makePdf([{ text: ['One'] }, {}, {}]))
  // `stopOn` waits for a message, so one left from an earlier test must not count.
  app.toasts = []
  return (await app.openPath('/docs/a.pdf'))!
}

/** Turns to a page that ends the engine, while somebody works on. */
async function stopOn(doc: Doc, page: number, meanwhile = async () => {}): Promise<void> {
  const { engine } = doc
  ;(engine.worker as LocalWorker).deadly.add('render')
  const drawn = engine.call('render', doc.id, page, { scale: 1 })
  // Begun before the drawing has failed, so that this work reaches an engine that is about to end.
  const done = meanwhile()
  await assert.rejects(drawn)
  await done
  while (doc.engine === engine || !app.toasts.length) await new Promise(setImmediate)
}

/**
 * Pages, comments on the first page, and whether anything is unsaved: three pages with one new
 * comment give [3, 1, true].
 */
const state = async (doc: Doc) => [doc.count, (await doc.annots(0)).length, doc.dirty]

const CASES: Record<string, [work: (doc: Doc) => Promise<unknown>, state: unknown[]]> = {
  'comments that were just made': [add, [3, 1, true]],
  'a page that was just deleted, and a comment after it': [
    async doc => {
      await doc.change('Delete', () => doc.engine.call('deletePages', doc.id, [1]))
      await add(doc)
    },
    [2, 1, true]
  ],
  'a comment that was undone': [
    async doc => {
      await add(doc)
      await add(doc)
      await doc.undo()
    },
    [3, 1, true]
  ],
  'work after a save': [
    async doc => {
      await add(doc)
      await saveDoc(doc)
      await add(doc)
    },
    [3, 2, true]
  ]
}

for (const [name, [work, expected]] of Object.entries(CASES))
  test(`${name}: nothing is lost when the next page ends the engine, nor the way back`, async () => {
    const doc = await open()
    await work(doc)
    // The last page, so the comments on the first aren't touched: 2 after nothing was deleted, 1
    // after a deletion.
    await stopOn(doc, doc.count - 1)
    assert.match(app.toasts.at(-1)!.text, /Nothing is lost/)
    assert.deepEqual(await state(doc), expected)
    const steps = doc.undoStack.length
    while (doc.canUndo) await doc.undo()
    assert.deepEqual((await state(doc)).slice(0, 2), [3, 0])
    // Not until redo runs out: where one of two comments was undone, `steps` is 1, and a second
    // redo would bring back the comment that was taken away.
    while (doc.undoStack.length < steps) await doc.redo()
    assert.deepEqual(await state(doc), expected)
    await app.closeDoc(doc, false)
  })

test('changes of a long document are kept soon, and an engine that stops takes the last one at most', async () => {
  host.files.set('/docs/a.pdf', await makePdf(Array.from({ length: 1001 }, () => ({}))))
  app.toasts = []
  const doc = (await app.openPath('/docs/a.pdf'))!
  const { engine } = doc
  const remove = () => doc.change('Delete', () => engine.call('deletePages', doc.id, [1]))
  await remove()
  // Others come before anybody pauses.
  for (let rests = 0; rests < 10 && !doc.kept.isCurrent; rests++) await engine.rested()
  assert.ok(doc.kept.isCurrent)
  ;(engine.worker as LocalWorker).deadly.add('documentState')
  // This leaves 999 pages, but the engine ends when it is asked for that state. The one kept
  // before has 1001 - 1 = 1000.
  await remove()
  while (doc.engine === engine || !app.toasts.length) await new Promise(setImmediate)
  assert.match(app.toasts.at(-1)!.text, /reopened your work as it was at .*Undo starts again/)
  assert.deepEqual([doc.count, doc.dirty, doc.canUndo], [1000, true, false])
  await app.closeDoc(doc, false)
})

test('what was begun while the engine was busy with that page is done by the next one', async () => {
  const doc = await open()
  await stopOn(doc, 1, async () => {
    await Promise.all([add(doc), add(doc)])
  })
  await stopOn(doc, 2, async () => {
    await doc.undo()
  })
  // Two comments less the one undone. A change that was lost, or done twice, would give another
  // number.
  assert.deepEqual(await state(doc), [3, 1, true])
  await app.closeDoc(doc, false)
})
