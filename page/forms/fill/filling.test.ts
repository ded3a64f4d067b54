// Filling in with pointer and keys in the real window.
import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { FIELD } from '../../../common/annot-subtypes'
import { FIELD_FLAGS, type FieldFormat, type NewField } from '../../../common/forms/form-types'
import { OPS } from '../../../engine/ops'
import { startDocuments } from '../../../engine/testing'
import { judge, needs } from '../../../tests/judges'
import { makePdf } from '../../../tests/pdf'
import { openProgram } from '../../../tests/window'

/**
 * Used by `price` and `total`, so 1000 has to come out as $1,000.00 in both.
 */
const fmt: FieldFormat = { kind: 'number', dec: 2, sep: 0, neg: 0, cur: '$', pre: true }
/**
 * Pages count from 0. `total` and `office` are no tab stops: the tests expect Tab to go from
 * `price` to `size`, and from `news` straight to `last`.
 */
const FIELDS: Partial<NewField>[] = [
  { name: 'rate', value: '1.5', scripts: { fmt: { kind: 'percent', dec: 0, sep: 0 } } },
  { name: 'when', value: 'some day', scripts: { fmt: { kind: 'date', fmt: 'dd.mm.yyyy' } } },
  { name: 'price', scripts: { fmt } },
  { name: 'total', flags: 1, scripts: { fmt, calc: { expr: 'price * rate' } } },
  {
    name: 'size',
    type: FIELD.COMBO,
    look: { opts: ['Small', 'Large'].map(label => ({ label, value: label[0] })) }
  },
  { name: 'remark' },
  { name: 'news', type: FIELD.CHECKBOX },
  { name: 'office', page: 2, flags: 1 },
  { name: 'last', page: 4 },
  { name: 'send', page: 4, type: FIELD.BUTTON, action: { kind: 'email', to: 'jö@example.org' } },
  { name: 'back', page: 4, type: FIELD.BUTTON, action: { kind: 'page', page: 1 } },
  ...['yes', 'no', 'maybe'].map(state => ({ name: 'agree', page: 4, type: FIELD.RADIO, state })),
  { name: 'end', page: 4 },
  { name: 'tall', page: 4, rect: { x: 240, y: 20, w: 150, h: 60 } },
  { name: 'iban', page: 4, maxLen: 22, flags: FIELD_FLAGS.COMB }
]

const folder = mkdtempSync(join(tmpdir(), 'filling-'))
after(() => rmSync(folder, { recursive: true }))
const path = join(folder, 'form.pdf')
const docs = await startDocuments()
docs.open('doc', await makePdf([{}, {}, {}, {}, {}]))
OPS.addFields(
  docs,
  'doc',
  FIELDS.map((own, i) => {
    // The field's own entries come last and replace the defaults. `i` counts through the whole
    // list, whatever the page: `remark`, at index 5, lies at 20 + 24 × 5 = 140. `tall` brings its
    // own rectangle.
    return {
      name: '',
      type: FIELD.TEXT,
      page: 0,
      rect: { x: 40, y: 20 + 24 * i, w: 150, h: 20 },
      ...own
    }
  })
)
// The form has to be on disk before the program starts, as it is opened by its path.
writeFileSync(path, docs.get('doc').save())
docs.closeAll()

/**
 * The tests share this one window and document. Answers, undo steps and even the focus carry over,
 * so their order matters.
 */
const { page, expectError } = await openProgram([path])
const { keyboard } = page
/**
 * The condition is source text that runs in the page, with `doc` as the open document.
 */
const until = (condition: string) => page.waitForFunction(`(doc => ${condition})(__vellumora.doc)`)
/**
 * Waits for the focus as well, so that the keys that follow land in this editor.
 */
const editing = (name: string) => page.waitForSelector(`.field-control[aria-label="${name}"]:focus`)
const click = (name: string) => page.locator(`.page-field[title="${name}"]`).click()

