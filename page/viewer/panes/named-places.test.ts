/*
 * Takes named places through adding, listing, following, renaming, deleting and undoing on one
 * document of four cropped pages, one for each quarter turn. The tests share that document and
 * depend on their order: the first four leave the places P0 to P3, which the last one starts from.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import '../../core/app'
import { Doc } from '../../core/document/doc'
import type { PageTarget } from '../../core/document/view-state'
import { followLink } from '../overlay/links'
import { addDest, deleteDest, destTarget, listDests, renameDest } from './named-places'

startPage()

const TURNS = [0, 90, 180, 270]
const doc = new Doc()
await doc.open(
  await makePdf(TURNS.map(rotate => ({ rotate, size: [400, 600], crop: [20, 30, 300, 500] })))
)

for (const [page, turn] of TURNS.entries())
  test(`a place on a cropped page turned by ${turn} degrees is gone to where it was made`, async () => {
    await addDest(doc, `P${page}`, page, 120)
    const dest = (await listDests(doc)).find(({ name }) => name === `P${page}`)!
    await followLink(doc, destTarget(doc, dest))
    // y has been through PDF coordinates and back, so it is compared rounded and apart from the
    // rest.
    const { y, ...target } = doc.scrollTo as PageTarget
    assert.deepEqual([target, Math.round(y!)], [{ page, smooth: true }, 120])
  })

test('a name can be given once, and each change can be undone', async () => {
  const steps = doc.undoStack.length
  await assert.rejects(addDest(doc, 'P0', 1, 0), /already a named place called P0/)
  await assert.rejects(renameDest(doc, 'P1', 'P0'), /already a named place called P0/)
  // The two refused changes must leave no undo step behind.
  assert.equal(doc.undoStack.length, steps)
  await renameDest(doc, 'P1', 'Q')
  await deleteDest(doc, 'P2')
  const names = async () => (await listDests(doc)).map(({ name }) => name).join(' ')
  assert.equal(await names(), 'P0 P3 Q')
  await doc.undo()
  await doc.undo()
  assert.equal(await names(), 'P0 P1 P2 P3')
})
