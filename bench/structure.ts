// Page labels, the outline, the e-book and replacing words: what a long document makes its reader wait for.
import { copyFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { type Bench, type Figure, ms, withCorpus } from './kit'

/** From a click on the open dialog's main button until the dialog has gone. */
async function timeOk(page: Page): Promise<string> {
  const button = await page.waitForSelector('.modal .button-main:enabled')
  const started = performance.now()
  await button!.click()
  await page.waitForSelector('.modal', { hidden: true })
  return ms(performance.now() - started)
}

export async function structure(bench: Bench): Promise<Figure[]> {
  const changes = await withCorpus('long/linearized_with_object_streams.pdf', path =>
    bench.withProgram(path, async ({ page }) => {
      const run = (id: string) => page.evaluate(`void __vellumoraCmds.run('${id}')`)
      await page.waitForFunction(() => !window.__vellumora.doc!.unread)
      await run('page-labels')
      const labels = await timeOk(page)
      await run('properties')
      await page.locator('::-p-aria([name="Advanced"][role="tab"])').click()
      await page.locator('[aria-label="Language"]').fill('de')
      const language = await timeOk(page)
      return [
        { name: 'page labels of 206 pages', value: labels },
        { name: 'language of 206 pages', value: language }
      ]
    })
  )
  const text = await withCorpus('long/R-exts.pdf', path => {
    const copy = join(bench.folder, 'structure.pdf')
    copyFileSync(path, copy)
    return bench.withProgram(copy, async ({ page }) => {
      const run = (id: string) => page.evaluate(`void __vellumoraCmds.run('${id}')`)
      const notices = (count: number) =>
        page.waitForFunction(n => window.__vellumora.toasts.length >= n, { timeout: 0 }, count)
      const book = join(bench.folder, 'structure.epub')
      await page.evaluate(path => {
        window.__velmTest = { ...window.__velmTest, saveDialog: async () => path }
      }, book)
      let started = performance.now()
      await run('export-epub')
      await notices(1)
      const epub = ms(performance.now() - started)
      await page.evaluate(() => {
        window.__vellumora.toasts = []
      })
      await run('find-replace')
      await page.locator('.modal [aria-label="Find"]').fill('package')
      await page.locator('.modal [aria-label="Replace with"]').fill('parcel')
      const button = await page.waitForSelector('.modal .button-main:enabled')
      started = performance.now()
      await button!.click()
      await notices(1)
      return [
        { name: 'e-book of 236 pages', value: epub },
        { name: 'replacing a word 787 times', value: ms(performance.now() - started) }
      ]
    })
  })
  return [...changes, ...text]
}
