// The print dialog in the real program, whose jobs are captured into a folder.
import assert from 'node:assert/strict'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { inflateSync } from 'node:zlib'
import { readPng } from '../../../common/png'
import { testFolder } from '../../../host/testing'
import { makePdf } from '../../../tests/pdf'
import { openProgram } from '../../../tests/window'
import { xfaField, xfaPdf } from '../../../tests/xfa'

const folder = testFolder()
const file = join(folder, 'five.pdf')
writeFileSync(file, await makePdf([1, 2, 3, 4, 5].map(n => ({ size: [144 * n, 144] }))))
const { page } = await openProgram([file], { env: { VELLUMORA_PRINT_TO: folder } })
await page.waitForSelector('.page:not([data-blank])')
await page.evaluate(`window.__velmTest = {
  printers: async () => [{ name: 'A' }, { name: 'B', isDefault: true }],
  printerTrays: async () => []
}`)

const click = (text: string) => page.locator(`.modal ::-p-text(${text})`).click()
const choose = (label: string, value: string) => page.select(`select[aria-label="${label}"]`, value)
// In one step: typing first empties the field behind the dialog's back, and a redraw in between
// would put the old text back.
const setRange = (text: string) =>
  page.locator('input[aria-label="Which pages"]').fill(text, { typingThreshold: 0 })

async function openDialog(): Promise<void> {
  // The last job's notice would lie over the dialog until its time is up.
  await page.evaluate('__vellumora.toasts = []')
  await page.keyboard.down('Control')
  await page.keyboard.press('p')
  await page.keyboard.up('Control')
  await page.waitForSelector('.print canvas:not([hidden])')
}

const captured = (number: number) =>
  JSON.parse(readFileSync(join(folder, `job${number}.json`), 'utf8'))

async function printed(number: number) {
  await page.click('.modal .button-main')
  await page.waitForSelector('.print', { hidden: true })
  const job = captured(number)
  return { ...job, widths: job.pages.map(({ cssW }: { cssW: string }) => cssW) }
}

test('the chosen pages reach the default printer, with their marks', async () => {
  await openDialog()
  await choose('Pages', 'range')
  await setRange('9')
  await page.waitForSelector('::-p-text(Nothing to print)')
  await setRange('1-4')
  await choose('Odd or even pages', 'odd')
  for (const text of ['Reverse', "Printer's marks", 'Black and white', 'Draft']) await click(text)
  await page.waitForSelector('::-p-text(2 pages on 2 sheets)')
  const { widths, options } = await printed(1)
  assert.deepEqual([widths, options.deviceName, options.dpi], [['7.5in', '3.5in'], 'B', 150])

  const { w, data } = readPng(readFileSync(join(folder, 'job1-sheet2.png')))
  const rows = inflateSync(Buffer.concat(data))
  const grayAt = (x: number, y: number) =>
    rows[Math.round(150 * y) * (w + 1) + 1 + Math.round(150 * x)]
  // A crop mark, the dot of a registration target, and the page.
  assert.deepEqual([grayAt(0.5, 0.748), grayAt(1.75, 0.48), grayAt(1, 1)], [0, 0, 255])
})

test("the printer's choices are remembered, and the comment summary follows the pages", async () => {
  await page.evaluate(`__vellumora.doc.addAnnot(0, {
    type: 1, contents: 'A note', rect: { origin: { x: 9, y: 9 }, size: { width: 20, height: 20 } }
  })`)
  await openDialog()
  // The filter is hidden for the current page, and must not take it away.
  await choose('Odd or even pages', 'even')
  await choose('Pages', 'cur')
  await click('Comment summary')
  const { widths, options } = await printed(2)
  assert.deepEqual([widths, options.color, options.dpi], [['3.5in', '10in'], false, 150])
})

test('a form that builds its own pages prints those, also without being opened', async () => {
  const form = join(folder, 'form.pdf')
  const part = (start: string) => `<subform layout="tb">${start}${xfaField('Name')}</subform>`
  const pageBreak = '<breakBefore targetType="pageArea" target="#Wide" startNew="1"/>'
  writeFileSync(form, xfaPdf(part('') + part(pageBreak)))
  await page.evaluate(`__velmTest.openDialog = async () => [${JSON.stringify(form)}]`)
  await openDialog()
  await click('Print other files')
  await click('Add files')
  await click('Print 1')
  await page.waitForSelector('::-p-text(Sent 1 file)')
  // The file itself has one page, which asks the reader to wait.
  assert.equal(captured(3).pages.length, 2)

  // Also when its pages aren't built yet.
  const open = `__vellumora.openPath(${JSON.stringify(form)})`
  await page.evaluate(`void ${open}.then(() => __vellumoraCmds.run('print'))`)
  await page.waitForSelector('::-p-text(2 pages on 2 sheets)')
})
