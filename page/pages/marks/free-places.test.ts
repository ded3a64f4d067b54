// Marks that the dialogs propose, one after the other, and what the pages hold already.
import '../../window/file-hooks'
import assert from 'node:assert/strict'
import { afterEach, test } from 'node:test'
import { PDFName, PDFNumber, rgb } from '@cantoo/pdf-lib'
import { type LocalWorker, startPage } from '../../../tests/page'
import { makePdf, type TestPage } from '../../../tests/pdf'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { findClash, freeSlots } from './free-places'
import { EVERY_PAGE, type MarkSpec, SLOTS, type StampKind } from './mark-specs'
import { applyMark, applyTextStamp } from './page-marks'
import { firstForm, specOf } from './stamp-choices'

// Checks where freeSlots puts new marks and what findClash reports, on documents built from the
// same four pages. These differ in size, rotation and crop, so a place that is free on one may be
// taken on another. Tests add drawings or marks, ask for a proposal and compare its slot names.
// Some replace the clock or make an engine call fail, to reach the paths for when pages can't be
// drawn in time.
startPage()
await app.init()

afterEach(async () => {
  // Loops over a copy, since closing documents can change app.docs during the loop.
  for (const doc of [...app.docs]) await app.closeDoc(doc, false)
})

const PAGES: TestPage[] = [
  {},
  { size: [842, 595], rotate: 90 },
  { crop: [100, 100, 400, 500] },
  { size: [420, 300] }
]
const open = async (edit?: Parameters<typeof makePdf>[1]) =>
  (await app.openBytes(await makePdf(PAGES, edit), 'Report.pdf', null))!

/**
 * Starts from the first form of a kind and swaps in the free slots, without putting anything on
 * the pages.
 */
async function propose(doc: Doc, kind: StampKind) {
  const spec = specOf(kind, firstForm(kind))
  return { ...spec, slots: (await freeSlots(doc, spec, [])).slots }
}
/**
 * Names come in the order of SLOTS, whatever the order of filling, so expected strings must follow
 * it.
 */
const placesOf = ({ slots }: ReturnType<typeof specOf>) =>
  SLOTS.filter(slot => slots[slot]).join(' ')

/**
 * Whoever comes second gives way. In the second order Bates numbers hold br, so the header's lower
 * text moves to bl, the first alternative for br.
 */
const ORDERS: [StampKind, places: string][][] = [
  [
    ['header', 'tc br'],
    ['bates', 'bl'],
    ['numbers', 'bc']
  ],
  [
    ['bates', 'br'],
    ['numbers', 'bc'],
    ['header', 'tc bl']
  ]
]
for (const order of ORDERS)
  test(`${order.map(([kind]) => kind).join(', ')}: each finds a free place`, async () => {
    const doc = await open()
    for (const [kind, places] of order) {
      const spec = await propose(doc, kind)
      assert.equal(placesOf(spec), places)
      await applyTextStamp(doc, spec, 'Add')
    }
    for (const page of PAGES.keys()) {
      const texts = (await doc.engine.call('objects', doc.id, page)).filter(({ text }) => text)
      // Two texts of the header, one Bates number and one page number.
      assert.equal(texts.length, 4)
      for (const [i, { box: a }] of texts.entries())
        for (const { box: b } of texts.slice(i + 1)) {
          // Boxes are apart when one ends before the other begins on either axis; touching edges
          // pass.
          const isApart =
            a.x + a.w <= b.x || b.x + b.w <= a.x || a.y + a.h <= b.y || b.y + b.h <= a.y
          assert.ok(isApart, `page ${page}`)
        }
    }
  })

