// What the tools make must show where it was drawn in programs that are not ours.
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import type { Annot } from '../../../engine/types'
import { click, drag, pressKey, type Spot, settle } from '../../../tests/gestures'
import { startPage } from '../../../tests/page'
import { makePdf, type TestPage } from '../../../tests/pdf'
import { makePng } from '../../../tests/picture-files'
import { assertNear, type Box, inReaders, READERS } from '../../../tests/readers'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { toE } from '../../core/util'
import { setStamp } from '../stamps/placing'
import { chooseTool } from './choose'
import { typeInBox } from './testing'

/**
 * Everything in these tests runs against one started page whose host keeps files in memory. The
 * attach tool gets its file from here: the open dialog is replaced by one that answers with /a.txt
 * at once.
 */
const host = startPage()
await app.init()
host.files.set('/a.txt', Uint8Array.of(1))
host.bridge.openDialog = async () => ['/a.txt']
/**
 * Opaque black, so a stamp at full opacity must give a darkest value of 0. Its 8 by 4 pixels have
 * the same proportions as the 80 by 40 stamp.
 */
const BLACK = makePng(8, 4, () => [0, 0, 0, 255])
setStamp({ name: 'x', data: BLACK, w: 80, h: 40, label: 'X' })
// The list is copied before the loop, so closing a document can't upset the iteration. The dirty
// mark goes first, because these changes are not to be kept.
after(async () => {
  for (const doc of [...app.docs]) {
    doc.dirty = false
    await app.closeDoc(doc)
  }
})

/**
 * The crop doesn't begin at the page's corner, so a mark placed without regard to the crop's
 * offset would miss its expected box.
 */
async function openPages(rotate: number, count = 1): Promise<Doc> {
  const page: TestPage = { size: [400, 400], crop: [30, 50, 230, 224], rotate }
  return (await app.openBytes(await makePdf(Array(count).fill(page)), 'a.pdf'))!
}

/**
 * For the tools that fill the dragged area, the two ends of the drag are opposite corners of the
 * mark: (40, 50) and (120, 90).
 */
const DRAGGED: Box = [40, 50, 120, 90]

/** A tool, its drags or clicks, and the box that its mark fills with the line's width and endings. */
// biome-ignore format: one mark a line
const MARKS: [tool: string, gestures: Spot[][], box: Box][] = [
  ['highlight', [[[40, 50], [120, 90]]], DRAGGED],
  ['rect', [[[40, 50], [120, 90]]], DRAGGED],
  ['ellipse', [[[40, 50], [120, 90]]], DRAGGED],
  ['cloud', [[[40, 50], [120, 90]]], DRAGGED],
  ['stamp', [[[40, 50], [120, 90]]], DRAGGED],
  ['textbox', [[[40, 50], [120, 90]]], DRAGGED],
  ['pencil', [[[40, 50], [120, 90]]], [39, 49, 121, 91]],
  ['highlighter', [[[40, 50], [120, 50]]], [33, 43, 127, 57]],
  ['arrow', [[[40, 50], [120, 50]]], [40, 40, 122, 60]],
  ['callout', [[[20, 100], [70, 100]]], [19, 84.4, 220, 115.6]],
  ['distance', [[[40, 50]], [[120, 50]]], [39, 45.5, 121, 54.5]],
  ['polyline', [[[40, 50]], [[120, 50]], [[120, 90]]], [40, 49, 121, 90]],
  ['note', [[[40, 50]]], [40, 50, 60, 70]],
  ['attach', [[[40, 50]]], [44.6, 51.6, 50.8, 68.7]]
]

