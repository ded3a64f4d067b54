// The reading view, the magnifier, the pan-and-zoom window and scrolling by itself, in the real program.
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { rgb } from '@cantoo/pdf-lib'
import { testFolder } from '../../../host/testing'
import { makePdf } from '../../../tests/pdf'
import { openProgram } from '../../../tests/window'
import type { AppStore } from '../../core/app'

/**
 * The functions given to `page.evaluate` and `page.waitForFunction` run in the program's window,
 * not in this process. They reach the program through these two globals, and see nothing of this
 * module but what is handed over as an argument.
 */
declare global {
  interface Window {
    __vellumora: AppStore
    __vellumoraCmds: { run(id: string): Promise<void> }
  }
}

const PAGES = 60
const file = join(testFolder(), 'long.pdf')
/**
 * Only the first line carries the page's number, counted from 1, so that a search for "line of
 * page 45" has one match in the whole file. The index 26 gets no text at all, which is what the
 * reading view has to report in words.
 */
const text = (page: number) => [`First line of page ${page + 1}.`, ...Array(20).fill('More text.')]
// The square reaches from 256 to 356 and from 346 to 446, so its middle is at 306, 396, the middle
// of a sheet of 612 by 792. The magnifier test relies on that point being red.
writeFileSync(
  file,
  await makePdf(
    Array.from({ length: PAGES }, (_, page) => (page === 26 ? {} : { text: text(page) })),
    // A red square in the middle of the first page.
    doc =>
      doc.getPage(0).drawRectangle({ x: 256, y: 346, width: 100, height: 100, color: rgb(1, 0, 0) })
  )
)
/**
 * All tests share this one window and run in order, so each finds the view, the tabs and the
 * settings that the one before has left. That is why they begin by going to a page, and why some
 * run a command again at their end.
 */
const { page } = await openProgram([file])
await page.waitForSelector('.page:not([data-blank])')
/**
 * `void` drops the command's promise, so this returns before the command has done its work.
 * Whoever calls it has to wait for the effect, and failures of the command don't show up here.
 */
const run = (id: string) => page.evaluate(id => void window.__vellumoraCmds.run(id), id)
/**
 * Counts from 0, as `view.page` and `data-page` do, while the labels and texts on the screen count
 * from 1.
 */
const goTo = (index: number) =>
  page.evaluate(index => window.__vellumora.doc!.goTo({ page: index }), index)
const currentPage = () => page.evaluate(() => window.__vellumora.doc!.view.page)
const becomesPage = (index: number) =>
  page.waitForFunction(index => window.__vellumora.doc!.view.page === index, {}, index)
/**
 * Finds the button by its accessible name and waits for it to appear, so it can follow directly on
 * a command that brings the button up.
 */
const press = async (label: string) =>
  (await page.waitForSelector(`::-p-aria([name="${label}"][role="button"])`))!.click()

