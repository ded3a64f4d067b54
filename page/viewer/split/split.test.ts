// Two views of one document, its guides, and further windows, in the real program.
import assert from 'node:assert/strict'
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { PDFDocument } from '@cantoo/pdf-lib'
import type { Page } from 'puppeteer-core'
import { testFolder } from '../../../host/testing'
import { makePdf } from '../../../tests/pdf'
import { openProgram } from '../../../tests/window'
import type { AppStore } from '../../core/app'

declare global {
  interface Window {
    __vellumora: AppStore
  }
}

const file = join(testFolder(), 'pages.pdf')
writeFileSync(
  file,
  await makePdf(Array.from({ length: 20 }, (_, at) => ({ text: [`Page ${at + 1} of pears`] })))
)
/**
 * All tests share this window and run in order, so each starts with the documents, zoom and place
 * that the one before it left.
 */
const program = await openProgram([file])
const { page } = program
await page.waitForSelector('.page:not([data-blank])')

/**
 * Sent as source text that runs in the page, hence the quoting of the id.
 */
const run = (id: string) => page.evaluate(`__vellumoraCmds.run(${JSON.stringify(id)})`)
/** The zoom and the page of each half. */
const halves = () =>
  page.evaluate(() => window.__vellumora.doc!.views.map(({ view }) => [view.zoom, view.page]))
/**
 * Clicks the middle of a half, 0 for the first, which brings it to the front so that the next
 * commands go there.
 */
const clickIn = async (half: number) => {
  const [element] = (await page.$$('.doc-half')).slice(half)
  await element!.click()
}

test('the halves of a split view zoom and move apart, and share every edit and its Undo', async () => {
  // The second half begins with a copy of the first one's view, so this gives both a zoom of 1.
  await run('zoom-actual')
  await run('split-view')
  await page.waitForSelector('.doc-half + .split-line + .doc-half .page:not([data-blank])')
  await clickIn(1)
  await run('zoom-in')
  await run('page-last')
  // Pages count from 0, so 19 is the last of the 20.
  await page.waitForSelector('.split-line + .doc-half .page[data-page="19"]')
  assert.deepEqual(await halves(), [
    [1, 0],
    [1.1, 19]
  ])

  await clickIn(0)
  await run('page-next')
  await page.waitForFunction(() => window.__vellumora.doc!.view.page === 1)
  assert.deepEqual((await halves())[1], [1.1, 19])
  await run('split-view-tb')
  assert.deepEqual((await halves())[1], [1.1, 19], 'another direction keeps the second half')

  // The front half stands on page 1, so that page turns: its width of 612 becomes 792, the former
  // height.
  await run('pages-rotate-cw')
  await page.waitForFunction(() => window.__vellumora.doc!.pages[1]!.w === 792)
  // Undone from the other half than the one that made the edit, as both share one history.
  await clickIn(1)
  await run('undo')
  await page.waitForFunction(() => window.__vellumora.doc!.pages[1]!.w === 612)
  // The same direction again ends the split. The first half stays with its zoom of 1 and page 1,
  // although the second was worked in last.
  await run('split-view-tb')
  await page.waitForFunction(() => document.querySelectorAll('.doc-half').length === 1)
  assert.deepEqual(await halves(), [[1, 1]])
})