test("the document's own footers and pictures take places, watermarks don't", async () => {
  const doc = await open(pdf => {
    const [first, , , last] = pdf.getPages()
    first!.drawText('Confidential', { x: 480, y: 36, size: 8, color: rgb(0.6, 0.6, 0.6) })
    // On this page, 420 wide, the rectangle takes bl and, ending at 200 with the middle at 210,
    // also the start of centered text. The footer on the first page takes br, so tr is the next
    // choice.
    last!.drawRectangle({ x: 0, y: 0, width: 200, height: 60 })
  })
  const DRAFT: MarkSpec = {
    kind: 'watermark',
    source: 'text',
    text: 'DRAFT',
    font: 'Helvetica-Bold',
    size: 60,
    fit: true,
    color: '#000000',
    scale: 50,
    opacity: 1,
    angle: 0,
    layout: 'tile',
    behind: false,
    pages: EVERY_PAGE
  }
  await applyMark(doc, DRAFT)
  assert.equal(placesOf(await propose(doc, 'bates')), 'tr')
  assert.deepEqual(await findClash(doc, specOf('bates', firstForm('bates')), []), {
    slot: 'br',
    page: 0,
    isAlone: true
  })
  // While somebody still types them.
  const unfinished = { ...firstForm('bates'), pages: { ...EVERY_PAGE, range: '99' } }
  // Page 99 doesn't exist here, so there are no pages to compare and no clash.
  assert.equal(await findClash(doc, specOf('bates', unfinished), []), null)
})

test('a cover picture leaves the choice to the other pages', async () => {
  const doc = await open(pdf => {
    const [cover, ...others] = pdf.getPages()
    cover!.drawRectangle({ x: 0, y: 0, width: 612, height: 792, color: rgb(0, 0, 0.3) })
    // The cover adds one to the count of every place, so the other pages decide. There the
    // rectangle reaches br on the last two pages, bc on the cropped one, whose middle is at x 300,
    // and bl on the turned one. Only the cover is against tr.
    for (const page of others) page.drawRectangle({ x: 300, y: 0, width: 600, height: 200 })
  })
  assert.equal(placesOf(await propose(doc, 'bates')), 'tr')
})

test('small print is seen on a page in units of ten points', async () => {
  const doc = await open(pdf => {
    const plan = pdf.getPage(0)
    plan.node.set(PDFName.of('UserUnit'), PDFNumber.of(10))
    // One unit is ten points here: the text is 7 points high and stands 36 points above the bottom
    // edge.
    plan.drawText('Plan 7', { x: 603, y: 3.6, size: 0.7 })
  })
  // Has to come before the proposal, which scales by the unit: at 2 × 10 pixels per unit the text
  // is 14 pixels high, at 2 it would be 1.4.
  await doc.readUnits()
  assert.equal(placesOf(await propose(doc, 'bates')), 'bl')
})

test('marks that are about to be replaced take no place', async () => {
  const doc = await open()
  const spec = specOf('bates', firstForm('bates'))
  await applyTextStamp(doc, spec, 'Add')
  assert.notEqual(await findClash(doc, spec, []), null)
  // The same mark in the same place is no clash once its subtype is listed as leaving.
  assert.equal(await findClash(doc, spec, ['BatesN']), null)
})

test('where the marks of the program stand is known without drawing a page', async () => {
  const doc = await open()
  await applyTextStamp(doc, await propose(doc, 'header'), 'Add')
  const { worker } = doc.engine as unknown as { worker: LocalWorker }
  // Any attempt to look at a drawn page now fails, so the answer must come from the stored
  // settings of the marks.
  worker.failing.add('takenAreas')
  const spec = specOf('bates', firstForm('bates'))
  assert.deepEqual(await findClash(doc, spec, []), { slot: 'br', page: 0, isAlone: false })
  worker.failing.delete('takenAreas')
  // No time is left on a long scan.
  const { now } = performance
  let ms = 0
  // Each reading moves the clock on by 10 seconds, past the limit of 2 at the first check. The
  // move to bl rests on the header's known place alone.
  performance.now = () => (ms += 10_000)
  try {
    assert.equal(placesOf(await propose(doc, 'bates')), 'bl')
  } finally {
    // The clock is shared by the whole process, so it is put back even when the assertion fails.
    performance.now = now
  }
})

test('a place is found on scans that take longer than a dialog waits', async () => {
  const doc = await open(pdf => {
    for (const page of pdf.getPages()) page.drawRectangle({ x: 200, y: 0, width: 900, height: 120 })
  })
  const { now } = performance
  let ms = 0
  // A second reading after the limit is set is already 3000 ms on, past the 2000 allowed. The
  // search for a taken page therefore ends early, but comparing the other places starts with a
  // limit of its own.
  performance.now = () => (ms += 1500)
  try {
    assert.notEqual(placesOf(await propose(doc, 'bates')), 'br')
  } finally {
    performance.now = now
  }
})
