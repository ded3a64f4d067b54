// The comment tools in the real window: pictures, dialogs, typing, the pen and the commands.
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { STRIKEOUT } from '../../../common/annot-subtypes'
import type { Annot } from '../../../engine/types'
import { makePdf } from '../../../tests/pdf'
import { makeJpeg, makePng } from '../../../tests/picture-files'
import { openProgram } from '../../../tests/window'
import type { OwnStamp } from '../../core/settings'

/**
 * Holds the document and the pictures that the program opens by path. It is removed when the tests
 * are over.
 */
const folder = mkdtempSync(join(tmpdir(), 'vellumora-stamps-'))
after(() => rmSync(folder, { recursive: true, force: true }))
const file = (name: string, bytes: Uint8Array) => {
  writeFileSync(join(folder, name), bytes)
  return join(folder, name)
}

/**
 * One window and one document serve the whole file, and comments stay from one test to the next.
 * The order of the tests matters: some count on comments that earlier ones have left.
 */
const { page, expectError } = await openProgram([
  file('a.pdf', await makePdf([{ text: ['The quick', 'brown fox'] }, {}, {}]))
])
await page.waitForSelector('.page canvas')

/**
 * The void keeps evaluate from waiting for the command to end. Where a test needs the end, as with
 * most undos, it evaluates the call without it.
 */
const run = (id: string) => page.evaluate(`void __vellumoraMods.run('${id}')`)
const press = (label: string) => page.locator(`::-p-aria([name="${label}"][role="button"])`).click()
/**
 * Asks the engine for the comments of the whole document, so it sees what is stored and not what
 * the window shows.
 */
const comments = () =>
  page.evaluate(`__vellumora.doc.engine.call('allComments', __vellumora.doc.id)`) as Promise<
    Annot[]
  >
/**
 * Storing goes on after a click or key returns, so the tests wait until the step they expect is
 * the one that Undo would take back.
 */
const lastStep = (label: string) => page.waitForFunction(`__vellumora.doc.undoLabel === '${label}'`)
const notice = (text: string) =>
  page.waitForFunction(`__vellumora.toasts.some(({ text }) => text.includes('${text}'))`)

/**
 * Coordinates count from the upper left corner of the first page in the window. Waiting for the
 * tool and for dialogs to go keeps the click from landing too early.
 */
async function clickPage(tool: string, x: number, y: number, count = 1): Promise<void> {
  await page.waitForFunction(`__vellumora.ui.tool === '${tool}'`)
  await page.waitForSelector('.modal', { hidden: true })
  const box = (await (await page.$('.page'))!.boundingBox())!
  await page.mouse.click(box.x + x, box.y + y, { count })
}

/**
 * Replaces the system's file dialog, which a test can't operate, by one that answers with this
 * file. JSON.stringify keeps the backslashes of a path intact inside the script.
 */
async function chooseFile(name: string, bytes: Uint8Array): Promise<void> {
  const path = JSON.stringify(file(name, bytes))
  await page.evaluate(`window.__velmTest = { openDialog: async () => [${path}] }`)
  await press('From a picture or PDF…')
}

test('the very first tool stays in hand after a double click, and a press while it loads is not lost', async () => {
  // Everything happens inside one script, so the press follows the commands without a pause in
  // which the tool could finish loading. The two commands, first without and then with the lock,
  // are what a double click on the button amounts to.
  await page.evaluate(`{
    const { run } = __vellumoraMods
    void run('tool-note', { lock: false })
    void run('tool-note', { lock: true })
    const canvas = document.querySelector('.page canvas')
    const { x, y } = canvas.getBoundingClientRect()
    const at = { clientX: x + 200, clientY: y + 300, bubbles: true, pointerId: 1 }
    for (const type of ['pointerdown', 'pointerup']) canvas.dispatchEvent(new PointerEvent(type, at))
  }`)
  await page.waitForSelector('textarea[aria-label="Comment"]')
  // The locked tool is still in hand after it has placed its note. The undo below is waited for
  // and takes the note out again.
  assert.equal(await page.evaluate('__vellumora.ui.tool'), 'note')
  await page.evaluate(`__vellumoraMods.run('undo')`)
  await run('tool-select')
})

