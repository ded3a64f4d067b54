// Recognition in the real program, with the real Tesseract.
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { degrees, PDFDocument } from '@cantoo/pdf-lib'
import { scannedPdf } from '../../../tests/scanned'
import { openProgram } from '../../../tests/window'

const TEXT = [
  'The quick brown fox jumps over',
  'the lazy dog near the river bank',
  'and runs home before dark'
]
/**
 * These are 18 words, so the three scans with this text give the 54 that the notice reports.
 */
const WORDS = TEXT.join(' ').split(' ')

/** An upright scan, one that stands upside down, one with a line of real text, and a crooked one. */
async function fixture(): Promise<Uint8Array> {
  const pdf = await PDFDocument.load(
    await scannedPdf([{ text: TEXT }, { text: TEXT }, {}, { text: TEXT, tilt: 3 }])
  )
  pdf.getPage(1).setRotation(degrees(180))
  // This is more than the 30 characters that `ocr-doc.ts` still accepts on a scan, so `skipText`
  // passes the page over.
  pdf.getPage(2).drawText('This page has more than thirty characters', { x: 40, y: 400, size: 14 })
  return pdf.save()
}

const folder = mkdtempSync(join(tmpdir(), 'vellumora-ocr-'))
const file = join(folder, 'scan.pdf')
writeFileSync(file, await fixture())
// Every language is English here.
const server = createServer((_, response) =>
  response.end(readFileSync('dist/bundle/ocr/lang/eng.traineddata.gz'))
).listen(0, '127.0.0.1')
// The system chooses the port, which is known only once the server listens, and the program is
// given it in its environment when it starts.
await once(server, 'listening')
after(() => {
  server.close()
  rmSync(folder, { recursive: true })
})
const mirror = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
const { page, userData, expectError } = await openProgram([file], {
  env: { VELLUMORA_DOWNLOAD_FROM: mirror }
})
await page.waitForSelector('.page:not([data-blank])')

/**
 * Old notices go first, or `notice` could find one of an earlier run. `void` drops the command's
 * promise, so that the test goes on to the dialog instead of waiting for the command to end.
 */
const run = (id: string) =>
  page.evaluate(`__vellumora.toasts = []; void __vellumoraCmds.run('${id}')`)
const press = (selector: string) => page.locator(`.modal ${selector}`).click()
const notice = async (start: string) => {
  const find = `__vellumora.toasts.find(toast => toast.text.startsWith('${start}'))?.text`
  return (await page.waitForFunction(find)).jsonValue()
}
const wordsOn = (index: number) =>
  page.evaluate(async at => {
    const { chars } = await window.__vellumora.doc!.text(at)
    // Splitting an empty string gives one empty word, so it takes the filter to make a page
    // without text come out as [].
    return chars.join('').split(/\s+/).filter(Boolean)
  }, index)
const steps = () => page.evaluate('__vellumora.doc.undoStack.map(step => step.label)')
const undo = () => page.evaluate('__vellumora.doc.undo()')

test('Cancel leaves the document as it was', async () => {
  await run('ocr')
  await page.waitForSelector('.modal .button-main')
  // Click and Cancel share one call into the page: with a round trip between them, recognition
  // might end first. The timeout lets the program go on between two looks at `busy`.
  await page.evaluate(async () => {
    document.querySelector<HTMLElement>('.modal .button-main')!.click()
    while (!window.__vellumora.busy?.total) await new Promise(resume => setTimeout(resume))
    window.__vellumora.busy.cancel!()
  })
  await page.waitForFunction('!__vellumora.busy')
  assert.deepEqual([await steps(), await page.evaluate('__vellumora.toasts')], [[], []])
})

test('search finds the words where the scan shows them, and one Undo takes them away', async () => {
  await run('ocr')
  await press('.button-main')
  assert.equal(
    await notice('Recognized'),
    'Recognized 54 words on 3 pages. You can now search, select and copy the text. 1 page already had text.'
  )
  assert.deepEqual(await wordsOn(0), WORDS)
  // "quick" was printed from 96 to 124 points across, on the baseline 72 points down.
  for (const [index, x, y] of [
    [0, 110, 68],
    [1, 396 - 110, 612 - 68]
  ]) {
    // On the second page, which is turned by 180 degrees, the same spot is counted from the
    // opposite corner: 396 - 110 = 286 across and 612 - 68 = 544 down.
    const { rects } = await page.evaluate(async at => {
      const { engine, id } = window.__vellumora.doc!
      return (await engine.call('search', id, at, 'quick', 0))[0]
    }, index)
    const [hit] = rects
    assert.ok(Math.hypot(hit.x + hit.w / 2 - x, hit.y + hit.h / 2 - y) < 3, JSON.stringify(hit))
  }
  await undo()
  assert.deepEqual([await wordsOn(0), await wordsOn(1), await steps()], [[], [], []])
  // The last test needs the recognized text back on the pages, to show that editable text doesn't
  // double it, and expects this step in its list.
  await page.evaluate('__vellumora.doc.redo()')
})

test('a download that is not the known file is not kept', async () => {
  await run('ocr-editable')
  expectError(/not the one Vellumora expected/)
  await press('[aria-label="Download French"]')
  await notice('Vellumora could not download that language.')
  assert.equal(existsSync(join(userData, 'ocr/lang/fra.traineddata.gz')), false)
  // The dialog would otherwise still be open when the next test runs its command.
  await press('button::-p-text(Cancel)')
})

test('made editable in a downloaded language, no text is there twice', async () => {
  await run('ocr-editable')
  await press('[aria-label="Download Latin"]')
  await press('.button-main:enabled')
  await notice('Recognized')
  assert.deepEqual(await page.evaluate('__vellumora.settings.ocrLangs'), ['eng', 'lat'])
  // There are 18 words again and not 36, although the page already had the recognized text of the
  // earlier run.
  assert.deepEqual(await wordsOn(0), WORDS)
  assert.equal((await wordsOn(2)).length, 7)
  const shown = await page.evaluate(async () => {
    const { engine, id } = window.__vellumora.doc!
    return (await engine.call('pageWriting', id, 0)).shown.map(({ text }) => text).join('')
  })
  // The pattern spans the end of the first printed line, and expects no blanks between the
  // characters.
  assert.match(shown, /jumpsoverthelazydog/)
  const objects = await page.evaluate(() => {
    const { engine, id } = window.__vellumora.doc!
    return engine.call('objects', id, 3)
  })
  // Objects without text are left out. The fourth page was printed with a tilt of 3, yet the set
  // of angles must hold nothing but 0.
  const angles = objects.filter(({ text }) => text).map(({ angle }) => Math.abs(angle!))
  assert.deepEqual([...new Set(angles)], [0], 'the crooked page has level text')
  assert.deepEqual(await steps(), ['Recognize text', 'Make scanned text editable'])
})
