/*
 * Drives the link tool with drags and keys, and calls the link functions directly, on small PDFs
 * made for each test. No dialog opens: app.dialog is replaced by a function that gives back the
 * shared variable answer, so a test must set that before a step that asks. Results are read from
 * the document's annotations, from its undo steps and toasts, and for changed targets also from
 * what pdfinfo lists for the saved file.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { drag, pressKey, settle } from '../../../tests/gestures'
import { judge, needs } from '../../../tests/judges'
import { startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { fromE } from '../../core/util'
import { setTool } from '../../viewer/tools/tools'
import './link-tool'
import {
  addLink,
  changeLink,
  type LinkInfo,
  linkFromSelection,
  linkInfo,
  linkWebAddresses
} from './links'

const host = startPage()
await app.init()
after(async () => {
  // Goes through a copy of the list, so that a document leaving it on closing does not make the
  // loop skip the next.
  for (const doc of [...app.docs]) {
    doc.dirty = false
    await app.closeDoc(doc)
  }
})

let answer: LinkInfo | null = null
app.dialog = async <Result>() => answer as Result

async function open(...text: string[]): Promise<Doc> {
  // Documents stay open until all tests are done, so their number gives each a path of its own.
  // The empty second page is there to be a link's target.
  const path = `/${app.docs.length}.pdf`
  host.files.set(path, await makePdf([{ text }, {}]))
  await app.openPath(path)
  return app.doc!
}
const links = async (doc: Doc) => (await doc.annots(0)).map(linkInfo)

test('the tool makes, moves, resizes and deletes a link, and ignores slips', async () => {
  const doc = await open()
  setTool('link')
  answer = { page: 1, border: true }
  // Drags from the first point to the second, then gives x, y, width and height of the links on
  // the page, or an empty string when there are none.
  const box = async (x1: number, y1: number, x2: number, y2: number) => {
    await drag(doc, [
      [x1, y1],
      [x2, y2]
    ])
    return (await doc.annots(0)).map(({ rect }) => Object.values(fromE(rect)).join()).join()
  }
  // Only 2 units wide, under the least side of 3, so no link is made.
  assert.equal(await box(100, 100, 102, 110), '')
  assert.equal(await box(100, 100, 200, 140), '100,100,100,40')
  // A slip of one unit is within the slack, so the link stays.
  assert.equal(await box(150, 120, 151, 120), '100,100,100,40')
  assert.equal(await box(150, 120, 160, 140), '110,120,100,40')
  // The press is near the top left corner at 110,120, so the opposite one at 210,160 stays and the
  // box grows to the pointer.
  assert.equal(await box(111, 121, 50, 60), '50,60,160,100')
  assert.deepEqual(await links(doc), [{ url: undefined, page: 1, border: true }])
  pressKey(doc, 'Delete')
  await settle(doc)
  // The two slips must leave no undo step.
  const labels = doc.undoStack.map(({ label }) => label)
  assert.deepEqual(labels, ['Add link', 'Move link', 'Resize link', 'Delete link'])
})

test('a changed link has only its new target', needs('pdfinfo'), async () => {
  const doc = await open()
  await addLink(doc, 0, { x: 10, y: 10, w: 50, h: 20 }, { page: 1, border: true })
  const change = async (info: LinkInfo) => {
    answer = info
    await changeLink(doc, 0, (await doc.annots(0))[0])
    return judge('pdfinfo', '-url', await doc.engine.call('save', doc.id))
  }
  // The é becomes its two UTF-8 bytes, %C3%A9, while the bracket is plain ASCII and stays.
  const listed = await change({ url: 'https://a.example/é(1', border: false })
  assert.match(listed, /https:\/\/a\.example\/%C3%A9\(1/)
  assert.equal((await links(doc))[0].border, false)
  assert.doesNotMatch(await change({ page: 0, border: true }), /example/)
  assert.deepEqual(await links(doc), [{ url: undefined, page: 0, border: true }])
})

test('written addresses become links, each only once', async () => {
  const doc = await open('www.one.example', 'See http://two.example/x today')
  await doc.text(0)
  doc.sel = { kind: 'text', page: 0, start: 0, end: 15 }
  await linkFromSelection(doc)
  await linkWebAddresses(doc)
  assert.equal(app.toasts.at(-1)?.text, 'Made 1 web address into a link.')
  await linkWebAddresses(doc)
  assert.deepEqual(await links(doc), [
    { url: 'https://www.one.example', page: undefined, border: false },
    { url: 'http://two.example/x', page: undefined, border: false }
  ])
})
