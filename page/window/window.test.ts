// The window as people use it: in the real program, with mouse and keyboard.
import assert from 'node:assert/strict'
import { copyFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { testFolder } from '../../host/testing'
import { makePdf } from '../../tests/pdf'
import { openProgram } from '../../tests/window'
import type { AppStore } from '../core/app'

/**
 * Works one window of the real program with mouse and keyboard, and compares what the page shows
 * with the store in `__vellumora`. Questions asked from a test put their result into
 * `window.answer`, where `answered` waits for it. All tests share the page and run in order: open
 * documents, the chosen tool, the find bar and the focus carry over, so several tests end by
 * closing what they opened. Where mouse and keyboard can't do it, such as a pinch or a dropped
 * file, the input is sent over the browser's debugging protocol.
 */
declare global {
  interface Window {
    __vellumora: AppStore
    /** What the last question was answered with. */
    answer: unknown
  }
}

const folder = testFolder()

const file = join(folder, 'apples.pdf')
/**
 * Twelve pages with the word "apple" once on each, so a search must count exactly 12 hits.
 */
const apples = Array.from({ length: 12 }, (_, at) => ({ text: [`Page ${at + 1} has an apple`] }))
writeFileSync(file, await makePdf(apples))
/**
 * Started without a file, because the first test looks at the empty window.
 */
const { page, expectError } = await openProgram()

/** Resolves once the page holds this; fails with the text after some seconds. */
const shows = (text: string, selector = 'body') =>
  page.waitForFunction(
    (text, selector) => document.querySelector<HTMLElement>(selector)?.textContent.includes(text),
    { timeout: 10_000 },
    text,
    selector
  )
/**
 * Names the focused element by its label, or by its text where it has no label.
 */
const focused = () =>
  page.evaluate(
    () => document.activeElement?.getAttribute('aria-label') ?? document.activeElement?.textContent
  )
/**
 * `undefined` stands for "not answered yet". A test that asks again has to reset it first, or this
 * returns at once with the old answer.
 */
const answered = () => page.waitForFunction(() => window.answer !== undefined, { timeout: 5000 })

test('without a document there are neither tabs nor panes', async () => {
  await shows('Open a file')
  assert.equal(await page.title(), 'Vellumora')
  assert.equal(await page.$('.doc-tabs, .pane-rail'), null)
  // `void` keeps `evaluate` from waiting for the opening. The next line waits for its visible
  // result instead.
  await page.evaluate(path => void window.__vellumora.openPath(path), file)
  await shows('apples.pdf', '.doc-tabs')
  assert.equal(await page.title(), 'apples.pdf - Vellumora')
})

test('a question closed with Escape gives the last answer, and the focus returns', async () => {
  await page.focus('.status-page')
  // The promise isn't returned. It settles only after the Escape below, which could never be
  // pressed if `evaluate` waited for it.
  await page.evaluate(() => {
    window.__vellumora.ask('Save changes?', '', ['Save', "Don't save", 'Cancel']).then(answer => {
      window.answer = answer
    })
  })
  await shows('Save changes?', '.modal')
  assert.equal(await focused(), 'Save')
  await page.keyboard.press('Escape')
  await answered()
  // Answers are counted from 0: Save is 0, Don't save 1, Cancel 2.
  assert.equal(await page.evaluate(() => window.answer), 2)
  await page.waitForSelector('.modal', { hidden: true })
  // The field that had the focus before the question has it again.
  assert.equal(await focused(), 'Page number')
})

test('the focus returns from a dialog whose code had to be loaded first', async () => {
  await page.focus('.status-page')
  // A double click on its button opens it once.
  await page.evaluate(() => {
    // Both calls come before the dialog's code can have loaded. Were two dialogs opened, the
    // single Escape below would leave one standing.
    for (let click = 0; click < 2; click++)
      void window.__vellumora.dialog('page-colors', { pages: [1] })
  })
  await page.waitForSelector('.modal')
  await page.keyboard.press('Escape')
  await page.waitForSelector('.modal', { hidden: true })
  assert.equal(await focused(), 'Page number')
})

test("typing replaces the name that a dialog's first field proposes", async () => {
  await page.evaluate(() => {
    // The dialog proposes this name in its first field. The result is "Jane" alone only if the
    // proposal was selected when the typing began.
    window.__vellumora.settings.author = 'An author'
    void window.__vellumora.dialog('signature', { kind: 'sign' })
  })
  await page.waitForSelector('.modal input:focus')
  await page.keyboard.type('Jane')
  assert.equal(await page.$eval('.modal input', field => field.value), 'Jane')
  await page.keyboard.press('Escape')
  await page.waitForSelector('.modal', { hidden: true })
})

test('Enter presses the main button of a question whose text was clicked', async () => {
  await page.evaluate(() => {
    window.answer = undefined
    window.__vellumora.confirm('Delete it?', 'It is gone then.', 'Delete', 'Keep').then(answer => {
      window.answer = answer
    })
  })
  // A click on plain text takes the focus off the button, and Enter must work all the same.
  await page.locator('.modal .dialog-text').click()
  await page.keyboard.press('Enter')
  await answered()
  assert.equal(await page.evaluate(() => window.answer), true)
})

test('a key that is still held from before answers no question', async () => {
  await page.focus('.viewer')
  // Goes down before the question exists and is released only after it is shown.
  await page.keyboard.down('Enter')
  await page.evaluate(() => {
    window.answer = undefined
    window.__vellumora.confirm('Delete?', '').then(answer => {
      window.answer = answer
    })
  })
  await shows('Delete?', '.modal')
  // Held keys come again and again.
  await page.keyboard.down('Enter')
  await page.keyboard.up('Enter')
  // Neither the repetition nor the release has answered. The full press that follows does.
  assert.equal(await page.evaluate(() => window.answer), undefined)
  await page.keyboard.press('Enter')
  await answered()
  assert.equal(await page.evaluate(() => window.answer), true)
})

test('a dialog says what is wrong with an entry, and never goes on with another', async () => {
  await page.evaluate(() => {
    const { doc } = window.__vellumora
    void window.__vellumora.dialog('insert-blank', { doc })
  })
  const count = '.modal [aria-label="How many"]'
  // Three clicks select the number that is there, so the typing replaces it.
  await page.locator(count).click({ count: 3 })
  await page.keyboard.type('9999')
  await page.waitForSelector(`${count}[aria-invalid="true"]`)
  await shows('1 to 500', '.modal')
  // The main button must not go on with 9999, nor quietly with another number: the entry stays as
  // it was typed.
  await page.locator('.modal .button-main').click()
  assert.equal(await page.$eval(count, field => (field as HTMLInputElement).value), '9999')
  // Enter puts the nearest allowed number, 500, into the field. The dialog stays open, so that the
  // user sees the change before anything is inserted.
  await page.keyboard.press('Enter')
  await page.waitForFunction(
    field => document.querySelector<HTMLInputElement>(field)?.value === '500',
    {},
    count
  )
  assert.ok(await page.$('.modal'))
  await page.keyboard.press('Escape')
  await page.waitForSelector('.modal', { hidden: true })
})

test('"Don\'t ask me again" counts only with a yes', async () => {
  const confirm = () =>
    page.evaluate(() => {
      window.answer = undefined
      // The last argument is the name under which the choice is remembered. The same name is used
      // in each round.
      window.__vellumora.confirm('Really?', '', 'Yes', 'No', false, 'really').then(answer => {
        window.answer = answer
      })
    })
  // No comes first, with the box ticked. The second round finds a dialog to click in only if that
  // tick was not remembered.
  for (const [button, result] of [
    ['No', false],
    ['Yes', true]
  ]) {
    await confirm()
    await page.locator('.modal input[type=checkbox]').click()
    await page.locator(`.modal-footer ::-p-text(${button})`).click()
    await answered()
    assert.equal(await page.evaluate(() => window.answer), result)
  }
  // After the Yes the third question is answered without being shown.
  await confirm()
  await answered()
  assert.equal(await page.$('.modal'), null)
})

test('a dialog that nobody registered ends with nothing', async () => {
  // The problem is logged as well, and this tells the test program to expect it.
  expectError(/no dialog no-such-dialog/)
  // The call resolves with null instead of waiting for a dialog that can't appear, and leaves no
  // entry in the list of dialogs.
  assert.equal(await page.evaluate(() => window.__vellumora.dialog('no-such-dialog')), null)
  assert.equal(await page.evaluate(() => window.__vellumora.dialogs.length), 0)
})

test('a menu opened in the corner moves into the window and works with the keyboard', async () => {
  await page.evaluate(() => {
    window.answer = undefined
    const choose = (answer: string) => () => {
      window.answer = answer
    }
    // Opened 5 pixels from the right and bottom edges, where no menu would fit.
    window.__vellumora.openMenu(innerWidth - 5, innerHeight - 5, [
      { label: 'Off', disabled: true, run: choose('off') },
      { label: 'More', sub: [{ label: 'Inner', run: choose('inner') }] }
    ])
  })
  const menu = await page.waitForSelector('.menu')
  const space = await menu!.evaluate(element => {
    const { right, bottom } = element.getBoundingClientRect()
    return [innerWidth - right, innerHeight - bottom]
  })
  // The whole menu has been moved inside and keeps 4 pixels to both edges.
  assert.deepEqual(space.map(Math.round), [4, 4])
  // Passes over "Off", which is disabled, and lands on "More".
  await page.keyboard.press('ArrowDown')
  // ArrowRight opens the inner menu and goes to "Inner", ArrowLeft returns to "More", and Enter
  // opens the inner menu once more.
  for (const key of ['ArrowRight', 'ArrowLeft', 'Enter'] as const) {
    await page.keyboard.press(key)
    const row = key === 'ArrowLeft' ? 'More' : 'Inner'
    await page.waitForFunction(row => document.activeElement?.textContent === row, {}, row)
  }
  // "Inner" has no menu of its own, so this Enter runs it.
  await page.keyboard.press('Enter')
  await answered()
  assert.equal(await page.evaluate(() => window.answer), 'inner')
})

test('a menu takes the keyboard and gives it back without waiting for a frame', async () => {
  await page.focus('.status-page')
  // The loop runs entirely in the page. A round trip to the test between the steps would give the
  // browser time for a frame.
  const holders = await page.evaluate(async () => {
    const app = window.__vellumora
    const holders = []
    // The first round opens a menu, the second closes it with null. After each, the class of the
    // focused element is noted.
    for (const menu of [{ x: 200, y: 200, items: [{ label: 'One' }] }, null]) {
      app.menu = menu
      app.now()
      // Lets one timer pass, which doesn't wait for a frame. The focus has to have moved by then.
      await new Promise(resolve => setTimeout(resolve))
      holders.push(document.activeElement?.className)
    }
    return holders
  })
  assert.deepEqual(holders, ['menu', 'status-page'])
})

test('keys for the pages leave the File view, but letters choose no tool behind it', async () => {
  await page.evaluate(() => {
    window.__vellumora.ui.backstage = 'info'
    window.__vellumora.notify()
  })
  await page.waitForSelector('.backstage')
  // The letter that chooses the hand elsewhere must do nothing while the File view covers the
  // pages.
  await page.keyboard.press('h')
  assert.equal(await page.evaluate(() => window.__vellumora.ui.tool), 'select')
  // Ctrl+F belongs to the pages, so it closes the File view and opens the find bar, which the next
  // test types into.
  await page.keyboard.down('Control')
  await page.keyboard.press('f')
  await page.keyboard.up('Control')
  await page.waitForFunction(() => !document.querySelector('.backstage'))
  await page.waitForSelector('.find-bar input:focus')
})

test('the find bar searches what was typed; Enter and F3 go on from hit to hit', async () => {
  // There is no click first: the find bar still has the focus from the test before.
  await page.keyboard.type('apple')
  await shows('1 of 12', '.find-count')
  await page.keyboard.press('Enter')
  await shows('2 of 12', '.find-count')
  await page.keyboard.press('F3')
  await shows('3 of 12', '.find-count')
  // Remembers which pane was open. The search pane opened next takes its place, and the end of the
  // test puts it back.
  const pane = await page.evaluate(() => window.__vellumora.ui.leftPane)
  await page.keyboard.down('Control')
  await page.keyboard.down('Shift')
  await page.keyboard.press('F')
  await page.keyboard.up('Shift')
  await page.keyboard.up('Control')
  // Whoever types on at once types into the box.
  await page.keyboard.type('apple')
  assert.equal(await page.$eval('.search-pane input', box => box.value), 'apple')
  // A switch acts on what is listed.
  await page.locator('.search-pane ::-p-text(Match case)').click()
  // The switch changes the flags of the running search without another Enter.
  await page.waitForFunction(() => window.__vellumora.doc?.search?.flags === 1)
  await page.focus('.find-bar input')
  await page.keyboard.press('Escape')
  await page.waitForFunction(() => !document.querySelector('.find-bar'))
  const search = await page.evaluate(shown => {
    const app = window.__vellumora
    app.ui.leftPane = shown
    app.notify()
    return app.doc?.search
  }, pane)
  // Closing the find bar also ends the search, so no hits stay marked.
  assert.equal(search, null)
})

test('Ctrl+S saves what is being typed on a page, and Ctrl+W asks about it', async () => {
  await page.evaluate(async () => {
    const doc = window.__vellumora.doc!
    doc.goTo({ page: 0 })
    // The box begins at 100, 200 on the page. The double click further down goes 10 units inside
    // that corner.
    const rect = { origin: { x: 100, y: 200 }, size: { width: 300, height: 100 } }
    const font = { fontFamily: 4, fontSize: 12, fontColor: '#000000' }
    await doc.addAnnot(0, { type: 3, rect, contents: 'Typed', ...font })
    // Nothing may be selected, so that the double click alone opens the editor.
    doc.sel = null
    doc.touch()
  })
  // The click needs fixed coordinates and an annotation that is already known, so both the
  // scrolling and the reading have to be over.
  await page.waitForFunction(() => {
    const doc = window.__vellumora.doc!
    return !doc.scrollTo && doc.cachedAnnots(0)?.length === 1
  })
  const sheet = await page.$eval('.page[data-page="0"]', el => {
    const { x, y, width } = el.getBoundingClientRect()
    // Pixels for one unit of a page that is 612 wide. At 918 pixels this is 1.5, and 110 units
    // become 165 pixels.
    return { x, y, ppp: width / 612 }
  })
  await page.mouse.click(sheet.x + 110 * sheet.ppp, sheet.y + 210 * sheet.ppp, { count: 2 })
  // Waits for a focused editor before it types. On the second call this also proves that the save
  // left the editor open.
  const typeAndPress = async (text: string, key: 's' | 'w') => {
    await page.waitForSelector('.text-box-editor:focus', { timeout: 5000 })
    await page.keyboard.type(text)
    await page.keyboard.down('Control')
    await page.keyboard.press(key)
    await page.keyboard.up('Control')
  }
  // Gives the mark for unsaved changes first, then the contents of the page's annotations.
  const contents = () =>
    page.evaluate(async () => {
      const doc = window.__vellumora.doc!
      return [doc.dirty, ...(await doc.annots(0)).map(annot => annot.contents)]
    })
  await typeAndPress(' and saved', 's')
  await shows('Saved apples.pdf', '.notices')
  assert.deepEqual(await contents(), [false, 'Typed and saved'])
  // Typed without another click, so the text goes on in the same editor behind what was just
  // saved.
  await typeAndPress(' twice', 'w')
  await shows('Save changes?', '.modal')
  await page.keyboard.press('Escape')
  await page.waitForSelector('.modal', { hidden: true })
  // Escape cancelled the closing, yet the typed words have already been taken over into the
  // document, which counts as changed.
  assert.deepEqual(await contents(), [true, 'Typed and saved twice'])
})

test('a page number that is too high leads to the last page', async () => {
  await page.focus('.status-page')
  await page.keyboard.type('999')
  await page.keyboard.press('Enter')
  // The store counts pages from 0, so the last of twelve is 11, while its label says 12.
  await page.waitForFunction(() => window.__vellumora.doc?.view.page === 11)
  await page.waitForSelector('.thumb.on[aria-label="Page 12"]')
})

/**
 * Open documents have a column each, and those in the background are hidden. This reads the one in
 * front.
 */
const scrolled = () => page.$eval('.doc-column:not([hidden]) .viewer', viewer => viewer.scrollTop)

test('Ctrl and the wheel, or a pinch on a touchpad, enlarge pages but never the window', async () => {
  // Listens at the window, where a wheel event arrives after the elements below have handled it.
  // `defaultPrevented` then tells whether the browser was kept from zooming.
  await page.evaluate(`{
    window.kept = []
    addEventListener('wheel', event => kept.push(event.defaultPrevented))
  }`)
  await page.keyboard.down('Control')
  // Three places outside the pages, where Ctrl and the wheel would otherwise enlarge the whole
  // window.
  for (const place of ['.title-bar', '.ribbon-body', '.status-bar']) {
    await (await page.$(place))!.hover()
    await page.mouse.wheel({ deltaY: -100 })
  }
  await page.keyboard.up('Control')
  await page.waitForFunction('kept.length === 3')
  assert.deepEqual(await page.evaluate('kept'), [true, true, true])

  // The ordinary mouse functions have no pinch, so the gesture goes through the browser's
  // protocol.
  const client = await page.createCDPSession()
  const pinch = { x: 300, y: 60, scaleFactor: 2, gestureSourceType: 'mouse' } as const
  await client.send('Input.synthesizePinchGesture', pinch)
  // A scale of 1 means that the view of the window itself was not enlarged.
  assert.equal(await page.evaluate('visualViewport.scale'), 1)
})

test('a click on a button leaves the keyboard with the pages', async () => {
  // PageUp needs room above. The test that went to the last page has left enough for three rounds.
  for (const button of ['[data-cmd="tool-hand"]', '.doc-tab', '.pane-rail-button']) {
    await page.click(button)
    const before = await scrolled()
    await page.keyboard.press('PageUp')
    await page.waitForFunction(
      before => document.querySelector('.doc-column:not([hidden]) .viewer')!.scrollTop !== before,
      { timeout: 5000 },
      before
    )
  }
})

test('the pages have a focus ring for who steps to them, not for who reads on', async () => {
  const viewer = '.doc-column:not([hidden]) .viewer'
  // The ring is drawn as a shadow, so any value but `none` counts as one.
  const ring = () => page.$eval(viewer, el => getComputedStyle(el).boxShadow !== 'none')
  // After a click and PageDown the pages have the focus, but whoever reads on needs no ring.
  await page.click('.doc-tab')
  await page.keyboard.press('PageDown')
  await page.waitForSelector(`${viewer}:focus`)
  assert.equal(await ring(), false)
  // F6 leaves the pages and Shift+F6 returns to them. Focus that is reached by stepping has to be
  // visible.
  await page.keyboard.press('F6')
  await page.keyboard.down('Shift')
  await page.keyboard.press('F6')
  await page.keyboard.up('Shift')
  await page.waitForSelector(`${viewer}:focus`)
  assert.equal(await ring(), true)
})

test("the system's own few colors leave the frames that tell what is chosen", async () => {
  const client = await page.createCDPSession()
  const frame = () => page.$eval('.doc-tab.on', tab => getComputedStyle(tab).boxShadow)
  const features = [{ name: 'forced-colors', value: 'active' }]
  // In this mode the browser normally drops shadows, so a frame made of one has to be kept on
  // purpose.
  await client.send('Emulation.setEmulatedMedia', { features })
  const shown = await frame()
  // Switched off before the check, so that a failure doesn't leave the mode on for the tests that
  // follow.
  await client.send('Emulation.setEmulatedMedia', { features: [] })
  assert.notEqual(shown, 'none')
})

test('a tooltip goes as soon as somebody types', async () => {
  await page.hover('[data-cmd="tool-hand"]')
  await page.waitForSelector('.tooltip')
  await page.keyboard.press('PageUp')
  // The mouse still rests on the button. The tooltip must go because of the key alone.
  await page.waitForFunction(() => !document.querySelector('.tooltip'), { timeout: 2000 })
})

test('a click that closes a menu keeps the focus that it gives', async () => {
  await page.click('.status-percent')
  await page.waitForSelector('.menu')
  // This click closes the menu and focuses the field at once. A closing menu gives the focus back
  // to its former holder, which must not undo what the click did.
  await page.click('.status-page')
  await page.waitForFunction(() => !document.querySelector('.menu'))
  assert.equal(await focused(), 'Page number')
})

test('a press on a page closes a menu while the hand is chosen, a second click on its button, too', async () => {
  await page.click('[data-cmd="tool-hand"]')
  // The second place is the button that opened the menu. Clicking it must close the menu and not
  // open it again straight away.
  for (const elsewhere of ['.doc-column:not([hidden]) .viewer', '.status-percent']) {
    await page.click('.status-percent')
    await page.waitForSelector('.menu')
    await page.click(elsewhere)
    // Looks at both the page and the store, since a menu gone from one could linger in the other.
    await page.waitForFunction(() => !document.querySelector('.menu') && !window.__vellumora.menu)
  }
})

test('the tab of the active document is in view, and the focus goes on when it closes', async () => {
  // With apples.pdf this makes 13 documents, more tabs than are expected to fit side by side.
  const copies = Array.from({ length: 12 }, (_, at) => join(folder, `copy ${at}.pdf`))
  for (const copy of copies) copyFileSync(file, copy)
  await page.evaluate(async paths => {
    for (const path of paths) await window.__vellumora.openPath(path)
  }, copies)
  await shows('copy 11.pdf', '.doc-tab.on')
  await page.waitForFunction(() => {
    // The right edge of the active tab may pass that of the row by one pixel at most, to allow for
    // rounding.
    const { right } = document.querySelector('.doc-tab.on')!.getBoundingClientRect()
    return right <= document.querySelector('.doc-tabs-row')!.getBoundingClientRect().right + 1
  })
  await page.focus('.doc-tab.on [role="tab"]')
  // Home goes to the first tab, apples.pdf, and ArrowRight to copy 0. Delete closes that one,
  // which leaves 12 documents and the focus on copy 1.
  await page.keyboard.press('Home')
  await page.keyboard.press('ArrowRight')
  await page.keyboard.press('Delete')
  await page.waitForFunction(() => window.__vellumora.docs.length === 12)
  await page.waitForFunction(() => document.activeElement?.textContent === 'copy 1.pdf')
  // A key that is still held must not close this one as well.
  const isHeard = await page.evaluate(() => {
    const tab = document.activeElement!
    // `dispatchEvent` returns after the listeners have run, so the value is settled by the time it
    // is read.
    let heard = false
    const hear = () => {
      heard = true
    }
    tab.addEventListener('keydown', hear)
    // Made by hand to look like a repetition of the Delete that closed the tab before.
    const held = { key: 'Delete', repeat: true, bubbles: true, cancelable: true }
    tab.dispatchEvent(new KeyboardEvent('keydown', held))
    tab.removeEventListener('keydown', hear)
    return heard
  })
  // The event was stopped on its way down to the tab, so the tab had no chance to act on it.
  assert.equal(isHeard, false)
})

test('a held key closes one document, even if the next one opens with the focus in a field', async () => {
  const countDocs = () => page.evaluate(() => window.__vellumora.docs.length)
  const open = await countDocs()
  await page.keyboard.down('Control')
  await page.keyboard.press('f')
  await page.waitForFunction(() => document.activeElement?.matches('.find-bar input'))
  // Closes one document, and the key stays down while the next one appears with its find field
  // focused.
  await page.keyboard.down('w')
  await page.waitForFunction(open => window.__vellumora.docs.length === open - 1, {}, open)
  await page.waitForFunction(() => document.activeElement?.matches('.find-bar input'))
  // Pressed again without a release, it repeats.
  await page.keyboard.down('w')
  await page.keyboard.up('w')
  await page.keyboard.up('Control')
  // Long enough for another document to close.
  await page.evaluate(() => new Promise(resume => setTimeout(resume, 300)))
  assert.equal(await countDocs(), open - 1)
  // Closes the find bar, so that the next test's Escape doesn't meet it first.
  await page.keyboard.press('Escape')
})

test('Escape leaves the full screen once there is nothing else to close', async () => {
  await page.evaluate(path => window.__vellumora.openPath(path), file)
  await page.waitForSelector('.viewer canvas')
  await page.evaluate(() => {
    const app = window.__vellumora
    // Hidden windows never fill the screen.
    window.__velmTest = {
      async win(command) {
        if (command === 'fullscreen') app.ui.fullscreen = !app.ui.fullscreen
        app.notify()
        return true
      }
    }
  })
  const isFull = () => page.evaluate(() => window.__vellumora.ui.fullscreen)
  await page.keyboard.press('F11')
  await page.waitForFunction(() => window.__vellumora.ui.fullscreen)
  // Chooses a tool, so that the first Escape has something to end before the full screen.
  await page.keyboard.press('h')
  await page.waitForFunction(() => window.__vellumora.ui.tool !== 'select')
  await page.keyboard.press('Escape')
  await page.waitForFunction(() => window.__vellumora.ui.tool === 'select')
  assert.equal(await isFull(), true)
  // A field with the focus takes an Escape of its own. Only the next one, with no tool, field or
  // dialog left, ends the full screen.
  await page.focus('.status-page')
  await page.keyboard.press('Escape')
  assert.equal(await isFull(), true)
  await page.keyboard.press('Escape')
  await page.waitForFunction(() => !window.__vellumora.ui.fullscreen)
})

test('a file dropped while a dialog is open waits, and the dialog keeps its document', async () => {
  const dropped = join(folder, 'dropped.pdf')
  copyFileSync(file, dropped)
  // The file is perhaps open already. Either way it is the active document when the dialog opens.
  await page.evaluate(path => window.__vellumora.openPath(path), file)
  const title = () => page.evaluate(() => window.__vellumora.doc?.name)
  await page.evaluate(() => void window.__vellumora.dialog('prompt', { title: 'New name' }))
  await page.waitForSelector('[role="dialog"]')

  const client = await page.createCDPSession()
  // Real paths are handed over, as when files are dragged in from a folder.
  const data = { items: [], files: [dropped], dragOperationsMask: 1 }
  for (const type of ['dragEnter', 'drop'] as const)
    await client.send('Input.dispatchDragEvent', { type, x: 400, y: 300, data })
  await shows('dropped.pdf opens when the dialog is closed.')
  // The dropped file has been announced but not opened, so the dialog still belongs to the
  // document it was opened for.
  assert.equal(await title(), 'apples.pdf')
  await page.keyboard.press('Escape')
  // Closing the dialog lets the waiting file open, and its tab becomes the active one.
  await shows('dropped.pdf', '.doc-tab.on')
})
