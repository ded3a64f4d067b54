// A window's life in the real program: starting with a file, keys, closing, and being killed.
import assert from 'node:assert/strict'
import { mkdtempSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { makePdf } from '../../tests/pdf'
import type { Program } from '../../tests/program'
import { openProgram } from '../../tests/window'
import type { AppStore } from '../core/app'

/**
 * Runs the real program on a three-page PDF, drives it with keys and mouse clicks, and reads the
 * store that the page exposes as `__vellumora`. The tests share the variable `program`, which
 * `start` replaces, and one user data folder, so that what one process leaves on disk is found by
 * the next. They need their order: the note typed in the closing test is still open when the
 * program is killed, and both notes are expected back afterwards. The last two tests end the
 * process by signal and read what came through.
 */
declare global {
  interface Window {
    __vellumora: AppStore
    /**
     * Set at the very end of `startApp`, once the given files have been opened or reported as
     * failed.
     */
    __vellumoraStarted?: boolean
  }
}

const folder = mkdtempSync(join(tmpdir(), 'vellumora-start-'))
// `program` is declared further down, but this runs after the tests, when it has its value. It
// closes whichever program was started last.
after(async () => {
  await program.close()
  // The browser's last processes may still be writing.
  await rm(folder, { recursive: true, force: true, maxRetries: 10 })
})
const file = join(folder, 'three.pdf')
/**
 * Each start gets this same folder. Settings, the session and the recovery copies therefore
 * outlive the process that wrote them.
 */
const userData = join(folder, 'userData')

let program: Program
/**
 * Returns only when the page has set its flag, so a test may use the store and the documents at
 * once.
 */
const start = async (...args: string[]) => {
  program = await openProgram(args, { userData })
  await program.page.waitForFunction(() => window.__vellumoraStarted)
}
/**
 * The text goes along as an argument because the function runs in the page, where variables of
 * this file don't exist.
 */
const shows = (text: string) =>
  program.page.waitForFunction(text => document.body.textContent.includes(text), {}, text)
/**
 * Holds the keys down in order and lets them go in reverse: `press('Shift', 'F6')` is Shift down,
 * F6 down, F6 up, Shift up.
 */
const press = async (...keys: Parameters<Program['page']['keyboard']['press']>[0][]) => {
  for (const key of keys) await program.page.keyboard.down(key)
  for (const key of keys.toReversed()) await program.page.keyboard.up(key)
}
/**
 * Gives the classes of the nearest element that has any, starting with the focused one itself, or
 * an empty text if there is none.
 */
const focused = () =>
  program.page.evaluate(() => document.activeElement?.closest('[class]')?.className ?? '')

writeFileSync(file, await makePdf([{ text: ['One'] }, { text: ['Two'] }, { text: ['Three'] }]))
await start(file)

test('a file given at the start is drawn', async () => {
  const { page } = program
  assert.equal(await page.title(), 'three.pdf - Vellumora')
  // The title alone doesn't prove that anything was drawn. The bitmap of page 0, the first one,
  // does.
  await page.waitForFunction(() => window.__vellumora.doc?.bitmaps.has(0))
})

test('F6 steps through the parts of the window, and back', async () => {
  const { page } = program
  await page.evaluate(() => document.querySelector<HTMLElement>('.viewer')?.focus())
  await press('F6')
  assert.match(await focused(), /status/)
  await press('F6')
  assert.match(await focused(), /ribbon-tab/)
  // Two steps back undo the two steps forward: ribbon, status bar, pages.
  await press('Shift', 'F6')
  await press('Shift', 'F6')
  assert.match(await focused(), /viewer/)
  // Its first button is disabled while the file has no layers.
  await page.evaluate("__vellumoraCmds.run('pane-layers')")
  // The disabled button shows that the pane is drawn. It now lies between the ribbon and the
  // pages, so one step back from the pages must reach it, at a button that can take the focus.
  await page.waitForSelector('.left-pane button:disabled')
  await press('Shift', 'F6')
  assert.match(await focused(), /icon-button/)
  await press('Shift', 'F6')
  assert.match(await focused(), /ribbon-tab/)
  // Running the command again closes the pane, and the next F6 goes from the ribbon straight to
  // the pages.
  await page.evaluate("__vellumoraCmds.run('pane-layers')")
  await page.waitForSelector('.left-pane button:disabled', { hidden: true })
  await press('F6')
  assert.match(await focused(), /viewer/)
})

test('a dialog keeps the focus when the field that had it goes', async () => {
  const { page } = program
  // `void` drops the command's promise. Otherwise `evaluate` would wait for it, perhaps as long as
  // the dialog is open.
  await page.evaluate("void __vellumoraCmds.run('a11y-order')")
  await page.waitForSelector('.order-none')
  // The dialog's own box has the focus now that the field is gone.
  await page.waitForSelector('.modal:focus')
  // What lies behind it isn't selected.
  await press('Control', 'a')
  assert.equal(await page.evaluate(() => getSelection()?.toString()), '')
  await press('Escape')
  await page.waitForFunction(() => window.__vellumora.dialogs.length === 0)
})

test('arrow keys turn single pages, and Escape ends a tool', async () => {
  const { page } = program
  // ArrowDown turns a page that is all in sight, and scrolls any other.
  const turnsTo = (wanted: number) =>
    page.waitForFunction(
      wanted => {
        // The page number may change before the new page is laid out. The height is compared as
        // well, with 2 pixels to spare for rounding, because ArrowDown turns the page only when
        // nothing is left to scroll.
        const { scrollHeight, clientHeight } = document.querySelector('.viewer')!
        return window.__vellumora.doc!.view.page === wanted && scrollHeight <= clientHeight + 2
      },
      {},
      wanted
    )
  await page.evaluate(() => {
    const { doc, ui } = window.__vellumora
    Object.assign(doc!.view, { mode: 'single', fit: 'page' })
    ui.tool = 'hand'
    doc!.touch()
    document.querySelector<HTMLElement>('.viewer')!.focus()
  })
  // Until then the page before still shows, and the keys scroll it.
  await turnsTo(0)
  // With the next frame comes the news that the pages have moved.
  await page.evaluate(
    () => new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done)))
  )
  // Counted from 0, the page goes 0, 1 with ArrowRight, 2 with ArrowDown, and back to 1 with
  // PageUp.
  await press('ArrowRight')
  await turnsTo(1)
  await press('ArrowDown')
  await turnsTo(2)
  await press('PageUp')
  await turnsTo(1)
  await press('Escape')
  assert.equal(await page.evaluate(() => window.__vellumora.ui.tool), 'select')
})

