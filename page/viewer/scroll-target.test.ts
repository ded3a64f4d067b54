// Where the view goes and what it keeps in place, in the real program.
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { testFolder } from '../../host/testing'
import { makePdf } from '../../tests/pdf'
import { openProgram } from '../../tests/window'
import type { AppStore } from '../core/app'

declare global {
  interface Window {
    __vellumora: AppStore
  }
}

/**
 * Each page carries the file's name and its number from 1, which makes its text unique among all
 * the documents here.
 */
const pdf = async (name: string, sizes: [number, number][]) => {
  const path = join(testFolder(), name)
  writeFileSync(path, await makePdf(sizes.map((size, i) => ({ size, text: [`${name} ${i + 1}`] }))))
  return path
}
const letter: [number, number] = [612, 792]
const plain = await pdf('plain.pdf', Array(30).fill(letter))
const another = await pdf('another.pdf', [letter, letter])
/**
 * The indexes 0, 3, 6 and so on are large sheets, the others letter size, so neighbours need
 * different zooms to fit.
 */
const mixed = await pdf(
  'mixed.pdf',
  Array.from({ length: 30 }, (_, i) => (i % 3 ? letter : [1600, 2400]))
)

const program = await openProgram([plain])
const { page } = program
await page.waitForSelector('.page:not([data-blank])')
// The second document gets a tab of its own: from here on 0 is plain.pdf and 1 is mixed.pdf, in
// `show` and in `docs`.
await page.evaluate(async path => {
  await window.__vellumora.openPath(path)
}, mixed)

/**
 * Each tab keeps its column in the document while hidden, so a plain `.viewer` could match one in
 * the background.
 */
const SHOWN = '.doc-column:not([hidden]) .viewer'
const run = (id: string) => page.evaluate(`__vellumoraCmds.run('${id}')`)
const show = (tab: number) => page.evaluate(tab => window.__vellumora.setActive(tab), tab)
const setView = (change: object) =>
  page.evaluate(change => {
    const doc = window.__vellumora.doc!
    Object.assign(doc.view, change)
    doc.touch()
  }, change)
/** How far below the view's top a page begins; waits until the view has stayed there for some frames. */
const topOf = (index: number) =>
  page.evaluate(
    async (shown, index) => {
      // Null while the page has no element in the view.
      const measure = () => {
        const view = document.querySelector(shown)!
        const sheet = view.querySelector(`.page[data-page="${index}"]`)
        return sheet && sheet.getBoundingClientRect().top - view.getBoundingClientRect().top
      }
      let last = measure()
      for (let still = 0; still < 10; ) {
        await new Promise(requestAnimationFrame)
        const now = measure()
        // Ten equal frames in a row are needed, and any movement starts the count again. A glide
        // or a late layout is thus over before the place is returned.
        still = now === last ? still + 1 : 0
        last = now
      }
      return last === null ? null : Math.round(last)
    },
    SHOWN,
    index
  )
const currentPage = () => page.$eval('.status-page', field => (field as HTMLInputElement).value)

test('a tab in the background shows the page that it was told to show', async () => {
  await show(0)
  // Told while the other tab is in front, so the view can only go there once its tab is shown.
  await page.evaluate(() => window.__vellumora.docs[1]!.goTo({ page: 20 }))
  await show(1)
  await page.waitForSelector(`${SHOWN} .page[data-page="20"]`)
  assert.deepEqual([await topOf(20), await currentPage()], [10, '21'])
})

test('a glide that another tab interrupts has arrived when its tab is back', async () => {
  await show(1)
  await page.evaluate(async () => {
    const app = window.__vellumora
    app.doc!.goTo({ page: 5, smooth: true })
    // One frame lets the glide begin, so that the change of tabs cuts it off on its way.
    await new Promise(requestAnimationFrame)
    app.setActive(0)
  })
  await page.waitForSelector(`${SHOWN}[aria-label="plain.pdf"]`)
  await show(1)
  await page.waitForSelector(`${SHOWN} .page[data-page="5"]`)
  assert.deepEqual([await topOf(5), await currentPage()], [10, '6'])
})

