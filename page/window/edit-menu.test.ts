import assert from 'node:assert/strict'
import { test } from 'node:test'
import { openProgram } from '../../tests/window'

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
