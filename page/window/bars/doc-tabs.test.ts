/*
 * Opens two documents in the program and drags the second tab onto the page twice along the same
 * path. At the window's opening size, the drop must leave one window. Once the window measures
 * 1920 by 1080, the same drop must move two.pdf to a window of its own. That drag comes last
 * because it takes the tab away.
 */
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { testFolder } from '../../../host/testing'
import { makePdf } from '../../../tests/pdf'
import { openProgram } from '../../../tests/window'

test('a tab that is dragged onto the page becomes a window if this one fills the screen', async () => {
  const paths = ['one.pdf', 'two.pdf'].map(name => join(testFolder(), name))
  for (const path of paths) writeFileSync(path, await makePdf([{ text: ['Some text'] }]))
  const { page, browser, nextPage } = await openProgram(paths)
  await page.waitForFunction(() => document.querySelectorAll('.doc-tab').length === 2)

  const drag = async () => {
    const tab = (await page.$('.doc-tab:nth-child(2)'))!
    const { x, y } = await tab.clickablePoint()
    await page.mouse.move(x, y)
    await page.mouse.down()
    await page.mouse.move(x + 10, y + 20, { steps: 4 })
    await page.mouse.move(600, 500, { steps: 4 })
    await page.mouse.up()
  }
  await drag()
  assert.equal(await page.evaluate(() => window.velm.windowCount()), 1)

  const steer = await browser.target().createCDPSession()
  const { windowId } = await (await page.createCDPSession()).send('Browser.getWindowForTarget')
  const bounds = { left: 0, top: 0, width: 1920, height: 1080 }
  await steer.send('Browser.setWindowBounds', { windowId, bounds })
  // The new size reaches the page with a delay, and the tab strip reads `outerHeight` when a drag
  // begins.
  await page.waitForFunction(() => outerHeight === 1080)
  await drag()
  const further = await nextPage()
  await further.waitForFunction(() => document.title === 'two.pdf - Vellumora')
  await page.waitForFunction(() => document.querySelectorAll('.doc-tab').length === 1)
})
