// Comparing in the real program: its worker, its dialogs and the two columns.
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { testFolder } from '../../../host/testing'
import { judge, needs } from '../../../tests/judges'
import { makePdf } from '../../../tests/pdf'
import { scannedPdf } from '../../../tests/scanned'
import { openProgram } from '../../../tests/window'

const folder = testFolder()

/**
 * The footer stands on the first page only, so no second page confirms it as a repeated line.
 */
async function version(name: string, pages: string[], footer: string): Promise<string> {
  const bytes = await makePdf(
    pages.map(text => ({ text: [text] })),
    pdf => pdf.getPage(0).drawText(footer, { x: 300, y: 20, size: 9 })
  )
  writeFileSync(join(folder, name), bytes)
  return join(folder, name)
}

const PAGES = ['Rent is 900 a month', 'Pets are never allowed here', 'Signed by both']
/**
 * The name is not in Latin letters, so titles, messages and the report are tested with such a
 * name, too.
 */
const older = await version('Договор.pdf', PAGES, 'May')
const newer = await version(
  'new.pdf',
  ['Rent is 950 a month', 'Pets are allowed here', 'Signed by both', 'Annex one'],
  'June'
)
/**
 * All tests share this one window and run in order. The older version stays open as the first
 * document throughout.
 */
const { page } = await openProgram([older])
await page.waitForSelector('.page:not([data-blank])')

const click = (label: string) => page.locator(`.modal ::-p-text(${label})`).click()
const shows = (text: string) => page.waitForSelector(`::-p-text(${text})`)
const textsOf = (selector: string) => page.$$eval(selector, all => all.map(it => it.textContent))

/**
 * Goes through the dialog as a user would: picks the file for the newer version, clicks the option
 * by its label and presses the main button.
 */
async function compareWith(path: string, option: string): Promise<void> {
  await page.evaluate(`{
    window.__velmTest = { openDialog: async () => [${JSON.stringify(path)}] }
    __vellumora.docs.slice(1).reduce((done, doc) => done.then(() => __vellumora.closeDoc(doc, false)), Promise.resolve())
  }`)
  // With void the evaluation has no promise to wait for; the command can't finish before the
  // clicks that follow.
  await page.evaluate(`void __vellumoraCmds.run('compare')`)
  // With a single document open the two versions can't both be set, so the button starts disabled.
  await page.waitForSelector('.modal .button-main:disabled')
  await page.locator('.form-row:nth-child(2) .button').click()
  await click(option)
  await page.locator('.modal .button-main:enabled').click()
}

test('the words: a list, and two marked copies that scroll together', async () => {
  await compareWith(newer, 'Leave out headers')
  await page.waitForSelector('.compare-result')
  // The text of label, page and words runs together: "Changed", "p. 1" and "900 → 950" read as
  // "Changedp. 1900 → 950". The footers May and June must not be listed.
  assert.deepEqual(await textsOf('.compare-result > p, .compare-changes button'), [
    'new.pdf compared with Договор.pdf: 1 change, 1 addition, 1 removal.',
    'Changedp. 1900 → 950',
    'Removedp. 2never',
    'Addedp. 4Annex one'
  ])
  const copies = await page.evaluate(`Promise.all(__vellumora.docs.map(async doc => [
    doc.name,
    doc.dirty,
    ...(await Promise.all(doc.pages.map((_, i) => doc.annots(i)))).flat().map(it => it.type + ' ' + it.contents)
  ]))`)
  // The removed word gets a mark in the newer copy as well, though it no longer stands there,
  // while the added page leaves none in the older. Marking must not make the copies count as
  // unsaved.
  assert.deepEqual(copies, [
    ['Договор.pdf', false],
    [
      'Договор (older, compared).pdf',
      false,
      '12 Replaced with: 950\nWas: 900',
      '12 Deleted: never'
    ],
    [
      'new (newer, compared).pdf',
      false,
      '9 Was: 900\nNow: 950',
      '1 Deleted: never',
      '9 Inserted: Annex one'
    ]
  ])
  await click('Close')
  await page.waitForSelector('.modal', { hidden: true })
  // Only the third viewer, that of the newer copy, is scrolled; the older copy must follow by
  // itself.
  await page.evaluate(`document.querySelectorAll('.viewer')[2].scrollTop = 1e6`)
  await page.waitForFunction('__vellumora.docs[1].view.page === 2')
})

test('the copies show beside each other only, until that is ended', async () => {
  const until = (columns: number) =>
    page.waitForFunction(
      `document.querySelectorAll('.doc-column:not([hidden])').length === ${columns}`
    )
  // Needs the two copies that the test before left open.
  const other = await version('other.pdf', ['Another file'], '')
  await until(2)
  await page.evaluate(`__vellumora.openPath(${JSON.stringify(other)})`)
  await until(1)
  // Either of the two brings the other.
  for (const copy of [1, 2]) {
    await page.evaluate(`__vellumora.setActive(${copy})`)
    await until(2)
  }
  await page.locator('.doc-column:not([hidden]) [aria-label="End side by side"]').click()
  await until(1)
  // The loop ended on the newer copy, so that is the one that stays in view.
  assert.equal(await page.evaluate('__vellumora.doc.name'), 'new (newer, compared).pdf')
})