test('the reading view begins with the current page, offers those before it, and goes back to the page reached', async () => {
  await goTo(25)
  await run('reflow')
  /** The page whose head is the first one in view, once its text is there. */
  const reads = (index: number) =>
    page.waitForFunction(
      index => {
        const view = document.querySelector('.reading-scroller')?.getBoundingClientRect()
        const section = document.querySelector(`.reading-page[data-page="${index}"]`)
        const top = section?.getBoundingClientRect().top ?? 0
        // The head may stand up to 30 pixels above the scroller's top edge or 90 below it. The
        // last operand asks for a paragraph, since a section may be there before its text is.
        return view && top > view.top - 30 && top < view.top + 90 && section!.querySelector('p')
      },
      {},
      index
    )
  await reads(25)
  await page.waitForSelector('::-p-text(No words on this page)')
  // The view began at index 25, so this adds 15 to 24 above it. The next press of the same button
  // adds 5 to 14, which leaves 0 to 4 and changes the label to "the 5 pages".
  await press('Show the 10 pages before this')
  // What was in view stays there.
  await reads(25)
  // Adding pages above must not count as reading them: the current page is still the one in view.
  assert.equal(await currentPage(), 25)
  await press('Larger text')
  await reads(25)

  // The status bar, bookmarks and keys move this view, too.
  await run('page-last')
  await page.waitForFunction(
    last => document.querySelector(`.reading-page[data-page="${last}"] p`),
    {},
    PAGES - 1
  )
  await page.keyboard.press('Home')
  await press('Show the 10 pages before this')
  await press('Show the 5 pages before this')
  await page.keyboard.press('Home')
  await reads(0)
  // Pages down until the index 3 is reached, with a frame after each key for the view to follow.
  // The limit of 100 turns makes a view that doesn't move fail instead of looping for ever.
  for (let turn = 0; (await currentPage()) < 3; turn++) {
    assert.ok(turn < 100, 'the wheel turns no page')
    await page.keyboard.press('PageDown')
    await page.evaluate(() => new Promise(requestAnimationFrame))
  }
  // The text may still be scrolling on.
  await page.keyboard.press('Escape')
  await page.waitForFunction(() => !document.querySelector('.reading-view'))
  // Read only after the view has closed, because the scrolling may have gone past the page that
  // ended the loop. Hence a range is accepted, from 3 to 9, and the steps below use the page that
  // was really reached.
  const reached = await currentPage()
  assert.ok(reached >= 3 && reached < 10, `page ${reached}`)
  await page.waitForSelector(`.page[data-page="${reached}"]`)

  // Gives the focus a known place before the reading view opens, so that the end of this test can
  // tell whether it came back there.
  await page.focus('.status-page')
  await run('reflow')
  const fontSize = () => getComputedStyle(document.querySelector('.reading-column')!).fontSize
  await page.waitForSelector('.reading-column')
  assert.equal(await page.evaluate(fontSize), '21px')
  await run('zoom-in')
  // Here the function is put into the expression as its source text and called in the window. That
  // works because it uses nothing from outside itself.
  await page.waitForFunction(`(${fontSize})() === '23px'`)
  const scroller = (await (await page.$('.reading-scroller'))!.boundingBox())!
  // The wheel goes to what is under the pointer, so it has to be inside the scroller first. Turned
  // towards the user with Control held, it takes back the step from 21 to 23 pixels.
  await page.mouse.move(scroller.x + 50, scroller.y + 50)
  await page.keyboard.down('Control')
  await page.mouse.wheel({ deltaY: 100 })
  await page.keyboard.up('Control')
  await page.waitForFunction(`(${fontSize})() === '21px'`)
  // The head of a page is a button, too: it leaves the reading view for that page. Its label
  // counts from 1, hence the `+ 1`.
  await press(`Page ${reached + 1}`)
  await page.waitForFunction(() => !document.querySelector('.reading-view'))
  await page.waitForSelector('.status-page:focus', { timeout: 5000 })
  await becomesPage(reached)
})

test('the reading view marks what the find bar finds, and brings it into view', async () => {
  await goTo(0)
  await run('reflow')
  await page.waitForSelector('.reading-page p')
  await run('find')
  await page.waitForSelector('.find-bar input:focus')
  await page.keyboard.type('line of page 45')
  await page.waitForFunction(() => {
    // The matches are marked with the CSS highlight API, which adds no elements that a selector
    // could find. A highlight is a set of ranges, and a range turned into a string gives its text.
    // Without a match yet, `mark` is undefined, the comparison fails and the wait goes on.
    const [mark] = CSS.highlights.get('reading-hit-current') ?? []
    const view = document.querySelector('.reading-scroller')!.getBoundingClientRect()
    const { top } = (mark as Range | undefined)?.getBoundingClientRect() ?? { top: 0 }
    return String(mark) === 'line of page 45' && top > view.top && top < view.bottom
  })
  // The first Escape closes the find bar and takes its marks away, the second one leaves the
  // reading view. Waiting in between keeps the second from arriving too early.
  await page.keyboard.press('Escape')
  await page.waitForFunction(() => !document.querySelector('.find-bar') && !CSS.highlights.size)
  await page.keyboard.press('Escape')
  await page.waitForFunction(() => !document.querySelector('.reading-view'))
  // "Page 45" in the text is the index 44: the page view takes over where the match was, not where
  // the reading view was opened.
  await becomesPage(44)
})

test('what lays out pages anew leaves the reading view, at the page that was read', async () => {
  await goTo(30)
  // Each command is run from a reading view opened afresh, and has to close it by itself and keep
  // the page 30.
  for (const command of ['split-view', 'mode-two', 'zoom-page', 'mode-continuous']) {
    await run('reflow')
    await page.waitForSelector('.reading-page p')
    await run(command)
    await page.waitForFunction(() => !document.querySelector('.reading-view'))
    await page.waitForSelector('.page[data-page="30"]')
    assert.equal(await currentPage(), 30, command)
  }
  await run('split-view')
})

