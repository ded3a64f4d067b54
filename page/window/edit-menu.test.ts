import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { testFolder } from '../../host/testing'
import { typedFieldsOn, typedFieldsPdf } from '../../tests/typed-fields'
import { openProgram } from '../../tests/window'

const folder = testFolder()
const path = join(folder, 'a.pdf')
writeFileSync(path, await typedFieldsPdf())
const { page } = await openProgram([path])
const { until, isOpen, press, FIELDS, typeInto } = typedFieldsOn(page)
await isOpen()

test('a right click on a misspelt word offers better ones, and puts them in its place', async () => {
  const { page } = await openProgram()
  await page.evaluate(() => {
    const field =
      '<input id="field" value="I recieve mail" style="position: fixed; inset: 0 auto auto 0">'
    document.body.insertAdjacentHTML('beforeend', field)
  })
  await page.focus('#field')
  await page.waitForFunction(() => window.velm.spellWrong('recieve'))
  await page.click('#field', { button: 'right', offset: { x: 40, y: 10 } })
  const row = await page.waitForSelector('::-p-text(receive)')
  await page.waitForSelector('::-p-text(Add “recieve” to the dictionary)')
  await row?.click()
  await page.waitForFunction(
    () => document.querySelector<HTMLInputElement>('#field')?.value === 'I receive mail'
  )
  await page.evaluate(() => window.velm.spellAdd('recieve'))
  assert.equal(await page.evaluate(() => window.velm.spellWrong('recieve')), false)
})

for (const [i, [name, open]] of FIELDS.entries())
  test(`${name} stays open while the menu of a right click does`, async () => {
    const field = await typeInto(open, 'a')
    const says = (text: string) =>
      page.waitForFunction(
        (el, text) => ((el as HTMLInputElement).value ?? el.textContent) === text,
        {},
        field,
        text
      )
    const openMenu = async () => {
      await field.click({ button: 'right', offset: { x: 3, y: 5 } })
      await page.waitForSelector('.menu:focus')
    }
    const choose = async (label: string) => {
      await openMenu()
      await page.locator(`.menu ::-p-text(${label})`).click()
      await page.waitForSelector('.menu', { hidden: true })
    }
    await page.evaluate(`__velmTest = { readClipboard: async () => ({ text: 'pasted ${i}' }) }`)
    await choose('Select all')
    await choose('Paste')
    await says(`pasted ${i}`)
    await openMenu()
    await press('Escape')
    await press('End')
    await page.keyboard.type('!')
    await says(`pasted ${i}!`)

    // Beside the menu, a press leaves the field, which stores its text.
    await page.evaluate('__vellumora.toasts = []')
    await press('Control+s')
    await until('__vellumora.toasts.some(({ text }) => text.startsWith("Saved"))')
    await page.keyboard.type('?')
    await openMenu()
    await page.click('.status-size')
    await until('doc.dirty')
  })
