// Documents in the real engine: what is read, changed, undone and given up.
import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import type { Annot } from '../../../engine/types'
import { type LocalWorker, startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import { Doc, mayEditLocked } from './doc'

// Each test starts from the fresh `doc` of `beforeEach`, whose three pages hold one word each, so
// the words left over tell which pages were removed. The worker behind its engine lists the
// operations it was asked for and rejects those named in `failing`; tests use both to see what a
// change costs and what it leaves when it breaks off.
startPage()

const SQUARE = 5
const STAMP = 13

/**
 * Only `x` differs between squares, so the left edge is enough for `boxes` to tell them apart.
 */
const square = (x: number): Omit<Annot, 'id' | 'pageIndex'> => ({
  type: SQUARE,
  rect: { origin: { x, y: 50 }, size: { width: 40, height: 20 } },
  strokeColor: '#c00000',
  strokeWidth: 1
})

let doc: Doc
beforeEach(async t => {
  doc = new Doc()
  await doc.open(await makePdf([{ text: ['One'] }, { text: ['Two'] }, { text: ['Three'] }]))
  ;(t as unknown as { after(end: () => void): void }).after(() => doc.dispose())
})

const asked = () => (doc.engine.worker as LocalWorker).asked
const firstWords = async () => {
  const texts = await Promise.all(doc.pages.map((_, page) => doc.text(page)))
  return texts.map(({ chars }) => chars.join('').trim())
}
/**
 * `sort()` without a comparator compares as text: 100 comes before 20, but 10 before 100. Expected
 * lists below follow that order.
 */
const boxes = async () => (await doc.annots(0)).map(({ rect }) => Math.round(rect.origin.x)).sort()

/** Takes a page away and leaves the others with their words. */
async function cut(page: number): Promise<void> {
  // Asks the engine for the count, so that a cut queued behind another one works on what that one
  // left.
  const { pageCount } = await doc.engine.call('info', doc.id)
  const pages = Array.from({ length: pageCount }, (_, at) => at).toSpliced(page, 1)
  const words = await doc.engine.call('extractText', doc.id, pages)
  const left = words.map(text => ({ text: [text.trim()] }))
  // The new file is built from words alone, so comments on the remaining pages are not carried
  // over.
  await doc.engine.call('replace', doc.id, await makePdf(left))
}

const removePage = (page: number) => doc.change('Delete page', () => cut(page))

test('quick changes are steps of their own, undone and redone in order', async () => {
  // Order matters here: page 2 first, then page 0 leaves 'Two'. The other way round, index 2 would
  // be past the end of two pages and 'Three' would stay.
  await Promise.all([removePage(2), removePage(0)])
  assert.deepEqual(await firstWords(), ['Two'])
  await Promise.all([doc.undo(), doc.undo()])
  assert.deepEqual(await firstWords(), ['One', 'Two', 'Three'])
  // The third redo finds nothing left and has to pass without an error.
  await Promise.all([doc.redo(), doc.redo(), doc.redo()])
  assert.deepEqual(await firstWords(), ['Two'])
  assert.deepEqual([doc.canRedo, doc.undoStack.length, doc.dirty], [false, 2, true])
})

test('failed work leaves the document as it was', async () => {
  // Throws after the engine's file has already been replaced, so the pages have to be put back,
  // not merely left alone.
  const work = async () => {
    await cut(0)
    throw new Error('half done')
  }
  await assert.rejects(doc.change('Delete page', work), /half done/)
  assert.deepEqual(await firstWords(), ['One', 'Two', 'Three'])
  assert.deepEqual([doc.canUndo, doc.dirty], [false, false])
})

test('comments are undone one by one; making and moving them copies no document', async () => {
  const first = await doc.addAnnot(0, square(10))
  await doc.addAnnot(0, square(100))
  const moved = { ...first, rect: square(20).rect }
  await doc.updateAnnot(0, first, moved)
  // Checked before the deletion, so it speaks for adding and moving only.
  assert.ok(!asked().includes('snapshot'))
  await doc.deleteAnnots(0, [moved])

  const seen = [await boxes()]
  while (doc.canUndo) {
    await doc.undo()
    seen.push(await boxes())
  }
  // Backwards from the end: the deletion left 100, undoing it brings back 20, undoing the move
  // puts 20 back to 10, then both additions go.
  assert.deepEqual(seen, [[100], [100, 20], [10, 100], [10], []])
  while (doc.canRedo) await doc.redo()
  assert.deepEqual(await boxes(), [100])
})

test('deleting several comments is one step', async () => {
  const annots = [await doc.addAnnot(0, square(10)), await doc.addAnnot(0, square(100))]
  await doc.deleteAnnots(0, annots)
  assert.deepEqual(await boxes(), [])
  await doc.undo()
  assert.deepEqual(await boxes(), [10, 100])
})

test('a step whose copy the engine gave up ends undoing and changes nothing', async () => {
  await doc.addAnnot(0, square(10))
  await removePage(0)
  // Skips the comment's step and takes the page removal, which lies on top.
  const [, step] = doc.undoStack
  assert.equal(step?.type, 'snap')
  if (step?.type === 'snap') await doc.engine.call('dropSnapshot', doc.id, step.before)
  await assert.rejects(doc.undo(), /can no longer be undone/)
  // The comment's page is gone: undoing it now would change another page.
  assert.deepEqual([await firstWords(), doc.canUndo], [['Two', 'Three'], false])
})

test('a redo that fails keeps what was undone', async () => {
  await removePage(0)
  await doc.undo()
  const worker = doc.engine.worker as LocalWorker
  worker.failing.add('restore')
  await assert.rejects(doc.redo())
  // The same redo can succeed now only if the failed one left its step in place.
  worker.failing.delete('restore')
  await doc.redo()
  assert.deepEqual(await firstWords(), ['Two', 'Three'])
})

test('200 steps are kept, and the copies of the others are freed', async () => {
  for (let i = 0; i < 201; i++)
    doc.pushUndo({
      type: 'snap',
      label: `${i}`,
      before: await doc.engine.call('snapshot', doc.id),
      protection: doc.protection
    })
  // Labels run from '0' to '200'; the 201st push drops '0', whose copy has id 1. Copy 2 belongs to
  // '1', now the oldest step.
  assert.deepEqual([doc.undoStack.length, doc.undoStack[0]?.label], [200, '1'])
  assert.equal(await doc.engine.call('hasSnapshot', doc.id, 1), false)
  assert.equal(await doc.engine.call('hasSnapshot', doc.id, 2), true)
})

test('two changes of one command become one step', async () => {
  await removePage(0)
  await removePage(0)
  assert.equal(doc.mergeLastSteps('Delete pages'), true)
  assert.equal(doc.undoLabel, 'Delete pages')
  await doc.undo()
  assert.equal(doc.count, 3)
  // The merged step was undone, so there are no two steps left to join.
  assert.equal(doc.mergeLastSteps(), false)
})

test('what comes right after a change waits until the change is allowed', async () => {
  doc.locked = 'pdfa'
  let answer!: (mayEdit: boolean) => void
  mayEditLocked.answer(
    () =>
      new Promise(resolve => {
        answer = resolve
      })
  )
  const added = doc.addAnnot(0, square(10))
  // Queued behind the addition that still waits for its answer, so it sees the new square, while
  // `takeTurn` below reads the page without it.
  const saved = doc.inTurn(() => boxes())
  const settled = await doc.settled(0)
  // A copy in case of a crash can't wait for the user.
  const copied = await doc.takeTurn(() => boxes())
  // `answer` is set only once the question has been asked; the awaits above give it time for that.
  answer(true)
  await added
  assert.deepEqual([settled, copied, await saved], [false, [], [10]])
})

test('a read-only document asks once and stays as it is after a no', async () => {
  doc.locked = 'pdfa'
  let asks = 0
  let answer = false
  mayEditLocked.answer(async () => {
    asks++
    return answer
  })
  await assert.rejects(doc.addAnnot(0, square(10)), { message: /read-only/, quiet: true })
  assert.deepEqual(await boxes(), [])
  answer = true
  await doc.addAnnot(0, square(10))
  await doc.addAnnot(0, square(100))
  // The refusal is not remembered, so the second addition asks again; the yes is, so the third
  // does not.
  assert.deepEqual([asks, await boxes()], [2, [10, 100]])
})

test('pages are read once for each version', async () => {
  const count = (op: string) => asked().filter(name => name === op).length
  await Promise.all([doc.text(0), doc.text(0), doc.annots(0)])
  // Raises only the annotation version: the text stays known, while the annotations are read a
  // second time.
  doc.invalidate([0], { annots: true })
  await doc.annots(0)
  assert.ok(doc.cachedText(0))
  assert.deepEqual([count('pageText'), count('annots')], [1, 2])
  // The version rises while this reading is under way, so its result must not count as the page's
  // current text.
  const stale = doc.text(1)
  doc.invalidate([1])
  await stale
  assert.equal(doc.cachedText(1), null)
})

test('lines start after line breaks', async () => {
  await doc.open(await makePdf([{ text: ['ab', 'cd'] }]))
  const { chars, lines } = await doc.text(0)
  assert.deepEqual([lines[0], lines.at(-1)], [0, chars.indexOf('c')])
})

test('a shorter document has a last page again', async () => {
  doc.view.page = 2
  await removePage(2)
  // The view stood on index 2, which is gone; the version list shrinks along with the page count.
  assert.deepEqual([doc.view.page, doc.pageVer.length], [1, 2])
})

test('what was compacted can still be changed and undone', async () => {
  await removePage(0)
  await doc.compact()
  assert.deepEqual(await firstWords(), ['Two', 'Three'])
  await doc.undo()
  assert.equal(doc.count, 3)
})

test('a stamp that fails leaves nothing behind', async () => {
  const worker = doc.engine.worker as LocalWorker
  worker.failing.add('createAnnot')
  await assert.rejects(doc.addAnnot(0, { ...square(10), type: STAMP }))
  // Unlike a square, a stamp has a snapshot taken first.
  assert.ok(asked().includes('snapshot'))
  assert.deepEqual([await boxes(), doc.canUndo], [[], false])
})

test('a comment gives no reason to read the form again', async () => {
  const read = doc.logicVer
  const added = await doc.addAnnot(0, square(10))
  await doc.updateAnnot(0, added, { ...added, strokeColor: '#0000c0' })
  await doc.undo()
  // `setInfo` raises `logicVer`, so none of these steps may renew the document's info.
  assert.equal(doc.logicVer, read)
})