// The expected boxes are the same for the four turns, so gestures and results are both measured on
// the page as it is shown, not in the file's own unturned coordinates.
for (const rotate of [0, 90, 180, 270])
  test(
    `marks are where they were drawn on cropped pages turned by ${rotate}°`,
    READERS,
    async () => {
      // There is one page for each entry of MARKS, and an entry's index is its page number. A
      // reader's box for a page therefore belongs to a single tool.
      const doc = await openPages(rotate, MARKS.length)
      for (const [page, [tool, gestures]] of MARKS.entries()) {
        await chooseTool(tool)
        // An entry with one point is a click. The distance takes two of them and the polyline
        // three, one after the other on the same page.
        for (const points of gestures) await drag(doc, points, { page })
        // Enter is for marks that clicks alone leave open, such as the polyline. There is
        // something to wait for only if the key was taken.
        if (pressKey(doc, 'Enter')) await settle(doc)
        // This returns at once when no text box is open, so it can follow every tool in the list.
        await typeInBox(doc, 'Text')
      }
      for (const pages of inReaders(await doc.saveBytes()))
        for (const [page, [tool, , box]] of MARKS.entries()) assertNear(pages[page].box, box, tool)
    }
  )

/**
 * Changes the first comment of the first page and reads it again, so the caller gets what the
 * document now holds rather than what was passed in. Fields that aren't named are carried over
 * from the record before.
 */
async function change(doc: Doc, fields: Partial<Annot>): Promise<Annot> {
  const [before] = await doc.annots(0)
  await doc.updateAnnot(0, before, { ...before, ...fields })
  return (await doc.annots(0))[0]
}

test('a stamp is resized and faded, and comes back as it was', READERS, async () => {
  const doc = await openPages(90)
  await chooseTool('stamp')
  await click(doc, [80, 70])
  // Fading twice shows that opacity is set and not multiplied: after 0.8, asking for 0.4 must give
  // 0.4 and not 0.32.
  await change(doc, { opacity: 0.8 })
  assert.equal((await change(doc, { opacity: 0.4 })).opacity, 0.4)
  await change(doc, { rect: toE({ x: 20, y: 30, w: 160, h: 80 }) })
  for (const [{ box, darkest }] of inReaders(await doc.saveBytes())) {
    assertNear(box, [20, 30, 180, 110], 'the stamp')
    // Black at 0.4 over white leaves 0.6 of 255, which is 153. The readers may differ from it by
    // less than 4 levels.
    assert.ok(Math.abs(darkest - 0.6 * 255) < 4)
  }
  await change(doc, { opacity: 1 })
  for (const [{ darkest }] of inReaders(await doc.saveBytes())) assert.equal(darkest, 0)
})

test('an attachment takes new properties and keeps its file', READERS, async () => {
  const doc = await openPages(0)
  await chooseTool('attach')
  await click(doc, [40, 50])
  // A subject is stored first, so that emptying it below has something to remove.
  await change(doc, { subject: 'Old' })
  const fields = { author: 'Zoë', contents: 'Figures', color: '#000000', flags: ['locked'] }
  const changed = await change(doc, { ...fields, subject: '' })
  // Laying the wanted fields over the result must change nothing, which holds only if each of them
  // was stored as given.
  assert.deepEqual({ ...changed, ...fields }, changed)
  assert.equal(changed.subject, undefined)
  for (const [{ darkest }] of inReaders(await doc.saveBytes())) assert.equal(darkest, 0)
  assert.equal((await doc.engine.call('fileAttachmentData', doc.id, 0, changed.id))?.name, 'a.txt')
})

test('an underline follows text that has turned with its page', READERS, async () => {
  const pdf = await makePdf([{ text: ['mmmmmmmm'], size: [200, 200], rotate: 90 }])
  const doc = (await app.openBytes(pdf, 'a.pdf'))!
  await chooseTool('underline')
  // On the turned page the line of text runs downwards, so the drag keeps its x and moves in y.
  await drag(doc, [
    [132, 73],
    [132, 151]
  ])
  // The letters alone, measured before there is an underline. The box in the saved file holds
  // letters and line together.
  const before = inReaders(pdf)[0][0].box
  const [left, , right] = inReaders(await doc.saveBytes())[0][0].box
  // The letters' feet point left; a line across them would reach past their heads too.
  assert.deepEqual([left < before[0], right], [true, before[2]])
})
