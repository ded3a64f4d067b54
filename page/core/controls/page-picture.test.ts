// Pictures of pages in the real program's dialogs.
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { makePdf } from '../../../tests/pdf'
import { openProgram } from '../../../tests/window'

/**
 * Opens a two-page file in the running program and reverses the order in which two page pictures
 * arrive in a dialog. The engine's `call` is wrapped inside the window, so the delay acts on the
 * dialog's own requests. The pages differ in shape, which lets the canvas size tell whose picture
 * it holds.
 */
const folder = mkdtempSync(join(tmpdir(), 'vellumora-picture-'))
after(() => rmSync(folder, { recursive: true, force: true }))
const file = join(folder, 'a.pdf')
writeFileSync(file, await makePdf([{ size: [200, 400] }, { size: [400, 200] }]))
const { page } = await openProgram([file])

test('the picture of an earlier page that comes last is not shown for the chosen one', async () => {
  await page.waitForFunction(() => window.__vellumora.doc?.count === 2)
  await page.evaluate(() => {
    const { engine } = window.__vellumora.doc!
    const call = engine.call.bind(engine) as (...args: unknown[]) => Promise<unknown>
    let tell = () => {}
    const second = new Promise<void>(resolve => (tell = resolve))
    engine.call = (async (name: string, id: string, page: number, look: { forms?: boolean }) => {
      const answer = await call(name, id, page, look)
      // Pictures asked for while no dialog is open pass at once; holding page 0 there would wait
      // for a second picture nobody requests.
      if (name !== 'bitmap' || !document.querySelector('.collect')) return answer
      // The first page's comes when the second one's has been drawn.
      if (page === 0) await second
      else setTimeout(tell)
      // A timer runs after the promise callbacks, so the caller has already had the late picture
      // when the mark appears.
      if (page === 0) setTimeout(() => document.body.setAttribute('data-late', ''))
      return answer
    }) as typeof engine.call
  })
  await page.evaluate(() => void window.__vellumoraCmds.run('collect-data'))
  await page.waitForSelector('.collect canvas')
  await page.locator('[aria-label="Page of the sample"]').fill('2', { typingThreshold: 0 })
  await page.keyboard.press('Tab')
  await page.waitForSelector('[data-late]')
  const [w, h] = await page.$eval('.collect canvas', canvas => [canvas.width, canvas.height])
  // Page 2 is 400 × 200, so wider than high at any scale; page 1, 200 × 400, would fail.
  assert.ok(w > h, `${w} × ${h}`)
})