test('Alt alone shows the key tips, Alt with another key does not', async () => {
  const tips = () => program.page.$$eval('.key-tip', found => found.length)
  // Alt is released last here, and that release must not bring up the tips after x was pressed in
  // between.
  await press('Alt', 'x')
  assert.equal(await tips(), 0)
  await press('Alt')
  await program.page.waitForSelector('.key-tip')
  await press('Alt')
  await program.page.waitForSelector('.key-tip', { hidden: true })
})

/** Begins to type into a new note on the second page, which shows. */
async function typeNote(words: string): Promise<void> {
  const { page } = program
  const [x, y] = await page.evaluate(async () => {
    const { doc } = window.__vellumora
    // The note covers 50 to 70 in both directions, so the click at 60, 60 hits its middle.
    const rect = { origin: { x: 50, y: 50 }, size: { width: 20, height: 20 } }
    await doc!.addAnnot(1, { type: 1, rect, strokeColor: '#ffcc00' })
    // Only known comments can be clicked.
    await doc!.annots(1)
    const box = document.querySelector('.page[data-page="1"]')!
    const { left, top, width } = box.getBoundingClientRect()
    // Screen pixels for one unit of the page. If a page 600 wide is shown 900 pixels wide, the
    // scale is 1.5 and the click lands 90 pixels from its left edge.
    const scale = width / doc!.pages[1]!.w
    return [left + 60 * scale, top + 60 * scale]
  })
  await page.mouse.click(x!, y!, { count: 2 })
  await page.waitForSelector('.note-popup textarea:focus')
  await page.keyboard.type(words)
}
const notes = () =>
  program.page.evaluate(async () =>
    (await window.__vellumora.doc!.annots(1)).map(({ contents }) => contents)
  )