test('own stamps are scaled down, put upright, and a broken picture gets a sentence', async () => {
  await run('stamps')
  // Announced before the file is chosen, as the error comes up while it is read. The picture is
  // cut to 30 bytes, which is too short even for a PNG's signature and header.
  expectError(/could not read that picture/)
  await chooseFile('broken.png', makePng(9, 9, () => [0, 0, 0, 255]).subarray(0, 30))
  await notice('could not read that picture')

  // Exif orientation 6: the top of the picture is at its right.
  const exif = Buffer.from(
    'Exif\0\0MM\0*\0\0\0\x08\0\x01\x01\x12\0\x03\0\0\0\x01\0\x06\0\0\0\0\0\0'
  )
  // The Exif segment stands right behind the marker that starts a JPEG. Its length counts its own
  // two bytes, hence the + 2, and subarray(2) drops the starting marker that makeJpeg has already
  // written.
  const photo = [
    0xff,
    0xd8,
    0xff,
    0xe1,
    0,
    exif.length + 2,
    ...exif,
    ...makeJpeg(80, 40).subarray(2)
  ]
  const files: [string, Uint8Array][] = [
    ['wide.png', makePng(1600, 400, () => [200, 0, 0, 255])],
    ['photo.jpg', Uint8Array.from(photo)],
    ['page.pdf', await makePdf([{ size: [60, 30] }])]
  ]
  // Waiting until the list has grown keeps the files from overtaking each other, so the stamps are
  // stored in the order of this list.
  for (const [made, [name, bytes]] of files.entries()) {
    await chooseFile(name, bytes)
    await press('OK')
    await page.waitForFunction(`__vellumora.settings.stamps.length > ${made}`)
  }
  const stamps = (await page.evaluate('__vellumora.settings.stamps')) as OwnStamp[]
  // The proportions survive: 1600 by 400 becomes 200 by 50, and the photo of 80 by 40 stands
  // upright at 30 by 60 because its Exif turn was applied.
  assert.deepEqual(
    stamps.map(({ name, w, h }) => [name, w, h]),
    [
      ['wide', 200, 50],
      ['photo', 30, 60],
      ['page', 135, 67.5]
    ]
  )
})

test('pages are stamped at once, but only when their list can be read', async () => {
  await page.click('.stamps-pages input')
  // The document has three pages, so 2-9 can't be met. The notice comes instead of stamps on the
  // pages that do exist.
  await page.locator('.stamps-pages .text-field').fill('2-9', { typingThreshold: 0 })
  await press('NOT APPROVED')
  await notice('Type the pages')
  // Page 2 is named twice but stamped once.
  await page.locator('.stamps-pages .text-field').fill('2-3, 2', { typingThreshold: 0 })
  await press('NOT APPROVED')
  await notice('Stamped 2 pages')
  // Exactly two comments in the whole document also shows that the refused list left nothing
  // behind. The indexes count from 0, so 1 and 2 are the second and third page.
  assert.deepEqual(
    (await comments()).map(({ pageIndex, subject, rect }) => [
      pageIndex,
      subject,
      rect.size.height
    ]),
    [
      [1, 'Not approved', 25.5],
      [2, 'Not approved', 25.5]
    ]
  )
})

test('a favorite is placed with a click, and locked in its properties', async () => {
  await run('stamps')
  await press('Add to favorites')
  // Waits until the first section holds a single picture, which is the new favorite.
  await page.waitForSelector('.stamps section:first-of-type li:only-child img')
  await page.locator('.stamps li:only-child .stamp-picture').click()
  await clickPage('stamp', 200, 200)
  await page.locator('.ribbon-tab-format').click()
  await press('Properties…')
  await page.locator('::-p-text(Locked)').click()
  await press('OK')
  await lastStep('Change comment properties')
  // The favorite lies on the first page and so comes before the stamps on later pages, though it
  // was added after them.
  const [{ subject, flags }] = await comments()
  // The stamp had its print flag before; locking adds to the flags and doesn't replace them.
  assert.deepEqual([subject, flags], ['Approved', ['print', 'locked']])
})

