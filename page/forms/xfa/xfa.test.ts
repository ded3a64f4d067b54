// A form that builds its own pages, filled in in the real window.
import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { judge, judgeBytes, needs } from '../../../tests/judges'
import { openProgram } from '../../../tests/window'
import { xfaField, xfaPdf } from '../../../tests/xfa'

/**
 * A check button lists its "on" value first and its "off" value second, so Agree with items('1',
 * '0') answers 1 when ticked. The choice lists use the same element for their options.
 */
const items = (...texts: string[]) =>
  `<items>${texts.map(text => `<text>${text}</text>`).join('')}</items>`
const CHECK = '<ui><checkButton/></ui>'
/**
 * Nine controls on two pages. The break to the page area Wide begins the second page, which is
 * landscape. Second has two fields called Name, so only their index, Name[0] or Name[1], tells
 * them apart, and the first of them starts with a default answer. Loose is bound to no data, which
 * makes it the case where an answer has no place of its own in the data.
 */
const BODY = `
<subform name="First" layout="tb">
  ${xfaField('Name')}
  ${xfaField('Notes', '', '<ui><textEdit multiLine="1"/></ui>')}
  ${xfaField('Agree', items('1', '0'), CHECK)}
  <exclGroup name="Size" layout="tb">
    ${xfaField('Small', items('s'), CHECK)}${xfaField('Large', items('l'), CHECK)}
  </exclGroup>
  ${xfaField('Color', items('red', 'green'), '<ui><choiceList/></ui>')}
  ${xfaField('Loose', '<bind match="none"/>')}
</subform>
<subform name="Second" layout="tb">
  <breakBefore targetType="pageArea" target="#Wide" startNew="1"/>
  ${xfaField('Name', '<value><text>Usual</text></value>')}${xfaField('Name')}
</subform>`
/**
 * In the order of the controls on the pages: Name, Notes, Agree, Small, Large, Color, Loose and
 * the two fields Name of the second page. The radio group takes two places here, false for Small
 * and true for Large, because each button is a control.
 */
const ANSWERS = ['Bob Ян', 'a\nb', true, false, true, 'green', 'kept', 'Usual', 'Last']

const folder = mkdtempSync(join(tmpdir(), 'xfa-'))
after(() => rmSync(folder, { recursive: true }))
const path = join(folder, 'form.pdf')
// The data has only one of the fields.
writeFileSync(path, xfaPdf(BODY, { data: '<First><Name>Bob</Name><Size>s</Size></First>' }))

const { page, userData } = await openProgram([path])
/**
 * Each open document has its own column, and the hidden ones are left out so that the controls of
 * another form aren't counted.
 */
const CONTROLS = '.doc-column:not([hidden]) .xfa-view [fieldid]'
/**
 * The condition is JavaScript source that runs in the page. It gets the current document anew at
 * each poll, so it also works across opening, closing or switching documents.
 */
const until = (condition: string) => page.waitForFunction(`(doc => ${condition})(__vellumora.doc)`)

/**
 * Waits for one control at least, as the pages are drawn only after the view has been measured.
 * The value of a checkbox or radio button is the same whether it is on or not, so those give their
 * checked state instead.
 */
async function shownAnswers() {
  await page.waitForSelector(CONTROLS)
  return page.$$eval(CONTROLS, controls =>
    (controls as HTMLInputElement[]).map(({ type, checked, value }) =>
      type === 'checkbox' || type === 'radio' ? checked : value
    )
  )
}

/**
 * Opens the file beside the documents that are already open, reads its answers and closes it
 * again. The empty then keeps the result of openPath, which might not survive the way out of the
 * page, from being returned. Waiting for the path comes first: until it matches, the controls
 * found could be those of the earlier document.
 */
async function answersOf(file: string) {
  await page.evaluate(`__vellumora.openPath(${JSON.stringify(file)}).then(() => {})`)
  await until(`doc.path === ${JSON.stringify(file)} && doc.xfa`)
  await page.waitForSelector('.doc-column:not([hidden]):last-child .xfa-view [fieldid]')
  const answers = await shownAnswers()
  await page.evaluate('__vellumora.closeDoc(__vellumora.doc, false)')
  return answers
}