test('the magnifier enlarges what is under the pointer, in a view that is turned as well', async () => {
  await goTo(0)
  await run('zoom-page')
  // The first pass opens the magnifier on the upright page, the second turns the view with the
  // magnifier still open. So the second pass starts from the 3.5× of the first, and its wheel goes
  // the other way, back to 3×.
  for (const turn of ['', 'rotate-view-cw']) {
    if (turn) await run(turn)
    if (!turn) await run('loupe')
    // Its code loads on first use.
    await page.waitForSelector('.loupe')
    const middle = await page.waitForFunction(() => {
      const first = document.querySelector('.page[data-page="0"]:not([data-blank])')
      // While the page is missing or blank, the empty rectangle has the width 0, the function
      // returns false and the wait goes on. Turning the view draws the page anew, so the middle is
      // measured again in each pass.
      const { x, y, width, height } = first?.getBoundingClientRect() ?? new DOMRect()
      return width > 0 && { x: x + width / 2, y: y + height / 2 }
    })
    const { x, y } = (await middle.jsonValue()) as { x: number; y: number }
    await page.mouse.move(x, y)
    await page.keyboard.down('Control')
    await page.mouse.wheel({ deltaY: turn ? 100 : -100 })
    await page.keyboard.up('Control')
    await page.waitForSelector(`.loupe:not([hidden]) ::-p-text(${turn ? '3×' : '3.5×'})`)
    // Its middle is red, and the page under it has not zoomed.
    await page.waitForFunction(() => {
      const canvas = document.querySelector<HTMLCanvasElement>('.loupe canvas')!
      // Turned by a quarter, the page still has the square in its middle, so the same pixel serves
      // both passes.
      const pixel = canvas.getContext('2d')!.getImageData(canvas.width / 2, canvas.height / 2, 1, 1)
      return pixel.data.slice(0, 3).join() === '255,0,0'
    })
    // Control and the wheel would be a zoom of the page elsewhere. The fit still being "page"
    // shows that the magnifier kept the gesture to itself.
    assert.equal(await page.evaluate(() => window.__vellumora.doc!.view.fit), 'page')
  }
  await page.keyboard.press('Escape')
  await page.waitForFunction(() => !document.querySelector('.loupe'))
  await run('rotate-view-ccw')
})

test('the pan-and-zoom window moves the view to where its box is dragged', async () => {
  await goTo(0)
  await page.evaluate(() => {
    // At four times the size only a small part of the page fits the view, which makes the box
    // small enough to be moved in both directions.
    const doc = window.__vellumora.doc!
    Object.assign(doc.view, { fit: null, zoom: 4 })
    doc.goTo({ page: 0 })
  })
  await run('pan-zoom')
  const box = (await page.waitForSelector('.pan-zoom-page'))!
  // The view has taken the zoom and its place over.
  await page.waitForFunction(() => {
    const box = document.querySelector<HTMLElement>('.pan-zoom-page i')
    // A box of half the page's width or more would still show the old zoom. `scrollTo` has to be
    // empty as well, or a pending move could shift the box after the click below.
    const isSmall = box && box.offsetWidth < box.parentElement!.offsetWidth / 2
    return isSmall && !window.__vellumora.doc!.scrollTo
  })
  const { x, y, width, height } = (await box.boundingBox())!
  // The middle of the box, from its inline style and so relative to the page in the window.
  // `parseFloat` drops the unit.
  const seen = () =>
    page.$eval('.pan-zoom-page i', ({ style }) => {
      const { left, top, width, height } = style
      const [x, y, w, h] = [left, top, width, height].map(Number.parseFloat)
      return { x: x! + w! / 2, y: y! + h! / 2 }
    })
  await page.mouse.click(x + width / 2, y + height / 2)
  // Looks once a frame, up to 100 times, and accepts less than 3 pixels of distance. If the box
  // never gets there, the comparison at the end fails with both places in its message.
  const isAt = async (wantedX: number, wantedY: number) => {
    for (let look = 0; look < 100; look++) {
      const at = await seen()
      if (Math.hypot(at.x - wantedX, at.y - wantedY) < 3) return
      await page.evaluate(() => new Promise(requestAnimationFrame))
    }
    assert.deepEqual(await seen(), { x: wantedX, y: wantedY })
  }
  await isAt(width / 2, height / 2)
  // Taken off its middle, the box keeps that distance.
  await page.mouse.move(x + width / 2 + 8, y + height / 2 + 5)
  await page.mouse.down()
  await page.mouse.move(x + width / 2 + 18, y + height / 2 + 35, { steps: 3 })
  await page.mouse.up()
  // Taken at +8, +5 and let go at +18, +35, the pointer has moved by 10 and 30, and so has the
  // middle of the box. Had the box jumped to the pointer, it would be at +18, +35.
  await isAt(width / 2 + 10, height / 2 + 30)
  await press('Close')
  await page.waitForFunction(() => !document.querySelector('.pan-zoom'))
})