test('a new note takes the typing, and Close stores it in one step', async () => {
  await run('tool-note')
  await clickPage('note', 100, 100)
  await page.waitForSelector('.note-popup textarea:focus')
  await page.keyboard.type('Why?')
  await page.locator('.note-popup button').click()
  await page.waitForSelector('.note-popup', { hidden: true })
  await lastStep('Edit comment text')
  // Index 1 because the favorite of the test before is still the first comment on this page.
  assert.equal((await comments())[1].contents, 'Why?')
  // One undo takes back the whole text and leads to the step that added the note, so the typing
  // was stored as a single step.
  await run('undo')
  await lastStep('Add note')
})

for (const [command, tool, step, x] of [
  ['tool-note', 'note', 'Add note', 100],
  ['tool-count', 'count', 'Count', 200],
  ['sign-check', 'fill-mark', 'Add check mark', 300],
  ['field-check', 'field-add', 'Add check box', 400]
] as const)
  test(`a double click with "${tool}" places one`, async () => {
    // Counts what is on the first page now, for comparison before the double click and after the
    // undo.
    const placed = () => page.evaluate('__vellumora.doc.annots(0).then(({ length }) => length)')
    const before = await placed()
    await run(command)
    // Each tool has its own x, so no double click hits what another one placed.
    await clickPage(tool, x, 300, 2)
    await lastStep(step)
    await page.evaluate(`__vellumoraMods.run('undo')`)
    // A single undo must bring back the old number. Had the second press placed another one, it
    // would still be there.
    assert.equal(await placed(), before)
    await run('tool-select')
  })

test('a double click on what lies over the page places nothing below it', async () => {
  const before = (await comments()).length
  // As a dialog does that closes with the choice of a signature.
  await page.evaluate(`{
    const dialog = document.body.appendChild(document.createElement('button'))
    dialog.style = 'position: fixed; inset: 0; z-index: 999'
    dialog.onclick = () => {
      dialog.remove()
      __vellumoraMods.setTool('note')
    }
  }`)
  // The first press hits the button, which goes away and hands out the note tool. The second finds
  // the page beneath, and must not place a note there.
  await page.mouse.click(600, 500, { count: 2 })
  // A separate click elsewhere does place one, so the tool was ready and only the rest of the
  // double click was ignored.
  await page.mouse.click(700, 500)
  await page.waitForSelector('.note-popup textarea:focus')
  assert.equal((await comments()).length, before + 1)
  await page.evaluate(`__vellumoraMods.run('undo')`)
})

test('a stamp with a name says which of its characters no font has', async () => {
  // U+10FFFD is a private-use character at the very end of Unicode, so no ordinary font has a
  // shape for it. The stamp draws the author's name, and the plain name is set again afterwards
  // for the tests that follow.
  await page.evaluate(`__vellumora.saveSettings({ author: 'Ann \u{10fffd}' })`)
  await run('stamps')
  await page.locator('.stamp-picture[title="REVIEWED"]').click()
  await notice('(U+10FFFD)')
  await page.evaluate(`__vellumora.saveSettings({ author: 'Ann' })`)
})

for (const [tool, field] of [
  ['note', '.note-popup textarea'],
  ['textbox', '.text-box-editor']
] as const)
  test(`the next can be placed with "${tool}" while the last ones are still being stored`, async () => {
    // The document already has comments, so the new ones are told apart by their ids.
    const before = new Set((await comments()).map(({ id }) => id))
    const choose = () => page.evaluate(`__vellumoraMods.run('tool-${tool}')`)
    const place = async (y: number, text: string) => {
      await clickPage(tool, 350, y)
      await page.keyboard.type(text)
    }
    // A text area has its text in value, the text box's editable element in textContent. Looking
    // for the focused field makes sure that the typing went to the right one.
    const isOpen = (text: string) =>
      page.waitForFunction(
        `[...document.querySelectorAll('${field}:focus')].some(f => (f.value ?? f.textContent) === '${text}')`
      )
    await choose()
    await place(300, 'One')
    await isOpen('One')
    // Takes a turn in the document's queue and keeps it until __endChange is called, so changes
    // behind it have to wait. The void matters: without it evaluate would wait for that same
    // promise.
    await page.evaluate(
      `void __vellumora.doc.inTurn(() => new Promise(end => { window.__endChange = end }))`
    )
    await choose()
    // Both are placed and typed while the queue is held, so neither can have been stored yet.
    // Choosing the tool once more happens in the same state.
    await place(200, 'Two')
    await place(250, 'Three')
    await choose()
    await page.evaluate('window.__endChange()')
    await isOpen('Three')
    // The tool was chosen before the last ones were there, and is still in hand.
    await place(150, 'Four')
    await isOpen('Four')
    await page.keyboard.press('Escape')
    await page.waitForSelector(`${field}:focus`, { hidden: true })
    await page.waitForFunction(`__vellumora.doc.settled(0)`)
    const added = (await comments()).filter(({ id }) => !before.has(id))
    // No text got lost or went into a neighbor's box, and they were stored in the order of
    // placing.
    assert.deepEqual(
      added.map(({ contents }) => contents),
      ['One', 'Two', 'Three', 'Four']
    )
    // Enough for the four of them with up to two steps each, as adding a note and storing its text
    // are separate steps.
    for (let i = 0; i < 8; i++) await page.evaluate(`__vellumoraMods.run('undo')`)
  })

