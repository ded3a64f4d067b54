// Selected comments under real presses and keys, where a form field lies below them.
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { PDFName, PDFString } from '@cantoo/pdf-lib'
import type { Annot } from '../../../engine/types'
import { makePdf } from '../../../tests/pdf'
import { makePng } from '../../../tests/picture-files'
import { openProgram } from '../../../tests/window'

const folder = mkdtempSync(join(tmpdir(), 'vellumora-presses-'))
after(() => rmSync(folder, { recursive: true, force: true }))

/**
 * A page of 400 by 300 points turned by 90 degrees shows 300 wide and 400 high. The field, x 100
 * to 200 and y 100 to 240 in the file, therefore shows at x 100 to 240 and y 100 to 200, counted
 * from the top left.
 */
const pdf = await makePdf([{ rotate: 90, size: [400, 300] }], doc => {
  const { context, catalog } = doc
  const field = { FT: 'Sig', T: PDFString.of('Sign'), Type: 'Annot', Subtype: 'Widget', F: 4 }
  const widget = context.register(context.obj({ ...field, Rect: [100, 100, 200, 240] }))
  doc.getPage(0).node.addAnnot(widget)
  catalog.set(PDFName.of('AcroForm'), context.obj({ Fields: [widget] }))
})
writeFileSync(join(folder, 'a.pdf'), pdf)

const program = await openProgram([join(folder, 'a.pdf')])
const { page } = program
await page.waitForSelector('.page-field')
// Near its edges the view would scroll under a drag.
await page.evaluate(`__vellumoraMods.run('zoom-page')`)
await page.waitForFunction(() => {
  const [shown, view] = ['.page', '.viewer-box'].map(name => document.querySelector(name)!)
  return shown!.clientHeight < view!.clientHeight
})

const comments = () =>
  page.evaluate(`__vellumora.doc.engine.call('allComments', __vellumora.doc.id)`) as Promise<
    Annot[]
  >
/**
 * The tests share one document and its undo stack, so they must run in this order: adding the
 * signature is step 1, the finished drag step 2, the run of arrow keys step 3.
 */
const steps = (count: number) =>
  page.waitForFunction(`__vellumora.doc.undoStack.length === ${count}`)
/** Where a point of the page is in the window. */
async function at(x: number, y: number): Promise<[number, number]> {
  // Measured anew at each call, then scaled from the 300 by 400 points of the turned page.
  const box = (await (await page.$('.page'))!.boundingBox())!
  return [box.x + (x * box.width) / 300, box.y + (y * box.height) / 400]
}

/**
 * A plain array, because JSON.stringify writes a typed array as an object with keys, which the
 * script below couldn't turn back into bytes.
 */
const png = [...makePng(60, 20, () => [0, 0, 200, 255])]
// The signature covers x 120 to 180 and y 140 to 160, wholly inside the field, so a press at 150,
// 150 falls on both.
await page.evaluate(`__vellumora.doc.addAnnot(0, {
  id: 'signature', type: 13, name: 36, flags: ['print'],
  rect: { origin: { x: 120, y: 140 }, size: { width: 60, height: 20 } }
}, { data: new Uint8Array(${JSON.stringify(png)}) })`)

test('Escape calls off a drag', async () => {
  await page.waitForSelector('.comment-shields')
  const placed = async () => (await comments())[0]!.rect.origin
  const before = await placed()
  await page.mouse.move(...(await at(150, 150)))
  await page.mouse.down()
  await page.mouse.move(...(await at(180, 170)), { steps: 4 })
  // The pointer has gone 30 by 20 points, far enough for a real drag. Escape drops it, and the
  // release then finds nothing to store.
  await page.keyboard.press('Escape')
  await page.mouse.up()
  // An empty task in the document's queue runs after the changes queued before it, so a move
  // stored by mistake would show up below.
  await page.evaluate('__vellumora.doc.inTurn(async () => {})')
  assert.deepEqual(await placed(), before)
})