test('its own pages are turned, in a presentation as well', async () => {
  const run = (id: string) => page.evaluate(`void __vellumoraCmds.run('${id}')`)
  await page.waitForSelector(CONTROLS)
  await run('present')
  await until("__vellumora.ui.presenting && doc.view.fit === 'page'")
  await page.waitForSelector('.xfa-view')
  await page.keyboard.press('ArrowRight')
  await until('doc.xfa.page === 1')
  await page.keyboard.press('ArrowLeft')
  await until('doc.xfa.page === 0')
  await page.keyboard.press('ArrowRight')
  await until('doc.xfa.page === 1')
  await page.keyboard.press('Escape')
  await until('!__vellumora.ui.presenting')
  // Once the pages are laid out for the window, the same one is in view.
  const frame = () => page.evaluate(() => new Promise(requestAnimationFrame))
  // The scroll and resize handlers may change the page a little after the layout. Checking at once
  // would pass before a wrong page had time to appear.
  for (let i = 0; i < 3; i++) await frame()
  assert.equal(await page.evaluate('__vellumora.doc.xfa.page'), 1)
  await run('page-first')
  await until('doc.xfa.page === 0')
  await run('page-last')
  await until('doc.xfa.page === 1')
  await run('page-first')
  await until('doc.xfa.page === 0')
})

test('typed answers are changes, and are in the recovery copy', async () => {
  await page.locator(CONTROLS).click()
  await page.keyboard.press('End')
  // One entry for each stop of the Tab key, eight for nine controls, since a radio group is a
  // single stop. The first adds to "Bob", the line break in the second is typed as Enter, the
  // space ticks Agree, the arrow moves the choice from Small to Large, and "g" picks green. The
  // empty entry leaves "Usual" as it is.
  for (const keys of [' Ян', 'a\nb', ' ', 'ArrowDown', 'g', 'kept', '', 'Last']) {
    // Typing "ArrowDown" would enter its letters, so this one is pressed as a key.
    await (keys === 'ArrowDown' ? page.keyboard.press(keys) : page.keyboard.type(keys))
    await page.keyboard.press('Tab')
  }
  assert.deepEqual(await shownAnswers(), ANSWERS)
  await until('doc.dirty')
  await page.evaluate('__vellumoraMods.recovery.autosave()')
  const copy = readdirSync(join(userData, 'recovery')).find(name => name.endsWith('.pdf'))!
  // Opening the recovery copy as a file of its own shows that the answers are in its bytes and not
  // just in the window.
  assert.deepEqual(await answersOf(join(userData, 'recovery', copy)), ANSWERS)
})

test('flattening, clearing and changing pages ask for a normal copy, and claim nothing', async () => {
  for (const command of [
    'form-flatten',
    'form-clear',
    'pages-duplicate',
    'hf-add',
    'edit-content',
    'a11y-check',
    'tool-note',
    'comments-import',
    'colors-to-cmyk',
    'redact-pages',
    'check-spelling',
    'form-design',
    'save-pdfx'
  ]) {
    // The list of messages is emptied first, or the one left by the previous command would satisfy
    // the wait below. The void keeps the call from waiting for the command to end.
    await page.evaluate(`__vellumora.toasts.length = 0, void __vellumoraCmds.run('${command}')`)
    await until('__vellumora.toasts.some(({ text }) => text.includes("normal copy"))')
  }
})

test('its text is neither copied nor dragged away when the file forbids copying', async () => {
  // dispatchEvent answers false once a handler has prevented the event, so true means that the
  // copy or drag may go ahead. The events have to bubble, because the handlers sit on the section
  // around the pages, and have to be cancelable, or preventing them would have no effect.
  const goes = () =>
    page.$eval('.doc-column:not([hidden]) .xfa-page', text =>
      ['copy', 'dragstart'].map(type =>
        text.dispatchEvent(new Event(type, { bubbles: true, cancelable: true }))
      )
    )
  assert.deepEqual(await goes(), [true, true])
  const protect = (encrypted: boolean) =>
    page.evaluate(`__vellumora.doc.info.encrypted = ${encrypted}, __vellumora.doc.info.permissions = 0,
      __vellumora.doc.info.ownerUnlocked = !${encrypted}`)
  await protect(true)
  assert.deepEqual(await goes(), [false, false])
  // The later tests go on with this same document, so the flags are turned back.
  await protect(false)
})