test("the note tool has done its work before the page's comments were read again", async () => {
  await run('tool-note')
  // Both are read through before the engine is tampered with, so no earlier request is caught by
  // the delay.
  await page.evaluate(
    `Promise.all([__vellumora.doc.annots(0), __vellumora.doc.text(0)]).then(() => {})`
  )
  // Holds back requests for annots until __endRead is called and lets others pass. The original
  // function is called with the engine as its this, and is put back as soon as the wait ends.
  await page.evaluate(`{
    const { engine } = __vellumora.doc
    const { call } = engine
    const read = new Promise(end => { window.__endRead = end })
    engine.call = async (name, ...rest) => {
      if (name === 'annots') await read
      return call.call(engine, name, ...rest)
    }
    void read.then(() => { engine.call = call })
  }`)
  await clickPage('note', 450, 300)
  // The tool goes back to select while the comments still can't be read, so finishing its work
  // doesn't depend on that.
  await page.waitForFunction(`__vellumora.ui.tool === 'select'`)
  // Typed with no field open yet. The text must be kept and appear in the popup once the reading
  // is let go.
  await page.keyboard.type('Soon')
  await page.evaluate('window.__endRead()')
  await page.waitForFunction(
    `document.querySelector('.note-popup textarea:focus')?.value === 'Soon'`
  )
  await page.keyboard.press('Escape')
  await page.waitForFunction(`__vellumora.doc.undoLabel === 'Edit comment text'`)
  for (let i = 0; i < 2; i++) await page.evaluate(`__vellumoraMods.run('undo')`)
})

// Two presses on one spot may be a double click.
for (const [tool, field, x] of [
  ['note', '.note-popup textarea', 250],
  ['textbox', '.text-box-editor', 350]
] as const)
  test(`what is typed before a new ${tool} opens stands in it`, async () => {
    await run(`tool-${tool}`)
    // Another change is still under way.
    await page.evaluate(
      `void __vellumora.doc.inTurn(() => new Promise(end => { window.__endChange = end }))`
    )
    await clickPage(tool, x, 300)
    // The held change keeps the new comment from being added, so there is no field for these keys.
    // They have to be remembered until one opens.
    await page.keyboard.type('Half past ')
    await page.evaluate('window.__endChange()')
    await page.waitForSelector(`${field}:focus`)
    // Typed into the open field, and must continue behind the remembered text and not replace it.
    await page.keyboard.type('nine')
    await page.keyboard.press('Escape')
    await page.waitForSelector(field, { hidden: true })
    await page.waitForFunction(`__vellumora.doc.settled(0)`)
    // Looks for both halves in one comment, and the count rules out a second one made by the same
    // click.
    const added = (await comments()).filter(({ contents }) => contents === 'Half past nine')
    assert.equal(added.length, 1)
    await run('undo')
    await run('undo')
  })