test('a drawn signature is dragged off the field that it lies on', async () => {
  await page.waitForSelector('.comment-shields')
  await page.mouse.move(...(await at(150, 150)))
  await page.mouse.down()
  await page.mouse.move(...(await at(160, 160)), { steps: 4 })
  // The way counts from the press, not from the last stop: 150, 150 to 180, 170 takes the origin
  // from 120, 140 to 150, 160.
  await page.mouse.move(...(await at(180, 170)), { steps: 4 })
  await page.mouse.up()
  await steps(2)
  const [{ rect }] = (await comments()) as [Annot]
  assert.ok(Math.hypot(rect.origin.x - 150, rect.origin.y - 160) < 2, JSON.stringify(rect))
  assert.equal(await page.$('.modal'), null)
})

test('ten quick arrow keys are ten points and one undo step', async () => {
  const [before] = (await comments()) as [Annot]
  // Sent without waiting for one another. Presses that come before the run has rested are added to
  // it, so ten single points become one stored move.
  await Promise.all(Array.from({ length: 10 }, () => page.keyboard.press('ArrowRight')))
  await steps(3)
  const [now] = (await comments()) as [Annot]
  assert.ok(Math.abs(now.rect.origin.x - before.rect.origin.x - 10) < 0.01)
  // Keys that come while the last run is being stored.
  for (let i = 0; i < 3; i++) await page.keyboard.press('ArrowDown')
  // A fourth step means that a downward run was stored. Later keys begin a new run, which first
  // reads the comment's latest place, so 3 + 3 points give the 6 awaited below.
  await page.waitForFunction('__vellumora.doc.undoStack.length > 3')
  for (let i = 0; i < 3; i++) await page.keyboard.press('ArrowDown')
  await page.waitForFunction(
    `__vellumora.doc.inTurn(async () => {}).then(async () => (await __vellumora.doc.annots(0))
      .some(({ rect }) => Math.abs(rect.origin.y - ${before.rect.origin.y} - 6) < 0.01))`
  )
})

test('no place of a page lies under the hint of a tool', async () => {
  await page.evaluate(`__vellumoraMods.run('tool-rect')`)
  await page.waitForSelector('.tool-hint')
  const overlaps = await page.evaluate(() => {
    const hint = document.querySelector('.tool-hint')!.getBoundingClientRect()
    return hint.bottom > document.querySelector('.viewer-box')!.getBoundingClientRect().top
  })
  assert.equal(overlaps, false)
  await page.click('.tool-hint button')
  await page.waitForFunction(`__vellumora.ui.tool === 'select'`)
})

test('a comment that was copied is pasted in every window, not what another program copied before', async () => {
  const clipboard = `__velmTest = { readClipboard: async () => ({ text: 'Older' }) }`
  await page.evaluate(clipboard)
  await page.evaluate(`{
    const { doc } = __vellumora
    doc.sel = { kind: 'annots', page: 0, ids: ['signature'] }
    void __vellumoraMods.run('copy')
  }`)
  await page.waitForSelector('::-p-text(Copied the comment)')
  await page.evaluate(path => void window.velm.newWindow([path]), join(folder, 'a.pdf'))
  const other = await program.nextPage()
  await other.waitForFunction('__vellumora.doc')
  await other.evaluate(clipboard)
  await other.evaluate(`void __vellumoraMods.run('paste')`)
  // The clipboard still reads 'Older', as it did when the comment was copied, so the comment is
  // pasted. Once it reads 'Newer', the same command pastes the text.
  await other.waitForFunction(`__vellumora.doc.undoLabel === 'Paste'`)
  // What is copied elsewhere later counts again.
  await other.evaluate(clipboard.replace('Older', 'Newer'))
  await other.evaluate(`void __vellumoraMods.run('paste')`)
  await other.waitForFunction(`__vellumora.doc.undoLabel === 'Paste text'`)
})
