/*
 * Draws a page of 100,000 rectangles by way of `HeavyPages` and compares the result with what the
 * document's own engine draws for `inPlace`. The first two tests share one document and depend on
 * their order: the second needs the worker that the first one started and the comment it left
 * unsaved. The third opens the same plan in a document of its own.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { PDFName } from '@cantoo/pdf-lib'
import { LocalWorker, startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import { Doc } from './doc'

startPage()

const plan = await makePdf([{ text: ['Title'] }, {}], pdf => {
  const lines = pdf.context.flateStream('9 9 400 300 re S\n'.repeat(100_000))
  pdf.getPage(1).node.set(PDFName.of('Contents'), pdf.context.register(lines))
})
const doc = new Doc()
after(() => doc.dispose())
await doc.open(plan)

const square = { type: 5, rect: { origin: { x: 50, y: 50 }, size: { width: 99, height: 99 } } }
const render = (scale: number, inPlace = false) =>
  doc.engine.call('render', doc.id, 1, { scale, annots: true, inPlace })

test('a page with very much on it is drawn by another engine, with its comments', async () => {
  await doc.addAnnot(1, { ...square, color: '#c00000', strokeColor: '#c00000', strokeWidth: 5 })
  const own = doc.engine.worker as LocalWorker
  const drawn = await render(0.1)
  assert.ok(own.asked.includes('keepContent'))
  assert.deepEqual(drawn, await render(0.1, true))
})

test('when that takes too long, nothing unsaved is lost, and the page can be tried again', async () => {
  // `keepContent` is asked of the document's own engine, which takes the finished drawing, so the
  // worker without it is the one that draws.
  const other = [...LocalWorker.running].find(({ asked }) => !asked.includes('keepContent'))!
  other.deadly.add('render')
  await assert.rejects(render(0.2), /takes long to draw/)
  assert.deepEqual([doc.canDraw(1), doc.engine.dead, doc.dirty], [false, false, true])
  doc.heavyPages.tryAgain(1)
  // The scale differs from the first test's, whose content was already handed over. The drawer
  // that ended is replaced by a new one here.
  assert.equal((await render(0.2)).w, 122)
})

test('one with form fields is drawn there as a whole, with the latest answers', async () => {
  const form = new Doc()
  await form.open(plan, '')
  const rect = { x: 420, y: 500, w: 150, h: 40 }
  await form.change('Add field', () =>
    form.engine.call('addFields', form.id, [{ name: 'a', type: 6, page: 1, rect }])
  )
  const draw = (inPlace: boolean) =>
    form.engine.call('render', form.id, 1, { scale: 0.2, annots: true, forms: true, inPlace })
  const empty = await draw(false)
  const answer = new Map([['a', 'WWWWWWWW']])
  await form.fillIn('Fill in field', () => form.engine.call('fillFields', form.id, answer))
  const filled = await draw(false)
  // Without this, two drawings that both lack the answer would pass the next check.
  assert.notDeepEqual(filled, empty)
  assert.deepEqual(filled, await draw(true))
  form.dispose()
})