test('an open note follows Undo, and leaving it stores nothing', async () => {
  await run('tool-note')
  await clickPage('note', 100, 200)
  await page.waitForSelector('.note-popup textarea:focus')
  await page.keyboard.type('Taken back')
  // Tab leaves the field and so stores the text, while the popup stays open.
  await page.keyboard.press('Tab')
  await lastStep('Edit comment text')
  await run('undo')
  // The popup shows the record as it is after Undo, not the text that was typed into it.
  await page.waitForFunction(`document.querySelector('.note-popup textarea')?.value === ''`)
  await page.click('.note-popup textarea')
  // Entering and leaving the field unchanged must add no step. If the old text were stored again,
  // the last step would be an edit and not the adding of the note.
  await page.locator('.note-popup button').click()
  await page.waitForSelector('.note-popup', { hidden: true })
  await lastStep('Add note')
})

test('an open note follows an Undo that comes before its text was drawn', async () => {
  await run('tool-note')
  await clickPage('note', 100, 150)
  await page.waitForSelector('.note-popup textarea:focus')
  await page.keyboard.type('Gone at once')
  // The next task finds the text on its way, and Undo takes its turn right behind it.
  await page.evaluate(`document.activeElement.blur();
    new Promise(next => setTimeout(next)).then(() => __vellumoraMods.run('undo'))`)
  await lastStep('Add note')
  // The field must follow although the undo came while its text was still being stored.
  await page.waitForFunction(`document.querySelector('.note-popup textarea')?.value === ''`)
  await page.locator('.note-popup button').click()
  await page.waitForSelector('.note-popup', { hidden: true })
})

// Sent through the DevTools protocol, because the mouse of the page object can't pretend to be a
// pen. No tool is chosen before the first press.
test('a pen shows its stroke at once, without a tool being chosen', async () => {
  const { x, y } = (await (await page.$('.page'))!.boundingBox())!
  const session = await page.createCDPSession()
  const pen = (type: 'mousePressed' | 'mouseMoved' | 'mouseReleased', right: number) =>
    session.send('Input.dispatchMouseEvent', {
      type,
      x: x + right,
      y: y + 300,
      button: 'left',
      pointerType: 'pen'
    })
  await pen('mousePressed', 100)
  await pen('mouseMoved', 200)
  // The sketch has to be there before the pen is lifted; the stroke is stored as a step only after
  // the release.
  await page.waitForSelector('.sketch-stroke')
  await pen('mouseReleased', 200)
  await lastStep('Draw')
  // The page's own picture has taken over.
  await page.waitForFunction(`!document.querySelector('.sketch-stroke')`)
})

test('a markup command marks the selection of one page at once, else becomes the tool', async () => {
  // The selection below is given as character positions, so the page's text is read before it is
  // set.
  await page.evaluate('__vellumora.doc.text(0).then(() => {})')
  const select = (range: string) =>
    page.evaluate(`void (__vellumora.doc.sel = { kind: 'text', page: 0, start: 4, ${range} })`)
  // The first line, "The quick", has 9 characters. From 4, the q, to 16 the selection runs into
  // the second line, which is why the strikeout has two rectangles.
  await select('end: 16')
  await run('tool-strikeout')
  await lastStep('Add strikeout')
  // The command did its work on the selection, so it didn't become the tool in hand.
  assert.equal(await page.evaluate('__vellumora.ui.tool'), 'select')
  assert.equal((await comments()).find(({ type }) => type === STRIKEOUT)?.segmentRects?.length, 2)
  // This selection reaches onto the next page, so nothing is marked at once and the command takes
  // up its tool.
  await select('end: 16, page2: 1, end2: 0')
  await run('tool-strikeout')
  await page.waitForFunction(`__vellumora.ui.tool === 'strikeout'`)
})

test("the keyboard's menu key opens the menu of the selected comment", async () => {
  // The test before leaves the strikeout tool in hand, and the comment is to be selected with the
  // select tool.
  await run('tool-select')
  const { id } = (await comments()).find(({ pageIndex }) => pageIndex === 0)!
  // The selection is set directly with the id of a comment on the first page, so no click is
  // needed that could open a menu or popup itself.
  await page.evaluate(`__vellumora.doc.sel = { kind: 'annots', page: 0, ids: ['${id}'] }`)
  await page.waitForFunction(`__vellumora.ui.tool === 'select'`)
  await page.focus('.viewer')
  await page.keyboard.down('Shift')
  await page.keyboard.press('F10')
  await page.keyboard.up('Shift')
  await page.waitForSelector('.menu ::-p-text(Open note)', { timeout: 5000 })
})
