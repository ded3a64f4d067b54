// Find & redact and the clean-up after it, in the real window.
import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { judge, needs } from '../../../tests/judges'
import { makePdf } from '../../../tests/pdf'
import { openProgram } from '../../../tests/window'

test(
  'an endless pattern is ended, and a found word leaves the saved file',
  needs('qpdf', 'pdftotext'),
  async t => {
    const folder = mkdtempSync(join(tmpdir(), 'vellumora-redact-'))
    t.after(() => rmSync(folder, { recursive: true, force: true }))
    const path = join(folder, 'letter.pdf')
    const text = ['Dear Zanzibar', `${'a'.repeat(60)}!`]
    writeFileSync(path, await makePdf([{ text }], pdf => pdf.setSubject('Zanzibar')))
    const { page } = await openProgram([path])
    const run = (id: string) => page.evaluate(`void __vellumoraCmds.run('${id}')`)
    const press = (label: string) =>
      page.locator(`::-p-xpath(//*[@role="dialog"]//button[.="${label}"])`).click()
    const notice = (words: string) => page.waitForSelector(`::-p-text(${words})`)

    await page.waitForSelector('canvas')
    await run('redact-mark')
    await page.waitForFunction("__vellumora.ui.tool === 'redact'")
    await run('redact-search')
    await page.locator('[aria-label="Words or phrases"]').fill('Zanzibar')
    await page.type('[aria-label="Pattern"]', '(a+)+$\n')
    await notice('takes too long')
    await page.locator('[aria-label="Pattern"]').fill('x')
    await press('Find')
    await press('Mark 1 for redaction')
    await notice('Marked 1 place')
    await run('redact-apply')
    for (const label of ['Apply', 'Clean up…', 'Remove']) await press(label)
    await notice('Removed document properties and metadata. Save')
    await run('save')
    await notice('Saved letter.pdf')

    const saved = readFileSync(path)
    assert.match(judge('pdftotext', saved, '-'), /^Dear\s+a+!/)
    assert.doesNotMatch(judge('qpdf', '--qdf', saved, '-'), /Zanzibar|005a0061006e/i)
  }
)