test('the window asks before it takes what is being typed with it', async () => {
  const { page } = program
  await typeNote('Half a sen')
  // Adding the note had marked the document as changed. With the mark taken away, the text still
  // in the field is what must bring up the question.
  await page.evaluate(() => {
    window.__vellumora.doc!.dirty = false
  })
  // With this option the page's own closing handlers run, so the program can hold the window open
  // and ask.
  await page.close({ runBeforeUnload: true })
  await shows('Do you want to save the changes you made to three.pdf?')
  // F5 starts a presentation elsewhere. Under the question it must not get in the way of Escape,
  // which closes the dialog and leaves the typed text in the note.
  await press('F5')
  await press('Escape')
  await page.waitForFunction(() => window.__vellumora.dialogs.length === 0)
  assert.deepEqual(await notes(), ['Half a sen'])
})

test('a program that is killed gives the work back at the next start', async () => {
  await typeNote('Not left yet')
  // A copy is made when the typing rests.
  await program.page.waitForFunction('!__vellumoraMods.recovery.needsCopy(__vellumora.doc)')
  // Listens before the signal is sent, so that a quick exit isn't missed.
  const ended = new Promise(resolve => program.host.once('exit', resolve))
  // A process can't catch SIGKILL. Nothing is written on the way out, and the text can come back
  // only from a copy made earlier.
  program.host.kill('SIGKILL')
  await ended

  await start()
  const { page } = program
  // In a test run `startApp` doesn't offer the recovery by itself, so it is called here.
  await page.evaluate('void __vellumoraMods.recovery.offerRecovery()')
  await shows('• three.pdf (')
  await page.keyboard.press('Enter')
  await page.waitForFunction(() => window.__vellumora.doc?.dirty)
  // The recovered document keeps the path of its original and counts as changed, since the file
  // itself was never saved.
  assert.equal(await page.evaluate(() => window.__vellumora.doc!.path), file)
  assert.deepEqual(await notes(), ['Half a sen', 'Not left yet'])
})

test('a program that is told to end keeps the work of the last second, and names a missing file', async () => {
  // Clears the copies of the test before, so that what is offered below stems from this run.
  await rm(join(userData, 'recovery'), { recursive: true })
  await start(file)
  // The note is stored, but the signals follow at once, without the wait for a copy that the test
  // above has.
  await program.page.evaluate(async () => {
    const rect = { origin: { x: 90, y: 90 }, size: { width: 20, height: 20 } }
    await window.__vellumora.doc!.addAnnot(1, { type: 1, rect, contents: 'Just now' })
  })
  const ended = new Promise(resolve => program.host.once('exit', resolve))
  // The second signal comes while the first may still be at work, and must not cut short the
  // saving of session and copies.
  program.host.kill('SIGINT')
  program.host.kill('SIGTERM')
  await ended

  await start(join(folder, 'gone.pdf'))
  program.expectError(/could not open gone\.pdf\. ENOENT/)
  await shows('Vellumora could not open gone.pdf. The file could not be found.')
  await program.page.evaluate('void __vellumoraMods.recovery.offerRecovery()')
  await shows('• three.pdf (')
  await program.page.keyboard.press('Enter')
  await program.page.waitForFunction(() => window.__vellumora.doc?.dirty)
  // The two earlier notes are absent because they were recovered but never saved to three.pdf.
  assert.deepEqual(await notes(), ['Just now'])
  // The session was written while the program ended, and the file that could not be opened now has
  // not replaced it.
  assert.deepEqual(await program.page.evaluate(() => window.__vellumora.settings.session), [file])
})
