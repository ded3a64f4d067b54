// Presenting, and pages in other colours, in the real program.
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { rgb } from '@cantoo/pdf-lib'
import { testFolder } from '../../../host/testing'
import { makePdf } from '../../../tests/pdf'
import { openProgram } from '../../../tests/window'
import type { AppStore, Settings } from '../../core/app'

/**
 * Drives the running program through one window that the tests share. The first test steps through
 * a presentation and checks that the earlier view comes back; the others compare pixels on the
 * screen under different page colours. They reach into the program through window.__vellumora, and
 * what they change there stays for the next test, so each sets the view it needs.
 */
declare global {
  interface Window {
    __vellumora: AppStore
  }
}

const file = join(testFolder(), 'slides.pdf')
const slides = Array.from({ length: 12 }, () => ({ size: [400, 300] as [number, number] }))
writeFileSync(
  file,
  await makePdf(slides, doc => {
    // Left black, middle grey, right white.
    for (const slide of doc.getPages()) {
      slide.drawRectangle({ x: 0, y: 0, width: 100, height: 300, color: rgb(0, 0, 0) })
      slide.drawRectangle({ x: 100, y: 0, width: 100, height: 300, color: rgb(0.5, 0.5, 0.5) })
    }
  })
)
const { page } = await openProgram([file])
await page.waitForSelector('.page:not([data-blank])')

/** A wait that looks once a frame can miss its next frame when the window goes full screen. */
const POLLING = { polling: 50 }

test('a presentation shows one page at a time and ends where the view was, on the page it reached', async () => {
  // Asks for exactly one page in the viewer, so it also fails while the view of two pages side by
  // side is still there.
  const shows = (number: number) =>
    page.waitForFunction(
      number => {
        const pages = [...document.querySelectorAll<HTMLElement>('.viewer .page')]
        return pages.length === 1 && pages[0]!.dataset.page === String(number)
      },
      POLLING,
      number
    )
  // These values differ from the single, fitted page that presenting sets, so the comparison at
  // the end notices if they are not put back.
  await page.evaluate(() => {
    const doc = window.__vellumora.doc!
    Object.assign(doc.view, { mode: 'two-continuous', fit: null, zoom: 1.5 })
    doc.goTo({ page: 6 })
  })
  await page.keyboard.press('F5')
  await shows(6)
  // Looks for a colon without "00" behind it: "0:00" does not match, "0:01" does. So the timer
  // must be there and have ticked.
  await page.waitForFunction(
    () => /:(?!00)/.test(document.querySelector('.present-timer')?.textContent ?? ''),
    POLLING
  )
  assert.equal(await page.$('.ribbon, .title-bar, .status-bar'), null)
  // The next page is drawn before anyone turns to it.
  await page.waitForFunction(() => window.__vellumora.doc!.bitmaps.has(7), POLLING)
  await page.keyboard.press('ArrowDown')
  await shows(7)
  await page.mouse.click(300, 300)
  await shows(8)
  await page.keyboard.press('PageUp')
  await shows(7)

  // Finding words works over the slides: its bar takes clicks, and Escape ends it first.
  await page.keyboard.down('Control')
  await page.keyboard.press('f')
  await page.keyboard.up('Control')
  await page.waitForSelector('.find-bar input:focus')
  await page.click('.find-bar [aria-label="Match case"]')
  await page.waitForSelector('.find-bar [aria-pressed="true"]')
  await page.keyboard.press('Escape')
  await page.waitForFunction(() => !document.querySelector('.find-bar'), POLLING)
  const pane = () => page.evaluate(() => window.__vellumora.ui.leftPane)
  // F4 is pressed while the slides show, and the comparison after leaving tells that it neither
  // opened nor closed a pane.
  const before = await pane()
  await page.keyboard.press('F4')
  await page.keyboard.press('Escape')
  // The ribbon was absent during the presentation, so its return marks the end.
  await page.waitForSelector('.ribbon')
  assert.equal(await pane(), before)
  const { mode, fit, zoom, page: now } = await page.evaluate(() => window.__vellumora.doc!.view)
  // Mode, fit and zoom are those from before, but the page is where the slides ended: 6, 7, 8 and
  // back to 7.
  assert.deepEqual([mode, fit, zoom, now], ['two-continuous', null, 1.5, 7])
  assert.equal(await page.$('.present-timer'), null)
  // Fails if the listener that turns pages on a click outlives the presentation.
  await page.mouse.click(300, 300)
  assert.equal(await page.evaluate(() => window.__vellumora.doc!.view.page), 7)
})

type Look = Partial<Settings>
/**
 * In the recoloured looks grey lies halfway between ink and paper. For dark blue on cream, red is
 * (11 + 251) / 2 = 131 and blue (107 + 223) / 2 = 165.
 */
const LOOKS: [look: Look, black: string, grey: string, white: string][] = [
  [{ pageTheme: 'normal' }, '0,0,0', '128,128,128', '255,255,255'],
  [{ pageTheme: 'dark' }, '235,235,235', '127,127,127', '20,20,20'],
  [
    { pageTheme: 'custom', pageColors: { paper: '#000000', ink: '#ffff00' } },
    '255,255,0',
    '127,127,0',
    '0,0,0'
  ],
  [
    { pageTheme: 'custom', pageColors: { paper: '#fbf3df', ink: '#0b2a6b' } },
    '11,42,107',
    '131,143,165',
    '251,243,223'
  ]
]
for (const [look, ...expected] of LOOKS)
  test(`${JSON.stringify(look)} shows black as ${expected[0]} and white as ${expected[2]}`, async () => {
    await page.evaluate(async look => {
      await window.__vellumora.saveSettings(look)
      const doc = window.__vellumora.doc!
      Object.assign(doc.view, { mode: 'single', fit: 'page' })
      doc.touch()
    }, look)
    await page.waitForFunction(() => document.querySelectorAll('.viewer .page').length === 1)
    const { x, y, width, height } = await page.$eval('.page', element => {
      const { x, y, width, height } = element.getBoundingClientRect()
      return { x, y, width, height }
    })
    // Takes one pixel at half the page's height from a screenshot, so it sees the colours as
    // shown. The browser itself decodes the picture, and the fourth value, alpha, is dropped.
    const colorAt = async (share: number) => {
      const clip = { x: x + share * width, y: y + height / 2, width: 1, height: 1 }
      const picture = await page.screenshot({ encoding: 'base64', clip })
      return page.evaluate(async picture => {
        const answer = await fetch(`data:image/png;base64,${picture}`)
        const bitmap = await createImageBitmap(await answer.blob())
        const context = new OffscreenCanvas(1, 1).getContext('2d')!
        context.drawImage(bitmap, 0, 0)
        return [...context.getImageData(0, 0, 1, 1).data.subarray(0, 3)]
      }, picture)
    }
    // The bands cover the shares 0 to 0.25, 0.25 to 0.5 and 0.5 to 1 of the width, so each sample
    // lies well inside its own.
    for (const [i, share] of [0.12, 0.37, 0.75].entries()) {
      const found = await colorAt(share)
      const wanted = expected[i]!.split(',').map(Number)
      // Each channel may be off by 3 for rounding: 128 passes for 127, 131 does not.
      const isNear = found.every((part, at) => Math.abs(part - wanted[at]!) <= 3)
      assert.ok(isNear, `${found} instead of ${wanted}`)
    }
  })
