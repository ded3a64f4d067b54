// Find & redact and the clean-up after it, in the real window.
import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { judge, needs } from '../../../tests/judges'
import { makePdf } from '../../../tests/pdf'
import { openProgram } from '../../../tests/window'

// Follows one word through search, marking, applying, clean-up and saving, then looks for it in
// the file on disk. The steps build on each other, so each waits for its notice or state before
// the next.
test(
  'an endless pattern is ended, and a found word leaves the saved file',
  needs('qpdf', 'pdftotext'),
  async t => {
    const folder = mkdtempSync(join(tmpdir(), 'vellumora-redact-'))
    t.after(() => rmSync(folder, { recursive: true, force: true }))
    const path = join(folder, 'letter.pdf')
    // The closing "!" keeps the pattern below from matching at the end. A run of 60 letters can be
    // split into groups in 2^59 ways, so trying them all would not end in practice.
    const text = ['Dear Zanzibar', `${'a'.repeat(60)}!`]
    // The word also stands in the document's subject, so redacting the page alone would not pass
    // the last check.
    writeFileSync(path, await makePdf([{ text }], pdf => pdf.setSubject('Zanzibar')))
    const { page } = await openProgram([path])
    // "void" drops the command's promise, so the test goes on at once and can press buttons in a
    // dialog the command may be waiting for.
    const run = (id: string) => page.evaluate(`void __vellumoraCmds.run('${id}')`)
    // Compares the whole label and looks only inside dialogs. The locator waits for the button, so
    // dialogs that open one after another need no extra wait.
    const press = (label: string) =>
      page.locator(`::-p-xpath(//*[@role="dialog"]//button[.="${label}"])`).click()
    const notice = (words: string) => page.waitForSelector(`::-p-text(${words})`)

    await page.waitForSelector('canvas')
    const hasPicture = (wanted: boolean) =>
      page.waitForFunction(`!!__vellumora.recent[0]?.thumb === ${wanted}`, { polling: 50 })
    await hasPicture(true)
    await run('redact-mark')
    await page.waitForFunction("__vellumora.ui.tool === 'redact'")
    await run('redact-search')
    await page.locator('[aria-label="Words or phrases"]').fill('Zanzibar')
    // The line break at the end presses Enter, which starts the search.
    await page.type('[aria-label="Pattern"]', '(a+)+$\n')
    await notice('takes too long')
    // Replaces the slow pattern with one that matches nothing in this letter, so the count of 1
    // below comes from the typed word.
    await page.locator('[aria-label="Pattern"]').fill('x')
    await press('Find')
    await press('Mark 1 for redaction')
    await notice('Marked 1 place')
    await run('redact-apply')
    for (const label of ['Apply', 'Clean up…', 'Remove']) await press(label)
    await notice('Removed document properties and metadata. Save')
    // The file isn't redacted yet, and won't be if the document is saved elsewhere.
    await hasPicture(false)
    await run('save')
    await notice('Saved letter.pdf')
    await hasPicture(true)

    const saved = readFileSync(path)
    // The rest of the page must survive: an empty page would pass the next check too.
    assert.match(judge('pdftotext', saved, '-'), /^Dear\s+a+!/)
    // qpdf's QDF form unpacks compressed streams, so a leftover in one can't go unnoticed.
    assert.doesNotMatch(judge('qpdf', '--qdf', saved, '-'), /Zanzibar|005a0061006e/i)
  }
)

// Runs both ways of choosing the command on the same page, each with a fresh selection.
test('"Mark for redaction" marks the selected words, wherever it is chosen', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'vellumora-redact-'))
  t.after(() => rmSync(folder, { recursive: true, force: true }))
  const path = join(folder, 'letter.pdf')
  writeFileSync(path, await makePdf([{ text: ['Account 12345678'] }]))
  const { page } = await openProgram([path])
  await page.setViewport({ width: 1500, height: 1000 })
  await page.waitForSelector('.page canvas')
  const button = '.ribbon-body [data-cmd="redact-mark"]'
  const ways = {
    async button() {
      await page.locator('.ribbon-tab[data-tab="protect"]').click()
      await page.locator(button).click()
    },
    async 'search box'() {
      await page.locator('.tell-me input').fill('Mark for redaction')
      await page.locator('.tell-me-list ::-p-text(Mark for redaction)').click()
    }
  }
  for (const [way, choose] of Object.entries(ways)) {
    const box = (await (await page.$('.page[data-page="0"]'))!.boundingBox())!
    // Screen pixels for each unit of page width: a page 918 pixels wide gives 1.5, so 150 lands
    // 225 pixels from its left edge.
    const ppp = box.width / 612
    // Otherwise a quick second double click on the word goes on from the first and takes the line.
    await page.mouse.click(box.x + 300 * ppp, box.y + 200 * ppp)
    await page.mouse.move(box.x + 150 * ppp, box.y + 68 * ppp)
    // The double click can select a word only once the page's text is there.
    await page.waitForFunction('__vellumora.doc.cachedText(0)')
    await page.mouse.click(box.x + 150 * ppp, box.y + 68 * ppp, { count: 2 })
    await page.waitForFunction("__vellumora.doc.sel?.kind === 'text'")
    await choose()
    await page.waitForFunction("__vellumora.doc.undoLabel === 'Mark for redaction'")
    const marks = await page.evaluate(async () => window.__vellumora.doc!.annots(0))
    // Exactly one mark, holding the number without "Account". The name of the way tells which one
    // failed.
    assert.deepEqual(
      marks.map(({ contents }) => contents),
      ['12345678'],
      way
    )
    // Takes the mark back, or the second way would find two.
    await page.evaluate(() => window.__vellumora.doc!.undo())
  }
})