test('tabbing through a form changes nothing, and neither does Escape', async () => {
  await click('rate')
  for (const name of ['rate', 'when', 'price', 'size', 'remark']) {
    await editing(name)
    if (name === 'price') await keyboard.type('Not this')
    if (name === 'price') await keyboard.press('Escape')
    await keyboard.press('Tab')
  }
  // The check box is next, and its turn comes after anything that was committed.
  await keyboard.press('Space')
  // `news` is committed last, so once its step is there, any step of the fields before it would be
  // there too.
  await until('doc.undoStack.some(step => step.after.has("news"))')
  // The one step is the tick, so neither the five fields passed nor the text dropped with Escape
  // left any.
  assert.equal(await page.evaluate('__vellumora.doc.undoStack.length'), 1)
})

test('Ctrl+Z in the next field, still untouched, takes back the answer', async () => {
  // Compared with this count later, because earlier tests have left steps of their own.
  const steps = await page.evaluate('__vellumora.doc.undoStack.length')
  await click('remark')
  await editing('remark')
  await keyboard.type('Wrong')
  await keyboard.press('Tab')
  await click('rate')
  await editing('rate')
  await keyboard.down('Control')
  await keyboard.press('z')
  await keyboard.up('Control')
  // The answer "Wrong" was committed by Tab. Undoing from the untouched editor of `rate` must move
  // that step over to the redo stack.
  await until(`doc.redoStack.length === 1 && doc.undoStack.length === ${steps}`)
})

test(
  'answers are checked, summed and saved, the one being typed too',
  needs('pdftotext'),
  async () => {
    await click('price')
    await editing('price')
    // Enter tries to commit and is refused. The editor stays open with the text in it, which is
    // why four Backspaces follow.
    await keyboard.type('much\n')
    await until('__vellumora.toasts.some(toast => toast.text === "Type a number.")')
    for (const _ of 'much') await keyboard.press('Backspace')
    // Without a pause: no key may get lost between two fields.
    for (const key of ['1', '0', '0', '0', 'Tab', 'l', 'Tab', 'O', 'K'] as const)
      await keyboard.press(key)
    // "OK" is still in the open editor of `remark`, so saving has to commit it first.
    await keyboard.down('Control')
    await keyboard.press('s')
    await keyboard.up('Control')
    // The file may be read only after the save has finished.
    await until('!doc.dirty')
    const words = judge('pdftotext', '-raw', readFileSync(path), '-').split('\n').slice(0, 6)
    // `total` was never typed: 1000 × 1.5 gives $1,500.00. "some day" is no date and stays as it
    // is, and the key "l" has chosen "Large".
    assert.deepEqual(words, ['150%', 'some day', '$1,000.00', '$1,500.00', 'Large', 'OK'])
  }
)

test('the answer being typed is in the file that is mailed', needs('pdftotext'), async () => {
  // Stands in for the mail program and keeps the path of the file it is handed.
  await page.evaluate(
    'window.__velmTest = { email: async ({ file }) => ({ via: window.sent = file }) }'
  )
  await click('remark')
  await editing('remark')
  await keyboard.type('Newest')
  await page.evaluate('__vellumoraCmds.run("email")')
  const sent = readFileSync((await page.evaluate('window.sent')) as string)
  assert.match(judge('pdftotext', sent, '-'), /Newest/)
})

test('Tab leads on to the fields of pages that are out of sight, and back', async () => {
  // Focused, not clicked, as a click would change the tick.
  await page.focus('.page-field[title="news"]')
  await keyboard.press('Tab')
  await editing('last')
  await keyboard.down('Shift')
  await keyboard.press('Tab')
  await keyboard.up('Shift')
  await page.waitForSelector('.page-field[title="news"]:focus')
})

test('a button mails the form to the address that its author wrote', async () => {
  await page.evaluate(
    'window.__velmTest = { email: async ({ to }) => ({ via: window.sentTo = to }) }'
  )
  // The focus is still on `news`, where the test before has left it.
  await keyboard.press('Tab')
  await editing('last')
  for (const key of ['Tab', 'Enter'] as const) await keyboard.press(key)
  assert.equal(await (await page.waitForFunction('window.sentTo')).jsonValue(), 'jö@example.org')
})

