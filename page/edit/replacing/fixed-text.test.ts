// Text that can be found but not replaced, from the page through to the real engine.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { PDFDocument } from '@cantoo/pdf-lib'
import { type Placed, placedPdf, stacked } from '../../../tests/laid-out'
import { startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import '../../core/app'
import { Doc } from '../../core/document/doc'
import type { Job } from '../../core/job'
import { whyFixed } from '../blocks/other-text'
import { matchesIn } from './matching'
import { findMatches, replaceMatches, type Search } from './replacing'

startPage()
/**
 * Matches in this thread through matchesIn, giving one list of finds for each text, in the order
 * of the texts.
 */
const search: Search = async (texts, spec, replace) =>
  texts.map(text => matchesIn(text, spec, replace))
/**
 * The tests don't look at progress, so its steps do nothing.
 */
const job = { step() {} } as unknown as Job

/** Its first page shows another page's text as a form XObject, and has text of its own. */
async function withGraphic(): Promise<Uint8Array> {
  const pdf = await PDFDocument.create()
  const [cover] = await pdf.embedPdf(await makePdf([{ text: ['preliminary cover'] }]))
  const page = pdf.addPage([600, 900])
  // The other page's text lies in the embedded graphic, while the next line writes straight into
  // the page's own content. The same word thus stands in both kinds of place.
  page.drawPage(cover!, { x: 0, y: 0 })
  page.drawText('a preliminary report', { x: 50, y: 100, size: 12 })
  return pdf.save()
}

test('a word in a graphic is found with its reason, and left when the others are replaced', async () => {
  const doc = new Doc()
  await doc.open(await withGraphic())
  doc.invalidate('all')
  const spec = { find: 'preliminary', whole: true, matchCase: false, regex: false }
  const found = await findMatches(doc, spec, [0], search, job)
  // The page's own text comes first although it was drawn second. A match without a reason becomes
  // an empty string here, which the pattern doesn't fit, so it gives false.
  assert.deepEqual(
    found.map(({ after, fixed }) => [after.trim(), /part of a graphic/.test(fixed ?? '')]),
    [
      ['report', false],
      ['cover', true]
    ]
  )
  // The engine's own search supplies the place of the word "cover". The point asked about lies 3
  // units inside the corner of its rectangle, so it falls on the word rather than on its edge.
  const [hit] = (await doc.engine.call('search', doc.id, 0, 'cover')).flatMap(({ rects }) => rects)
  assert.match((await whyFixed(doc, 0, hit!.x + 3, hit!.y + 3))!, /part of a graphic/)
  const { count, skipped } = await replaceMatches(doc, spec, 'final', [0], search, job)
  // One place is changed and one is skipped, with the very reason that finding it had given.
  assert.deepEqual([count, skipped], [1, [{ page: 0, reason: found[1]!.fixed }]])
  doc.dispose()
})

test('what only the page as a whole reads is named, not said to be missing', async () => {
  const pdf = await PDFDocument.create()
  const page = pdf.addPage([600, 900])
  // The words stand 500 points apart and differ in size, so no single line holds both; only the
  // text of the page as a whole has them next to each other.
  page.drawText('Annual', { x: 50, y: 800, size: 30 })
  page.drawText('report', { x: 50, y: 300, size: 10 })
  const doc = new Doc()
  await doc.open(await pdf.save())
  doc.invalidate('all')
  const spec = { find: 'annual report', whole: true, matchCase: false, regex: false }
  const found = await findMatches(doc, spec, [0], search, job)
  // The match shows the text as the page has it, with its capital, not as it was typed.
  assert.deepEqual(
    found.map(({ text, fixed }) => [text, !!fixed]),
    [['Annual report', true]]
  )
  const { count, skipped } = await replaceMatches(doc, spec, 'summary', [0], search, job)
  assert.deepEqual([count, skipped], [0, [{ page: 0, reason: found[0]!.fixed }]])
  // Words that are nowhere on the page give an empty list, which tells them apart from text that
  // is found but fixed.
  assert.deepEqual(await findMatches(doc, { ...spec, find: 'monthly' }, [0], search, job), [])
  doc.dispose()
})

test("a footnote's number stays when its whole word is replaced", async () => {
  const pdf = await PDFDocument.create()
  const page = pdf.addPage([600, 900])
  page.drawText('by Hargreaves', { x: 50, y: 800, size: 12 })
  // Smaller and 4 points higher, right behind the name, so it reads as a raised number. The next
  // line has its 1 in the same size and on the same line, which makes it part of the word.
  page.drawText('1', { x: 126.1, y: 804, size: 7 })
  page.drawText('Hargreaves1', { x: 50, y: 700, size: 12 })
  const doc = new Doc()
  await doc.open(await pdf.save())
  doc.invalidate('all')
  const spec = { find: 'Hargreaves', whole: true, matchCase: false, regex: false }
  const { count } = await replaceMatches(doc, spec, 'Smith', [0], search, job)
  assert.equal(count, 1)
  // The raised number follows the new name, and "Hargreaves1" stays because the search is for
  // whole words.
  assert.deepEqual((await doc.engine.call('extractText', doc.id, [0]))[0]!.split(/\s+/), [
    'by',
    'Smith¹',
    'Hargreaves1'
  ])
  doc.dispose()
})

test('a word that a narrow cell breaks is replaced, along with one that stands in a line', async () => {
  const rows = [
    ['Rosa Lindqvist', 'rosa.lindqvist@lindq', 'vist.example'],
    ['Clara Quesada', 'clara.quesada@quesa', 'da.example'],
    ['Julia Meyer', 'julia.meyer@accounts', '.example.com']
  ]
  // Each row has a name at the left and an address in two pieces, one above the other, at 200.
  // Rows are 30 apart.
  const cells = rows.flatMap(([name, ...address], i): Placed[] => [
    [name!, 50, 100 + 30 * i],
    ...stacked(address, 200, 100 + 30 * i)
  ])
  const doc = new Doc()
  await doc.open(
    await placedPdf([[...cells, ['Write to clara.quesada@quesada.example.', 50, 300]]])
  )
  doc.invalidate('all')
  const spec = {
    find: 'clara.quesada@quesada.example',
    whole: true,
    matchCase: false,
    regex: false
  }
  // Two places count: the address broken after "quesa" in its cell, and the unbroken one in the
  // sentence below.
  const { count, skipped } = await replaceMatches(doc, spec, 'ada@x.example', [0], search, job)
  assert.deepEqual([count, skipped], [2, []])
  const text = (await doc.engine.call('extractText', doc.id, [0]))[0]!
  assert.match(text, /Quesada ada@x\.example\s.*to ada@x\.example\./s)
  // No piece of the old address may stay behind. The name "Quesada" doesn't disturb this, as its
  // capital Q doesn't fit the pattern.
  assert.doesNotMatch(text, /quesa/)
  // The neighbouring row keeps its address and its break.
  assert.match(text, /rosa\.lindqvist@lindq\s+vist\.example/)
  doc.dispose()
})
