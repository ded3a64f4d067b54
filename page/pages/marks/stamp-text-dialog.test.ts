// The dialog for text marks in the real program: what it proposes, warns of and remembers.
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { testFolder } from '../../../host/testing'
import { makePdf } from '../../../tests/pdf'
import { openProgram } from '../../../tests/window'

/**
 * Opens the program once on a two-page PDF and drives the dialog for text marks through its
 * commands and controls. The tests share this window and its settings, so they depend on their
 * order: the first puts a footer at the bottom right and Bates numbers at the bottom left, and the
 * second counts on both. What a test adds also moves the remembered start number, which the last
 * test meets again in another document.
 */
const file = join(testFolder(), 'Report.pdf')
writeFileSync(file, await makePdf([{}, {}]))
const { page } = await openProgram([file])
await page.waitForSelector('.page:not([data-blank])')

const POSITION = 'select[aria-label="Position"]'
const add = async (command: string) => {
  // `void` drops what the command returns, so `evaluate` comes back at once and the next step can
  // press the button while the proposal may still be under way.
  await page.evaluate(`__vellumora.toasts = []; void __vellumoraCmds.run('${command}')`)
  await page.locator('.modal .button-main').click()
  // After a successful run the dialog closes only when the marks have been applied, so the pages
  // can be read from here on.
  await page.waitForSelector('.modal', { hidden: true })
}
const bottomTexts = () =>
  page.evaluate(`(async () => {
    const { engine, id } = __vellumora.doc
    const objects = await engine.call('objects', id, 0)
    return objects.filter(({ box }) => box.y > 700).map(({ text, box }) => text + (box.x > 306 ? ' right' : ' left'))
  })()`)

test('Bates numbers go beside the footer, even when nobody waits for the proposal', async () => {
  await add('hf-add')
  await add('bates-add')
  assert.deepEqual(await bottomTexts(), ['Page 1 of 2 right', 'ABC000001 left'])
})

test('a place that is taken is told, and the usual one is remembered', async () => {
  await page.evaluate(`void __vellumoraCmds.run('bates-add')`)
  await page.waitForSelector('.mark-found')
  // The stored request of the first test is read back, so the form starts at the place where the
  // numbers really are, not at the remembered one.
  assert.equal(await page.$eval(POSITION, select => (select as HTMLSelectElement).value), 'bl')
  await page.select(POSITION, 'br')
  await page.waitForSelector(
    '::-p-text(Page 1 and others already have something at the bottom right.)'
  )
  await page.keyboard.press('Escape')
  await page.waitForSelector('.modal', { hidden: true })
  // Escape saves nothing. This `br` comes from the first test, which stamped at `bl` but
  // remembered the usual place.
  const { pos } = (await page.evaluate(`__vellumora.settings.tools['stamp-bates']`)) as {
    pos: string
  }
  assert.equal(pos, 'br')
})

test('pages that the document lacks can still be seen and corrected', async () => {
  await page.evaluate(`void __vellumoraCmds.run('hf-add')`)
  const field = await page.waitForSelector('.modal input[aria-label="Pages"]')
  const { width } = (await field!.boundingBox())!
  await field!.type('99')
  await page.waitForSelector('.field-wrong')
  // The message about a wrong entry must not make the field narrower or wider.
  assert.equal((await field!.boundingBox())!.width, width)
  await page.keyboard.press('Escape')
  await page.waitForSelector('.modal', { hidden: true })
})

test('marks are changed where they are now, also after pages have gone', async () => {
  const other = join(testFolder(), 'Chapters.pdf')
  writeFileSync(other, await makePdf([{}, {}, {}, {}]))
  await page.evaluate(`__vellumora.openPath(${JSON.stringify(other)})`)
  const pages = '.modal input[aria-label="Pages"]'
  await page.evaluate(`void __vellumoraCmds.run('page-numbers')`)
  await page.locator(pages).fill('3-4', { typingThreshold: 0 })
  await page.locator('.modal .button-main:enabled').click()
  await page.waitForSelector('.modal', { hidden: true })
  await page.evaluate(`(async () => {
    const { doc } = __vellumora
    await doc.change('Delete', () => doc.engine.call('deletePages', doc.id, [0, 3]), 'structure')
  })()`)
  await page.evaluate(`void __vellumoraCmds.run('page-numbers')`)
  await page.waitForSelector('.mark-found')
  // Marks were put on pages 3 and 4. Without the first and the last page, old page 3 is now page 2
  // and old page 4 is gone, so the typed range "3-4" must come back as "2".
  assert.equal(await page.$eval(pages, field => (field as HTMLInputElement).value), '2')
  await page.keyboard.press('Escape')
  await page.waitForSelector('.modal', { hidden: true })
})

test('a footer makes room for Bates numbers while somebody types a header', async () => {
  const other = join(testFolder(), 'Other.pdf')
  writeFileSync(other, await makePdf([{}, {}]))
  await page.evaluate(`__vellumora.openPath(${JSON.stringify(other)})`)
  await add('bates-add')
  await page.evaluate(`void __vellumoraCmds.run('hf-add')`)
  // In the same moment, before anything can be proposed.
  await page.locator('.modal .mark-slots textarea').fill('Minutes')
  await page.click('.modal .button-main')
  await page.waitForSelector('.modal', { hidden: true })
  // Two numbers were used up in the first document, so this one starts at 3.
  assert.deepEqual(await bottomTexts(), ['ABC000003 right', 'Page 1 of 2 left'])
  const { slots } = (await page.evaluate(`__vellumora.settings.tools['stamp-header']`)) as {
    slots: Record<string, string>
  }
  // The footer was stamped at the left, yet it is remembered at the right, together with the
  // header typed meanwhile.
  assert.deepEqual([slots.tl, slots.br], ['Minutes', 'Page {page} of {pages}'])
})