test('the fields pane offers a normal copy', async () => {
  await page.evaluate('__vellumoraCmds.run("pane-fields")')
  await page.waitForSelector('.form-fields button::-p-text(Make a normal copy)')
})

test('answers are saved, also after Undo went back to before they were written', async () => {
  // The retitling gives Undo a step to go back over. The answer is then taken and written by
  // saveBytes, and undo brings back a document from before that. Saving must therefore write every
  // answer again, not just those typed since the last write. Object.assign returns the control
  // itself, with its new value, which is what take expects.
  await page.evaluate(`(async doc => {
    await doc.change('Retitle', () => doc.engine.call('setMetadata', doc.id, { title: 'T' }))
    doc.xfa.take(Object.assign([...document.querySelectorAll('${CONTROLS}')].at(-1), { value: 'New' }))
    await doc.saveBytes()
    await doc.undo()
  })(__vellumora.doc)`)
  await page.locator(CONTROLS).click()
  await page.keyboard.down('Control')
  await page.keyboard.press('s')
  await page.keyboard.up('Control')
  await until('!doc.dirty')
  // The saved file gets a second path, so that waiting for doc.path can tell the reopened copy
  // from the document that is still open.
  writeFileSync(join(folder, 'again.pdf'), readFileSync(path))
  assert.deepEqual(await answersOf(join(folder, 'again.pdf')), ANSWERS.with(-1, 'New'))
})

test(
  'a normal copy has the answers, on white pages in any theme',
  needs('pdfinfo', 'pdftoppm'),
  async () => {
    await page.evaluate('__vellumora.saveSettings({ theme: "dark" })')
    await until('document.documentElement.dataset.scheme === "dark"')
    await page.evaluate('__vellumoraCmds.run("xfa-normal-copy")')
    await until('doc.name === "form (normal copy).pdf"')
    const fields = await page.evaluate(`(async doc => {
    const fields = await doc.engine.call('fieldAnswers', doc.id)
    return fields.map(({ name, value }) => name + '=' + value)
  })(__vellumora.doc)`)
    // Eight fields for nine controls: the two buttons of Size have become one field with the
    // chosen value, l. The last answer is "New" and not "Last" because the test before this one
    // changed it, so the order of the tests matters.
    assert.deepEqual(fields, [
      ...[
        'Name[0]=Bob Ян',
        'Notes[0]=a\nb',
        'Agree[0]=1',
        'Size[0]=l',
        'Color[0]=green',
        'Loose[0]=kept'
      ].map(field => `form1.First.${field}`),
      'form1.Second.Name[0]=Usual',
      'form1.Second.Name[1]=New'
    ])
    const bytes = await page.evaluate('__vellumora.doc.saveBytes().then(bytes => [...bytes])')
    const copy = new Uint8Array(bytes as number[])
    // At 10 dots per inch a page of 612 by 792 points is 85 by 110 pixels, with one byte each in
    // gray. The 300th byte from the end lies in the fourth row from the bottom, near the middle,
    // where the form has nothing; 255 is white.
    assert.equal(judgeBytes('pdftoppm', '-gray', '-r', '10', '-l', '1', copy).at(-300), 255)
    const info = judge('pdfinfo', '-l', '9', copy)
    // With a last page given, pdfinfo lists the size of each page, so this checks the number of
    // pages as well as the landscape second one.
    assert.deepEqual(info.match(/\d+ x \d+/g), ['612 x 792', '792 x 612'])
  }
)