test('the arrow keys choose within a group of radio buttons, and Tab passes it in one step', async () => {
  // Counts among the radio buttons alone and asks for both the tick and the focus, since an arrow
  // key must move the two together.
  const chosen = (place: number) =>
    page.waitForSelector(`:nth-child(${place} of .page-field[role=radio])[aria-checked=true]:focus`)
  await page.focus('.page-field[title="agree"]')
  // From the first button, index 0 - 1 gives -1, which `at` takes as the last of the three.
  // ArrowRight then gives (2 + 1) % 3 = 0, the first again.
  await keyboard.press('ArrowUp')
  await chosen(3)
  await keyboard.press('ArrowRight')
  await chosen(1)
  await keyboard.press('Tab')
  await editing('end')
  await keyboard.press('Escape')
})

test('a field that was left is closed, and typing goes on only in a tall box after Enter', async () => {
  const answer = (name: string) =>
    page.evaluate(
      `(async doc => (await doc.engine.call('fieldAnswers', doc.id, '${name}'))[0].value)(__vellumora.doc)`
    )
  await click('end')
  await editing('end')
  // The first Enter commits "3" and closes the field. What follows is refused, and the later
  // Enters don't open it again, because somebody who types on means the next field.
  await keyboard.type('3\n1 250\n17\n')
  await keyboard.press('Tab')
  await editing('tall')
  await keyboard.press('Tab')
  await keyboard.type('lost')
  await page.waitForSelector('::-p-text(Press Tab to go on, or F2)')
  assert.deepEqual([await answer('end'), await answer('tall')], ['3', ''])
  await click('tall')
  await editing('tall')
  // In the tall box, Enter may mean a new line, so the next letter opens the editor again and goes
  // on with the answer. The break becomes a blank.
  await keyboard.type('One sentence.\nAnother\n')
  await until("doc.undoStack.at(-1).after.get('tall') === 'One sentence. Another'")
})

test('Ctrl+Z right after Enter takes back the answer, and the next one can be typed', async () => {
  const steps = await page.evaluate('__vellumora.doc.undoStack.length')
  await click('last')
  await editing('last')
  await keyboard.type('Wrong\n')
  // The editor is closed by now, so it is the field's button that gets the keys.
  await keyboard.down('Control')
  await keyboard.press('z')
  await keyboard.up('Control')
  await until(`doc.redoStack.length === 1 && doc.undoStack.length === ${steps}`)
  await keyboard.type('Right')
  await editing('last')
  // The first letter opens the editor and must be in it too, with nothing left of "Wrong".
  assert.equal(await page.evaluate('document.activeElement.value'), 'Right')
  // Escape closes the field, and Enter opens it again.
  await keyboard.press('Escape')
  // Enter opens the field only once its button has the focus.
  await page.waitForSelector('.page-field[title="last"]:focus')
  await keyboard.press('Enter')
  await editing('last')
  await keyboard.press('Escape')
})

test('Enter and F2 open a field again that was left, and nothing is added to its answer', async () => {
  const value = () => page.evaluate('document.activeElement.value')
  await click('last')
  await editing('last')
  await keyboard.type('First\n')
  await page.waitForSelector('.page-field[title="last"]:focus')
  await keyboard.press('Enter')
  await editing('last')
  // After Enter, typing replaces the answer that was given: "First" is gone. After F2, further
  // down, it is added to the end, which makes "Second one".
  await keyboard.type('Second\n')
  await page.waitForSelector('.page-field[title="last"]:focus')
  await keyboard.press('F2')
  await editing('last')
  assert.equal(await value(), 'Second')
  await keyboard.type(' one\n')
  await until("doc.undoStack.at(-1).after.get('last') === 'Second one'")
  await click('iban')
  await editing('iban')
  await keyboard.press('Enter')
  // `iban` is the last stop of the last page with fields, so the message doesn't offer Tab.
  await keyboard.type('7')
  await page.waitForSelector('::-p-text(Press F2 to change its answer)')
})

