// Find and replace in the real window.
import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { judge, needs } from '../../../tests/judges'
import { makePdf } from '../../../tests/pdf'
import { openProgram } from '../../../tests/window'

/**
 * Drives the find and replace dialog in one open window, on a two-page PDF in a temporary folder.
 * The three tests share the window, the document and its edits, so their order matters: the second
 * looks for the green that the first has put in, and the third needs the long run of letters that
 * both leave alone. Results are read from toasts, the saved file and the engine's objects.
 */
const folder = mkdtempSync(join(tmpdir(), 'vellumora-replacing-'))
after(() => rmSync(folder, { recursive: true, force: true }))
const file = join(folder, 'a.pdf')
/**
 * The last test needs this run: (a+)+$ can't match before the exclamation mark, so a backtracking
 * search tries every way to split the 40 letters, 2^39 from the first one alone.
 */
const text = [`red reddish ${'a'.repeat(40)}!`, 'Red and red']
writeFileSync(file, await makePdf([{ text }, { text: ['red'] }]))
const { page } = await openProgram([file])
await page.waitForSelector('.page:not([data-blank])')

const button = (label: string) =>
  page.waitForSelector(`.modal ::-p-xpath(.//button[normalize-space()="${label}"][not(@disabled)])`)
const press = async (label: string) => (await button(label))!.click()
/**
 * The triple click selects what the field holds, so that typing replaces it.
 */
async function type(label: string, typed: string): Promise<void> {
  const field = (await page.waitForSelector(`.modal [aria-label="${label}"]`))!
  await field.click({ count: 3 })
  await page.keyboard.type(typed)
}
/**
 * A toast left from an earlier step would match too, so each step waits for different words.
 */
const notice = (start: string) =>
  page.waitForFunction(
    start => window.__vellumora.toasts.some(({ text }) => text.startsWith(start)),
    {},
    start
  )

test(
  'the chosen places are replaced, then all, each in one undo step',
  needs('pdftotext'),
  async () => {
    await page.evaluate("void window.__vellumoraCmds.run('find-replace')")
    await type('Find', 'red')
    await type('Replace with', 'green')
    await press('Find all')
    // Three on page 1, in either case, and one on page 2; "reddish" is no match.
    await page.waitForSelector('::-p-text(4 found)')
    await (await page.$('[aria-label="Replace on page 1"]'))!.click()
    await press('Replace chosen (3)')
    await notice('Replaced 3 times.')
    await page.waitForSelector('::-p-text(1 found)')
    await press('Replace all')
    await notice('Replaced 1 time.')
    await page.waitForSelector('.modal', { hidden: true })
    await page.evaluate("window.__vellumoraCmds.run('save')")
    await notice('Saved')
    const words = judge('pdftotext', readFileSync(file), '-').split(/\s+/)
    assert.deepEqual(
      words.filter(word => /red|green/i.test(word)),
      ['green', 'reddish', 'green', 'green', 'green']
    )
    const steps = await page.evaluate(() =>
      window.__vellumora.doc!.undoStack.map(({ label }) => label)
    )
    assert.deepEqual(steps, ['Replace "red"', 'Replace "red"'])
  }
)

test('a text of which nothing is left goes from its page', async () => {
  await page.evaluate("void window.__vellumoraCmds.run('find-replace')")
  await type('Find', 'green')
  await press('Replace all')
  await notice('Replaced 4 times.')
  const left = await page.evaluate(async () => {
    const { engine, id } = window.__vellumora.doc!
    const pages = await Promise.all([0, 1].map(at => engine.call('objects', id, at)))
    return pages.map(objects => objects.map(({ text }) => text?.trim()))
  })
  // Page 1 keeps what stood around each green. Page 2 held nothing else, so its block is deleted.
  assert.deepEqual(left, [[`reddish ${'a'.repeat(40)}!`, 'and'], []])
})

test('a pattern that never ends is stopped, and the window goes on', async () => {
  await page.evaluate("void window.__vellumoraCmds.run('find-replace')")
  await (await page.waitForSelector('.modal ::-p-text(Pattern)'))!.click()
  await type('Find', '(')
  await page.waitForSelector('.modal ::-p-text(That pattern is not valid)')
  await type('Find', '(a+)+$')
  await press('Find all')
  // The search gives up after LIMIT_MS, 5 seconds; the dialog must still answer afterwards.
  await notice('That pattern takes too long')
  await press('Close')
})
