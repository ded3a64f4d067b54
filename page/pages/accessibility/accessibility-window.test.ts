// Tagging a scan and a text in the real window, and reading words in an area with the real Tesseract.
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { PDFDocument } from '@cantoo/pdf-lib'
import { judge, needs } from '../../../tests/judges'
import { makePng } from '../../../tests/picture-files'
import { scannedPdf } from '../../../tests/scanned'
import { openProgram } from '../../../tests/window'

const folder = mkdtempSync(join(tmpdir(), 'vellumora-tags-'))
after(() => rmSync(folder, { recursive: true, force: true }))
const file = join(folder, 'a.pdf')
const scan = await scannedPdf([{ text: ['Harbour lights', 'at dusk'] }])
const pdf = await PDFDocument.load(scan)
/**
 * Inserted at index 0, the new page comes before the scan, which becomes page 1 for goTo.
 */
const added = pdf.insertPage(0, [612, 792])
// PDF heights count from the bottom, so from the top down the page has "First words" at 700, the
// picture from 500 to 620 and "Last words" at 400.
added.drawText('First words', { x: 72, y: 700, size: 12 })
added.drawImage(await pdf.embedPng(makePng(4, 4, () => [0, 90, 0])), {
  ...{ x: 72, y: 500 },
  ...{ width: 120, height: 120 }
})
added.drawText('Last words', { x: 72, y: 400, size: 12 })
writeFileSync(file, await pdf.save())

const { page } = await openProgram([file])
await page.waitForSelector('.page canvas')
const run = (id: string) => page.evaluate(`void __vellumoraCmds.run('${id}')`)
const press = (label: string) => page.locator(`::-p-aria([name="${label}"][role="button"])`).click()
/**
 * Waits until the rows of the reading order are exactly these. A row of text gives its words, and
 * a picture gives what is in its description box, so an empty string stands for a picture not yet
 * described. The texts are handed over as an argument because the function runs in the page and
 * can't see this scope.
 */
const partsBecome = (...texts: string[]) =>
  page.waitForFunction(
    wanted =>
      [...document.querySelectorAll('.order-parts li')]
        .map(
          row => row.querySelector('.order-text')?.textContent ?? row.querySelector('input')?.value
        )
        .join('|') === wanted,
    {},
    texts.join('|')
  )

test('a file is tagged, put in another order and described', needs('pdfinfo'), async () => {
  await run('a11y-autotag')
  await page.waitForFunction(`__vellumora.toasts.some(({ text }) =>
    text.startsWith('Tagged 3 parts of the pages, with 1 picture to describe.'))`)
  await press('Reading order')
  await partsBecome('First words', '', 'Last words')
  await press('Read part 3 earlier')
  await partsBecome('First words', 'Last words', '')
  // The row moved from third to second place and the focus went with it, so pressing the key again
  // would move the same part further.
  assert.equal(
    await page.evaluate(() => document.activeElement?.getAttribute('aria-label')),
    'Read part 2 earlier'
  )
  await page.type('.order-parts input', 'A green square')
  await press('Done')
  // Tagging, moving and describing make one step each. Waiting for the third ensures that the
  // description is in the document before its bytes are taken.
  await page.waitForFunction(`__vellumora.doc.undoStack.length === 3`)
  const bytes = (await page.evaluate(
    `__vellumora.doc.saveBytes().then(bytes => Array.from(bytes))`
  )) as number[]
  const structure = judge('pdfinfo', '-struct-text', new Uint8Array(bytes))
  // The s flag lets the dots run across lines. The figure must now come after both texts, although
  // it stands between them on the page.
  assert.match(structure, /First words.*Last words.*Figure/s)
  assert.equal(
    await page.evaluate(
      `__vellumora.doc.engine.call('figures', __vellumora.doc.id).then(([{ alt }]) => alt)`
    ),
    'A green square'
  )
})

test('the words in a dragged box are read and copied', async () => {
  await page.evaluate('__vellumora.doc.goTo({ page: 1 })')
  await run('tool-ocr-area')
  await page.waitForFunction(`__vellumora.ui.tool === 'ocr-area'`)
  // Going to a page may still be scrolling. The box is measured only once the second page starts
  // in the upper half of the window, so that the drag lands on the scan.
  await page.waitForFunction(() => {
    const second = document.querySelectorAll('.page')[1]?.getBoundingClientRect()
    return second && second.top < innerHeight / 2
  })
  const box = (await (await page.$$('.page'))[1].boundingBox())!
  await page.mouse.move(box.x + 0.1 * box.width, box.y + 0.05 * box.height)
  await page.mouse.down()
  await page.mouse.move(box.x + 0.8 * box.width, box.y + 0.2 * box.height, { steps: 3 })
  await page.mouse.up()
  const words = await page.waitForSelector('.ocr-text textarea')
  // The two lines of the scan may be joined by a line break or a space.
  assert.match(await words!.evaluate(({ value }) => value), /Harbour lights\s+at dusk/)
  assert.equal(await page.evaluate('__vellumora.ui.tool'), 'select')
})

test('a scan without recognised text is not said to be tagged', async () => {
  // These are the bytes from before the first page was added, a scan with no text of its own.
  await page.evaluate(
    bytes => window.__vellumora.openBytes(new Uint8Array(bytes), 'scan.pdf'),
    Array.from(scan)
  )
  await run('a11y-autotag')
  await page.waitForFunction(
    `__vellumora.toasts.some(({ text }) => text.startsWith('There is no text'))`
  )
  const state =
    '[__vellumora.doc.name, __vellumora.doc.undoStack.length, __vellumora.doc.info.tagged]'
  // No undo step and no tagged mark: the command left the document as it was.
  assert.deepEqual(await page.evaluate(state), ['scan.pdf', 0, false])
})