test('a field is filled in where it was clicked, and shows in both halves', async () => {
  const form = join(testFolder(), 'form.pdf')
  const addFields = (pdf: PDFDocument) => {
    // The fields stand at y 600 and 510, both on page 0.
    for (const [at, name] of ['First', 'Second'].entries())
      pdf
        .getForm()
        .createTextField(name)
        .addToPage(pdf.getPage(0), { x: 72, y: 600 - 90 * at })
  }
  writeFileSync(form, await makePdf([{}], addFields))
  await page.evaluate(path => window.__vellumora.openPath(path), form)
  await run('split-view')
  // Keeps the selectors to the column that shows, as pages.pdf is still open too.
  const column = '.doc-column:not([hidden])'
  const fill = async (half: string, name: string) => {
    await page.locator(`${column} ${half} .page-field[title="${name}"]`).click()
    // The input has to appear in the half that was clicked, not in the other one.
    await page.waitForSelector(`${column} ${half} .field-layer input`)
    await page.keyboard.type(`My ${name}`)
  }
  await fill('.split-line + .doc-half', 'First')
  // 'First' got no Enter, so moving on to a field in the other half has to keep its text.
  await fill('.doc-half:first-child', 'Second')
  await page.keyboard.press('Enter')
  await page.waitForFunction(async () => {
    const { engine, id } = window.__vellumora.doc!
    const text = await engine.call('textWithAnswers', id, 0)
    return text.includes('My First') && text.includes('My Second')
  })
  // Leaves pages.pdf as the only document for the tests that follow.
  await page.evaluate(() => window.__vellumora.closeDoc(window.__vellumora.doc!, false))
})

test('a guide is dragged out of a ruler onto a page, and nowhere else', async () => {
  await run('page-first')
  await run('view-rulers')
  const ruler = (await (await page.waitForSelector('.ruler-top'))!.boundingBox())!
  const sheet = (await (await page.$('.page[data-page="0"]'))!.boundingBox())!
  // Presses inside the top ruler and lets go at the given window height, 50 pixels in from the
  // sheet's left edge.
  const drag = async (y: number) => {
    await page.mouse.move(ruler.x + 200, ruler.y + 10)
    await page.mouse.down()
    await page.mouse.move(sheet.x + 50, y, { steps: 3 })
    await page.mouse.up()
  }
  await drag(sheet.y + 96)
  // Let go on the ruler, this drag must add no guide.
  await drag(ruler.y + 5)
  const guides = await page.evaluate(() => window.__vellumora.doc!.guides!)
  assert.deepEqual(guides.x, [])
  // At zoom 1, 96 pixels down the sheet are 72 points.
  assert.deepEqual(guides.y.map(Math.round), [72])
  await page.waitForSelector('.page-guides line')
  // Turns the rulers off again.
  await run('view-rulers')
})

/** What the window shows, once it has a document. */
async function shown(window: Page) {
  // The parameter hides the global `window` from the type checker, so the callbacks, which run in
  // the page, reach it through `globalThis`.
  await window.waitForFunction(() => globalThis.window.__vellumora.doc)
  return window.evaluate(() => {
    const { name, path, dirty, view } = globalThis.window.__vellumora.doc!
    return { name, path, dirty, page: view.page, zoom: view.zoom }
  })
}

test('a document moves to a new window with its changes and its place', async () => {
  // The test before went to page 0, so that is the page that turns, and its width of 792 is looked
  // for in the new window.
  await run('pages-rotate-cw')
  await page.waitForFunction(() => window.__vellumora.doc!.dirty)
  await run('page-last')
  await run('move-to-window')
  const second = await program.nextPage()
  const now = await shown(second)
  assert.deepEqual(now, { name: 'pages.pdf', path: file, dirty: true, page: 19, zoom: 1 })
  assert.equal(await second.evaluate(() => window.__vellumora.doc!.pages[0]!.w), 792)
  await page.waitForFunction(() => !window.__vellumora.docs.length)
})

test('a document that the new window cannot open stays where it is', async () => {
  await page.evaluate(path => window.__vellumora.openPath(path), file)
  // The first window has the document open already; only the new one will miss the file.
  rmSync(file)
  program.expectError(/could not open pages\.pdf\. ENOENT/)
  // Awaited only after the new window has shown its message, so that window can be watched while
  // the move is under way.
  const moving = run('move-to-window')
  const second = await program.nextPage()
  await second.waitForFunction(() => window.__vellumora.toasts.length)
  await moving
  assert.equal(await page.evaluate(() => window.__vellumora.docs.length), 1)
})
