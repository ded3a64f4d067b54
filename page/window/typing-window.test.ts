// Typing that goes on through a save, in the real window.
import assert from 'node:assert/strict'
import { existsSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { testFolder } from '../../host/testing'
import { saidIn, typedFieldsOn, typedFieldsPdf } from '../../tests/typed-fields'
import { openProgram } from '../../tests/window'
import { xfaField, xfaPdf } from '../../tests/xfa'

/**
 * Types into fields of a PDF in one running program, and checks that saving, closing, undo, an
 * engine crash, a command or a presentation loses neither the text nor the focus. Results are read
 * in two places: in the window, and in the files on disk, which are the saved PDF and the recovery
 * copies. The tests share one page and one file. Each leaves a.pdf open for the next, so their
 * order matters.
 */
const folder = testFolder()
const path = join(folder, 'a.pdf')
writeFileSync(path, await typedFieldsPdf())
const xfa = join(folder, 'xfa.pdf')
writeFileSync(xfa, xfaPdf(xfaField('Name'), { data: '<Name>Bob</Name>' }))

const program = await openProgram([path])
const { page } = program
const { keyboard } = page
const { until, isOpen, press, click, FIELDS, typeInto } = typedFieldsOn(page)
await isOpen()

/**
 * Empties the notices first. A "Saved" left from an earlier call would otherwise end the wait
 * before this save is done.
 */
async function save(): Promise<void> {
  await page.evaluate('__vellumora.toasts = []')
  await press('Control+s')
  await until('__vellumora.toasts.some(({ text }) => text.startsWith("Saved"))')
}

const copies = join(program.userData, 'recovery')
/**
 * Waits up to a minute until some recovery copy contains the text, and fails with that text in the
 * message.
 */
async function copied(text: string): Promise<void> {
  // The user looks something up elsewhere.
  await page.evaluate(() => void dispatchEvent(new Event('blur')))
  // A copy may be read while it is still being written. A failed read counts as "not there yet",
  // and the loop comes round again.
  const hasText = async (name: string) =>
    name.endsWith('.pdf') && (await saidIn(join(copies, name)).catch(() => '')).includes(text)
  const end = Date.now() + 60_000
  for (let found = false; !found; ) {
    assert.ok(Date.now() < end, `No recovery copy has "${text}".`)
    // A folder that doesn't exist yet counts as empty, and `||=` reads no further copies once one
    // has matched.
    for (const name of existsSync(copies) ? readdirSync(copies) : []) found ||= await hasText(name)
  }
}

// One test for each kind of field. The index goes into the typed text, so a match can't come from
// the round before.
for (const [i, [name, open]] of FIELDS.entries())
  test(`typing in ${name} goes on after a save`, async () => {
    const field = await typeInto(open, `one${i}`)
    await page.waitForSelector('.doc-tab [aria-label="Not saved"]')
    // The copy has to contain text that is still being typed, before the field is left.
    await copied(`one${i}`)
    await save()
    await page.waitForSelector('.doc-tab [aria-label="Not saved"]', { hidden: true })
    assert.match(await saidIn(path), new RegExp(`one${i}`))
    // It must be the very same element. A field drawn anew after the save would have lost caret
    // and undo history.
    assert.equal(await field.evaluate(el => el === document.activeElement), true)
    // The caret stands where it stood, and the field still knows what was typed before the save.
    await press('ArrowLeft')
    // For `one0` the caret is now before the 0. The plus sign gives `one+0`, undo takes it out,
    // and the hyphen gives `one-0`.
    await keyboard.type('+')
    await press('Control+z')
    await keyboard.type('-')
    await copied(`one-${i}`)
    await save()
    assert.match(await saidIn(path), new RegExp(`one-${i}`))
    assert.equal(await page.evaluate('__vellumora.doc.dirty'), false)

    // The caret still stands behind the hyphen, so the text becomes `one-!0`. This last sign is
    // saved only through the question on closing, which Enter answers with its main button.
    await keyboard.type('!')
    await press('Control+w')
    await page.waitForSelector('.modal ::-p-text(Save changes?)')
    await press('Enter')
    // The file is read after the document has gone, as the save comes before the closing.
    await until('!doc')
    assert.match(await saidIn(path), new RegExp(`one-!${i}`))
    await page.evaluate(path => void window.__vellumora.openPath(path), path)
    await isOpen()
  })

test('typing in a form that builds its own pages goes on after a save', async () => {
  await page.evaluate(path => void window.__vellumora.openPath(path), xfa)
  // The field holds "Bob". End moves the caret behind it, wherever the click put it, so the two
  // pieces add up to "Bob and Ann".
  await page.locator('.xfa-view [fieldid]').click()
  await press('End')
  await keyboard.type(' and')
  await save()
  await keyboard.type(' Ann')
  // Typing after a save must mark the document as changed again, or the second save would have
  // nothing to do.
  await until('doc.dirty')
  await save()
  await press('Control+w')
  // With both pieces saved no question comes up, and a.pdf, opened earlier, is the active document
  // again.
  await until('doc.path.endsWith("a.pdf")')
  await page.evaluate(path => void window.__vellumora.openPath(path), xfa)
  const field = await page.waitForSelector('.xfa-view [fieldid]')
  assert.equal(await field!.evaluate(el => (el as HTMLInputElement).value), 'Bob and Ann')
})

test('one undo too many in a text field does nothing', async () => {
  await page.evaluate(() => window.__vellumora.closeDoc(window.__vellumora.doc!, false))
  await until('doc.path.endsWith("a.pdf")')
  await page.waitForSelector('.status-page')
  await page.focus('.status-page')
  // An older edit in another field. One undo too many in the text box could reach back to it.
  await keyboard.type('1')
  await page.evaluate("__vellumoraCmds.run('edit-content')")
  await page.waitForSelector('.edit-outlines rect')
  await click(80, 68, 2)
  await page.waitForSelector('.text-edit-box:focus')
  const text = () => page.$eval('.text-edit-box:focus', el => el.textContent)
  const before = await text()
  await keyboard.type('x')
  // One letter was typed, so two of the three undos have nothing left to take back. The text must
  // be as before, and the selector with `:focus` also demands that the box still has the focus.
  for (let i = 0; i < 3; i++) await press('Control+z')
  assert.equal(await text(), before)
  await press('Escape')
  await page.evaluate("__vellumoraCmds.run('tool-select')")
  await page.waitForSelector('.edit-bar', { hidden: true })
})

test('redo goes on past a note that comes back', async () => {
  for (const y of [20, 40]) {
    await page.evaluate("__vellumoraCmds.run('tool-note')")
    await click(300, y)
    await page.waitForSelector('.note-popup textarea:focus')
    // A click elsewhere leaves the note, so that the next one starts afresh.
    await click(500, 220)
  }
  // Two notes make two steps, split between the stacks: with one undone there is 1 on each side,
  // with both undone 0 and 2.
  const steps = (undone: number) =>
    until(`doc.undoStack.length === ${2 - undone} && doc.redoStack.length === ${undone}`)
  for (const undone of [1, 2]) {
    await press('Control+z')
    await steps(undone)
  }
  // Redoing goes back to 1 and then 0 undone, with 1 and then 2 popups. If a returning popup
  // recorded a step of its own, the counts would no longer fit.
  for (const undone of [1, 0]) {
    await press('Control+y')
    await steps(undone)
    await page.waitForFunction(
      count => document.querySelectorAll('.note-popup').length === count,
      {},
      2 - undone
    )
  }
})

test('typing in a form field goes on when the engine has stopped', async () => {
  // Whatever was asked of it meanwhile may fail, too.
  program.expectError(/It was a test|engine stopped working/)
  const [[, open]] = FIELDS as [(typeof FIELDS)[number]]
  const field = await typeInto(open, 'before')
  // Reports a crash by hand. The next letters are typed while the engine may still be starting
  // again.
  await page.evaluate("__vellumora.doc.engine.crashed('It was a test.')")
  await keyboard.type(' during')
  await page.waitForSelector('::-p-text(Nothing is lost)')
  // The page's fields are read anew.
  await until('doc.cachedAnnots(0)')
  await keyboard.type(' after')
  assert.equal(await field.evaluate(el => el === document.activeElement), true)
  await save()
  // Text from before, during and after the restart has to arrive in one piece and in order.
  assert.match(await saidIn(path), /before during after/)
})

test('and so does typing in a note that was made a moment before', async () => {
  await page.evaluate("__vellumoraCmds.run('tool-note')")
  await click(300, 60)
  const field = await page.waitForSelector('.note-popup textarea:focus')
  await keyboard.type('before')
  await page.evaluate(() => {
    const doc = window.__vellumora.doc!
    // The test before has just caused a restart. Its time is reset here, and its notice removed,
    // so that the wait below sees the new one.
    doc.lastRestart = 0
    window.__vellumora.toasts = []
    doc.engine.crashed('It was a test.')
  })
  await page.waitForSelector('::-p-text(Nothing is lost)')
  await until('doc.cachedAnnots(0)')
  await keyboard.type(' after')
  assert.equal(await field!.evaluate(el => el === document.activeElement), true)
  await save()
  assert.match(await saidIn(path), /before after/)
})

test('a command that is started by keys leaves the field first, as a click does', async () => {
  for (const [, open] of [FIELDS[0]!, FIELDS.at(-2)!]) {
    const field = await typeInto(open, 'turned')
    await page.evaluate("void __vellumoraCmds.run('pages-rotate-cw')")
    await until("doc.undoLabel === 'Rotate page'")
    // The typed text is a step of its own beneath the rotation, not part of it.
    assert.notEqual(await page.evaluate('__vellumora.doc.undoStack.at(-2).label'), 'Rotate page')
    // The rotated page gets new fields. The old element must be gone before undo is pressed, or
    // the key would go to it.
    await page.waitForFunction(field => !field.isConnected, {}, field)
    await press('Control+z')
    await until("doc.undoLabel !== 'Rotate page'")
  }
  await save()
  // Three pieces mean that the word occurs twice, once for each of the two fields. Undo took back
  // the rotation but not the typing.
  assert.equal((await saidIn(path)).split('turned').length, 3)
  await page.evaluate("__vellumoraCmds.run('tool-select')")
})

test('ending a presentation gives up nothing that was typed before it', async () => {
  await typeInto(FIELDS[0]![1], ' shown')
  await press('F5')
  // Asks every 50 milliseconds instead of with the animation frames, so the wait doesn't depend on
  // frames being drawn.
  await page.waitForFunction('__vellumora.ui.presenting', { polling: 50 })
  await press('Escape')
  await page.waitForFunction('!__vellumora.ui.presenting', { polling: 50 })
  await save()
  assert.match(await saidIn(path), / shown/)
})
