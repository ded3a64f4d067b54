/*
 * Tests copying, cutting, pasting, duplicating and repeating of page content against real small
 * PDFs held by a fake host. Each test opens its own document, selects a block by its object key
 * and compares the rounded top left corners of the objects, in the order in which the page lists
 * them. The app, the edit state and the clipboard stubs are shared by the whole run, so a test has
 * to set the selection it needs and can't count on a fresh clipboard.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { SQUARE } from '../../../common/annot-subtypes'
import { settle } from '../../../tests/gestures'
import { startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import { fileOf, stream } from '../../../tests/raw-pdf'
import { paste } from '../../comments/clipboard'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { toE } from '../../core/util'
import { getTool } from '../../viewer/tools/tools'
import { pageBlocks } from '../blocks/blocks'
import '../tool/edit-tool'
import { deleteSel } from '../tool/selection'
import { editState } from '../tool/state'
import { copySel, pasteClip } from './copies'
import { putOnPages } from './many-pages'

const host = startPage()
// Writing to the clipboard succeeds without storing anything; what is read from it is set by the
// test that needs it.
host.bridge.writeClipboard = async () => true
await app.init()
after(async () => {
  // Loops over a copy of the list, so that closing a document can't disturb the loop. Clearing
  // `dirty` first means that none counts as changed when it is closed.
  for (const doc of [...app.docs]) {
    doc.dirty = false
    await app.closeDoc(doc)
  }
})

/** Two squares on the first page; the others differ from it in size and rotation. */
async function open(): Promise<Doc> {
  // The documents stay open until the end, so their number gives each one a new path.
  const path = `/${app.docs.length}.pdf`
  host.files.set(path, await makePdf([{}, { size: [300, 400], rotate: 90 }, { size: [200, 200] }]))
  await app.openPath(path)
  const doc = app.doc!
  const add = (x: number) =>
    doc.engine.call('addRect', doc.id, 0, { rect: { x, y: 50, w: 20, h: 20 }, fill: '#ff0000' })
  // Added one after the other, so the keys are certain: 0 is the square at x 10, 1 the one at x
  // 100.
  await doc.change('Add', () => add(10).then(() => add(100)), [0])
  return doc
}
async function select(doc: Doc, k: number): Promise<void> {
  editState.page = 0
  // Finds the block whose first object has this key. Keys move up when an earlier object is
  // deleted, so they are only good for the page as it is now.
  editState.sel = (await pageBlocks(doc, 0)).blocks.find(({ ks }) => ks[0] === k)
}
const places = async (doc: Doc, page: number) =>
  (await pageBlocks(doc, page)).objs.map(({ box }) => `${Math.round(box.x)},${Math.round(box.y)}`)

test('quick pastes step down the page; on another page the copy has the same place', async () => {
  const doc = await open()
  await select(doc, 1)
  // Nothing is awaited between the calls, so the pastes are asked for before the copy is done.
  // `copySel` joins the queue before its first wait, which puts it ahead of them.
  await Promise.all([copySel(doc), pasteClip(doc, 0), pasteClip(doc, 0), pasteClip(doc, 1)])
  // The old place is taken, so each paste goes 12 further both ways: 100,50, then 112,62, then
  // 124,74. The other page is free there, so no step is needed.
  assert.deepEqual(await places(doc, 0), ['10,50', '100,50', '112,62', '124,74'])
  assert.deepEqual(await places(doc, 1), ['100,50'])
  assert.deepEqual([editState.page, editState.sels.length], [1, 1])
})

test('the newest copy is pasted with other tools, too, not what another program copied before', async () => {
  const doc = await open()
  await select(doc, 1)
  host.bridge.readClipboard = async () => ({ text: 'Older' })
  // The stub goes on answering "Older" after this copy, so the paste below must find out by other
  // means that the square is newer.
  await copySel(doc)
  await paste(doc)
  assert.deepEqual(await places(doc, 0), ['10,50', '100,50', '112,62'])
  // A changed clipboard text means that another program has copied since, and now the text wins
  // and becomes a comment.
  host.bridge.readClipboard = async () => ({ text: 'Newer' })
  await paste(doc)
  assert.deepEqual(
    (await doc.annots(0)).map(({ contents }) => contents),
    ['Newer']
  )
})

test('pasted text is selected as it was copied, although it lies between the lines of the old', async () => {
  const text = ['A line of words', 'and the next of them', 'and the last']
  host.files.set('/text.pdf', await makePdf([{ text }]))
  await app.openPath('/text.pdf')
  const doc = app.doc!
  await select(doc, 0)
  const copied = editState.sel!.text
  await copySel(doc)
  for (let n = 0; n < 2; n++) {
    await pasteClip(doc, 0)
    assert.deepEqual([editState.sels.length, editState.sel?.text], [1, copied])
  }
  // `includes` compares by identity, so the selected block must be the very one that the page
  // lists, not just one that looks the same.
  assert.equal((await pageBlocks(doc, 0)).blocks.includes(editState.sel!), true)
})

