/*
 * Checks that kept pictures of slow pages never change what is drawn, and that they are dropped
 * when they should be. Both tests open a document under the id 'a', swap in a HardPages with its
 * own limits, change the file through OPS and then ask whether the page is still known.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { makePdf } from '../../tests/pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import { HardPages } from './hard-pages'

const docs = await startDocuments()
after(() => docs.closeAll())

const draw = () => OPS.render(docs, 'a', 0, { scale: 1, annots: true }).data

/** The page as it is drawn when nothing is kept. */
function drawPlainly(): Uint8Array {
  const doc = docs.get('a')
  const { hardPages } = doc
  // No finite time reaches this limit, so no page is noted and no kept picture is used. The former
  // object goes back afterwards with its pages and pictures intact.
  doc.hardPages = new HardPages(Number.POSITIVE_INFINITY)
  const pixels = draw()
  doc.hardPages = hardPages
  return pixels
}

const rect = { origin: { x: 50, y: 50 }, size: { width: 90, height: 40 } }
const highlight = { type: 9, rect, segmentRects: [rect], strokeColor: '#ffff00', opacity: 0.5 }

test('a page that is hard to draw keeps the picture of its content only while that is the same', async () => {
  docs.open('a', await makePdf([{ text: ['Plan of the house'] }, { text: ['Next'] }]))
  const doc = docs.get('a')
  // With both limits at 0, any drawing time counts as hard, and the time spent on checks can't
  // raise the limit.
  doc.hardPages = new HardPages(0, 0)
  draw()
  const before = OPS.snapshot(docs, 'a')
  const steps: [string, keepsContent: boolean, () => unknown][] = [
    [
      'a comment',
      true,
      () => OPS.createAnnot(docs, 'a', 0, { ...highlight, id: '', pageIndex: 0 })
    ],
    ['undo', true, () => OPS.restore(docs, 'a', before)],
    [
      'new content',
      false,
      () => OPS.addRect(docs, 'a', 0, { rect: { x: 9, y: 9, w: 70, h: 70 }, fill: '#c00000' })
    ],
    ['a turn', false, () => OPS.rotatePages(docs, 'a', [0], 1)],
    ['a page less', false, () => OPS.deletePages(docs, 'a', [0])]
  ]
  for (const [name, keepsContent, change] of steps) {
    change()
    assert.equal(doc.hardPages.has(doc, 0), keepsContent, name)
    assert.deepEqual(draw(), drawPlainly(), name)
  }
})

test('a page of a long file that was slow only once is drawn anew after a comment', async () => {
  docs.open('a', await makePdf(Array.from({ length: 300 }, (_, i) => ({ text: [`Page ${i}`] }))))
  const doc = docs.get('a')
  doc.hardPages = new HardPages(1)
  assert.ok(doc.hardPages.note(doc, 0, 2))
  OPS.createAnnot(docs, 'a', 0, { ...highlight, id: '', pageIndex: 0 })
  // Two looks at 300 pages must cost over 2 ms: 1.5 ms each lifts the limit from 1 to 3.
  assert.equal(doc.hardPages.has(doc, 0), false)
  // The raised limit stays, so the same 2 ms no longer suffice.
  assert.equal(doc.hardPages.note(doc, 0, 2), false)
})