test('the place stays when pages above it come and go, also in the background', async () => {
  await show(0)
  await page.evaluate(() => window.__vellumora.doc!.goTo({ page: 10, y: 300 }))
  const place = await topOf(10)
  await show(1)
  await page.evaluate(async () => {
    const doc = window.__vellumora.docs[0]!
    // Runs while the other tab is in front. Without the index 2, the page at 10 moves up to 9 and
    // is numbered 10, but has to stand at the same height. Undo turns both numbers back.
    await doc.change('Delete page', () => doc.engine.call('deletePages', doc.id, [2]))
  })
  await show(0)
  assert.deepEqual([await topOf(9), await currentPage()], [place, '10'])
  await run('undo')
  assert.deepEqual([await topOf(10), await currentPage()], [place, '11'])
})

// The index of each name is also the number of the tab: 0 has the pages of one size, 1 those of
// many.
for (const [tab, name] of ['pages of one size', 'pages of many sizes'].entries())
  test(`a glide arrives though the zoom follows the page (${name})`, async () => {
    await show(tab)
    await run('zoom-page')
    // Far and near, forwards and backwards. In the mixed document 17 is a letter page and 18 a
    // large one, so the zoom changes during the shortest glide as well.
    for (const target of [4, 17, 18, 2]) {
      await page.evaluate(
        page => window.__vellumora.doc!.goTo({ page, y: 1, smooth: true }),
        target
      )
      await page.waitForSelector(`${SHOWN} .page[data-page="${target}"]`, { timeout: 5000 })
      const top = await topOf(target)
      assert.ok(Math.abs(top! - 39) < 2, `page ${target + 1} at ${top}`)
      assert.equal(await currentPage(), `${target + 1}`)
    }
    await run('zoom-width')
  })

test('the place and the page number stay while panes, rulers and the window change its size', async () => {
  await show(0)
  await setView({ fit: null, zoom: 0.2 })
  await run('page-last')
  // So small that other pages stand where one reads, and the last one can't come there.
  assert.equal(await currentPage(), '30')
  const before = await topOf(29)
  // Each command comes twice, on and off again, so the view ends at the size it began with and the
  // place can be compared exactly.
  for (const command of ['view-rulers', 'view-rulers', 'pane-toggle', 'pane-toggle']) {
    await run(command)
    // Called for its waiting only: the page number is read once the new size has settled.
    await topOf(29)
    assert.equal(await currentPage(), '30', command)
  }
  assert.equal(await topOf(29), before)
  await run('zoom-width')
})

test('a document that opened in a small window still begins at its top in a large one', async () => {
  await page.setViewport({ width: 800, height: 600 })
  await page.evaluate(path => window.__vellumora.openPath(path), another)
  await page.waitForSelector(`${SHOWN}[aria-label="another.pdf"] .page:not([data-blank])`)
  const top = await topOf(0)
  await page.setViewport({ width: 1300, height: 800 })
  // The new size reaches the page's layout with a delay. Measuring before that would compare the
  // small window with itself.
  await page.waitForFunction(shown => document.querySelector(shown)!.clientWidth > 900, {}, SHOWN)
  assert.equal(await topOf(0), top)
  // Closes the third document, so that the tests after this one find the two tabs they count on.
  await page.evaluate(() => window.__vellumora.closeDoc(window.__vellumora.doc!, false))
})

test('back and forward lead to the exact places', async () => {
  await show(0)
  await run('page-first')
  await page.evaluate(() => window.__vellumora.doc!.goTo({ page: 6, y: 333 }))
  const place = await topOf(6)
  await run('page-last')
  // Measured before going back, as forward has to return to this very place and not just to the
  // page.
  const end = await topOf(29)
  await run('view-back')
  assert.equal(await topOf(6), place)
  await run('view-forward')
  assert.equal(await topOf(29), end)
})

test('a match in another document brings up its tab, at the match', async () => {
  await show(0)
  await run('pane-search')
  await page.waitForSelector('.search-pane input:focus')
  // Only page 23 of mixed.pdf has this text, which gives the "1 match on 1 page" below. The line
  // break at the end presses Enter.
  await page.keyboard.type('mixed.pdf 23\n')
  await page.locator('.search-more').click()
  await page.locator('.search-pane ::-p-text(All open documents)').click()
  await page.locator('.search-places ::-p-text(1 match on 1 page)').click()
  // The search began in plain.pdf, so the name shows that the click on the match has changed the
  // tab.
  await page.waitForFunction(() => window.__vellumora.doc!.name === 'mixed.pdf')
  await page.waitForSelector(`${SHOWN} .mark-hit-current`)
  assert.equal(await currentPage(), '23')
})