test('each quick Ctrl+D duplicates the copy before it', async () => {
  const doc = await open()
  await select(doc, 1)
  // The handler gets only the fields set here; `closest` answering null means the key wasn't
  // pressed inside any element it looks for.
  const event = { key: 'd', ctrlKey: true, target: { closest: () => null } }
  for (let i = 0; i < 3; i++)
    assert.ok(getTool('edit')?.key?.(event as unknown as KeyboardEvent, doc))
  await settle(doc)
  assert.deepEqual(await places(doc, 0), ['10,50', '100,50', '112,62', '124,74', '136,86'])
})

test('a cut moves once, and only what was cut, after keys and pages have changed', async () => {
  const doc = await open()
  await select(doc, 1)
  await copySel(doc, true)
  await select(doc, 0)
  // Deleting the square with key 0 gives that key to the cut one, which had key 1 when it was cut.
  await deleteSel(doc)
  // The page that was first is now second, so the source has to be found by its object number.
  await doc.change('Insert', () => doc.engine.call('reorderPages', doc.id, [1, 0, 2]))
  // The square is 20 wide and high, so with its centre at 50,50 its corner is at 40,40.
  await pasteClip(doc, 2, { x: 50, y: 50 })
  // The first paste used up the cut. This one has no copy left and does nothing, without a notice;
  // the notice checked below comes from the general paste after it.
  await pasteClip(doc, 2)
  await paste(doc)
  assert.equal(app.toasts.at(-1)?.text, 'There is nothing to paste.')
  assert.deepEqual([await places(doc, 1), await places(doc, 2)], [[], ['40,40']])
  // One undo both removes the pasted square and brings back the cut one, as the two were one
  // change.
  await doc.undo()
  assert.deepEqual([await places(doc, 1), await places(doc, 2)], [['100,50'], []])
})

test('what took the key of a deleted object is not pasted', async () => {
  const doc = await open()
  await select(doc, 0)
  await copySel(doc)
  // The square at 100,50 now has key 0. It has the same size and color as the copied one, so just
  // its place tells them apart.
  await deleteSel(doc)
  await pasteClip(doc, 0)
  assert.equal(app.toasts.at(-1)?.text, 'What was copied is no longer on the page.')
  assert.deepEqual(await places(doc, 0), ['100,50'])
})

test('content and comments go on many pages; a comment is pushed into a smaller page', async () => {
  const doc = await open()
  await select(doc, 0)
  // The selection's own page is among the three but gets no copy, hence 2.
  assert.equal(await putOnPages(doc, [0, 1, 2]), 2)
  assert.deepEqual([await places(doc, 1), await places(doc, 2)], [['10,50'], ['10,50']])
  // Selected blocks go before selected comments, so they must be cleared for the comment to be
  // repeated.
  editState.sel = null
  const { id } = await doc.addAnnot(0, { type: SQUARE, rect: toE({ x: 250, y: 20, w: 40, h: 40 }) })
  doc.sel = { kind: 'annots', page: 0, ids: [id] }
  await putOnPages(doc, [1, 2])
  // The comment reaches from 250 to 290. The last page is 200 wide, so it moves 90 to the left, to
  // 160; the other page has room for it.
  const lefts = [1, 2].map(async page => Math.round((await doc.annots(page))[0].rect.origin.x))
  assert.deepEqual(await Promise.all(lefts), [250, 160])
  assert.equal(doc.undoLabel, 'Put on 2 pages')
})

test('what is cut and pasted on its own page keeps its tag', async () => {
  const pdf = fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 200 200]>>',
    '<</Type/Page/Parent 2 0 R/Contents 4 0 R>>',
    stream('/Figure<</MCID 0>>BDC 0 180 20 20 re f EMC 100 0 20 20 re f')
  ])
  host.files.set('/tagged.pdf', pdf)
  await app.openPath('/tagged.pdf')
  const doc = app.doc!
  await select(doc, 0)
  await copySel(doc, true)
  await pasteClip(doc, 0, { x: 50, y: 50 })
  // The tagged square began in the top left corner. Moved to the front, it is now listed second,
  // which is why its marks are looked up at 1 and its key is 1.
  assert.deepEqual(await places(doc, 0), ['100,180', '40,40'])
  assert.match(JSON.stringify((await pageBlocks(doc, 0)).objs[1].marks ?? []), /Figure/)
  assert.deepEqual(
    editState.sels.map(({ ks }) => ks),
    [[1]]
  )
})