test('amounts and dates are the same after reopening; what is none stays with the cursor', async () => {
  const number = xfaField('Amount', '<value><decimal/></value>', '<ui><numericEdit/></ui>')
  const date = xfaField('Date', '<value><date/></value>', '<ui><dateTimeEdit/></ui>')
  const file = join(folder, 'amount.pdf')
  const form = `<subform layout="tb" locale="de_DE">${number}${date}</subform>`
  writeFileSync(file, xfaPdf(form, { data: '<Amount>2.5</Amount>' }))
  await page.evaluate(`__vellumora.openPath(${JSON.stringify(file)}).then(() => {})`)
  await until(`doc.path === ${JSON.stringify(file)} && doc.xfa`)
  // The data have 2.5 with a point, and the German locale of the form shows it with a comma.
  assert.deepEqual(await shownAnswers(), ['2,5', ''])
  const pressWithControl = async (key: 'a' | 's') => {
    await page.keyboard.down('Control')
    await page.keyboard.press(key)
    await page.keyboard.up('Control')
  }
  await page.locator(CONTROLS).click()
  await pressWithControl('a')
  await page.keyboard.type('many')
  await page.keyboard.press('Tab')
  // Leaving the field was refused, which put the cursor back in it. The refused text must stop the
  // save with a message, and the text must still be there to correct.
  await pressWithControl('s')
  await until('__vellumora.toasts.some(({ text }) => text === "Type a number, such as 1234,50.")')
  assert.deepEqual(await shownAnswers(), ['many', ''])
  await page.waitForSelector('.doc-tab.on [aria-label="Not saved"]')
  // No click is needed before this, as the cursor is still in the amount.
  await pressWithControl('a')
  await page.keyboard.type('1,234.50')
  await page.keyboard.press('Tab')
  await page.keyboard.type('8. März 2026')
  // The date is saved while its field has the cursor. Its answer was taken with each key, so the
  // save doesn't depend on leaving the field.
  await pressWithControl('s')
  await until('!doc.dirty')
  // The field that is still open keeps its text.
  assert.deepEqual(await shownAnswers(), ['1234,50', '8. März 2026'])
  await page.evaluate('__vellumora.closeDoc(__vellumora.doc, false)')
  // After reopening, the date is in the form's own format, 08.03.2026, whatever way it was typed.
  assert.deepEqual(await answersOf(file), ['1234,50', '08.03.2026'])
})

test(
  'several choices of a list are there after reopening, in print and in a normal copy',
  needs('pdftotext'),
  async () => {
    const list = '<ui><choiceList open="multiSelect"/></ui>'
    const tags = xfaField('Tags', items('red', 'green', 'blue'), list)
    const file = join(folder, 'list.pdf')
    writeFileSync(file, xfaPdf(tags.replace('h="22pt"', 'h="60pt"'), { data: '' }))
    const open = async () => {
      await page.evaluate(`__vellumora.openPath(${JSON.stringify(file)}).then(() => {})`)
      await until(`doc.path === ${JSON.stringify(file)} && doc.xfa`)
      return (await page.waitForSelector('.doc-column:not([hidden]):last-child .xfa-view select'))!
    }
    // The renderer adds a hidden empty option to a list without a choice. Without leaving it out,
    // the indexes 0 and 2 below would not be red and blue.
    const options = await (await open()).$$('option:not([hidden])')
    await options[0].click()
    // Control stays down for both: it makes the second click add blue to the choice instead of
    // replacing red, and then turns S into the save command.
    await page.keyboard.down('Control')
    await options[2].click()
    await page.keyboard.press('s')
    await page.keyboard.up('Control')
    await until('!doc.dirty')
    await page.evaluate('__vellumora.closeDoc(__vellumora.doc, false)')
    const select = await open()
    // Looks at the painted background instead of the selected property, so the choices must be
    // visible to the reader. The colour compared with is fully transparent, that of an option
    // without a mark.
    const marked = await select.$$eval('option', all =>
      all
        .filter(one => getComputedStyle(one).backgroundColor !== 'rgba(0, 0, 0, 0)')
        .map(({ value }) => value)
    )
    assert.deepEqual(marked, ['red', 'blue'])
    await page.evaluate('void __vellumoraCmds.run("print")')
    await until('__vellumora.dialogs.some(({ name }) => name === "print")')
    const printed = await page.evaluate(
      '__vellumora.dialogs.at(-1).props.doc.saveBytes().then(bytes => [...bytes])'
    )
    assert.match(judge('pdftotext', new Uint8Array(printed as number[]), '-'), /red, blue/)
    await page.keyboard.press('Escape')
    await until('!__vellumora.dialogs.length')
    await page.evaluate('__vellumoraCmds.run("xfa-normal-copy")')
    await until('doc.name === "list (normal copy).pdf"')
    const [{ value }] = (await page.evaluate(
      '__vellumora.doc.engine.call("fieldAnswers", __vellumora.doc.id)'
    )) as { value: string[] }[]
    // A list with several choices answers with an array, where the fields of the other form gave
    // plain strings.
    assert.deepEqual(value, ['red', 'blue'])
  }
)
