// Pages on reused canvases, and what a tab keeps in the background: in the real program.
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { PDFDocument, PDFName, PDFString, rgb } from '@cantoo/pdf-lib'
import { testFolder } from '../../../host/testing'
import { openProgram } from '../../../tests/window'

/** Thirty pages whose red is eight times their index, and a bookmark with a child. */
async function colouredPages(name: string): Promise<string> {
  const pdf = await PDFDocument.create()
  for (let at = 0; at < 30; at++)
    pdf
      .addPage([600, 800])
      .drawRectangle({ width: 600, height: 800, color: rgb((8 * at) / 255, 0, 0) })
  const { context } = pdf
  const child = context.register(context.obj({ Title: PDFString.of('Child') }))
  const parent = context.register(context.obj({ Title: PDFString.of('Parent'), First: child }))
  pdf.catalog.set(PDFName.of('Outlines'), context.register(context.obj({ First: parent })))
  const path = join(testFolder(), name)
  writeFileSync(path, await pdf.save())
  return path
}

const [first, second] = [await colouredPages('first.pdf'), await colouredPages('second.pdf')]
const { page } = await openProgram([first])
await page.waitForSelector('.page:not([data-blank])')

const SHOWN = '.doc-column:not([hidden])'
const go = (to: number) => page.evaluate(`__vellumoraGo(__vellumora.doc, ${to})`)

/** Waits until a page's canvas shows that page's own colour, down to its last pixel. */
const shows = (at: number, canvas = '.page-picture canvas') =>
  page.waitForFunction(
    (selector, red) => {
      const found = document.querySelector<HTMLCanvasElement>(selector)
      if (!found || found.width < 600) return false
      const { data } = found.getContext('2d')!.getImageData(found.width - 2, found.height - 2, 1, 1)
      return Math.abs(data[0]! - red) < 2 && data[1] === 0
    },
    {},
    `${SHOWN} .page[data-page="${at}"] ${canvas}`,
    8 * at
  )

test('every page shows its own pixels, on canvases and buffers that others had before', async () => {
  for (const at of [5, 10, 15, 20, 25, 1, 12]) {
    await go(at)
    await shows(at)
  }
  await page.evaluate(() => window.__vellumora.doc!.invalidate([12]))
  await shows(12)
})

test('a deep zoom gets its tile, which is larger than the buffers so far', async () => {
  await page.evaluate(
    'Object.assign(__vellumora.doc.view, { fit: null, zoom: 6 }), __vellumora.doc.touch()'
  )
  await shows(12, '.page-tile:not([hidden])')
  await page.evaluate("__vellumora.doc.view.fit = 'width', __vellumora.doc.touch()")
  await page.waitForSelector('.page[data-page="12"] .page-tile[hidden][width="0"]')
})

test('after a deep zoom, the pictures of pages out of view go', async () => {
  await page.evaluate(
    'Object.assign(__vellumora.doc.view, { fit: null, zoom: 6 }), __vellumora.doc.touch()'
  )
  for (const at of [20, 24, 28]) {
    await go(at)
    await page.waitForFunction(at => window.__vellumora.doc!.bitmaps.get(at)?.h === 3200, {}, at)
  }
  await page.waitForFunction(() => {
    const { bitmaps } = window.__vellumora.doc!
    return bitmaps.has(28) && !bitmaps.has(20) && !bitmaps.has(24)
  })
  await page.evaluate("__vellumora.doc.view.fit = 'width', __vellumora.doc.touch()")
})

test('a page that is turned shows its old picture, turned as well, until the new one is there', async () => {
  await go(3)
  await shows(3)
  // Nothing is drawn for now.
  await page.evaluate(
    '__vellumora.doc.queue.add = () => {}, __vellumoraCmds.run("pages-rotate-cw")'
  )
  const corners = () =>
    page.$$eval('.page[data-page="3"], .page[data-page="3"] .page-picture', elements =>
      elements.map(element => {
        const { x, y, width, height } = element.getBoundingClientRect()
        return [x, y, width, height].map(Math.round)
      })
    )
  const isTurned = (rotation: string) =>
    page.waitForFunction(
      rotation => {
        const picture = document.querySelector<HTMLElement>('.page[data-page="3"] .page-picture')
        return picture?.firstChild && picture.style.transform.includes(rotation)
      },
      {},
      rotation
    )
  await isTurned('rotate(90deg)')
  const [sheet, picture] = await corners()
  assert.deepEqual(picture, sheet)
  assert.ok(sheet![2]! > sheet![3]!)

  await page.evaluate(() => {
    const doc = window.__vellumora.doc!
    delete (doc.queue as Partial<typeof doc.queue>).add
    doc.invalidate([3])
  })
  await page.waitForFunction(() => {
    const picture = document.querySelector<HTMLElement>('.page[data-page="3"] .page-picture')!
    const canvas = picture.querySelector('canvas')!
    return !picture.style.transform && canvas.width > canvas.height
  })
  await page.evaluate('__vellumora.doc.undo()')
  await shows(3)
})

test('a tab in the background keeps its page and its unfolded bookmarks', async () => {
  await page.click('#pane-bookmarks, [aria-label="Bookmarks"].pane-rail-button')
  await page.locator('.bookmark-fold').click()
  await go(8)
  await shows(8)
  await page.evaluate(async path => void (await window.__vellumora.openPath(path)), second)
  await shows(0)
  await page.waitForSelector('.bookmark[aria-expanded="false"]')
  assert.equal(await page.evaluate(() => window.__vellumora.docs[0]!.view.page), 8)

  await page.evaluate(async path => void (await window.__vellumora.openPath(path)), first)
  await page.waitForSelector('.bookmark[title="Child"]')
  await shows(8)
  assert.equal(await page.evaluate(() => window.__vellumora.doc!.view.page), 8)
})
