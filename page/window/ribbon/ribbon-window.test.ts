// The ribbon in the real window: what a user does with it by mouse and keyboard.
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { testFolder } from '../../../host/testing'
import { makePdf } from '../../../tests/pdf'
import { openProgram } from '../../../tests/window'

const folder = testFolder()
const file = join(folder, 'a.pdf')
writeFileSync(file, await makePdf([{}]))
/**
 * One window serves the tests below in order, so each starts with the viewport, tab and settings
 * that the one before it left.
 */
const { page } = await openProgram([file])
await page.waitForFunction('window.__vellumoraStarted')

const shownTab = () => page.$eval('.ribbon-tab[aria-selected="true"]', tab => tab.textContent)
const openGroups = () =>
  page.$$eval('.ribbon-group:not(.ribbon-group-folded)', groups => groups.length)
const bodies = () => page.$$eval('.ribbon-body', found => found.length)

/** Waits until the page answers so: the ribbon draws, measures and draws again. */
async function eventually<Answer>(ask: () => Promise<Answer>, wanted: Answer) {
  // Up to 100 tries with 20 ms between them give the page at least two seconds. The question after
  // the loop makes a timeout fail with the last answer beside the wanted one. Answers are compared
  // with ===, so ask for plain values and not for objects.
  for (let tries = 0; tries < 100 && (await ask()) !== wanted; tries++)
    await new Promise(resolve => setTimeout(resolve, 20))
  assert.equal(await ask(), wanted)
}

/** The key that stands on the button with this text. */
const keyOn = (text: string) =>
  page.evaluate(text => {
    // Several buttons may start with the same text, and the last one in the document wins.
    const button = [...document.querySelectorAll('.ribbon-body button')].findLast(
      ({ textContent }) => textContent?.startsWith(text)
    )
    // No button and no letter both give an empty string, so callers can poll with !! until the
    // letter is there.
    if (!button) return ''
    const { left, right, top, bottom } = button.getBoundingClientRect()
    // Nothing here ties a letter to its button but its place. It must lie within the button's
    // sides, give or take 8 pixels, with its top edge between the button's top and bottom.
    const tip = [...document.querySelectorAll('.key-tip')].find(found => {
      const at = found.getBoundingClientRect()
      return at.left >= left - 8 && at.right <= right + 8 && at.top >= top && at.top <= bottom
    })
    return tip?.textContent?.toLowerCase() ?? ''
  }, text)

test('groups fold in a narrow window, stay in reach, and open again in a wide one', async () => {
  await page.setViewport({ width: 3000, height: 700 })
  await page.click('[data-tab="convert"]')
  await eventually(openGroups, 8)
  await page.setViewport({ width: 560, height: 700 })
  await eventually(openGroups, 0)
  await page.click('.strip-end-right')
  // The window is 560 pixels wide, and one more allows for rounding.
  const lastInView = () =>
    page.$$eval('.ribbon-group', groups => groups.at(-1)!.getBoundingClientRect().right <= 561)
  await eventually(lastInView, true)
  await page.setViewport({ width: 3000, height: 700 })
  await eventually(openGroups, 8)
})

test('Alt and three keys reach a command in a folded group', async () => {
  await page.setViewport({ width: 900, height: 700 })
  await page.keyboard.press('Alt')
  await page.keyboard.press('w')
  // The second and third keys are read from the screen, so the test holds whichever letters the
  // buttons get. Each must be waited for, since it shows only after the key before it has worked.
  await eventually(async () => !!(await keyOn('Zoom')), true)
  await page.keyboard.type(await keyOn('Zoom'))
  await eventually(async () => !!(await keyOn('Fit page')), true)
  await page.keyboard.type(await keyOn('Fit page'))
  await eventually(() => page.evaluate('__vellumora.doc.view.fit'), 'page')
  assert.equal(await page.$('.key-tip'), null)
})

test('a shortcut works while the letters show, and ends them', async () => {
  await page.keyboard.press('Alt')
  // Without this wait the shortcut could come before the letters, and the test would prove nothing
  // about ending them.
  await eventually(async () => !!(await page.$('.key-tip')), true)
  await page.keyboard.down('Control')
  await page.keyboard.press('1')
  await page.keyboard.up('Control')
  await eventually(() => page.evaluate('__vellumora.doc.view.zoom'), 1)
  assert.equal(await page.$('.key-tip'), null)
})

test('a collapsed ribbon opens for one command', async () => {
  await page.setViewport({ width: 1400, height: 700 })
  await page.click('.ribbon-fold')
  await eventually(bodies, 0)
  await page.click('[data-tab="home"]')
  await eventually(bodies, 1)
  // A second click on the open tab closes the body again; the next one reopens it for the command.
  await page.click('[data-tab="home"]')
  await eventually(bodies, 0)
  await page.click('[data-tab="home"]')
  await eventually(bodies, 1)
  await page.click('.ribbon-body [data-cmd="tool-hand"]')
  await eventually(bodies, 0)
  assert.equal(await page.evaluate('__vellumora.ui.tool'), 'hand')
  await page.click('.ribbon-fold')
  await eventually(bodies, 1)
})

test('simple mode shows Home in place of a tab that it lacks', async () => {
  await page.click('[data-tab="edit"]')
  await page.click('.ribbon-mode')
  // The chosen tab is still Edit underneath, which is why leaving simple mode brings it back
  // without a click.
  await eventually(shownTab, 'Home')
  await page.click('.ribbon-mode')
  await eventually(shownTab, 'Edit')
})
