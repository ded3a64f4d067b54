// The export commands in the real program, with its workers and its picture encoder.
import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { makePdf } from '../../../tests/pdf'
import { makePng } from '../../../tests/picture-files'
import { openProgram } from '../../../tests/window'

/**
 * All tests share this folder and the one open program, so files and remembered choices from one
 * test are still there in the next.
 */
const folder = mkdtempSync(join(tmpdir(), 'vellumora-export-'))
after(() => rmSync(folder, { recursive: true, force: true }))

/**
 * Ten pages make the picture numbers two digits wide, as in "in-01.png".
 */
const pages = Array.from({ length: 10 }, (_, i) => ({
  text: [`Page ${i + 1}`],
  size: [200, 200] as [number, number]
}))
/**
 * Only the first page gets a picture, so a Markdown export has exactly one to save.
 */
const pdf = await makePdf(pages, async doc => {
  const image = await doc.embedPng(makePng(40, 40, () => [200, 0, 0]))
  doc.getPage(0).drawImage(image, { x: 20, y: 20, width: 40, height: 40 })
})
writeFileSync(join(folder, 'in.pdf'), pdf)
const { page, expectError } = await openProgram([join(folder, 'in.pdf')])
await page.waitForSelector('.page:not([data-blank])')

/** Runs a command up to its dialog, with the system's dialogs answering this name in the folder. */
async function openDialog(kind: string, name: string) {
  // As JSON, the path is a valid string literal in the code below, even with backslashes or quotes
  // in it.
  const path = JSON.stringify(join(folder, name))
  // Old toasts are cleared so that `finish` can't take an earlier notice for its own. `void` keeps
  // `evaluate` from waiting for the command, which itself waits for the dialog.
  await page.evaluate(`__vellumora.toasts.length = 0
    window.__velmTest = { saveDialog: async () => ${path}, openDialog: async () => [${path}] }
    void __vellumoraCmds.run('export-${kind}')`)
  await page.waitForSelector('.modal .button-main:enabled')
}

async function finish(): Promise<unknown> {
  await page.focus('.modal select')
  await page.keyboard.press('Enter')
  return (await page.waitForFunction('__vellumora.toasts.at(-1)?.text')).jsonValue()
}

test('pictures are numbered and replace no file', async () => {
  // Takes the name of the first picture, so page 1 must go to "in-01 (2).png". Byte 16 of a PNG
  // begins its width: 200 × 150 / 72 is 416.7, so 417 pixels.
  writeFileSync(join(folder, 'in-01.png'), 'mine')
  await openDialog('images', '')
  assert.equal(await finish(), 'Saved 10 pictures.')
  assert.equal(readFileSync(join(folder, 'in-01.png'), 'utf8'), 'mine')
  // 200 points at 150 dpi.
  assert.equal(readFileSync(join(folder, 'in-01 (2).png')).readUInt32BE(16), 417)
})

test('Markdown links to its pictures, and the choices are remembered', async () => {
  await openDialog('markdown', 'my (notes).md')
  assert.equal(await finish(), 'Saved my (notes).md.')
  const text = readFileSync(join(folder, 'my (notes).md'), 'utf8')
  assert.ok(
    text.startsWith(
      'Page 1\n\n![Picture 1](my%20%28notes%29_files/picture-1.png)\n\n---\n\nPage 2'
    ),
    text
  )
  assert.deepEqual(readdirSync(join(folder, 'my (notes)_files')), ['picture-1.png'])

  await openDialog('markdown', 'bare.md')
  // Markdown shows a single check box, the one for pictures.
  await page.click('.modal input[type=checkbox]')
  // Until the dialog is drawn again, its OK would still pass on the old choices.
  await page.waitForSelector('.modal input[type=checkbox]:not(:checked)')
  await finish()
  // Nothing is clicked this time, so the pictures can be missing only because the last choice was
  // stored.
  await openDialog('markdown', 'again.md')
  await finish()
  assert.doesNotMatch(readFileSync(join(folder, 'again.md'), 'utf8'), /Picture/)
})

test('a target that cannot be written is reported', async () => {
  // "in.pdf" is a file, so no path can lie below it and writing fails.
  expectError(/could not export\. ENOTDIR/)
  await openDialog('word', 'in.pdf/out.docx')
  assert.match(String(await finish()), /^Vellumora could not export\./)
})

test('a form that builds its own pages is not exported as its placeholder', async () => {
  // The command is awaited in full, so it has to end without a dialog. The old form type is put
  // back for the next test.
  const notice = await page.evaluate(`(async () => {
    const { doc } = __vellumora
    const { formType } = doc.info
    doc.info.formType = 2
    await __vellumoraCmds.run('export-word')
    doc.info.formType = formType
    return __vellumora.toasts.at(-1).text
  })()`)
  assert.match(String(notice), /normal copy/)
})

test('a cancelled export writes nothing', async () => {
  await openDialog('word', 'cancelled.docx')
  // Cancels while the last of the ten pages is asked for, when the job is well under way but
  // nothing is written yet. The call still goes through.
  await page.evaluate(`{
    const { engine } = __vellumora.doc
    const call = engine.call.bind(engine)
    engine.call = (op, ...args) => {
      if (op === 'pageSource' && args[1] === 9) {
        __vellumora.busy.cancel()
        window.wasCancelled = true
      }
      return call(op, ...args)
    }
  }`)
  // `finish` would wait for a toast, and a cancelled export shows none.
  await page.click('.modal .button-main')
  // Both are needed: the flag is set before the job has ended, and the program isn't busy before
  // it starts either.
  await page.waitForFunction('window.wasCancelled && !__vellumora.busy')
  assert.ok(!readdirSync(folder).includes('cancelled.docx'))
  assert.equal(await page.evaluate('__vellumora.toasts.length'), 0)
})