test('a view that scrolls by itself obeys the keys, and stops at the end', async () => {
  await goTo(0)
  const top = () => page.$eval('.viewer', ({ scrollTop }) => scrollTop)
  const says = (text: string) => page.waitForSelector(`.status-message ::-p-text(${text})`)
  const before = await top()
  await run('auto-scroll')
  await says('down at speed 3')
  await page.waitForFunction(top => document.querySelector('.viewer')!.scrollTop > top, {}, before)
  await page.keyboard.press('ArrowDown')
  await says('down at speed 4')
  await page.keyboard.press('Space')
  await says('Scrolling paused')
  // Far enough from the top to be seen on its way there.
  const scrollTo = (top: number) => page.$eval('.viewer', (el, top) => el.scrollTo(0, top), top)
  await scrollTo(1000)
  await page.keyboard.press('Space')
  // Five steps down from speed 4 pass 3, 2, 1 and a standstill, and end at 1 upwards.
  for (let i = 0; i < 5; i++) await page.keyboard.press('ArrowUp')
  await says('up at speed 1')
  // At the top there is nowhere to go.
  await scrollTo(5)
  // Five pixels are soon used up, and then the scrolling ends without a key.
  await page.waitForFunction(() => !window.__vellumora.ui.autoScroll)
  // The setting is positive although the view was going up. The scrolling that is started next
  // goes down again, as `scrollTop` shows.
  assert.equal(await page.evaluate(() => window.__vellumora.settings.scrollSpeed), 15)

  // The reading view scrolls as well, and Escape ends one thing after the other.
  await run('reflow')
  await page.waitForSelector('.reading-page p')
  await run('auto-scroll')
  await page.waitForFunction(() => document.querySelector('.reading-scroller')!.scrollTop > 5)
  // This Escape may end the scrolling only. The reading view has to be there still, until the next
  // one closes it.
  await page.keyboard.press('Escape')
  await page.waitForFunction(() => !window.__vellumora.ui.autoScroll)
  assert.ok(await page.$('.reading-view'))
  await page.keyboard.press('Escape')
  await page.waitForFunction(() => !document.querySelector('.reading-view'))
})

test('a compound that a line ends within keeps its hyphen, which a later page shows', async () => {
  const path = join(testFolder(), 'compound.pdf')
  // The hyphen at the end of this line could be one that only breaks a word, which would give
  // "nonnormal". The last page has "non-normal" within a line, which settles it, and 15 pages
  // stand between the two.
  const line = 'These words make a line that is long enough to reach across the page a non-'
  const texts = [[line, 'normal one'], ...Array(15).fill(['Text']), ['A non-normal page']]
  writeFileSync(path, await makePdf(texts.map(text => ({ text }))))
  await page.evaluate(path => window.__vellumora.openPath(path), path)
  await run('reflow')
  await page.waitForSelector('.reading-page ::-p-text(a non-normal one)')
  await page.keyboard.press('Escape')
  await page.waitForFunction(() => !document.querySelector('.reading-view'))
})

test('a page that fits the window stays as long as it takes to read', async () => {
  await goTo(0)
  const { spent, least } = await page.evaluate(async () => {
    const app = window.__vellumora
    const doc = app.doc!
    // With a single page that fits the window there is nothing to scroll, so scrolling by itself
    // has to turn the pages, at a pace that matches the speed.
    Object.assign(doc.view, { mode: 'single', fit: 'page' })
    doc.touch()
    await app.saveSettings({ scrollSpeed: 600 })
    const turned = async (to: number) => {
      while (doc.view.page < to) await new Promise(requestAnimationFrame)
      return performance.now()
    }
    const { clientHeight } = document.querySelector('.viewer')!
    // Not awaited, so that the loop of `turned` can watch the pages while the scrolling goes on.
    void window.__vellumoraCmds.run('auto-scroll')
    // The operands are evaluated from left to right: the time at which the index 2 came up, less
    // that of the index 1. This measures one full stay and leaves out the start on the first page.
    const spent = -(await turned(1)) + (await turned(2))
    // The time to scroll by one height of the view at 600 pixels a second: a height of 900 gives
    // 1500 ms.
    return { spent, least: (clientHeight / 600) * 1000 }
  })
  await page.keyboard.press('Escape')
  // A tenth less is accepted, as the times are only taken once a frame.
  assert.ok(spent > 0.9 * least, `${spent} of ${least} ms`)
})