test('an answer that is refused waits in its field while the page is out of sight', async () => {
  const typed = () => page.evaluate('document.activeElement.value')
  await page.evaluate('__vellumora.doc.goTo({ page: 0 })')
  await click('price')
  await editing('price')
  await keyboard.type('much')
  // Waits until the editor is gone from the page, so that what comes next really has to bring it
  // back.
  const leave = async () => {
    await page.evaluate('__vellumora.doc.goTo({ page: 4 })')
    await page.waitForSelector('.field-control', { hidden: true })
  }
  await leave()
  // Clicking another field tries to commit "much", which is refused, and the view returns to
  // `price` instead of opening `last`. Saving does the same further down.
  await click('last')
  await editing('price')
  assert.equal(await typed(), 'much')
  await leave()
  await keyboard.down('Control')
  await keyboard.press('s')
  await keyboard.up('Control')
  await editing('price')
  assert.equal(await typed(), 'much')
  // Another tool shows no fields to return to, so here the text is given up, with a message that
  // quotes it.
  await page.evaluate('void __vellumoraCmds.run("tool-rect")')
  await page.waitForSelector('::-p-text(price keeps the answer that it had, without “much”)')
  await page.evaluate('void __vellumoraCmds.run("tool-select")')
  // The next test clicks a field on this page.
  await page.evaluate('__vellumora.doc.goTo({ page: 4 })')
})

test('of a pasted IBAN only the blanks are left out, and nothing else without a word', async () => {
  await click('iban')
  await editing('iban')
  const value = () => page.evaluate('document.activeElement.value')
  // Inserted in one go, as a paste is. Without its 5 blanks the text has 22 characters, just what
  // the field holds.
  await keyboard.sendCharacter('DE89 3704 0044 0532 0130 00')
  assert.equal(await value(), 'DE89370400440532013000')
  await keyboard.press('Home')
  // The field is full, so a letter at the start must neither push out the last one nor vanish
  // without a message.
  await keyboard.type('X')
  assert.equal(await value(), 'DE89370400440532013000')
  await page.waitForSelector('::-p-text(Only 22 characters fit)')
  await keyboard.press('Escape')
})

test('keys that are typed while the next page is on its way go into its fields', async () => {
  await click('end')
  await editing('end')
  await page.evaluate('__vellumora.doc.goTo({ page: 0 })')
  await page.waitForSelector('.page-field[title="news"]')
  await page.focus('.page-field[title="news"]')
  // All at once: the browser has them before the page is there.
  const keys = ['Tab', 'a', 'Tab', 'Tab', 'Tab', 'Tab', 'b', 'Enter'] as const
  // The presses aren't awaited one by one. The four Tabs after "a" lead from `last` over `send`,
  // `back` and the radio group to `end`.
  await Promise.all(keys.map(key => keyboard.press(key)))
  await until("doc.undoStack.at(-1).after.get('end') === 'b'")
  // It is the step right below that of `end`, so the fields between them have committed nothing.
  await until("doc.undoStack.at(-2).after.get('last') === 'a'")
})

test('the pages keep the keyboard when a button leads away from its own page', async () => {
  await page.focus('.page-field[title="back"]')
  await keyboard.press('Enter')
  // The focused button is removed along with its page. Without a new place for the focus, keys
  // would no longer reach the viewer.
  await page.waitForSelector('.page-field[title="back"]', { hidden: true })
  assert.equal(await page.evaluate('document.activeElement.matches(".viewer")'), true)
})

test('a spreadsheet is read in a worker, and a broken one gets a sentence', async () => {
  const choose = async (name: string, text: string) => {
    writeFileSync(join(folder, name), text)
    // As JSON, the path can be put into source text whatever characters it has, such as
    // backslashes.
    const paths = JSON.stringify([join(folder, name)])
    await page.evaluate(`window.__velmTest = { openDialog: async () => ${paths} }`)
    await page.locator('button::-p-text(Choose…)').click()
  }
  await page.evaluate('void __vellumoraCmds.run("form-merge")')
  // Announced before the file is chosen, as the error comes while it is read.
  expectError(/This is no ZIP archive/)
  await choose('broken.xlsx', 'No archive')
  await until('__vellumora.toasts.some(({ text }) => text.includes("could not read that file"))')
  // The same dialog must still take a good file after the broken one. The first line holds the
  // field names, so two rows are left for two forms.
  await choose('rows.csv', 'price;remark\n1;a\n2;b\n')
  await page.waitForSelector('button::-p-text(Fill 2 forms)')
})
