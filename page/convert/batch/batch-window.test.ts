// The dialog for many files in the real program.
import assert from 'node:assert/strict'
import {
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { makePdf } from '../../../tests/pdf'
import { scannedPdf } from '../../../tests/scanned'
import { openProgram } from '../../../tests/window'

/**
 * Whatever the tests write themselves goes below this folder, so one recursive removal at the end
 * takes all of it.
 */
const root = mkdtempSync(join(tmpdir(), 'vellumora-batch-'))
after(() => rmSync(root, { recursive: true, force: true }))
const folder = join(root, 'in')
const pdf = await makePdf([{ text: ['One'] }, { text: ['Two'] }])
// The folder is a link to a real one, so each file in it has two spellings: through the link and
// through the resolved path. The tests for repeated files and for replaced originals depend on
// this.
symlinkSync(mkdtempSync(join(root, 'real-')), folder)
// One extension is in capitals, so adding the folder must find both spellings for the list to
// reach two files.
for (const name of ['a.pdf', 'b.PDF']) writeFileSync(join(folder, name), pdf)

const { page, userData } = await openProgram()

/** Has the next system dialogs answered with this path. */
const answer = (path: string) =>
  page.evaluate(`window.__velmTest = {
    openDialog: async () => [${JSON.stringify(path)}],
    saveDialog: async () => ${JSON.stringify(path)}
  }`)
/**
 * The text selector also matches a part of a label, and the locator waits until the button can be
 * clicked.
 */
const press = (label: string) => page.locator(`.modal button::-p-text(${label})`).click()
const addStep = (id: string) => page.locator('select[aria-label="Add a step"]').fill(id)
/**
 * The selector asks for an enabled button, so this waits while the steps still have a problem and
 * fails by timeout if it stays.
 */
const start = () => page.locator('.modal .button-main:enabled').click()
/**
 * Takes the first match as soon as it exists and doesn't wait for its text to change. The texts of
 * nested elements come joined without a separator.
 */
const textOf = (selector: string) =>
  page.waitForSelector(selector).then(found => found!.evaluate(({ textContent }) => textContent))

const removeStep = () => page.locator('.batch-steps [aria-label="Remove step"]').click()

/** With both files, and without steps. */
async function openDialog(): Promise<void> {
  // All tests share one page, so dialogs left open by an earlier test are closed first. The void
  // keeps evaluate from waiting for what the command returns.
  await page.evaluate(`{
    for (const open of __vellumora.dialogs) __vellumora.closeDialog(open)
    void __vellumoraCmds.run('batch')
  }`)
  // The answer has to be in place before the button is pressed, because the click is what asks for
  // a path.
  await answer(folder)
  await press('Add a folder…')
  await page.waitForSelector('.batch-list li')
  // A new dialog already holds a step. It is taken out, and the wait for an empty list makes sure
  // that later counts start from zero.
  await removeStep()
  await page.waitForSelector('.batch-steps:empty')
}

test('files are listed once, and the steps must give a result', async () => {
  await openDialog()
  // This is a.pdf again by its resolved path, while the list has it through the link. The count
  // must stay at two.
  await answer(join(realpathSync(folder), 'a.pdf'))
  await press('Add PDFs…')
  await addStep('export')
  await page.waitForSelector('.batch-steps li')
  assert.equal((await page.$$('.batch-list li')).length, 2)
  assert.equal(await page.$('.modal input[type=checkbox]:checked'), null)
  await removeStep()
  await addStep('rotate')
  assert.match((await textOf('.form-wrong'))!, /^Nothing would be saved/)
  assert.equal(await page.$('.modal .button-main:enabled'), null)
})

test('keys look through the steps that can be added, and Enter adds one', async () => {
  await openDialog()
  await page.focus('select[aria-label="Add a step"]')
  // Arrow keys can change the value of a closed select at once. If each change added a step, the
  // list would have entries before Enter is pressed.
  for (const key of ['ArrowDown', 'ArrowDown', 'ArrowDown'] as const) await page.keyboard.press(key)
  assert.equal((await page.$$('.batch-steps li')).length, 0)
  await page.keyboard.press('Enter')
  await page.waitForSelector('.batch-steps li')
  assert.equal((await page.$$('.batch-steps li')).length, 1)
})

test('a step behind the one that saves the files is not lost in silence', async () => {
  await openDialog()
  // Split saves the files, so a rotate step behind it has nothing left to work on. Moving the
  // second step up gives rotate, then split, and the main button becomes enabled.
  await addStep('split')
  await addStep('rotate')
  assert.match((await textOf('.form-wrong'))!, /^No file would have the step “Turn every page”/)
  await page.locator('.batch-steps li:nth-child(2) [aria-label="Move up"]').click()
  await page.waitForSelector('.modal .button-main:enabled')
})

test('a scan that is exported without recognition says what its text file lacks', async () => {
  // The scan lies beside the input folder, not in it, because another test expects exactly two
  // files there.
  const scan = join(root, 'scan.pdf')
  writeFileSync(scan, await scannedPdf([{ text: ['One'] }, { text: ['Two'] }]))
  await openDialog()
  await press('Clear')
  await answer(scan)
  await press('Add PDFs…')
  await addStep('export')
  await page.locator('.batch-steps select').fill('text')
  await start()
  assert.match((await textOf('.batch-results'))!, /without the text of scanned pages 1-2/)
})

test('a saved recipe asks for its password again', async () => {
  await openDialog()
  await addStep('password')
  await page.locator('input[placeholder="Password to open"]').fill('secret')
  await press('Save these steps…')
  await page.waitForSelector('.dialog-field')
  // Enter accepts the name that the field offers, which is the "My steps" chosen from the list
  // further down.
  await page.keyboard.press('Enter')
  await page.waitForFunction('__vellumora.settings.recipes')
  assert.doesNotMatch(readFileSync(join(userData, 'settings.json'), 'utf8'), /secret/)
  // A fresh dialog has no steps, so the password step can only come back from the recipe, and it
  // must come without its password.
  await openDialog()
  await page.locator('select[aria-label=Recipe]').fill('My steps')
  assert.equal(await textOf('.form-wrong'), 'Type a password.')
})

test('originals are replaced after a question, however their folder is spelt', async () => {
  await openDialog()
  await addStep('keep-pages')
  // With {name} alone a result is called like its source, so saving into the source folder
  // replaces it.
  await page.locator('input[aria-label="Name results"]').fill('{name}', { typingThreshold: 0 })
  // The files were listed through the link, but the results go to the resolved path. Comparing the
  // two as plain text would miss that they are the same folder.
  await answer(realpathSync(folder))
  await press('Choose…')
  await page.waitForFunction(
    `document.querySelector('.modal')?.textContent.includes('each result replaces its original')`
  )
  await start()
  await page.locator('.modal .button-danger').click()
  assert.equal(
    await textOf('.batch-results'),
    'a.pdf Keep only some pages: kept 1 pageb.PDF Keep only some pages: kept 1 page'
  )
  // No other names may be left in the folder, and both files must be shorter than the two-page PDF
  // they started as, since one page was kept.
  assert.deepEqual(readdirSync(folder).sort(), ['a.pdf', 'b.PDF'])
  for (const name of ['a.pdf', 'b.PDF'])
    assert.ok(readFileSync(join(folder, name)).length < pdf.length)

  const report = join(root, 'report.csv')
  // The earlier answer was a folder; the save dialog now has to give a file.
  await answer(report)
  await press('Save report…')
  // The message is awaited before the file is read, as the click returns before the report is
  // written.
  await page.waitForFunction(`__vellumora.toasts.at(-1)?.text === 'Report saved.'`)
  assert.match(readFileSync(report, 'utf8'), /a\.pdf,done,Keep only some pages: kept 1 page,/)
})
