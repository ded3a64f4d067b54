// Scans that lie on their side or upside down, read by the real Tesseract in the real program.
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { degrees, PDFDocument } from '@cantoo/pdf-lib'
import { scannedPdf } from '../../../tests/scanned'
import { openProgram } from '../../../tests/window'

/**
 * Every line has words of three or more letters in a row, the only words that `turnsOf` scores.
 */
const TEXT = [
  'The quick brown fox jumps over',
  'the lazy dog near the river bank',
  'and runs home before dark'
]
/**
 * The position in this list is the page index. The first page stands right already and must not be
 * named in the message.
 */
const STANDING = [0, 90, 180, 270]

test('each page is turned the way it can be read, in one step', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'vellumora-upright-'))
  after(() => rmSync(folder, { recursive: true }))
  const pdf = await PDFDocument.load(await scannedPdf(STANDING.map(() => ({ text: TEXT }))))
  STANDING.forEach((angle, page) => void pdf.getPage(page).setRotation(degrees(angle)))
  // Real letters tell by themselves.
  const printed = pdf.addPage([300, 300])
  // These are drawn letters and not a picture, so the engine's `textTurns` answers for this page
  // and no text recognition is needed. They run upwards, so one clockwise quarter turn levels
  // them.
  printed.drawText('Sideways '.repeat(20), { size: 3, y: 100, rotate: degrees(90) })
  const file = join(folder, 'scan.pdf')
  writeFileSync(file, await pdf.save())
  const { page } = await openProgram([file])
  await page.waitForSelector('.page:not([data-blank])')
  // `rot` counts quarter turns: the scans come back to 0, while the page of drawn letters goes
  // from 0 to 1. Four turned pages must still leave a single undo step.
  await page.evaluate(`__vellumoraCmds.run('pages-auto-rotate')`)
  assert.deepEqual(
    await page.evaluate(`[
      __vellumora.toasts.at(-1).text,
      ...__vellumora.doc.pages.map(({ rot }) => rot),
      __vellumora.doc.undoStack.length
    ]`),
    ['Turned 4 pages upright (pages 2, 3, 4, 5).', 0, 0, 0, 0, 1, 1]
  )
})