test('the same words open no copies', async () => {
  // Only the footer differs, July for May, and footers are left out.
  await compareWith(await version('same.pdf', PAGES, 'July'), 'Leave out headers')
  await shows('The two documents have the same text.')
  assert.equal(await page.evaluate('__vellumora.docs.length'), 1)
})

test('a scan does not pass as a version without words', async () => {
  // The scan shows the same sentences as pictures. Without a message, each word of the older
  // version would seem to be removed.
  const scan = join(folder, 'scan.pdf')
  writeFileSync(scan, await scannedPdf(PAGES.map(text => ({ text: [text] }))))
  await compareWith(scan, 'Leave out headers')
  await shows('The text of pages 1-3 of scan.pdf was not compared')
  assert.equal(await page.evaluate('__vellumora.docs.length'), 1)
})

test('other answers in the same form do not pass as no change', async () => {
  // The page text is the same as in the older version; only the field's answer is new.
  const filled = await makePdf(
    PAGES.map(text => ({ text: [text] })),
    pdf => {
      const field = pdf.getForm().createTextField('rent')
      field.setText('9000')
      field.addToPage(pdf.getPage(0))
    }
  )
  writeFileSync(join(folder, 'filled.pdf'), filled)
  await compareWith(join(folder, 'filled.pdf'), 'Leave out headers')
  await shows('but their form answers differ')
})

test('other answers are told of beside changed words', async () => {
  // Here 900 becomes 950 as well, so the result has a word change to list and must still mention
  // the answers.
  const both = await makePdf(
    PAGES.map(text => ({ text: [text.replace('900', '950')] })),
    pdf => {
      const field = pdf.getForm().createTextField('rent')
      field.setText('9000')
      field.addToPage(pdf.getPage(0))
    }
  )
  writeFileSync(join(folder, 'both.pdf'), both)
  await compareWith(join(folder, 'both.pdf'), 'Leave out headers')
  await shows('The form answers differ, too.')
  await click('Close')
})

test('a page that cannot be read is named, and the others are compared', async () => {
  // Page 1 counts from zero, so reading the second page fails in the older document. Other calls
  // go through with the engine as their receiver.
  await page.evaluate(`{
    const { engine } = __vellumora.docs[0]
    const { call } = engine
    engine.call = (op, id, page, ...args) =>
      op === 'packedPageText' && page === 1
        ? Promise.reject(new Error('packedPageText failed'))
        : call.call(engine, op, id, page, ...args)
  }`)
  await compareWith(newer, 'Leave out headers')
  await page.waitForSelector('.compare-result')
  // The second page is left out on both sides: its words in the newer version are not listed as
  // added, though they had nothing to be compared with.
  assert.deepEqual(await textsOf('.compare-result .form-hint, .compare-changes button'), [
    'The text of page 2 of Договор.pdf could not be read and was not compared. Compare how the pages look instead.',
    'Changedp. 1900 → 950',
    'Addedp. 4Annex one'
  ])
  await click('Close')
  // The replaced call sits on the engine of the document that stays open, so it has to go before
  // the next tests read that page.
  await page.evaluate('delete __vellumora.docs[0].engine.call')
})

test('the look: a report with names in any script', needs('pdftotext'), async () => {
  await compareWith(newer, 'How the pages look')
  // The report opens as an unsaved document, unlike the marked copies, so the dirty flag shows
  // that it is there.
  await page.waitForFunction('__vellumora.doc.dirty')
  // A plain array of numbers survives the way from the page to the test; it becomes bytes again
  // below.
  const bytes = await page.evaluate('__vellumora.doc.saveBytes().then(bytes => [...bytes])')
  const text = judge('pdftotext', Uint8Array.from(bytes as number[]), '-')
  assert.match(text, /Older: Договор\.pdf\s+Newer: new\.pdf/)
  // Pages 1 and 2 have other words and page 4 is new; "Signed by both" on page 3 is the same,
  // which makes 3 of 4.
  assert.match(text, /3 of 4 pages look different/)
  assert.match(text, /Page 4: about 100% of the marks changed \(new page\)/)
})

test('a file that is no PDF leaves the dialog open', async () => {
  writeFileSync(join(folder, 'notes.pdf'), 'plain words')
  await compareWith(join(folder, 'notes.pdf'), 'The words')
  await shows('notes.pdf is not a PDF.')
  // The button comes back only if the failure cleared the working state.
  await page.waitForSelector('.modal .button-main:enabled')
})
