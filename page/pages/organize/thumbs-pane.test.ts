// The pane of thumbnails and the organise view in the real program.
import assert from 'node:assert/strict'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { RenderOptions } from '../../../engine/types'
import { testFolder } from '../../../host/testing'
import { makePdf } from '../../../tests/pdf'
import { openProgram } from '../../../tests/window'

const folder = testFolder()
const file = join(folder, 'pages.pdf')
writeFileSync(file, await makePdf([...'ABCDEFGHIJKL'].map(letter => ({ text: [letter] }))))

const { page } = await openProgram([file])

/** Waits until every thumbnail has its picture and nothing more is being drawn. */
const allDrawn = () =>
  page.waitForFunction(() => {
    const doc = window.__vellumora.doc
    const shown = document.querySelectorAll('.thumb').length
    return shown > 2 && doc?.thumbs.size === shown && !doc.queue.running
  })

test('each thumbnail is drawn once', async () => {
  await allDrawn()
  const asked = await page.evaluateHandle(() => {
    const doc = window.__vellumora.doc!
    const { worker } = doc.engine
    const send = worker.postMessage.bind(worker)
    const pages: number[] = []
    worker.postMessage = (request, transfer) => {
      const [, page, options] = request.args as [string, number, RenderOptions]
      // The viewer's pictures are larger, and that of the recent list has no fields.
      if (request.op === 'bitmap' && options.scale < 0.4 && options.forms) pages.push(page)
      send(request, transfer)
    }
    doc.thumbs.clear()
    doc.touch()
    return pages
  })
  await allDrawn()
  const pages = await asked.jsonValue()
  assert.ok(pages.length > 2, `${pages}`)
  assert.deepEqual(pages, [...new Set(pages)])
})

const scrollTop = () => page.$eval('.viewer', viewer => viewer.scrollTop)

async function untilPages(letters: string) {
  await page.waitForFunction(
    async wanted => {
      const doc = window.__vellumora.doc!
      const texts = await Promise.all(doc.pages.map((_, i) => doc.text(i).catch(() => null)))
      return texts.map(text => text?.chars[0]).join('') === wanted
    },
    { polling: 50 },
    letters
  )
}

test('PageDown after a click on a thumbnail scrolls the document, and leaves the page', async () => {
  await page.click('#thumb-1')
  const before = await scrollTop()
  await page.keyboard.press('PageDown')
  await page.waitForFunction(
    top => document.querySelector('.viewer')!.scrollTop > top + 200,
    {},
    before
  )
  // "Delete pages" must not delete a page that was only clicked to go there, long ago.
  await page.keyboard.press('End')
  await page.waitForSelector('#thumb-11.on')
  assert.equal(await page.$('.thumb[aria-selected=true]'), null)
})

test('deleting an earlier page keeps the reading place', async () => {
  const heightOnScreen = (index: number) =>
    page.$eval(`.viewer .page[data-page="${index}"]`, shown => shown.getBoundingClientRect().top)
  await page.evaluate(() => {
    const doc = window.__vellumora.doc!
    doc.sel = { kind: 'pages', pages: [0] }
    doc.goTo({ page: 5, y: 200 })
  })
  await page.waitForSelector('.viewer .page[data-page="5"]')
  const before = await heightOnScreen(5)
  await page.evaluate("__vellumoraCmds.run('pages-delete')")
  await untilPages('BCDEFGHIJKL')
  assert.ok(Math.abs((await heightOnScreen(4)) - before) < 2)
})

test('several selected pages are dragged together in the grid', async () => {
  await page.evaluate("__vellumoraGo(__vellumora.doc, 0), __vellumoraCmds.run('pages-organize')")
  const middle = async (index: number) =>
    (await page.waitForSelector(`.organize #thumb-${index}`))!.clickablePoint()
  const [from, to] = [await middle(0), await middle(3)]
  await page.click('#thumb-0')
  await page.keyboard.down('Shift')
  await page.click('#thumb-1')
  await page.keyboard.up('Shift')
  await page.mouse.move(from.x, from.y + 20)
  await page.mouse.down()
  await page.mouse.move(to.x + 30, to.y, { steps: 3 })
  await page.mouse.up()
  await untilPages('DEBCFGHIJKL')
})

test('dropped files become pages where they are dropped, and do not open', async () => {
  const files = ['X', 'Y'].map(letter => join(folder, `${letter}.pdf`))
  for (const [i, path] of files.entries())
    writeFileSync(path, await makePdf([{ text: ['XY'[i]!] }]))
  const { x, y } = await (await page.$('#thumb-1'))!.clickablePoint()
  const session = await page.createCDPSession()
  const data = { items: [], files, dragOperationsMask: 1 }
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await session.send('Input.dispatchDragEvent', { type, x: x - 30, y, data })
  await untilPages('DXYEBCFGHIJKL')
  assert.equal(await page.evaluate(() => window.__vellumora.docs.length), 1)
})

test('Delete in the grid shows a current page that is out of sight, and leaves it', async () => {
  await page.setViewport({ width: 720, height: 600 })
  await page.focus('.thumbs-grid')
  await page.keyboard.press('End')
  await page.waitForSelector('#thumb-12[aria-selected=true]')
  await page.keyboard.press('Escape')
  await page.waitForSelector('#thumb-12[aria-selected=false]')
  await page.$eval('.thumbs-grid', grid => grid.scrollTo(0, 0))
  await page.waitForSelector('#thumb-12', { hidden: true })
  await page.keyboard.press('Delete')
  await page.waitForSelector('#thumb-12[aria-selected=true]')
  await untilPages('DXYEBCFGHIJKL')
  await page.keyboard.press('Home')
  await page.waitForSelector('#thumb-1')
})

test('extracted pages never replace a file in the folder', async () => {
  const taken = join(folder, 'pages - page 2.pdf')
  writeFileSync(taken, 'precious')
  await page.evaluate(chosen => {
    window.__velmTest = { openDialog: async () => [chosen] }
  }, folder)
  await page.click('#thumb-1')
  await page.evaluate("void __vellumoraCmds.run('pages-extract')")
  await page.locator('::-p-text(Save each page as its own file)').click()
  await page.click('.modal .button-main')
  await page.waitForSelector('::-p-text(Saved 1 file)')
  assert.equal(readFileSync(taken, 'utf8'), 'precious')
  assert.match(readFileSync(join(folder, 'pages - page 2 (2).pdf'), 'latin1'), /^%PDF/)
})

test('a page clicked in the grid is not selected behind the page that shows afterwards', async () => {
  await page.click('#thumb-2')
  await page.waitForSelector('#thumb-2[aria-selected=true]')
  await page.evaluate("__vellumoraCmds.run('pages-organize')")
  await page.waitForSelector('.thumbs-pane .thumb')
  assert.equal(await page.$('.thumb[aria-selected=true]'), null)
})

test('the window goes on when the pane redraws for a document that was just closed', async () => {
  await page.waitForSelector('.thumb')
  await page.evaluate(async () => {
    const app = window.__vellumora
    const list = document.querySelector('.thumbs')!
    await app.closeDoc(app.doc!, false)
    // The pane stays until the window's next frame.
    list.dispatchEvent(new Event('scroll'))
  })
  await page.waitForSelector('.start-page', { timeout: 10_000 })
})
