// The pages as people use them: in the real program, with mouse and keyboard.
import assert from 'node:assert/strict'
import { copyFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { testFolder } from '../../host/testing'
import { makePdf } from '../../tests/pdf'
import { openProgram } from '../../tests/window'
import type { AppStore } from '../core/app'

/**
 * Lets the functions given to page.evaluate use the program's store with its types. They run
 * inside the window and can't see this module's variables, so what they need is passed to them as
 * arguments.
 */
declare global {
  interface Window {
    __vellumora: AppStore
  }
}

/**
 * The tests share one window and run in order. The page, the zoom and even the pointer's place
 * that one leaves behind are where the next one starts, so moving a test can change its outcome.
 */
const folder = testFolder()
const file = join(folder, 'pages.pdf')
// Each page carries its own number, so that a search for "21 of pears" has its match on page 21
// alone.
writeFileSync(
  file,
  await makePdf(Array.from({ length: 40 }, (_, at) => ({ text: [`Page ${at + 1} of pears`] })))
)

const { page } = await openProgram([file])
// `data-blank` marks a page that has no picture yet. The tests start once one is drawn, and once
// the fonts are there, as a late font could shift the points measured below.
await page.waitForSelector('.page:not([data-blank])')
await page.evaluate(() => document.fonts.ready)

const view = () =>
  page.evaluate(() => {
    // Only plain values go back, since the result is serialized on its way out of the window. The
    // viewer is found by the document's id because several can exist at once.
    const { id, view, sel } = window.__vellumora.doc!
    const top = document.querySelector(`.viewer[data-doc="${id}"]`)!.scrollTop
    return { page: view.page, zoom: view.zoom, fit: view.fit, top, sel }
  })
/** Waits until the view is as it should be, and fails showing how it is instead. */
async function becomes(what: string, test: (now: Awaited<ReturnType<typeof view>>) => boolean) {
  // Looks every 30 ms for up to 5 seconds. The state is tested before the time is checked, so one
  // that is right at once passes at once. The state that passed is returned, for callers that go
  // on with its values.
  const end = Date.now() + 5000
  let now = await view()
  while (!test(now)) {
    assert.ok(Date.now() < end, `${what}: ${JSON.stringify(now)}`)
    await new Promise(resolve => setTimeout(resolve, 30))
    now = await view()
  }
  return now
}
const setView = (change: object) =>
  page.evaluate(change => {
    // Writes into the view directly, past setters such as setZoom, so touch() is needed to have
    // the change drawn. A zoom that is to hold is given together with `fit: null`.
    const doc = window.__vellumora.doc!
    Object.assign(doc.view, change)
    doc.touch()
  }, change)
/** Opens another file and waits until the window has drawn it in place of the one before. */
async function show(path: string) {
  // Only the id comes back, as the document itself lives in the window. Viewers of other open
  // files may still be there in hidden columns, so the wait asks for a column that shows.
  const id = await page.evaluate(async path => (await window.__vellumora.openPath(path))!.id, path)
  await page.waitForSelector(`.doc-column:not([hidden]) .viewer[data-doc="${id}"] .page`)
}
/** The middle of the viewer in window pixels. */
const middle = (viewer = '.viewer') =>
  page.$eval(viewer, el => {
    // The first match is measured. With several files open, the caller passes a selector that
    // leaves hidden columns out.
    const { x, y, width, height } = el.getBoundingClientRect()
    return { x: x + width / 2, y: y + height / 2 }
  })
/** Where a point of page 1 shows, in window pixels. */
const pagePoint = (x: number, y: number) =>
  page.$eval(
    '.page[data-page="0"]',
    (el, x, y) => {
      // Takes the page as 612 by 792 points and upright. Measuring its box makes this work at any
      // zoom: on a page drawn 1224 pixels wide, x = 73 lies 146 pixels from its left edge.
      const box = el.getBoundingClientRect()
      return { x: box.x + (x * box.width) / 612, y: box.y + (y * box.height) / 792 }
    },
    x,
    y
  )

test('dragging over words selects them, a double click one of them', async () => {
  const start = await pagePoint(73, 68)
  await page.mouse.move(start.x, start.y)
  // The drag has to find characters under the pointer, so the press waits until the text of the
  // page is loaded.
  await page.waitForFunction(() => window.__vellumora.doc!.cachedText(0))
  await page.mouse.down()
  const end = await pagePoint(300, 68)
  await page.mouse.move(end.x, end.y, { steps: 4 })
  await page.mouse.up()
  const all = await becomes('a selection', ({ sel }) => sel?.kind === 'text')
  // "Page 1 of pears" has 15 characters, so 0 to 15 is the whole line, the end not included.
  assert.deepEqual(all.sel, { kind: 'text', page: 0, start: 0, end: 15 })
  await page.waitForSelector('.mini-bar')
  const word = await pagePoint(138, 68)
  await page.mouse.click(word.x, word.y, { count: 2 })
  // Ten characters come before "pears": "Page", "1" and "of" with a space after each.
  await becomes('a word', ({ sel }) => sel?.kind === 'text' && sel.start === 10 && sel.end === 15)
})

test('Ctrl and the wheel zoom about the pointer', async () => {
  // The pointer rests on this point of the page. If the zoom keeps it in place, the same point
  // must show at nearly the same window pixels afterwards.
  const point = await pagePoint(200, 200)
  const { zoom } = await view()
  await page.mouse.move(point.x, point.y)
  await page.keyboard.down('Control')
  await page.mouse.wheel({ deltaY: -100 })
  await page.keyboard.up('Control')
  const now = await becomes('a larger zoom', after => after.zoom > zoom * 1.2)
  assert.equal(now.fit, null)
  const after = await pagePoint(200, 200)
  // Less than two pixels of drift in any direction leaves room for rounding.
  assert.ok(Math.hypot(after.x - point.x, after.y - point.y) < 2, JSON.stringify({ point, after }))
})

test('scrolling draws the pages that come into view, and changes the current one', async () => {
  await setView({ fit: 'width' })
  const { x, y } = await middle()
  await page.mouse.move(x, y)
  // Up to 12,000 pixels in all, enough to leave the first pages behind.
  for (let i = 0; i < 20; i++) await page.mouse.wheel({ deltaY: 600 })
  const { page: current } = await becomes('a later page', now => now.page > 3)
  await page.waitForSelector(`.page[data-page="${current}"]:not([data-blank])`)
  // Of the 40 pages fewer than eight may have an element, so pages far from the view must be
  // absent and not just blank.
  assert.ok((await page.$$('.page')).length < 8)
})

test('one page at a time, the wheel turns pages at their ends', async () => {
  // A page that is fitted whole leaves nothing to scroll, so one step of the wheel is already at
  // its end.
  await setView({ mode: 'single', fit: 'page', page: 5 })
  await page.waitForSelector('.page[data-page="5"]')
  // The pointer still rests in the middle of the viewer, where the test before put it, and the
  // wheel acts there.
  await page.mouse.wheel({ deltaY: 100 })
  await becomes('the next page', now => now.page === 6)
  await page.mouse.wheel({ deltaY: -100 })
  await becomes('the page before', now => now.page === 5)
  await page.waitForSelector('.page[data-page="5"]:not([data-blank])')
  assert.equal((await page.$$('.page')).length, 1)
})

test('with the Space bar held, any press drags the view', async () => {
  // At twice the size the pages are much taller than the window, which leaves room to scroll.
  await setView({ mode: 'continuous', fit: null, zoom: 2, page: 0 })
  const { x, y } = await middle()
  const { top } = await view()
  await page.mouse.move(x, y)
  await page.keyboard.down('Space')
  await page.mouse.down()
  await page.mouse.move(x, y - 120, { steps: 3 })
  await page.mouse.up()
  await page.keyboard.up('Space')
  // The page follows the pointer, so dragging 120 pixels up adds 120 to the scroll position.
  await becomes('another scroll position', now => Math.abs(now.top - top - 120) < 2)
})

test('the next page is the next one, however many pages are in view', async () => {
  // At a tenth of the size many pages share the window, so being in view can't be what makes a
  // page the current one.
  await setView({ mode: 'continuous', fit: null, zoom: 0.1 })
  await page.keyboard.down('Control')
  for (const [key, wanted] of [
    ['Home', 0],
    ['PageDown', 1],
    ['PageDown', 2]
  ] as const) {
    await page.keyboard.press(key)
    // Waited for after each key, because the next step counts from the page that is current by
    // then.
    await becomes('that page', now => now.page === wanted)
  }
  await page.keyboard.up('Control')
})

test('the place being read stays through another page mode and a turned view', async () => {
  await setView({ mode: 'continuous', fit: 'width', zoom: 1 })
  await page.$eval('.viewer', el => {
    // Five and a half page heights lead to the inside of a page, away from its edges. The pages
    // are all of one size, so any of them gives the height.
    el.scrollTop = 5.5 * document.querySelector('.page')!.clientHeight
  })
  const { top, page: reading } = await becomes('a page in the middle', now => now.page > 3)
  // Ctrl+Shift with "Equal" turns the view clockwise, and with "Minus" back again.
  const press = async (key: string) => {
    for (const held of ['Control', 'Shift'] as const) await page.keyboard.down(held)
    await page.keyboard.press(key as 'Equal')
    for (const held of ['Shift', 'Control'] as const) await page.keyboard.up(held)
  }
  const click = (label: string) => page.click(`.status-bar [aria-label="${label}"]`)
  for (const [there, back] of [
    [() => click('Two pages scrolling'), () => click('Scrolling')],
    [() => click('Single page'), () => click('Scrolling')],
    [() => press('Equal'), () => press('Minus')]
  ] as const) {
    await there()
    // The scroll position must differ as a sign that the new layout is there; otherwise the way
    // back could start too early.
    await becomes('another layout of the same page', now => now.top !== top && now.page === reading)
    await back()
    // Compared with the position from before the first round, so small shifts that add up over the
    // three rounds would show.
    await becomes('the same place', now => Math.abs(now.top - top) < 4 && now.page === reading)
  }
})

test('a narrow page among wide ones comes into view', async () => {
  const wide = join(folder, 'wide.pdf')
  // The neighbors are 30 times as wide as the page in the middle, so at full size the view has to
  // move sideways to show it.
  const sizes: [number, number][] = [
    [9000, 300],
    [300, 300],
    [9000, 300]
  ]
  writeFileSync(wide, await makePdf(sizes.map(size => ({ size }))))
  await show(wide)
  await setView({ fit: null, zoom: 1 })
  await page.keyboard.press('Home')
  await page.keyboard.down('Control')
  await page.keyboard.press('PageDown')
  await page.keyboard.up('Control')
  await page.waitForFunction(() => {
    const view = document.querySelector('.doc-column:not([hidden]) .viewer')!
    const narrow = view.querySelector('.page[data-page="1"]')?.getBoundingClientRect()
    const { left, right } = view.getBoundingClientRect()
    // Both edges must be inside the viewer. Until the page has an element, `narrow` is undefined
    // and the wait goes on.
    return narrow && narrow.left >= left && narrow.right <= right
  })
  // After this pages.pdf is the only open file again, which later tests count on when they ask for
  // a plain `.viewer`.
  await page.evaluate(() => window.__vellumora.closeDoc(window.__vellumora.doc!, false))
})

test('pages of two sizes scroll on, though each is fitted when it becomes the current one', async () => {
  const mixed = join(folder, 'mixed.pdf')
  const sizes: [number, number][] = [
    [1600, 2400],
    [400, 500]
  ]
  // The two sizes twice over: large, small, large, small.
  writeFileSync(mixed, await makePdf([...sizes, ...sizes].map(size => ({ size }))))
  await show(mixed)
  await setView({ fit: 'page' })
  const { x, y } = await middle('.doc-column:not([hidden]) .viewer')
  await page.mouse.move(x, y)
  // The limit of 30 turns matters if the view springs back to a page each time its zoom is fitted
  // anew: the check below then fails, and the loop doesn't run forever.
  for (let turn = 0; turn < 30 && (await view()).page < 2; turn++) {
    await page.mouse.wheel({ deltaY: 120 })
    await new Promise(resolve => setTimeout(resolve, 30))
  }
  await becomes('the third page', now => now.page === 2)
  await page.evaluate(() => window.__vellumora.closeDoc(window.__vellumora.doc!, false))
})

// Each mode looks for a page of its own, 21, 24 or 27, so the match isn't in sight from the round
// before.
for (const mode of ['single', 'two', 'continuous'])
  test(`a word that is found on another page comes into sight at a deep zoom (${mode})`, async () => {
    await setView({ mode, fit: null, zoom: 6 })
    // Only the new layout is this wide. Scrolling sooner would stop at the right edge of the old
    // one.
    await page.waitForFunction(() => document.querySelector('.viewer')!.scrollWidth > 4000)
    // The words stand near the left edge of their page, so from here the view has to come back
    // across to show them.
    await page.evaluate(() => document.querySelector('.viewer')!.scrollTo({ left: 4000 }))
    await page.keyboard.down('Control')
    await page.keyboard.press('f')
    await page.keyboard.press('a')
    await page.keyboard.up('Control')
    // The line break at the end is sent as the Enter key.
    await page.keyboard.type(`${{ single: 21, two: 24, continuous: 27 }[mode]} of pears\n`)
    await page.waitForFunction(
      () => {
        const hit = document.querySelector('.mark-hit-current')?.getBoundingClientRect()
        const view = document.querySelector('.viewer')!.getBoundingClientRect()
        const isAcross = hit && hit.left >= view.left && hit.right <= view.right
        return isAcross && hit.top >= view.top && hit.bottom <= view.bottom
      },
      { timeout: 10_000 }
    )
    await page.keyboard.press('Escape')
    // Back to a narrow layout, so that the next round's wait for the width really waits for its
    // zoom.
    await setView({ mode: 'continuous', fit: 'width' })
  })

test('both pages of a spread show where another one is larger', async () => {
  const sizes: [number, number][] = [
    [595, 842],
    [595, 842],
    [1684, 1191],
    [1684, 1191],
    [595, 842],
    [595, 842]
  ]
  const plan = join(folder, 'plan.pdf')
  writeFileSync(plan, await makePdf(sizes.map(size => ({ size }))))
  await show(plan)
  // Without a cover, pages 0 and 1, 2 and 3, and 4 and 5 form the spreads, so the numbers tried
  // below are even. The middle spread is nearly three times as wide as the others.
  await setView({ mode: 'two-continuous', cover: false, fit: 'page' })
  // First it stays where it opened.
  for (const first of [null, 4, 2, 0]) {
    if (first !== null) await page.evaluate(page => window.__vellumora.doc!.goTo({ page }), first)
    await page.waitForFunction(
      first => {
        const column = document.querySelector('.doc-column:not([hidden]) .viewer')!
        const view = column.getBoundingClientRect()
        // Null stands for the spread at which the file opened, pages 0 and 1. Only the left and
        // right edges are compared.
        return [first ?? 0, (first ?? 0) + 1].every(page => {
          const own = column.querySelector(`[data-page="${page}"]`)?.getBoundingClientRect()
          return own && own.left >= view.left && own.right <= view.right
        })
      },
      { timeout: 5000 },
      first
    )
  }
  await page.evaluate(() => window.__vellumora.closeDoc(window.__vellumora.doc!, false))
})

test('the page that was asked for shows, however small it is beside its neighbors', async () => {
  const sizes: [number, number][] = [
    [595, 842],
    [595, 842],
    [40, 60],
    [3000, 2000],
    [842, 595]
  ]
  const odd = join(folder, 'odd.pdf')
  writeFileSync(odd, await makePdf(sizes.map(size => ({ size }))))
  await show(odd)
  await setView({ mode: 'continuous', fit: 'page' })
  // Goes to the tiny page from a large one and from there to the largest, and comes back to page 4
  // at the end.
  for (const wanted of [4, 2, 3, 0, 4]) {
    await page.focus('.status-page')
    await page.keyboard.down('Control')
    await page.keyboard.press('a')
    await page.keyboard.up('Control')
    await page.keyboard.type(`${wanted + 1}\n`)
    await page.waitForFunction(
      wanted => {
        const page = document.querySelector(`.doc-column:not([hidden]) [data-page="${wanted}"]`)
        // The viewer is found from the page itself. While the page has no element both boxes are
        // undefined, and the wait goes on.
        const [own, view] = [page, page?.closest('.viewer')].map(el => el?.getBoundingClientRect())
        return own && view && own.top >= view.top && own.bottom <= view.bottom
      },
      { timeout: 5000 },
      wanted
    )
    // Being in sight isn't enough: a tiny page can show while a larger neighbor counts as the
    // current one.
    await becomes(`page ${wanted + 1}`, now => now.page === wanted)
  }
  await page.evaluate(() => window.__vellumora.closeDoc(window.__vellumora.doc!, false))
})

test('the end of a long document is reached at the deepest zoom, and scrolls from there', async () => {
  const long = join(folder, 'long.pdf')
  writeFileSync(long, await makePdf(Array(40).fill({ size: [612, 14_400] })))
  await show(long)
  // 14,400 points times 64 times 40 pages is 36,864,000, before any conversion to pixels. Browsers
  // cap the size of an element at some tens of millions of pixels, so a plain column this tall
  // might not reach its end.
  await setView({ fit: null, zoom: 64 })
  await page.keyboard.press('End')
  const last = '.doc-column:not([hidden]) .page[data-page="39"]'
  const topOfLast = () => page.$eval(last, el => el.getBoundingClientRect().top)
  await page.waitForSelector(last)
  const before = await topOfLast()
  // The End key leads to the top of the last page and not to its bottom, so that edge must show in
  // the upper part of the window.
  assert.ok(before > 0 && before < 400, `${before}`)
  const { top } = await view()
  const { x, y } = await middle('.doc-column:not([hidden]) .viewer')
  await page.mouse.move(x, y)
  await page.mouse.wheel({ deltaY: 300 })
  await becomes('scrolled', now => now.top !== top && now.page === 39)
  // The scrolling may take several frames. A changed position sets the count back, so this ends
  // once the view has rested for about ten.
  await page.$eval('.doc-column:not([hidden]) .viewer', async viewer => {
    for (let last = -1, frames = 0; frames < 10; frames++) {
      if (viewer.scrollTop !== last) frames = 0
      last = viewer.scrollTop
      await new Promise(requestAnimationFrame)
    }
  })
  // The page's box is measured and not the scroll position, because what counts is that 300 pixels
  // of wheel move the page 300 pixels on the screen.
  assert.equal(Math.round((await topOfLast()) - before), -300)
  await page.evaluate(() => window.__vellumora.closeDoc(window.__vellumora.doc!, false))
})

test('an edited page shows its old picture until the new one is there', async () => {
  await setView({ fit: 'width' })
  await page.waitForSelector('.page:not([data-blank])')
  // The loop runs inside the window, where it can look at every frame. From out here a blank
  // moment could pass between two calls.
  const blank = await page.evaluate(async () => {
    const doc = window.__vellumora.doc!
    const before = doc.bitmaps.get(doc.view.page)
    doc.invalidate([doc.view.page])
    const shown = `.page[data-page="${doc.view.page}"]`
    let blank = false
    while (doc.bitmaps.get(doc.view.page) === before) {
      // One blank frame is enough to fail; `||=` keeps it even if later frames are fine.
      blank ||= !!document.querySelector(`${shown}[data-blank]`)
      await new Promise(requestAnimationFrame)
    }
    return blank
  })
  assert.equal(blank, false)
})

test('a picture that is drawn before the next frame shows', async () => {
  const path = join(folder, 'second.pdf')
  copyFileSync(file, path)
  const missing = await page.evaluate(async path => {
    const app = window.__vellumora
    const { requestAnimationFrame } = window
    // Holds every frame callback back by 300 ms, so that pictures can be ready before the frame
    // that was to draw their pages.
    window.requestAnimationFrame = draw => requestAnimationFrame(() => setTimeout(draw, 300))
    const doc = (await app.openPath(path))!
    // Tells for each picture holder whether it lacks the very bitmap stored for its page. The
    // holder's place in the list serves as the page number, which fits because the file opens at
    // its first page.
    const missing = () =>
      [...document.querySelectorAll(`.viewer[data-doc="${doc.id}"] .page-picture`)].map(
        (holder, page) => !holder.firstChild || holder.firstChild !== doc.bitmaps.get(page)?.bmp
      )
    const end = performance.now() + 10_000
    while ((!missing().length || missing().includes(true)) && performance.now() < end)
      await new Promise(resolve => setTimeout(resolve, 20))
    // Put back because the tests that follow use the same window.
    window.requestAnimationFrame = requestAnimationFrame
    return missing()
  }, path)
  // An empty list would pass the next check, too.
  assert.ok(missing.length > 0)
  assert.ok(!missing.includes(true), `${missing}`)
})

test('dragging over a link selects its text, and only a click follows it', async () => {
  const linked = join(folder, 'linked.pdf')
  writeFileSync(linked, await makePdf([{ text: ['www.example.com/pears'] }]))
  await show(linked)
  await page.waitForSelector('.doc-column:not([hidden]) .page-link')
  // The empty then() drops the text, so that it needn't be sent out of the window.
  await page.evaluate(() => window.__vellumora.doc!.text(0).then(() => {}))
  const link = await page.$('.doc-column:not([hidden]) .page-link')
  const { x, y, width, height } = (await link!.boundingBox())!
  // The press and the release both lie one pixel inside the link, so the link itself gets the
  // whole drag.
  await page.mouse.move(x + 1, y + height / 2)
  await page.mouse.down()
  await page.mouse.move(x + width - 1, y + height / 2, { steps: 4 })
  await page.mouse.up()
  // The address has 21 characters, so an end of 21 takes in its last one.
  await becomes('the whole address', ({ sel }) => sel?.kind === 'text' && sel.end === 21)
  // A drag that ends on the link must not count as a click, which would bring up a dialog.
  assert.equal(await page.$('.modal'), null)
  // The toolbar at the selection goes with it.
  await page.keyboard.press('Escape')
  await becomes('nothing selected', ({ sel }) => !sel)
  await page.mouse.click(x + width / 2, y + height / 2)
  await page.waitForSelector('.modal ::-p-text(www.example.com)')
  await page.keyboard.press('Escape')
})
